// Finds the combinations of descendants of some categories with the highest or lowest values.
//
// Few combinations are all computed in one pass. Of many, only those are looked at that can still be among the best, as
// long as no cell can have a better value than the one above it. Either way equal ones come in the order of their
// categories, first that of the category with the fewest levels to go down.
#include <algorithm>
#include <cstdlib>
#include <numeric>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <vector>

#include "dataserver/local/build/measureplan.h"
#include "dataserver/local/engine/cells.h"
#include "dataserver/local/engine/manycells.h"
#include "dataserver/local/operation.h"
#include "dataserver/local/read/answers.h"
#include "dataserver/local/virtual/virtualcube.h"
#include "dataserver/util/arithmetic.h"
#include "dataserver/util/summary.h"

// Ranks combinations of descendants by one measure and gives back the best with their values.
// run() computes the starting cell, lists where the way down from each category ends, and then
// takes one of two ways: computeAll() goes through every combination in lots, search() expands the
// most promising ones first. search() is only allowed when isBounded() finds that no cell can beat
// the one above it, and that test needs the flags set while the ends were listed. Both ways offer
// values to BestOnes, which keeps the wanted number and their ties. The entry function moves the
// ranked categories out of the context beforehand.
#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

using qmds::Number;
using qmds::RollupKind;
using qmds::State;

// Serves twice: as the size of a lot in computeAll() and as the number of combinations above which
// run() considers the search.
constexpr std::size_t CellsAtOnce = 1 << 20;
// Larger lots need fewer passes over the cells but expand more combinations that the next cut()
// would have ruled out.
constexpr std::size_t ExpandedAtOnce = 1 << 12;

// A strict order: of two equal numbers neither is before the other, which is how ties are
// recognised. From the top, 7 is before 5 because 5 - 7 is negative; from the bottom it is the
// other way round.
struct Order {
    bool fromTop = true;

    bool isBefore(const Number& one, const Number& other) const {
        return qmds::isNegative(fromTop ? qmds::subtract(other, one) : qmds::subtract(one, other));
    }
};

// The best values so far with their categories, in order; equal ones as they came.
class BestOnes {
  public:
    BestOnes(Order order, std::size_t width) : order_(order), width_(width) {}

    struct One {
        QmdsValue value;
        Number number;
        // An offset, not a pointer, because categories_ moves when it grows.
        std::size_t categories;  // where they begin
    };

    // Only appends. Places mean nothing until sort(), cut() or arrange() has run.
    void add(const QmdsValue& value, std::span<const QmdsId> categories) {
        all_.push_back({value, qmds::unpack(value), categories_.size()});
        categories_.insert(categories_.end(), categories.begin(), categories.end());
    }
    // Keeps the first `count` and those that tie with the last of them.
    void cut(std::size_t count) {
        // For 9, 7, 7, 7, 5 and a count of 2, `end` moves from 2 to 4, and the three sevens stay
        // with the nine. A count of 0 keeps nothing.
        sort();
        if (count >= all_.size()) return;
        std::size_t end = count;
        while (end < all_.size() && count > 0 && !order_.isBefore(all_[count - 1].number, all_[end].number)) ++end;
        all_.resize(end);
        // Copies the categories of those that stay, in their new order, and sets the offsets to
        // match. Without this the list would grow with everything ever offered.
        std::vector<QmdsId> kept;
        for (One& one : all_) {
            const auto first = categories_.begin() + static_cast<std::ptrdiff_t>(one.categories);
            one.categories = kept.size();
            kept.insert(kept.end(), first, first + static_cast<std::ptrdiff_t>(width_));
        }
        categories_ = std::move(kept);
    }
    void sort() {
        // Has to be stable: new values are appended behind the kept ones, so equal ones stay in
        // the order of arrival over any number of cuts.
        std::ranges::stable_sort(
            all_, [this](const One& one, const One& other) { return order_.isBefore(one.number, other.number); });
    }

