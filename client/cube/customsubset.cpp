/*
 * Turns a subset's definition, which names everything by codes, into a set query, and puts the
 * result into the open cube as a category. The codes become ids first, in one request; a code that
 * the cube lacks becomes 0 and is then left out or refused. create() checks the definition before
 * it touches the cube, completes the drill path, adds or changes the category and computes the
 * fingerprint last. createAll() goes over the subsets again while that helps.
 */
#include "client/cube/customsubset.h"

#include <zlib.h>

#include <algorithm>
#include <charconv>
#include <map>

#include "platform/cipher/cipher.h"
#include "platform/text/text.h"

namespace cube {

namespace {

using support::SetQuery;

// The ids of all that a subset names, found in one call; 0 for what the cube lacks.
class Ids {
  public:
    Ids(const Cube& cube, const CustomSubset& subset) {
        for (const auto* list : {&subset.drillPath, &subset.included, &subset.excluded}) add(*list);
        for (const NameSearch& search : subset.byName) add({search.place.category});
        if (subset.byMeasure) {
            add({subset.byMeasure->measure, subset.byMeasure->place.category});
            add(subset.byMeasure->elsewhere);
        }
        // The map is sorted by dimension, then by code, and both loops rely on it: a dimension is
        // listed once because its names follow each other, and the answers are handed out in the
        // order of the questions. Products/A, Products/B and Time/2024 give the dimensions
        // Products, Time and the codes (0, A), (0, B), (1, 2024).
        Names names;
        for (const auto& [name, id] : ids_) {  // those of one dimension lie together
            if (names.dimensions.empty() || names.dimensions.back() != name.dimension)
                names.dimensions.push_back(name.dimension);
            names.codes.push_back({static_cast<std::uint32_t>(names.dimensions.size() - 1), name.code});
        }
        const Resolved resolved = cube.resolve(names);
        auto found = resolved.codes.begin();
        for (auto& [name, id] : ids_) id = *found++;
    }

    QmdsId operator[](const CategoryName& name) const {
        const auto found = ids_.find(name);
        return found == ids_.end() ? 0 : found->second;
    }
    // Without those that the cube lacks.
    std::vector<QmdsId> of(const std::vector<CategoryName>& names) const {
        std::vector<QmdsId> ids;
        for (const CategoryName& name : names)
            if (const QmdsId id = (*this)[name]; id != 0) ids.push_back(id);
        return ids;
    }

