// The categories of a cube as its queries see them: records, children and parents over main and alternate links,
// dynamic categories included. What was read once is kept, and what is handed out stays valid until clear().
#pragma once

#include <array>
#include <memory_resource>
#include <optional>
#include <span>
#include <unordered_map>
#include <vector>

#include "dataserver/api/process.h"
#include "dataserver/api/query/result.h"

namespace qmds::api {

enum class Direction : std::uint8_t { Down, Up };

class CategoryTree : public ConnectionState {
  public:
    static constexpr Feature feature = Feature::CategoryTree;
    explicit CategoryTree(Connection& connection) : connection_(connection) {}

    using Ids = std::span<const QmdsId>;

    // A category with what has been read of it.
    class Node {
      public:
        bool onPath = false;  // of the walk that is under way

      private:
        friend class CategoryTree;
        std::optional<QmdsCategory> record_;
        std::array<std::optional<Ids>, 4> relatives_;  // by direction and kind of link
    };

    Node& node(QmdsId id) { return nodes_[id]; }
    Result<const QmdsCategory*> record(QmdsId id);
    // Direct relatives, in the cube's order.
    Result<Ids> relatives(QmdsId id, Direction direction, Link link);
    Result<Ids> children(QmdsId id, Link link = Link::Main) { return relatives(id, Direction::Down, link); }
    Result<Ids> parents(QmdsId id, Link link = Link::Main) { return relatives(id, Direction::Up, link); }
    // Whether one category of a dimension lies above another, or is it.
    Result<bool> isAbove(QmdsId upper, QmdsId lower);

    int runs = 0;  // queries under way, one within another; while there are any, nothing may be cleared
    std::size_t size() const { return nodes_.size(); }
    void clear();

  private:
    Result<> readRelatives(QmdsId id, Direction direction, Link link, std::vector<QmdsId>& ids);

    Connection& connection_;
    std::unordered_map<QmdsId, Node> nodes_;
    std::pmr::monotonic_buffer_resource lists_;
    std::vector<QmdsId> buffer_;
};

}  // namespace qmds::api
