#include "client/charts/nesting.h"

#include <algorithm>

#include "client/page/tiles.h"

namespace charts {

using grid::AxisId;
using grid::AxisView;
using grid::NoPosition;
using grid::Position;
using page::Rect;

namespace {

// Smaller tiles can't be read; then there are more of them than are in sight.
constexpr int LeastWidth = 110, LeastHeight = 120;
constexpr int CaptionHeight = 15;  // more than its text
constexpr int Inset = 12;

std::vector<page::Tile> groupsOf(const AxisView& view) {
    std::vector<page::Tile> groups;
    for (Position index = 0; index < view.count();) {
        const std::optional<page::Tile> tile = page::tileAt(view, index);
        if (!tile) break;
        groups.push_back(*tile);
        index = tile->last + 1;
    }
    return groups;
}

// How much of a tile its plot doesn't get, on each side.
struct Margins {
    int left = 0, below = 0;
};

class Nesting {
  public:
    Nesting(const ChartData& data, const page::Surface& surface, Rect room, const page::PagePart& part,
            NestedScroll& scroll)
        : data_(data),
          surface_(surface),
          room_(room),
          part_(part),
          scroll_(scroll),
          rows_(groupsOf(data.rows())),
          columns_(groupsOf(data.columns())) {}

    NestedPicture build() {
        if (rows_.empty() || columns_.empty()) {
            const ChartPart empty = data_.describe({}, part_);
            picture_.tiles.push_back({layOut(empty.chart, surface_, room_), {}, {}, room_});
            return std::move(picture_);
        }
        const formats::Font font = data_.describe(rangeOf(0, 0), part_).chart.text(TextPart::Groups).font;
        line_ = surface_.lineHeight(font);
        const int levels = std::max(data_.columns().levels(columns_.front().first) - 1, 0);
        const int heading = (line_ + px(CaptionHeight)) * std::max(levels, 1);
        const Rect below{room_.left, room_.top + heading, room_.right, room_.bottom};
        const Margins margins = measure(below);
        const std::vector<int> widths = divide(columns_, below.width(), px(LeastWidth), margins.left - px(Inset), false,
                                               scroll_.columns, scroll_.mostColumns);
        const std::vector<int> heights = divide(rows_, below.height(), px(LeastHeight), margins.below - px(Inset), true,
                                                scroll_.rows, scroll_.mostRows);
        placeTiles(below, widths, heights);
        placeCaptions(Rect{room_.left, room_.top, room_.right, below.top}, widths, levels, margins.left);
        return std::move(picture_);
    }

  private:
    int px(int pixels) const { return surface_.scale()(pixels); }

    ChartRange rangeOf(std::size_t row, std::size_t column) const {
        return {.rows = {rows_[row].first, rows_[row].last},
                .columns = {columns_[column].first, columns_[column].last},
                .isTile = true};
    }

    Scene tile(ChartPart& part, Rect place, bool isFirst, bool isLast) const {
        for (ChartAxis& axis : part.chart.axes) {
            axis.title.clear();
            axis.hasLabels = axis.hasLabels && isFirst;
        }
        part.chart.title.clear();
        part.chart.groupTitle.clear();
        if (!isLast) part.chart.headings.clear();
        return layOut(part.chart, surface_, place);
    }

    // What scale and names take is seen on one tile that has both.
    Margins measure(Rect room) const {
        ChartPart part = data_.describe(rangeOf(0, 0), part_);
        const int width = std::max(room.width() / static_cast<int>(columns_.size()), px(LeastWidth));
        const Rect place{0, 0, width, px(4 * LeastHeight)};
        const Rect plot = tile(part, place, true, true).plot();
        return plot.isEmpty() ? Margins{px(Inset), px(Inset)} : Margins{plot.left, place.bottom - plot.bottom};
    }

