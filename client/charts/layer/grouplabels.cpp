/*
 * Lays out the names of a chart's groups beside its plot, with the plot's edge at 0; the caller
 * then shifts the result into place. An upright chart gets its names below: Row tries one way
 * after the other for the innermost level, and the outer levels follow beneath in the height kept
 * for them. A lying chart gets them to the left, at negative x, thinned out from the top where
 * lanes are narrow. Both add up a depth level by level, which tells the caller how much room to
 * take from the plot.
 */
#include "client/charts/layer/grouplabels.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>

namespace charts {

namespace {

// These lengths go through Texts::px before use, as does MostMargin; MostLines is a plain count.
constexpr int BesidePlot = 6, Apart = 4, TieInset = 8, TieHeight = 4, BesideTie = 4;
constexpr int MostLines = 3, MostMargin = 6;
constexpr double Slant = std::numbers::sqrt2 / 2;  // of 45 degrees

int rounded(double place) {
    return static_cast<int>(std::lround(place));
}

// The innermost names of an upright chart, in one way after the other until they fit.
class Row {
  public:
    // Keeps references to the chart, the texts and the lanes, so it must not outlive them; below()
    // uses it as a temporary. The innermost level must hold at least one heading, which
    // labelGroups checks, as first() reads the front one.
    Row(const ChartSpec& chart, const Texts& texts, const Lanes& lanes, page::Rect room, int most)
        : chart_(chart),
          texts_(texts),
          headings_(chart.headings.back()),
          lanes_(lanes),
          room_(room),
          most_(most),
          font_(chart.text(TextPart::Groups).font) {}

    // Each attempt gives a whole row or nothing, so the ways are never mixed within a level. A row
    // whose names are all blank counts as a success and ends the search.
    std::vector<Label> labels() const {
        const bool shrinks = chart_.text(TextPart::Groups).shrinks;
        const formats::Font small = smaller(font_);
        std::optional<std::vector<Label>> row = level(font_, 1);
        if (!row && chart_.wrapsLabels) row = wrapped(font_);
        if (!row && shrinks) row = level(small, 1);
        if (!row && shrinks && chart_.wrapsLabels) row = wrapped(small);
        if (!row && chart_.cutsLabels) row = cut();
        if (!row) row = slanted();
        // Stops before `every` reaches the count, as only the first name would be left then, and
        // first() can still cut that one or push it inward. With 12 names it tries 2, 5 and 10.
        for (int every = 2; !row && every < count(); every = next(every)) row = level(font_, every);
        return row ? std::move(*row) : first();
    }

  private:
    int count() const { return static_cast<int>(headings_.size()); }
    static int next(int every) {  // 2, 5, 10, 20, 50 ...
        // Becomes the largest power of ten that isn't above `every`. For 20 it is 10, so 20 is
        // twice the power and gives 50; 50 gives 100, and 100 gives 200.
        int power = 1;
        while (every >= 10 * power) power *= 10;
        return every == 2 * power ? 5 * power : every == 5 * power ? 10 * power : 2 * every;
    }
    formats::Font fontOf(int index, const formats::Font& font) const {
        return headings_[static_cast<std::size_t>(index)].isTotal ? bold(font) : font;
    }
    // The margin is half of what the lane leaves free, held between one line and MostMargin. A
    // name wider than its lane has a negative `free` and gets the one line.
    Label make(int index, const formats::Font& font, page::Size size) const {
        const Heading& heading = headings_[static_cast<std::size_t>(index)];
        const int left = rounded(lanes_.middle(heading.first) - size.width / 2.0);
        const int free = static_cast<int>(lanes_.size) - size.width;
        return {.text = heading.text,
                .place = {left, 0, left + size.width, size.height},
                .font = fontOf(index, font),
                .across = formats::Align::Center,
                .node = {Element::GroupLabel, None, heading.first},
                .margin = std::clamp(free / 2, texts_.line(), texts_.px(MostMargin))};
    }
    // The room is that of the whole chart, so the first and last names may reach beyond the plot.
    bool isInRoom(const Label& label) const {
        return label.place.left >= room_.left && label.place.right <= room_.right;
    }

