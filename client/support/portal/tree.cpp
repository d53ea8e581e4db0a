/*
 * Finds and changes nodes by path, and turns trees into bytes, back again, and into text for logs.
 * Writing recurses through the branches and appends to the caller's vector. Reading takes single
 * bytes from a buffer that the source refills, and builds the tree with a stack of open branches
 * instead of recursion. What is read is charged against left_, which read() sets anew for each
 * tree. Writer and reader must agree on the records, the order of their fields and the form of
 * long lengths.
 */
#include "client/support/portal/tree.h"

#include <algorithm>
#include <cstdlib>

namespace support {

namespace {

enum Record : std::uint32_t { BranchBegins = 1, BranchEnds, NumberValue, TextValue, BytesValue, TreeEnds };

constexpr std::string_view Format = "ATFormat2";
// The highest 2-byte length, which therefore announces that 4 bytes of length follow.
constexpr std::uint32_t LongText = 0xFFFF;
constexpr std::size_t MostLevels = 100, MostMemory = 16 << 20;
// What a node is charged besides its name and content: its entry in the map, and four pointers for
// the map's bookkeeping.
constexpr std::size_t NodeSize = sizeof(Tree::Branch::value_type) + 4 * sizeof(void*);

// The next name of a path, which loses it; empty at the end.
std::string_view takeName(std::string_view& path) {
    constexpr std::string_view separators = ".{}";
    // "a{b}" gives "a" and leaves "{b}", then "b" and leaves "}", then an empty name. When only
    // separators are left the search finds nothing, and min() turns that into the whole length.
    path.remove_prefix(std::min(path.find_first_not_of(separators), path.size()));
    const std::string_view name = path.substr(0, path.find_first_of(separators));
    path.remove_prefix(name.size());
    return name;
}

}  // namespace

// ---- Nodes

Tree& Tree::operator[](std::string_view path) {
    Tree* node = this;
    for (std::string_view name; !(name = takeName(path)).empty();) {
        // The whole node is replaced, so its mark and tag go with the value. A new Tree holds an
        // empty branch, which the next line needs.
        if (!std::holds_alternative<Branch>(node->value)) *node = Tree();
        node = &std::get<Branch>(node->value).try_emplace(std::string(name)).first->second;
    }
    return *node;
}

const Tree* Tree::find(std::string_view path) const {
    const Tree* node = this;
    for (std::string_view name; !(name = takeName(path)).empty();) {
        const auto* const branch = std::get_if<Branch>(&node->value);
        if (branch == nullptr) return nullptr;
        const auto child = branch->find(name);
        if (child == branch->end()) return nullptr;
        node = &child->second;
    }
    return node;
}

void Tree::remove(std::string_view path) {
    Tree* node = this;
    for (std::string_view name = takeName(path); !name.empty();) {
        auto* const branch = std::get_if<Branch>(&node->value);
        if (branch == nullptr) return;
        const auto child = branch->find(name);
        if (child == branch->end()) return;
        // Read ahead, because only the node of the last name is erased; those before it are walked
        // through. An empty path removes nothing.
        name = takeName(path);
        if (name.empty())
            branch->erase(child);
        else
            node = &child->second;
    }
}

std::int32_t Tree::number(std::string_view path, std::int32_t fallback) const {
    if (const auto* number = get<std::int32_t>(path)) return *number;
    const auto* const text = get<std::string>(path);
    // A text without leading digits gives 0, not the fallback; that is for a missing node, a
    // branch or bytes.
    return text ? static_cast<std::int32_t>(std::strtol(text->c_str(), nullptr, 10)) : fallback;
}

// ---- Writing

namespace {

class TreeWriter {
  public:
    TreeWriter(std::vector<std::uint8_t>& stream, bool onlyMarked) : stream_(stream), onlyMarked_(onlyMarked) {}

