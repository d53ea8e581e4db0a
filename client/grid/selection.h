// The selected members of one view, in the order of selecting. A member is selected wherever it stands: the same "May"
// under each product. Members that leave the report leave the selection.
//
// Each change tells the views before and after it.
#pragma once

#include <cstdint>
#include <optional>
#include <unordered_set>
#include <vector>

#include "client/grid/terms.h"

namespace grid {

class Axis;
class Grid;

class Selection {
  public:
    explicit Selection(Grid& grid);
    ~Selection();
    Selection(const Selection&) = delete;
    Selection& operator=(const Selection&) = delete;

    void clear();
    void clear(AxisId axis);
    void select(MemberRef member, bool on = true);
    void toggle(MemberRef member) { select(member, !has(member)); }
    void selectAll(AxisId axis);
    // All headings of one level from one position to another, in either order.
    void range(Place from, Place to, bool on = true);

    bool has(MemberRef member) const;
    bool has(Place place) const;
    bool isEmpty() const { return count() == 0; }
    std::int64_t count(AxisId axis) const;  // of members
    std::int64_t count() const;
    std::int64_t blanks(AxisId axis) const;
    // Whether it holds for each selected member, blanks aside; asks no further than it must.
    template <class Test>
    bool all(Test&& test) const {
        for (const AxisId axis : allAxes)
            for (const MemberId member : of(axis).order)
                if (of(axis).has(member) && !test(MemberRef{axis, member})) return false;
        return true;
    }
    // By axis and order of selecting, blanks behind members.
    std::vector<MemberRef> members(AxisId axis) const;
    std::vector<MemberRef> members() const;
    // What commands work on: each of the lowest selected members, with the selected ones above it behind it. Where
    // members of several nested groups are selected, each combination of one from each group, the innermost in front.
    std::vector<std::vector<MemberRef>> operands(AxisId axis) const;

  private:
    friend class Grid;
    void dropMissing();  // after members may have gone
    void forget();

    // Members have numbers close to each other, so a bit for each tells whether it is selected.
    struct OfAxis {
        std::vector<bool> isSelected;
        std::vector<MemberId> order;  // may name members that aren't selected any more
        std::int64_t count = 0;
        std::vector<MemberRef> blanks;

        bool has(MemberId member) const { return member < isSelected.size() && isSelected[member]; }
        void set(MemberId member, bool on);
        void compact();
    };
    template <class Change>
    void tell(Change&& change);
    OfAxis& of(AxisId axis) { return axes_[static_cast<std::size_t>(axis)]; }
    const OfAxis& of(AxisId axis) const { return axes_[static_cast<std::size_t>(axis)]; }

    Grid& grid_;
    OfAxis axes_[3];
};

}  // namespace grid
