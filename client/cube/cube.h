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

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "client/cube/cubeerror.h"
#include "client/cube/cubehost.h"
#include "client/cube/dimensionline.h"
#include "client/cube/entities.h"
#include "client/cube/source.h"
#include "dataserver/util/value.h"

namespace support {
class SetQuery;
}

namespace cube {

// The data server of this process. Several may live at once.
class DataServer {
  public:
    DataServer();
    ~DataServer();
    DataServer(const DataServer&) = delete;
    DataServer& operator=(const DataServer&) = delete;

    std::uint32_t client() const { return client_; }
    // Whether this installation reaches cubes on servers only.
    bool isRemoteOnly() const { return remoteOnly_; }

  private:
    std::uint32_t client_ = 0;
    bool remoteOnly_ = false;
};

struct OpenRequest {
    std::string source = {};   // a path or connection string
    CubeHost* host = nullptr;  // null: a run without a user. Outlives the cube
};

// What a set query found, in the order that the query gives it.
struct Found {
    std::vector<QmdsId> ids;
    std::vector<QmdsId> parents;  // on request: through which category each was reached; 0 for none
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
    void reserve(std::size_t count) { ends_.reserve(count); }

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

class Cube {
  public:
    Cube(const DataServer& server, const OpenRequest& request);
    ~Cube();
    Cube(const Cube&) = delete;
    Cube& operator=(const Cube&) = delete;

    const std::string& title() const;
    const Source& source() const;
    // Equal for two reports that show the same cube.
    const std::string& fingerprint() const;

    DimensionLine& line();
    const DimensionLine& line() const;

    // ---- Structure, in the cube's order. Read at the open, kept until it closes.
    const std::vector<Dimension>& dimensions() const;
    const std::vector<Level>& levels() const;
    const std::vector<Measure>& measures() const;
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

    // ---- Cells, in the context of the dimension line
    // One value for each combination of an id from each list, the last list varying fastest.
    using Lists = std::vector<std::span<const QmdsId>>;
    std::vector<QmdsValue> values(const Lists& lists) const;
    // One value for each of `count` programs (dataserver/util/opcodes.h), which follow one another.
    std::vector<QmdsValue> values(std::span<const std::uint8_t> programs, std::uint32_t count) const;

  private:
    friend class Object;
    friend class Category;
    friend class Dimension;
    friend class Level;
    friend class Measure;

    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace cube
