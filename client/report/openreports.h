// The open reports of this process: for names that are taken, and for those that share their dimension line.
#pragma once

#include <string>
#include <vector>

namespace report {

class Report;

class OpenReports {
  public:
    auto begin() const { return reports_.begin(); }
    auto end() const { return reports_.end(); }
    std::size_t size() const { return reports_.size(); }
    // The report that lies at a path; null when none is open.
    Report* find(const std::string& path) const;
    static bool isAt(const Report& report, const std::string& path);

  private:
    friend class Report;
    void add(Report& report) { reports_.push_back(&report); }
    void remove(Report& report) { std::erase(reports_, &report); }
    // What this report's dimension line shows goes to all that share theirs and show the same cube.
    void shareLine(const Report& from);
    int newNumber() { return ++lastNumber_; }  // of a report without a name

    std::vector<Report*> reports_;
    int lastNumber_ = 0;
    bool isSharing_ = false;
};

}  // namespace report
