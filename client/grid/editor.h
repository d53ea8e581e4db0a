// Every change of a report's axes. Each call first looks whether it can be done, and either does it whole or leaves all
// as it was. Calls are made inside a Change.
#pragma once

#include <map>
#include <optional>
#include <span>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "client/grid/axis.h"
#include "client/grid/bundle.h"
#include "client/grid/calculations.h"
#include "client/grid/effects.h"
#include "client/grid/forecast.h"
#include "client/grid/outlineedits.h"
#include "client/grid/terms.h"

namespace grid {

struct GridState;

class Editor {
  public:
    using Members = std::span<const MemberRef>;
    using Categories = std::span<const QmdsId>;

    explicit Editor(GridState& state) : state_(state) {}

    // ---- What stands where. Position -1 is the whole axis, the one behind the last appends.
    //
    //     dragged, and where                         Explorer                               Reporter
    //     category of the heading's dimension        Replace, OutsideHere, InsideHere       all but Replace
    //     category of another dimension              Replace, OutsideAll, InsideAll         all but Replace
    //     onto a calculation, rank or "Other"        Replace                                the same, nothing inside a
    //     rank behind the last member; an empty axis      Replace                                Before; After
    Inserts allowed(Place place, Categories categories) const;
    // In an Explorer report the first category counts: its dimension stands in one group, with it as owner.
    Outcome insert(Place place, Categories categories, Insert how, AddOptions options = {});
    Outcome insertMembers(Place place, const Outline& members, Insert how);  // in Reporter reports, made already
    // Moving is for members of this very report; others are copied. Explorer reports take the first category.
    enum class Take : std::uint8_t { Copy, Move };
    Outcome insert(Place place, const Bundle& bundle, Insert how, Take take);
    Outcome move(Members members, Place place, Insert how);  // in Reporter reports
    Outcome remove(Members members);  // in Explorer reports rows and columns of one level keep a member
    Outcome removeLevel(AxisId axis, int level);
    Outcome removeHidden(HideReasons reasons);  // members without any shown position, hidden for one of these
    Outcome swapAxes(AxisId a, AxisId b);
    // The group at a heading goes to stand outside another one; to position -1 as a block or axis of its own.
    Outcome moveGroup(Place from, Place to);
    Outcome setMode(Mode mode);

    // ---- Drilling. In Explorer reports the member becomes its group's owner, and the dimension line follows; in
    // Reporter reports its children join it.
    bool canDrillDown(Place place, Path path = Path::Main) const;
    bool canDrillUp(Place place) const { return !targets(place).empty(); }
    std::vector<QmdsId> targets(Place place) const;  // the parents to choose from
    Outcome drillDown(Place place, Path path = Path::Main);
    Outcome drillUp(Place place, QmdsId target = 0);  // 0: the parent on the current path

    // ---- Hiding
    Outcome hide(Members members);
    Outcome unhide(AxisId axis);                           // what the user hid there
    Outcome showSummary(AxisId axis, bool on);             // these two in Explorer reports only
    Outcome showSummary(AxisId axis, int level, bool on);  // of the headings of one level

    // ---- What members have of their own
    Outcome rename(MemberRef member, std::string_view label);  // an empty label is refused
    Outcome resetLabel(MemberRef member);
    Outcome setFormat(Members members, FormatId format);
    Outcome setExtent(Members members, int extent);
    Outcome setLevelExtent(Place place, int extent);
    Outcome setHeadingExtent(AxisId axis, int extent);
    Outcome setAxisExtent(AxisId axis, int extent);
    Outcome setPrecedence(MemberRef member, bool raised);
    Outcome insertBlanks(Members members);  // these two in Reporter reports only
    Outcome removeBlanks(Members members);

    // ---- Calculations, ranks, forecasts
    // Behind a heading. `added` gets the new members.
    Outcome addCalculated(Place place, const CalculationRequest& request, std::vector<MemberId>* added = nullptr);
    Outcome addCalculated(Place place, PoolNumber expression, std::string_view name,
                          std::vector<MemberId>* added = nullptr);
    // Ranks the other axis by a heading; or gives a rank that stands there other settings. An axis of an Explorer
    // report has one rank at most.
    Outcome rank(Place decider, RankInfo info, MemberId* added = nullptr);
    // Behind the last period of the rows or columns of an Explorer report. 0 periods remove it.
    Outcome forecast(ForecastMethod method, int periods);

    // ---- Order, and what 80/20 gathers
    Outcome sort(AxisId axis, const SortSettings& settings);
    Outcome sortAgain(AxisId axis);
    Outcome setOther(AxisId axis, const OtherSettings& settings);

    // Another category on the dimension line. In Explorer reports its dimension's group takes it as owner.
    Outcome choose(QmdsId category);

  private:
    struct Standing {  // where a dimension stands in an Explorer report
        AxisId axis;
        int block, group;
    };
    std::optional<Standing> find(QmdsId dimension) const;

    Inserts allowedInExplorer(Place place, QmdsId category) const;
    Outcome insertInExplorer(Place place, QmdsId category, Insert how);
    Outcome addLevel(Place place, Insert how);
    Outcome replaceGroup(Place place, QmdsId category);
    Outcome addGroup(Place place, QmdsId category, Insert how);
    Outcome replaceAxis(AxisId axis, QmdsId category);
    Outcome setOwner(const Axis& axis, const Axis::Home& home, QmdsId owner, Path path, Effects more);

    Outcome insertInReporter(Place place, const Outline& members, Insert how);
    bool mayChangeSet(const Axis& axis, const Axis::Home& home, Insert how) const;
    Outcome insertAtEnds(AxisId axis, const Outline& members, Insert how, bool append);
    Outcome insertBeside(const Axis& axis, Place place, const Outline& members, Insert how);

    Outcome drillDownInReporter(Place place, Path path);
    Outcome drillUpInReporter(Place place, QmdsId target);
    Outcome removeInExplorer(AxisId axis, std::span<const MemberId> members);
    Outcome removeInReporter(AxisId axis, std::span<const MemberId> members);
    // The sets that members leave, and whether others stay in them.
    std::map<int, bool> setsLeft(const Axis& axis, const std::unordered_set<MemberId>& going) const;
    bool mayBreakSets(const std::map<int, bool>& left);
    bool mayLeaveSets(const std::unordered_set<MemberId>& going, Insert how, std::vector<MemberId>& loners);
    bool leaveSets(AxisId axis, const std::unordered_set<MemberId>& going);
    void leaveSets(const std::vector<MemberId>& calculations);
    Outcome takeOut(AxisId axis, const std::unordered_set<MemberId>& going);
    Outcome putBehind(Place place, const std::vector<Member>& members, std::vector<MemberId>* added);
    Outcome putRank(Place decider, const Axis::Home& home, const Member& own, const std::vector<MemberId>& ranks,
                    MemberId* added);
    std::vector<MemberId> ranksOn(const Axis& axis) const;
    std::int32_t nextRankNumber() const;
    Outcome put(AxisId axis, AxisContent content, Effects more = {});
    void follow(QmdsId category);
    template <class Change>
    Outcome editMembers(Members members, Effects effects, Change&& change);
    template <class Change>
    Outcome editOther(Members members, Change&& change);

    GridState& state_;
};

}  // namespace grid
