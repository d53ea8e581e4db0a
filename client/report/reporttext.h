// The frame of a report's text, whatever it holds:
//
//     <Document xmlns="urn:mirvane:document">
//       <HEAD xmlns="http://www.w3.org/TR/REC-html40"><TITLE>Budget.qmx</TITLE></HEAD>
//       <QuellmarkReport Product_version="7.5.2500.0" xmlns="urn:mirvane:report" Version="1.3" Author="QMWIN">
//         <QMDSConnection Path="/cubes/" Cube="sales.mdc"> <DataPool/> </QMDSConnection>
//         <ReportSpecification> ... </ReportSpecification>  <ChartLayout> ... </ChartLayout> ...
//
// Undo texts begin with `QuellmarkReport` and have no connection.
#pragma once

#include <string>
#include <vector>

#include <pugixml.hpp>

#include "client/cube/source.h"

namespace report {

// The program versions that saved a report, the newest first.
class Versions {
  public:
    Versions() { add(current()); }
    static std::string current();

    const std::vector<std::string>& all() const { return versions_; }
    std::string text() const;
    void read(const std::string& text);

  private:
    void add(const std::string& version);
    std::vector<std::string> versions_;
};

// The element `QuellmarkReport` of a new file.
pugi::xml_node beginReport(pugi::xml_document& document, const std::string& title, const Versions& versions);
// That of a file. Throws ReportError: damaged, foreign, too deep. Any encoding that the text declares is read. The
// document lies in the text, which must outlive it.
pugi::xml_node parseReport(pugi::xml_document& document, std::string& text, const std::string& path);
// What both forms of a report's file must have. Throws ReportError.
void checkReport(pugi::xml_node report, const std::string& path);

std::string print(const pugi::xml_document& document);         // as files have it: in lines, with a declaration
std::string printDensely(const pugi::xml_document& document);  // for texts that nobody reads

void writeSource(pugi::xml_node connection, const cube::Source& source);
std::string readSource(pugi::xml_node connection);

}  // namespace report
