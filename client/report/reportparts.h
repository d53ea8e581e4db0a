// All parts of one report, and what its file holds for those that this program doesn't have: that is kept as it was
// read, and written back.
#pragma once

#include <vector>

#include <pugixml.hpp>

#include "client/report/reportpart.h"

namespace report {

class ReportParts {
  public:
    ReportParts() { kept_.append_child("QuellmarkReport"); }

    // The part reads what was kept for it. One that goes leaves what it had.
    void add(ReportPart& part);
    void remove(ReportPart& part);
    bool keepsUnread() const;

    void write(pugi::xml_node report) const;
    void read(pugi::xml_node report);
    // Undo texts hold only what can change.
    void writeUndo(pugi::xml_node report) const;
    void readUndo(pugi::xml_node report);

    void hear(grid::Hint hint, const grid::HintInfo& info) const;

  private:
    bool isClaimed(const std::string& path) const;
    void keep(pugi::xml_node from, const std::string& folder);

    std::vector<ReportPart*> parts_;
    pugi::xml_document kept_;
};

}  // namespace report
