// The category sets of a report. Changes are made inside a Change.
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "client/grid/axis.h"
#include "client/grid/categoryset.h"
#include "client/grid/outlineedits.h"
#include "client/grid/selection.h"

namespace queries {
class Queries;
}

namespace grid {

struct GridState;

class CategorySets {
  public:
    explicit CategorySets(GridState& state) : state_(state) {}

    // ---- Which there are; pointers are good until the next change
    const CategorySet* at(Place place) const;  // null: no set stands there
    const CategorySet* current() const;        // at the current row, else column, else layer
    std::vector<const CategorySet*> of(int query) const;
    std::vector<const CategorySet*> on(AxisId axis) const;
    AxisId axisOf(const CategorySet& set) const;
    std::vector<MemberId> membersOf(const CategorySet& set) const;  // without its calculations
    // Empty while its members stand side by side as its query gives them, or as each refresh sorts them.
    SetOrder orderOf(const CategorySet& set) const;
    // Those of which all members, or a calculation, are selected.
    std::vector<const CategorySet*> selected(const Selection& selection) const;
    std::vector<const CategorySet*> withSelectedCalculations(const Selection& selection) const;

    // ---- Changes
    // Puts what a query finds on an axis. Refused when a search finds nothing; a set without members keeps its place.
    Outcome insert(Place place, int query, Insert how);
    // Runs the query again and puts what it finds in the place of each of its sets.
    Outcome rerun(int query);
    Outcome breakUp(int query);
    Outcome remove(int query);
    Outcome breakUp(const CategorySet& set);
    Outcome remove(const CategorySet& set);
    // Over all members of a set; it is made anew whenever these change.
    Outcome addCalculation(const CategorySet& set, const CalculationRequest& request);

    // ---- For Editor and Grid
    // Before the members are changed by hand. False, and nothing has changed, when the user wants to keep one of the
    // sets.
    bool mayChange(std::span<const int> sets);
    // After members went: those of which nothing is left.
    void forgetGone();
    // Fills the sets of a report that was read. Those whose query fails keep their places and are told.
    std::vector<int> fillPlaces();

  private:
    std::optional<Outline> find(const CategorySet& set, bool runAgain);
    Outcome replaceMembers(CategorySet& set, Outline members, const SetOrder& order);
    MemberId keptByName(const CategorySet& set, QmdsId category) const;
    bool linkCalculations(CategorySet& set);
    Outcome remakeCalculations(CategorySet& set);
    void sortAsFound(const CategorySet& set, Outline& members);
    CategorySet* byNumber(int number);
    template <class Change>
    Outcome changeAll(int query, Change change);

    GridState& state_;
};

}  // namespace grid
