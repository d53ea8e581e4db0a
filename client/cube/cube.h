// An open cube: its connection to the data server, what has been read of it, and the report's dimension line.
//
//     DataServer server;                                   // runs while it lives
//     Cube sales(server, {.source = "/data/sales.mdc"});   // throws CubeError
//     for (Category line : sales.dimension("Products").root().children())
//         print(line.label(), line.children().size());
//     Found best = sales.run(SetQuery::children(drinks.id()).top(3, revenue.id()));
//
// This is the only road of the client to the data server. Whatever the server refuses throws CubeError; what isn't
// there is an empty answer. Ids are good while the cube is open; in files objects have names. A cube is used by one
// thread and stays where it is: its objects (entities.h) point to it.
#pragma once

#include <array>
#include <ctime>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "client/cube/cubeerror.h"
#include "client/cube/cubehost.h"
#include "client/cube/currency.h"
#include "client/cube/dataserver.h"
#include "client/cube/dimensionline.h"
#include "client/cube/drillthrough.h"
#include "client/cube/entities.h"
#include "client/cube/source.h"
#include "client/support/setquery.h"
#include "dataserver/util/value.h"

namespace cube {

struct CellFilter;
struct FilterMasks;

struct OpenRequest {
    std::string source = {};        // a path or connection string; empty: the host chooses
    CubeHost* host = nullptr;       // null: a run without a user. Outlives the cube
    std::string storedSource = {};  // what a report has stored; goes before `source`, for runs without a user
    // A cube that isn't there is looked for: in these folders, then with the user's help.
    bool findMissing = true;
    std::vector<std::string> folders = {};
    bool refresh = true;  // a part of another cube is taken anew when that one has changed
    // For programs that work through many reports on one cube: the connection stays open when the cube goes, and the
    // next one takes it (Cube::connection()). The caller closes it.
    bool keepConnection = false;
    QmdsConnection connection = 0;
};

// What the server of a cube lets its clients do.
struct Abilities {
    bool savesAsCube = false;  // Cube::extract
    bool drillsThrough = false;
    std::string drillMachine = {}, authenticator = {};
    bool needsReportConversion = false;
    std::array<std::uint32_t, 2> apiVersion = {27, 50};
};

// What a set query found, in the order that the query gives it.
struct Found {
    std::vector<QmdsId> ids;
    // On request: through which category each was reached first, 0 for none.
    std::vector<QmdsId> parents;
    // With them: how some were reached again, in the order of the server's walk. A query that ranks doesn't tell.
    struct OtherWay {
        QmdsId category, parent;
    };
    std::vector<OtherWay> otherWays = {};
};

// Texts one behind the other.
class TextBlock {
  public:
    std::size_t size() const { return ends_.size(); }
    std::string_view operator[](std::size_t index) const {
        const std::size_t begin = index == 0 ? 0 : ends_[index - 1];
        return std::string_view(bytes_).substr(begin, ends_[index] - begin);
    }
    void add(std::string_view text) {
        bytes_ += text;
        ends_.push_back(bytes_.size());
    }
    void reserve(std::size_t count) {
        constexpr std::size_t usualLength = 16;
        bytes_.reserve(count * usualLength);
        ends_.reserve(count);
    }

  private:
    std::string bytes_;
    std::vector<std::size_t> ends_;
};

// What read() shall tell of each category.
struct Wanted {
    std::vector<Text> texts = {};
    bool records = false;
};
struct CategoryRows {
    std::vector<QmdsCategory> records;  // all zeros for what the cube doesn't have
    std::vector<TextBlock> texts;       // in the order in which they were wanted
};

// Names to be looked up together. Codes are those of categories or measures.
struct Names {
    struct Code {
        std::uint32_t dimension;  // its place in `dimensions`
        std::string code;
    };
    std::vector<std::string> dimensions;
    std::vector<Code> codes;
};
struct Resolved {
    std::vector<QmdsId> dimensions, codes;  // 0 for what the cube lacks
};

// How the first of two categories lies to the second, over links of any kind.
enum class Relation : std::uint16_t { None = 0, Same = 1, Above = 2, Below = 4, Unrelated = 8 };

// A category that a client adds for as long as the cube is open. In a change, what is left out stays as it was.
struct AddedCategory {
    std::string code, name;
    std::optional<std::variant<std::vector<QmdsId>, support::SetQuery>> members;
};

// The currency in which a measure is shown, and the decimals of its format.
struct DisplayCurrency {
    QmdsId currency = 0;
    std::uint16_t decimals = 0;

    bool operator==(const DisplayCurrency&) const = default;
};

class Cube {
  public:
    Cube(const DataServer& server, const OpenRequest& request);
    ~Cube();
    Cube(const Cube&) = delete;
    Cube& operator=(const Cube&) = delete;

    // Opens a source in place of this one: the same cube, after its server went away or when it was built anew. Ids and
    // the dimension line are new then. When it fails, all is as it was; and so it is after goBack() with what this
    // gave.
    using Earlier = std::shared_ptr<void>;
    Earlier reopen(const DataServer& server, const OpenRequest& request);
    void goBack(const Earlier& earlier);

