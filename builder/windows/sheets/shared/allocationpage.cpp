/*
 * Edits how measures are allocated at one place of the model. AllocatedObject holds the working
 * list, and the page shows it as a tree and writes each choice straight into it. Selecting rows
 * rebuilds the offered choices, and picking one applies it to all selected rows. The model gets
 * the list only through storeAllocations, which must follow a call of allocations, since that
 * fills the list.
 */
#include "builder/windows/sheets/shared/allocationpage.h"

#include <QComboBox>

#include "builder/windows/sheets/shared/texts.h"
#include "desktop/guard.h"
#include "desktop/lists/tree.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"

namespace windows {

std::vector<Allocation>& AllocatedObject::allocations(const LwObject& place) {
    // Read from the model on first use only. Later calls return the same list with its unstored
    // changes, whatever place they name.
    if (!now_) now_ = before_ = modelaccess::allocations(place);
    return *now_;
}

void AllocatedObject::storeAllocations(const LwObject& place) {
    setAllocations(place, *now_);
}

namespace {

bool canBeAllocated(EditedObject& edited) {
    // An object that doesn't exist yet has no allocations to show, so it is tested first.
    return edited.object() && canAllocate(edited.object());
}

// Rows are the allocations by their places, counted from 1.
class AllocationPage : public desktop::Page, private desktop::RowSource {
  public:
    explicit AllocationPage(EditedObject& edited) : edited_(edited), place_(edited.object()) {}

    void build() override {
        // Comes before the tree, whose rows are read through this pointer. The cast throws if the
        // edited object isn't an AllocatedObject.
        allocations_ = &dynamic_cast<AllocatedObject&>(edited_).allocations(place_);
        desktop::Form form(*this);
        tree_ = new desktop::Tree(*this, this);
        tree_->setObjectName("measures");
        tree_->setSeveral(true);
        form.fill(tree_);
        type_ = form.list("&Allocation type:");
        bind(type_, choice_).usable([this] { return !tree_->selected().empty(); }).changed([this] { choose(); });
        // offer has to run first: it refills the choices and sets choice_, which show then
        // displays.
        connect(tree_, &desktop::Tree::rowsSelected, this, desktop::guard([this] {
                    offer();
                    bind.show();
                }));
        if (!allocations_->empty()) tree_->select(1);
        offer();
    }

  private:
    using RowId = desktop::RowId;
    // Keeps both sorts of choice in one int: measures_[2] is 102, so the values of the plain types
    // must stay below 100.
    static constexpr int FirstMeasure = 100;  // choices behind the plain types: in the proportions of a measure

    std::vector<RowId> children(RowId) override {
        std::vector<RowId> rows;
        for (std::size_t i = 1; i <= allocations_->size(); ++i) rows.push_back(i);
        return rows;
    }
    std::vector<std::string> headings() override {
        return {textOf(MessageId::HeadingMeasure), textOf(MessageId::HeadingAllocationType)};
    }
    desktop::Look look(RowId row, int column) override {
        const Allocation& allocation = (*allocations_)[row - 1];
        if (column != 0) return {.text = allocationText(place_, allocation)};
        return {.text = allocation.measure.name(), .icon = "measure"};
    }

    // Several measures can't go by one: it may be among them.
    void offer() {
        const std::vector<RowId> rows = tree_->selected();
        measures_.clear();
        type_->clear();
        choice_ = 0;
        if (rows.empty()) return;
        const Allocation& first = (*allocations_)[rows.front() - 1];
        // Each candidate takes the measure of the first selected row, so that the comparison turns
        // on the type and not on the measure. With several rows selected, the first one decides
        // which choice is shown.
        const auto add = [&](Allocation allocation, int value) {
            allocation.measure = first.measure;
            type_->addItem(desktop::qt(allocationText(place_, allocation)), value);
            if (allocation == first) choice_ = value;
        };
        const auto category = place_.as<LwCategory>();
        // The default is offered only for a category below the root.
        if (category && category.categoryKind() != CategoryKind::Root)
            add({.type = AllocationType::Default}, static_cast<int>(AllocationType::Default));
        for (const AllocationType type : {AllocationType::None, AllocationType::Constant})
            add({.type = type}, static_cast<int>(type));
        if (rows.size() > 1) return;
        // Kept in step with the list, as choose turns a value back into an index here.
        measures_ = allocationChoices(place_, first.measure);
        for (std::size_t i = 0; i < measures_.size(); ++i)
            add({.type = AllocationType::Allocate, .by = measures_[i]}, FirstMeasure + static_cast<int>(i));
    }

    void choose() {
        for (const RowId row : tree_->selected()) {
            Allocation& allocation = (*allocations_)[row - 1];
            const bool byMeasure = choice_ >= FirstMeasure;
            allocation.type = byMeasure ? AllocationType::Allocate : static_cast<AllocationType>(choice_);
            // A plain type also clears the measure to go by, so none is left over from an earlier
            // choice. A choice of 102 gives Allocate by measures_[2].
            allocation.by = byMeasure ? measures_[static_cast<std::size_t>(choice_ - FirstMeasure)] : LwMeasure();
        }
        tree_->refresh();
    }

    EditedObject& edited_;
    LwObject place_;
    // Points into the AllocatedObject, which owns the list; null until build.
    std::vector<Allocation>* allocations_ = nullptr;
    std::vector<LwMeasure> measures_;  // that the selected one can go by
    int choice_ = 0;
    desktop::Tree* tree_ = nullptr;
    QComboBox* type_ = nullptr;
};

}  // namespace

PageMaker allocationPage() {
    constexpr int Help = 201;
    return {"Allocation", Help, [](EditedObject& edited) { return new AllocationPage(edited); }, canBeAllocated};
}

}  // namespace windows
