/*
 * Searches the headings and layer labels of a report and makes each hit current. A step starts
 * from whatever is current in the grid, so the place reached is kept there and moves along when
 * the user chooses another heading. Between steps the Finder remembers only the settings and the
 * first hit, by which it notices that a search has come full circle. Headings are searched by the
 * grid itself; the layers are gone through here and fitted in where the headings end.
 */
#include "client/page/actions/finder.h"

#include "client/grid/grid.h"
#include "client/page/layerstrip.h"
#include "client/page/page.h"
#include "client/report/report.h"

namespace actions {
namespace {

using grid::AxisId;
using grid::NoPosition;
using grid::Place;
using grid::Position;

// A whole label is tied at both ends. Begins and Ends tie one end, and only for plain text; with
// wildcards they have no effect.
platform::Result<platform::Pattern> patternOf(const FindSettings& settings) {
    using Where = FindSettings::Where;
    const bool isSimple = !settings.wildcards && !settings.wholeLabel;
    std::uint32_t options = settings.wildcards ? platform::PatternWildcards : platform::PatternPlainText;
    if (settings.matchCase) options |= platform::PatternMatchCase;
    if (settings.wholeLabel || (isSimple && settings.where == Where::Begins)) options |= platform::PatternAtStart;
    if (settings.wholeLabel || (isSimple && settings.where == Where::Ends)) options |= platform::PatternAtEnd;
    return platform::Pattern::compile(settings.text, options);
}

// What is current: a heading, a cell's column, or else the layer.
Place current(const grid::Grid& grid) {
    for (const AxisId axis : {AxisId::Columns, AxisId::Rows})
        if (grid.current(axis).position != NoPosition) return grid.current(axis);
    return grid.current(AxisId::Layers);
}

// Whether b comes behind a in the order of a search.
bool isBehind(const Place& a, const Place& b, bool isBackwards) {
    // The level is negated, so at one position a forward search meets level 2 before level 1.
    const auto key = [](const Place& place) { return std::tuple(place.axis, place.position, -place.level); };
    return isBackwards ? key(b) < key(a) : key(a) < key(b);
}

}  // namespace

Finder::Result Finder::step(const FindSettings& settings) {
    if (!(settings == settings_)) first_.reset();
    settings_ = settings;
    const auto found = next(settings);
    if (!found) return Result::NotFound;
    // Compared before first_ is set below, or the first hit would at once count as the last. The
    // closing hit is still shown, and forgetting it lets the next step begin a new round.
    const bool isFinished = first_ == found;
    if (!first_) first_ = found;
    show(*found);
    if (isFinished) first_.reset();
    return isFinished ? Result::Finished : Result::Found;
}

std::optional<Place> Finder::next(const FindSettings& settings) const {
    const grid::Grid& grid = scene_.report.grid();
    const auto pattern = patternOf(settings);
    if (!pattern || settings.text.empty()) return {};
    const Place from = current(grid);
    const bool isOnLayer = from.axis == AxisId::Layers;
    const Position layers = grid.axis(AxisId::Layers).count();
    const int direction = settings.isBackwards() ? -1 : 1;
    // Behind the last column come the layers; behind the last layer the rows.
    const Position here = grid.current(AxisId::Layers).position;
    // With 5 layers and the fourth current (3), one is left going forward and three going
    // backwards.
    const Position left = settings.isBackwards() ? here : layers - 1 - here;
    if (isOnLayer)
        if (const auto found = nextLayer(settings, here + direction, left)) return found;
    const Place start = isOnLayer ? Place{AxisId::Rows, NoPosition, 0} : from;
    const auto found = grid.search(*pattern, {settings.rows, settings.columns, settings.isBackwards()}, start);
    // The grid's search goes round by itself. A hit not behind the start has passed the end, so
    // the layers have their turn before it.
    const bool isRound = !found || (!isOnLayer && !isBehind(from, *found, settings.isBackwards()));
    if (!isOnLayer && isRound)
        if (const auto layer = nextLayer(settings, settings.isBackwards() ? layers - 1 : 0, layers)) return layer;
    if (found) return found;
    // Starting on a layer, with no heading found, the layers are gone through once more in full,
    // the current one included.
    return isOnLayer ? nextLayer(settings, settings.isBackwards() ? layers - 1 : 0, layers) : std::nullopt;
}

std::optional<Place> Finder::nextLayer(const FindSettings& settings, Position from, int steps) const {
    if (!settings.layers) return {};
    const grid::Axis& layers = scene_.report.grid().axis(AxisId::Layers);
    const auto pattern = patternOf(settings);
    const Position inSight = scene_.report.grid().current(AxisId::Layers).position;
    // The steps bound the loop, keeping the layer within the axis. Unless all layers are wanted,
    // only the one in sight can match.
    for (Position layer = from; steps-- > 0; layer += settings.isBackwards() ? -1 : 1)
        if ((settings.allLayers || layer == inSight) && pattern->matches(layers.fullLabel(layer)))
            return Place{AxisId::Layers, layer, 0};
    return {};
}

void Finder::show(Place place) const {
    grid::Grid& grid = scene_.report.grid();
    for (const AxisId axis : {AxisId::Rows, AxisId::Columns})
        grid.setCurrent(place.axis == axis ? place : Place{axis, NoPosition, 0});
    if (place.axis == AxisId::Layers && grid.current(AxisId::Layers).position != place.position)
        page::LayerStrip(scene_.page).show(place.position);
}

}  // namespace actions
