// The list of formats in archives. Numbers have 32 bits where nothing else is said, and each record begins with its
// schema (support/archive.h).
//
//   list        2 | tables of fonts, patterns, alignments, number formats, styles, formats and exceptions | whole axes
//   table       how many | for each its number and itself
//   atom        schema | kind, owned, owner | itself, as atomarchive.h tells
//   references  what is set (16 bits) | count | for each an atom and 1 for headings, 0, or a measure
//   style       references | name | shared (8 bits). Number 0 holds the defaults
//   format      references | count | for each exception an object: 1 | name | measure
//   exception   1 | name | driven, where applied, position, axis (16 bits each) | macro, its style | five times a style
//               and the bounds (64 bits each), high first | its driver when it is driven
//   whole axes  how many | for each its axis, a measure and the name of an exception
//
// Measures and drivers are numbers of the report's pool of names.
#include <algorithm>

#include "client/formats/atomarchive.h"
#include "client/formats/formatlist.h"
#include "client/support/texts/texts.h"

namespace formats {

namespace {

using support::ArchiveReader;
using support::ArchiveWriter;

// Reading demands exactly these numbers, so raising one shuts out the records written before.
constexpr int ListSchema = 2, RuleSchema = 1, UseSchema = 1;
constexpr std::uint16_t ClassSchema = 1;
// Goes with each use of an exception when writing. Reading takes neither the class name nor its
// schema into account and checks UseSchema inside the object instead.
constexpr const char* UseClass = "CQMExceptUsed";
// Lets takeDefaults find these atoms by their owner and drop them once their values are copied.
constexpr int OfArchive = static_cast<int>(LargestNumber);  // owns the atoms of the defaults
// Each entry begins with a 32-bit number, so a table can't have more entries than a quarter of the
// bytes left.
constexpr std::size_t FewestBytes = 4;                      // of an entry of a table

// What a collection of references sets, by Format::Part; and that it says how numbers are written.
constexpr std::uint16_t partBits[Format::PartCount] = {0x04, 0x02, 0x10, 0x08, 0x20};
// Stands beside the bits of the parts: a format that sets its first part and a number format has
// 0x04 | 0x01 = 0x05.
constexpr std::uint16_t NumbersBit = 0x01;
// In the order of Format::Part, as is partBits. The position of a reference in the archive tells
// its part, so another order of the parts would change what stored records mean.
constexpr AtomKind partKinds[Format::PartCount] = {FontAtom, FontAtom, PatternAtom, PatternAtom, AlignmentAtom};

// Neither older nor newer schemas pass.
void expectSchema(ArchiveReader& archive, int schema) {
    if (archive.getSchema() != schema) archive.fail("The record isn't one of this kind of report");
}

// ---- Atoms, by their table

constexpr int schemaOf(const Font&) {
    return 2;
}
// These overloads go by the type alone and don't look at the value. A new type of atom needs one
// here and one of kindOf before putAtom can take it.
constexpr int schemaOf(const Pattern&) {
    return 1;
}
constexpr int schemaOf(const Alignment&) {
    return 1;
}
constexpr int schemaOf(const NumberFormat&) {
    return 3;
}

// As archives number them.
constexpr std::int32_t kindOf(const Pattern&) {
    return 0;
}
// Independent of the order of the tables, where fonts come first, and of the AtomKind bits in
// references.
constexpr std::int32_t kindOf(const Font&) {
    return 1;
}
constexpr std::int32_t kindOf(const NumberFormat&) {
    return 2;
}
constexpr std::int32_t kindOf(const Alignment&) {
    return 3;
}

template <class Value>
void putAtom(ArchiveWriter& archive, const Atom<Value>& atom) {
    archive.putSchema(schemaOf(atom.value));
    archive.put<std::int32_t>(kindOf(atom.value));
    // Merely repeats what the owner tells, which is why getAtom can skip it.
    archive.put<std::int32_t>(atom.owner != OfAll);
    archive.put<std::int32_t>(atom.owner);
    put(archive, atom.value);
}

template <class Value>
void getAtom(ArchiveReader& archive, Atom<Value>& atom) {
    expectSchema(archive, schemaOf(atom.value));
    // Skips the kind and the owned flag, 8 bytes: the table being read settles the type, and the
    // owner comes next.
    archive.getBytes(2 * sizeof(std::int32_t));
    atom.owner = archive.get<std::int32_t>();
    get(archive, atom.value);
}

// ---- References

std::uint32_t nameOf(QmdsId measure, grid::NamePool& pool) {
    // Measures are stored by their pool number, not by their id; 0 stays 0 and stands for all
    // measures.
    const grid::PoolNumber number = measure == 0 ? 0 : pool.number(measure);
    pool.reference(number);  // notes that the file needs it
    return number;
}

void putReferences(ArchiveWriter& archive, const Format& format, grid::NamePool& pool) {
    std::uint16_t set = format.numbers.empty() ? 0 : NumbersBit;
    for (std::size_t part = 0; part < format.parts.size(); ++part)
        if (format.parts[part] != NoAtom) set |= partBits[part];
    archive.put<std::uint16_t>(set);
    // Parts that aren't set are written too, as NoAtom, because the reader goes by position. With
    // five parts and two number formats the count is 7.
    archive.putCount(static_cast<std::uint32_t>(format.parts.size() + format.numbers.size()));
    for (std::size_t part = 0; part < format.parts.size(); ++part) {
        archive.put<std::uint32_t>(format.parts[part]);
        archive.put<std::uint32_t>(part == Format::LabelFont || part == Format::LabelPattern);
    }
    for (const auto& each : format.numbers) {
        archive.put<std::uint32_t>(each.what);
        archive.put<std::uint32_t>(nameOf(each.measure, pool));
    }
}

// One of another kind would later be looked for where it can't be.
AtomReference checked(AtomReference atom, AtomKind kind, const ArchiveReader& archive) {
    // Whatever lies at NoAtom or above counts as not set, so this has to come before the kind is
    // compared.
    if (atom >= NoAtom) return NoAtom;
    // The bits above LargestNumber are the kind and have to match it exactly.
    if ((atom & ~LargestNumber) != kind) archive.fail("A format refers to what is no look of its kind");
    return atom;
}

Format getReferences(ArchiveReader& archive, const grid::NamePool& pool) {
    Format format;
    // The bits of what is set aren't needed: parts that are open carry NoAtom themselves.
    archive.get<std::uint16_t>();
    const std::uint32_t count = archive.getCount(2 * sizeof(std::uint32_t));
    for (std::uint32_t i = 0; i < count; ++i) {
        const auto atom = archive.get<std::uint32_t>();
        // For a part this tells headings from figures and is passed over, as the position says it
        // already. For a number format it is the measure. One that the pool can't resolve is
        // dropped, but only after both words are read, so that the next entry starts at the right
        // byte.
        const auto key = archive.get<std::uint32_t>();
        if (i < format.parts.size())
            format.parts[i] = checked(atom, partKinds[i], archive);
        else if (const QmdsId measure = key == 0 ? 0 : pool.id(key); measure != 0 || key == 0)
            format.numbers.push_back({measure, checked(atom, NumberAtom, archive)});
    }
    return format;
}

// ---- Exceptions

void put(ArchiveWriter& archive, const ExceptionRule& rule, grid::NamePool& pool) {
    archive.putSchema(RuleSchema);
    archive.putText(rule.name);
    // Position and axis get fixed values, which getRule skips.
    for (const int word : {int{rule.driver != 0}, static_cast<int>(rule.where), 0xFFFF, 0})
        archive.put<std::uint16_t>(static_cast<std::uint16_t>(word));
    archive.putText(rule.macro);
    archive.putText(rule.macroStyle);
    // A rule takes the same number of slots however many ranges it has. With two ranges the rest
    // are filled with an empty style and zero bounds, and the reader drops them by that empty
    // style.
    for (std::size_t i = 0; i < ExceptionRule::MostRanges; ++i) {
        const ExceptionRange range = i < rule.ranges.size() ? rule.ranges[i] : ExceptionRange{{}, false, 0, 0};
        // Only its style tells that a range hides.
        archive.putText(range.isHiding ? support::text(support::TextId::HiddenStyle) : range.style);
        archive.put<double>(range.high);
        archive.put<double>(range.low);
    }
    // The driver comes last and only if there is one; the first of the four words tells the reader
    // whether to expect it.
    if (rule.driver == 0) return;
    // Notes in the pool that the driver is used, as the bare number written next doesn't do that.
    pool.reference(rule.driver);
    archive.put<std::uint32_t>(rule.driver);
}

ExceptionRule getRule(ArchiveReader& archive) {
    expectSchema(archive, RuleSchema);
    ExceptionRule rule{.name = archive.getText()};
    const bool isDriven = archive.get<std::uint16_t>() != 0;
    const auto where = archive.get<std::uint16_t>();
    // Only a value below the one that a new rule starts with is taken over; for others the rule
    // keeps that start value.
    if (where < static_cast<std::uint16_t>(rule.where)) rule.where = ExceptionRule::Where(where);
    // Position and axis, 4 bytes.
    archive.getBytes(2 * sizeof(std::uint16_t));
    rule.macro = archive.getText();
    rule.macroStyle = archive.getText();
    for (std::size_t i = 0; i < ExceptionRule::MostRanges; ++i) {
        ExceptionRange range{.style = archive.getText()};
        range.high = archive.get<double>();
        range.low = archive.get<double>();
        // An unused slot is read in full like the others, high before low, and only then left out.
        if (!range.style.empty()) rule.ranges.push_back(std::move(range));
    }
    if (isDriven) rule.driver = archive.get<std::uint32_t>();
    return rule;
}

// Higher numbers would run into the bits that hold the kind of an atom. Styles are kept by int as
// well, which the limit makes room for.
std::uint32_t getNumber(ArchiveReader& archive) {
    const auto number = archive.get<std::uint32_t>();
    if (number > LargestNumber) archive.fail("There is no format or style with so high a number");
    return number;
}

}  // namespace

// ---- The list

void FormatList::write(ArchiveWriter& archive, grid::Grid& report) const {
    // The report is written to a text for one purpose: toStore finds in it which formats the
    // report uses.
    pugi::xml_document document;
    report.writeUndo(document.append_child("ReportSpecification"));
    // The defaults go as a style, whose atoms only the archive has.
    FormatList list = *this;
    Style defaults{.name = std::string(support::text(support::TextId::DefaultFormat)), .format = {}};
    auto& parts = defaults.format.parts;
    parts[Format::ValueFont] = parts[Format::LabelFont] = list.add(defaults_.font, OfArchive);
    parts[Format::ValuePattern] = parts[Format::LabelPattern] = list.add(defaults_.pattern, OfArchive);
    parts[Format::Alignment] = list.add(defaults_.alignment, OfArchive);
    defaults.format.numbers = {{0, list.add(defaults_.number, OfArchive)}};
    // Measures with a number format of the user's follow the entry for 0, and takeDefaults tells
    // them apart by that 0.
    for (const auto& [measure, number] : measures_)
        defaults.format.numbers.push_back({measure, list.add(number, OfArchive)});
    // Number 0 is free for this, as styles of the report start at 1.
    list.styles_[0] = defaults;
    Stored stored = list.toStore(document.first_child());
    // No member refers to the defaults, so their atoms are added here by hand; without this the
    // style would point to atoms that aren't in the archive.
    stored.atoms.insert(parts.begin(), parts.end());
    // Puts style 0 in front unless it is there, so that it is written once.
    if (stored.styles.empty() || stored.styles.front() != 0) stored.styles.insert(stored.styles.begin(), 0);
    for (const auto& each : defaults.format.numbers) stored.atoms.insert(each.what);
    list.writeTables(archive, stored, report.pool());
}

void FormatList::writeTables(ArchiveWriter& archive, const Stored& stored, grid::NamePool& pool) const {
    const auto putTable = [&archive](const auto& all, auto&& putEach) {
        archive.put<std::uint32_t>(static_cast<std::uint32_t>(all.size()));
        for (const auto& each : all) putEach(each);
    };
    // The set mixes atoms of all kinds. Those of this table are gathered first, because their
    // count is written ahead of them.
    const auto putAtoms = [&](const auto& table) {
        std::vector<AtomReference> ofTable;
        std::ranges::copy_if(stored.atoms, std::back_inserter(ofTable),
                             [&](AtomReference atom) { return table.find(atom) != nullptr; });
        putTable(ofTable, [&](AtomReference reference) {
            const auto* atom = table.find(reference);
            // Without the kind: the table in which it stands gives that back.
            archive.put<std::uint32_t>(indexOf(reference));
            putAtom(archive, *atom);
        });
    };
    // The order of the tables from here on is the format itself. Nothing in the archive names a
    // table, so read() has to go through them in the same order.
    archive.putSchema(ListSchema);
    putAtoms(fonts_);
    putAtoms(patterns_);
    putAtoms(alignments_);
    putAtoms(numbers_);
    putTable(stored.styles, [&](int number) {
        const Style& style = styles_.at(number);
        archive.put<std::uint32_t>(static_cast<std::uint32_t>(number));
        putReferences(archive, style.format, pool);
        archive.putText(style.name);
        archive.put<std::uint8_t>(style.isShared);
    });
    putTable(stored.formats, [&](const auto& each) {
        const auto& [number, format] = each;
        archive.put<std::uint32_t>(number);
        putReferences(archive, format, pool);
        archive.putCount(static_cast<std::uint32_t>(format.exceptions.size()));
        for (const auto& use : format.exceptions)
            archive.putObject(&use, UseClass, ClassSchema, [&] {
                archive.putSchema(UseSchema);
                archive.putText(use.what);
                archive.put<std::uint32_t>(nameOf(use.measure, pool));
            });
    });
    // Rules are numbered by place. The reader ignores the number and keeps the order instead.
    std::uint32_t place = 0;
    putTable(rules_, [&](const ExceptionRule& rule) {
        archive.put<std::uint32_t>(place++);
        put(archive, rule, pool);
    });
    putTable(wholeAxes_, [&](const auto& each) {
        archive.put<std::uint32_t>(static_cast<std::uint32_t>(each.first.first));
        archive.put<std::uint32_t>(nameOf(each.first.second, pool));
        archive.putText(each.second);
    });
}

void FormatList::read(ArchiveReader& archive, grid::NamePool& pool) {
    // Everything goes into a second list that replaces this one at the very end, so a failure on
    // the way changes nothing. It starts without the usual styles, so that those in the archive
    // come first and keep their numbers.
    FormatList read(*cube_, Nothing());
    const auto forEach = [&archive](auto&& getEach) {
        const auto count = archive.get<std::uint32_t>();
        // Stops a count that can't be true before the loop begins: with 40 bytes left, at most 10
        // entries pass.
        if (count > archive.left() / FewestBytes) archive.fail("The report can't have so many formats");
        for (std::uint32_t i = 0; i < count; ++i) getEach();
    };
    const auto measureOf = [&pool](std::uint32_t number) { return number == 0 ? 0 : pool.id(number); };
    const auto readAtoms = [&](auto& table) {
        forEach([&] {
            const std::uint32_t number = getNumber(archive);
            // The table supplies an atom of its own type, by which getAtom picks the schema to
            // expect.
            auto atom = table.emptyAtom();
            getAtom(archive, atom);
            table.put(number, atom);
        });
    };
    expectSchema(archive, ListSchema);
    readAtoms(read.fonts_);
    readAtoms(read.patterns_);
    readAtoms(read.alignments_);
    readAtoms(read.numbers_);
    // The defaults arrive here too, as style 0, and are an ordinary style until takeDefaults.
    forEach([&] {
        const std::uint32_t number = getNumber(archive);
        Style style;
        style.format = getReferences(archive, pool);
        style.name = archive.getText();
        style.isShared = archive.get<std::uint8_t>() != 0;
        read.styles_[static_cast<int>(number)] = std::move(style);
        // New styles go above the highest number read: after 0, 4 and 7 the next one is 8.
        read.nextStyle_ = std::max(read.nextStyle_, static_cast<int>(number) + 1);
    });
    forEach([&] {
        const std::uint32_t number = getNumber(archive);
        Format format = getReferences(archive, pool);
        const std::uint32_t uses = archive.getCount();
        for (std::uint32_t i = 0; i < uses; ++i)
            archive.getObject([&](std::string_view, std::uint16_t) {
                expectSchema(archive, UseSchema);
                const std::string name = archive.getText();
                const auto measure = archive.get<std::uint32_t>();
                // A measure that the pool doesn't resolve loses its exception here, rather than
                // letting it apply to all measures as 0 would.
                if (measure == 0 || pool.id(measure) != 0) format.exceptions.push_back({measureOf(measure), name});
            });
        read.formats_.put(number, format);
    });
    forEach([&] {
        archive.get<std::uint32_t>();
        read.setRule(getRule(archive));
    });
    forEach([&] {
        // 0 is rows; other values are taken as columns.
        const auto axis = archive.get<std::uint32_t>() == 0 ? grid::AxisId::Rows : grid::AxisId::Columns;
        const auto measure = archive.get<std::uint32_t>();
        const std::string name = archive.getText();
        if (measure == 0 || pool.id(measure) != 0) read.applyRule(axis, measureOf(measure), name);
    });
    // Has to come before addWhatAllHave, which may make the font of calculations out of the
    // defaults.
    read.takeDefaults();
    read.addWhatAllHave();
    *this = std::move(read);
}

// Back from the style in which the archive has them.
void FormatList::takeDefaults() {
    // Without style 0 the defaults stay those of a new list.
    const auto found = styles_.find(0);
    if (found == styles_.end()) return;
    const Format& format = found->second.format;
    // Copies the values, since the atoms behind them are removed below. A part that isn't set
    // gives the default that was there.
    const Defaults told{font(format.parts[Format::ValueFont]), pattern(format.parts[Format::ValuePattern]),
                        alignment(format.parts[Format::Alignment]), defaults_.number};
    // The entry for 0 becomes the general number format, the others what the user chose for their
    // measures.
    for (const auto& each : format.numbers) {
        const auto* atom = numbers_.find(each.what);
        if (atom != nullptr) (each.measure == 0 ? defaults_.number : measures_[each.measure]) = atom->value;
    }
    defaults_ = {told.font, told.pattern, told.alignment, defaults_.number};
    forEachTable([](auto& table, const char*) {
        table.removeAllOf(OfArchive);
        table.freeLastNumbers();
    });
    // Last, because format refers into this style.
    styles_.erase(found);
}

// Written as a whole atom, with schema, kind and owner, so that readFont can use the same check as
// the tables. The owner is dropped on reading.
void write(ArchiveWriter& archive, const Font& font) {
    putAtom(archive, Atom<Font>{font});
}

Font readFont(ArchiveReader& archive) {
    Atom<Font> atom;
    getAtom(archive, atom);
    return atom.value;
}

}  // namespace formats
