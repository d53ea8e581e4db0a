/*
 * Turns fonts, patterns, alignments and number formats into fixed-width binary fields and back.
 * The fields carry no tags or lengths, so each get has to consume the same widths in the same
 * order as its put, fillers included, or everything behind them in the archive shifts. Masks,
 * alignments, line styles, colours and decimals are brought into range while reading.
 */
#include "client/formats/atomarchive.h"

#include <algorithm>
#include <array>

#include "platform/text/text.h"

namespace formats {

using support::ArchiveReader;
using support::ArchiveWriter;

namespace {

constexpr std::size_t FaceSize = 32;

}  // namespace

void put(ArchiveWriter& archive, const Font& font) {
    for (const std::int32_t size : {font.height, font.width, 0, 0, font.weight}) archive.put<std::int32_t>(size);
    const bool isUnderlined = font.lines == TextLines::Under;
    for (const int byte : {int{font.italic}, int{isUnderlined}, int{font.strikeOut}, font.characterSet, 0, 0, 0, 0})
        archive.put<std::uint8_t>(static_cast<std::uint8_t>(byte));
    std::array<std::uint8_t, FaceSize> face{};
    // At most 31 of the 32 bytes are filled, so the zeros already in the array both pad the face
    // and end it.
    std::ranges::copy(platform::cutAtCharacter(font.face, FaceSize - 1), face.begin());
    archive.putBytes(face);
    archive.put<std::uint32_t>(font.color);
    archive.put<std::uint32_t>(static_cast<std::uint32_t>(font.lines));
}
void get(ArchiveReader& archive, Font& font) {
    font.height = archive.get<std::int32_t>();
    font.width = archive.get<std::int32_t>();
    archive.getBytes(2 * sizeof(std::int32_t));
    font.weight = archive.get<std::int32_t>();
    font.italic = archive.get<std::uint8_t>() != 0;
    // Read past, as the line style near the end of the record tells underlining more exactly.
    archive.get<std::uint8_t>();
    font.strikeOut = archive.get<std::uint8_t>() != 0;
    font.characterSet = archive.get<std::uint8_t>();
    archive.getBytes(4);
    const auto face = archive.getBytes(FaceSize);
    // Without a zero among the 32 bytes, find gives the end and the face takes them all.
    font.face.assign(face.begin(), std::ranges::find(face, 0));
    font.color = archive.get<std::uint32_t>() & 0xFFFFFF;
    const auto lines = archive.get<std::uint32_t>();
    // Compared as a number before the cast, so that no value beyond the last enumerator gets into
    // the font.
    font.lines = lines > static_cast<std::uint32_t>(TextLines::OverAndDoubleUnder) ? TextLines::None : TextLines(lines);
}

void put(ArchiveWriter& archive, const Pattern& pattern) {
    archive.put<std::uint16_t>(static_cast<std::uint16_t>(pattern.style));
    archive.put<std::uint32_t>(pattern.foreground);
    archive.put<std::uint32_t>(pattern.background);
}
void get(ArchiveReader& archive, Pattern& pattern) {
    pattern.style = archive.get<std::uint16_t>();
    pattern.foreground = archive.get<std::uint32_t>() & 0xFFFFFF;
    pattern.background = archive.get<std::uint32_t>() & 0xFFFFFF;
}

void put(ArchiveWriter& archive, const Alignment& alignment) {
    for (const Align align : {alignment.rows, alignment.columns, alignment.numbers})
        archive.put<std::uint16_t>(static_cast<std::uint16_t>(align));
}
void get(ArchiveReader& archive, Alignment& alignment) {
    for (Align* const align : {&alignment.rows, &alignment.columns, &alignment.numbers}) {
        // Default is 3, so 3 stays Default and 4 or 65535 becomes it.
        const auto value = archive.get<std::uint16_t>();
        *align = value > static_cast<std::uint16_t>(Align::Default) ? Align::Default : Align(value);
    }
}

void put(ArchiveWriter& archive, const NumberFormat& number) {
    archive.put<std::uint16_t>(static_cast<std::uint16_t>(number.mask));
    archive.put<std::uint32_t>(0);
    archive.put<std::uint16_t>(static_cast<std::uint16_t>(number.decimals));
    archive.put<std::uint8_t>(number.blank);
}
void get(ArchiveReader& archive, NumberFormat& number) {
    const auto mask = archive.get<std::uint16_t>();
    number.mask = mask < MaskCount ? withoutDecimals(NumberMask(mask)) : NumberMask::Automatic;
    archive.get<std::uint32_t>();
    // The 16 bits are unsigned, so only the upper end needs a limit.
    number.decimals = std::min<int>(archive.get<std::uint16_t>(), NumberFormat::MostDecimals);
    number.blank = archive.get<std::uint8_t>();
}

}  // namespace formats