  private:
    // An empty code stays out, so its id is 0 later; a name that is used twice is asked for once.
    void add(const std::vector<CategoryName>& names) {
        for (const CategoryName& name : names)
            if (!name.code.empty()) ids_.try_emplace(name);
    }
    std::map<CategoryName, QmdsId> ids_;
};

// ---- Searches

SetQuery queryOf(const SearchPlace& place, const Ids& ids) {
    constexpr std::uint8_t toTheEnd = 255;
    const QmdsId category = ids[place.category];
    // create() never gets here with an unknown category, as requireComplete() refuses it first;
    // for query() such a search is just empty.
    if (category == 0) return {};
    // The category itself is taken out, so that a search below it doesn't find it.
    const auto below = [&] { return SetQuery::withDepth(category, toTheEnd) - SetQuery::of(category); };
    switch (place.scope) {
        case SearchPlace::Children:
            return SetQuery::children(category);
        case SearchPlace::AllBelow:
            return below();
        case SearchPlace::Lowest:
            return SetQuery::descendants(category);
        case SearchPlace::AllButLowest:
            return below() - SetQuery::descendants(category);
    }
    // A scope that was read from a report can be any number. One outside the four ends here, and
    // requireComplete() takes the empty query as a sign of it.
    return {};
}

SetQuery queryOf(const NameSearch& search, bool byShortName, const Ids& ids) {
    using support::Match;
    // In the order of NameSearch::Comparison, whose number is the index: EndsWith, 2, gives AtEnd.
    // A number outside 0 to 3 counts as Contains.
    constexpr Match matches[] = {Match::Anywhere, Match::AtStart, Match::AtEnd, Match::Whole};
    const bool isKnown = search.comparison >= NameSearch::Contains && search.comparison <= NameSearch::Is;
    return queryOf(search.place, ids)
        .named(search.text, matches[isKnown ? search.comparison : 0],
               byShortName ? support::NameKind::ShortElseLong : support::NameKind::Long);
}

// std::from_chars reads "." as the decimal point whatever the locale, but takes neither leading
// blanks nor "+", so these go first: " +2.50" gives 2.5. A text that doesn't begin with a number,
// or whose number is too large for a double, leaves 0.
double numberIn(std::string_view text) {
    text = platform::trim(text);
    if (text.starts_with('+')) text.remove_prefix(1);
    double number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

SetQuery queryOf(const MeasureSearch& search, const std::vector<QmdsId>& elsewhere, const Ids& ids) {
    const SetQuery place = queryOf(search.place, ids);
    const QmdsId measure = ids[search.measure];
    if (const auto* cutoff = std::get_if<ValueCutoff>(&search.condition)) {
        // The count becomes signed here; a larger one is held at INT32_MAX, so that it can't turn
        // negative.
        const auto count = static_cast<std::int32_t>(std::min<std::uint32_t>(cutoff->count, INT32_MAX));
        return cutoff->end == ValueCutoff::Bottom ? place.bottom(count, measure, elsewhere)
                                                  : place.top(count, measure, elsewhere);
    }
    const auto& range = std::get<ValueRange>(search.condition);
    const double from = numberIn(range.from), to = numberIn(range.to);
    // The flags outrank the numbers: from "10" to "20" with withoutMost asks for at least 10 and
    // ignores the 20. With both flags the measure still takes part, through withValue().
    if (range.withoutLeast && range.withoutMost) return place.withValue(measure, elsewhere);
    if (range.withoutLeast) return place.where(measure, support::Comparison::AtMost, to, elsewhere);
    if (range.withoutMost) return place.where(measure, support::Comparison::AtLeast, from, elsewhere);
    return place.between(measure, from, to, elsewhere);
}

// Named as reports name them; an empty one when the cube has none.
Currency currencyOf(const MeasureSearch& search, const Cube& cube) {
    const auto& all = cube.currencies();
    const auto found = std::ranges::find(all, search.currency, &Currency::name);
    return found == all.end() ? Currency() : *found;
}

// One category for each of the other dimensions, in the cube's order. The measures have none.
std::vector<QmdsId> elsewhereOf(const CustomSubset& subset, const Cube& cube, const Ids& ids) {
    std::vector<QmdsId> result;
    if (!subset.byMeasure) return result;
    const std::vector<QmdsId> named = ids.of(subset.byMeasure->elsewhere);
    for (const Dimension& dimension : cube.dimensions()) {
        if (dimension.isMeasures() || dimension == cube.dimension(subset.dimension)) continue;
        // Searched from the back, so the last of several named categories of one dimension counts.
        // A dimension for which none is named, or none that the cube knows, adds nothing to the
        // result.
        const auto last = std::find_if(named.rbegin(), named.rend(),
                                       [&](QmdsId id) { return cube.category(id).dimension() == dimension; });
        if (last != named.rend()) result.push_back(*last);
    }
    return result;
}

SetQuery queryOf(const CustomSubset& subset, const std::vector<QmdsId>& elsewhere, const Ids& ids) {
    SetQuery found;
    switch (subset.method) {
        case CustomSubset::ByName:
            for (const NameSearch& search : subset.byName) found |= queryOf(search, subset.byShortName, ids);
            break;
        case CustomSubset::ByMeasure:
            if (subset.byMeasure) found = queryOf(*subset.byMeasure, elsewhere, ids);
            break;
        case CustomSubset::PickList:
            // A pick list is just what was included; its excluded categories aren't looked at.
            return SetQuery::of(ids.of(subset.included));
        default:
            return found;
    }
    // Excluding comes first, so a category on both lists stays in: found 1, 2, 3 without 2, 3 and
    // with 3, 9 gives 1, 3, 9.
    return (found - SetQuery::of(ids.of(subset.excluded))) | SetQuery::of(ids.of(subset.included));
}

// ---- Creation

// Shows a measure in another currency for as long as it lives.
class CurrencyScope {
  public:
    CurrencyScope(Cube& cube, const MeasureSearch& search, QmdsId measure) : cube_(cube), measure_(measure) {
        const Currency currency = currencyOf(search, cube);
        const auto& measures = cube.measures();
        const auto found = std::ranges::find(measures, measure, &Measure::id);
        // Leaving here keeps before_ empty, and so the destructor has nothing to undo.
        if (!currency || found == measures.end() || !found->canBeConverted()) return;
        // Read before the change, since this is what the destructor puts back.
        before_ = cube.displayCurrency(measure);
        // A percentage is shown with two decimals fewer than it is stored with.
        const bool isPercent = found->text(Text::Format).find('%') != std::string::npos;
        // A percentage with 3 decimals gets 1, and one with 1 gets 0. The clamp must come before
        // the cast to 16 unsigned bits, where a negative number would become a large one.
        const std::int32_t decimals = std::clamp(search.decimals - (isPercent ? 2 : 0), 0, 255);
        cube.setDisplayCurrency(measure, {currency.id(), static_cast<std::uint16_t>(decimals)});
    }
    ~CurrencyScope() {
        if (!before_) return;
        // An exception that left the destructor would end the program.
        try {
            cube_.setDisplayCurrency(measure_, *before_);
        } catch (const CubeError&) {
            // Only a broken connection refuses what it showed before, and the next call tells that.
        }
    }
    CurrencyScope(const CurrencyScope&) = delete;
    CurrencyScope& operator=(const CurrencyScope&) = delete;

  private:
    Cube& cube_;
    QmdsId measure_;
    std::optional<DisplayCurrency> before_;
};

// The whole way down to where the subset looks. A single category stands for the drill path on which it lies.
std::vector<QmdsId> wholePath(const std::vector<CategoryName>& names, const Cube& cube, QmdsId root, const Ids& ids) {
    std::vector<QmdsId> path;
    // Works from the top down, so an unknown name cuts off what was gathered above it: A, unknown,
    // C leaves C alone, which is then treated as a single category.
    for (const CategoryName& name : names) {
        const QmdsId id = ids[name];
        if (id == 0)
            path.clear();  // what is above it leads nowhere
        else
            path.push_back(id);
    }
    // With no known name left, the subset hangs directly below the root.
    if (path.empty()) return {root};
    if (path.front() == root) return path;
    // Climbs by the first parent each time until a category has none, so where there are several
    // parents the first decides the path.
    if (path.size() == 1)
        for (Categories above; !(above = cube.parents(path[0])).empty();) path[0] = above.front().id();
    // Inserted back to front, because a drill path runs from the root down: 7, 1 before a path
    // that begins with 12 gives 1, 7, 12.
    const std::vector<QmdsId> above = cube.path(path.front());
    path.insert(path.begin(), above.rbegin(), above.rend());
    return path;
}

// A checksum over the definition with the cube's own numbers, one text behind the other.
class Fingerprint {
  public:
    Fingerprint(const Cube& cube, const Ids& ids) : cube_(cube), ids_(ids) {}

    // The parts and their order make the checksum, so changing either changes the fingerprints
    // that reports keep. The text isn't emptied afterwards: one object serves for one call. With
    // the method ByMeasure, `byMeasure` must be set.
    std::uint32_t of(const CustomSubset& subset, const std::vector<QmdsId>& elsewhere) {
        addAll(subset.method);
        text_ += subset.name;
        addAll(cube_.dimension(subset.dimension).id(), int{subset.byShortName}, ids_.of(subset.drillPath));
        if (subset.method == CustomSubset::ByName)
            for (const NameSearch& search : subset.byName) {
                text_ += search.text;
                addAll(search.comparison, search.place);
            }
        if (subset.method == CustomSubset::ByMeasure) {
            const MeasureSearch& search = *subset.byMeasure;
            addAll(ids_[search.measure], currencyOf(search, cube_).id(), search.decimals, search.condition.index());
            std::visit([this](const auto& condition) { add(condition); }, search.condition);
            addAll(search.place, elsewhere);
        }
        constexpr int includedList = 0, excludedList = 1;
        addAll(includedList, ids_.of(subset.included), excludedList, ids_.of(subset.excluded));
        return static_cast<std::uint32_t>(
            crc32_z(0, reinterpret_cast<const unsigned char*>(text_.data()), text_.size()));
    }

  private:
    template <class... Items>
    void addAll(const Items&... items) {
        (add(items), ...);
    }
    template <class Number>
    void add(const Number& number) {
        text_ += std::to_string(number);
    }
    void add(const std::vector<QmdsId>& list) {
        for (const QmdsId id : list) add(id);
    }
    void add(const SearchPlace& place) { addAll(ids_[place.category], place.scope); }
    void add(const ValueRange& range) {
        // The limits go in as they were typed, so "1" and "1.0" give different fingerprints.
        text_ += range.from + range.to;
        addAll(int{range.withoutLeast}, int{range.withoutMost});
    }
    void add(const ValueCutoff& cutoff) { addAll(cutoff.end, cutoff.count); }

    const Cube& cube_;
    const Ids& ids_;
    std::string text_;
};

// Checks only what a search can't do without. Unknown categories in the drill path, in `elsewhere`
// or in the included and excluded lists are no reason to refuse; they are left out when the ids
// are gathered.
void requireComplete(const CustomSubset& subset, const Cube& cube, const Ids& ids) {
    const auto fail = [&](const std::string& why) {
        throw CubeError(Cause::Incompatible, 0, "The subset \"" + subset.name + "\" can't be shown: " + why);
    };
    const auto require = [&](QmdsId id, const char* kind, const std::string& name) {
        if (id == 0) fail("this cube has no " + std::string(kind) + " \"" + name + "\"");
    };
    const auto requirePlace = [&](const SearchPlace& place) {
        require(ids[place.category], "category", place.category.code);
        if (queryOf(place, ids).empty()) fail("it doesn't say where to look for them");
    };
    // This comes first because the lines below, and the fingerprint later, dereference `byMeasure`
    // unasked.
    if (subset.method < CustomSubset::ByName || subset.method > CustomSubset::PickList ||
        (subset.method == CustomSubset::ByMeasure && !subset.byMeasure))
        fail("it doesn't say how to find its categories");
    require(cube.dimension(subset.dimension).id(), "dimension", subset.dimension);
    if (subset.method == CustomSubset::ByName)
        for (const NameSearch& search : subset.byName) requirePlace(search.place);
    if (subset.method != CustomSubset::ByMeasure) return;
    require(ids[subset.byMeasure->measure], "measure", subset.byMeasure->measure.code);
    requirePlace(subset.byMeasure->place);
}

}  // namespace

SetQuery CustomSubset::query(const Cube& cube) const {
    const Ids ids(cube, *this);
    return queryOf(*this, elsewhereOf(*this, cube, ids), ids);
}

void CustomSubset::create(Cube& cube) {
    const Ids ids(cube, *this);
    requireComplete(*this, cube, ids);
    // A code once given is kept, even if the cube refuses the subset further down, so the next
    // attempt uses the same one.
    if (code.empty()) code = platform::randomSecret();

    const Dimension home = cube.dimension(dimension);
    const Category root = home.root();
    // The root is taken out of the definition itself, before the members are gathered, so it is
    // missing from the fingerprint and the stored report as well.
    std::erase(included, CategoryName{dimension, root.code()});
    const std::vector<QmdsId> path = wholePath(drillPath, cube, root.id(), ids);
    drillPath.clear();
    // The completed path is stored as codes again, since ids hold only for this open cube.
    for (const QmdsId id : path) drillPath.push_back({dimension, cube.category(id).code()});

    const std::vector<QmdsId> elsewhere = elsewhereOf(*this, cube, ids);
    AddedCategory added{.code = code, .name = name, .members = {}};
    const SetQuery members = queryOf(*this, elsewhere, ids);
    // Where there is nothing to search, the members are handed over as a list of ids, in the order
    // of `included`.
    if (method == PickList || members.empty())
        added.members = ids.of(included);
    else
        added.members = members;
    {
        // The currency must be in force while the cube takes the members in. The block ends it
        // right after that, and also when the cube throws.
        std::optional<CurrencyScope> scope;
        if (method == ByMeasure) scope.emplace(cube, *byMeasure, ids[byMeasure->measure]);
        // An id of another open cube may be that of another subset here.
        if (category != 0 && cube.category(category).code() == code)
            cube.change(category, added);
        else
            category = cube.add(home, added).id();
    }
    // The first Ids knows only the names from before the path was completed; with it, the added
    // ones would be 0 and drop out of the fingerprint.
    const Ids all(cube, *this);  // with those of the whole path
    fingerprint = Fingerprint(cube, all).of(*this, elsewhere);
}

// One may search below another, whatever their order: those that fail are tried again while others succeed.
std::vector<std::string> createAll(std::span<CustomSubset> subsets, Cube& cube) {
    std::vector<CustomSubset*> waiting;
    for (CustomSubset& subset : subsets) waiting.push_back(&subset);
    for (;;) {
        // Each round starts with fresh lists, so the messages returned are those of the last one.
        // If A searches below B and stands before it, A fails in the first round while B succeeds,
        // and A succeeds in the second.
        std::vector<CustomSubset*> failed;
        std::vector<std::string> refused;
        for (CustomSubset* subset : waiting) {
            try {
                subset->create(cube);
            } catch (const CubeError& error) {
                failed.push_back(subset);
                refused.emplace_back(error.what());
            }
        }
        // Ends when all are done or a whole round brought nothing. Otherwise fewer are waiting
        // than before, so the loop can't run forever.
        if (failed.empty() || failed.size() == waiting.size()) return refused;
        waiting = std::move(failed);
    }
}

}  // namespace cube
