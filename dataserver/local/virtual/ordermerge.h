// Makes one order out of several lists of ids that know only parts of it, such as the children that each member of a
// virtual cube has below a category.
//
// What stands behind another id in any list stands behind it in the result. Where lists contradict one another, the id
// goes first that waits for the fewest others; of several the one that waits for the earliest list. Else ids come in
// the order in which they were first seen.
#pragma once

#include <cstddef>
#include <cstdint>
#include <set>
#include <span>
#include <tuple>
#include <unordered_map>
#include <vector>

namespace local {

class OrderMerge {
  public:
    struct Item {
        std::uint32_t id = 0;
        bool hidden = false;      // has its place in the order but isn't given, unless another list has it open
        std::uint32_t value = 0;  // the caller's; the first one stays
    };
    struct Order {
        std::vector<Item> items;
        bool contradicted = false;
    };

    // Each id at most once.
    void add(std::span<const Item> list);
    void add(std::span<const std::uint32_t> ids);

    // The merged order. Uses up what was added.
    Order take();

  private:
    struct Edge {
        std::uint32_t other;  // vertex
        std::uint32_t list;   // the last one that has it
    };
    struct Vertex {
        Item item;
        std::vector<Edge> before, after;
        std::uint32_t waitsFor = 0;  // vertices before it that weren't released yet
        std::size_t oldest = 0;      // of `before`, which is then in the order of its lists
    };
    // In which order contradictions are resolved.
    using Claim = std::tuple<std::uint32_t, std::uint32_t, std::uint32_t>;

    std::uint32_t vertexOf(const Item& item);
    void connect(std::uint32_t from, std::uint32_t to);
    Claim claimOf(std::uint32_t vertex);
    void beginClaims();
    void release(std::uint32_t vertex);
    void makeReady(std::uint32_t vertex);

    std::vector<Vertex> vertices_;
    std::unordered_map<std::uint32_t, std::uint32_t> places_;
    std::uint32_t lists_ = 0;

    std::set<std::uint32_t> ready_;
    std::set<Claim> claims_;  // of the vertices that wait, from the first contradiction on
    bool claiming_ = false;
};

}  // namespace local

// The same for callers in C: begin, add lists, take the order. `values` is null or has one for each id, alike in all
// calls; the last call frees the context in any case and gives arrays from malloc. All return an error number, Cycle
// when the lists contradicted one another; the order stands all the same.
extern "C" {
std::uint16_t vdvm3TopologicalSortInitial(void** context);
std::uint16_t vdvm3TopologicalSort(void* context, const std::uint32_t* ids, const std::uint32_t* values,
                                   std::int32_t count);
std::uint16_t vdvm3TopologicalSortTerminal(void* context, std::uint32_t** ids, std::uint32_t** values,
                                           std::uint32_t* count);
}