    // For those that came in any order: places equal ones by that of their categories in `ends`, the first of `axes`
    // first.
    void arrange(std::span<const std::vector<QmdsId>> ends, std::span<const std::size_t> axes) {
        // Turns each list of ends into a map from id to position. Every category held here must be
        // in its list, or at() throws; search() ends at the same categories as endsBelow(), so
        // that holds.
        std::vector<std::unordered_map<QmdsId, std::size_t>> places(width_);
        for (std::size_t axis = 0; axis < width_; ++axis)
            for (const QmdsId id : ends[axis]) places[axis].emplace(id, places[axis].size());
        std::ranges::sort(all_, [&](const One& one, const One& other) {
            if (order_.isBefore(one.number, other.number)) return true;
            if (order_.isBefore(other.number, one.number)) return false;
            const auto its = categoriesOf(one), theirs = categoriesOf(other);
            // Decides between equal values at the first axis where they differ. This is the order
            // in which computeAll() makes its combinations, so both ways give the same answer.
            for (const std::size_t axis : axes)
                if (its[axis] != theirs[axis]) return places[axis].at(its[axis]) < places[axis].at(theirs[axis]);
            return false;
        });
    }

    std::size_t size() const { return all_.size(); }
    const One& operator[](std::size_t place) const { return all_[place]; }
    std::span<const QmdsId> categoriesOf(const One& one) const {
        return std::span(categories_).subspan(one.categories, width_);
    }

  private:
    Order order_;
    std::size_t width_;
    std::vector<One> all_;
    std::vector<QmdsId> categories_;
};

// Only refers to the caller's arrays and threshold, which must outlive the Ranking. `threshold`
// may be null: then there is no limit.
struct Question {
    std::span<const QmdsId> categories;
    std::span<const std::uint16_t> depths;  // how many levels down; 0: to the end
    std::size_t count;                      // how many, or how many percent
    bool percent, skipMissing;
    const QmdsValue* threshold;
};

class Ranking {
  public:
    Ranking(CubeConnection& cube, const MeasureEntry& measure, const Question& question, Order order)
        : cube_(cube),
          measure_(measure),
          question_(question),
          order_(order),
          best_(order, question.categories.size()),
          missingIsZero_(!question.skipMissing && !(measure.flags & qmds::FlagMissing)),
          axes_(question.categories.size()) {
        // Sorts the axes by levels, equal ones as the caller gave them. Depths 0, 2, 1 become
        // 65535, 2, 1 levels, so axes_ is 2, 1, 0.
        std::iota(axes_.begin(), axes_.end(), std::size_t{0});
        std::ranges::stable_sort(axes_, {}, [&](std::size_t axis) { return levelsOf(question.depths[axis]); });
    }

    // How many of best() the answer has; those behind them tie with the last.
    Result<std::size_t> run();
    const BestOnes& best() const { return best_; }

  private:
    using Ids = std::vector<QmdsId>;

    // A combination that can be expanded further.
    struct Open {
        Number value;
        Ids categories;
        std::vector<std::uint16_t> depths;  // levels left
    };
    // The largest value, so that a category without a limit sorts behind those with one and is
    // chosen last. It is never counted down.
    static constexpr std::uint16_t NoLimit = 0xFFFF;
    static std::uint16_t levelsOf(std::uint16_t depth) { return depth == 0 ? NoLimit : depth; }

    Result<const Ids*> childrenOf(QmdsId category);
    Result<Ids> endsBelow(QmdsId category, std::uint16_t depth);
    Result<std::vector<QmdsValue>> valuesOf(const std::vector<Ids>& combinations);
    std::optional<QmdsValue> counted(const QmdsValue& value) const;
    void offer(const QmdsValue& value, std::span<const QmdsId> categories);
    Result<> computeAll(const std::vector<Ids>& ends, const Number& whole);
    Result<bool> isBounded();
    Result<> search();
    Result<> expand(std::vector<Open>& lot, std::vector<Open>& open);
    Result<std::size_t> choose(const Open& one);
    bool isBeaten(const Number& value) const;
    std::size_t cutAtShare(const Number& whole);

    CubeConnection& cube_;
    const MeasureEntry& measure_;
    const Question& question_;
    const Order order_;
    BestOnes best_;
    // Missing cells rank as 0 unless the caller skips them or the measure has FlagMissing. This
    // also decides for which measures isBounded() can say yes.
    const bool missingIsZero_;
    std::vector<std::size_t> axes_;  // the numbers of the categories, that with the fewest levels first
    std::unordered_map<QmdsId, Ids> children_;
    // Set while childrenOf() and endsBelow() go through the categories, so they are complete only
    // after all ends have been listed.
    bool meetsCalculated_ = false, meetsTwice_ = false;  // a category on several ways down
    std::uint32_t steps_ = 0;
};

