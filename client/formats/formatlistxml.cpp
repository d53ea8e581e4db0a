// The list of formats in report files and undo texts.
//
//     <FormatList>
//       <DefaultFormat> <Font Height="-16"/> <NumberFormat RefId="5" Identifier="0%" Decimals="1"/> </DefaultFormat>
//       <Format Id="3"> <FontRef RefId="1" Specifier="1"/> <NumFormatRef RefId="0" Specifier="5"/>
//                       <ExceptUsed Name="Losses" RefId="5"/> </Format>
//       <Style Id="4" Name="Loud"> <FontRef RefId="2" Specifier="0"/> </Style>
//       <Exception Name="Losses" ApplyTo="1" RefId="7"> <ExceptRange Style="Loud" High="0"/> </Exception>
//       <ActiveExcept Name="Losses" Axis="0" RefId="5"/>
//       <FormatAtom Type="font" Id="1" Weight="700"/>
//     </FormatList>
//
// Measures and driving categories are references to the report's pool of names; a measure of 0 stands for all.
// Specifier: 1 for headings, 0 for figures, or a measure.
#include <algorithm>

#include "client/formats/atomxml.h"
#include "client/formats/calculations/expressiontree.h"
#include "client/formats/formatlist.h"
#include "client/support/texts/texts.h"
#include "client/support/xml.h"