    // The groups in sight share the length by their members; one end has room for scale or names besides.
    static std::vector<int> divide(const std::vector<page::Tile>& groups, int length, int least, int besides,
                                   bool isEqual, int& first, int& most) {
        const int count = static_cast<int>(groups.size());
        const int shown = std::clamp((length - besides) / std::max(least, 1), 1, count);
        most = count - shown;
        first = std::clamp(first, 0, most);
        int weight = 0;
        const auto weightOf = [&](int i) { return isEqual ? 1 : groups[static_cast<std::size_t>(i)].count(); };
        for (int i = first; i < first + shown; ++i) weight += weightOf(i);
        std::vector<int> sizes;
        int before = 0;
        for (int i = first, given = 0; i < first + shown; ++i) {
            before += weightOf(i);
            const int end = static_cast<int>(std::int64_t{length - besides} * before / weight);
            sizes.push_back(end - given);
            given = end;
        }
        (isEqual ? sizes.back() : sizes.front()) += besides;
        return sizes;
    }

    void placeTiles(Rect below, const std::vector<int>& widths, const std::vector<int>& heights) {
        int top = below.top;
        for (std::size_t row = 0; row < heights.size(); ++row) {
            int left = below.left;
            for (std::size_t column = 0; column < widths.size(); ++column) {
                const Rect place{left, top, left + widths[column], top + heights[row]};
                ChartPart part = data_.describe(rangeOf(row + static_cast<std::size_t>(scroll_.rows),
                                                        column + static_cast<std::size_t>(scroll_.columns)),
                                                part_);
                Scene scene = tile(part, place, column == 0, row + 1 == heights.size());
                picture_.tiles.push_back({std::move(scene), std::move(part.rows), std::move(part.columns), place});
                left = place.right;
            }
            top += heights[row];
            if (row + 1 < heights.size()) rule({below.left, top - px(1), below.right, top});
        }
        int left = below.left;
        for (std::size_t column = 0; column + 1 < widths.size(); ++column) {
            left += widths[column];
            rule({left - px(1), room_.top, left, below.bottom});
        }
    }

    void rule(Rect place) { picture_.rules.push_back(place); }

    // Each column level but the innermost one, whose members the charts name themselves.
    void placeCaptions(Rect strip, const std::vector<int>& widths, int levels, int scale) {
        const AxisView& columns = data_.columns();
        const ChartPart whole = data_.describe(rangeOf(0, 0), part_);
        picture_.captions.push_back(
            {{strip.left + px(Inset), strip.top, strip.left + std::max(scale, px(LeastWidth) / 2), strip.bottom},
             whole.chart.axes[0].title,
             {AxisId::Columns, NoPosition, 0}});
        const int height = levels > 0 ? strip.height() / levels : strip.height();
        for (int level = levels; level > 0; --level) {
            int left = strip.left;
            const int top = strip.top + (levels - level) * height;
            for (std::size_t i = 0; i < widths.size(); ++i) {
                const Position index = columns_[i + static_cast<std::size_t>(scroll_.columns)].first;
                const grid::Place member{AxisId::Columns, columns.position(index), level};
                const int begin = left + (i == 0 ? scale : 0), end = left + widths[i];
                left = end;
                Caption* before = picture_.captions.size() > 1 ? &picture_.captions.back() : nullptr;
                const bool isSame = before != nullptr && before->member.level == level &&
                                    columns.axis().at(before->member.position, level) == columns.at(index, level);
                if (isSame)
                    before->place.right = end;
                else if (!columns.joined(index, level))
                    picture_.captions.push_back(
                        {{begin, top, end, top + height}, columns.axis().label(columns.at(index, level)), member});
            }
        }
    }

    const ChartData& data_;
    const page::Surface& surface_;
    Rect room_;
    const page::PagePart& part_;
    NestedScroll& scroll_;
    std::vector<page::Tile> rows_, columns_;
    NestedPicture picture_;
    int line_ = 0;
};

}  // namespace

NestedPicture nest(const ChartData& data, const page::Surface& surface, Rect room, const page::PagePart& part,
                   NestedScroll& scroll) {
    return Nesting(data, surface, room, part, scroll).build();
}

}  // namespace charts
