/*
 * Finds hierarchies among columns by counting which values occur together in sampled rows.
 * DesignSample turns texts into numbers and measures how far one column is from determining
 * another. Grouping sorts the columns by their count of distinct values, joins those that fit into
 * numbered groups, pairs codes with names and builds the dimensions from the groups. The steps
 * must run in that order, as each uses the groups and exact parents found before.
 */
#include "builder/engine/sources/designsample.h"

#include <algorithm>
#include <functional>
#include <unordered_set>
#include <utility>

namespace engine {

// All columns share one numbering: a new text gets the count of texts so far, a known one keeps
// its number. `row` needs a text for every column, and the caller has to stop at isFull(), which
// isn't checked here.
void DesignSample::add(std::span<const std::string> row) {
    for (std::size_t column = 0; column < values_.size(); ++column)
        values_[column].push_back(
            numbers_.try_emplace(row[column], static_cast<std::uint32_t>(numbers_.size())).first->second);
    ++rows_;
}

std::size_t DesignSample::distinct(std::size_t column) const {
    return std::unordered_set<std::uint32_t>(values_[column].begin(), values_[column].end()).size();
}

unsigned DesignSample::deviation(std::size_t child, std::size_t parent) const {
    const std::size_t children = distinct(child), parents = distinct(parent);
    // Also covers the empty sample, where `parents - 1` below would wrap around.
    if (children <= 1) return 0;
    // Each child value needs one pair anyway, so only further pairs count. With 4 children, 2
    // parents and 100 rows at most, 4 further pairs are possible; 5 pairs found are one too many
    // and give 25 percent. A parent with a single value leaves 0 possible and so counts as 100.
    const std::size_t possible = std::min((parents - 1) * children, mostRows_ - std::min(children, mostRows_));
    if (possible == 0) return 100;
    std::unordered_set<std::uint64_t> pairs;
    for (std::size_t row = 0; row < rows_; ++row)
        pairs.insert(std::uint64_t{values_[child][row]} << 32 | values_[parent][row]);
    return static_cast<unsigned>((pairs.size() - children) * 100 / possible);
}

namespace {

class Grouping {
  public:
    Grouping(const DesignSample& sample, std::span<const DesignColumn> columns) {
        for (const DesignColumn& column : columns) {
            Place place{&column};
            place.distinct = sample.distinct(column.index);
            places_.push_back(std::move(place));
        }
        // Possible parents now have higher indexes than their children. The order must stay fixed
        // from here on, since exactParents holds indexes into it.
        std::ranges::stable_sort(places_, std::greater{}, &Place::distinct);
    }

    void findHierarchies(const DesignSample& sample, unsigned threshold) {
        for (std::size_t child = 0; child < places_.size(); ++child) {
            bool joined = false;
            for (std::size_t above = child + 1; above < places_.size(); ++above) {
                const unsigned deviation = sample.deviation(places_[child].column->index, places_[above].column->index);
                if (deviation == 0) places_[child].exactParents.insert(above);
                // Only the first fitting parent, the one with the most values, is joined, but the
                // loop runs on to note all exact ones.
                if (deviation > threshold || joined) continue;
                join(child, above);
                joined = true;
            }
            // A column still alone joins the nearest one below that determines it, even if that
            // one already went to another parent.
            for (std::size_t below = child; places_[child].group == 0 && below-- > 0;)
                if (places_[below].exactParents.contains(child)) join(child, below);
        }
    }

    // Of two columns that always go together one has the codes, the other their names.
    void findDescriptions() {
        for (std::size_t i = 0; i < places_.size(); ++i) {
            if (places_[i].group == 0) continue;
            // The sort puts equal counts side by side, so the search ends at the first other
            // count.
            for (std::size_t l = i + 1; l < places_.size() && places_[l].distinct == places_[i].distinct; ++l) {
                if (places_[l].group != places_[i].group || !places_[i].exactParents.contains(l)) continue;
                if (isFree(places_[i]) && isFree(places_[l])) pair(places_[i], places_[l]);
                break;
            }
        }
    }

    std::vector<DesignDimension> dimensions() const {
        std::vector<DesignDimension> hierarchies, singles;
        std::unordered_set<int> named;
        // Runs from the fewest values up, so the first place met of a group is its top and names
        // the dimension.
        for (std::size_t i = places_.size(); i-- > 0;) {
            const Place& head = places_[i];
            if (head.group == 0)
                singles.push_back({head.column->index, {{head.column->index, {}}}});
            else if (named.insert(head.group).second)
                hierarchies.push_back({head.column->index, levelsOf(head.group)});
        }
        for (auto* dimensions : {&hierarchies, &singles}) std::ranges::sort(*dimensions, {}, &DesignDimension::name);
        hierarchies.insert(hierarchies.end(), singles.begin(), singles.end());
        return hierarchies;
    }

  private:
    struct Place {
        const DesignColumn* column;
        std::size_t distinct = 0;
        int group = 0;
        std::unordered_set<std::size_t> exactParents{};  // places whose values follow from this one's
        std::optional<std::size_t> description{};
        bool describes = false;
    };

    void join(std::size_t one, std::size_t other) {
        int &a = places_[one].group, &b = places_[other].group;
        if (a == 0 && b == 0) {
            a = b = ++groups_;
        } else if (a == 0 || b == 0) {
            a = b = std::max(a, b);
        } else {
            // Copies are needed, as `a` and `b` refer into places_ and `b` changes during the
            // loop.
            const int old = b, now = a;
            for (Place& place : places_)
                if (place.group == old) place.group = now;
        }
    }

    static bool isFree(const Place& place) { return !place.description && !place.describes; }
    static void pair(Place& one, Place& other) {
        const auto order = [](const Place& place) { return std::pair(place.column->width, place.column->offset); };
        // The narrower column is the code: width 3 wins over width 20. At equal widths the smaller
        // offset decides.
        Place &code = order(other) < order(one) ? other : one, &name = &code == &one ? other : one;
        code.description = name.column->index;
        name.describes = true;
    }

    std::vector<DesignLevel> levelsOf(int group) const {
        std::vector<DesignLevel> levels;
        for (std::size_t i = places_.size(); i-- > 0;)
            if (places_[i].group == group && !places_[i].describes)
                levels.push_back({places_[i].column->index, places_[i].description});
        return levels;
    }

    std::vector<Place> places_;  // most values first
    int groups_ = 0;
};

}  // namespace

std::vector<DesignDimension> designDimensions(const DesignSample& sample, std::span<const DesignColumn> columns,
                                              unsigned threshold) {
    Grouping grouping(sample, columns);
    grouping.findHierarchies(sample, threshold);
    grouping.findDescriptions();
    return grouping.dimensions();
}

}  // namespace engine