Result<const Ranking::Ids*> Ranking::childrenOf(QmdsId id) {
    // Each category is read once. The pointer stays good while the map grows, since an
    // unordered_map doesn't move its elements.
    const auto [place, isNew] = children_.try_emplace(id);
    if (!isNew) return &place->second;
    auto category = TRY(existing(cube_.categories.get(id)));
    meetsCalculated_ |= (category.flags & qmds::FlagCalculated) != 0;
    auto children = TRY(shownRelatives(cube_, category, Direction::Down, Link::Main));
    return &(children_[id] = std::move(children));
}

// Where the way down from a category ends, each category once.
Result<Ranking::Ids> Ranking::endsBelow(QmdsId category, std::uint16_t depth) {
    // Goes down depth first with a stack of its own. Depth 1 gives the children, depth 0 goes to
    // the categories without children, and a branch that is shorter than the depth ends at its
    // last category.
    Ids ends;
    std::unordered_set<QmdsId> seen{category};
    struct Step {
        QmdsId id;
        std::uint16_t depth;
    };
    for (std::vector<Step> open{{category, levelsOf(depth)}}; !open.empty();) {
        const Step step = open.back();
        open.pop_back();
        // Comes before the test of the depth, so that the ends themselves are also examined for
        // FlagCalculated.
        auto children = TRY(childrenOf(step.id));
        if (step.depth == 0 || children->empty()) {
            ends.push_back(step.id);
            continue;
        }
        const auto left = static_cast<std::uint16_t>(step.depth == NoLimit ? NoLimit : step.depth - 1);
        // Pushed from last to first, so that they are taken off the stack in their proper order.
        for (auto child = children->rbegin(); child != children->rend(); ++child) {
            const bool isNew = seen.insert(*child).second;
            if (isNew) open.push_back({*child, left});
            // Noted because a category on two ways would be reached twice by search(), which
            // doesn't check for that.
            meetsTwice_ |= !isNew;
        }
    }
    return ends;
}

// Gives one value for each combination, in the same order; the callers match them by index. The
// ids name only the ranked categories, the measure and the rest come from the context.
Result<std::vector<QmdsValue>> Ranking::valuesOf(const std::vector<Ids>& combinations) {
    ManyCells cells(cube_, [this] { return cube_.goesOn(++steps_); });
    for (const Ids& ids : combinations) cells.add(ids);
    std::vector<QmdsValue> values(cells.size());
    TRY(cells.compute(values));
    return values;
}

// The value that a cell is ranked by; nothing: it isn't.
std::optional<QmdsValue> Ranking::counted(const QmdsValue& value) const {
    // Any other state than a present value or Missing drops the cell from the ranking.
    if (qmds::isPresent(value.state)) return value;
    if (value.state == State::Missing && missingIsZero_) return QmdsValue::int32(0);
    return std::nullopt;
}

void Ranking::offer(const QmdsValue& value, std::span<const QmdsId> categories) {
    const auto number = counted(value);
    if (!number) return;
    // Drops what is worse than the threshold and keeps what equals it. From the top with a
    // threshold of 100, 90 is dropped and 100 stays; from the bottom, 110 is dropped.
    if (question_.threshold && order_.isBefore(qmds::unpack(*question_.threshold), qmds::unpack(*number))) return;
    best_.add(*number, categories);
}

Result<std::size_t> Ranking::run() {
    const Ids start(question_.categories.begin(), question_.categories.end());
    auto whole = TRY(valuesOf({start}));
    const auto top = counted(whole.front());
    // Without a countable value at the start the answer is empty. A share of 0 would be reached by
    // the first value, or by none, so percent gives nothing there either.
    if (!top || (question_.percent && qmds::isZero(qmds::unpack(*top)))) return 0;

    std::vector<Ids> ends;
    // A double, since the product can exceed 64 bits: three lists of 5,000,000 make 1.25e20. Only
    // its rough size matters.
    double combinations = 1;
    for (std::size_t i = 0; i < start.size(); ++i) {
        // Must run for all categories before isBounded(), which relies on what is noted on the
        // way. It also fills children_ for the search.
        auto some = TRY(endsBelow(start[i], question_.depths[i]));
        combinations *= static_cast<double>(some.size());
        ends.push_back(std::move(some));
    }
    bool bounded = false;
    // 1000 by 1000 ends are 1,000,000 combinations and are all computed; 1100 by 1000 are more
    // than 1048576 and are searched if the measure allows it. A share has no fixed number of best
    // ones to measure others against, so it never is.
    if (combinations > CellsAtOnce && !question_.percent) {
        bounded = TRY(isBounded());
    }
    TRY(bounded ? search() : computeAll(ends, qmds::unpack(*top)));
    // The search comes upon equal values in the order of its heap, so they must be arranged.
    // computeAll() meets them in the right order already.
    if (bounded)
        best_.arrange(ends, axes_);
    else
        best_.sort();
    if (question_.percent) return cutAtShare(qmds::unpack(*top));
    best_.cut(question_.count);
    // best() may hold more than this number: the ties behind it.
    return std::min(question_.count, best_.size());
}

