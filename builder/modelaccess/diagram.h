// Diagrams of categories: which branches of a tree a window shows unfolded, and where it was. The engine keeps this
// with the model, so that a window that is opened again looks as before.
//
// Taking back a savepoint or going back to a checkpoint can end a diagram: exists() then says so, and its window opens
// another one.
#pragma once

#include "builder/modelaccess/category.h"
#include "builder/modelaccess/dimension.h"

namespace modelaccess {

class LwModel;

// A category at its place in a diagram. Good until the model changes or something is folded.
struct DiagramNode {
    CategoryRow row{};
    NodeKind kind = NodeKind::None;  // by the category's status in the diagram's view, and whether it is folded
    LwDrillDown drillDown{};         // the one on which it stands here
    std::uint32_t breadth = 0;       // rows that it takes with all that is unfolded below it
    std::uint32_t firstRow = 0;      // of these, counted from the first of its parent's children
    std::uint32_t column = 0;        // steps to the right of its parent, one for each level
    bool canUnfold = false;          // it has children, shown or not
    bool apex = false;               // of the diagram's view
    bool levelRow = false;           // the first of its rows shows the names of its levels
    bool member = false;             // shown below a special category; its place in the levels is another one
    bool sumsOverTime = false;       // a special category whose members are periods of one time
    std::uint32_t place = 0;         // by which the diagram knows it; none while its children were never shown
    std::uint32_t parent = 0;        // the place of its parent
};

// The head of a column of categories.
struct DiagramLevel {
    LwLevel level{};
    LwDrillDown drillDown{};
    bool hidden = false;
    NodeKind state = NodeKind::Plain;  // in the diagram's view
    std::uint32_t column = 0;          // steps to the right of the category that it belongs to
    std::uint32_t place = 0;
};

// Which branches are unfolded and which levels hidden, by the ids of categories and levels: enough to show another
// diagram of the same tree alike. Each entry comes behind the one that it lies below.
struct DiagramBranches {
    struct Entry {
        std::uint32_t id = 0;
        std::uint32_t above = 0;  // an entry of `open`; the base is the first
    };
    std::vector<Entry> open, hiddenLevels;
    std::vector<std::uint32_t> shownHeads;  // levels of the whole diagram, which are hidden at first
    bool baseOpen = false;
};

class LwDiagram {
  public:
    // Of a category and all below it, as a view shows them; without a view all are shown.
    static LwDiagram open(const LwCategory& base, const LwView& view = {});
    static std::vector<LwDiagram> all(const LwModel& model);

    LwDiagram() = default;
    explicit operator bool() const { return record_ != 0; }
    friend bool operator==(const LwDiagram&, const LwDiagram&) = default;
    bool exists() const;
    void close() const;

    LwView view() const;
    LwCategory baseCategory() const;  // empty when it was deleted
    DiagramNode base() const;
    // The children that are shown below an unfolded node, from one row up to another one. With a step only those on
    // each multiple of it: rows that can't be told apart.
    std::vector<DiagramNode> children(const DiagramNode& node, std::uint32_t firstRow = 0, std::uint32_t endRow = ~0u,
                                      std::uint32_t step = 1) const;
    // A child that is shown, or would be if the node were unfolded; its `row.category` is empty when there is none.
    DiagramNode child(const DiagramNode& node, std::uint32_t category) const;
    std::uint32_t columns() const;             // to the right of the base that all that is unfolded takes
    std::vector<DiagramLevel> levels() const;  // heads of the whole diagram
    std::vector<DiagramLevel> levels(const DiagramNode& node) const;  // those of a drill path in its midst

    void setFolded(const DiagramNode& node, bool folded) const;
    // Unfolds all so many steps below a node, or folds what lies that deep.
    void unfoldTo(const DiagramNode& node, int depth) const;
    void foldAt(const DiagramNode& node, int depth) const;
    void setHidden(const DiagramLevel& level, bool hidden) const;
    // How many nodes would stand so many steps below; `more`: there is something below these, too.
    std::uint32_t countAt(const DiagramNode& node, int depth, bool& more) const;

    DiagramBranches branches() const;
    void unfold(const DiagramBranches& branches) const;  // what is no longer there is passed over

    // What the window scrolled and zoomed to.
    struct Place {
        std::int32_t x = 0, y = 0, xScale = 0, yScale = 0;
        friend bool operator==(const Place&, const Place&) = default;
    };
    Place place() const;
    void setPlace(const Place& place) const;

  private:
    std::uint32_t record_ = 0;
    std::uint32_t model_ = 0;
};

}  // namespace modelaccess
