// The sheets of a metadata package and of the queries that are made from it.
#pragma once

#include "builder/windows/sheets/sources/columnsheet.h"
#include "builder/windows/sheets/sources/sourcesheet.h"
#include "desktop/lists/rowsource.h"
#include "desktop/sheets/form.h"

// Declared only, since the pages hold nothing but pointers to buttons and trees.
class QPushButton;

namespace desktop {
class Tree;
}

namespace windows {

class PackageKind : public AnySourceKind {
  public:
    std::string name(const LwObject&) const override;
    std::string nameLabel(const LwObject&) const override;
    std::vector<PageMaker> pages(const LwObject&) const override;
    std::span<const ObjectHandler> commands() const override;
};

// Keeps the name and its label as the base gives them, unlike PackageKind, and replaces the pages,
// commands and viewer pages.
class PackageQueryKind : public AnySourceKind {
  public:
    std::vector<PageMaker> pages(const LwObject&) const override;
    std::span<const ObjectHandler> commands() const override;
    std::vector<ViewerPageMaker> viewerPages(const LwObject& query) const override;
};

class PackageGeneralPage : public ObjectPage<LwDataSource> {
    void build() override;
    void addSignOns(desktop::Form& form);
    void browse();
    void synchronize();
    int remote_ = 0, onServer_ = 0;
};

// Filters are rows by their places in the settings, from 1.
class PackageFiltersPage : public ObjectPage<LwDataSource>, private desktop::RowSource {
    void build() override;
    std::vector<desktop::RowId> children(desktop::RowId parent) override;
    desktop::Look look(desktop::RowId row, int column) override;
    std::vector<std::string> headings() override { return {"Name", "Condition"}; }
    bool canEdit(desktop::RowId, int column) override { return column == 0; }
    bool edit(desktop::RowId row, int column, const std::string& text) override;

    // Null if no row is selected. The pointer leads into the vector of the settings, so adding or
    // removing a filter can leave it dangling.
    Filter* selected();
    bool isFree(const std::string& name, const Filter* but) const;
    void add();
    void import();
    void modify();
    void remove();
    // Sets which buttons are enabled; called when the selection changes and after a removal.
    void follow();

    // Null until build has run, so no method that uses the tree or the buttons may be called
    // before it.
    desktop::Tree* tree_ = nullptr;
    QPushButton *import_ = nullptr, *modify_ = nullptr, *remove_ = nullptr;
};

// Of a calculated item.
class AttributeGeneralPage : public ColumnPage {
    void build() override;
    // Throws LwError while the expression is empty.
    bool leave() override;
};

}  // namespace windows
