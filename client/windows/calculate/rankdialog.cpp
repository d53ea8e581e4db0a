/*
 * Asks how rows or columns are to be numbered by the values of one row or column, for a new rank
 * or an existing one. The decider always stands on the axis crossing the ranked one, so changing
 * the ranked axis means choosing another decider. What the report allows there is kept in
 * choices_, which limits the count and disables fields. Some settings are edited in plain members
 * and become part of the rank only in info().
 */
#include "client/windows/calculate/rankdialog.h"

#include <algorithm>

#include "desktop/application.h"

namespace windows {

using grid::AxisId;
using grid::SortOrder;
using Shows = grid::RankPreferences::Shows;

namespace {

bool canDecide(const grid::Axis& axis, grid::Position position) {
    return axis.canRank(axis.at(position, 0));
}
// Entries without a position are passed over: of NoPosition and 4, the result is 4.
grid::Position firstDecider(const grid::RankChoices& choices) {
    const auto found = std::ranges::find_if(choices.deciders, [](auto each) { return each != grid::NoPosition; });
    return found == choices.deciders.end() ? grid::NoPosition : *found;
}

}  // namespace

RankDialog::RankDialog(const grid::Grid& report, grid::Place decider, const grid::RankPreferences& preferences,
                       QWidget* parent)
    : Dialog("Rank", parent),
      report_(report),
      decider_(decider),
      ranked_(grid::crossing(decider.axis)),
      count_(preferences.count),
      choices_(rankChoices(report, ranked_)) {
    // Needs choices_ for the ranked axis, so it can't come before they are worked out.
    info_ = newRanking(preferences, choices_);
    fill(true);
}

// A rank that shows all ordinals has a count of -1; it becomes 1 here, so that the number field
// has something to start from.
RankDialog::RankDialog(const grid::Grid& report, grid::Place rank, const grid::RankInfo& info, QWidget* parent)
    : Dialog("Rank", parent),
      report_(report),
      decider_(rank),
      info_(info),
      ranked_(grid::crossing(rank.axis)),
      count_(std::max(info.count, 1)),
      choices_(rankChoices(report, ranked_)) {
    fill(false);
}

void RankDialog::fill(bool isNew) {
    desktop::setHelp(*this, 22850);
    highest_ = info_.highestGetsOne ? 1 : 0;
    // A negative count means all ordinals, and shows_ is then left as it is.
    if (info_.count >= 0) shows_ = info_.top ? Shows::Top : Shows::Bottom;
    count_ = grid::rankCount(count_, choices_);
    desktop::Form form(body());
    if (isNew) {
        // Asks the reverse question: if a column decides now and rows are ranked, could some row
        // rank the columns? If not, the choice of axis is disabled.
        const bool areBoth = firstDecider(rankChoices(report_, decider_.axis)) != grid::NoPosition;
        bind(form.choice("Rank:", {{"&Row(s)", static_cast<int>(AxisId::Rows)},
                                   {"&Column(s)", static_cast<int>(AxisId::Columns)}}),
             ranked_)
            .changed([this] { takeAxis(); })
            .usable([areBoth] { return areBoth; });
        // Created only for a new rank, as is the axis choice that calls takeAxis(), which relies
        // on this field.
        field_.emplace(form, "By the &values of:", PlaceChoice{canDecide, "category is not rankable"}, [this] {
            decider_ = {decider_.axis, field_->position(), 0};
        });
        field_->show(report_.axis(decider_.axis), decider_.position);
    }
    bind(form.choice("Show ordinals:", {{"&All (e.g. 1, 2, 3, 4, 5, 6)", static_cast<int>(Shows::All)},
                                        {"&Top (e.g. 1, 2, 3)", static_cast<int>(Shows::Top)},
                                        {"&Bottom (e.g. 4, 5, 6)", static_cast<int>(Shows::Bottom)}}),
         shows_)
        .usable([this] { return choices_.canCut; });
    bind(form.number("&Number of ordinals:"), count_)
        .changed([this] { count_ = grid::rankCount(count_, choices_); })
        .usable([this] { return shows_ != Shows::All && choices_.canCut; });
    bind(form.choice("Which value is ordinal 1:", {{"&Lowest", 0}, {"&Highest", 1}}), highest_).changed([this] {
        info_.highestGetsOne = highest_ == 1;
    });
    bind(form.list("&Sort ordinals:", {{"None", static_cast<int>(SortOrder::None)},
                                       {"Descending", static_cast<int>(SortOrder::Descending)},
                                       {"Ascending", static_cast<int>(SortOrder::Ascending)}}),
         info_.sortOrder)
        .usable([this] { return choices_.canOrder; });
    bind(form.check("Auto&matically re-rank"), info_.repeats);
    addOkCancel();
    bind.show();
}

// The first row or column that can decide; the one that was chosen for the other axis means nothing here.
void RankDialog::takeAxis() {
    // The choices come first, since the decider, the count and the permitted settings below all
    // depend on them. Settings that the new axis doesn't allow are reset, because their disabled
    // fields would otherwise keep them.
    choices_ = rankChoices(report_, ranked_);
    decider_ = {grid::crossing(ranked_), firstDecider(choices_), 0};
    field_->show(report_.axis(decider_.axis), decider_.position);
    count_ = grid::rankCount(count_, choices_);
    if (!choices_.canCut) shows_ = Shows::All;
    if (!choices_.canOrder) info_.sortOrder = SortOrder::None;
}

// Top 3 becomes top = true and count = 3, Bottom 3 becomes top = false and count = 3, and All
// becomes top = true and count = -1, whatever number the field still holds.
grid::RankInfo RankDialog::info() const {
    grid::RankInfo info = info_;
    info.top = shows_ != Shows::Bottom;
    info.count = shows_ == Shows::All ? -1 : count_;
    info.orderBefore = info.sortOrder;
    return info;
}

}  // namespace windows
