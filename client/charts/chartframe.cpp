#include "client/charts/chartframe.h"

#include <algorithm>

#include "client/grid/grid.h"
#include "client/page/page.h"

namespace charts {

using grid::AxisId;
using grid::NoPosition;
using grid::Position;

namespace {

class ChartDrawing final : public page::Drawing {
  public:
    ChartDrawing(ChartFrame& frame, std::vector<Tile> tiles, page::Rect room, bool isWindow)
        : frame_(frame), tiles_(std::move(tiles)), room_(room), isWindow_(isWindow) {}

    void draw(page::Surface& surface) const override {
        for (const Tile& tile : tiles_) tile.scene.draw(surface, isWindow_ ? frame_.marks(tile) : Marks());
    }
    page::Hit hit(page::Point point) const override {
        if (!room_.has(point)) return {};
        return {.what = page::Hit::What::Content, .frame = &frame_, .area = room_};
    }

  private:
    ChartFrame& frame_;
    std::vector<Tile> tiles_;
    page::Rect room_;
    bool isWindow_;
};

}  // namespace

ChartFrame::ChartFrame(page::Page& page, const ChartKind& kind)
    : Frame(page), kind_(kind), settings_(newSettings(kind.kind)), data_(page, kind) {}

void ChartFrame::set(const ChartSettings& settings) {
    settings_ = settings;
    page().layOutAgain();
}

bool ChartFrame::isNested() const {
    return isNested_ && kind_.canBeNested && page().report().mode() == grid::Mode::Explorer;
}
void ChartFrame::setNested(bool isNested) {
    isNested_ = isNested;
    page().layOutAgain();
}

grid::AxisVocabulary ChartFrame::vocabulary() const {
    if (isNested()) return grid::AxisVocabulary::Crosstab;
    return grid::vocabularyOf(static_cast<int>(kind_.kind));
}

std::unique_ptr<page::Drawing> ChartFrame::layOut(const page::Surface& surface, page::Rect room,
                                                  const page::PagePart& part) {
    data_.update(settings_, isNested());
    ChartPart shown = data_.describe(data_.inSight(!part.isWindow), part);
    std::vector<Tile> tiles;
    tiles.push_back(
        {charts::layOut(shown.chart, surface, room), std::move(shown.rows), std::move(shown.columns), room});
    return std::make_unique<ChartDrawing>(*this, std::move(tiles), room, part.isWindow);
}

// Where rows and columns are both selected, the figures that they have in common, as in a crosstab.
Marks ChartFrame::marks(const Tile& tile) const {
    const grid::Grid& report = page().report();
    const grid::Selection& selection = page().selection();
    Marks marks;
    const auto isSelected = [&](AxisId axis, Position position) {
        for (int level = 0; level < report.axis(axis).levels(position); ++level)
            if (selection.has(grid::Place{axis, position, level})) return true;
        return false;
    };
    if (selection.count(AxisId::Rows) > 0)
        for (const Position row : tile.rows) marks.series.push_back(isSelected(AxisId::Rows, row));
    if (selection.count(AxisId::Columns) > 0)
        for (const Position column : tile.columns) marks.groups.push_back(isSelected(AxisId::Columns, column));
    for (std::size_t i = 0; i < marks.groups.size() && marks.series.empty(); ++i)
        if (marks.groups[i]) marks.labels.push_back({Element::GroupLabel, None, static_cast<int>(i)});

    const auto indexOf = [&](AxisId axis, const std::vector<Position>& positions) {
        const auto found = std::ranges::find(positions, report.current(axis).position);
        return found == positions.end() ? None : static_cast<int>(found - positions.begin());
    };
    marks.currentSeries = indexOf(AxisId::Rows, tile.rows);
    marks.currentGroup = indexOf(AxisId::Columns, tile.columns);
    if (marks.currentGroup != None) marks.current.push_back({Element::GroupLabel, None, marks.currentGroup});
    return marks;
}

void ChartFrame::hear(grid::Hint hint, const grid::HintInfo&) {
    if (hint == grid::Hint::Anything || hint == grid::Hint::Drilled || hint == grid::Hint::Filtered) data_.forget();
    if (hint == grid::Hint::PlaceMoved && kind_.isSingle) page().layOutAgain();
}

// ---- Files

namespace {

struct Flag {
    const char* name;
    bool ChartSettings::*member;
};
// What tells the displays of one kind apart, and which totals it shows. All are on where they are missing.
constexpr Flag flags[] = {{"ShowDepth", &ChartSettings::hasDepth},
                          {"Vertical", &ChartSettings::isUpright},
                          {"ShowSummaryRow", &ChartSettings::showsRowSummary},
                          {"ShowSummaryCol", &ChartSettings::showsColumnSummary}};
constexpr char NestedName[] = "FrameCompoundChart";

// Takes away what every frame has, and what this one writes itself.
void removeOwn(pugi::xml_node element) {
    pugi::xml_document other;
    pugi::xml_node sample = other.append_child("Frame");
    page::FrameProperties properties;
    properties.isVisible = properties.drawsBorder = properties.drawsGround = false;
    properties.hasOwnPattern = true;
    properties.pattern.style = 1;
    properties.write(sample);
    for (const pugi::xml_attribute& attribute : sample.attributes()) element.remove_attribute(attribute.name());
    for (const pugi::xml_node& child : sample.children())
        while (element.remove_child(child.name())) continue;
    for (const Flag& flag : flags) element.remove_attribute(flag.name);
    element.remove_attribute(NestedName);
}

}  // namespace

void ChartFrame::write(pugi::xml_node element) const {
    Frame::write(element);
    for (const Flag& flag : flags)
        if (!(settings_.*flag.member)) element.append_attribute(flag.name) = "false";
    if (isNested_) element.append_attribute(NestedName) = "true";
    const pugi::xml_node kept = kept_.first_child();
    for (const pugi::xml_attribute& attribute : kept.attributes()) element.append_copy(attribute);
    for (const pugi::xml_node& child : kept.children()) element.append_copy(child);
}

void ChartFrame::read(pugi::xml_node element) {
    Frame::read(element);
    settings_ = newSettings(kind_.kind);
    for (const Flag& flag : flags) settings_.*flag.member = element.attribute(flag.name).as_bool(true);
    isNested_ = element.attribute(NestedName).as_bool();
    kept_.reset();
    removeOwn(kept_.append_copy(element));
    data_.forget();
}

}  // namespace charts