Result<> Ranking::computeAll(const std::vector<Ids>& ends, const Number& whole) {
    // Works like an odometer with one wheel for each category. Every list of ends must have an
    // entry, as ends[i][0] is read at once.
    std::vector<std::size_t> at(ends.size());
    std::vector<Ids> lot;
    for (bool more = true; more;) {
        Ids& ids = lot.emplace_back(ends.size());
        for (std::size_t i = 0; i < ends.size(); ++i) ids[i] = ends[i][at[i]];
        more = false;
        // Turns the last of axes_ fastest and the first slowest. With axes_ 1, 0 and ends {a, b}
        // and {x, y} the order is (a,x), (b,x), (a,y), (b,y).
        for (std::size_t i = ends.size(); i-- > 0 && !more;) {
            const std::size_t axis = axes_[i];
            more = ++at[axis] < ends[axis].size();
            if (!more) at[axis] = 0;
        }
        // Values are computed when the lot is full or nothing is left, so the last lot may be
        // smaller.
        if (more && lot.size() < CellsAtOnce) continue;
        auto values = valuesOf(lot);
        if (!values) return failed(values);
        for (std::size_t i = 0; i < lot.size(); ++i) offer((*values)[i], lot[i]);
        if (!question_.percent) {
            // In the other cases all values are kept until run() cuts them. From the bottom with a
            // target of 10, the values 6 and 7 would do and 9 could go; but if -5 came later, the
            // sum would be 8 and 9 would be needed.
            best_.cut(question_.count);
        } else if (order_.fromTop && !qmds::isNegative(whole)) {
            // More values can only make the share smaller.
            best_.sort();
            cutAtShare(whole);
        }
        lot.clear();
    }
    return {};
}

// ---- The search among many

// Whether a cell's value bounds those below it.
Result<bool> Ranking::isBounded() {
    // Says yes only where a cell's value surely can't be beaten from below, because search()
    // throws away everything under a beaten cell. When in doubt it says no, and all combinations
    // are computed.
    if (cube_.virtualCube && !cube_.virtualCube->categories.membersAgree()) return false;
    Cells& cells = cellsOf(cube_);
    if (!cells.measures().isPlain(cube_.measures.indexOf(measure_.id)) || meetsCalculated_ || meetsTwice_ ||
        (measure_.flags & (qmds::FlagDebit | qmds::FlagCalculated)))
        return false;
    switch (static_cast<RollupKind>(measure_.rollup)) {
        case RollupKind::Count:
        case RollupKind::CountNonZero:
            return order_.fromTop;
        case RollupKind::Maximum:
            // A missing cell that ranks as 0 would break the bound: below a maximum of -5 it would
            // be the better one. The same goes for a minimum of 5 from the bottom.
            return order_.fromTop && !missingIsZero_;
        case RollupKind::Minimum:
            return !order_.fromTop && !missingIsZero_;
        case RollupKind::Sum:
            break;
        default:
            return false;
    }
    // A sum bounds its parts only from the top, and only without negative values: 10 may be 15 and
    // -5, and then the part is greater than the whole. So the smallest stored value below the
    // start is looked up.
    if (!order_.fromTop) return false;
    auto request = TRY(cells.request(question_.categories));
    std::vector<RowQuery> queries;
    TRY(cells.dispatcher().collect(request, queries));
    for (RowQuery& query : queries) {
        query.fold = Fold::Smallest;
        auto total = TRY(cells.stored().total(query));
        // `smallest` means something only if there were rows.
        if (total.rows > 0 && total.smallest < 0) return false;
    }
    return true;
}

