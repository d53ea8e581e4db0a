/*
 * Keeps one fixed table of the ways a report can be shown and matches it with the frames of a
 * page. An entry is a kind of frame together with depth and direction, so several entries can
 * share a kind and differ only in chart settings. Going from frame to entry compares these
 * settings; going from entry to frame writes them. Whether an entry suits the page is answered
 * separately, and adding or changing a frame doesn't ask, so callers have to do so first.
 */
#include "client/charts/displays.h"

#include <algorithm>

#include "client/charts/chartframe.h"
#include "client/grid/grid.h"
#include "client/page/page.h"

namespace charts {

using grid::AxisId;

namespace {

// Entries of one kind must differ in depth or direction, as displayOf tells them apart by these.
// The first entry is also the fallback for unknown kinds, so its place matters.
constexpr Display displays[] = {
    {"Crosstab", false, true, "&Crosstab", "crosstab"},
    {"Pie", false, true, "&Pie", "chart-pie"},
    {"Pie", true, true, "Pi&e (depth)", "chart-pie-depth"},
    {"Bar3D", true, true, "&3-D Bar", "chart-3d-bar"},
    {"SimpleBar", false, true, "Si&mple Bar", "chart-bar"},
    {"SimpleBar", true, true, "Simple B&ar (depth)", "chart-bar-depth"},
    {"SimpleBar", false, false, "Simple Bar (Hori&zontal)", "chart-bar-horizontal"},
    {"SimpleBar", true, false, "Simple Bar (H&orizontal with depth)", "chart-bar-horizontal-depth"},
    {"Clustered", false, true, "Cl&ustered Bar", "chart-clustered-bar"},
    {"Clustered", true, true, "Clustered &Bar (depth)", "chart-clustered-bar-depth"},
    {"Stacked", false, true, "Stac&ked Bar", "chart-stacked-bar"},
    {"Stacked", true, true, "Stacke&d Bar (depth)", "chart-stacked-bar-depth"},
    {"SimpleLine", false, true, "&Line", "chart-line"},
    {"MultiLine", false, true, "Multil&ine", "chart-multiline"},
    {"Scatter", false, true, "&Scatter", "chart-scatter"},
    {"Correlation", false, true, "Correla&tion", "chart-correlation"},
    {"Correlation", true, true, "Co&rrelation (depth)", "chart-correlation-depth"},
};

constexpr int MostPoints = 5000;

// Null means that the display is no chart, and the tests below then let it through.
const ChartKind* kindOf(const Display& display) {
    const auto found = std::ranges::find(allKinds(), std::string_view(display.kind), &ChartKind::name);
    return found == allKinds().end() ? nullptr : &*found;
}

void look(ChartFrame& chart, const Display& display) {
    // The settings are copied and set as a whole, so everything but depth and direction stays as
    // it was.
    ChartSettings settings = chart.settings();
    settings.hasDepth = display.hasDepth;
    settings.isUpright = display.isUpright;
    chart.set(settings);
}

}  // namespace

std::span<const Display> allDisplays() {
    return displays;
}

// Frames that are no charts match by kind alone. The result is null when no entry fits.
const Display* displayOf(const page::Frame& frame) {
    const auto* chart = dynamic_cast<const ChartFrame*>(&frame);
    const auto found = std::ranges::find_if(displays, [&](const Display& each) {
        if (each.kind != frame.kind()) return false;
        if (chart == nullptr) return true;
        // Lines, points and 3-D bars look the same with and without depth.
        const auto same = [&](const Display& other) { return other.kind == frame.kind(); };
        const bool isOnly = std::ranges::count_if(displays, same) == 1;
        const ChartSettings& settings = chart->settings();
        // Direction counts for simple bars only. A clustered bar whose settings say it is not
        // upright is still found, by its depth.
        const bool isSameWay = settings.isUpright == each.isUpright || chart->chartKind().kind != Kind::SimpleBar;
        return isOnly || (settings.hasDepth == each.hasDepth && isSameWay);
    });
    return found == std::end(displays) ? nullptr : found;
}

// The first entry of the kind is taken, so simple bars give the upright one without depth.
const Display& displayOf(int kind) {
    const auto found = std::ranges::find_if(displays, [&](const Display& each) {
        const ChartKind* own = kindOf(each);
        return own != nullptr && static_cast<int>(own->kind) == kind;
    });
    return found == std::end(displays) ? displays[0] : *found;
}

bool canShow(const page::Page& page, const Display& display) {
    const ChartKind* kind = kindOf(display);
    if (kind == nullptr) return true;
    if (kind->hasTwoMeasures()) {
        const cube::Cube& cube = page.report().cube();
        if (cube.measures().size() < 2) return false;
    }
    const auto isNested = [](const auto& frame) {
        const auto* chart = dynamic_cast<const ChartFrame*>(frame.get());
        return chart != nullptr && chart->isNested();
    };
    // One nested chart on the page is enough to rule out displays that can't be nested, and those
    // lying on their side.
    const bool canBeNested = kind->canBeNested && display.isUpright;
    return canBeNested || std::ranges::none_of(page.frames(), isNested);
}

bool fits(const page::Page& page, const Display& display) {
    const ChartKind* kind = kindOf(display);
    if (kind == nullptr) return true;
    const grid::Position rows = page.report().axis(AxisId::Rows).count(),
                         columns = page.report().axis(AxisId::Columns).count();
    const int limit = page.chartLimit();
    // Points may have ten times the columns, up to 5000: a limit of 100 allows 1000, and one of
    // 600 allows 5000 instead of 6000.
    const int mostColumns = kind->shape == Shape::Points ? std::min(10 * limit, MostPoints) : limit;
    // Too many columns are no hindrance to kinds that scroll when new. Rows are not counted for
    // charts that show one at a time.
    if (columns > mostColumns && !newSettings(kind->kind).scrolling.scrolls) return false;
    return kind->isSingle || rows <= limit;
}

page::Frame& add(page::Page& page, const Display& display) {
    page::Frame& frame = *page.add(display.kind);
    if (auto* chart = dynamic_cast<ChartFrame*>(&frame)) look(*chart, display);
    return frame;
}

// A frame of the same kind is kept and only its look changes; otherwise another takes its place.
// Callers should go on with the frame returned.
page::Frame& change(page::Page& page, page::Frame& frame, const Display& display) {
    const auto* before = dynamic_cast<const ChartFrame*>(&frame);
    // This is read before the replacement, while the old frame is certain to be there, and handed
    // to the new one below.
    const bool isNested = before != nullptr && before->isNested();
    page::Frame& now = frame.kind() == display.kind ? frame : *page.replace(frame, display.kind);
    if (auto* chart = dynamic_cast<ChartFrame*>(&now)) {
        look(*chart, display);
        if (&now != &frame) chart->setNested(isNested);
    }
    return now;
}

}  // namespace charts
