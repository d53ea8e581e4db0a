/*
 * Tests how the texts of an object are packed into one stored record and read back. Each case
 * applies inserts, updates and removals to a new object, commits after each step and compares the
 * raw bytes in storage with the expected ones. The other tests cover long texts, records with
 * unreadable entries and byte code kept as hex digits.
 */
#include <gmock/gmock.h>

#include "dataserver/local/records/textrecord.h"
#include "dataserver/local/tests/testcube.h"

namespace local::testing {
namespace {

using enum TextKind;

// What each step leaves of an object's record.
struct Step {
    char action;  // i insert, u update, r remove
    TextKind kind;
    std::string text;
    std::string record;
    Error error = Error::None;
};

struct Case {
    const char* name;
    std::vector<Step> steps;
};

// An entry is a tag, a length and the text. Code, Label, Tag and Description share an entry when
// their texts are equal, and its first letter joins their bits: A and B make C, D makes it G, and
// H makes it O. Taking A out of C leaves B.
const Case cases[] = {
    {"equal texts share an entry",
     {{'i', Code, "Total", "A$;5;Total"},
      {'i', Label, "Total", "C$;5;Total"},
      {'i', Description, "Total", "G$;5;Total"},
      {'i', Tag, "Total", "O$;5;Total"}}},
    {"a shared entry goes with its last user",
     {{'i', Code, "Total", "A$;5;Total"},
      {'i', Label, "Total", "C$;5;Total"},
      {'r', Code, "", "B$;5;Total"},
      {'r', Label, "", ""}}},
    {"a changed text leaves the shared entry",
     {{'i', Code, "Total", "A$;5;Total"},
      {'i', Label, "Total", "C$;5;Total"},
      {'u', Label, "All of it", "A$;5;TotalB$;9;All of it"},
      {'u', Code, "All of it", "C$;9;All of it"}}},
    {"other kinds share nothing",
     {{'i', Alias, "Total", "AL;5;Total"},
      {'i', Format, "Total", "AL;5;TotalFO;5;Total"},
      {'r', Alias, "", "FO;5;Total"}}},
    {"a text of the same length stays in place",
     {{'i', Calculation, "a+b", "CA;3;a+b"},
      {'i', Code, "x", "CA;3;a+bA$;1;x"},
      {'u', Calculation, "a-b", "CA;3;a-bA$;1;x"}}},
    {"texts that look like entries, or are empty",
     {{'i', Code, "B$;3;abc", "A$;8;B$;3;abc"},
      {'i', Label, "", "A$;8;B$;3;abcB$;0;"},
      {'r', Description, "", "A$;8;B$;3;abcB$;0;", Error::NameNotFound},
      {'r', Code, "", "B$;0;"}}},
    {"wrong steps change nothing",
     {{'i', Code, "a", "A$;1;a"},
      {'i', Code, "b", "A$;1;a", Error::AlreadyPresent},
      {'u', Label, "b", "A$;1;a", Error::NameNotFound},
      {'i', Label, std::string(65536, 'x'), "A$;1;a", Error::InvalidArgument}}},
};

// Reads storage directly, past the cache and past any check of the entries. A missing record gives
// an empty string, which is what the steps expect once the last text is gone.
std::string recordOf(CubeConnection& cube, std::uint32_t object) {
    char bytes[512];
    cubestore::StorageRecord record{&object, sizeof object, 0, bytes, sizeof bytes};
    auto read = cube.file.call(&cubestore::StorageOps::GetText, Location::Text, &record, 1);
    return read ? std::string(bytes, record.dataSize) : "";
}

TEST(Texts, StoreEachStepAsOneRecord) {
    const CubePath path;
    OpenedCube cube(*path);
    std::uint32_t object = 100;
    for (const Case& test : cases) {
        SCOPED_TRACE(test.name);
        // A new id for each case, so that its first step finds no record.
        ++object;
        for (const Step& step : test.steps) {
            const auto done = step.action == 'i'   ? cube->texts.insert(object, step.kind, step.text)
                              : step.action == 'u' ? cube->texts.update(object, step.kind, step.text)
                                                   : cube->texts.remove(object, step.kind);
            EXPECT_EQ(errorOf(done), step.error);
            cube.commit();
            EXPECT_EQ(recordOf(*cube, object), step.record);
            // After a removal or a refused step there is no new text to compare.
            if (step.action == 'r' || !done) continue;
            EXPECT_EQ(cube->texts.get(object, step.kind), step.text);
        }
    }
}

TEST(Texts, MayBeLong) {
    const CubePath path;
    // The first text has the greatest length allowed. Both together make a record of over 125000
    // bytes, so the limit holds for a text, not for the record, and reading takes more than the
    // first buffer.
    const std::string calculation(65535, '+'), query(60000, 'q');
    {
        OpenedCube cube(*path);
        ASSERT_DONE(cube->texts.insert(7, Calculation, calculation));
        ASSERT_DONE(cube->texts.insert(7, Query, query));
        cube.commit();
    }
    OpenedCube cube(*path, CubeMode::Query);
    EXPECT_EQ(cube->texts.get(7, Calculation), calculation);
    EXPECT_EQ(cube->texts.length(7, Query), query.size());
}

TEST(Texts, AreCutAtTheFirstBadEntry) {
    // The number is how much may be kept: 6 is the length of "A$;1;a". The bad entries have a
    // length that is no number, is missing, is negative, exceeds the rest or the limit, or they
    // have a wrong or bare tag.
    const std::pair<const char*, std::size_t> records[] = {
        {"A$;1;aB$;x;b", 6}, {"A$;1;aB$;99;b", 6}, {"A$;1;a", 6}, {"A$;70000;a", 0}, {"a$;1;a", 0}, {"A$", 0}, {"", 0},
        {"A$;;a", 0},        {"A$;-1;", 0},
    };
    for (const auto& [record, sound] : records) EXPECT_EQ(TextRecord::soundLength(record), sound) << record;
}

TEST(Texts, DecodeByteCode) {
    DynamicCube cube;
    ASSERT_DONE(cube->texts.insert(7, ByteCode, "0aFf10"));
    EXPECT_EQ(cube->texts.byteCode(7), (std::vector<std::uint8_t>{0x0a, 0xff, 0x10}));
    // Digits must come in pairs and be hexadecimal, in either case. The update stores wrong ones
    // without complaint; only decoding refuses them.
    for (const char* wrong : {"0", "0g", "0a1"}) {
        ASSERT_DONE(cube->texts.update(7, ByteCode, wrong));
        EXPECT_EQ(errorOf(cube->texts.byteCode(7)), Error::InvalidInstruction) << wrong;
    }
}

}  // namespace
}  // namespace local::testing
