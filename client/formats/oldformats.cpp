/*
 * Reads the formats of an older archive and rebuilds them in a report's list. The entries are
 * parsed first and kept aside, then the named styles go into the list, then the last entry gives
 * the defaults. Only after that are the entries converted, because one that refers to a style by
 * name has to find it in the list. Results keep the order of the entries, as members know a format
 * by its old number. Fields follow each other without marks, so those that nobody needs are read,
 * too.
 */
#include "client/formats/oldformats.h"

#include <algorithm>
#include <cmath>

#include "client/formats/atomarchive.h"

namespace formats {

namespace {

using support::ArchiveReader;

// What a format says that it sets.
enum Sets : std::uint16_t {
    Exceptions = 0x01,
    NamedStyle = 0x02,
    LabelFont = 0x08,
    ValueFont = 0x10,
    LabelPattern = 0x20,
    ValuePattern = 0x40,
    AlignmentBit = 0x80,
    RowExtent = 0x100,
    ColumnExtent = 0x200,
};

struct NumberOfMeasure {
    QmdsId measure = 0;
    NumberFormat number;
};

Font readFont(ArchiveReader& archive) {
    Font font;
    get(archive, font);
    archive.get<std::int32_t>();  // its points, which follow from its height
    return font;
}

template <class Value>
Value readPlain(ArchiveReader& archive) {
    Value value;
    get(archive, value);
    return value;
}

QmdsId readMeasure(ArchiveReader& archive, bool hasName, const grid::NamePool& pool) {
    // Read even where it is dropped, because the next field begins behind it. Measure 0 is also
    // what readOldFormats looks for when it sets the default number format.
    const auto number = archive.get<std::uint32_t>();
    return hasName ? pool.id(number) : 0;  // older numbers meant something in that program's memory only
}

NumberOfMeasure readNumber(ArchiveReader& archive, const grid::NamePool& pool) {
    // A negative schema counts as 0. From 1 on the measure is a number that the name pool knows;
    // below 2 a text follows the decimals, which is read and dropped.
    const int schema = std::max(archive.getSchema(), 0);
    NumberOfMeasure read;
    const auto mask = archive.get<std::uint16_t>();
    // The comparison comes before the cast, which keeps 8 bits only: 258 would otherwise turn into
    // 2, which is Plain.
    read.number.mask = mask < MaskCount ? withoutDecimals(NumberMask(mask)) : NumberMask::Automatic;
    read.measure = readMeasure(archive, schema > 0, pool);
    read.number.decimals = std::min<int>(archive.get<std::uint16_t>(), NumberFormat::MostDecimals);
    if (schema < 2) archive.getText();
    return read;
}

template <class ReadOne>
void readList(ArchiveReader& archive, ReadOne&& readOne) {
    const std::uint32_t count = archive.getCount();
    for (std::uint32_t i = 0; i < count; ++i) archive.getObject([&](std::string_view, std::uint16_t) { readOne(); });
}

// A format as the archive has it, with values for all its parts. Which of them count is told by
// the bits in sets, and formatOf applies these later.
struct Entry {
    std::string name;
    std::uint16_t sets = 0;
    double extents[2] = {};
    Pattern labelPattern, valuePattern;
    Font labelFont, valueFont;
    Alignment alignment;
    std::vector<NumberOfMeasure> numbers;
    std::vector<ForMeasure<std::string>> exceptions;
};

Entry readEntry(ArchiveReader& archive, const grid::NamePool& pool) {
    Entry entry;
    entry.name = archive.getText();
    entry.sets = archive.get<std::uint16_t>();
    for (double& extent : entry.extents) extent = archive.get<double>();
    entry.labelPattern = readPlain<Pattern>(archive);
    entry.valuePattern = readPlain<Pattern>(archive);
    entry.labelFont = readFont(archive);
    entry.valueFont = readFont(archive);
    entry.alignment = readPlain<Alignment>(archive);
    readList(archive, [&] { entry.numbers.push_back(readNumber(archive, pool)); });
    readList(archive, [&] {
        const bool hasName = archive.getSchema() > 0;
        // The name comes before the measure in the archive but behind it in the pair, so it is
        // read on its own first.
        std::string name = archive.getText();
        entry.exceptions.push_back({readMeasure(archive, hasName, pool), std::move(name)});
    });
    return entry;
}

void readStyle(ArchiveReader& archive, const grid::NamePool& pool, FormatList& formats) {
    const NumberFormat number = readNumber(archive, pool).number;
    const Font font = readFont(archive);
    const auto alignment = readPlain<Alignment>(archive);
    const auto pattern = readPlain<Pattern>(archive);
    const std::string name = archive.getText();
    // Each call takes the next 16 bits. The four answers come in the order number, font,
    // alignment, pattern, so the lines below can't change places.
    const auto isSet = [&archive] { return archive.get<std::uint16_t>() != 0; };
    StyleDefinition definition;
    if (isSet()) definition.number = number;
    if (isSet()) definition.font = font;
    if (isSet()) definition.alignment = alignment;
    if (isSet()) definition.pattern = pattern;
    archive.get<std::uint16_t>();
    archive.getText();
    formats.setStyle(name, definition);
}

Format formatOf(const Entry& entry, FormatList& formats) {
    Format format;
    if ((entry.sets & Exceptions) != 0) format.exceptions = entry.exceptions;
    // A named style replaces the entry's own fonts, patterns, alignment and numbers; only
    // exceptions are kept from the entry. If the list has no such style, the exceptions are all
    // that is left.
    if ((entry.sets & NamedStyle) != 0) {
        const auto style = formats.styles().find(formats.findStyle(entry.name));
        if (style == formats.styles().end()) return format;
        format.parts = style->second.format.parts;
        format.numbers = style->second.format.numbers;
        return format;
    }
    const auto set = [&](Sets bit, Format::Part part, const auto& value) {
        if ((entry.sets & bit) != 0) format.parts[part] = formats.add(value);
    };
    set(LabelFont, Format::LabelFont, entry.labelFont);
    set(ValueFont, Format::ValueFont, entry.valueFont);
    set(LabelPattern, Format::LabelPattern, entry.labelPattern);
    set(ValuePattern, Format::ValuePattern, entry.valuePattern);
    set(AlignmentBit, Format::Alignment, entry.alignment);
    // Number formats have no bit among those in Sets, so all that the entry lists are taken.
    for (const NumberOfMeasure& each : entry.numbers)
        format.numbers.push_back({each.measure, formats.add(each.number)});
    return format;
}

}  // namespace

std::vector<OldFormat> readOldFormats(ArchiveReader& archive, const grid::NamePool& pool, FormatList& formats) {
    archive.get<std::uint16_t>();
    std::vector<Entry> entries;
    readList(archive, [&] { entries.push_back(readEntry(archive, pool)); });
    readList(archive, [&] { readStyle(archive, pool, formats); });
    const Entry usual = readEntry(archive, pool);
    Defaults defaults{usual.valueFont, usual.valuePattern, usual.alignment, {}};
    // Only a format for measure 0 becomes the default. If there are several, the last one stays.
    for (const NumberOfMeasure& each : usual.numbers)
        if (each.measure == 0) defaults.number = each.number;
    formats.setDefaults(defaults);

    std::vector<OldFormat> read;
    for (const Entry& entry : entries) {
        OldFormat& old = read.emplace_back();
        const auto extent = [&](Sets bit, double size) {
            // Checked before the cast, since a double that doesn't fit an int has no defined
            // result there. 40000 gives no size, and neither does NaN, which fails both
            // comparisons.
            const bool isSet = (entry.sets & bit) != 0 && size >= 0 && size <= 0x7FFF;
            return isSet ? std::optional(static_cast<int>(size)) : std::nullopt;
        };
        old.rowExtent = extent(RowExtent, entry.extents[0]);
        old.columnExtent = extent(ColumnExtent, entry.extents[1]);
        // Those that say nothing but a size leave members without a format.
        if (entry.sets != RowExtent && entry.sets != ColumnExtent) old.format = formats.add(formatOf(entry, formats));
    }
    return read;
}

}  // namespace formats
