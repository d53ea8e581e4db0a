// The periods of one level on a drill path in the order of time, along which relative times are counted.
#pragma once

#include <map>

#include "builder/engine/dimension/relativetime.h"

namespace engine {

class PeriodLine {
  public:
    PeriodLine(Ref<Level> level, Ref<Category> drillPath);

    using Place = std::ptrdiff_t;
    static constexpr Place Nowhere = -1;
    struct Range {
        Place begin = 0, end = 0;
    };

    Ref<Category> operator[](Place place) const { return periods_[static_cast<std::size_t>(place)]; }
    Place count() const { return static_cast<Place>(periods_.size()); }
    Place find(Ref<Category> period) const;
    Place firstFrom(std::uint32_t date) const;  // on this date or later; count() when there is none
    Place latestIn(Range range) const;          // if possible one that the last build used
    // So many periods on. Suppressed ones, such as days off, don't count. Nowhere past either end.
    Place moved(Place from, int by) const;
    // Those that lie in one period of a higher level.
    Range within(Ref<Category> period) const;

  private:
    const std::vector<Ref<Category>>& holders(Ref<Level> higher) const;

    Ref<Category> drillPath_;
    std::vector<Ref<Category>> periods_;
    mutable std::map<Number, std::vector<Ref<Category>>> holders_;  // of each period, by higher level
};

// Finds what relative times stand for now. One serves all of a dimension: it keeps the lines that it has made.
class RelativePeriods {
  public:
    explicit RelativePeriods(Ref<Dimension> dimension) : dimension_(dimension) {}

    std::vector<Ref<Category>> members(const TimeSpan& span);
    // The period that names one of a group's spans: that of the context, to-date or target level.
    Ref<Category> namesake(const TimeSpan& span, const TimeSpan& group);

  private:
    // A missing period has the place of the last one before it.
    struct Target {
        PeriodLine::Place place = PeriodLine::Nowhere;
        bool missing = false;
    };
    const PeriodLine& line(Ref<Level> level, Ref<Category> drillPath);
    PeriodLine::Place start(const TimeSpan& span, const PeriodLine& line);
    Target inContext(const TimeSpan& span, const PeriodLine& line, PeriodLine::Place start);
    Target target(const TimeSpan& span, const PeriodLine& line);

    Ref<Dimension> dimension_;
    std::map<std::pair<Number, Number>, PeriodLine> lines_;  // by level and drill path
};

}  // namespace engine
