// "Rank": which axis is numbered by the values of which row or column, and how many of its members stay in sight.
#pragma once

#include <optional>

#include "client/grid/grid.h"
#include "client/grid/rankchoices.h"
#include "client/windows/dialogs/placefield.h"
#include "desktop/dialogs/dialog.h"

namespace windows {

class RankDialog : public desktop::Dialog {
  public:
    // A new ranking, which begins with the user's preferences and the row or column that decides it.
    RankDialog(const grid::Grid& report, grid::Place decider, const grid::RankPreferences& preferences,
               QWidget* parent = nullptr);
    // Another form of the one that this rank stands for.
    RankDialog(const grid::Grid& report, grid::Place rank, const grid::RankInfo& info, QWidget* parent = nullptr);

    grid::Place decider() const { return decider_; }
    grid::RankInfo info() const;

  private:
    void fill(bool isNew);
    void takeAxis();

    const grid::Grid& report_;
    grid::Place decider_;
    grid::RankInfo info_;
    grid::AxisId ranked_;
    grid::RankPreferences::Shows shows_ = grid::RankPreferences::Shows::All;
    int count_ = 0;
    int highest_ = 1;  // whether the highest value gets ordinal 1
    grid::RankChoices choices_;
    std::optional<PlaceField> field_;
};

}  // namespace windows
