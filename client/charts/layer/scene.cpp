/*
 * Draws a laid out chart, tells which node lies at a point and, the other way round, where a node
 * lies. Everything is read from one shared, constant set of parts, and nothing here changes it. A
 * default Scene has no parts, so each public method checks for that first and answers with
 * something empty. Drawing goes from the ground up to the labels, while the search for a point
 * starts with the labels and goes down, so that what was drawn last is found first.
 */
#include "client/charts/layer/scene.h"

#include <algorithm>
#include <cmath>

#include <QPainterPath>

#include "client/charts/layer/parts.h"

namespace charts {

namespace {

constexpr int MarkWidth = 2, MarkHeight = 3;  // of a frame round the current name; how far it reaches above the text

// Round a name that is marked, also when it is slanted.
void mark(page::Surface& surface, const Label& label, bool isCurrent) {
    // Negative insets make the place larger, so the mark reaches beyond the text.
    const page::Rect place = label.place.inset(-label.margin, -surface.scale()(MarkHeight));
    const int width = surface.scale()(MarkWidth);
    if (!label.isSlanted) {
        if (isCurrent) return surface.frame(place, {.ink = page::Tone::Mark, .width = width});
        return surface.fill(place, page::Tone::Selection);
    }
    QPainterPath path;
    // The rectangle is centred on the origin because the rotation turns about it. QTransform
    // applies the step named last first: the path is turned, then moved to the middle of the
    // label.
    path.addRect(-place.width() / 2.0, -place.height() / 2.0, place.width(), place.height());
    QTransform turned;
    turned.translate((place.left + place.right) / 2.0, (place.top + place.bottom) / 2.0).rotate(-45);
    path = turned.map(path);
    surface.shape(path, isCurrent ? page::Fill() : page::Fill(page::Tone::Selection),
                  {.ink = page::Tone::Mark, .width = width, .isVisible = isCurrent});
}

}  // namespace

void Scene::draw(page::Surface& surface, const Marks& marks) const {
    if (parts_ == nullptr) return;
    const Parts& parts = *parts_;
    // Lives until the method returns, whereas inPlot below ends with its block, before the ties
    // and labels are drawn.
    const auto saved = surface.within(parts.room);
    surface.fill(parts.room, parts.ground);
    surface.fill(parts.plot, parts.plotGround);
    for (const Parts::Rule& rule : parts.grid) surface.fill(rule.place, rule.tone);
    for (const auto& figures : parts.figures) figures->draw(surface, marks);
    if (!parts.curves.empty()) {
        // Slightly larger than the plot, so that a curve along its edge keeps more of its width.
        const auto inPlot = surface.within(parts.plot.inset(-surface.scale()(1)));
        for (const Parts::Curve& curve : parts.curves) {
            QPainterPath path;
            path.addPolygon(curve.points);
            surface.shape(path, {},
                          {.ink = page::FigureColor{curve.color}, .width = curve.width, .dashes = curve.dashes});
        }
    }
    for (const Parts::Rule& rule : parts.ties) surface.fill(rule.place, rule.tone);
    for (const Parts::Sample& sample : parts.samples)
        drawSample(surface, sample.place, sample.look, sample.kind, sample.markerSize);
    for (const Label& label : parts.labels) {
        if (std::ranges::find(marks.labels, label.node) != marks.labels.end()) mark(surface, label, false);
        if (label.clearsGround) surface.fill(label.place, page::Tone::Ground);
        charts::draw(surface, label);
        // The frame of a current name comes after its text, the fill of a selected one before it,
        // since a fill would cover the words.
        if (std::ranges::find(marks.current, label.node) != marks.current.end()) mark(surface, label, true);
    }
}

Node Scene::at(page::Point point) const {
    if (parts_ == nullptr || !parts_->room.has(point)) return {};
    const Parts& parts = *parts_;
    const auto isBelow = [&](const Label& label) { return label.has(point); };
    // Searched from the back, because later labels are drawn over earlier ones.
    const auto label = std::find_if(parts.labels.rbegin(), parts.labels.rend(), isBelow);
    if (label != parts.labels.rend()) return label->node;
    for (auto figures = parts.figures.rbegin(); figures != parts.figures.rend(); ++figures)
        if (const Node node = (*figures)->at(point)) return node;
    if (parts.names.has(point) && parts.groups > 0) {
        const int along = parts.isUpright ? point.x : point.y;
        // Rounded down before the cast, which alone would cut towards zero: with lanes of 20 that
        // begin at 40, a point at 35 gives -0.25 and so group -1, not 0.
        const int group = static_cast<int>(std::floor((along - parts.lanes.begin) / parts.lanes.size));
        if (group >= 0 && group < parts.groups) return {Element::GroupLabel, None, group};
    }
    return parts.plot.has(point) ? Node{Element::Plot} : Node();
}

// Figures are asked before labels. The name beside a slice has the same node as the slice, so the
// slice's place is the answer.
page::Rect Scene::outline(const Node& node) const {
    if (parts_ == nullptr) return {};
    const Parts& parts = *parts_;
    for (const auto& figures : parts.figures)
        if (const page::Rect place = figures->outline(node); !place.isEmpty()) return place;
    for (const Label& label : parts.labels)
        if (label.node == node) return label.bounds();
    if (node.element == Element::Plot) return parts.plot;
    // A name that there was no room for has its place all the same.
    if (node.element != Element::GroupLabel || node.level > 0 || node.group < 0 || node.group >= parts.groups)
        return {};
    // Both ends are rounded from lane borders, so the end of one group is the begin of the next,
    // without a gap or an overlap.
    const int begin = static_cast<int>(std::lround(parts.lanes.at(node.group))),
              end = static_cast<int>(std::lround(parts.lanes.at(node.group + 1)));
    page::Rect place = parts.names;
    (parts.isUpright ? place.left : place.top) = begin;
    (parts.isUpright ? place.right : place.bottom) = end;
    return place;
}

// The axis has to be a valid index, as it isn't checked. Without parts the answer runs from 0 to
// 1.
AxisScale Scene::scale(int axis) const {
    return parts_ == nullptr ? AxisScale() : parts_->scales[static_cast<std::size_t>(axis)];
}

page::Rect Scene::plot() const {
    return parts_ == nullptr ? page::Rect() : parts_->plot;
}

const std::vector<Label>& Scene::labels() const {
    // Static, so that the returned reference stays valid after the call.
    static const std::vector<Label> none;
    return parts_ == nullptr ? none : parts_->labels;
}

}  // namespace charts
