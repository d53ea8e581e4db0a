/*
 * Holds a choice of either categories or saved subsets, together with the pressed options, and
 * carries it into the report's grid. Choosing one kind drops the other, and add() takes its path
 * by whether there are subsets. Where things go is worked out by targetOn from the current
 * heading, for the check as well as for the insertion. Edits run inside a grid::Change that is
 * marked done after the last one has succeeded. The commands at the end hand over to the scene's
 * director, which must not be null when they are run or asked for their state.
 */
#include "client/page/actions/adddirector.h"

#include <algorithm>

#include "client/grid/grid.h"
#include "client/page/actions/edits.h"
#include "client/page/page.h"
#include "client/queries/queries.h"
#include "client/report/report.h"

namespace actions {
namespace {

using grid::AxisId;
using grid::Insert;
using grid::Outcome;

struct Target {
    grid::Place place;
    Insert how;
};

// Behind the current heading, at the outermost level that it spans; without one, at the end of the axis.
Target targetOn(const grid::Grid& grid, AxisId id) {
    // An Explorer axis is replaced as a whole, so no position is named.
    if (grid.mode() == grid::Mode::Explorer) return {{id, grid::NoPosition, 0}, Insert::Replace};
    const grid::Axis& axis = grid.axis(id);
    grid::Place place = grid.current(id);
    // The place is one past the last position. With 5 positions it is position 5, but on an empty
    // axis it is position 0 with After.
    if (place.position == grid::NoPosition)
        return {{id, axis.count(), 0}, axis.count() == 0 ? Insert::After : Insert::Before};
    while (place.level < axis.outermost(place.position) && axis.joined(place.position, place.level)) ++place.level;
    // The level has climbed while the heading was joined to the one above. From level 0, with
    // levels 0 and 1 joined and 2 outermost, it ends at 2, so the new categories don't split the
    // heading.
    return {place, Insert::After};
}

}  // namespace

// ---- What is chosen

void AddDirector::choose(std::vector<Run> runs) {
    // Clearing comes first, so an empty list of runs serves to drop the whole choice, subsets
    // included.
    categories_.clear();
    dimensions_.clear();
    subsets_.clear();
    for (Run& run : runs) {
        if (run.empty()) continue;
        // The first category speaks for its whole run, so a run must not mix dimensions.
        const QmdsId dimension = report_.cube().category(run.front()).dimension().id();
        const auto known = std::ranges::find(dimensions_, dimension, &Dimension::id);
        // Several runs of one dimension add up in one entry. Runs of 2 and 1 categories of the
        // same dimension give 3 chosen, and hasOneOfEach then answers false.
        if (known == dimensions_.end())
            dimensions_.push_back({dimension, run.size()});
        else
            known->chosen += run.size();
        // Moving empties the run, so its size has to be counted before this.
        if (categories_.empty())
            categories_ = std::move(run);
        else
            categories_.insert(categories_.end(), run.begin(), run.end());
    }
}

void AddDirector::chooseSubsets(std::vector<int> keys) {
    // This empties the categories and dimensions too, so hasCategories is false while subsets are
    // chosen.
    choose({});
    subsets_ = std::move(keys);
}

bool AddDirector::hasOneOfEach() const {
    // The first test is needed because all_of is true for an empty list.
    return hasCategories() && std::ranges::all_of(dimensions_, [](const Dimension& each) { return each.chosen == 1; });
}

// ---- Options

bool AddDirector::canPress(AddOption option) const {
    if (!hasCategories() || report_.grid().mode() == grid::Mode::Explorer) return false;
    // An intersection needs one category from each of at least two dimensions.
    return option != AddOption::Intersect || (hasOneOfEach() && dimensions_.size() > 1);
}

void AddDirector::press(AddOption option) {
    const bool isBelow = option == AddOption::NextLevel || option == AddOption::LowestLevel;
    // The options form two groups that don't affect each other. Pressing Sum after Each leaves
    // Sum, while NextLevel stays pressed beside it.
    std::optional<AddOption>& group = isBelow ? below_ : how_;
    if (group == option)
        group.reset();
    else
        group = option;
}

// An option that no longer fits what is chosen has no effect.
grid::AddOptions AddDirector::options() const {
    using Options = grid::AddOptions;
    Options options;
    // Whether the option fits is asked again here, because the choice may have changed since it
    // was pressed.
    if (below_ && canPress(*below_))
        options.which = below_ == AddOption::NextLevel ? Options::Children : Options::LowestDescendants;
    if (!how_ || !canPress(*how_)) return options;
    // The order must follow AddOption from Each on, since the index is the distance from Each.
    // Average is 4 and Each is 2, so entry 2 is taken.
    constexpr Options::How hows[] = {Options::How::Each,  Options::How::Sum,          Options::How::Average,
                                     Options::How::Share, Options::How::Intersection, Options::How::Levels};
    options.how = hows[static_cast<int>(*how_) - static_cast<int>(AddOption::Each)];
    return options;
}

// ---- What is done with it

bool AddDirector::canAdd(AxisId axis) const {
    const grid::Grid& grid = report_.grid();
    // One subset whose query is gone or incomplete rules out adding the others as well.
    if (!subsets_.empty())
        return grid.mode() == grid::Mode::Reporter &&
               std::ranges::all_of(subsets_, [&queries = report_.queries()](int each) {
                   const auto key = static_cast<queries::Key>(each);
                   return queries.find(key) != nullptr && queries.isComplete(key);
               });
    if (!hasCategories()) return false;
    const auto [place, how] = targetOn(grid, axis);
    // The first category stands for the rest in this check, so the insertion can still answer with
    // another outcome.
    return report_.grid().edit().allowed(place, std::span(categories_).first(1)).has(how);
}

Outcome AddDirector::add(AxisId axis) {
    if (!canAdd(axis)) return Outcome::Refused;
    const Outcome outcome = subsets_.empty() ? addCategories(axis) : addSubsets(axis);
    if (outcome != Outcome::Done) return outcome;
    // The options hold for one successful addition. After a failure they stay pressed for another
    // try.
    release();
    // If the layers still have no current place after the addition, the first one becomes current.
    if (axis == AxisId::Layers && report_.grid().current(axis).position == grid::NoPosition)
        report_.grid().setCurrent({axis, 0, 0});
    return outcome;
}

Outcome AddDirector::addCategories(AxisId axis) {
    // The early ways out of this function and its neighbours skip done(), which leaves the step
    // unfinished and the report as it was.
    grid::Change change(report_.grid(), grid::UndoText::AddCategory);
    const auto [place, how] = targetOn(report_.grid(), axis);
    const Outcome outcome = report_.grid().edit().insert(place, categories_, how, options());
    if (outcome == Outcome::Done) change.done();
    return outcome;
}

Outcome AddDirector::addSubsets(AxisId axis) {
    grid::Change change(report_.grid(), grid::UndoText::AddSubset);
    for (const int key : subsets_) {
        // The target is looked up afresh for each subset, because the insertion before it has
        // changed the axis.
        const auto [place, how] = targetOn(report_.grid(), axis);
        if (const Outcome outcome = report_.grid().sets().insert(place, key, how); outcome != Outcome::Done)
            return outcome;
    }
    change.done();
    return Outcome::Done;
}

bool AddDirector::canFilter() const {
    return hasOneOfEach();
}

Outcome AddDirector::filter() {
    if (!canFilter()) return Outcome::Refused;
    grid::Change change(report_.grid(), grid::UndoText::Filter);
    // Either all categories are chosen or the step is dropped at the first that fails.
    for (const QmdsId category : categories_)
        if (const Outcome outcome = report_.grid().edit().choose(category); outcome != Outcome::Done) return outcome;
    change.done();
    return Outcome::Done;
}

std::string AddDirector::bundle() const {
    return hasCategories() ? report_.grid().pack(categories_, options()) : std::string();
}

// ---- As commands

namespace {

template <AxisId axis>
void add(const Scene& scene) {
    scene.director->add(axis);
}
template <AxisId axis>
ActionState canAdd(const Scene& scene) {
    const page::Frame* active = scene.page.active();
    // Without an active frame the menu uses the words of a crosstab.
    const grid::AxisWords& words =
        grid::wordsOf(active != nullptr ? active->vocabulary() : grid::AxisVocabulary::Crosstab);
    ActionState state(scene.director->canAdd(axis));
    // The wording follows targetOn, which replaces in Explorer reports and inserts in others.
    state.caption = isExplorer(scene) ? "Replace " : "Add as ";
    state.caption += support::text(words.menu[static_cast<std::size_t>(axis)]);
    return state;
}

void filter(const Scene& scene) {
    scene.director->filter();
}
ActionState canFilter(const Scene& scene) {
    return scene.director->canFilter();
}

template <AddOption option>
void press(const Scene& scene) {
    scene.director->press(option);
}
template <AddOption option>
ActionState canPress(const Scene& scene) {
    const bool isPossible = scene.director->canPress(option);
    // A pressed option that doesn't fit the choice shows no tick, though the director still
    // remembers it and shows it again once it fits.
    return ticked(isPossible && scene.director->isPressed(option), isPossible);
}

// The command number is worked out from the option, so both enums must keep the same order.
// Average is 4, which gives 3004 + 4 = 3008, the number of OptionAverage.
template <AddOption option>
constexpr Action optionAction{OptionNextLevel + static_cast<int>(option), press<option>, canPress<option>};

constexpr Action all[] = {
    {AddAsRows, add<AxisId::Rows>, canAdd<AxisId::Rows>},
    {AddAsColumns, add<AxisId::Columns>, canAdd<AxisId::Columns>},
    {AddAsLayers, add<AxisId::Layers>, canAdd<AxisId::Layers>},
    {FilterByChosen, filter, canFilter},
    optionAction<AddOption::NextLevel>,
    optionAction<AddOption::LowestLevel>,
    optionAction<AddOption::Each>,
    optionAction<AddOption::Sum>,
    optionAction<AddOption::Average>,
    optionAction<AddOption::Share>,
    optionAction<AddOption::Intersect>,
    optionAction<AddOption::Levels>,
};

}  // namespace

std::span<const Action> addActions() {
    return all;
}

}  // namespace actions
