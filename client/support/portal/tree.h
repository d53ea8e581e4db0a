// Small typed documents: named branches with numbers, texts and bytes. Portals are asked and answer in them.
//
//     Tree settings;
//     settings["SRV.Publish.PortalType"] = 2;
//     settings.number("SRV.Publish.PortalType", 0);
//
// Paths are split at ".", "{" and "}"; empty names in them are passed over.
//
// A stream of a tree: the text "ATFormat2", then records, each with a number and a name. Numbers have their highest
// byte first; a text has its length before it, in 2 bytes, or FFFF and 4 bytes.
//
//   1  begin of a branch          4  text: text, mark (2), tag
//   2  its end                    5  bytes: length (4), bytes
//   3  number: value (4), mark (2), tag (text)
//   6  end of the tree, without a name; not behind a single value
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "client/support/portal/socket.h"

namespace support {

struct Tree {
    using Branch = std::map<std::string, Tree, std::less<>>;
    using Bytes = std::vector<std::uint8_t>;

    std::variant<Branch, std::int32_t, std::string, Bytes> value;
    bool marked = false;
    std::string tag;  // empty: none

    Tree() = default;
    Tree(std::int32_t number) : value(number) {}
    Tree(std::string text) : value(std::move(text)) {}
    Tree(const char* text) : value(std::string(text)) {}
    Tree(Bytes bytes) : value(std::move(bytes)) {}

    // The node at a path, which is made when it isn't there. A value in the way becomes a branch.
    Tree& operator[](std::string_view path);
    const Tree* find(std::string_view path) const;
    void remove(std::string_view path);

    // What stands at a path, when it is of that kind; else null.
    template <class Kind>
    const Kind* get(std::string_view path) const {
        const Tree* const node = find(path);
        return node ? std::get_if<Kind>(&node->value) : nullptr;
    }
    // Texts count by the digits that they begin with.
    std::int32_t number(std::string_view path, std::int32_t fallback) const;

    bool operator==(const Tree&) const = default;
};

// The values of a branch, then its branches, each by name: the order in which trees are written.
template <class Visit>
void forEachChild(const Tree::Branch& branch, Visit&& visit) {
    for (const bool branches : {false, true})
        for (const auto& [name, child] : branch)
            if (std::holds_alternative<Tree::Branch>(child.value) == branches) visit(name, child);
}

// onlyMarked: leaves out numbers and texts without a mark.
void appendTree(std::vector<std::uint8_t>& stream, const Tree& tree, bool onlyMarked = false);

// Reads trees that follow one another. Nothing in them is believed: a tree has at most 100 levels and takes at most 16
// MB of memory, else a StreamError ends the reading.
class TreeReader {
  public:
    // Gives the next bytes, one at least; throws when there are none.
    using Source = std::function<std::size_t(std::span<std::uint8_t> buffer)>;

    explicit TreeReader(Source source) : source_(std::move(source)) {}
    explicit TreeReader(std::span<const std::uint8_t> bytes);  // must outlive it

    Tree read();

  private:
    std::uint8_t byte();
    std::uint32_t number(int width);
    template <class Container>
    Container block(std::size_t size);
    std::string text();
    Tree value(std::uint32_t record);
    void readBranch(Tree& root);
    void use(std::size_t size);

    Source source_;
    std::vector<std::uint8_t> buffer_;
    std::size_t next_ = 0;  // in the buffer
    std::size_t left_ = 0;  // what the tree that is being read may still take
};

// For logs: a line for each node.
std::string treeText(const Tree& tree);

}  // namespace support
