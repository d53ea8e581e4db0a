// The dimension line of a report: the category that each dimension of the cube shows. What a report doesn't lay out on
// its axes, it shows for these categories; so they are the context of every cell.
//
// A place is a dimension, in the cube's order, with the measures' one behind all others. That one may stand there more
// than once, each place with a measure of its own; one of them is the active one, whose measure the cells have.
//
// The line tells nobody of a change: who changes it does.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

#include "client/cube/entities.h"

namespace cube {

class DimensionLine {
  public:
    // Shows each dimension's root and the first measure.
    explicit DimensionLine(const Cube& cube);

    static constexpr std::size_t None = static_cast<std::size_t>(-1);

    std::size_t size() const { return places_.size(); }
    Dimension dimension(std::size_t place) const { return places_.at(place).dimension; }
    Category shown(std::size_t place) const { return places_.at(place).shown; }
    // To which "Reset dimensions" returns the place: the default category, or the measure with which it began.
    Category initial(std::size_t place) const;

    // False, and nothing changes, for a category of another dimension.
    bool choose(std::size_t place, const Category& category);

    // By names, as other programs and old reports tell them: a measure's may have its decimals behind a "~".
    bool choose(std::string_view dimension, std::string_view category);

    // The first place of a dimension, or of what is shown; None.
    std::size_t find(const Dimension& dimension) const;
    std::size_t find(const Category& shown) const;

    // Places for measures; at least one. A new one starts with the second measure.
    std::size_t firstMeasurePlace() const { return measures_; }
    std::size_t measurePlaces() const { return places_.size() - measures_; }
    void setMeasurePlaces(std::size_t count);
    std::size_t activeMeasurePlace() const { return active_; }
    void activateMeasure(std::size_t place);
    Category measure() const { return places_[active_].shown; }

    // The way on which the user came to the category that is shown, from the top.
    const std::vector<QmdsId>& drillPath(std::size_t place) const { return places_.at(place).drillPath; }
    void setDrillPath(std::size_t place, std::vector<QmdsId> path) { places_.at(place).drillPath = std::move(path); }

    // What is shown, one category for each dimension, the active measure last.
    std::vector<QmdsId> context() const;

    // Grows with each change of what is shown.
    std::uint32_t version() const { return version_; }

  private:
    struct Place {
        Dimension dimension;
        Category shown;
        std::vector<QmdsId> drillPath;
    };
    Category firstMeasure(std::size_t place) const;

    std::vector<Place> places_;
    std::size_t measures_ = 0;  // first place of the measures' dimension
    std::size_t active_ = 0;
    std::uint32_t version_ = 1;
};

}  // namespace cube
