// Whatever a user can do to a report's grid, drawn at random.
//
//     RandomEdits edits(grid, seed);
//     Change change(grid, UndoText::AddCategory);
//     if (edits.make() == Outcome::Done) change.done();
#pragma once

#include <algorithm>
#include <iterator>
#include <random>
#include <span>
#include <string>
#include <vector>

#include "client/grid/grid.h"

namespace grid {

// Each private method draws the arguments for one kind of edit from what the grid holds at that
// moment, and hands them to the Editor. Many draws are meant to be refused, so make() may well
// return something other than Done. The grid is held by reference and has to outlive this object.
class RandomEdits {
  public:
    RandomEdits(Grid& grid, unsigned seed) : grid_(grid), random_(seed) {}

    // One of them, inside a change. made() tells which, for whoever has to find out.
    Outcome make() {
        // The weights are relative: they add up to 39, so an insert comes up 5 times in 39. A new
        // edit needs only a method and a line here.
        static constexpr struct {
            const char* name;
            Outcome (RandomEdits::*make)();
            int weight;
        } edits[] = {
            {"insert", &RandomEdits::insert, 5},
            {"drill down", &RandomEdits::drillDown, 3},
            {"drill up", &RandomEdits::drillUp, 2},
            {"remove", &RandomEdits::remove, 2},
            {"swap or move", &RandomEdits::swapOrMove, 3},
            {"mode", &RandomEdits::changeMode, 1},
            {"hide", &RandomEdits::hide, 3},
            {"own", &RandomEdits::setOwn, 3},
            {"paste", &RandomEdits::paste, 2},
            {"calculate", &RandomEdits::calculate, 4},
            {"rank", &RandomEdits::rank, 2},
            {"forecast", &RandomEdits::forecast, 1},
            {"sort", &RandomEdits::sort, 3},
            {"choose", &RandomEdits::choose, 2},
            {"settings", &RandomEdits::set, 3},
        };
        int all = 0;
        for (const auto& edit : edits) all += edit.weight;
        // The number is below the sum of the weights, so the loop stops before the end of the
        // table. With 6, insert takes off 5 and leaves 1, then drill down takes off 3 and falls
        // below zero: drill down is chosen by 5, 6 and 7.
        int chosen = below(all);
        const auto* edit = edits;
        while ((chosen -= edit->weight) >= 0) ++edit;
        // The name replaces the text of the last edit, and the draws append to it as they happen.
        // If the edit throws, made() still tells what was drawn up to then; only the outcome is
        // lacking.
        made_ = edit->name;
        const Outcome outcome = (this->*edit->make)();
        made_ += " -> " + std::to_string(static_cast<int>(outcome));
        return outcome;
    }
    const std::string& made() const { return made_; }

    // ---- Drawn from what there is
    int below(int count) { return static_cast<int>(random_() % static_cast<unsigned>(std::max(count, 1))); }
    AxisId anyAxis() { return allAxes[below(3)]; }
    Place anyPlace() {
        const AxisId id = anyAxis();
        const Axis& axis = grid_.axis(id);
        // One time in eight the position lies just outside the axis: with three positions it is 0
        // * 4 - 1 = -1 or 1 * 4 - 1 = 3. This reaches the edits' handling of places without a
        // member.
        const Position position = below(8) == 0 ? below(2) * (axis.count() + 1) - 1 : below(axis.count());
        const Place place{id, position, below(axis.levels(position))};
        note(place);
        return place;
    }
    // The level is drawn too, so headings come up as well as innermost members. The note always
    // gives level 0, whichever level the member is from.
    MemberRef anyMember(AxisId axis) {
        const Position position = below(grid_.axis(axis).count());
        const MemberRef member{axis, grid_.axis(axis).at(position, below(grid_.axis(axis).levels(position)))};
        note({axis, position, 0});
        return member;
    }
    // One to three draws, all on one axis. Member 0 and repeated members are left out, so the
    // result can be shorter than drawn or empty, and callers that need a first member must check
    // for it.
    std::vector<MemberRef> someMembers() {
        const AxisId axis = anyAxis();
        std::vector<MemberRef> members;
        for (int count = 1 + below(3); count > 0; --count)
            if (const MemberRef member = anyMember(axis);
                member.member != 0 && std::ranges::find(members, member) == members.end())
                members.push_back(member);
        return members;
    }
    QmdsId anyCategory() {
        const auto& dimensions = grid_.cube().dimensions();
        cube::Category category = dimensions[below(static_cast<int>(dimensions.size()))].root();
        // Up to three steps down from the root of a dimension. A category without children stays
        // where it is for the steps that are left, so the result is always a category of the cube.
        for (int steps = below(4); steps > 0; --steps) {
            const cube::Categories children = category.allChildren();
            if (!children.empty()) category = children[below(static_cast<int>(children.size()))];
        }
        made_ += " " + category.code();
        return category.id();
    }