    void text(std::string_view text) {
        const auto size = static_cast<std::uint32_t>(text.size());
        // 70000 is written as FFFF 00011170, and 65535 as FFFF 0000FFFF, since its own 2 bytes
        // would announce a long length.
        number(std::min(size, LongText), 2);
        if (size >= LongText) number(size, 4);
        stream_.insert(stream_.end(), text.begin(), text.end());
    }
    void number(std::uint32_t number, int width) {
        for (int shift = 8 * (width - 1); shift >= 0; shift -= 8)
            stream_.push_back(static_cast<std::uint8_t>(number >> shift));
    }

    void node(std::string_view name, const Tree& tree) {
        const auto* const branch = std::get_if<Tree::Branch>(&tree.value);
        if (branch == nullptr) return value(name, tree);
        begin(BranchBegins, name);
        forEachChild(*branch, [this](std::string_view childName, const Tree& child) { node(childName, child); });
        // Carries an empty name, because the reader takes a name behind this record as well.
        begin(BranchEnds, "");
    }

  private:
    void begin(Record record, std::string_view name) {
        number(record, 2);
        text(name);
    }
    void value(std::string_view name, const Tree& tree) {
        // Bytes come before the test for marks, so onlyMarked doesn't leave them out. Their record
        // has no mark or tag, and a tag set on them isn't written.
        if (const auto* bytes = std::get_if<Tree::Bytes>(&tree.value)) {
            begin(BytesValue, name);
            number(static_cast<std::uint32_t>(bytes->size()), 4);
            stream_.insert(stream_.end(), bytes->begin(), bytes->end());
            return;
        }
        if (onlyMarked_ && !tree.marked) return;
        if (const auto* value = std::get_if<std::int32_t>(&tree.value)) {
            begin(NumberValue, name);
            number(static_cast<std::uint32_t>(*value), 4);
        } else {
            begin(TextValue, name);
            text(std::get<std::string>(tree.value));
        }
        number(tree.marked ? 1 : 0, 2);
        text(tree.tag);
    }

