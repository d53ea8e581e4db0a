// Steps from match to match through the labels of a report: rows, then columns, then layers, and round to the first
// match again.
//
//     Finder finder(scene);
//     switch (finder.step(settings)) { ... }
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "client/grid/terms.h"
#include "client/page/actions/action.h"

namespace actions {

struct FindSettings {
    enum class Where : std::uint8_t { Contains, Begins, Ends };
    enum class Way : std::uint8_t { Down, Up };

    std::string text;
    Where where = Where::Contains;
    Way way = Way::Down;
    bool wholeLabel = false;
    bool matchCase = false;
    bool wildcards = false;
    bool rows = true, columns = true, layers = false;  // whose labels
    bool allLayers = false;                            // else those of the layer in sight only

    bool isBackwards() const { return way == Way::Up; }
    bool operator==(const FindSettings&) const = default;
};

class Finder {
  public:
    enum class Result : std::uint8_t { Found, NotFound, Finished };

    explicit Finder(const Scene& scene) : scene_(scene) {}

    // Goes to the next match. Finished: it is the first one again. Other settings begin a new search.
    Result step(const FindSettings& settings);

  private:
    std::optional<grid::Place> next(const FindSettings& settings) const;
    std::optional<grid::Place> nextLayer(const FindSettings& settings, grid::Position from, int steps) const;
    void show(grid::Place place) const;

    Scene scene_;
    FindSettings settings_;
    std::optional<grid::Place> first_;  // match of this search
};

}  // namespace actions
