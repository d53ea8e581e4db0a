// What other libraries add to a report: frames and charts, header and footer, the dimension line, deployment. A part
// writes and reads its own elements of the report's file, and hears what happens to the report.
//
//     class Footer : public ReportPart {
//         std::vector<std::string> elements() const override { return {"TextFrame"}; }
//         void write(pugi::xml_node report) const override { ... report.append_child("TextFrame") ... }
//         void read(pugi::xml_node report) override { ... report.child("TextFrame") ... }
//     };
//     report.add(footer);                                         // reads at once what the file holds for it
//
// File, undo, recovery file and duplicates share this text.
#pragma once

#include <string>
#include <vector>

#include <pugixml.hpp>

#include "client/grid/host.h"
#include "client/report/stepvalues.h"
#include "client/support/archive.h"

namespace report {

class ReportPart {
  public:
    virtual ~ReportPart() = default;

    // Its elements below `QuellmarkReport`, each as a path: "ChartLayout", "ReportSpecification/ReportSettings/DimBar".
    // None for a part that only listens.
    virtual std::vector<std::string> elements() const { return {}; }
    // What fails to write throws, and the report isn't saved.
    virtual void write(pugi::xml_node /*report*/) const {}
    // Elements that aren't there mean what they mean in a new report. Throws support::ReadError.
    virtual void read(pugi::xml_node /*report*/) {}
    // The same for a step back, for parts with values that each step would repeat.
    virtual void writeStep(pugi::xml_node report, StepValues&) const { write(report); }
    virtual void readStep(pugi::xml_node report, const StepValues&) { read(report); }

    // Its item of archives (`.qmr`). Without a form of its own it holds the text of the elements.
    enum class Item : std::uint8_t {
        None = 0,
        DimensionLine = 13,
        Texts = 16,
        View = 17,
        Titles = 18,
        Deployment = 28
    };
    virtual Item item() const { return Item::None; }
    virtual void writeItem(support::ArchiveWriter& archive) const;
    virtual void readItem(support::ArchiveReader& archive);  // may also throw support::BytesError

    virtual void hear(grid::Hint, const grid::HintInfo&) {}
};

}  // namespace report
