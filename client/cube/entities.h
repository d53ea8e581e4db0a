// The objects of an open cube as plain values: a category, dimension, level, measure or currency is its id and its
// cube, nothing else. They are copied freely and compared by id, and the cube outlives them. An empty one (`if
// (!level)`) answers nothing: no text, no list, 0.
//
//     for (Category line : cube.dimension("Products").root().children())
//         print(line.label(), line.children().size());
//
// What they tell is read when it is asked for the first time and kept by the cube. For many categories at once,
// Cube::read() is quicker.
#pragma once

#include <compare>
#include <cstdint>
#include <iterator>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "dataserver/api/records.h"

namespace cube {

class Cube;
class Categories;
class Category;
class Dimension;
class Level;

using qmds::Link;

// A text of an object.
enum class Text : std::uint8_t {
    Label,  // as its dimension shows names: the short or the long one; the code where there is none
    Code,   // tells the categories of a dimension apart
    ShortName,
    LongName,
    Description,
    Format,  // of a measure's or calculated category's values
    Calculation,
};
inline constexpr unsigned TextCount = 7;

// What all of them have in common.
class Object {
  public:
    QmdsId id() const { return id_; }
    const Cube& cube() const { return *cube_; }
    explicit operator bool() const { return id_ != 0; }
    friend bool operator==(const Object& a, const Object& b) { return a.id_ == b.id_; }

    // Empty when it has no such text.
    std::string text(Text kind) const;
    std::string label() const { return text(Text::Label); }
    std::string code() const { return text(Text::Code); }

  protected:
    Object() = default;
    Object(const Cube& cube, QmdsId id) : cube_(id == 0 ? nullptr : &cube), id_(id) {}

    const Cube* cube_ = nullptr;
    QmdsId id_ = 0;
};

class Category : public Object {
  public:
    Category() = default;
    Category(const Cube& cube, QmdsId id) : Object(cube, id) {}

    // All zeros when the cube has no such category, or doesn't show it.
    QmdsCategory record() const;
    Dimension dimension() const;
    // By what its place in the tree is told: the category whose data it shares, else its first parent, else itself.
    Category anchor() const;
    Level level() const;  // empty for those of no level, as roots are

    Categories children(Link link = Link::Main) const;
    Categories parents(Link link = Link::Main) const;
    // Over both kinds of links, main ones first, each category once.
    Categories allChildren() const;
    Categories allParents() const;
    bool hasChildren(Link link = Link::Main) const;
    bool hasParents(Link link = Link::Main) const;

    // Those of the categories below it, from the top; and of those above it.
    std::vector<Level> levels() const;
    std::vector<Level> levelsAbove() const;
    // All ways from the top, by long names: "/All products/Drinks". None for a root.
    std::vector<std::string> paths() const;

    bool isRoot() const;
    // It hangs by alternate links only, beside the tree: relative periods, groups and added categories.
    bool isSpecial() const;
    bool isMeasure() const { return has(qmds::FlagMeasure); }
    bool isCalculated() const { return has(qmds::FlagCalculated); }
    bool isHidden() const { return has(qmds::FlagHidden); }
    bool isCurrentPeriod() const { return has(qmds::FlagCurrentPeriod); }
    bool isDebit() const { return has(qmds::FlagDebit); }
    bool hasDescription() const { return has(qmds::textFlag(4)); }

  private:
    bool has(std::uint32_t flag) const { return (record().flags & flag) != 0; }
};

class Dimension : public Object {
  public:
    Dimension() = default;
    Dimension(const Cube& cube, QmdsId id) : Object(cube, id) {}

    Category root() const;
    Category defaultCategory() const;  // the root where the cube has no other
    std::vector<Level> levels() const { return root().levels(); }
    bool isTime() const;
    bool isMeasures() const;

    // Which names its categories show: ShortName or LongName.
    Text shownNames() const;
};

class Level : public Object {
  public:
    Level() = default;
    Level(const Cube& cube, QmdsId id) : Object(cube, id) {}

    Dimension dimension() const;
    bool isUnique() const;  // the codes of its categories differ in the whole dimension
};

class Measure : public Object {
  public:
    Measure() = default;
    Measure(const Cube& cube, QmdsId id) : Object(cube, id) {}

    QmdsMeasure record() const;
    Category category() const;  // the measure as a category of the measures' dimension
    bool isCalculated() const;
    bool canBeConverted() const;  // into another currency
};

// A list of categories that doesn't change. Copies share it; it is a range of Category.
class Categories {
  public:
    class Iterator {
      public:
        using iterator_category = std::random_access_iterator_tag;
        using value_type = Category;
        using difference_type = std::ptrdiff_t;
        using pointer = void;
        using reference = Category;

        Iterator() = default;
        Iterator(const Cube* cube, const QmdsId* place) : cube_(cube), place_(place) {}

        Category operator*() const { return {*cube_, *place_}; }
        Category operator[](difference_type n) const { return {*cube_, place_[n]}; }
        Iterator& operator++() { return ++place_, *this; }
        Iterator& operator--() { return --place_, *this; }
        Iterator operator++(int) { return {cube_, place_++}; }
        Iterator operator--(int) { return {cube_, place_--}; }
        Iterator& operator+=(difference_type n) { return place_ += n, *this; }
        Iterator& operator-=(difference_type n) { return place_ -= n, *this; }
        friend Iterator operator+(Iterator i, difference_type n) { return i += n; }
        friend Iterator operator+(difference_type n, Iterator i) { return i += n; }
        friend Iterator operator-(Iterator i, difference_type n) { return i -= n; }
        friend difference_type operator-(Iterator a, Iterator b) { return a.place_ - b.place_; }
        friend bool operator==(Iterator a, Iterator b) { return a.place_ == b.place_; }
        friend auto operator<=>(Iterator a, Iterator b) { return a.place_ <=> b.place_; }

      private:
        const Cube* cube_ = nullptr;
        const QmdsId* place_ = nullptr;
    };

    Categories() = default;
    Categories(const Cube& cube, std::vector<QmdsId> ids);
    using Ids = std::shared_ptr<const std::vector<QmdsId>>;  // null for an empty list
    Categories(const Cube& cube, Ids ids) : cube_(&cube), ids_(std::move(ids)) {}

    // Good as long as the list, so that of a passing one can't be asked for.
    std::span<const QmdsId> ids() const&& = delete;
    std::span<const QmdsId> ids() const& { return ids_ ? std::span(*ids_) : std::span<const QmdsId>(); }
    std::size_t size() const { return ids().size(); }
    bool empty() const { return size() == 0; }
    bool contains(const Category& category) const;
    Category operator[](std::size_t index) const { return {*cube_, ids()[index]}; }
    Category front() const { return empty() ? Category() : (*this)[0]; }
    Iterator begin() const { return {cube_, ids().data()}; }
    Iterator end() const { return {cube_, ids().data() + size()}; }

  private:
    const Cube* cube_ = nullptr;
    Ids ids_;
};

}  // namespace cube