// Both tests are strict, so a cell that equals the last wanted one is still expanded and its ties
// are found. Needs best_ in order, which the cut() in search() sees to; the count is at least 1.
bool Ranking::isBeaten(const Number& value) const {
    if (question_.threshold && order_.isBefore(qmds::unpack(*question_.threshold), value)) return true;
    return best_.size() >= question_.count && order_.isBefore(best_[question_.count - 1].number, value);
}

// Always goes on from the best ones that are still open.
Result<> Ranking::search() {
    // The heap puts its greatest in front, so "worse" serves as "less" and the best open one is at
    // the front.
    const auto isWorse = [this](const Open& one, const Open& other) { return order_.isBefore(other.value, one.value); };
    // The 0 is never compared: the start goes straight into the first lot.
    Open start{Number::ofInteger(0), Ids(question_.categories.begin(), question_.categories.end()), {}};
    for (const std::uint16_t depth : question_.depths) start.depths.push_back(levelsOf(depth));
    std::vector<Open> open, lot{std::move(start)};
    while (!lot.empty()) {
        TRY(expand(lot, open));
        best_.cut(question_.count);
        // Built anew in each round, since expand() appends to `open` without regard to the heap.
        std::ranges::make_heap(open, isWorse);
        lot.clear();
        // If the front is beaten, so are all behind it. Then the lot stays empty and the search
        // ends with the rest of `open` unexpanded.
        while (!open.empty() && lot.size() < ExpandedAtOnce && !isBeaten(open.front().value)) {
            std::ranges::pop_heap(open, isWorse);
            lot.push_back(std::move(open.back()));
            open.pop_back();
        }
    }
    return {};
}

// The category that is nearest to its last level; size(): none has a level left.
Result<std::size_t> Ranking::choose(const Open& one) {
    // Equal depths go to the first category. Since the choice depends only on the combination, and
    // isBounded() has ruled out categories on several ways, no combination is made twice.
    std::size_t best = one.categories.size();
    for (std::size_t i = 0; i < one.categories.size(); ++i) {
        auto children = TRY(childrenOf(one.categories[i]));
        if (children->empty() || one.depths[i] == 0) continue;
        if (best == one.categories.size() || one.depths[i] < one.depths[best]) best = i;
    }
    return best;
}

Result<> Ranking::expand(std::vector<Open>& lot, std::vector<Open>& open) {
    std::vector<Open> next;
    for (const Open& one : lot) {
        // There is such a category for each of the lot: the start has more than one combination
        // below it, and the others were found to have a level left before they went into `open`.
        auto place = TRY(choose(one));
        // choose() has already loaded these children, so the lookup finds them.
        for (const QmdsId child : children_[one.categories[place]]) {
            Open& below = next.emplace_back(one);
            below.categories[place] = child;
            if (below.depths[place] != NoLimit) --below.depths[place];
        }
    }
    std::vector<Ids> combinations;
    for (const Open& one : next) combinations.push_back(one.categories);
    auto values = TRY(valuesOf(combinations));
    for (std::size_t i = 0; i < next.size(); ++i) {
        // A combination that doesn't count is dropped together with all below it.
        const auto value = counted(values[i]);
        if (!value) continue;
        next[i].value = qmds::unpack(*value);
        // With no level left the combination is an answer and is offered; otherwise it only waits
        // in `open`, and its own value is never ranked.
        auto further = TRY(choose(next[i]));
        if (further == next[i].categories.size())
            offer(*value, next[i].categories);
        else
            open.push_back(std::move(next[i]));
    }
    return {};
}

// ---- By percent

// The best ones until their sum reaches the share; one that is negative is reached from above.
std::size_t Ranking::cutAtShare(const Number& whole) {
    // 25 percent of 200 gives a target of 50. Of 30, 15, 10, 5 the first three are taken, as 30
    // and 45 are too little and 55 reaches it. If the sum never gets there, all are taken. The
    // values must be sorted beforehand.
    const double target = whole.toDouble() * static_cast<double>(question_.count) * 0.01;
    Number sum = Number::ofInteger(0);
    std::size_t count = 0;
    while (count < best_.size()) {
        sum = qmds::add(sum, best_[count++].number);
        if (target < 0 ? sum.toDouble() <= target : sum.toDouble() >= target) break;
    }
    // Keeps ties of the last one, but the count returned leaves them out: for 30, 20, 20 and a
    // target of 50 it is 2, and three stay.
    best_.cut(count);
    return count;
}

