// Where everything in a diagram lies.
//
// The tree grows from left to right: a column for each level, a row for each category that has nothing unfolded below
// it, and each category in the middle of the rows that its branch takes. So the place of a box follows from the shown
// children above it, and only what a window shows is ever worked out. Nothing is kept here: picture, hit test and print
// ask for the same boxes.
//
//     const DiagramLayout layout(diagram);
//     for (const Box& box : layout.picture(viewport.shown(), viewport.scale.y).boxes) ...
#pragma once

#include <optional>
#include <span>
#include <vector>

#include "builder/diagram/layout/viewport.h"
#include "builder/modelaccess/diagram.h"

namespace diagram {

using namespace modelaccess;

inline constexpr std::int64_t ColumnWidth = 1500, RowHeight = 208;  // from one box to the next
inline constexpr std::int64_t HalfWidth = 600, HalfHeight = 80;     // of a box

enum class BoxKind : std::uint8_t {
    Category,
    Parent,  // another parent of the base, left of it
    Level,   // the head of a column
};

// A box by what it shows and where: ids of categories from the base's to its own. Stays good while others change.
struct BoxName {
    BoxKind kind = BoxKind::Category;
    std::vector<std::uint32_t> path{};

    explicit operator bool() const { return !path.empty(); }
    std::uint32_t id() const { return path.empty() ? 0 : path.back(); }
    friend bool operator==(const BoxName&, const BoxName&) = default;
};

struct Box {
    BoxKind kind = BoxKind::Category;
    Point centre{};
    int parent = -1;     // the box that it belongs to, in the same picture
    std::int64_t row{};  // the first of its branch
    DiagramNode node{};  // of a parent only its category's row
    DiagramLevel level{};

    Area area() const {
        return {centre.x - HalfWidth, centre.y - HalfHeight, centre.x + HalfWidth, centre.y + HalfHeight};
    }
    LwObject object() const { return kind == BoxKind::Level ? LwObject(level.level) : LwObject(node.row.category); }
};

// From the edge of a box straight to the elbow, and level from there.
struct Line {
    Point from, elbow, to;
    bool dotted = false;
};

bool showsChildren(const DiagramNode& node);

struct Picture {
    // Those in the area and all that they hang on, parents first.
    std::vector<Box> boxes;
    std::vector<Line> lines;   // to what is seen, and to the nearest beyond each edge
    std::vector<Area> frames;  // round the drill paths and subdimensions that show their own levels

    BoxName nameOf(const Box& box) const;
};

class DiagramLayout {
  public:
    explicit DiagramLayout(const LwDiagram& diagram) : diagram_(diagram) {}
    const LwDiagram& diagram() const { return diagram_; }

    Area extents() const;
    // What lies in an area. Where rows are thinner than a pixel of so many units, one for each pixel. All lines that
    // cross it are wanted on paper, where the boxes at their ends lie on other pages.
    enum class Lines : bool { Near, All };
    Picture picture(const Area& area, std::int64_t pixel = 1, Lines lines = Lines::Near) const;
    // Names of the levels for the strip above the tree; none where the tree holds them itself.
    std::vector<Box> heads() const;

    // The box at a point, for a window of this scale.
    std::optional<Box> at(Point point, Point scale, BoxName& name) const;
    std::optional<Box> find(const BoxName& name) const;  // none: it isn't shown now
    // From the base down to a category, also through folded ones; none when it lies elsewhere.
    BoxName pathTo(const LwCategory& category) const;

    // ---- Where arrow keys lead; the box itself when there is nothing

    BoxName firstChild(const BoxName& name) const;
    // Above (-1) or below (1) in the same column, also past the ends of one parent's children.
    BoxName beside(const BoxName& name, int step) const;

    // ---- For gestures; empty when there is none

    BoxName childAt(const BoxName& parent, std::int64_t y) const;  // the one whose rows reach there, else the first
    BoxName sibling(const BoxName& name, int step) const;
    // Those that head the same drill path as this one, and those at a height.
    std::vector<Box> headsBeside(const BoxName& head) const;
    std::vector<Box> headsNear(std::int64_t y) const;
    // The category below which something stands at a point: the nearest to its left in whose rows it lies.
    std::optional<Box> parentAt(Point point, std::span<const BoxName> but, BoxName& name) const;

  private:
    class Walk;
    std::vector<Box> headsOf(const Box& path) const;  // of a drill path that shows its own levels
    BoxName childOn(const BoxName& parent, std::int64_t row) const;
    BoxName headAbove(const BoxName& name) const;
    LwDiagram diagram_;
};

}  // namespace diagram
