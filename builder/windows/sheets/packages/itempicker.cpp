/*
 * Runs two choosers over a metadata package: a tree of its items, and a flat list of the filters
 * that its other queries have. The free functions build a dialog, run it and read the choice only
 * after it was accepted. A filter is found by its position in the list, so the vector that filled
 * the list must be the one that is indexed afterwards.
 */
#include "builder/windows/sheets/packages/itempicker.h"

#include <algorithm>

#include <QListWidget>
#include <QPushButton>

#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/views/explorer/packagerows.h"
#include "desktop/dialogs/dialog.h"
#include "desktop/lists/tree.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"

namespace windows {
namespace {

constexpr QSize ListSize{18, 16};  // in line heights

class ItemDialog : public desktop::Dialog {
  public:
    ItemDialog(const LwDataSource& package, QWidget* parent)
        : Dialog(textOf(MessageId::FramewellModelCaption), parent),
          browser_(package),
          rows_(browser_, PackageItems::All),
          tree_(new desktop::Tree(rows_, &body())) {
        tree_->setObjectName("package items");
        tree_->setMinimumSize(ListSize * fontMetrics().height());
        desktop::Form(body()).fill(tree_);
        QPushButton* ok = addButton("OK", [this] { accept(); });
        addButton("Cancel", [this] { reject(); });
        // Nothing is selected at first; rowsSelected then turns OK on for an item and off for
        // other rows.
        ok->setEnabled(false);
        connect(tree_, &desktop::Tree::rowsSelected, this,
                [this, ok] { ok->setEnabled(rows_.isItem(tree_->current())); });
        // Activating a row must pass the same test as OK, or chosen() would be asked for a row
        // that is no item.
        connect(tree_, &desktop::Tree::rowActivated, this, [this](desktop::RowId row) {
            if (rows_.isItem(row)) accept();
        });
    }
    PackageEntry chosen() const { return rows_.entry(tree_->current()); }

  private:
    // Members are initialized in this order, and it matters: rows_ is made from browser_, and
    // tree_ from rows_.
    PackageBrowser browser_;
    PackageRows rows_;
    desktop::Tree* tree_;
};

class FilterChoice : public desktop::Dialog {
  public:
    FilterChoice(const std::vector<LwFilter>& filters, QWidget* parent)
        : Dialog("Import Filter", parent), list_(new QListWidget(&body())) {
        list_->setObjectName("filters");
        list_->setMinimumSize(ListSize * fontMetrics().height());
        for (const LwFilter& filter : filters)
            list_->addItem(desktop::qt(filter.name() + " (" + filter.parent().name() + ")"));
        // With a first row selected, OK pressed at once yields 0 and not the -1 of a list without
        // a current row.
        list_->setCurrentRow(0);
        connect(list_, &QListWidget::itemActivated, this, [this] { accept(); });
        desktop::Form(body()).fill(list_);
        addOkCancel();
    }
    std::size_t chosen() const { return static_cast<std::size_t>(list_->currentRow()); }

  private:
    QListWidget* list_;
};

}  // namespace

std::optional<PackageEntry> choosePackageItem(const LwDataSource& package, QWidget& beside) {
    ItemDialog dialog(package, &beside);
    return dialog.run() ? std::optional(dialog.chosen()) : std::nullopt;
}

std::vector<LwFilter> importableFilters(const LwDataSource& query) {
    std::vector<LwFilter> filters;
    // A query outside a package has no neighbours to take filters from.
    if (!query.package()) return filters;
    for (const LwDataSource& other : query.package().queries())
        if (other != query)
            for (const LwFilter& filter : other.filters()) filters.push_back(filter);
    return filters;
}

// Expects at least one importable filter; the Filters page disables its button when there is none.
LwFilter chooseFilter(const LwDataSource& query, QWidget* parent) {
    const std::vector<LwFilter> filters = importableFilters(query);
    FilterChoice dialog(filters, parent);
    return dialog.run() ? filters.at(dialog.chosen()) : LwFilter();
}

}  // namespace windows