    const std::string& title() const;
    std::string description() const;
    std::optional<std::time_t> written() const;  // when its file was; nothing for a cube on a server
    Category currentPeriod() const;              // empty when it has none
    const Source& source() const;
    const Abilities& abilities() const;
    QmdsConnection connection() const;
    void keepConnection();  // open when the cube goes, as OpenRequest has it
    // Equal for two reports that show the same cube.
    const std::string& fingerprint() const;
    // Equal only while all ids mean the same: for the very same file, which nobody has written since. Empty where this
    // can't be known: for cubes on servers, with user classes, and while clients add categories.
    std::string idsMark() const;

    DimensionLine& line();
    const DimensionLine& line() const;

    // ---- Structure, in the cube's order. Read at the open, kept until it closes.
    const std::vector<Dimension>& dimensions() const;
    const std::vector<Level>& levels() const;
    const std::vector<Measure>& measures() const;
    const std::vector<Currency>& currencies() const;
    // By name; empty when there is none.
    Dimension dimension(std::string_view name) const;
    Dimension measureDimension() const;
    Level level(const Dimension& dimension, std::string_view code) const;
    // Which names a dimension's categories show from now on: ShortName, or else LongName.
    void showNames(const Dimension& dimension, Text names);

    // ---- Categories
    Category category(QmdsId id) const { return {*this, id}; }
    Category find(const Dimension& dimension, std::string_view code) const;
    Resolved resolve(const Names& names) const;
    // Of any length, in the cube's order.
    Categories children(QmdsId category, Link link = Link::Main) const;
    Categories parents(QmdsId category, Link link = Link::Main) const;
    // For many categories at once. Thousands go in one call.
    CategoryRows read(std::span<const QmdsId> ids, const Wanted& wanted) const;
    // The cache is emptied: to be called when the cube has got other categories.
    void forgetCategories();

    // Each category comes once, ties are kept, and the dimension line has no part.
    enum class Parents : bool { Unasked, Wanted };
    Found run(const support::SetQuery& query, Parents parents = Parents::Unasked) const;

    // ---- How categories lie in the tree, as the data server walks it
    Relation relation(QmdsId first, QmdsId second) const;
    // From the parent up to the target, 0 for the root; main links before alternate ones. Empty when none leads there.
    std::vector<QmdsId> path(QmdsId category, QmdsId target = 0) const;
    std::size_t depth(QmdsId category) const { return path(category).size(); }  // 0 for a root
    // So many steps up to a category above it; 0 when that isn't above it.
    std::size_t distance(QmdsId category, QmdsId above) const { return path(category, above).size(); }
    // Whether it is that category or lies below it by main links.
    bool isWithin(QmdsId category, QmdsId top) const;
    // The first one below a category with this long or short name, whatever its case; main links go first.
    Category findNamed(QmdsId below, std::string_view name) const;
    // Itself or the first one below it, for folders of measures; empty when there is none.
    Category firstMeasure(QmdsId category) const;

    // ---- Categories that the client adds. They hang below the root by an alternate link.
    bool takesCategories() const;
    Category add(const Dimension& dimension, const AddedCategory& category);
    void change(QmdsId added, const AddedCategory& category);
    void remove(QmdsId added);

    // ---- Cells, in the context of the dimension line
    // One value for each combination of an id from each list, the last list varying fastest.
    using Lists = std::vector<std::span<const QmdsId>>;
    std::vector<QmdsValue> values(const Lists& lists) const;
    // One value for each of `count` programs (dataserver/util/opcodes.h), which follow one another.
    std::vector<QmdsValue> values(std::span<const std::uint8_t> programs, std::uint32_t count) const;
    // Which rows and columns could go: see cellfilter.h.
    FilterMasks filter(const CellFilter& filter) const;
    // The object whose Text::Format tells how the cell is written; 0 when none does.
    QmdsId formatOf(std::span<const QmdsId> cell) const;

    DisplayCurrency displayCurrency(QmdsId measure) const;
    void setDisplayCurrency(QmdsId measure, DisplayCurrency shown);

    // ---- Behind and beyond the cells
    std::vector<DrillTarget> drillTargets(QmdsId measure, std::span<const QmdsId> cell) const;
    DrillLink drillLink(QmdsId measure, std::span<const QmdsId> cell, const DrillTarget& target) const;
    // Categories as a text that another program, or a new build of the cube, finds again. Decoded, 0 stands for what
    // the cube lacks.
    std::string encodeContext(std::span<const QmdsId> categories) const;
    std::vector<QmdsId> decodeContext(const std::string& context) const;
    // The part of the cube at these categories, at most one of each dimension, as a cube of its own. It replaces what
    // lies at the path when it is whole.
    void extract(std::span<const QmdsId> categories, const std::string& path) const;

  private:
    friend class Object;
    friend class Category;
    friend class Dimension;
    friend class Level;
    friend class Measure;
    friend class Currency;

    void setAdded(QmdsId& id, QmdsId dimension, const AddedCategory& category);

    void open(const DataServer& server, const OpenRequest& request);

    struct State;
    std::shared_ptr<State> state_;
};

}  // namespace cube
