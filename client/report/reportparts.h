// All parts of one report, and what its file holds for those that this program doesn't have: that is kept as it was
// read, and written back.
#pragma once

#include <map>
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

    // Copies of an archive have what nobody here can read as elements `KeptItem`.
    void write(pugi::xml_node report) const;
    void read(pugi::xml_node report);
    // Behind its length, 0 for none, so that who lacks the part can keep it.
    void write(support::ArchiveWriter& archive, ReportPart::Item item) const;
    void read(support::ArchiveReader& archive, ReportPart::Item item);
    // What nobody has read can't change its form, and not every part has a place in archives.
    bool fitsText() const { return keptItems_.empty(); }
    bool fitsArchive() const;

    // Undo texts hold only what can change.
    void writeStep(pugi::xml_node report, StepValues& values) const;
    void readStep(pugi::xml_node report, const StepValues& values);

    void hear(grid::Hint hint, const grid::HintInfo& info) const;

  private:
    bool isClaimed(const std::string& path) const;
    void keep(pugi::xml_node from, const std::string& folder);
    void readKeptItems(pugi::xml_node report);

    std::vector<ReportPart*> parts_;
    pugi::xml_document kept_;
    std::map<ReportPart::Item, std::vector<std::uint8_t>> keptItems_;
};

}  // namespace report
