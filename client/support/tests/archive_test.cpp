/*
 * Writes single values and whole trees of objects with ArchiveWriter, compares the bytes, and has
 * ArchiveReader take them apart again. Trees pass through two mirrored helpers: write() recurses
 * inside the callback of putObject(), and read() recurses inside that of getObject(), so both must
 * handle count and children in the same order. What read() returns is a short text that shows the
 * nesting and the shared objects. Bytes that are cut short have to end in a BytesError, while
 * changed ones may also still be readable.
 */
#include "client/support/archive.h"

#include <functional>
#include <random>

#include <gmock/gmock.h>

namespace support {
namespace {

using Bytes = std::vector<std::uint8_t>;

Bytes written(const std::function<void(ArchiveWriter&)>& write) {
    ArchiveWriter writer;
    write(writer);
    return std::move(writer).bytes();
}

// Below 255 the length is one byte. From 255 on, 0xFF leads two bytes, low one first, so 65533
// (0xFFFD) is FF FD FF. 65534 would still fit into two, but already takes the form with four.
TEST(Archive, LengthsGrowWithTheText) {
    const struct {
        std::size_t size;
        Bytes length;
    } texts[] = {{0, {0}},
                 {254, {0xFE}},
                 {255, {0xFF, 0xFF, 0}},
                 {65533, {0xFF, 0xFD, 0xFF}},
                 {65534, {0xFF, 0xFF, 0xFF, 0xFE, 0xFF, 0, 0}},
                 {65535, {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0, 0}}};
    for (const auto& [size, length] : texts) {
        const std::string text(size, 'a');
        const Bytes bytes = written([&](ArchiveWriter& writer) { writer.putText(text); });
        ASSERT_EQ(bytes.size(), length.size() + size);
        EXPECT_EQ(Bytes(bytes.begin(), bytes.begin() + static_cast<std::ptrdiff_t>(length.size())), length);
        EXPECT_EQ(ArchiveReader(bytes).getText(), text);
    }
    // Counts have no one-byte form, and here 65534 still fits into two bytes; only 65535 is kept
    // as the mark for four more.
    EXPECT_EQ(written([](ArchiveWriter& writer) { writer.putCount(65534); }), (Bytes{0xFE, 0xFF}));
    EXPECT_EQ(written([](ArchiveWriter& writer) { writer.putCount(65535); }), (Bytes{0xFF, 0xFF, 0xFF, 0xFF, 0, 0}));
}

TEST(Archive, ASchemaIsReadOnlyWhereOneStands) {
    const Bytes bytes = written([](ArchiveWriter& writer) { writer.putSchema(16); });
    EXPECT_EQ(bytes, (Bytes{'Q', '5', '0', 'D', 16, 0, 0, 0}));
    EXPECT_EQ(ArchiveReader(bytes).getSchema(), 16);
    const Bytes others[] = {{'Q', '5', '0', 'C', 16, 0, 0, 0}, {'Q', '5'}, {}};
    // A failed look must not move the reader, whether the letters differ, the bytes end early or
    // there are none, so that the caller can read on from the same place.
    for (const Bytes& other : others) {
        ArchiveReader reader(other);
        EXPECT_EQ(reader.getSchema(), ArchiveReader::NoSchema);
        EXPECT_EQ(reader.position(), 0u);
    }
}

// A tree whose nodes may also stand in several places.
struct Node {
    std::string className;
    std::vector<const Node*> below;
};

void write(ArchiveWriter& writer, const Node* node) {
    // The callback follows the pointer, so it must not run for null. Objects are told apart by
    // address, not by contents.
    writer.putObject(node, node ? node->className : "", 3, [&] {
        writer.putCount(static_cast<std::uint32_t>(node->below.size()));
        for (const Node* each : node->below) write(writer, each);
    });
}

// "A(B() #4 -)": contents in brackets, objects that were there before by number, "-" for none.
std::string read(ArchiveReader& reader) {
    std::string text;
    const std::uint32_t number = reader.getObject([&](std::string_view className, std::uint16_t schema) {
        text = schema == 3 ? "" : "?";
        text += std::string(className) + "(";
        for (std::uint32_t count = reader.getCount(2); count > 0; --count) text += read(reader);
        text += ")";
    });
    // The callback adds at least the brackets, so an empty text means that it did not run: the
    // object is null, or was read before.
    if (!text.empty()) return text;
    return number == 0 ? "-" : "#" + std::to_string(number);
}

TEST(Archive, ObjectsStandOnceAndClassesAreNamedOnce) {
    const Node leaf{"Leaf", {}}, other{"Leaf", {}};
    const Node root{"Root", {&leaf, nullptr, &other, &leaf}};
    const Bytes bytes = written([&](ArchiveWriter& writer) { write(writer, &root); });
    // Classes and objects share one count, and null takes no number. The second leaf equals the
    // first but has its own address, so it is object 5; its class is named by 3 with the top bit
    // set, 0x8003.
    EXPECT_EQ(bytes, (Bytes{0xFF, 0xFF, 3, 0, 4, 0, 'R', 'o', 'o', 't', 4, 0,  // class 1, object 2
                            0xFF, 0xFF, 3, 0, 4, 0, 'L', 'e', 'a', 'f', 0, 0,  // class 3, object 4
                            0,    0,                                           //
                            3,    0x80, 0, 0,                                  // object 5
                            4,    0}));
    ArchiveReader reader(bytes);
    EXPECT_EQ(read(reader), "Root(Leaf()-Leaf()#4)");
    EXPECT_EQ(reader.left(), 0u);
}

TEST(Archive, ManyObjectsHaveLongNumbers) {
    // The vector has its full size from the start, so the pointers that the root takes stay good.
    const std::vector<Node> leaves(40000, Node{"Leaf", {}});
    Node root{"Root", {}};
    for (const Node& leaf : leaves) root.below.push_back(&leaf);
    root.below.push_back(&leaves.back());
    const Bytes bytes = written([&](ArchiveWriter& writer) { write(writer, &root); });
    const Bytes end(bytes.end() - 6, bytes.end());
    // With class 1, root 2 and class 3, the leaves are 4 to 40003. That is above 0x7FFF, where the
    // top bit would read as a class mark, so FF 7F leads a number of four bytes.
    EXPECT_EQ(end, (Bytes{0xFF, 0x7F, 0x43, 0x9C, 0, 0}));  // 40,003
    ArchiveReader reader(bytes);
    EXPECT_TRUE(read(reader).ends_with("Leaf()#40003)"));
}

TEST(Archive, DamageIsToldWithItsPlace) {
    const Node leaf{"Leaf", {}};
    const Node root{"Root", {&leaf, &leaf}};
    const Bytes sound = written([&](ArchiveWriter& writer) { write(writer, &root); });
    for (std::size_t size = 0; size < sound.size(); ++size) {
        ArchiveReader reader({sound.data(), size});
        EXPECT_THROW(read(reader), BytesError) << size;
    }
    // The fixed seed makes each run damage the same bytes.
    std::mt19937 random(7);
    for (int round = 0; round < 20000; ++round) {
        Bytes damaged = sound;
        for (int changes = 1 + static_cast<int>(random() % 3); changes > 0; --changes)
            damaged[random() % damaged.size()] = random() % 2 == 0 ? 0xFF : static_cast<std::uint8_t>(random());
        ArchiveReader reader(damaged);
        try {
            read(reader);
        } catch (const BytesError& error) {
            EXPECT_LE(error.position(), damaged.size());
            EXPECT_THAT(error.what(), testing::HasSubstr("at byte " + std::to_string(error.position())));
        }
    }
    // An object within an object within an object, without end.
    Bytes deep = {0xFF, 0xFF, 3, 0, 1, 0, 'A', 1, 0};
    // Each step is an object of class 1 with one child. read() recurses for each and has no limit
    // of its own, so the reader must throw before the stack runs out.
    for (int i = 0; i < 100000; ++i) deep.insert(deep.end(), {1, 0x80, 1, 0});
    ArchiveReader reader(deep);
    EXPECT_THROW(read(reader), BytesError);
}

}  // namespace
}  // namespace support