    std::vector<std::uint8_t>& stream_;
    bool onlyMarked_;
};

}  // namespace

void appendTree(std::vector<std::uint8_t>& stream, const Tree& tree, bool onlyMarked) {
    TreeWriter writer(stream, onlyMarked);
    writer.text(Format);
    writer.node("", tree);
    // A single value ends by its own lengths; in a branch the reader goes on until this record.
    if (std::holds_alternative<Tree::Branch>(tree.value)) writer.number(TreeEnds, 2);
}

// ---- Reading

TreeReader::TreeReader(std::span<const std::uint8_t> bytes)
    : source_([bytes](std::span<std::uint8_t> buffer) mutable {
          const std::size_t count = std::min(buffer.size(), bytes.size());
          if (count == 0) throw StreamError(StreamFault::DataEnded, "The message ends too early");
          std::copy_n(bytes.begin(), count, buffer.begin());
          bytes = bytes.subspan(count);
          return count;
      }) {}

std::uint8_t TreeReader::byte() {
    constexpr std::size_t blockSize = 16 << 10;
    if (next_ == buffer_.size()) {
        buffer_.resize(blockSize);
        // Cut to what the source gave. That must be at least one byte, because the buffer is
        // indexed below without another check. Bytes behind the end of one tree stay here for the
        // next read().
        buffer_.resize(source_(buffer_));
        next_ = 0;
    }
    return buffer_[next_++];
}

std::uint32_t TreeReader::number(int width) {
    std::uint32_t number = 0;
    for (int i = 0; i < width; ++i) number = number << 8 | byte();
    return number;
}

// Takes a part of what the tree may need.
void TreeReader::use(std::size_t size) {
    // Compared before subtracting, so that left_ can't wrap around.
    if (size > left_) throw StreamError(StreamFault::Malformed, "The server's answer is larger than 16 MB");
    left_ -= size;
}

template <class Container>
Container TreeReader::block(std::size_t size) {
    // Charged first: a length of FFFFFFFF fails here, before any of its bytes is read.
    use(size);
    Container bytes;
    // Grows with what comes, not with what was announced.
    for (; size > 0; --size) bytes.push_back(static_cast<typename Container::value_type>(byte()));
    return bytes;
}

std::string TreeReader::text() {
    std::uint32_t size = number(2);
    if (size == LongText) size = number(4);
    return block<std::string>(size);
}

Tree TreeReader::value(std::uint32_t record) {
    Tree tree;
    switch (record) {
        case NumberValue:
            tree.value = static_cast<std::int32_t>(number(4));
            break;
        case TextValue:
            tree.value = text();
            break;
        case BytesValue:
            return block<Tree::Bytes>(number(4));
        default:
            throw StreamError(StreamFault::Malformed,
                              "The server's answer has an unknown record " + std::to_string(record));
    }
    tree.marked = number(2) != 0;
    tree.tag = text();
    // A tag "null" is taken for none.
    if (tree.tag == "null") tree.tag.clear();
    return tree;
}

void TreeReader::readBranch(Tree& root) {
    std::vector<Tree*> path{&root};
    for (std::uint32_t record; (record = number(2)) != TreeEnds;) {
        const std::string name = text();
        if (record == BranchEnds) {
            // The root's own end arrives while only the root is open and is passed over; the loop
            // ends with the record for the end of the tree.
            if (path.size() > 1) path.pop_back();
            continue;
        }
        use(NodeSize);
        // The pointers in `path` stay valid because a map doesn't move its nodes. A name that
        // comes twice replaces the earlier child, which is no longer open.
        Tree& child = std::get<Tree::Branch>(path.back()->value)[name];
        child = record == BranchBegins ? Tree() : value(record);
        if (record != BranchBegins) continue;
        if (path.size() == MostLevels)
            throw StreamError(StreamFault::Malformed, "The server's answer is more than 100 levels deep");
        path.push_back(&child);
    }
}

Tree TreeReader::read() {
    left_ = MostMemory;
    // The length is compared first, so a wrong one fails without reading on.
    if (number(2) != Format.size() || block<std::string>(Format.size()) != Format)
        throw StreamError(StreamFault::Malformed, "The server's answer is no message");
    const std::uint32_t record = number(2);
    // The root's name is read to get past it, and dropped.
    text();
    if (record != BranchBegins) return value(record);
    Tree root;
    readBranch(root);
    return root;
}

// ---- For logs

namespace {

void appendLines(std::string& text, std::size_t depth, std::string_view name, const Tree& tree) {
    constexpr std::size_t widest = 77;
    // Two blanks a level, up to 77: from level 39 on the indent stays the same.
    const std::string indent(std::min(2 * depth, widest), ' ');
    if (const auto* branch = std::get_if<Tree::Branch>(&tree.value)) {
        const auto line = [&](const char* begin) {
            if (!name.empty()) text += indent + begin + std::string(name) + ">\n";
        };
        line("<");
        forEachChild(*branch, [&](std::string_view childName, const Tree& child) {
            // The root has no name, hence no line of its own, and its children aren't indented.
            appendLines(text, name.empty() ? depth : depth + 1, childName, child);
        });
        line("</");
        return;
    }
    const char* const mark = tree.marked ? "(S)\n" : "(A)\n";
    text += indent + std::string(name);
    if (const auto* number = std::get_if<std::int32_t>(&tree.value))
        text += "=IN," + std::to_string(*number) + mark;
    else if (const auto* value = std::get_if<std::string>(&tree.value))
        text += "=TX," + *value + mark;
    else if (const auto* bytes = std::get_if<Tree::Bytes>(&tree.value))
        text += "=BB," + std::to_string(bytes->size()) + "\n" + std::string(bytes->begin(), bytes->end());
}

}  // namespace

std::string treeText(const Tree& tree) {
    std::string text = "AttributeTree0001\n";
    // A single value of 5 gives "=IN,5(A)" between the first line and "end".
    appendLines(text, 0, "", tree);
    return text + "end\n";
}

}  // namespace support
