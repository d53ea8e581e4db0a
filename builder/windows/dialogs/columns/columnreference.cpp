/*
 * Shows sources, their columns and the objects that use each column as a tree, and opens the
 * properties of the selected one. The row source keeps no copy of this: it asks the model whenever
 * the tree asks it, so refreshing the tree after a change is enough. A single row id tells both
 * the object and, for a use, its number, and the dialog turns it back into an object before it
 * shows properties. The commands for the reference and for checking columns are registered here as
 * well.
 */
#include "builder/windows/dialogs/columns/columnreference.h"

#include <QPushButton>

#include "builder/windows/dialogs/columns/modifycolumns.h"
#include "builder/windows/kinds.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/modelview.h"
#include "desktop/dialogs/dialog.h"
#include "desktop/lists/tree.h"
#include "desktop/printing/printlists.h"
#include "desktop/sheets/form.h"

namespace windows {
namespace {

using desktop::RowId;

// The kind goes before the name of the using object and the role behind it in brackets, as in
// "Measure `Revenue` (Source)".
struct UseText {
    ColumnUse use;
    const char *kind, *role;
};
// The order matters: look takes the entry at the value of the use less one and doesn't compare the
// use field. An entry out of its place would give the wrong words to other uses as well.
constexpr UseText uses[] = {
    {ColumnUse::Level, "Level", "Source"},
    {ColumnUse::OrderBy, "Level", "Sort By"},
    {ColumnUse::Label, "Level", "Label"},
    {ColumnUse::Description, "Level", "Info"},
    {ColumnUse::CategoryCode, "Level", "Category Code"},
    {ColumnUse::ShortName, "Level", "Short Name"},
    {ColumnUse::Measure, "Measure", "Source"},
    {ColumnUse::Dimension, "Dimension", "Source"},
    {ColumnUse::Currency, "Currency Table", "Source"},
    {ColumnUse::DrillThrough, "Level", "Drill-through"},
};

// Objects are rows by their ids. What uses a column is the row of that column with a number above the id.
class ReferenceRows : public desktop::RowSource {
  public:
    explicit ReferenceRows(BuilderWindow& window) : window_(window), model_(window.document().model()) {}

    // What the properties belong to.
    LwObject objectOf(RowId row) const {
        // The cast drops the number above the id. Row 3 << 32 | 17 is the third use of column 17:
        // the cast leaves 17, the shift leaves 3, and userOf takes users[2].
        const LwObject object = model_.find(static_cast<std::uint32_t>(row));
        const std::size_t number = row >> NumberShift;
        return number == 0 ? object : userOf(object, number).object;
    }

    std::vector<RowId> children(RowId parent) override {
        std::vector<RowId> rows;
        const auto add = [&rows](const auto& objects) {
            for (const auto& object : objects) rows.push_back(object.id());
        };
        if (parent == desktop::Root) return add(model_.sources()), rows;
        // Uses are the leaves of the tree, even where the using object has parts of its own.
        if (parent >> NumberShift) return rows;
        const LwObject object = objectOf(parent);
        const auto source = object.as<LwDataSource>();
        if (source && source.kind() == ObjectType::PackageSource)
            add(source.queries());
        else if (source)
            add(source.columns());
        else
            for (std::size_t number = 1; number <= object.as<LwColumn>().users().size(); ++number)
                rows.push_back(parent | RowId{number} << NumberShift);
        return rows;
    }
    bool hasChildren(RowId row) override { return !children(row).empty(); }
    std::optional<RowId> parent(RowId row) override {
        // Masking off the number leaves the id of the column, so the model needn't be asked.
        if (row >> NumberShift) return row & ObjectMask;
        const LwObject object = objectOf(row);
        const auto column = object.as<LwColumn>();
        // A column lies below its source and a query below its package. A source without a package
        // lies at the root.
        const LwDataSource above = column ? column.source() : object.as<LwDataSource>().package();
        return above ? above.id() : desktop::Root;
    }
    desktop::Look look(RowId row, int) override {
        const LwObject object = objectOf(row);
        // A use can vanish while its row is still in the tree, until the next refresh. Such a row
        // stays blank, and this must come before the kind of the object is asked for.
        if (!object) return {};
        const ObjectKind& kind = window_.kind(object);
        if (row >> NumberShift == 0) return {.text = object.name(), .icon = kind.icon(object)};
        const ColumnUse use = userOf(model_.find(static_cast<std::uint32_t>(row)), row >> NumberShift).use;
        const UseText& text = uses[static_cast<std::size_t>(use) - 1];
        return {.text = std::string(text.kind) + " `" + kind.text(object) + "` (" + text.role + ")",
                .icon = kind.icon(object)};
    }

