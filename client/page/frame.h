// What stands on a report's page: a crosstab, a chart, the strip of the layers. Each kind registers itself by the name
// that files give it:
//
//     kinds().add({.name = "Crosstab", .role = Role::Display, .make = makeCrosstab});
//
// A frame never paints by itself. It lays out a Drawing, which has fetched all that it shows; the window, each page on
// paper and each page of a PDF have their own, so printing never disturbs the screen.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include <Qt>
#include <pugixml.hpp>

#include "client/grid/axiswords.h"
#include "client/grid/bundle.h"
#include "client/grid/host.h"
#include "client/grid/terms.h"
#include "client/page/frameproperties.h"
#include "client/page/geometry.h"

namespace page {

class Frame;
class Page;
class Surface;

// On which sheet of a print run something stands, for texts that say so. All count from 1; 0: on none.
struct SheetNumbers {
    int page = 0, pages = 0;
    int layer = 0, layers = 0;
    int display = 0, displays = 0;
    bool operator==(const SheetNumbers&) const = default;
};

// The part of a frame that one page shows. A long and wide crosstab is cut into one for each page.
struct PagePart {
    bool isWindow = true;  // as it is scrolled; else these positions, as the frame counts them
    grid::Span rows{}, columns{};
    SheetNumbers sheet = {};
    // What of a display stands there, too. Only the first of several sheets needs the title.
    bool hasTitle = true, hasScales = true, hasTotals = true;
    grid::Position row = grid::NoPosition;  // that a display of one row shows there; none: the current one
};

enum class Cursor : std::uint8_t {
    Arrow,
    DrillDown,
    DrillUp,
    DrillDownOrThrough,
    DrillThrough,
    ColumnWidth,
    RowHeight,
    Move,
    Text,
};

// What lies at a place.
struct Hit {
    enum class What : std::uint8_t {
        Nothing,
        Corner,   // between the headings
        Heading,  // `place` names it
        Cell,     // where `row` and `column` meet
        Edge,     // the end of the line or level that `place` names, to be dragged
        Content,  // anything else, which the frame tells apart by `part`
    };
    What what = What::Nothing;
    Frame* frame = nullptr;
    Rect area{};
    grid::Position row = grid::NoPosition, column = grid::NoPosition;
    grid::Place place{};
    int blank = 0;             // of the blanks behind a member, which one
    bool isLevelEdge = false;  // of a level of headings, not of a row or column
    int part = 0;
    Cursor cursor = Cursor::Arrow;
    int help = 0;

    explicit operator bool() const { return what != What::Nothing; }
};

struct Pointer {
    enum class Act : std::uint8_t { Press, Move, Release, DoubleClick, Menu };
    Act act = Act::Press;
    Point at;
    Qt::KeyboardModifiers keys{};
    Hit hit{};
};

struct Key {
    int key = 0;  // a Qt::Key
    Qt::KeyboardModifiers keys{};
    std::string text{};
};

// What is dragged over a page.
struct Dragged {
    std::variant<grid::Bundle, int> what;  // members, or a saved query by its key
    bool copies = false;
};

// Where a drag would land. `drop` does it, in one change.
struct DropOffer {
    grid::Place place{};
    grid::Insert how = grid::Insert::Replace;
    Rect mark{};  // a bar between two places, or a frame round what would be replaced
    std::function<grid::Outcome()> drop{};
    explicit operator bool() const { return drop != nullptr; }
};

enum class Direction : std::uint8_t { Across, Down };
struct Scrolling {
    std::int64_t place = 0, most = 0;  // of what lies before the part in sight
    int page = 0, step = 1;
};

// One window or page of a frame, laid out, its values fetched.
class Drawing {
  public:
    virtual ~Drawing() = default;
    virtual void draw(Surface& surface) const = 0;
    virtual Hit hit(Point) const { return {}; }
};

// How a frame gets its place: displays share the report's area, strips and a footer take the full width above and below
// it, a floating one lies over all. An object of another program lies among the displays, but only on paper and in the
// page view.
enum class Role : std::uint8_t { Display, Strip, Footer, Floating, Object };

class Frame {
  public:
    explicit Frame(Page& page) : page_(page) {}
    virtual ~Frame() = default;
    Frame(const Frame&) = delete;
    Frame& operator=(const Frame&) = delete;

    // Of a strip, which has the full width. What is higher than its share, in percent of the height that is left, is
    // cut.
    virtual int height(const Surface&, int /*width*/) const { return 0; }
    virtual int share() const { return 100; }
    // May ask the cube, and throws what it throws.
    virtual std::unique_ptr<Drawing> layOut(const Surface& surface, Rect room, const PagePart& part) = 0;
    virtual std::vector<PagePart> pages(const Surface&, Rect) { return {{}}; }

    // These two answer whether it was for them.
    virtual bool pointer(const Pointer&) { return false; }
    virtual bool key(const Key&) { return false; }
    virtual DropOffer drop(Point, const Dragged&) { return {}; }
    virtual std::vector<DropOffer> offers(const Dragged&) { return {}; }  // all in sight, from the top left on
    virtual std::string tip(const Hit&) const { return {}; }
    // Opens the field over the current heading.
    virtual bool editLabel(const std::string& /*typed*/) { return false; }
    // Of the current cell or heading, when it is in sight.
    virtual std::optional<Rect> currentPlace() const { return std::nullopt; }

    // One that shows the current row alone, as a pie does, says what its rows are then: "Display" or "Row". The window
    // leads from one to the next.
    virtual const char* shownOneByOne() const { return nullptr; }
    // In which words menus speak of the axes while it is active.
    virtual grid::AxisVocabulary vocabulary() const { return grid::AxisVocabulary::Crosstab; }
    // Whether totals stand among its members, where it has a say in that; else the report alone has.
    virtual std::optional<bool> showsTotals(grid::AxisId) const { return std::nullopt; }
    virtual void showTotals(grid::AxisId, bool) {}
    // How many measures it shows at once; the dimension line has a place for each.
    virtual std::size_t measures() const { return 1; }

    virtual Scrolling scrolling(Direction) const { return {}; }
    // To the row or column that lies nearest; or as far as told, as a wheel does.
    virtual void scrollTo(Direction, std::int64_t) {}
    virtual void scrollBy(Direction, int) {}

    // While something is dragged at `point`, so close to an edge or beyond it: what lies behind comes into sight.
    virtual bool scrollNear(Point, int /*close*/) { return false; }

    virtual void hear(grid::Hint, const grid::HintInfo&) {}

    // Each kind adds what it has to these.
    virtual void write(pugi::xml_node element) const { properties_.write(element); }
    virtual void read(pugi::xml_node element) { properties_.read(element); }

    const std::string& kind() const { return kind_; }
    Role role() const { return role_; }
    FrameProperties& properties() { return properties_; }
    const FrameProperties& properties() const { return properties_; }

  protected:
    Page& page() const { return page_; }

  private:
    friend class Page;
    Page& page_;
    std::string kind_;
    Role role_ = Role::Display;
    FrameProperties properties_;
};

struct Kind {
    std::string name;
    Role role = Role::Display;
    std::function<std::unique_ptr<Frame>(Page&)> make;
};

class Kinds {
  public:
    void add(Kind kind);  // takes the place of one with that name
    const Kind* find(std::string_view name) const;

  private:
    std::vector<std::unique_ptr<Kind>> kinds_;
};
Kinds& kinds();

}  // namespace page
