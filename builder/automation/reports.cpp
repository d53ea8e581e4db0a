// Reports that values of cubes and measures can be followed to. They have no id of their own, so their paths lie below
// their owner's. All changes are in the model at once.
#include <algorithm>
#include <charconv>

#include "builder/automation/items.h"
#include "builder/automation/lists.h"

namespace loomauto {
namespace {

using Reports = std::vector<Report>;

// Cubes and measures have them among their settings.
Reports reportsOf(const LwObject& owner) {
    // An owner that isn't a measure is taken for a cube. The result is a copy, so changing it
    // doesn't change the model; change does that.
    return LwMeasure::holds(owner.kind()) ? Edit<LwMeasure>(LwMeasure(owner))->reports
                                          : Edit<LwCube>(LwCube(owner))->reports;
}
void change(const LwObject& owner, const std::function<void(Reports&)>& work) {
    // The two Edit types differ, hence a generic lambda. update comes after work, so it isn't
    // reached when work throws.
    const auto on = [&](auto edit) {
        work(edit->reports);
        edit.update();
    };
    LwMeasure::holds(owner.kind()) ? on(Edit<LwMeasure>(LwMeasure(owner))) : on(Edit<LwCube>(LwCube(owner)));
}

// One that is there.
struct OwnedReport {
    LwObject owner{};
    Report report{};
};

OwnedReport reportAt(const Object& self) {
    // The path runs owner, list, report, so the owner lies two steps up.
    OwnedReport found{.owner = sessionOf(self).handle(Session::above(Session::above(self)))};
    std::uint32_t stored = 0;
    const char* end = self.path.data() + self.path.size();
    // Reads the last part of the path: one that ends in /12 gives 12. Text that isn't a number
    // leaves stored at 0, and the search below decides.
    std::from_chars(self.path.data() + self.path.rfind('/') + 1, end, stored);
    const Reports reports = reportsOf(found.owner);
    // Looks for the stored number and not for a position, so removing another report doesn't make
    // the path lead to a neighbour.
    const auto report = std::ranges::find(reports, stored, &Report::stored);
    if (report == reports.end()) throw Trouble(Problem::Gone);
    found.report = *report;
    return found;
}

}  // namespace
}  // namespace loomauto

namespace automation {

// Lets members take an OwnedReport as self: the report is looked up from the path at each
// conversion, and a removed one throws Problem::Gone before the member's own code runs. The
// specialization has to stand before the members below that use it.
template <>
struct Convert<loomauto::OwnedReport> {
    static std::optional<loomauto::OwnedReport> take(const Object& self, const Value&) {
        return loomauto::reportAt(self);
    }
};

}  // namespace automation

namespace loomauto {
namespace {

// self.report is a copy, so the report is searched again in the list being edited, and work
// changes the one in there. It must still be in the list, where reportAt found it for this call.
void changeReport(const OwnedReport& self, const std::function<void(Report&)>& work) {
    change(self.owner,
           [&](Reports& reports) { work(*std::ranges::find(reports, self.report.stored, &Report::stored)); });
}

void remove(const OwnedReport& self) {
    // Compares whole reports, not the stored number alone, so self.report has to be as it was
    // read.
    change(self.owner, [&](Reports& reports) { std::erase(reports, self.report); });
}

Members text(const std::string& name, std::string Report::*part) {
    return property(
        name, [part](const OwnedReport& self) { return self.report.*part; },
        [part](const OwnedReport& self, const std::string& text) {
            changeReport(self, [&](Report& report) { report.*part = text; });
        });
}

// ---- What doesn't go along

template <class Excluded>
Members excludes(const std::string& what) {
    const auto exclude = [](const OwnedReport& self, const Excluded& object, bool excluded) {
        changeReport(self, [&](Report& report) {
            // Erasing first keeps an object from being listed twice: excluding it two times leaves
            // one entry, and passing false leaves none.
            std::erase(report.excluded, object);
            if (excluded) report.excluded.push_back(object);
        });
    };
    const auto isExcluded = [](const OwnedReport& self, const Excluded& object) {
        return std::ranges::find(self.report.excluded, object) != self.report.excluded.end();
    };
    Members rows = calls("SetExclude" + what, exclude);
    join(rows, calls("IsExclude" + what, isExcluded));
    return rows;
}

// ---- The list

class ReportListing : public Listing {
  public:
    explicit ReportListing(const Object& list) : list_(list) {
        // An owner without a handle gives an empty list, not an error.
        if (const LwObject owner = sessionOf(list).handle(Session::above(list))) reports_ = reportsOf(owner);
    }
    std::size_t count() const override { return reports_.size(); }
    std::vector<Object> part(std::size_t from, std::size_t count) const override {
        std::vector<Object> items;
        for (; from < reports_.size() && items.size() < count; ++from) items.push_back(itemOf(reports_[from]));
        return items;
    }
    Object find(const std::string& name) const override {
        const auto found = std::ranges::find(reports_, name, &Report::name);
        return found == reports_.end() ? Object() : itemOf(*found);
    }

  private:
    Object itemOf(const Report& report) const {
        // The object carries no state. Its path ends in the stored number that reportAt reads
        // back.
        return {list_.program, &classes::report(), list_.path + "/" + std::to_string(report.stored)};
    }
    Object list_;
    Reports reports_;
};

std::unique_ptr<Listing> open(const Object& list) {
    return std::make_unique<ReportListing>(list);
}

Object add(const Object& self, const std::string& name, const std::string& description) {
    const Object owner = ownerOf(self);
    change(handleOf<LwObject>(owner),
           [&](Reports& reports) { reports.push_back({.name = name, .description = description}); });
    // A listing copies the reports when it is made, so it is opened after the change.
    return open(self)->find(name);
}

}  // namespace

const Class& classes::reports() {
    static const Class made{"lwReports", 57, {collection(open, classes::report), removes(open)}, {calls("Add", add)}};
    return made;
}

const Class& classes::report() {
    // The bases are empty because basics() would answer without looking the report up. Here
    // Application calls reportAt itself, and Type and Update take an OwnedReport they don't use,
    // so they fail too when the report is gone.
    static const Class made{"lwReport",
                            25,
                            {},
                            {
                                reads("Application",
                                      [](const Object& self) {
                                          (void)reportAt(self);
                                          return sessionOf(self).root();
                                      }),
                                reads("Parent", [](const OwnedReport& self) { return self.owner; }),
                                reads("Type", [](const OwnedReport&) { return report().number(); }),
                                text("Name", &Report::name),
                                text("Description", &Report::description),
                                calls("Delete", remove),
                                calls("Update", [](const OwnedReport&) {}),  // all is in the model already
                                excludes<LwLevel>("Level"),
                                excludes<LwDimension>("Dimension"),
                                excludes<HandleOf<ObjectType::DateLevel>>("DateLevel"),
                                excludes<HandleOf<ObjectType::DateDimension>>("DateDimension"),
                            }};
    return made;
}

}  // namespace loomauto
