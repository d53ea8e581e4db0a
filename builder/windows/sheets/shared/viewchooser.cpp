/*
 * Lets the user pick a view of a dimension in a small dialog. The views are read once and listed
 * in the same order, so the chosen row serves as index into that vector. OK is enabled only while
 * something is selected.
 */
#include "builder/windows/sheets/shared/viewchooser.h"

#include <algorithm>

#include <QLayout>
#include <QListWidget>
#include <QPushButton>

#include "desktop/dialogs/dialog.h"
#include "desktop/guard.h"
#include "desktop/text.h"

namespace windows {
namespace {

using modelaccess::LwView;

class ViewDialog : public desktop::Dialog {
  public:
    ViewDialog(const std::vector<LwView>& views, const LwView& current, QWidget* parent)
        : Dialog("Select a View", parent), list_(new QListWidget(&body())) {
        list_->setObjectName("views");
        body().layout()->addWidget(list_);
        for (const LwView& view : views) list_->addItem(desktop::qt(view.name()));
        // A current view that is not among them selects nothing, and OK then starts disabled.
        const auto place = std::ranges::find(views, current);
        if (place != views.end()) list_->setCurrentRow(static_cast<int>(place - views.begin()));
        QPushButton* ok = addButton("OK", [this] { accept(); });
        addButton("Cancel", [this] { reject(); });
        const auto follow = [this, ok] { ok->setEnabled(!list_->selectedItems().isEmpty()); };
        connect(list_, &QListWidget::itemSelectionChanged, this, follow);
        connect(list_, &QListWidget::itemDoubleClicked, this, desktop::guard([this] { accept(); }));
        // Called once by hand, because the first selection was made before the signal was
        // connected.
        follow();
    }
    int chosen() const { return list_->currentRow(); }

  private:
    QListWidget* list_;
};

}  // namespace

std::optional<LwView> chooseView(const modelaccess::LwDimension& dimension, const LwView& current, QWidget& parent) {
    const std::vector<LwView> views = dimension.views().all();
    ViewDialog dialog(views, current, &parent);
    // Must come before chosen() is used as an index: with nothing selected the row can be -1.
    if (!dialog.run()) return {};
    return views[static_cast<std::size_t>(dialog.chosen())];
}

}  // namespace windows
