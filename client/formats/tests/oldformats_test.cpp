/*
 * Writes an archive in the old binary layout by hand, has readOldFormats() read it into the
 * fixture's format list, and looks at the cells that get the formats. The writer's methods put
 * fields in the order in which the reader takes them, so a change of order or width breaks the
 * reading. At the end the same bytes are cut short at many places, and each cut must be noticed.
 */
#include "client/formats/oldformats.h"

#include "client/formats/atomarchive.h"
#include "client/formats/tests/looksfixture.h"

namespace formats {
namespace {

// Archives as they were, as far as the tests need them.
class OldArchive : public support::ArchiveWriter {
  public:
    void putFont(const Font& font) {
        // Qualified, because the inherited member put() would hide the functions of the namespace.
        // The points follow the font as a number of their own.
        formats::put(*this, font);
        ByteWriter::put<std::int32_t>(font.points());
    }
    // The measure stands between mask and decimals and is twice as wide as either. A style passes
    // 0 for it.
    void putNumber(NumberMask mask, int decimals, std::uint32_t measure) {
        putSchema(2);
        ByteWriter::put<std::uint16_t>(static_cast<std::uint16_t>(mask));
        ByteWriter::put<std::uint32_t>(measure);
        ByteWriter::put<std::uint16_t>(static_cast<std::uint16_t>(decimals));
    }
    // Everything is written whatever the sets say; they are flags that tell the reader which parts
    // count. Of the two extents, 30 is the rows' and 70 the columns'.
    void putFormat(const char* name, int sets, const Font& font, std::uint32_t measure) {
        putText(name);
        ByteWriter::put<std::uint16_t>(static_cast<std::uint16_t>(sets));
        for (const double extent : {30.0, 70.0}) ByteWriter::put<double>(extent);
        for (int i = 0; i < 2; ++i) formats::put(*this, Pattern{.style = 4});
        for (int i = 0; i < 2; ++i) putFont(font);
        formats::put(*this, Alignment{Align::Right});
        putCount(1);
        putObject(next(), "CQMNumFormat", 1, [&] { putNumber(NumberMask::Money, 1, measure); });
        putCount(0);
    }
    const void* next() { return objects_ + used_++; }  // each object has a place of its own

  private:
    // Only the addresses matter, as the identity of objects in the archive; the array has room for
    // 100. The test uses 7: three formats, the number format inside each, and one style.
    char objects_[100] = {};
    int used_ = 0;
};

TEST_F(LooksTest, ComeFromOldArchives) {
    const grid::PoolNumber measure = report().pool().number(salescube::Sales);
    const Font bold{.weight = Font::Bold};
    OldArchive archive;
    archive.put<std::uint16_t>(0);
    archive.putCount(3);
    // The first format has figures and a size, the second only a size, and the third takes its
    // look from the style of its name.
    constexpr int figures = 0x10 | 0x40, bySize = 0x100, named = 0x02;
    for (const auto& [name, sets] : {std::pair{"", figures | bySize}, {"", bySize}, {"Loud", named}})
        archive.putObject(archive.next(), "CQMFormat", 1,
                          [&, name = name, sets = sets] { archive.putFormat(name, sets, bold, measure); });
    archive.putCount(1);
    archive.putObject(archive.next(), "CStyle", 1, [&] {
        archive.putNumber(NumberMask::Plain, 3, 0);
        archive.putFont(Font{.italic = true});
        put(archive, Alignment());
        put(archive, Pattern());
        archive.putText("Loud");
        // Two of the five flags are set. The checks below find the style's number and italic font
        // in the cell.
        for (const int isSet : {1, 1, 0, 0, 0}) archive.put<std::uint16_t>(static_cast<std::uint16_t>(isSet));
        archive.putText("1000000");
    });
    // This one stands outside the counted list and has no flags set. Its height of -20 is expected
    // in row 2, which gets no format of its own.
    archive.putFormat("", 0, Font{.height = -20}, 0);

    const auto read = [&](std::span<const std::uint8_t> bytes) {
        support::ArchiveReader reader(bytes);
        return readOldFormats(reader, report().pool(), *formats);
    };
    const std::vector<OldFormat> old = read(archive.bytes());
    ASSERT_EQ(old.size(), 3u);
    EXPECT_EQ(old[0].rowExtent, 30);
    // 70 was written for the columns as well, but the flag 0x100 lets only the rows' extent count.
    EXPECT_EQ(old[0].columnExtent, std::nullopt);
    // A format with nothing but a size adds none to the list.
    EXPECT_EQ(old[1].format, grid::NoFormat);
    change([&](grid::Editor& editor) { return editor.setFormat(std::vector{member(AxisId::Rows, 0)}, old[0].format); });
    change([&](grid::Editor& editor) { return editor.setFormat(std::vector{member(AxisId::Rows, 1)}, old[2].format); });
    EXPECT_TRUE(look(0, 0).font.isBold());
    EXPECT_EQ(look(0, 0).pattern.style, 4);
    // Both values are 6. The first cell has money with 1 decimal from its own format, the second 3
    // decimals from the style "Loud".
    EXPECT_EQ(cellText(0, 0) + " " + cellText(1, 0), "$6.0 6.000");
    EXPECT_TRUE(look(1, 0).font.italic);
    EXPECT_EQ(look(2, 0).font.height, -20);
    // Starts with no bytes at all and goes on in steps of 7, always short of the whole, so each
    // reading must throw.
    for (std::size_t size = 0; size < archive.size(); size += 7)
        EXPECT_THROW(read(std::span(archive.bytes()).first(size)), support::BytesError) << size;
}

}  // namespace
}  // namespace formats