// A share makes sense only where values add up to the whole, also along time if the cube has a
// time dimension. The range test relies on the order of RollupKind.
Result<> checkPercent(const CubeConnection& cube, const MeasureEntry& measure, std::size_t percent) {
    const bool isSum = measure.rollup >= static_cast<std::uint16_t>(RollupKind::Sum) &&
                       measure.rollup <= static_cast<std::uint16_t>(RollupKind::CountNonZero);
    return isSum && (!timeDimension(cube) || isAlikeInTime(measure)) && percent <= 100
               ? Result<>()
               : fail(Error::InvalidArgument, Location::Query, measure.id);
}

}  // namespace
}  // namespace local

using namespace local;

extern "C" QmdsStatus qmdsmvGetRankedDescendants(void* driver, QmdsConnection connection, std::uint16_t count,
                                                 const QmdsId* categories, const std::uint16_t* depths,
                                                 std::int32_t ranking, std::uint8_t skipMissing,
                                                 const QmdsValue* threshold, std::uint8_t percent, QmdsId* tuples,
                                                 QmdsValue* values, std::uint8_t* ties, std::uint32_t capacity,
                                                 std::uint32_t* found, std::uint32_t* total) {
    return failedIfNotFound(operation(driver, connection, Location::Query, [&](CubeConnection& cube) -> Result<> {
        // The sign of `ranking` gives the direction, its size the number or percentage: -5 means
        // the five lowest. Widened first, since the smallest 32-bit number has no positive
        // counterpart.
        const auto wanted = static_cast<std::size_t>(std::abs(std::int64_t{ranking}));
        // By number, there must be room for all that are wanted. By percent the size isn't known
        // beforehand, so tuples and capacity may be lacking.
        if (count == 0 || !categories || !depths || wanted == 0 || (!percent && (!tuples || wanted > capacity)))
            return fail(Error::InvalidArgument, Location::Query);
        Cells& cells = cellsOf(cube);
        TRY(cells.begin());
        const ContextForNow contextForNow(cells);
        // The categories that are ranked give way to those below them, the rest of the context stays.
        std::vector<QmdsId> context = cells.context().categories;
        // Each ranked category must be in the current context. One that is given twice fails too,
        // as the first round has already taken it out.
        for (const QmdsId id : std::span(categories, count))
            if (std::erase(context, id) == 0) return fail(Error::InvalidArgument, Location::Query, id);
        const MeasureEntry* measure = cube.measures.find(cells.context().measure);
        if (!measure) return fail(Error::NoMeasure, Location::Query);
        if (percent) TRY(checkPercent(cube, *measure, wanted));
        context.push_back(measure->id);
        // The combinations that are computed later carry no measure, so it has to be in the
        // context, along with the categories that aren't ranked.
        TRY(cells.setContext(context));
        cells.showMissing(true);

        const Question question{{categories, count}, {depths, count},  wanted,
                                percent != 0,        skipMissing != 0, threshold};
        Ranking descendants(cube, *measure, question, {ranking > 0});
        auto first = TRY(descendants.run());
        const BestOnes& best = descendants.best();
        const Order order{ranking > 0};
        const std::size_t told = std::min<std::size_t>(best.size(), capacity);
        for (std::size_t i = 0; i < told; ++i) {
            if (tuples) std::ranges::copy(best.categoriesOf(best[i]), tuples + i * count);
            if (values) values[i] = best[i].value;
            // Marks a row that equals the one before it: 9, 7, 7 gives 0, 0, 1. Numbers are
            // compared by the order, not by how the values are packed.
            if (ties) ties[i] = i > 0 && !order.isBefore(best[i - 1].number, best[i].number);
        }
        // Of a share the caller learns how many there are; ties beyond the N-th only fill what room is left.
        if (found) *found = static_cast<std::uint32_t>(first);
        // With 2 wanted, values 9, 7, 7, 7 and a capacity of 3, `found` is 2 and `total` 3. By
        // percent `total` may exceed the capacity, which tells the caller how much room is needed.
        if (total) *total = static_cast<std::uint32_t>(percent ? best.size() : told);
        return {};
    }));
}
