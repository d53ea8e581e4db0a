// What a report's file needs of its list of formats.
#include <algorithm>
#include <unordered_set>

#include "client/formats/formatlist.h"

namespace formats {

namespace {

// The numbers of all formats that a report's text names.
struct FormatsInUse : pugi::xml_tree_walker {
    // Returning true keeps the walk going through the whole tree. A number named many times is
    // kept once.
    bool for_each(pugi::xml_node& node) override {
        if (const pugi::xml_attribute format = node.attribute("Format")) numbers.insert(format.as_uint());
        return true;
    }
    std::unordered_set<std::uint32_t> numbers;
};

}  // namespace

// Another report text may give the numbers of removed atoms again.
Format FormatList::withoutRemoved(Format format) const {
    // The place of a part tells what it is for, so a missing one is emptied where it stands.
    // Entries for numbers carry their own key and can be erased.
    for (AtomReference& part : format.parts)
        if (!has(part)) part = NoAtom;
    std::erase_if(format.numbers, [this](const auto& each) { return !has(each.what); });
    return format;
}

// Without a report node all formats and styles are stored, otherwise just those in use.
FormatList::Stored FormatList::toStore(pugi::xml_node report) const {
    FormatsInUse inUse;
    report.traverse(inUse);
    // The font of calculations is kept even if no format refers to it.
    Stored stored{{}, {}, {calculationFont_}};
    const auto note = [&](const Format& format) {
        stored.atoms.insert(format.parts.begin(), format.parts.end());
        for (const auto& each : format.numbers) stored.atoms.insert(each.what);
    };
    for (const auto& [number, format] : formats_) {
        if (report && !inUse.numbers.contains(number)) continue;
        stored.formats.emplace_back(number, withoutRemoved(format));
        note(stored.formats.back().second);
    }
    // A style is in use if a stored format takes atoms from it, so this has to follow the loop
    // that notes them.
    std::set<int> owners;
    forEachTable([&](const auto& table, const char*) {
        for (const AtomReference reference : stored.atoms)
            if (const auto* atom = table.find(reference)) owners.insert(atom->owner);
    });
    const auto isNamed = [](const ExceptionRule& rule, const Style& style) {
        return std::ranges::find(rule.ranges, style.name, &ExceptionRange::style) != rule.ranges.end();
    };
    for (const auto& [number, style] : styles_) {
        // Styles whose names have a meaning stay even when idle. So do those that an exception
        // names, since its ranges refer to them by name and not by atoms.
        const bool isUsed =
            !report || owners.contains(number) || kindOfStyle(style.name) != StyleKind::Named ||
            std::ranges::any_of(rules_, [&, &style = style](const auto& rule) { return isNamed(rule, style); });
        if (!isUsed) continue;
        stored.styles.push_back(number);
        note(style.format);
    }
    return stored;
}

}  // namespace formats
