// Adds what the user has chosen in a list, categories or saved subsets, to the report, or filters the report by it.
// Buttons, menus, keys and drags of one report ask the same director.
//
//     director.choose({{tea, ale}});             // in the order of selecting
//     director.press(AddOption::NextLevel);      // settles which others stay pressed
//     director.add(grid::AxisId::Rows);          // one step for undo
//
// In Explorer reports the first category takes the place of all that stands on the axis. In Reporter reports all of
// them come behind the current place, as the options say.
#pragma once

#include <optional>
#include <span>
#include <string>
#include <vector>

#include "client/grid/terms.h"
#include "client/page/actions/action.h"

namespace actions {

// What becomes of the chosen categories. Of the first two, and of all others, one at most is pressed.
enum class AddOption { NextLevel, LowestLevel, Each, Sum, Average, Share, Intersect, Levels };

class AddDirector {
  public:
    explicit AddDirector(report::Report& report) : report_(report) {}

    using Run = std::vector<QmdsId>;  // categories of one dimension
    void choose(std::vector<Run> runs);
    void chooseSubsets(std::vector<int> keys);
    const std::vector<int>& subsets() const { return subsets_; }
    const std::vector<QmdsId>& categories() const { return categories_; }
    bool hasCategories() const { return !dimensions_.empty(); }

    bool canPress(AddOption option) const;
    bool isPressed(AddOption option) const { return below_ == option || how_ == option; }
    void press(AddOption option);  // a second time: takes it back
    void release() { below_ = how_ = std::nullopt; }
    grid::AddOptions options() const;

    // What can't be done answers so and leaves the report as it was.
    bool canAdd(grid::AxisId axis) const;
    grid::Outcome add(grid::AxisId axis);
    bool canFilter() const;
    grid::Outcome filter();

    // What a drag carries; empty when no category is chosen.
    std::string bundle() const;

  private:
    struct Dimension {
        QmdsId id;
        std::size_t chosen;  // of its categories
    };
    bool hasOneOfEach() const;
    grid::Outcome addCategories(grid::AxisId axis);
    grid::Outcome addSubsets(grid::AxisId axis);

    report::Report& report_;
    std::vector<QmdsId> categories_;
    std::vector<Dimension> dimensions_;
    std::vector<int> subsets_;  // keys of saved queries
    std::optional<AddOption> below_, how_;
};

// The director's commands, in the order of their buttons.
enum AddAction : int {
    AddAsRows = 3000,
    AddAsColumns,
    AddAsLayers,
    FilterByChosen,
    OptionNextLevel,  // from here on in the order of AddOption
    OptionLowestLevel,
    OptionEach,
    OptionSum,
    OptionAverage,
    OptionShare,
    OptionIntersect,
    OptionLevels,
};
std::span<const Action> addActions();

}  // namespace actions
