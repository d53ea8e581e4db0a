// Which measures a cube or a user class shows.
#pragma once

#include "builder/windows/shell/objectkind.h"
#include "desktop/lists/tree.h"

class QPushButton;

namespace windows {

// Page and row source in one: the tree made in build() calls back into the private overrides.
class IncludedMeasuresPage : public desktop::Page, private desktop::RowSource {
  public:
    explicit IncludedMeasuresPage(Subset& subset) : subset_(subset) {}
    void build() override;

  private:
    using RowId = desktop::RowId;
    std::vector<RowId> children(RowId) override;
    std::vector<std::string> headings() override;
    desktop::Look look(RowId row, int column) override;
    bool isIncluded(const LwMeasure& measure) const;
    void include(bool included);

    // Changed in place, so the subset must outlive the page.
    Subset& subset_;
    std::vector<LwMeasure> measures_;
    desktop::Tree* tree_ = nullptr;
    QPushButton *include_ = nullptr, *exclude_ = nullptr;
};

// T is the kind of object being edited. The cast is to a reference, so a sheet for another kind
// would end in std::bad_cast.
template <class T>
PageMaker includedMeasuresPage() {
    constexpr int Help = 181;
    return {"Measures", Help, [](EditedObject& edited) {
                return new IncludedMeasuresPage(dynamic_cast<EditCopy<T>&>(edited).edit->subset);
            }};
}

}  // namespace windows
