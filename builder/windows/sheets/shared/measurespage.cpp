/*
 * Lists the model's measures with their status and lets the selected ones be included or excluded
 * by button or context menu. Only exclusions are stored, so a measure missing from the subset's
 * list counts as included. The tree asks this page for rows, headings and texts; a button press
 * changes the subset and then refreshes the tree, which asks again.
 */
#include "builder/windows/sheets/shared/measurespage.h"

#include <algorithm>

#include <QMenu>
#include <QPushButton>

#include "builder/windows/sheets/shared/buttonrow.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/shell/builderwindow.h"
#include "desktop/guard.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"

namespace windows {

// Rows are the model's measures by their places, counted from 1.
void IncludedMeasuresPage::build() {
    // Read once here. Row numbers index this vector, so it must keep its order while the tree
    // shows it.
    measures_ = BuilderWindow::of(*this).document().model().measures().all();
    desktop::Form form(*this);
    tree_ = new desktop::Tree(*this, this);
    tree_->setObjectName("measures");
    tree_->setSeveral(true);
    form.fill(tree_);
    auto* buttons = new ButtonRow(this);
    include_ = buttons->add("&Include", [this] { include(true); });
    exclude_ = buttons->add("&Exclude", [this] { include(false); });
    form.add(buttons);
    // A new selection shows the bindings again, which runs the onShow handler below and so enables
    // or disables the buttons.
    connect(tree_, &desktop::Tree::rowsSelected, this, [this] { bind.show(); });
    connect(tree_, &desktop::Tree::menuWanted, this, [this](const QPoint& where) {
        QMenu menu(this);
        // The entries click the buttons themselves, so menu and buttons cannot differ in what they
        // do or when they are usable.
        for (QPushButton* each : {include_, exclude_})
            menu.addAction(each->text(), each, &QPushButton::click)->setEnabled(each->isEnabled());
        menu.exec(where);
    });
    bind.onShow([this] {
        const bool any = !tree_->selected().empty();
        include_->setEnabled(any);
        exclude_->setEnabled(any);
    });
}

std::vector<desktop::RowId> IncludedMeasuresPage::children(RowId) {
    std::vector<RowId> rows;
    for (std::size_t i = 1; i <= measures_.size(); ++i) rows.push_back(i);
    return rows;
}

std::vector<std::string> IncludedMeasuresPage::headings() {
    return {textOf(MessageId::HeadingMeasures), textOf(MessageId::HeadingStatus)};
}

desktop::Look IncludedMeasuresPage::look(RowId row, int column) {
    const LwMeasure& measure = measures_[row - 1];
    if (column == 0) return {.text = measure.name(), .icon = "measure"};
    return {.text = textOf(isIncluded(measure) ? MessageId::Included : MessageId::Excluded)};
}

bool IncludedMeasuresPage::isIncluded(const LwMeasure& measure) const {
    return std::ranges::find(subset_.excludedMeasures, measure) == subset_.excludedMeasures.end();
}

void IncludedMeasuresPage::include(bool included) {
    for (const RowId row : tree_->selected()) {
        const LwMeasure& measure = measures_[row - 1];
        // Excluding checks first, so that a measure already excluded is not entered a second time.
        if (included)
            std::erase(subset_.excludedMeasures, measure);
        else if (isIncluded(measure))
            subset_.excludedMeasures.push_back(measure);
    }
    tree_->refresh();
}

}  // namespace windows