namespace formats {

namespace {

using support::ReadError;
using support::readNumber;

constexpr std::pair<AtomKind, const char*> references[] = {
    {FontAtom, "FontRef"}, {PatternAtom, "PatternRef"}, {AlignmentAtom, "AlignRef"}, {NumberAtom, "NumFormatRef"}};

// Finds the element by the kind bit in the reference. It must carry one of the four, as the result
// of the search is used unchecked; NoAtom is therefore kept out by the caller.
const char* referenceTo(AtomReference atom) {
    return std::ranges::find_if(references, [atom](const auto& each) { return (atom & each.first) != 0; })->second;
}

constexpr bool isOfLabels(std::size_t part) {
    return part == Format::LabelFont || part == Format::LabelPattern;
}

// Empty when the attribute is missing, which the readers treat as having no name.
std::string nameOf(pugi::xml_node element) {
    return element.attribute("Name").value();
}

// ---- Measures and drivers

void writeMeasure(pugi::xml_node element, const char* attribute, QmdsId measure, grid::NamePool& pool) {
    // The text made by the pool lives until the end of this statement, long enough for pugixml to
    // copy it.
    element.append_attribute(attribute) = measure == 0 ? "0" : pool.reference(pool.number(measure)).c_str();
}

// Nothing for a measure that the cube lacks.
std::optional<QmdsId> readMeasure(pugi::xml_node element, const char* attribute, const grid::NamePool& pool) {
    // Three outcomes: a missing attribute or "0" gives 0, for all measures; a known reference
    // gives its measure; one that leads to no measure gives nothing, and callers then skip the
    // element.
    const std::string_view reference = element.attribute(attribute).value();
    if (reference.empty() || reference == "0") return 0;
    const QmdsId measure = pool.id(pool.parse(reference));
    return measure == 0 ? std::nullopt : std::optional(measure);
}

// Older reports name several categories that stand together.
grid::PoolNumber readDriver(pugi::xml_node element, grid::NamePool& pool) {
    // A single reference wins, and RefIds isn't looked at then.
    if (const pugi::xml_attribute one = element.attribute("RefId")) return pool.parse(one.value());
    ExpressionTree together{.token = Token::Reference};
    std::string_view list = element.attribute("RefIds").value();
    while (!list.empty()) {
        // Splits at spaces. For "5 7" the first round takes "5" and removes two characters; the
        // second finds no space, takes "7" and removes one. The lower bound on both sizes matters,
        // as neither may go past the end of the list.
        const std::size_t size = std::min(list.find(' '), list.size());
        if (const grid::PoolNumber number = pool.parse(list.substr(0, size)); number != 0)
            together.references.push_back(number);
        list.remove_prefix(std::min(size + 1, list.size()));
    }
    // One category needs no expression around it, and none means that the rule isn't driven.
    if (together.references.size() < 2) return together.references.empty() ? 0 : together.references.front();
    // Several become one reference expression in the pool, so that the rule still has a single
    // driver number.
    return pool.expression(bytesOf(together, pool));
}

// ---- Exceptions

void writeRule(pugi::xml_node element, const ExceptionRule& rule, grid::NamePool& pool, bool withMacro) {
    element.append_attribute("Name") = rule.name.c_str();
    // Left out for All, which readRule assumes when it is missing.
    if (rule.where != ExceptionRule::Where::All) element.append_attribute("ApplyTo") = static_cast<int>(rule.where);
    if (rule.driver != 0) element.append_attribute("RefId") = pool.reference(rule.driver).c_str();
    for (const ExceptionRange& range : rule.ranges) {
        pugi::xml_node stored = element.append_child("ExceptRange");
        stored.append_attribute("Style") = range.style.c_str();
        if (range.isHiding) stored.append_attribute("Type") = 1;
        // A bound that is open isn't written, and reading puts the open value back. A range with
        // High="0" alone therefore runs from -Open to 0.
        if (range.high < ExceptionRange::Open) support::writeReal(stored, "High", range.high);
        if (range.low > -ExceptionRange::Open) support::writeReal(stored, "Low", range.low);
    }
    // Macros are written only with Which::All; a report saved with what is in use goes without
    // them.
    if (withMacro && !rule.macro.empty()) element.append_attribute("ExceptionMacro") = rule.macro.c_str();
    if (withMacro && !rule.macroStyle.empty())
        element.append_attribute("ExceptionMacroStyle") = rule.macroStyle.c_str();
}

ExceptionRule readRule(pugi::xml_node element, grid::NamePool& pool) {
    using Where = ExceptionRule::Where;
    ExceptionRule rule{.name = nameOf(element)};
    rule.where = support::readChoice(element, "ApplyTo", Where::All, Where::Selection, Where::All);
    // May add an expression to the pool, which is why the pool isn't const here.
    rule.driver = readDriver(element, pool);
    // A missing bound leaves that side open, and only a Type of 1 makes a range hide.
    for (const pugi::xml_node& stored : element.children("ExceptRange"))
        rule.ranges.push_back({.style = stored.attribute("Style").value(),
                               .isHiding = readNumber(stored, "Type", 0, 0, 1) == 1,
                               .low = support::readReal(stored, "Low").value_or(-ExceptionRange::Open),
                               .high = support::readReal(stored, "High").value_or(ExceptionRange::Open)});
    rule.macro = element.attribute("ExceptionMacro").value();
    rule.macroStyle = element.attribute("ExceptionMacroStyle").value();
    return rule;
}

// ---- References of formats

void writeReferences(pugi::xml_node element, const Format& format, grid::NamePool& pool) {
    // Hands back the new element, so that the caller can add the Specifier, which means different
    // things for parts and for number formats.
    const auto add = [&element](AtomReference atom) {
        pugi::xml_node reference = element.append_child(referenceTo(atom));
        reference.append_attribute("RefId") = indexOf(atom);
        return reference;
    };
    // Parts that aren't set are left out. Unlike in archives position means nothing here: the
    // element's name gives the kind, and the Specifier tells headings from figures.
    for (std::size_t part = 0; part < format.parts.size(); ++part)
        if (format.parts[part] != NoAtom)
            add(format.parts[part]).append_attribute("Specifier") = isOfLabels(part) ? 1 : 0;
    for (const auto& each : format.numbers) writeMeasure(add(each.what), "Specifier", each.measure, pool);
    for (const auto& each : format.exceptions) {
        pugi::xml_node used = element.append_child("ExceptUsed");
        used.append_attribute("Name") = each.what.c_str();
        writeMeasure(used, "RefId", each.measure, pool);
    }
}

Format readReferences(pugi::xml_node element, const grid::NamePool& pool) {
    Format format;
    // The kind comes from the element's name and the number is kept within LargestNumber, so it
    // can't reach the kind bits: a FontRef with RefId 1 becomes FontAtom | 1.
    const auto referenceOf = [](pugi::xml_node from, AtomKind kind) {
        return AtomReference{kind} | static_cast<AtomReference>(readNumber(from, "RefId", 0, 0, LargestNumber));
    };
    // Hides the function of this name, which takes a part instead. A missing Specifier reads as 0
    // and so means figures.
    const auto isOfLabels = [](pugi::xml_node from) { return from.attribute("Specifier").as_int() != 0; };
    // If several elements name the same part, the last one stays.
    for (const pugi::xml_node& each : element.children("FontRef"))
        format.parts[isOfLabels(each) ? Format::LabelFont : Format::ValueFont] = referenceOf(each, FontAtom);
    for (const pugi::xml_node& each : element.children("PatternRef"))
        format.parts[isOfLabels(each) ? Format::LabelPattern : Format::ValuePattern] = referenceOf(each, PatternAtom);
    // Alignment has one part for headings and figures, so its Specifier isn't read.
    for (const pugi::xml_node& each : element.children("AlignRef"))
        format.parts[Format::Alignment] = referenceOf(each, AlignmentAtom);
    // An entry whose measure can't be resolved is skipped, here and for exceptions; as 0 it would
    // apply to all measures.
    for (const pugi::xml_node& each : element.children("NumFormatRef"))
        if (const auto measure = readMeasure(each, "Specifier", pool))
            format.numbers.push_back({*measure, referenceOf(each, NumberAtom)});
    for (const pugi::xml_node& each : element.children("ExceptUsed"))
        if (const auto measure = readMeasure(each, "RefId", pool))
            format.exceptions.push_back({*measure, nameOf(each)});
    return format;
}

}  // namespace

// ---- Writing

void FormatList::writeDefaults(pugi::xml_node list, grid::NamePool& pool) const {
    pugi::xml_node element = list.append_child("DefaultFormat");
    // What a new list starts with. Only differences from it are written, as reading begins with
    // the same values.
    const Defaults usual;
    const auto add = [&](const char* name, const auto& value, const auto& usually) {
        // The namespace is needed: inside a member function, plain write would find the methods of
        // the class.
        if (value != usually) formats::write(element.append_child(name), value);
    };
    add("Pattern", defaults_.pattern, usual.pattern);
    add("Font", defaults_.font, usual.font);
    add("Align", defaults_.alignment, usual.alignment);
    add("NumberFormat", defaults_.number, usual.number);
    // Written even where they equal the general format, because the user's choice also overrides
    // what the cube says.
    for (const auto& [measure, number] : measures_) {
        pugi::xml_node stored = element.append_child("NumberFormat");
        writeMeasure(stored, "RefId", measure, pool);
        formats::write(stored, number);
    }
    // If nothing differs, there is no DefaultFormat element at all.
    if (!element.first_child()) list.remove_child(element);
}

void FormatList::write(pugi::xml_node settings, grid::NamePool& pool, Which which) const {
    // The empty node asks for everything. Otherwise the report around the settings is searched,
    // before the elements below are added to it.
    const Stored stored = toStore(which == Which::All ? pugi::xml_node() : settings.parent());
    pugi::xml_node list = settings.append_child("FormatList");
    writeDefaults(list, pool);
    for (const auto& [number, format] : stored.formats) {
        pugi::xml_node element = list.append_child("Format");
        element.append_attribute("Id") = number;
        writeReferences(element, format, pool);
    }
    for (const int number : stored.styles) {
        const Style& style = styles_.at(number);
        pugi::xml_node element = list.append_child("Style");
        element.append_attribute("Id") = number;
        element.append_attribute("Name") = style.name.c_str();
        // Only written: readStyles doesn't look at it, as the kind follows from the name.
        if (const StyleKind kind = kindOfStyle(style.name); kind != StyleKind::Named)
            element.append_attribute("Type") = static_cast<int>(kind);
        if (style.isShared) element.append_attribute("Shared") = "true";
        writeReferences(element, style.format, pool);
    }
    for (const ExceptionRule& rule : rules_) writeRule(list.append_child("Exception"), rule, pool, which == Which::All);
    for (const auto& [place, name] : wholeAxes_) {
        pugi::xml_node element = list.append_child("ActiveExcept");
        element.append_attribute("Name") = name.c_str();
        element.append_attribute("Axis") = static_cast<int>(place.first);
        writeMeasure(element, "RefId", place.second, pool);
    }
    // The set holds atoms of all kinds, so each table goes through it and writes those that it
    // finds, under its own type name.
    forEachTable([&](const auto& table, const char* type) {
        for (const AtomReference reference : stored.atoms) {
            const auto* atom = table.find(reference);
            if (atom == nullptr) continue;
            pugi::xml_node element = list.append_child("FormatAtom");
            element.append_attribute("Type") = type;
            element.append_attribute("Id") = indexOf(reference);
            // Left out for OfAll, which readAtoms assumes when it is missing.
            if (atom->owner != OfAll) element.append_attribute("OwnerStyle") = atom->owner;
            formats::write(element, atom->value);
        }
    });
}

// ---- Reading

void FormatList::readDefaults(pugi::xml_node element, const grid::NamePool& pool) {
    formats::read(element, defaults_.font);  // as older reports have it
    // Comes second, so that a Font element prevails over attributes that stand on DefaultFormat
    // itself.
    if (const pugi::xml_node font = element.child("Font")) formats::read(font, defaults_.font);
    formats::read(element.child("Pattern"), defaults_.pattern);
    formats::read(element.child("Align"), defaults_.alignment);
    for (const pugi::xml_node& each : element.children("NumberFormat")) {
        const auto measure = readMeasure(each, "RefId", pool);
        if (!measure) continue;
        // Reading starts from what applies so far: for a measure that is the user's choice, else
        // the cube's format, else the general one. The general format should therefore come first
        // in the file, as writeDefaults puts it.
        NumberFormat number = *measure == 0 ? defaults_.number : numberOf(*measure);
        formats::read(each, number);
        if (*measure == 0)
            defaults_.number = number;
        else
            measures_[*measure] = number;
    }
}

void FormatList::readAtoms(pugi::xml_node list) {
    for (const pugi::xml_node& element : list.children("FormatAtom")) {
        const std::string_view type = element.attribute("Type").value();
        const auto number = static_cast<std::uint32_t>(readNumber(element, "Id", 0, 0, LargestNumber));
        const auto owner = static_cast<int>(readNumber(element, "OwnerStyle", OfAll, OfCalculation, LargestNumber));
        // The type picks the table by the same names that write uses. An atom of a type that none
        // of them has is passed over.
        forEachTable([&](auto& table, const char* name) {
            if (type != name) return;
            auto atom = table.emptyAtom();
            atom.owner = owner;
            formats::read(element, atom.value);
            table.put(number, atom);
        });
    }
}

void FormatList::readStyles(pugi::xml_node list, const grid::NamePool& pool) {
    for (const pugi::xml_node& element : list.children("Style")) {
        // A style without a number gets the next free one. The lowest is 1, which keeps 0 for
        // none.
        const auto number = static_cast<int>(readNumber(element, "Id", nextStyle_, 1, LargestNumber));
        Style style{nameOf(element), element.attribute("Shared").as_bool(), readReferences(element, pool)};
        // Skipped before its atoms are claimed or its number is counted.
        if (style.name.empty()) continue;
        // Makes the style the owner of the atoms that it refers to, whatever the file says of
        // them. removeStyle and setStyle find atoms to remove by their owner, and styleOf
        // recognises a style by it.
        const auto own = [&](AtomReference reference) {
            forEachTable([&](auto& table, const char*) { table.give(reference, number); });
        };
        std::ranges::for_each(style.format.parts, own);
        for (const auto& each : style.format.numbers) own(each.what);
        styles_[number] = std::move(style);
        // After a style with Id 4, one without an Id becomes 5.
        nextStyle_ = std::max(nextStyle_, number + 1);
    }
}

void FormatList::read(pugi::xml_node settings, grid::NamePool& pool) {
    const pugi::xml_node list = settings.child("FormatList");
    // Filled apart from this list and moved over it at the end, so that a failure leaves the old
    // state whole.
    FormatList read(*cube_, Nothing());
    read.readDefaults(list.child("DefaultFormat"), pool);
    // Atoms come before styles, because readStyles changes the owner of atoms that have to be
    // there already.
    read.readAtoms(list);
    read.readStyles(list, pool);
    for (const pugi::xml_node& element : list.children("Format"))
        read.formats_.put(static_cast<std::uint32_t>(readNumber(element, "Id", 0, 0, LargestNumber)),
                          readReferences(element, pool));
    // Rules come before ActiveExcept, which looks them up by name.
    for (const pugi::xml_node& element : list.children("Exception"))
        if (!nameOf(element).empty()) read.setRule(readRule(element, pool));
    for (const pugi::xml_node& element : list.children("ActiveExcept")) {
        const ExceptionRule* rule = read.findRule(nameOf(element));
        const auto measure = readMeasure(element, "RefId", pool);
        // Unlike the formats' own exceptions, one for a whole axis counts only if its rule is in
        // the file. The pointer stays good in the loop below, since applyRule doesn't touch the
        // rules.
        if (rule == nullptr || !measure) continue;
        using Where = ExceptionRule::Where;
        // -1 when no axis is given; then the rule itself decides. One for Rows goes to rows, one
        // for All to both axes, and one for Selection to neither. With Axis="0" only the axis of
        // that number gets it, whatever the rule says.
        const auto place = readNumber(element, "Axis", -1, 0, 1);
        for (const auto& [axis, where] :
             {std::pair{grid::AxisId::Rows, Where::Rows}, {grid::AxisId::Columns, Where::Columns}})
            if (place < 0 ? rule->where == where || rule->where == Where::All : place == static_cast<int>(axis))
                read.applyRule(axis, *measure, rule->name);
    }
    // Last, so that the styles and the font of calculations from the file are found and only
    // missing ones are made.
    read.addWhatAllHave();
    *this = std::move(read);
}

}  // namespace formats
