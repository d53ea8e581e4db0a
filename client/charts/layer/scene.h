// A chart that is laid out: it can be drawn as often as one likes, tells what lies where, and needs neither its
// description nor the report any more. A value that any thread may read.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "client/charts/layer/spec.h"
#include "client/page/geometry.h"

namespace charts {

inline constexpr int None = -1;

enum class Element : std::uint8_t {
    Nothing,
    Figure,  // a bar, segment, point or slice, with its value and the name of a slice
    Line,    // a whole series; of a pie all of it
    GroupLabel,
    SeriesLabel,  // along a floor
    RowTitle,
    ScaleTitle,  // `series` is the axis
    Scale,       // likewise
    GroupTitle,
    Plot,
};

struct Node {
    Element element = Element::Nothing;
    int series = None, group = None;
    int level = 0;  // of a group's label, 0 is the innermost; `group` is the first one below it

    explicit operator bool() const { return element != Element::Nothing; }
    bool operator==(const Node&) const = default;
};

// What the user has selected, and where he is.
struct Marks {
    std::vector<bool> series{}, groups{};  // an empty one: nothing of that kind
    std::vector<Node> labels{};            // selected as names
    std::vector<Node> current{};           // the names of the current place
    int currentSeries = None, currentGroup = None;

    bool has(int series, int group) const;  // where both kinds are selected, what they have in common
};

// A text of a chart, where it stands.
struct Label {
    std::string text{};
    std::string whole{};  // what was cut
    page::Rect place{};   // before it is turned round its middle
    formats::Font font{};
    page::Tone tone = page::Tone::Text;  // unless the font has a colour of its own
    formats::Align across = formats::Align::Left;
    bool wraps = false;
    bool isSlanted = false;
    Node node{};
    page::Fill ground{};        // what it is read on, if that isn't the chart's ground
    bool clearsGround = false;  // so that it is read over lines, too
    int margin = 0;             // round it, when it is marked

    page::Rect bounds() const;  // as it stands there
    bool has(page::Point point) const;
};

class Scene {
  public:
    Scene() = default;

    void draw(page::Surface& surface, const Marks& marks = {}) const;
    Node at(page::Point point) const;            // the topmost thing there
    page::Rect outline(const Node& node) const;  // empty: it isn't there
    AxisScale scale(int axis) const;             // as it is in use
    page::Rect plot() const;
    const std::vector<Label>& labels() const;

    struct Parts;
    explicit Scene(std::shared_ptr<const Parts> parts) : parts_(std::move(parts)) {}

  private:
    std::shared_ptr<const Parts> parts_;
};

// Measures texts, and asks nobody.
Scene layOut(const ChartSpec& chart, const page::Surface& surface, page::Rect room);

}  // namespace charts
