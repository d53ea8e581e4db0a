// The reports to which people can follow the values of a cube or measure (drill-through).
//
//     pages() { return {..., reportsPage<LwMeasure>()}; }
//
// A member of a cube group shows the reports of its group, too, which can only be changed there.
#pragma once

#include "builder/windows/shell/objectkind.h"
#include "desktop/lists/tree.h"

class QPlainTextEdit;
class QPushButton;

namespace windows {

// What the page edits.
struct ReportedObject {
    bool& allowed;
    std::vector<Report>& reports;
    std::vector<Report> inherited{};
    const char* caption;
};

class ReportsPage : public desktop::Page, private desktop::RowSource {
  public:
    explicit ReportsPage(ReportedObject object) : object_(std::move(object)) {}
    void build() override;

  private:
    using RowId = desktop::RowId;
    std::vector<RowId> children(RowId) override;
    desktop::Look look(RowId row, int column) override;
    bool canEdit(RowId row, int column) override;
    bool edit(RowId row, int column, const std::string& text) override;

    Report* own(RowId row);  // null for one of the group
    bool rename(Report& report, const std::string& name);
    void add();
    void modify();
    void remove();
    void follow();

    ReportedObject object_;
    std::string description_;
    desktop::Tree* tree_ = nullptr;
    QPushButton *modify_ = nullptr, *remove_ = nullptr;
};

template <class T>
PageMaker reportsPage() {
    constexpr bool IsCube = std::same_as<T, LwCube>;
    constexpr int CubeHelp = 178, MeasureHelp = 141;
    return {"Drill Through", IsCube ? CubeHelp : MeasureHelp, [](EditedObject& edited) {
                Edit<T>& copy = dynamic_cast<EditCopy<T>&>(edited).edit;
                ReportedObject object{.allowed = copy->drillThrough,
                                      .reports = copy->reports,
                                      .caption = IsCube ? "Allow drill through for this &Dimvault"
                                                        : "Allow drill &through for this measure"};
                if constexpr (IsCube)
                    if (const LwCube group = copy.object() ? copy.object().group() : LwCube())
                        object.inherited = Edit<LwCube>(group)->reports;
                return new ReportsPage(std::move(object));
            }};
}

// What a cube group no longer has goes from its members, too. To be called when the group is updated.
void removeFromMembers(const LwCube& group, const std::vector<Report>& before, const std::vector<Report>& now);

}  // namespace windows