  private:
    Editor& edit() { return grid_.edit(); }
    void note(Place place) {
        made_ += " " + std::to_string(static_cast<int>(place.axis)) + "/" + std::to_string(place.position) + "/" +
                 std::to_string(place.level);
    }
    // Hands its argument back, so that a draw can be noted within the expression that uses it.
    int noted(int number) {
        made_ += " " + std::to_string(number);
        return number;
    }
    // Mostly one that is allowed there.
    Insert anyInsert(Place place, const std::vector<QmdsId>& categories) {
        const Inserts allowed = edit().allowed(place, categories);
        int how = below(7);
        // One time in four there are no tries, and the drawn way stays even if it isn't allowed.
        // Otherwise it goes round to the next allowed one: from 5, with only 1 allowed, by 6 and 0
        // to 1. Seven tries see every way, and if none is allowed they end where they began.
        for (int tries = below(4) * 7; tries > 0 && !allowed.has(Insert(1 << how)); --tries) how = (how + 1) % 7;
        return Insert(1 << noted(how));
    }

    Outcome insert() {
        const Place place = anyPlace();
        // below(8) / 6 is 1 only for 6 and 7, so one insert in four brings two categories, which
        // may be the same.
        std::vector<QmdsId> categories(1 + below(8) / 6);
        std::ranges::generate(categories, [this] { return anyCategory(); });
        using How = AddOptions::How;
        // Repeated entries serve as weights: three draws in eight give How::Each.
        constexpr How ways[] = {How::Each,         How::Each, How::Each,    How::Levels,
                                How::Intersection, How::Sum,  How::Average, How::Share};
        return edit().insert(place, categories, anyInsert(place, categories),
                             {AddOptions::Which(noted(below(3))), ways[noted(below(std::size(ways)))]});
    }
    Outcome drillDown() { return edit().drillDown(anyPlace(), below(6) == 0 ? Path::Alternate : Path::Main); }
    Outcome drillUp() {
        const Place place = anyPlace();
        const std::vector<QmdsId> targets = edit().targets(place);
        // 0 is passed instead of a target when there are none, and half the time when there are
        // some.
        return edit().drillUp(place, targets.empty() || below(2) == 0 ? 0 : targets[below(int(targets.size()))]);
    }
    Outcome remove() {
        // Of the four numbers 2 and 3 both fall to the default, so half of these edits remove
        // members.
        switch (noted(below(4))) {
            case 0: {
                const Place place = anyPlace();
                return edit().removeLevel(place.axis, place.level);
            }
            case 1:
                // 1 to 15 are the combinations of the four lowest bits without the empty one.
                return edit().removeHidden(HideReasons::ofWord(noted(1 + below(15))));
            default:
                return edit().remove(someMembers());
        }
    }
    Outcome swapOrMove() {
        switch (noted(below(3))) {
            case 0: {
                const AxisId a = anyAxis(), b = anyAxis();
                return edit().swapAxes(AxisId(noted(int(a))), AxisId(noted(int(b))));
            }
            case 1: {
                // A statement of its own makes sure that the source is drawn and noted before the
                // target; C++ leaves the order open in which arguments are evaluated.
                const Place from = anyPlace();
                return edit().moveGroup(from, anyPlace());
            }
            default: {
                const std::vector<MemberRef> members = someMembers();
                const Place place = anyPlace();
                // anyInsert() asks about categories, but here there are members. The root of the
                // first dimension stands in for them, so the way that is found may still be
                // refused for the members.
                return edit().move(members, place, anyInsert(place, {grid_.cube().dimensions()[0].root().id()}));
            }
        }
    }
    Outcome changeMode() {
        if (grid_.mode() == Mode::Explorer) return edit().setMode(Mode::Reporter);
        // The way back to the Explorer is tried only when both rows and columns have something;
        // otherwise the outcome is EmptyAxis without asking the Editor.
        const bool isEmpty = grid_.axis(AxisId::Rows).count() == 0 || grid_.axis(AxisId::Columns).count() == 0;
        return isEmpty ? Outcome::EmptyAxis : edit().setMode(Mode::Explorer);
    }
    Outcome hide() {
        const Place place = anyPlace();
        switch (noted(below(5))) {
            case 0:
                return edit().unhide(place.axis);
            case 1:
                return edit().showSummary(place.axis, below(2) == 0);
            case 2:
                return edit().showSummary(place.axis, place.level, below(2) == 0);
            default:
                return edit().hide(someMembers());
        }
    }
    // What members have of their own.
    Outcome setOwn() {
        const std::vector<MemberRef> members = someMembers();
        // Several cases below use members[0], which an empty choice doesn't have.
        if (members.empty()) return Outcome::NoMember;
        const Place place = anyPlace();
        switch (noted(below(10))) {
            case 0:
            case 1:
                // The characters have a meaning in XML or in text output, where a tab can part
                // cells, so the label shows whether each writer and reader treats them as plain
                // text.
                return edit().rename(members[0], "<\"Name\" " + std::to_string(below(9)) + ">\t&%1");
            case 2:
                return edit().resetLabel(members[0]);
            case 3:
                return edit().setExtent(members, below(99));
            case 4:
                return edit().setLevelExtent(place, below(99));
            case 5:
                return edit().setHeadingExtent(place.axis, below(99));
            case 6:
                return edit().setAxisExtent(place.axis, below(99));
            case 7:
                return edit().insertBlanks(members);
            case 8:
                return edit().removeBlanks(members);
            default:
                return edit().setPrecedence(members[0], below(2) == 0);
        }
    }
    Outcome paste() {
        std::string text;
        if (below(3) == 0) {
            const std::vector<QmdsId> categories{anyCategory()};
            text = grid_.pack(categories, {AddOptions::Which(below(3)), {}});
        } else {
            text = grid_.pack(someMembers());
        }
        const Bundle bundle = grid_.unpack(text);
        // Text that gives no bundle ends here, before a place is drawn.
        if (!bundle) return Outcome::NoTarget;
        const Place place = anyPlace();
        return edit().insert(place, bundle, anyInsert(place, bundle.categories), Editor::Take(noted(below(2))));
    }
    Outcome calculate() {
        using Operation = CalculationRequest::Operation;
        constexpr Operation operations[] = {
            Operation::Add,           Operation::Subtract,          Operation::Multiply, Operation::Divide,
            Operation::Percent,       Operation::Minimum,           Operation::Maximum,  Operation::Average,
            Operation::Accumulate,    Operation::CumulativePercent, Operation::Rollup,   Operation::Growth,
            Operation::PercentOfBase,
        };
        CalculationRequest request{.operation = operations[noted(below(std::size(operations)))],
                                   .members = someMembers(),
                                   .reversed = below(4) == 0,
                                   .eachAlone = below(4) == 0,
                                   .ofSubtotals = below(4) == 0,
                                   .withoutBase = below(4) == 0};
        if (request.members.empty()) return Outcome::NoMember;
        const AxisId axis = request.members[0].axis;
        // The second operand is a number from 0 to 4 in one case of four, so a division by zero
        // comes up too, and a member of the same axis in another. The other two leave it unset,
        // unless the operation is one of the two that can take an expression from the crossing
        // axis. Layers have no such axis here.
        if (const int second = below(4); second == 0) {
            request.second = static_cast<double>(noted(below(5)));
        } else if (second == 1) {
            request.second = anyMember(axis);
        } else if (axis != AxisId::Layers && (request.operation == Operation::PercentOfBase ||
                                              request.operation == Operation::CumulativePercent)) {
            const AxisId other = axis == AxisId::Rows ? AxisId::Columns : AxisId::Rows;
            request.second = grid_.axis(other).expression(anyMember(other).member);
        }
        const Axis& here = grid_.axis(axis);
        return edit().addCalculated({axis, here.next(request.members[0].member), 0}, request);
    }
    Outcome rank() {
        // The count goes from -1 to 3, so it also takes in values that number no members.
        return edit().rank(anyPlace(), {.top = below(2) == 0,
                                        .sortOrder = SortOrder(below(3)),
                                        .count = noted(below(5) - 1),
                                        .highestGetsOne = below(2) == 0,
                                        .repeats = below(4) != 0});
    }
    Outcome forecast() { return edit().forecast(ForecastMethod(below(3)), below(3)); }
    Outcome sort() {
        const Place place = anyPlace();
        if (below(5) == 0) return edit().sortAgain(place.axis);
        // Layers count as crossing the rows here, as does any axis but the rows themselves.
        const AxisId other = place.axis == AxisId::Rows ? AxisId::Columns : AxisId::Rows;
        const PoolNumber decider = grid_.axis(other).expression(anyMember(other).member);
        return edit().sort(place.axis, {SortBy(noted(below(3))), SortOrder(1 + below(2)), decider, below(2) == 0});
    }
    Outcome choose() { return edit().choose(anyCategory()); }
    Outcome set() {
        // This is a copy: the cases that break change it, and set() at the end puts it into
        // effect. The last two return early because they act on the grid directly.
        Settings settings = grid_.settings();
        constexpr int modes[] = {0, 1, 2, 4, 8, 16, 32};
        switch (noted(below(7))) {
            case 0:
            case 1:
                // Values gets at least half of the draws; EditsTest compares cells with the cube
                // in this mode only.
                settings.valueMode = below(2) == 0 ? ValueMode::Values : ValueMode(noted(modes[below(7)]));
                break;
            case 2:
                settings.suppress = Directions(noted(below(4)));
                settings.zeroIsEmpty = below(2) == 0;
                break;
            case 3:
                settings.shares = Directions(noted(below(4)));
                break;
            case 4:
                settings.showSummary = static_cast<std::uint8_t>(below(8));
                break;
            case 5:
                return edit().setOther(AxisId(below(2)), {.hidden = below(2) == 0, .select = below(2) == 0});
            default: {
                const Position layers = grid_.axis(AxisId::Layers).count();
                // An axis without layers has nothing to make current. The outcome is Done all the
                // same, so the caller completes a Change in which nothing happened.
                if (layers > 0) grid_.setCurrent({AxisId::Layers, noted(below(layers)), 0});
                return Outcome::Done;
            }
        }
        grid_.set(settings);
        return Outcome::Done;
    }

    Grid& grid_;
    // Each draw moves the generator on, so one more or one fewer anywhere changes all the edits
    // after it for the same seed.
    std::mt19937 random_;
    std::string made_;
};

}  // namespace grid
