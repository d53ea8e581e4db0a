/*
 * Shows a vector of items as a flat tree with tick boxes. Items holds the vector and answers the
 * tree's questions about rows, while CheckList passes settings on to it and asks for a repaint or
 * a refresh. A click comes in through tick(), which changes the states in the vector and then
 * emits ticked(), so a listener finds the new states in items().
 */
#include "desktop/lists/checklist.h"

#include <algorithm>
#include <numeric>

#include <QMimeData>

namespace desktop {

// With the top bit set, colour() takes the rest, 13, as an index into its roles, which gives
// Highlight there.
constexpr std::uint32_t SystemHighlight = 0x8000000d;

// A row's id is its place, from 1 on.
class CheckList::Items : public RowSource {
  public:
    std::vector<RowId> children(RowId parent) override {
        // Only the root has children. Three items give the ids 1, 2 and 3, which is why the other
        // methods look at row - 1.
        std::vector<RowId> rows(parent == Root ? items.size() : 0);
        std::iota(rows.begin(), rows.end(), 1);
        return rows;
    }
    Look look(RowId row, int) override {
        const CheckItem& item = items[row - 1];
        return {.text = item.text,
                .bold = item.bold,
                .italic = item.italic,
                .quiet = !item.enabled || item.readOnly,
                .tick = item.tick,
                .mark = item.marked ? std::optional(markColour) : std::nullopt,
                .tip = item.tip};
    }
    void tick(RowId row, bool) override {
        CheckItem& item = items[row - 1];
        if (!item.enabled || item.readOnly) return;
        // With three states a box goes from None to All, then Some, then None; with two, Some is
        // left for None as well.
        if (item.tick == Tick::None)
            item.tick = Tick::All;
        else
            item.tick = item.tick == Tick::All && three ? Tick::Some : Tick::None;
        // All that are selected go along.
        const std::vector<RowId> selected = list->selected();
        // The others take the clicked row's new state instead of each moving on by one, so a mixed
        // selection becomes uniform. A click outside the selection changes its own row alone.
        if (std::ranges::find(selected, row) != selected.end())
            for (const RowId other : selected)
                if (CheckItem& also = items[other - 1]; also.enabled && !also.readOnly) also.tick = item.tick;
        list->viewport()->update();
        emit list->ticked(static_cast<int>(row) - 1);
    }

    std::unique_ptr<QMimeData> drag(std::span<const RowId> rows) override {
        // Only the first row is handed on, and there must be one.
        return dragged ? dragged(static_cast<int>(rows.front()) - 1) : nullptr;
    }

    CheckList* list = nullptr;
    std::function<std::unique_ptr<QMimeData>(int)> dragged;
    std::vector<CheckItem> items;
    bool three = false;
    std::uint32_t markColour = SystemHighlight;
};

CheckList::CheckList(QWidget* parent) : CheckList(std::make_unique<Items>(), parent) {}

// The base gets its reference before items_ takes over the pointer. Moving the pointer leaves the
// object where it is, so the reference stays good.
CheckList::CheckList(std::unique_ptr<Items> items, QWidget* parent) : Tree(*items, parent), items_(std::move(items)) {
    items_->list = this;
    setRootIsDecorated(false);
}

// Stands here because unique_ptr needs the whole of Items to delete it, and the header only
// declares it.
CheckList::~CheckList() = default;

void CheckList::setItems(std::vector<CheckItem> items) {
    items_->items = std::move(items);
    refresh();
}

const std::vector<CheckItem>& CheckList::items() const {
    return items_->items;
}

void CheckList::setThreeStates(bool three) {
    items_->three = three;
}

void CheckList::setMarkColour(std::uint32_t colour) {
    items_->markColour = colour;
    viewport()->update();
}

void CheckList::setDrag(std::function<std::unique_ptr<QMimeData>(int)> drag) {
    items_->dragged = std::move(drag);
}

int CheckList::currentPlace() const {
    return static_cast<int>(current()) - 1;
}

}  // namespace desktop
