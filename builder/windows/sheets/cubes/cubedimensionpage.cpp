/*
 * Lets the user choose, for one or several dimensions at once, whether a Dimvault shows all of a
 * dimension, leaves it out or shows one of its views. The tree lists the dimensions, and selecting
 * rows refills the list of views through bind.show(). A choice in that list is written by choose()
 * into the subset being edited, from which look() then draws the second column. A dimension
 * without an entry in the subset is shown whole.
 */
#include <algorithm>

#include <QComboBox>

#include "builder/document/objectlists.h"
#include "builder/windows/sheets/cubes/cubepages.h"
#include "builder/windows/sheets/shared/texts.h"
#include "desktop/guard.h"
#include "desktop/text.h"

namespace windows {
namespace {

// The values are places in the list, so showViews() must add its entries in this order. The views
// of the dimension itself follow from place 2 on.
enum Entry { All, Omitted, FirstView };  // of the list of views

}  // namespace

// Rows are the dimensions by their places, counted from 1.
void CubeDimensionPage::build() {
    CubePage::build();
    dimensions_ = model_.dimensions().all();
    desktop::Form form(*this);
    tree_ = new desktop::Tree(*this, this);
    tree_->setObjectName("dimensions");
    tree_->setSeveral(true);
    form.fill(tree_);
    list_ = form.list("&View:");
    bind.onShow([this] { showViews(); });
    bind(list_, view_).usable([this] { return !tree_->selected().empty(); }).changed([this] { choose(); });
    connect(tree_, &desktop::Tree::rowsSelected, this, [this] { bind.show(); });
}

std::vector<desktop::RowId> CubeDimensionPage::children(desktop::RowId) {
    std::vector<desktop::RowId> rows;
    for (std::size_t i = 1; i <= dimensions_.size(); ++i) rows.push_back(i);
    return rows;
}

std::vector<std::string> CubeDimensionPage::headings() {
    return {textOf(MessageId::HeadingDimensions), textOf(MessageId::HeadingView)};
}

desktop::Look CubeDimensionPage::look(desktop::RowId row, int column) {
    const LwDimension& dimension = dimensions_[row - 1];
    if (column == 0) return {.text = dimension.name(), .icon = "dimension"};
    // No entry and an entry of kind AllCategories mean the same.
    const Subset::Part* its = part(dimension);
    if (!its || its->kind == ViewKind::AllCategories) return {.text = textOf(MessageId::AllCategoriesView)};
    if (its->kind == ViewKind::OmitDimension) return {.text = textOf(MessageId::OmitDimensionView)};
    return {.text = its->view ? its->view.name() : std::string()};
}

// The result points into the vector in edit, so it must not be kept across choose(), which erases
// and appends there.
const Subset::Part* CubeDimensionPage::part(const LwDimension& dimension) const {
    const std::vector<Subset::Part>& parts = edit->subset.dimensions;
    const auto found = std::ranges::find(parts, dimension, &Subset::Part::dimension);
    return found == parts.end() ? nullptr : &*found;
}

// Several dimensions have only in common that they can be shown or left out.
void CubeDimensionPage::showViews() {
    const std::vector<desktop::RowId> rows = tree_->selected();
    views_.clear();
    if (rows.size() == 1) views_ = document::ownViews(dimensions_[rows[0] - 1]);
    list_->clear();
    for (const MessageId text : {MessageId::AllCategoriesView, MessageId::OmitDimensionView})
        list_->addItem(desktop::qt(textOf(text)), list_->count());
    for (const LwView& view : views_) list_->addItem(desktop::qt(view.name()), list_->count());
    // Stays -1, no choice, with several rows or when the stored view isn't among those offered.
    view_ = -1;
    if (rows.size() != 1) return;
    const Subset::Part* its = part(dimensions_[rows[0] - 1]);
    if (!its || its->kind == ViewKind::AllCategories)
        view_ = All;
    else if (its->kind == ViewKind::OmitDimension)
        view_ = Omitted;
    else if (const auto place = std::ranges::find(views_, its->view); place != views_.end())
        view_ = FirstView + static_cast<int>(place - views_.begin());
}

void CubeDimensionPage::choose() {
    for (const desktop::RowId row : tree_->selected()) {
        const LwDimension& dimension = dimensions_[row - 1];
        // The old entry goes first, so that a dimension never gets two. For All nothing is added
        // afterwards.
        std::erase_if(edit->subset.dimensions, [&](const Subset::Part& each) { return each.dimension == dimension; });
        if (view_ == Omitted) edit->subset.dimensions.push_back({dimension, ViewKind::OmitDimension, {}});
        // Place 3 stands for views_[1]. With several rows views_ is empty and the list ends at
        // Omitted.
        if (view_ >= FirstView)
            edit->subset.dimensions.push_back(
                {dimension, ViewKind::Custom, views_[static_cast<std::size_t>(view_ - FirstView)]});
    }
    tree_->refresh();
}

}  // namespace windows
