// The description of a chart: names, looks and scales of what the report's values are shown with.
#include <algorithm>
#include <cmath>
#include <numeric>

#include "client/charts/chartdata.h"
#include "client/charts/layer/samples.h"
#include "client/grid/grid.h"
#include "client/grid/valuetext.h"
#include "client/page/page.h"

namespace charts {

using grid::AxisId;
using grid::NoPosition;
using grid::Position;
using support::TextId;

namespace {

constexpr int Thin = 2, Bold = 4;    // lines, in pixels
constexpr int NoGridLines = 4;       // a style of the grid
constexpr int OutsideFigure = 4;     // a place of values
// Sizes from 1 to 100 become 525 to 3000 and larger ones are taken as they stand, so both kinds of
// number share one field.
constexpr int OldMarkerSizes = 100;  // numbers up to here are those of the page where they are chosen
constexpr int UnsetMarkerSize = 750;

// A stored 10 becomes 750, which is 10 pixels for a point and 7 for other markers. Zero and below
// give the same, as they count as unset. The clamp keeps tiny numbers visible and large ones
// within 40 pixels.
int markerPixels(int stored, bool isPoint) {
    if (stored > 0 && stored <= OldMarkerSizes) stored = 25 * stored + 500;
    if (stored <= 0) stored = UnsetMarkerSize;
    return std::clamp(stored / (isPoint ? 75 : 100), 1, 40);
}

// What an exception's style says about a figure: its ground, else the colour of its text.
page::Fill fillOf(const formats::Look& look) {
    // Style 1 is drawn as a plain colour, that of its foreground. Other visible patterns are
    // passed on whole.
    if (look.pattern.style == 1) return page::FigureColor{look.pattern.foreground};
    if (look.pattern.isVisible()) return look.pattern;
    return page::FigureColor{look.font.color};
}

// As a chart's numbers are written in thousands or percent, the decimals that its scale needs follow from these.
int decimalsOf(const AxisScale& scale, formats::NumberMask mask) {
    const std::uint32_t flags = formats::flagsOf(mask);
    double unit = 1;
    // Later tests win over earlier ones, and Unscaled puts the unit back to 1 whatever was set
    // before.
    if (flags & (support::ThousandsBefore | support::ThousandsAfter)) unit = 1e3;
    if (flags & (support::MillionsBefore | support::MillionsAfter)) unit = 1e6;
    if (flags & (support::PercentBefore | support::PercentAfter)) unit = 1e-2;
    if (flags & support::Unscaled) unit = 1;
    // A scale from 0 to 5000 that is written in thousands is measured as 0 to 5, with the same
    // lines, so its decimals suit the numbers that are read on the axis.
    const AxisScale written{scale.least / unit, scale.most / unit, scale.lines};
    return std::min(written.decimals(), formats::NumberFormat::MostDecimals);
}

// So many letters of it.
std::string shortenedTo(std::string text, int letters) {
    // Bytes that continue a UTF-8 character are not counted, so the cut falls before a leading
    // byte and splits no character. With two letters "añb" becomes "añ", which is three bytes.
    // Zero or fewer letters leave nothing.
    for (std::size_t i = 0; i < text.size(); ++i)
        if ((text[i] & 0xC0) != 0x80 && letters-- <= 0) text.resize(i);
    return text;
}

// That of the innermost heading with a name of its own.
std::string nameOf(const grid::Axis& axis, Position position) {
    int level = 0;
    while (axis.joined(position, level)) ++level;
    return axis.label(axis.at(position, level));
}

// The same member has the same number below each heading, and so the same colour in all tiles.
std::size_t placeInGroup(const grid::Axis& axis, Position position) {
    const grid::Axis::Home home = axis.home(position, 0);
    // A position without a home gets 0, and so the first colour.
    return home ? static_cast<std::size_t>(axis.group(home).tree->leavesOf(home.node).first) : 0;
}

}  // namespace

// ---- Rows and columns

// Slices may stand in the order of their sizes.
std::vector<Position> ChartData::shownColumns(const ChartRange& range) const {
    std::vector<Position> columns(static_cast<std::size_t>(std::max(range.columns.count(), 0)));
    std::iota(columns.begin(), columns.end(), range.columns.first);
    // The total is the last column of the view and stands outside the range, so it is added by
    // itself. When slices are sorted it is sorted along with them.
    if (range.hasTotal) columns.push_back(columns_.count() - 1);
    if (kind_.shape != Shape::Slices || !settings_.sortsSlices) return columns;
    // Only the first row and first measure decide the order. A missing value counts as -1, below
    // every real size, because NaN can't be ordered and would break the sort.
    const auto size = [&](Position column) {
        const double value = std::abs(number(range.rows.first, column, 0));
        return std::isnan(value) ? -1 : value;
    };
    // Largest first: 3, -8, NaN, 5 come out as -8, 5, 3, NaN. The sort is stable, so equal slices
    // keep the order of the report.
    std::ranges::stable_sort(columns, std::greater(), size);
    return columns;
}

// The rows and columns of the range are indexes into the views, while those put into the part are
// positions on the axes. The range is a copy because charts of a single row narrow it here.
ChartPart ChartData::describe(ChartRange range, const page::PagePart& on) const {
    ChartPart part;
    ChartSpec& chart = part.chart;
    chart.shape = kind_.shape;
    // Only simple bars can lie on their side, so the setting is passed over for other kinds.
    chart.isUpright = settings_.isUpright || kind_.kind != Kind::SimpleBar;
    if (kind_.isSingle && on.row != NoPosition) range.rows = {rows_.index(on.row), rows_.index(on.row)};
    if (kind_.isSingle && range.isTile) range.rows.first = range.rows.last;  // the total of its group
    // The index of the page's row may be negative, so the first row is tested as well as the
    // count. The helpers below take the front of the rows and the least of the columns, and so
    // rely on this early return.
    const bool hasRows = range.rows.count() > 0 && range.rows.first >= 0, hasColumns = range.columns.count() > 0;
    if (!hasRows || !hasColumns) {
        chart.emptyText = support::text(hasRows ? kind_.noColumns : kind_.noRows);
        return part;
    }
    const std::vector<Position> columns = shownColumns(range);
    // This must be the number of columns in each run of figures, since the figures are one flat
    // list: series s and group g stand at s * groups + g.
    chart.groups = static_cast<int>(columns.size());
    const auto addFigures = [&](Position row, int measure) {
        part.rows.push_back(rows_.position(row));
        for (const Position column : columns) chart.figures.push_back(number(row, column, measure));
    };
    // A row is entered once for each measure, so rows 3 and 4 with two measures give the series 3,
    // 3, 4, 4. Rows and figures are added together to stay in step.
    for (Position row = range.rows.first; row <= range.rows.last; ++row)
        for (int measure = 0; measure < measures(); ++measure) addFigures(row, measure);
    for (const Position column : columns) part.columns.push_back(columns_.position(column));

    // These calls read the rows, columns and groups filled in above, so they can't be moved before
    // them.
    addSeries(part, range);
    addHeadings(part);
    addExceptions(part);
    addScales(part, on);
    addTitles(part, on);
    if (!range.isTile) addStatistics(part);
    addGround(chart);
    chart.hasTies = settings_.showsTies;
    // A fit of 2 has no flag here, as addHeadings then shortens the texts themselves.
    chart.wrapsLabels = settings_.labelFit == 1;
    chart.cutsLabels = settings_.labelFit == 3;
    chart.groupSpacing = settings_.groupSpacing;
    chart.barSpacing = settings_.barSpacing;
    chart.markerSize = markerPixels(settings_.markerSize, kind_.shape == Shape::Points);
    chart.depth =
        settings_.hasDepth ? (kind_.shape == Shape::Slices ? settings_.pieDepthSize : settings_.depthSize) : 0;
    chart.depthAngle = settings_.depthAngle;
    chart.pie = {settings_.pieTurn,      settings_.isClockwise,      settings_.pieTilt,
                 settings_.showsFeelers, settings_.showsSliceLabels, settings_.showsValues && !range.isTile};
    // An angle of 0 means the view that is kept in the settings; others choose a preset.
    chart.view = settings_.viewAngle == 0 ? settings_.view : View::preset(settings_.viewAngle);
    // Sizes start at 50 and grow by a quarter of the stored number, so 100 gives 75.
    chart.barSize = {50 + settings_.riserSize[0] / 4, 50 + settings_.riserSize[2] / 4};
    // Slices get their values through the pie settings above, so their place is left as it was.
    if (settings_.showsValues && kind_.shape != Shape::Slices)
        chart.valuePlace =
            settings_.valuesPlace == OutsideFigure ? ChartSpec::ValuePlace::Outside : ChartSpec::ValuePlace::Middle;
    // The rows and columns are copied into the function, but the chart data is held by pointer and
    // must outlive the description. With several measures the number of the series doubles as that
    // of the measure, which holds while one row is shown.
    chart.valueText = [this, rows = part.rows, places = part.columns](int series, int group) {
        return valueText(rows[static_cast<std::size_t>(series)], places[static_cast<std::size_t>(group)],
                         measures() > 1 ? series : 0);
    };
    return part;
}

// ---- Looks

SeriesLook ChartData::lookOf(std::size_t number, bool isOther) const {
    const page::ChartPalette& palette = page_.palette();
    // Colours repeat when they run out: with 8 of them, number 9 takes the one at 1. The palette
    // needs at least one colour, and a pattern for each, as the same index is used for both.
    const std::size_t index = number % palette.colors.size();
    const page::FigureColor color{palette.colors[index]};
    SeriesLook look{.fill = color, .line = color, .width = Thin};
    if (palette.showsPatterns || (kind_.kind == Kind::Bar3D && settings_.risersShowPatterns)) {
        look.fill = formats::Pattern{.style = palette.patterns[index]};
        look.outline = {.ink = page::Tone::Text};
        look.line = page::Tone::Text;
        look.dashes = static_cast<page::Dashes>(number % 5);
    }
    // This comes after the patterns because it replaces their fill, outline and line. Width and
    // dashes stay.
    if (isOther) {
        look.fill = page::Tone::Ground;
        look.outline = {.ink = page::Tone::StrongLine};
        look.line = page::Tone::StrongLine;
    }
    const int shape = settings_.markerShape;
    // The first match counts: hidden markers, then a shape that changes with the series, then a
    // fixed shape before Plus. Numbers outside these give a square.
    look.marker = !settings_.showsMarkers                  ? Marker::None
                  : shape == int(Marker::InTurn)           ? markerInTurn(static_cast<int>(number))
                  : shape > 0 && shape < int(Marker::Plus) ? static_cast<Marker>(shape)
                                                           : Marker::Square;
    return look;
}

// One for each row; pies and points have one for each column, correlations one for each measure.
void ChartData::addSeries(ChartPart& part, const ChartRange& range) const {
    const bool isByColumn = kind_.shape == Shape::Slices || kind_.shape == Shape::Points;
    const grid::AxisView& view = isByColumn ? columns_ : rows_;
    const std::vector<Position>& positions = isByColumn ? part.columns : part.rows;
    for (std::size_t i = 0; i < positions.size(); ++i) {
        const Position position = positions[i];
        // The number picks the colour, and the later cases replace the earlier ones.
        std::size_t number = i;
        if (range.isTile && !kind_.isSingle) number = placeInGroup(view.axis(), position);
        // The row's index is used because a chart of a single row would otherwise give every row
        // the colour of number 0.
        if (kind_.isSingle && !isByColumn && measures() == 1 && !range.isTile)
            number = static_cast<std::size_t>(rows_.index(position));
        // A column keeps its own number wherever sorting puts it, so the slice of column 4 has the
        // same colour when it comes first.
        if (isByColumn) number = static_cast<std::size_t>(std::max(columns_.index(position), 0));
        SeriesLook look = lookOf(number, view.axis().isOther(position));
        look.label = nameOf(view.axis(), position);
        // Points have no line or bar to be seen by, so they get a circle even when markers are
        // switched off.
        if (kind_.shape == Shape::Points && look.marker == Marker::None) look.marker = Marker::Circle;
        if (kind_.shape == Shape::Lines && page_.looks() != nullptr &&
            page_.looks()->heading({AxisId::Rows, position, 0}).font.isBold())
            look.width = Bold;
        part.chart.series.push_back(std::move(look));
    }
}

void ChartData::addExceptions(ChartPart& part) const {
    formats::CellLooks* looks = page_.looks();
    // With one measure each series is one row, which the lookup in the first block below depends
    // on.
    if (looks == nullptr || measures() > 1) return;
    for (std::size_t series = 0; series < part.rows.size(); ++series)
        for (std::size_t group = 0; group < part.columns.size(); ++group) {
            const Position row = part.rows[series], column = part.columns[group];
            // The part holds positions, but the block is searched by index, hence the way back
            // through the views. Cells without a value get no exception.
            const QmdsValue* value = blocks_[0].find(rows_.index(row), columns_.index(column));
            if (value == nullptr) continue;
            if (const formats::CellLook* look = looks->exception(row, column, *value))
                part.chart.points.push_back({static_cast<int>(series), static_cast<int>(group), fillOf(*look)});
        }
}

void ChartData::addGround(ChartSpec& chart) const {
    using Placement = page::Picture::Placement;
    const auto pattern = [](int style, formats::Color ink, formats::Color ground) {
        return formats::Pattern{.style = style, .foreground = ink, .background = ground};
    };
    switch (settings_.ground) {
        case Ground::None:
            break;
        case Ground::Solid:
            chart.ground = settings_.groundColor;
            break;
        case Ground::Pattern:
            chart.ground = pattern(settings_.groundPattern, settings_.groundInk, settings_.groundColor);
            break;
        case Ground::Wash:
            // The direction is brought into 0 to 10 before the cast, so a stored number outside it
            // still gives one of these.
            chart.ground = page::Gradient{settings_.washFrom, settings_.washTo,
                                          static_cast<page::Wash>(std::clamp(settings_.washDirection, 0, 10))};
            break;
        case Ground::Picture: {
            const Placement placement = settings_.pictureScale == 0   ? Placement::OwnSize
                                        : settings_.pictureScale == 4 ? Placement::Tiled
                                                                      : Placement::Stretched;
            const auto* data = reinterpret_cast<const uchar*>(settings_.pictureData.data());
            // Qt gives a null image when it can't read the bytes, so the ground is then a picture
            // with nothing in it.
            chart.ground =
                page::Picture{QImage::fromData(data, static_cast<int>(settings_.pictureData.size())), placement};
        }
    }
    if (!settings_.fillsPlot) return;
    if (settings_.plotPattern > 0)
        chart.plotGround = pattern(settings_.plotPattern, settings_.plotInk, settings_.plotColor);
    else
        chart.plotGround = settings_.plotColor;
}

// ---- Names

// Each level in one call. A heading that is joined to the one round it has no label of its own there.
void ChartData::addHeadings(ChartPart& part) const {
    ChartSpec& chart = part.chart;
    const grid::Axis& axis = columns_.axis();
    const bool hasOuter = !isNested_ && kind_.scrolls();
    const int levels = hasOuter ? std::max(1, axis.mostLevels()) : 1;
    // Sorted slices are out of order, so the ends have to be searched for. The labels are fetched
    // for the whole stretch between them and found by position - first.
    const auto [first, last] = std::ranges::minmax(part.columns);
    const bool isDate = axis.holdsTime();
    // Outer levels go first, so the innermost headings end up last in the chart.
    for (int level = levels - 1; level >= 0; --level) {
        const std::vector<std::string> labels = axis.labels({first, last}, level);
        std::vector<Heading> headings;
        for (int group = 0; group < chart.groups; ++group) {
            const Position position = part.columns[static_cast<std::size_t>(group)];
            int own = level;
            while (level == 0 && axis.joined(position, own)) ++own;  // the innermost one that has a name
            const grid::MemberId member = axis.at(position, own);
            // When level 0 is joined to level 1, the innermost row already shows the name of level
            // 1, and a heading here would show it twice.
            if (level > 0 && (member == 0 || axis.joined(position, level) || axis.joined(position, level - 1)))
                continue;
            // Neighbours under one member share a heading: A, A, B gives A from group 0 over 2
            // groups and B from group 2 over 1. The test of first + count stops a heading from
            // reaching across a group that was skipped.
            const bool isSame = level > 0 && !headings.empty() &&
                                headings.back().first + headings.back().count == group &&
                                axis.at(part.columns[static_cast<std::size_t>(group) - 1], level) == member;
            if (isSame) {
                ++headings.back().count;
                continue;
            }
            // Slices have no outer names, so theirs tell the whole way.
            const bool isWhole = !hasOuter && !isNested_ && axis.levels(position) > 1;
            std::string text = isWhole        ? axis.fullLabel(position)
                               : own == level ? labels[static_cast<std::size_t>(position - first)]
                                              : axis.label(member);
            if (settings_.labelFit == 2 && level == 0) text = shortenedTo(std::move(text), settings_.labelLength);
            headings.push_back({std::move(text), group, 1, isTotal(columns_.index(position)), isDate && level == 0});
        }
        // A level where every group was skipped adds no row, so there may be fewer rows than
        // levels.
        if (!headings.empty()) chart.headings.push_back(std::move(headings));
    }
}

void ChartData::addTitles(ChartPart& part, const page::PagePart& on) const {
    ChartSpec& chart = part.chart;
    const formats::Font usual = page_.formats() != nullptr ? page_.formats()->defaults().font : formats::Font();
    for (std::size_t i = 0; i < chart.texts.size(); ++i) {
        const TextElement& element = settings_.texts[i];
        chart.texts[i] = {element.usesDefaultFont ? usual : element.font, element.fits};
    }
    // Fonts are set before this return, so a part without titles still has them.
    if (!on.hasTitle) return;
    if (kind_.isSingle) {
        const std::string& own = settings_.texts[static_cast<std::size_t>(TextPart::RowTitle)].text;
        // A title from the settings wins over the row's name.
        chart.title = own.empty() ? rows_.axis().fullLabel(part.rows.front()) : own;
    }
    chart.groupTitle = settings_.texts[static_cast<std::size_t>(TextPart::Groups)].text;
}

// ---- Scales

void ChartData::addScales(ChartPart& part, const page::PagePart& on) const {
    const grid::Grid& report = page_.report();
    const bool isOnAxis = rows_.axis().holdsMeasures() || columns_.axis().holdsMeasures();
    for (int i = 0; i < 2; ++i) {
        const auto index = static_cast<std::size_t>(i);
        ChartAxis& axis = part.chart.axes[index];
        // When the second scale follows the first, both take the grid lines of the first.
        const GridSettings& lines = settings_.grids[settings_.secondScaleFollows ? 0 : index];
        axis.scale = scales_[index];
        axis.hasGrid = lines.isShown && lines.style != NoGridLines;
        axis.hasLabels = on.hasScales;
        axis.side = static_cast<ChartAxis::Side>(std::clamp(settings_.scales[index].side, 0, 2));
        const cube::Category measure = report.cube().line().shown(measurePlace(i));
        const std::string& own = settings_.texts[index + 2].text;
        // With the measures on rows or columns no one measure stands for the scale, so it stays
        // untitled unless the settings name it.
        if (on.hasTitle) axis.title = !own.empty() ? own : isOnAxis ? std::string() : measure.label();

        formats::CellLooks* looks = page_.looks();
        const AxisScale scale = scales_[index];
        if (looks == nullptr) {
            axis.text = [](double value, int) { return grid::valueText(qmds::pack(qmds::Number::ofReal(value))); };
            continue;
        }
        // The format is that of the first row and column shown, and it serves the whole scale.
        formats::CellLooks::Numbers numbers =
            looks->numbersOf(part.rows.front(), part.columns.front(), isOnAxis ? 0 : measure.id());
        // The decimals of the cells would be too few or too many for the steps of the scale, so
        // they are replaced.
        numbers.format.decimals = decimalsOf(scale, numbers.format.mask);
        numbers.format.blank = 0;
        // Copies of this function share one writer. It is held by pointer, so it can be used from
        // a function that is itself constant.
        axis.text = [writer = std::make_shared<formats::NumberWriter>(looks->writerOf(numbers))](double value, int) {
            return writer->text(qmds::pack(qmds::Number::ofReal(value)));
        };
    }
}

}  // namespace charts