    std::optional<std::vector<Label>> level(const formats::Font& font, int every) const {
        const int line = texts_.height(font), gap = texts_.px(Apart);
        if (lanes_.size * every < line / 2.0) return std::nullopt;  // no name is so short
        std::vector<Label> row;
        // One gap before the room, so that the first name may begin right at the edge while later
        // ones keep a gap to the name before.
        int end = room_.left - gap;
        for (int i = 0; i < count(); i += every) {
            const std::string& text = headings_[static_cast<std::size_t>(i)].text;
            // A blank name leaves `end` where it is, so its neighbours may spread over its lane.
            if (text.empty()) continue;
            row.push_back(make(i, font, {texts_.width(text, fontOf(i, font)), line}));
            if (!isInRoom(row.back()) || row.back().place.left < end + gap) return std::nullopt;
            end = row.back().place.right;
        }
        return row;
    }

    // Each word stays whole.
    std::optional<std::vector<Label>> wrapped(const formats::Font& font) const {
        // With the gap taken off a lane and the name centred in it, neighbours keep apart without
        // being compared.
        const int width = static_cast<int>(lanes_.size) - texts_.px(Apart), line = texts_.height(font);
        if (width < line) return std::nullopt;
        std::vector<Label> row;
        for (int i = 0; i < count(); ++i) {
            const std::string& text = headings_[static_cast<std::size_t>(i)].text;
            const formats::Font own = fontOf(i, font);
            // Measures word by word: for "North East" the bounds are 0 and 5, then 6 and 10. One
            // word that is too wide gives up wrapping for the whole row.
            for (std::size_t begin = 0, end = 0; begin < text.size(); begin = end + 1) {
                end = std::min(text.find(' ', begin), text.size());
                if (texts_.width(text.substr(begin, end - begin), own) > width) return std::nullopt;
            }
            const page::Size size = texts_.wrapped(text, own, width);
            // With lines of 15 and a `most_` of 40 the limit is 40, not the 45 of three lines.
            if (size.height > std::min(MostLines * line, most_)) return std::nullopt;
            row.push_back(make(i, font, {width, size.height}));
            row.back().wraps = size.height > line;
        }
        return row;
    }

    std::optional<std::vector<Label>> cut() const {
        const int width = static_cast<int>(lanes_.size) - texts_.px(Apart);
        std::vector<Label> row;
        for (int i = 0; i < count(); ++i) {
            const page::Rect place = make(i, font_, {width, texts_.height(font_)}).place;
            const Heading& heading = headings_[static_cast<std::size_t>(i)];
            Label label =
                texts_.label(heading.text, fontOf(i, font_), place, {Element::GroupLabel, None, heading.first});
            // A name that nothing can be read of fails the whole attempt, so that slanting gets
            // its turn. One that was blank from the start passes.
            if (label.text.empty() && !heading.text.empty()) return std::nullopt;
            label.across = formats::Align::Center;
            row.push_back(std::move(label));
        }
        return row;
    }

    // Dates are read at a glance, or not at all.
    std::optional<std::vector<Label>> slanted() const {
        const int line = texts_.height(font_);
        // Turned by 45 degrees, neighbours lie a lane's width times Slant apart. With a line of
        // 15, lanes of 22 give 15.6 and fail, while lanes of 23 give 16.3 and pass.
        if (lanes_.size * Slant < line + 1) return std::nullopt;
        std::vector<Label> row;
        for (int i = 0; i < count(); ++i) {
            const Heading& heading = headings_[static_cast<std::size_t>(i)];
            if (heading.isDate) return std::nullopt;
            if (heading.text.empty()) continue;
            // Its end stands below the middle of the group.
            const double end = std::min(lanes_.middle(heading.first) + line / 4.0, room_.right - line * Slant / 2);
            // A turned box is (length + line) * Slant high. The first limit solves that for
            // `most_`, the second keeps the lower left corner in the room, and 2 are spared for
            // rounding. With a `most_` of 71 and a line of 16 the first allows 100.4 - 16 - 2, so
            // 82 after the cast.
            const double room = std::min(most_ / Slant - line, (end - room_.left) / Slant - line / 2.0) - 2;
            const formats::Font own = fontOf(i, font_);
            Label label = texts_.label(heading.text, own, {0, 0, static_cast<int>(room), line},
                                       {Element::GroupLabel, None, heading.first});
            if (label.text.empty()) return std::nullopt;
            const int length = texts_.width(label.text, own);
            // `place` holds the box before it is turned, round the centre it has afterwards.
            // `down` is half the turned height, so the upper corner touches 0: a length of 40 and
            // a line of 16 give 19.8, and a top of 12.
            const double middle = end - length * Slant / 2, down = (length + line) * Slant / 2;
            const int left = rounded(middle - length / 2.0), top = rounded(down - line / 2.0);
            label.place = {left, top, left + length, top + line};
            label.isSlanted = true;
            row.push_back(std::move(label));
        }
        return row;
    }

