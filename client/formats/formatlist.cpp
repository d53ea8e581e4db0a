/*
 * Turns the numbers that members hold into looks and keeps the atoms behind them in step with
 * styles and defaults. A format holds references into separate atom tables; a reference that finds
 * nothing falls through to the defaults or to an unset value, which is how a removed style lets go
 * of its users. Style changes overwrite atoms in place, so the references stay valid and no format
 * has to be visited. Exception rules are tied to whole axes, and to style names in their ranges,
 * by text, so removals clean up those texts as well.
 */
#include "client/formats/formatlist.h"

#include <algorithm>

#include "client/support/texts/texts.h"
#include "platform/text/text.h"

namespace formats {

using support::TextId;

namespace {

constexpr std::pair<TextId, StyleKind> namedKinds[] = {{TextId::HiddenStyle, StyleKind::Hidden},
                                                       {TextId::LowExceptionsStyle, StyleKind::LowExceptions},
                                                       {TextId::HighExceptionsStyle, StyleKind::HighExceptions}};

}  // namespace

// The kind follows from the name alone, whatever its case. setStyle relies on this to recognise
// the styles for exceptions.
StyleKind kindOfStyle(std::string_view name) {
    for (const auto& [text, kind] : namedKinds)
        if (platform::equalIgnoringCase(name, support::text(text))) return kind;
    return StyleKind::Named;
}

// The cube is held by pointer and must outlive the list. The defaults have to be set first,
// because the font of calculations is made from them.
FormatList::FormatList(const cube::Cube& cube, const Defaults& defaults) : cube_(&cube), defaults_(defaults) {
    addWhatAllHave();
}

// Also runs at the end of both ways of reading, so it adds just what is missing. The font of
// calculations is recognised by its owner, since its number is stored nowhere else; the table
// gives bare numbers, to which FontAtom is added to make a reference.
void FormatList::addWhatAllHave() {
    for (const auto& [number, atom] : fonts_)
        if (atom.owner == OfDefaults) calculationFont_ = FontAtom | number;
    if (calculationFont_ == NoAtom) calculationFont_ = add(defaults_.font, OfDefaults);
    constexpr Color red = rgb(255, 0, 0), green = rgb(0, 128, 0);
    const auto standingOut = [&](Color color) {
        Font font;
        font.weight = Font::Bold;
        font.color = color;
        return StyleDefinition{.font = font, .pattern = Pattern(), .alignment = Alignment()};
    };
    // In a new list this order gives the numbers 1, 2 and 3, as nextStyle_ starts at 1.
    const std::pair<TextId, StyleDefinition> always[] = {{TextId::HighExceptionsStyle, standingOut(green)},
                                                         {TextId::LowExceptionsStyle, standingOut(red)},
                                                         {TextId::HiddenStyle, {}}};
    for (const auto& [name, definition] : always)
        if (findStyle(support::text(name)) == 0) setStyle(support::text(name), definition);
}

// ---- Formats

const Format& FormatList::format(grid::FormatId id) const {
    // Static because a reference to it is returned and has to outlive the call.
    static const Format Nothing;
    const Format* found = formats_.find(id & ~grid::FormatBit);
    return found == nullptr ? Nothing : *found;
}

bool FormatList::has(AtomReference reference) const {
    return fonts_.find(reference) != nullptr || patterns_.find(reference) != nullptr ||
           alignments_.find(reference) != nullptr || numbers_.find(reference) != nullptr;
}

// An exact measure wins wherever it stands in the list. With entries for 0 and 5, measure 5 gets
// its own, and measure 7 that of 0; if the atom for 5 is gone, 5 falls back to that of 0 too.
const Atom<NumberFormat>* FormatList::number(const Format& format, QmdsId measure) const {
    const Atom<NumberFormat>* ofAll = nullptr;
    for (const ForMeasure<AtomReference>& each : format.numbers) {
        if (each.measure == measure)
            if (const auto* found = numbers_.find(each.what)) return found;
        if (each.measure == 0) ofAll = numbers_.find(each.what);
    }
    return ofAll;
}

// ---- Defaults

void FormatList::setDefaults(const Defaults& defaults) {
    // Read before the defaults change: font() falls back to them, and the slant is the one thing
    // that the font of calculations keeps of its own.
    const bool isSlanted = font(calculationFont_).italic;
    defaults_ = defaults;
    slantCalculations(isSlanted);
}

void FormatList::slantCalculations(bool on) {
    Font font = defaults_.font;
    font.italic = on;
    // Changed in place, so formats that already refer to this font follow.
    fonts_.change(calculationFont_, font);
}

NumberFormat FormatList::numberOf(QmdsId measure) const {
    if (const auto chosen = measures_.find(measure); chosen != measures_.end()) return chosen->second;
    return parseCubeFormat(cube_->category(measure).text(cube::Text::Format)).value_or(defaults_.number);
}

// ---- Styles

int FormatList::findStyle(std::string_view name) const {
    // 0 can mean none because new styles are numbered from 1.
    for (const auto& [number, style] : styles_)
        if (platform::equalIgnoringCase(style.name, name)) return number;
    return 0;
}

StyleDefinition FormatList::definition(int style) const {
    StyleDefinition definition;
    const auto found = styles_.find(style);
    if (found == styles_.end()) return definition;
    const auto& parts = found->second.format.parts;
    if (const auto* font = fonts_.find(parts[Format::ValueFont])) definition.font = font->value;
    if (const auto* pattern = patterns_.find(parts[Format::ValuePattern])) definition.pattern = pattern->value;
    if (const auto* alignment = alignments_.find(parts[Format::Alignment])) definition.alignment = alignment->value;
    // Here `this->` is needed, as the new variable already hides the method of the same name.
    if (const auto* number = this->number(found->second.format, 0)) definition.number = number->value;
    return definition;
}

int FormatList::styleOf(const Format& format) const {
    int style = 0;
    const auto look = [&](AtomReference reference) {
        forEachTable([&](const auto& table, const char*) {
            const auto* atom = table.find(reference);
            // The first atom owned by a style decides, parts before number formats: a font of
            // style 4 and an alignment of style 2 give 4.
            if (style == 0 && atom != nullptr && atom->owner > 0) style = atom->owner;
        });
    };
    std::ranges::for_each(format.parts, look);
    for (const auto& each : format.numbers) look(each.what);
    return style;
}

bool FormatList::setStyle(std::string_view name, const StyleDefinition& definition, bool isShared) {
    if (name.empty()) return false;
    // Compares exactly, unlike findStyle: names that differ in case are two styles here.
    const auto known = std::ranges::find_if(styles_, [name](const auto& each) { return each.second.name == name; });
    const int number = known == styles_.end() ? nextStyle_++ : known->first;
    Style& style = styles_[number];
    style.name = name;
    style.isShared = isShared;

    // An atom that is there changes for all formats that refer to it; what isn't set any more goes.
    const auto set = [number](auto& table, const auto& value, AtomReference& reference) {
        if (!value) {
            // Formats that still hold references to these atoms find nothing there afterwards, so
            // that part of their look is open again.
            table.removeAllOf(number);
            reference = NoAtom;
        } else if (table.find(reference) != nullptr) {
            table.change(reference, *value);
        } else {
            reference = table.add(*value, number);
        }
    };
    auto& parts = style.format.parts;
    set(fonts_, definition.font, parts[Format::ValueFont]);
    set(patterns_, definition.pattern, parts[Format::ValuePattern]);
    set(alignments_, definition.alignment, parts[Format::Alignment]);
    // Headings share the atoms of the figures. This has to follow the calls above, which may have
    // put other references there.
    parts[Format::LabelFont] = parts[Format::ValueFont];
    parts[Format::LabelPattern] = parts[Format::ValuePattern];
    const StyleKind kind = kindOfStyle(name);
    const bool isForExceptions = kind == StyleKind::LowExceptions || kind == StyleKind::HighExceptions;
    // Starts from the atom the style has, so that a new number format changes it in place. For
    // exceptions nothing is passed, which removes it.
    AtomReference written = style.format.numbers.empty() ? NoAtom : style.format.numbers.front().what;
    set(numbers_, isForExceptions ? std::nullopt : definition.number, written);
    style.format.numbers.clear();
    if (written != NoAtom) style.format.numbers = {{0, written}};
    return true;
}

void FormatList::removeStyle(int number) {
    const auto found = styles_.find(number);
    if (found == styles_.end()) return;
    // Ranges name their style by text, so they are cleared while the style, and with it its name,
    // still exists.
    for (ExceptionRule& rule : rules_)
        std::erase_if(rule.ranges, [&](const ExceptionRange& each) { return each.style == found->second.name; });
    fonts_.removeAllOf(number);
    patterns_.removeAllOf(number);
    alignments_.removeAllOf(number);
    numbers_.removeAllOf(number);
    styles_.erase(found);
}

// ---- Exceptions

const ExceptionRule* FormatList::findRule(std::string_view name) const {
    // The pointer holds until rules_ changes next.
    const auto found = std::ranges::find(rules_, name, &ExceptionRule::name);
    return found == rules_.end() ? nullptr : &*found;
}

// A rule that is replaced keeps its place in the order, and axes that name it use the new one.
void FormatList::setRule(const ExceptionRule& rule) {
    const auto found = std::ranges::find(rules_, rule.name, &ExceptionRule::name);
    if (found == rules_.end())
        rules_.push_back(rule);
    else
        *found = rule;
}

void FormatList::removeRule(std::string_view name) {
    stopRule(name);
    std::erase_if(rules_, [name](const ExceptionRule& each) { return each.name == name; });
}

void FormatList::stopRule(std::string_view name) {
    std::erase_if(wholeAxes_, [name](const auto& each) { return each.second == name; });
}

// The view points into the map and ends when this entry is changed or erased.
std::string_view FormatList::ruleOf(grid::AxisId axis, QmdsId measure) const {
    const auto found = wholeAxes_.find({axis, measure});
    return found == wholeAxes_.end() ? std::string_view() : found->second;
}

// An axis and measure have one rule at most; an empty name takes it away.
void FormatList::applyRule(grid::AxisId axis, QmdsId measure, std::string_view name) {
    if (name.empty())
        wholeAxes_.erase({axis, measure});
    else
        wholeAxes_[{axis, measure}] = name;
}

}  // namespace formats
