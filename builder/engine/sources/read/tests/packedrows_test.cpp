/*
 * Checks that rows and field descriptions survive being packed into bytes and unpacked again, and
 * that damaged bytes do no harm. someRows() makes a block with the different kinds of fields,
 * which one test compares field by field after the round trip and another one damages at random.
 */
#include "builder/engine/sources/read/packedrows.h"

#include <gmock/gmock.h>

#include <random>

#include "builder/engine/sources/read/columnlist.h"

namespace engine {
namespace {

RowBlock someRows() {
    RowBlock block;
    for (int row = 0; row < 3; ++row) {
        Field* const fields = block.room(6);
        fields[0] = Field::of("text");
        fields[0].trimmed = row == 1;
        fields[1] = Field::of("12.50", FieldKind::Decimal);
        fields[2] = Field::ofInteger(-1234567890123);
        fields[3] = Field::ofReal(0.1);
        fields[4] = NoField;
        fields[5] = Field::of("");
        // The rows end after 6, 5 and 4 fields, so that rows of different length are packed
        // together.
        block.endRow(6u - static_cast<unsigned>(row));
    }
    return block;
}

// Names four kinds for rows of up to six fields; the missing field and the empty text lie beyond
// the list and must come back all the same.
constexpr FieldKind Kinds[] = {FieldKind::Text, FieldKind::Decimal, FieldKind::Integer, FieldKind::Real};

TEST(PackedRows, ComeBackAsTheyWere) {
    const RowBlock block = someRows();
    std::vector<char> bytes;
    RowBlock found;
    ASSERT_TRUE(packRows(block, bytes));
    ASSERT_TRUE(unpackRows(bytes, Kinds, found));
    ASSERT_EQ(found.rows(), 3u);
    EXPECT_EQ(found.fields(2), 4u);
    EXPECT_TRUE(found.field(1, 0).trimmed);
    EXPECT_EQ(found.field(0, 1).view(), "12.50");
    EXPECT_EQ(found.field(0, 2).integer, -1234567890123);
    EXPECT_EQ(found.field(0, 3).real, 0.1);
    EXPECT_EQ(found.field(0, 4).kind, FieldKind::Missing);
    // An empty text stays a text and doesn't turn into a missing field.
    EXPECT_EQ(found.field(0, 5).kind, FieldKind::Text);

    // SQLite keeps 12.50 in a column of whole numbers, too.
    constexpr FieldKind Loose[] = {FieldKind::Text, FieldKind::Integer, FieldKind::Integer, FieldKind::Real};
    ASSERT_TRUE(unpackRows(bytes, Loose, found));
    EXPECT_EQ(found.field(0, 1).kind, FieldKind::Decimal);
}

TEST(PackedRows, RefuseBytesThatAreNone) {
    std::mt19937 random(3);
    std::vector<char> good;
    ASSERT_TRUE(packRows(someRows(), good));
    RowBlock found;
    for (int i = 0; i < 20'000; ++i) {
        // Any beginning from no byte to all of them, of which about one byte in 16 is then
        // replaced.
        std::vector<char> bytes(good.begin(), good.begin() + static_cast<std::ptrdiff_t>(random() % (good.size() + 1)));
        for (char& byte : bytes)
            if (random() % 16 == 0) byte = static_cast<char>(random());
        // Damaged bytes may still pass as rows. Then copying each text reads all its bytes, so a
        // view that leaves the block can show up under a memory checker.
        if (unpackRows(bytes, Kinds, found))
            for (std::size_t row = 0; row < found.rows(); ++row)
                for (std::size_t slot = 0; slot < found.fields(row); ++slot)
                    if (found.field(row, slot).kind == FieldKind::Text) std::string(found.field(row, slot).view());
        unpackDescription(bytes);
    }
    EXPECT_FALSE(unpackRows({}, Kinds, found));
}

TEST(ColumnList, KeepsDescriptions) {
    const std::string bytes = packDescription(
        {.name = "REVENUE", .width = 8, .dataClass = DataClass::Quantity, .scale = 2, .sqlType = SqlType::Decimal}, 3);
    // Fixes the packed size, so a change of the layout is noticed here.
    EXPECT_EQ(bytes.size(), 76u + 8);
    const auto field = unpackDescription({bytes.begin(), bytes.end()});
    ASSERT_TRUE(field);
    EXPECT_EQ(field->name + "|" + field->label, "REVENUE|");
    EXPECT_EQ(field->scale, 2u);
    EXPECT_EQ(field->sqlType, SqlType::Decimal);
}

}  // namespace
}  // namespace engine
