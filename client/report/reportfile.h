// Where a report lies, and in what form. While the report is open its file is locked: another program that opens it may
// only read it.
#pragma once

#include <string>
#include <string_view>

#include "client/report/lockedfile.h"

namespace report {

enum class FileKind : std::uint8_t { Xml, Recovery, Archive, CubeFile, Connection };
FileKind kindOf(std::string_view name);

class ReportFile {
  public:
    ReportFile() = default;  // of a report that was never saved

    // Both throw ReportError. Nothing is written by opening.
    static ReportFile open(const std::string& path);
    std::string read() const;

    const std::string& path() const { return path_; }  // absolute; empty without a file
    std::string name() const;                          // with its extension
    bool empty() const { return path_.empty(); }
    // Saving needs another name.
    bool isReadOnly() const { return !empty() && !file_.mayWrite(); }

    // The report lies at this path from then on. Throws ReportError, and then all files are as they were.
    void save(const std::string& path, std::string_view bytes);

  private:
    std::string path_;
    LockedFile file_;
};

}  // namespace report
