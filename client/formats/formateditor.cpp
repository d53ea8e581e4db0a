/*
 * Carries out the user's changes to fonts, numbers, styles, hidden members and exceptions. Most go
 * through change(), which puts them under a grid::Change guard, marks the formats as touched and
 * then calls done(). edit() builds on it for members: it copies their formats, changes the copies,
 * adds them to the FormatList and gives the members the new ids. Changes to the defaults, styles
 * and rules go straight to the FormatList. Some steps run others inside them; the outermost guard
 * then carries the text of the step.
 */
#include "client/formats/formateditor.h"

#include <algorithm>
#include <cerrno>
#include <map>

#include "client/formats/sharedlooks.h"

namespace formats {

using grid::AxisId;
using support::TextId;

namespace {

constexpr grid::UndoText ofFormat{TextId::UndoFormat, TextId::RedoFormat},
    ofStyle{TextId::UndoStyle, TextId::RedoStyle}, ofNumber{TextId::UndoMeasureFormat, TextId::RedoMeasureFormat},
    ofException{TextId::UndoException, TextId::RedoException},
    ofClearing{TextId::UndoClearException, TextId::RedoClearException},
    ofDeleting{TextId::UndoDeleteException, TextId::RedoDeleteException},
    ofAdding{TextId::UndoAddException, TextId::RedoAddException},
    ofReplacing{TextId::UndoReplaceException, TextId::RedoReplaceException};

template <class What>
void put(std::vector<ForMeasure<What>>& all, QmdsId measure, const What& what) {
    // Takes out the old entry first, as a format has one for each measure at most. The new one
    // goes to the end, even when it replaces one from the middle.
    std::erase_if(all, [measure](const auto& each) { return each.measure == measure; });
    all.push_back({measure, what});
}

}  // namespace

// ---- The frame of all changes

template <class Change>
void FormatEditor::change(grid::UndoText text, Change&& change) {
    // The guard has to stand before anything is changed, and done() comes last, when the change
    // and the touch are both behind it.
    grid::Change guard(report_, text);
    change();
    report_.touch(grid::Grid::Touched::Formats);
    guard.done();
}

// The format lies in one of three places: in the axis's settings for the member of kind Other,
// with the member itself, or with one of its blanks. Blanks count from 1, so blank 1 is entry 0;
// one beyond the list has no format.
grid::FormatId FormatEditor::formatOf(const grid::MemberRef& member) const {
    const grid::Axis& axis = report_.axis(member.axis);
    if (axis.kind(member.member) == grid::MemberKind::Other) return axis.content().other.format;
    if (member.blank == 0) return axis.format(member.member);
    const auto& blanks = axis.blanks(member.member);
    const auto place = static_cast<std::size_t>(member.blank - 1);
    return place < blanks.size() ? blanks[place].format : grid::NoFormat;
}

// The counterpart of formatOf(). A member of kind Other is written through the axis's settings,
// copied whole so that the rest of them stays; the others go to the grid in a single call.
void FormatEditor::setFormat(const Members& members, grid::FormatId format) {
    Members plain;
    for (const grid::MemberRef& each : members) {
        const grid::Axis& axis = report_.axis(each.axis);
        if (axis.kind(each.member) != grid::MemberKind::Other) {
            plain.push_back(each);
            continue;
        }
        grid::OtherSettings settings = axis.content().other;
        settings.format = format;
        report_.edit().setOther(each.axis, settings);
    }
    report_.edit().setFormat(plain, format);
}

// Members that looked alike look alike afterwards.
template <class Change>
void FormatEditor::edit(const Members& members, grid::UndoText text, Change&& change) {
    if (members.empty()) return;
    // Groups the members before anything is written. Three members with formats 4, 4 and 7 need
    // two new formats, and each group keeps whatever the change doesn't touch.
    std::map<grid::FormatId, Members> byFormat;
    for (const grid::MemberRef& each : members) byFormat[formatOf(each)].push_back(each);
    this->change(text, [&] {
        for (const auto& [old, theirs] : byFormat) {
            // Works on a copy, since members that weren't chosen may use the same format.
            Format format = formats_.format(old);
            change(format);
            setFormat(theirs, formats_.add(format));
        }
    });
}

FormatEditor::Members FormatEditor::walk(grid::Walk which, const grid::Selection* selection) const {
    Members members;
    for (const AxisId axis : grid::allAxes)
        report_.axis(axis).walk(
            which,
            [&](grid::MemberRef member) {
                members.push_back(member);
                return true;
            },
            selection);
    return members;
}

// ---- Members

void FormatEditor::set(const Members& members, const FormatChoice& choice) {
    edit(members, ofFormat, [&](Format& format) {
        const auto set = [&](const auto& value, Format::Part part) {
            // What the choice leaves empty stays as the format had it, open or set.
            if (value) format.parts[part] = formats_.add(*value);
        };
        set(choice.valueFont, Format::ValueFont);
        set(choice.labelFont, Format::LabelFont);
        set(choice.valuePattern, Format::ValuePattern);
        set(choice.labelPattern, Format::LabelPattern);
        set(choice.alignment, Format::Alignment);
        if (choice.number) put(format.numbers, choice.measure, formats_.add(*choice.number));
    });
}

template <class Change>
void FormatEditor::toggle(const Members& members, Change&& change) {
    edit(members, ofFormat, [&](Format& format) {
        // Each font is turned on its own: bold values with normal labels become normal values with
        // bold labels. Both parts are set afterwards, even if the format had left them open.
        for (const Format::Part part : {Format::ValueFont, Format::LabelFont}) {
            Font font = formats_.font(format.parts[part]);
            change(font);
            format.parts[part] = formats_.add(font);
        }
    });
}

void FormatEditor::toggleBold(const Members& members) {
    // A weight that is neither Normal nor Bold goes to Normal: 600 becomes 400, and only the next
    // call makes it 700.
    toggle(members, [](Font& font) { font.weight = font.weight == Font::Normal ? Font::Bold : Font::Normal; });
}

void FormatEditor::toggleItalic(const Members& members) {
    toggle(members, [](Font& font) { font.italic = !font.italic; });
}

void FormatEditor::showAsMoney(const Members& members) {
    const QmdsId measure = report_.currentMeasure();
    edit(members, ofFormat, [&](Format& format) {
        // Starts from the member's own number format, else from the one that holds for the
        // measure, and replaces just the mask, so the other settings carry over.
        const Atom<NumberFormat>* own = formats_.number(format, measure);
        NumberFormat number = own != nullptr ? own->value : formats_.numberOf(measure);
        number.mask = NumberMask::Money;
        put(format.numbers, measure, formats_.add(number));
    });
}

bool FormatEditor::applyStyle(const Members& members, std::string_view name) {
    const int number = formats_.findStyle(name);
    if (number == 0) return false;
    // The name has to be known before its kind counts. A hidden style changes no format; it only
    // hides the members, as a step of hiding.
    if (kindOfStyle(name) == StyleKind::Hidden) {
        hide(members);
        return true;
    }
    const Format style = formats_.styles().at(number).format;
    edit(members, ofStyle, [&](Format& format) {
        // Parts that the style leaves open don't erase what the member has.
        for (std::size_t part = 0; part < format.parts.size(); ++part)
            if (style.parts[part] != NoAtom) format.parts[part] = style.parts[part];
        // The style's numbers are set for the current measure, whatever measure they are listed
        // under.
        for (const auto& each : style.numbers) put(format.numbers, report_.currentMeasure(), each.what);
    });
    return true;
}

const Format& FormatEditor::commonFormat(const Members& members) const {
    // Compares ids with that of the first member. Without members the test holds trivially, and
    // the result is the format of NoFormat.
    const grid::FormatId first = members.empty() ? grid::NoFormat : formatOf(members.front());
    const bool isCommon =
        std::ranges::all_of(members, [&](const grid::MemberRef& each) { return formatOf(each) == first; });
    return formats_.format(isCommon ? first : grid::NoFormat);
}

// ---- Hiding

void FormatEditor::hide(const Members& members) {
    if (members.empty()) return;
    grid::Change guard(report_, grid::UndoText::HideCategories);
    // If the grid hid nothing, done() isn't called and no formats are touched.
    if (report_.edit().hide(members) == grid::Outcome::Done) guard.done();
}

void FormatEditor::hideOthers(const grid::Selection& selection) {
    hide(walk(grid::Walk::Unselected, &selection));
}

void FormatEditor::hideAboveLowest() {
    hide(walk(grid::Walk::AboveLowest));
}

void FormatEditor::unhideAll() {
    grid::Change guard(report_, grid::UndoText::UnhideCategories);
    bool anyHidden = false;
    // unhide() stands left of the ||, so it runs for each axis; the other way round, the first
    // success would leave the later axes hidden.
    for (const AxisId axis : grid::allAxes) anyHidden = report_.edit().unhide(axis) == grid::Outcome::Done || anyHidden;
    if (anyHidden) guard.done();
}

// ---- All of the report

void FormatEditor::setDefaults(const Defaults& defaults) {
    if (defaults != formats_.defaults()) change(ofFormat, [&] { formats_.setDefaults(defaults); });
}

void FormatEditor::setNumber(std::span<const QmdsId> measures, const NumberFormat& number) {
    if (measures.empty()) return;
    change(ofNumber, [&] {
        for (const QmdsId measure : measures) formats_.setNumber(measure, number);
    });
}

platform::Result<void> FormatEditor::setStyle(std::string_view name, const StyleDefinition& definition, bool isShared) {
    if (name.empty()) return platform::fail(platform::Failure{EINVAL, "A style needs a name."});
    const auto& styles = formats_.styles();
    // Has to be found out before the change, which replaces the style's entry and with it the old
    // isShared.
    const bool wasShared = std::ranges::any_of(
        styles, [name](const auto& each) { return each.second.name == name && each.second.isShared; });
    change(ofStyle, [&] { formats_.setStyle(name, definition, isShared); });
    // By now the report has the style. The result tells only of the sharing, so a failure here
    // takes nothing back.
    if (isShared) return shareStyle(name, definition);
    return wasShared ? stopSharingStyle(name) : platform::Result<void>();
}

platform::Result<void> FormatEditor::removeStyle(int number) {
    const auto found = formats_.styles().find(number);
    if (found == formats_.styles().end()) return {};
    // A copy, because removeStyle() takes away the entry that `found` points to, while name and
    // isShared are still needed.
    const Style style = found->second;
    change(ofStyle, [&] { formats_.removeStyle(number); });
    return style.isShared ? stopSharingStyle(style.name) : platform::Result<void>();
}

// ---- Exceptions

// Members whose formats name exceptions; also those that are known but not shown now.
FormatEditor::Members FormatEditor::withExceptions(std::optional<AxisId> only) const {
    Members members;
    for (const AxisId id : grid::allAxes) {
        if (only && id != *only) continue;
        const auto take = [&](grid::MemberId member) {
            if (member != 0 && !formats_.format(formatOf({id, member})).exceptions.empty())
                members.push_back({id, member});
        };
        for (const grid::Block& block : report_.axis(id).content().blocks)
            for (const grid::Group& group : block) {
                // Goes through the whole trees and the remembered members rather than what is on
                // show, so that no exception comes back when a member appears again.
                for (grid::MemberTree::Node node = 0; node < group.tree->size(); ++node) take(group.tree->member(node));
                if (!group.remembered) continue;
                for (const grid::Remembered& each : *group.remembered) take(each.member);
            }
    }
    return members;
}

// An empty name stands for all; a measure of 0 as well.
void FormatEditor::takeFromMembers(const Members& members, QmdsId measure, std::string_view name) {
    // Runs inside the step of its callers, hence the empty text. If no member names an exception,
    // edit() returns at once.
    edit(members, {}, [&](Format& format) {
        std::erase_if(format.exceptions, [&](const ForMeasure<std::string>& each) {
            return (measure == 0 || each.measure == measure) && (name.empty() || each.what == name);
        });
    });
}

bool FormatEditor::applyException(std::string_view name, const Members& members) {
    const ExceptionRule* rule = formats_.findRule(name);
    if (rule == nullptr) return false;
    const QmdsId current = report_.currentMeasure();
    grid::Change guard(report_, ofException);
    if (rule->where == ExceptionRule::Where::Selection) {
        std::map<QmdsId, Members> byMeasure;
        for (const grid::MemberRef& each : members) {
            const cube::Category category = report_.cube().category(report_.axis(each.axis).category(each.member));
            // A selected measure gets the rule under its own id, any other member under the
            // current measure. With measures 5 and 6 and a product selected while 5 is current,
            // the product goes with 5.
            byMeasure[category && category.isMeasure() ? category.id() : current].push_back(each);
        }
        for (const auto& [measure, theirs] : byMeasure)
            edit(theirs, {}, [&](Format& format) { put(format.exceptions, measure, std::string(name)); });
    } else {
        using Where = ExceptionRule::Where;
        for (const auto& [axis, where] : {std::pair{AxisId::Rows, Where::Rows}, {AxisId::Columns, Where::Columns}}) {
            if (rule->where != where && rule->where != Where::All) continue;
            // A member's own exception goes before the rule of its axis in Exceptions::find(), so
            // those for this measure are taken away, or they would hide the new rule. A rule for
            // All passes here for both axes.
            takeFromMembers(withExceptions(axis), current, {});
            formats_.applyRule(axis, current, name);
        }
    }
    report_.touch(grid::Grid::Touched::Formats);
    guard.done();
    return true;
}

void FormatEditor::clearExceptions() {
    const QmdsId measure = report_.currentMeasure();
    change(ofClearing, [&] {
        // Exceptions are kept in two places, in the members' formats and with the axes, and both
        // have to be emptied for the measure.
        takeFromMembers(withExceptions(), measure, {});
        for (const AxisId axis : grid::allAxes) formats_.applyRule(axis, measure, {});
    });
}

void FormatEditor::clearException(std::string_view name, QmdsId measure) {
    // An empty name would mean every exception to takeFromMembers(), and would equal the name of
    // an axis without a rule.
    if (name.empty()) return;
    change(ofClearing, [&] {
        takeFromMembers(withExceptions(), measure, name);
        if (measure == 0) formats_.stopRule(name);
        // Only an axis that has this very rule for the measure loses it; another rule there stays.
        for (const AxisId axis : grid::allAxes)
            if (formats_.ruleOf(axis, measure) == name) formats_.applyRule(axis, measure, {});
    });
}

void FormatEditor::setException(const ExceptionRule& rule) {
    if (rule.name.empty()) return;
    // The text is chosen before the rule is stored, as afterwards the name would be found in
    // either case.
    change(formats_.findRule(rule.name) == nullptr ? ofAdding : ofReplacing, [&] { formats_.setRule(rule); });
}

void FormatEditor::removeException(std::string_view name) {
    if (formats_.findRule(name) == nullptr) return;
    // The name is copied, as the caller's view may lie in the rule or entry that is about to go.
    // The rule is cleared for all measures first, so that nothing still names it when it is
    // removed; that clearing is part of this step.
    change(ofDeleting, [&, name = std::string(name)] {
        clearException(name);
        formats_.removeRule(name);
    });
}

}  // namespace formats
