/*
 * Edits a copy of the sort settings of all three axes; the grid itself is only read. The
 * constructor copies the settings, lets propose fill in deciders for rows and columns, and only
 * then builds one group of controls per axis, because the fields show what the settings hold at
 * that time. The controls write back into the copy, which the caller gets from settings().
 */
#include "client/windows/dialogs/sortdialog.h"

#include <QComboBox>

namespace windows {

using grid::AxisId;
using grid::SortBy;
using grid::SortOrder;

struct SortDialog::Texts {
    const char *title, *sorting, *decider, *order, *repeats;
};

namespace {

// Used for settings_, deciders_ and the texts alike, so rows and columns have to be 0 and 1 and
// layers 2: deciders_ has room for two.
std::size_t index(AxisId axis) {
    return static_cast<std::size_t>(axis);
}
bool canSortBy(const grid::Axis& axis, grid::Position position) {
    return axis.canSortBy(axis.at(position, 0));
}
bool isNested(const grid::Axis& axis) {
    return axis.levels(0, grid::List::Actual) > 1;
}

}  // namespace

SortDialog::SortDialog(const grid::Grid& grid, const grid::Selection& selection, QWidget* parent)
    : Dialog("Sort", parent), grid_(grid) {
    constexpr Texts texts[] = {{"Row(s)", "&Sorting:", "Colu&mn:", "&Row sort order:", "Au&tomatically re-sort"},
                               {"Column(s)", "S&orting:", "Ro&w:", "&Column sort order:", "Automat&ically re-sort"},
                               {"Layer(s)", "Sortin&g:", "", "La&yer sort order:", "Automatically r&e-sort"}};
    for (const AxisId axis : grid::allAxes) settings_[index(axis)] = grid.axis(axis).content().sort;
    // Layers are not offered "By value", so a stored one starts as "None".
    if (settings_[index(AxisId::Layers)].by == SortBy::Value) settings_[index(AxisId::Layers)].by = SortBy::Nothing;
    propose(selection);
    desktop::Form form(body());
    for (const AxisId axis : grid::allAxes) addAxis(form, axis, texts[index(axis)]);
    addOkCancel();
}

// The one row or column that is selected orders the other axis, unless another one does already.
void SortDialog::propose(const grid::Selection& selection) {
    for (const AxisId axis : {AxisId::Rows, AxisId::Columns}) {
        grid::SortSettings& sort = settings_[index(axis)];
        const grid::Axis& other = grid_.axis(grid::crossing(axis));
        // A decider that is in use stays. One that is stored while the axis sorts otherwise is
        // replaced by the proposal.
        if (sort.by == SortBy::Value && sort.decider != 0) continue;
        const std::vector<grid::MemberRef> selected = selection.members(other.id());
        // With exactly one member selected on the other axis, that one decides; with none or
        // several, the first one does. A member that can't be sorted by leaves 0, which means no
        // decider.
        const grid::MemberId decider = selected.size() == 1 ? selected[0].member : other.at(0, 0);
        sort.decider = decider != 0 && other.canSortBy(decider) ? other.expression(decider) : 0;
    }
}

void SortDialog::addAxis(desktop::Form& form, AxisId id, const Texts& texts) {
    const grid::Axis& axis = grid_.axis(id);
    grid::SortSettings& sort = settings_[index(id)];
    form.group(texts.title);
    std::vector<desktop::Option> ways = {{"None", static_cast<int>(SortBy::Nothing)},
                                         {"By label", static_cast<int>(SortBy::Label)}};
    // Sorting by value needs a single level on this axis and something on the other one to take
    // the values from.
    const bool byValue = id != AxisId::Layers && !isNested(axis) && grid_.axis(grid::crossing(id)).count() > 0;
    if (byValue) ways.push_back({"By value", static_cast<int>(SortBy::Value)});
    bind(form.list(texts.sorting, ways), sort.by).usable([&axis] { return axis.count() > 0; });
    if (id != AxisId::Layers && isNested(axis)) form.note("Several levels are sorted by label only.");
    if (id != AxisId::Layers) {
        const grid::Axis& other = grid_.axis(grid::crossing(id));
        // The field lives on the heap, so this reference stays good for the callbacks below after
        // addAxis has returned.
        PlaceField& decider =
            *(deciders_[index(id)] = std::make_unique<PlaceField>(
                  form, texts.decider, PlaceChoice{canSortBy, "category is not sortable"}, [this, id, &sort, &other] {
                      const grid::Position place = deciders_[index(id)]->position();
                      // The field knows positions, but the setting keeps the member's expression,
                      // which deciderPlace turns back into a position.
                      sort.decider = other.expression(other.at(place, 0));
                  }));
        decider.show(other, deciderPlace(id));
        const auto follow = [&sort, &decider] { decider.setEnabled(sort.by == SortBy::Value); };
        bind.onChange(follow);
        // onChange reports later changes only, so the first state is set by hand.
        follow();
    }
    const auto isSorted = [&sort] { return sort.by != SortBy::Nothing; };
    // The list has no entry for None, so an axis without an order starts as ascending.
    if (sort.order == SortOrder::None) sort.order = SortOrder::Ascending;
    bind(form.list(texts.order, {{"Ascending", static_cast<int>(SortOrder::Ascending)},
                                 {"Descending", static_cast<int>(SortOrder::Descending)}}),
         sort.order)
        .usable(isSorted);
    bind(form.check(texts.repeats), sort.repeats).usable(isSorted);
}

grid::Position SortDialog::deciderPlace(AxisId axis) const {
    const grid::PoolNumber decider = settings_[index(axis)].decider;
    return decider == 0 ? grid::NoPosition : grid_.axis(grid::crossing(axis)).find(decider);
}

}  // namespace windows
