/*
 * Keeps one list of places: the other dimensions in the cube's order, then from index measures_ on
 * one or more places of the measures' dimension. Choosing a category or activating a measure
 * raises version_ only when something differs, so equal versions mean an unchanged context.
 * context() turns the list into the ids that cells are read for.
 */
#include "client/cube/dimensionline.h"

#include <algorithm>

#include "client/cube/cube.h"

namespace cube {

DimensionLine::DimensionLine(const Cube& cube) {
    for (const Dimension& dimension : cube.dimensions())
        if (!dimension.isMeasures()) places_.push_back({dimension, dimension.root(), {}});
    // Taken before the measures' place is added, so the size is the index that this place gets.
    // firstMeasure() reads that place, which is why it is added first and given its category
    // afterwards.
    measures_ = active_ = places_.size();
    const Dimension measures = cube.measureDimension();
    places_.push_back({measures, {}, {}});
    places_.back().shown = firstMeasure(measures_);
}

// The measures' root is one itself in cubes that have just that one.
Category DimensionLine::firstMeasure(std::size_t place) const {
    const Category root = places_[measures_].dimension.root();
    if (!root) return root;
    const auto& all = root.cube().measures();
    // The first measure place wants measure 0, a later one measure 1. With a single measure the
    // index is cut back to 0, so both places show the same.
    const std::size_t wanted = place == measures_ ? 0 : 1;
    if (wanted == 0 && root.isMeasure()) return root;
    return all.empty() ? root : all[std::min(wanted, all.size() - 1)].category();
}

Category DimensionLine::initial(std::size_t place) const {
    return place < measures_ ? places_[place].dimension.defaultCategory() : firstMeasure(place);
}

bool DimensionLine::choose(std::size_t place, const Category& category) {
    Place& chosen = places_.at(place);
    if (!category || category.dimension() != chosen.dimension) return false;
    // Choosing what is shown already succeeds without a new version. The drill path isn't touched
    // here in either case; the caller sets it.
    if (category == chosen.shown) return true;
    chosen.shown = category;
    ++version_;
    return true;
}

bool DimensionLine::choose(std::string_view dimension, std::string_view category) {
    const auto place =
        std::ranges::find_if(places_, [&](const Place& each) { return each.dimension.code() == dimension; });
    if (place == places_.end() || category.empty()) return false;
    const Cube& cube = place->dimension.cube();
    Category found = cube.find(place->dimension, category);
    // The full name goes first, since a code may itself contain "~". Only then is "Revenue~2"
    // tried as "Revenue". If that fails too, the empty category makes the other choose() return
    // false.
    if (!found) found = cube.find(place->dimension, category.substr(0, category.find('~')));
    return choose(static_cast<std::size_t>(place - places_.begin()), found);
}

std::size_t DimensionLine::find(const Dimension& dimension) const {
    const auto found = std::ranges::find(places_, dimension, &Place::dimension);
    return found == places_.end() ? None : static_cast<std::size_t>(found - places_.begin());
}

std::size_t DimensionLine::find(const Category& shown) const {
    const auto found = std::ranges::find(places_, shown, &Place::shown);
    return found == places_.end() ? None : static_cast<std::size_t>(found - places_.begin());
}

void DimensionLine::setMeasurePlaces(std::size_t count) {
    count = std::max<std::size_t>(count, 1);
    while (measurePlaces() < count) places_.push_back({places_[measures_].dimension, firstMeasure(places_.size()), {}});
    places_.resize(measures_ + count);
    // Shrinking may have cut off the active place. With measures_ 3, going from three places to
    // one leaves indexes 0 to 3, so an active 5 becomes 3 and the version grows.
    activateMeasure(std::min(active_, places_.size() - 1));
}

void DimensionLine::activateMeasure(std::size_t place) {
    if (place < measures_ || place >= places_.size() || place == active_) return;
    active_ = place;
    ++version_;
}

// Three dimensions and two measure places give four ids, as the inactive measure is left out.
std::vector<QmdsId> DimensionLine::context() const {
    std::vector<QmdsId> ids;
    for (std::size_t place = 0; place < measures_; ++place) ids.push_back(places_[place].shown.id());
    ids.push_back(measure().id());
    return ids;
}

}  // namespace cube