    // The last resort: the first name alone, cut if it is wider than the room, and pushed inward
    // where centring would carry it over an end.
    std::vector<Label> first() const {
        const Heading& heading = headings_.front();
        const formats::Font own = fontOf(0, font_);
        const int width = std::min(texts_.width(heading.text, own), room_.width());
        const int left =
            std::clamp(rounded(lanes_.middle(heading.first) - width / 2.0), room_.left, room_.right - width);
        Label label = texts_.label(heading.text, own, {left, 0, left + width, texts_.height(own)},
                                   {Element::GroupLabel, None, heading.first});
        if (label.text.empty()) return {};
        return {std::move(label)};
    }

    const ChartSpec& chart_;
    const Texts& texts_;
    const std::vector<Heading>& headings_;
    const Lanes& lanes_;
    page::Rect room_;
    int most_;
    formats::Font font_;
};

// A bracket that opens towards the inner names.
void tie(GroupLabels& labels, const Texts& texts, double from, double to, int depth, bool isUpright) {
    // The ends are drawn in so that neighbouring brackets stay apart. Spans below 64 give up an
    // eighth instead of TieInset: 40 gives 5.
    const int inset = texts.px(std::min(TieInset, static_cast<int>((to - from) / 8))), line = texts.line();
    const int begin = rounded(from) + inset, end = rounded(to) - inset, open = depth - texts.px(TieHeight);
    const auto add = [&](page::Rect place) {
        // Beside the plot the axes swap and depth runs to the left: {10, 20, 50, 21} becomes {-21,
        // 10, -20, 50}.
        if (!isUpright) place = {-place.bottom, place.left, -place.top, place.right};
        labels.ties.push_back(place);
    };
    add({begin, depth, end, depth + line});
    add({begin, open, begin + line, depth});
    add({end - line, open, end, depth});
}

// Asks bounds() and not `place`, since the place of a slanted name is its box before the turn.
// Without names the depth is 0.
int depthOf(const std::vector<Label>& labels) {
    int depth = 0;
    for (const Label& label : labels) depth = std::max(depth, label.bounds().bottom);
    return depth;
}

GroupLabels below(const ChartSpec& chart, const Texts& texts, const Lanes& lanes, page::Rect room, int most) {
    // The lowest number of the scale reaches below the plot by half its height.
    const int gap = std::max(texts.px(BesidePlot), (texts.height(chart.text(TextPart::FirstScale).font) + 1) / 2);
    const int line = texts.height(chart.text(TextPart::Groups).font);
    const int level = texts.px(TieHeight + 2 * BesideTie) + line;  // of outer names
    // The outermost levels go first, with one line counted for the innermost names. With a gap of
    // 8, a line of 15, a level of 27 and a `most` of 60, two outer levels would need 77 and one
    // needs 50, so one stays and Row gets 60 - 8 - 27 = 25.
    int outer = static_cast<int>(chart.headings.size()) - 1;
    while (outer > 0 && gap + line + outer * level > most) --outer;
    GroupLabels result{.labels = Row(chart, texts, lanes, room, most - gap - outer * level).labels()};
    result.depth = depthOf(result.labels);
    for (int i = 1; i <= outer; ++i) {
        // The legs of a bracket reach up from `top` by TieHeight, which leaves BesideTie between
        // them and the names above.
        const int top = result.depth + texts.px(TieHeight + BesideTie);
        for (const Heading& heading : chart.headings[chart.headings.size() - 1 - static_cast<std::size_t>(i)]) {
            const double from = lanes.at(heading.first), to = lanes.at(heading.first + heading.count);
            // A blank heading gets neither bracket nor name, but its level keeps its height.
            if (heading.text.empty()) continue;
            if (chart.hasTies) tie(result, texts, from, to, top, true);
            const formats::Font& font = chart.text(TextPart::Groups).font;
            const int inset = texts.px(Apart) / 2, begin = top + texts.px(BesideTie);
            Label label = texts.label(heading.text, heading.isTotal ? bold(font) : font,
                                      {rounded(from) + inset, begin, rounded(to) - inset, begin + line},
                                      {Element::GroupLabel, None, heading.first, i});
            label.across = formats::Align::Center;
            if (!label.text.empty()) result.labels.push_back(std::move(label));
        }
        result.depth = top + texts.px(BesideTie) + line;
    }
    // The places so far count from 0. The gap goes into both places and depth, so that the caller
    // sets it aside too.
    result.move(0, gap);
    result.depth += gap;
    return result;
}

// Beside lying bars names stand level, however many there are.
GroupLabels beside(const ChartSpec& chart, const Texts& texts, const Lanes& lanes, page::Rect room, int most) {
    const formats::Font& font = chart.text(TextPart::Groups).font;
    const int line = texts.height(font), gap = texts.px(BesidePlot);
    const int bottom = std::min(room.bottom, rounded(lanes.at(chart.groups)) + texts.px(Apart));
    GroupLabels result;
    const int levels = static_cast<int>(chart.headings.size());
    for (int i = 0; i < levels; ++i) {
        const int right = result.depth + gap + (i > 0 ? texts.px(TieHeight) : 0);
        // What is left is shared evenly among the levels still to come, so width that inner names
        // don't use goes outwards. If 200 are there for two levels and the inner one begins at 6,
        // it may take 97; if it takes 40, the outer one begins at 56 and may take 144.
        const int free = (most - right) / (levels - i);
        if (free < line) break;
        int end = room.top, widest = 0;
        for (const Heading& heading : chart.headings[static_cast<std::size_t>(levels - 1 - i)]) {
            const double from = lanes.at(heading.first), to = lanes.at(heading.first + heading.count);
            const int top = rounded((from + to - line) / 2);
            // Skips a name that would overlap the last one placed. `end` moves only when a name is
            // really placed, so a skipped one holds up nothing below it.
            if (heading.text.empty() || top < end || top + line > bottom) continue;
            if (i > 0 && chart.hasTies) tie(result, texts, from, to, right - texts.px(BesideTie), false);
            const formats::Font own = heading.isTotal ? bold(font) : font;
            const int width = std::min(free, texts.width(heading.text, own));
            Label label = texts.label(heading.text, own, {-right - width, top, -right, top + line},
                                      {Element::GroupLabel, None, heading.first, i});
            if (label.text.empty()) continue;
            label.across = formats::Align::Right;
            label.margin = texts.px(Apart);
            widest = std::max(widest, width);
            end = top + line;
            result.labels.push_back(std::move(label));
        }
        result.depth = right + widest;
    }
    return result;
}

}  // namespace

// `depth` is an extent and not a place, so it stays.
void GroupLabels::move(int x, int y) {
    for (Label& label : labels) label.place = label.place.moved(x, y);
    for (page::Rect& each : ties) each = each.moved(x, y);
}

// The empty result has a depth of 0, so hidden names cost the plot nothing, not even the gap.
GroupLabels labelGroups(const ChartSpec& chart, const Texts& texts, const Lanes& lanes, page::Rect room, int most) {
    if (chart.headings.empty() || chart.headings.back().empty() || !chart.text(TextPart::Groups).isShown) return {};
    return chart.isUpright ? below(chart, texts, lanes, room, most) : beside(chart, texts, lanes, room, most);
}

}  // namespace charts
