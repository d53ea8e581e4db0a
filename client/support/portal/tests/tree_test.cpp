/*
 * Checks the tree from three sides: paths on nodes in memory, the exact bytes of a stream, and
 * what the reader does with good and damaged streams. streamOf writes a tree and withFormat builds
 * the expected bytes, so that the two can be compared whole. The last test feeds the reader broken
 * streams and asks for the kind of error.
 */
#include "client/support/portal/tree.h"

#include <random>

#include <gtest/gtest.h>

namespace support {
namespace {

using Bytes = Tree::Bytes;

Bytes streamOf(const Tree& tree, bool onlyMarked = false) {
    Bytes stream;
    appendTree(stream, tree, onlyMarked);
    return stream;
}
Bytes withFormat(const Bytes& records) {
    // The length 11 is given because the text begins with a zero byte, where a plain C string
    // would end: 2 bytes of length and 9 letters. The literal is in two pieces so that the "A"
    // isn't read as another hex digit.
    const std::string format(
        "\0\x09"
        "ATFormat2",
        11);
    Bytes stream(format.begin(), format.end());
    stream.insert(stream.end(), records.begin(), records.end());
    return stream;
}

TEST(Tree, PathsMakeAndFindNodes) {
    Tree tree;
    tree["a"] = 1;
    tree["a.b"] = "42x";  // the number is in the way
    tree["c..d{e}"] = Bytes{1, 2};
    // "42x" counts as 42. Bytes aren't read as a number, so "c.d.e" gives the fallback 7, as does
    // "a.b.c", which would lead through a text.
    EXPECT_EQ(tree.number("a{b}", 0), 42);
    EXPECT_EQ(tree.number("c.d.e", 7), 7);
    EXPECT_EQ(tree.number("a.b.c", 7), 7);
    EXPECT_EQ(*tree.get<Bytes>("c.d.e"), (Bytes{1, 2}));
    EXPECT_EQ(tree.get<std::int32_t>("a.b"), nullptr);
    EXPECT_EQ(tree.find(""), &tree);
    // A path that isn't there changes nothing; removing "c.d" leaves "c" as an empty branch.
    tree.remove("c.d.x");
    tree.remove("c.d");
    EXPECT_TRUE(tree.find("c"));
    EXPECT_FALSE(tree.find("c.d"));
}

TEST(Tree, StandsInAStreamByteForByte) {
    EXPECT_EQ(streamOf({}), withFormat({0, 1, 0, 0, 0, 2, 0, 0, 0, 6}));
    Tree tree;
    tree["b.x"] = 1;
    tree["c"] = 5;
    tree["d"] = "t";
    tree["d"].marked = true;
    tree["d"].tag = "n";
    // "b" sorts first but comes last, because the values of a branch are written before its
    // branches.
    EXPECT_EQ(streamOf(tree), withFormat({0, 1, 0, 0,                                                    //
                                          0, 3, 0, 1, 'c', 0, 0, 0,   5, 0,   0, 0, 0,                   //
                                          0, 4, 0, 1, 'd', 0, 1, 't', 0, 1,   0, 1, 'n',                 //
                                          0, 1, 0, 1, 'b', 0, 3, 0,   1, 'x', 0, 0, 0,   1, 0, 0, 0, 0,  //
                                          0, 2, 0, 0, 0,   2, 0, 0,   0, 6}));
    // The unmarked "c" and "x" are gone, while "b" keeps its begin and end.
    EXPECT_EQ(streamOf(tree, true), withFormat({0, 1, 0, 0,                                   //
                                                0, 4, 0, 1, 'd', 0, 1, 't', 0, 1, 0, 1, 'n',  //
                                                0, 1, 0, 1, 'b', 0, 2, 0,   0, 0, 2, 0, 0,   0, 6}));
    EXPECT_EQ(streamOf(-2), withFormat({0, 3, 0, 0, 0xFF, 0xFF, 0xFF, 0xFE, 0, 0, 0, 0}));
    EXPECT_EQ(treeText(tree), "AttributeTree0001\nc=IN,5(A)\nd=TX,t(S)\n<b>\n  x=IN,1(A)\n</b>\nend\n");
}

TEST(Tree, ComesBackFromAStream) {
    Tree tree;
    tree["long"] = std::string(70000, 'x');
    // The shortest text that needs the 4-byte length, as 65535 is FFFF itself.
    tree["edge"] = std::string(65535, 'y');
    tree["bytes"] = Bytes{0, 255};
    tree["a.b.c"] = -7;
    tree["a.b.c"].tag = "tag";
    Bytes stream = streamOf(tree);
    appendTree(stream, Tree("single"));
    TreeReader reader(stream);
    EXPECT_EQ(reader.read(), tree);
    EXPECT_EQ(reader.read(), Tree("single"));
    EXPECT_THROW(reader.read(), StreamError);
}

TEST(Tree, NothingInAStreamIsBelieved) {
    const auto faultOf = [](const Bytes& stream) {
        TreeReader reader(stream);
        try {
            reader.read();
        } catch (const StreamError& error) {
            return error.fault();
        }
        return StreamFault{};
    };
    Bytes deep, wide;
    // The first record is the root, so the 101st would open level 101.
    for (int i = 0; i < 101; ++i) deep.insert(deep.end(), {0, 1, 0, 1, 'a'});
    for (std::uint32_t i = 0; i < 400'000; ++i)  // names of 4 bytes, each a node of its own
        wide.insert(wide.end(), {0, 1, 0, 3, static_cast<std::uint8_t>(i), static_cast<std::uint8_t>(i >> 8),
                                 static_cast<std::uint8_t>(i >> 16), 0, 2, 0, 0});
    wide.insert(wide.begin(), {0, 1, 0, 0});
    const std::pair<Bytes, StreamFault> cases[] = {
        {{0, 9, 'A', 'T', 'F', 'o', 'r', 'm', 'a', 't', '1', 0, 1}, StreamFault::Malformed},
        {withFormat({0, 7, 0, 0}), StreamFault::Malformed},
        {withFormat({0, 1, 0, 0, 0, 0, 0, 0}), StreamFault::Malformed},
        {withFormat({0, 5, 0, 0, 0xFF, 0xFF, 0xFF, 0xFF}), StreamFault::Malformed},
        {withFormat({0, 5, 0, 0, 0, 0, 0xFF, 0xFF}), StreamFault::DataEnded},
        {withFormat(deep), StreamFault::Malformed},
        {withFormat(wide), StreamFault::Malformed},
    };
    for (const auto& [stream, fault] : cases) EXPECT_EQ(faultOf(stream), fault);

    Tree tree;
    tree["a.b"] = 5;
    tree["a.c"] = "text";
    tree["d"] = Bytes(20);
    const Bytes sound = streamOf(tree);
    // A fixed seed repeats the same damage on each run. The first 11 bytes stay whole, so that the
    // damage reaches the records. Nothing is expected of the result, but an exception other than
    // StreamError would leave faultOf and fail the test.
    std::mt19937 random(5);
    for (int round = 0; round < 30000; ++round) {
        Bytes damaged = sound;
        for (int changes = 1 + static_cast<int>(random() % 4); changes > 0; --changes)
            damaged[11 + random() % (damaged.size() - 11)] = static_cast<std::uint8_t>(random() % 8);
        damaged.resize(damaged.size() - random() % 3);
        faultOf(damaged);
    }
}

}  // namespace
}  // namespace support