  private:
    static constexpr int NumberShift = 32;
    static constexpr RowId ObjectMask = (RowId{1} << NumberShift) - 1;
    // Empty: it doesn't use the column any more.
    static ColumnUser userOf(const LwObject& column, std::size_t number) {
        // The number is at least 1 here, since both callers deal with 0 before. One that is too
        // high gives an empty user instead of reading past the end.
        const std::vector<ColumnUser> users = column.as<LwColumn>().users();
        return number <= users.size() ? users[number - 1] : ColumnUser();
    }

    BuilderWindow& window_;
    const LwModel model_;
};

class ReferenceDialog : public desktop::Dialog {
  public:
    ReferenceDialog(BuilderWindow& window, const LwObject& shown)
        : Dialog("Column Reference", &window), window_(window), rows_(window) {
        constexpr int Width = 26, Height = 20;  // in line heights
        tree_ = new desktop::Tree(rows_, &body());
        tree_->setObjectName("columns");
        tree_->setMinimumSize(QSize(Width, Height) * fontMetrics().height());
        desktop::Form(body()).fill(tree_);
        properties_ = addButton("&Properties...", [this] { showProperties(); });
        addButton("Prin&t", [this] { desktop::printTree(*tree_, {.title = "Column Reference"}, this); });
        addButton("&Close", [this] { reject(); });
        setSizable();
        connect(tree_, &desktop::Tree::rowsSelected, this, [this] { properties_->setEnabled(hasProperties()); });
        connect(tree_, &desktop::Tree::rowActivated, this, [this] { showProperties(); });
        // Opening the row as well puts the columns of a source, or the uses of a column, in sight
        // at once.
        if (shown && tree_->select(shown.id())) tree_->setOpen(shown.id(), true);
        // Needed besides the signal, which doesn't come when no row gets selected.
        properties_->setEnabled(hasProperties());
    }

  private:
    // An item of a package that isn't calculated is the package's own.
    bool hasProperties() const {
        const LwObject object = rows_.objectOf(tree_->current());
        return object &&
               (object.kind() != ObjectType::Attribute || !Edit<LwColumn>(object.as<LwColumn>())->expression.empty());
    }
    void showProperties() {
        // Asked again here because activating a row leads here too, past the disabled button. The
        // tree is refreshed only when the properties were changed, as a new name has to show in
        // its rows.
        if (hasProperties() && window_.showProperties(rows_.objectOf(tree_->current()))) tree_->refresh();
    }

    BuilderWindow& window_;
    ReferenceRows rows_;
    desktop::Tree* tree_;
    QPushButton* properties_;
};

}  // namespace

void showColumnReference(BuilderWindow& window, const LwObject& shown) {
    ReferenceDialog(window, shown).run();
}

void addColumnDialogs(Registry& registry) {
    registry.add({.id = CheckColumns, .run = checkColumns});
    registry.add({.id = ShowReference, .run = [](BuilderWindow& window) {
                      const ModelView* view = window.activeView();
                      const LwObject selected = view ? view->selectedObject() : LwObject();
                      // Without an active view, or with something else selected, the tree opens
                      // with no row chosen.
                      const bool isShown = selected.as<LwDataSource>() || selected.as<LwColumn>();
                      showColumnReference(window, isShown ? selected : LwObject());
                  }});
}

}  // namespace windows
