/*
 * Edits the exception rules of a report through fields bound to name_, rule_, ranges_ and the two
 * flags. The name leads: followName() looks it up and load() copies the rule into the fields,
 * while read() goes the other way and builds a rule from them, or nothing when a field is refused.
 * Add and Apply write that rule through a FormatEditor inside a Change, then share it and follow
 * its name, so that the fields show what the report now holds. After bound values are changed in
 * code, bind.show() has to bring them to the screen.
 */
#include "client/windows/format/exceptiondialog.h"

#include <QComboBox>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

#include "client/formats/sharedlooks.h"
#include "client/formats/typednumber.h"
#include "client/page/actions/edits.h"
#include "client/page/page.h"
#include "client/windows/calculate/operands.h"
#include "client/windows/dialogs/confirm.h"
#include "client/windows/dialogs/typedfield.h"
#include "client/windows/format/styledialog.h"
#include "desktop/application.h"
#include "desktop/dialogs/ask.h"
#include "desktop/text.h"
#include "platform/text/text.h"

namespace windows {

using formats::ExceptionRange;
using formats::ExceptionRule;
using grid::AxisId;
using support::TextId;
using Where = ExceptionRule::Where;

namespace {

constexpr std::size_t MostCharacters = 30;
constexpr char Lowest[] = "Minimum", Highest[] = "Maximum", NoStyle[] = "<None>";

// Open bounds appear as words, and read() turns the same words back into -Open and Open.
std::string textOf(double bound) {
    if (bound <= -ExceptionRange::Open) return Lowest;
    if (bound >= ExceptionRange::Open) return Highest;
    return formats::typedText(bound, support::Region::user());
}

// Hiding comes before a named style. An empty style appears as NoStyle, which read() makes empty
// again.
std::string styleOf(const ExceptionRange& range) {
    if (range.isHiding) return std::string(support::text(TextId::HiddenStyle));
    return range.style.empty() ? NoStyle : range.style;
}

}  // namespace

ExceptionDialog::ExceptionDialog(const actions::Scene& scene, QWidget* parent)
    : Dialog("Custom Exceptions", parent), scene_(scene) {
    desktop::setHelp(*this, 22800);
    desktop::Form form(body());
    names_ = form.editableList("Exception &name:");
    bind(names_, name_).atMost(MostCharacters).changed([this] { followName(); });
    // Another area can put the deciding category on the other axis, where the old one has no
    // place, so its field starts again without one.
    bind(form.list("Apply &to:", {{"Selection", static_cast<int>(Where::Selection)},
                                  {"All rows", static_cast<int>(Where::Rows)},
                                  {"All columns", static_cast<int>(Where::Columns)},
                                  {"All", static_cast<int>(Where::All)}}),
         rule_.where)
        .changed([this] { showDriver(0); });
    addRanges(form);
    addDriver(form);
    bind(form.check("&Shared"), isShared_);

    // The order counts: followName() enables the first two for a name that isn't blank and the
    // last two for a known rule.
    buttons_ = {addButton("A&pply", [this] { apply(); }), addButton("A&dd", [this] { add(); }),
                addButton("Cl&ear", [this] { clear(); }), addButton("De&lete", [this] { remove(); })};
    addButton("St&yles...", [this] { editStyles(); });
    addButton("&Close", [this] { accept(); });
    const QmdsId measure = scene_.report.grid().currentMeasure();
    // Rows come last and so win when the measure has a rule on both axes. Without one the first
    // rule of the report is shown.
    for (const AxisId axis : {AxisId::Columns, AxisId::Rows})
        if (const std::string_view inUse = formats().ruleOf(axis, measure); !inUse.empty()) name_ = inUse;
    if (name_.empty() && !formats().rules().empty()) name_ = formats().rules().front().name;
    showNames();
    // isKnown_ starts as true, so this first call loads the fields even when the report has no
    // rules and the name is empty.
    followName();
    bind.show();
}

formats::FormatEditor ExceptionDialog::editor() const {
    return {scene_.report.grid(), scene_.report.formats()};
}
const formats::FormatList& ExceptionDialog::formats() const {
    return scene_.report.formats();
}

// ---- The fields

void ExceptionDialog::addRanges(desktop::Form& form) {
    auto* table = new QWidget;
    auto* grid = new QGridLayout(table);
    grid->setContentsMargins({});
    const char* const titles[] = {"From:", "To:", "Style:"};
    for (int column = 0; column < 3; ++column) grid->addWidget(new QLabel(titles[column]), 0, column);
    for (std::size_t i = 0; i < ranges_.size(); ++i) {
        // The fields are bound to the strings in ranges_, an array of fixed size whose elements
        // stay where they are.
        Range& range = ranges_[i];
        const auto add = [&](int column, const char* entry, std::string& value) {
            // Without an entry, as for styles, the list can only be chosen from; the bounds can
            // also be typed.
            auto* list = new QComboBox;
            if (entry != nullptr) list->addItem(entry);
            list->setEditable(entry != nullptr);
            // Gives names such as "From 1" and "Style 5", which tell the rows apart.
            list->setObjectName(QString(titles[column]).remove(':') + ' ' + QString::number(i + 1));
            list->setAccessibleName(list->objectName());
            bind(list, value).atMost(MostCharacters);
            grid->addWidget(list, static_cast<int>(i) + 1, column);
            return list;
        };
        range.lowField = add(0, Lowest, range.low);
        range.highField = add(1, Highest, range.high);
        range.styleField = add(2, nullptr, range.style);
    }
    // Has to come after the loop, since it writes into the style field of each range.
    showStyles();
    form.add(table);
}

void ExceptionDialog::showStyles() {
    for (const Range& range : ranges_) {
        // Clearing drops the shown choice as well, so bind.show() has to follow a refill, as in
        // editStyles().
        range.styleField->clear();
        range.styleField->addItem(NoStyle);
        for (const auto& [number, style] : formats().styles()) range.styleField->addItem(desktop::qt(style.name));
    }
}

// Only where the values of one row or column can decide for others.
void ExceptionDialog::addDriver(desktop::Form& form) {
    const auto canBeDriven = [this] { return driverAxis().has_value(); };
    bind(form.check("&Based on category"), isDriven_).usable(canBeDriven);
    // Must exist before load() first runs, because showDriver() uses it without a check.
    driver_.emplace(form, "Cate&gory:", Operands, [] {});
    showDriver(0);
    // The field isn't bound like the others, so it takes its state from the tick and the area each
    // time the fields are shown.
    bind.onShow([this, canBeDriven] { driver_->setEnabled(isDriven_ && canBeDriven()); });
}

// The deciding category stands across from the figures: a rule for rows is driven by a column. A
// selection goes by its own axis, and one on layers has no driver, nor has a rule for everything.
std::optional<AxisId> ExceptionDialog::driverAxis() const {
    if (rule_.where == Where::Rows) return AxisId::Columns;
    if (rule_.where == Where::Columns) return AxisId::Rows;
    const auto selected = rule_.where == Where::Selection ? selectedAxis(scene_) : std::nullopt;
    if (!selected || *selected == AxisId::Layers) return {};
    return grid::crossing(*selected);
}

void ExceptionDialog::showDriver(grid::PoolNumber driver) {
    // Without a driving axis the columns fill the field, which is then disabled. Driver 0 stands
    // for none.
    const grid::Axis& axis = actions::axis(scene_, driverAxis().value_or(AxisId::Columns));
    driver_->show(axis, driver == 0 ? grid::NoPosition : axis.find(driver));
}

void ExceptionDialog::showNames() {
    names_->clear();
    for (const ExceptionRule& rule : formats().rules()) names_->addItem(desktop::qt(rule.name));
    names_->setEditText(desktop::qt(name_));
}

// A known name brings its rule. Another one begins anew, once: what is then typed stays.
void ExceptionDialog::followName() {
    const ExceptionRule* known = formats().findRule(name_);
    // With a known "Sales", typing "Sales 2" finds no rule and begins anew while isKnown_ is still
    // true; at "Sales 20" it is false, and the fields keep what was entered.
    if (known != nullptr || isKnown_) {
        const bool isAnySelected = !scene_.page.selection().isEmpty();
        rule_ = known != nullptr ? *known
                                 : ExceptionRule{.name = name_, .where = isAnySelected ? Where::Selection : Where::All};
        load();
    }
    isKnown_ = known != nullptr;
    const bool hasName = !platform::trim(name_).empty();
    // The buttons are null until the constructor has added them.
    for (std::size_t i = 0; i < buttons_.size(); ++i)
        if (buttons_[i] != nullptr) buttons_[i]->setEnabled(i < 2 ? hasName : isKnown_);
}

void ExceptionDialog::load() {
    for (std::size_t i = 0; i < ranges_.size(); ++i) {
        // A rule may have fewer ranges than the dialog has rows; the rest are emptied, and read()
        // skips them.
        const bool isUsed = i < rule_.ranges.size();
        ranges_[i].low = isUsed ? textOf(rule_.ranges[i].low) : "";
        ranges_[i].high = isUsed ? textOf(rule_.ranges[i].high) : "";
        ranges_[i].style = isUsed ? styleOf(rule_.ranges[i]) : "";
    }
    isDriven_ = rule_.driver != 0;
    isShared_ = formats::isSharedException(rule_.name);
    showDriver(rule_.driver);
    bind.show();
}

std::optional<ExceptionRange> ExceptionDialog::read(Range& range) {
    constexpr char invalid[] = "A value in the range is invalid.";
    const auto bound = [&](QComboBox& field, std::string& text, const char* openText, double open) {
        if (text == openText) return std::optional(open);
        const std::optional<double> typed = typedNumber(field, text, invalid);
        if (!typed) bind.show();
        return typed;
    };
    const auto low = bound(*range.lowField, range.low, Lowest, -ExceptionRange::Open);
    if (!low) return {};
    const auto high = bound(*range.highField, range.high, Highest, ExceptionRange::Open);
    if (!high) return {};
    // Equal bounds pass, so a range from 5 to 5 holds a single value, while 10 to 5 is refused.
    if (*low > *high)
        desktop::refuseValue(*range.highField, invalid);
    else if (range.style.empty())
        desktop::refuseValue(*range.styleField, "Choose a style for the figures in this range.");
    else
        return ExceptionRange{range.style == NoStyle ? std::string() : range.style, false, *low, *high};
    return {};
}

std::optional<ExceptionRule> ExceptionDialog::read() {
    if (!taken()) return {};
    // Starts from the loaded rule, so that whatever the fields don't cover is carried over; name,
    // ranges and driver are then set anew.
    ExceptionRule rule = rule_;
    rule.name = platform::trim(name_);
    rule.ranges.clear();
    for (Range& each : ranges_) {
        // Rows left empty leave no gap: with the first and third filled, the rule gets two ranges.
        if (each.low.empty() && each.high.empty()) continue;
        const auto range = read(each);
        if (!range) return {};
        rule.ranges.push_back(*range);
    }
    rule.driver = 0;
    // A tick alone isn't enough: the area must allow a driver and a category must be chosen, or
    // the rule keeps 0. The position in the field is turned into the number that load() looks up
    // again.
    if (const auto axis = driverAxis(); axis && isDriven_ && driver_->position() != grid::NoPosition)
        rule.driver = actions::axis(scene_, *axis).expression(actions::axis(scene_, *axis).at(driver_->position(), 0));
    return rule;
}

// ---- The buttons

void ExceptionDialog::add() {
    const auto rule = read();
    if (!rule) return;
    const bool isReplacing = formats().findRule(rule->name) != nullptr;
    if (isReplacing && !confirm(rule->name + "\n\nThe existing exception definition will be cleared for this report.\n"
                                             "Are you sure you want to replace this exception?",
                                {}, this))
        return;
    grid::Change change(scene_.report.grid(),
                        isReplacing ? grid::UndoText{TextId::UndoReplaceException, TextId::RedoReplaceException}
                                    : grid::UndoText{TextId::UndoAddException, TextId::RedoAddException});
    // Both steps lie in one Change, so that replacing is undone as a whole.
    if (isReplacing) editor().clearException(rule->name);
    editor().setException(*rule);
    change.done();
    // Comes after done(), so a failure to share leaves the report with its new rule.
    share(*rule);
    follow(rule->name);
}

// Rules that aren't shared any more stay in the reports that have them.
void ExceptionDialog::share(const ExceptionRule& rule) {
    // With the tick set, the rule is shared, again if it already was, so that the shared one
    // follows the edit. Without it, sharing is stopped just where there was some.
    if (!isShared_ && !formats::isSharedException(rule.name)) return;
    const auto shared =
        isShared_ ? formats::shareException(rule, scene_.report.grid()) : formats::stopSharingException(rule.name);
    if (!shared) desktop::ask({.text = "The exception can't be shared.", .help = shared.error().text}, this);
}

void ExceptionDialog::follow(const std::string& name) {
    // The name goes first: showNames() puts it into the field and followName() looks up its rule.
    name_ = name;
    showNames();
    followName();
    bind.show();
}

void ExceptionDialog::apply() {
    const auto rule = read();
    if (!rule) return;
    grid::Change change(scene_.report.grid(), {TextId::UndoException, TextId::RedoException});
    editor().clearException(rule->name, scene_.report.grid().currentMeasure());  // it may stand elsewhere
    // The definition is set before it is applied, since applyException() gets only its name.
    editor().setException(*rule);
    editor().applyException(rule->name, scene_.page.selection().members());
    change.done();
    share(*rule);
    follow(rule->name);
}

void ExceptionDialog::editStyles() {
    StyleDialog(scene_, formats().defaults(), this).run();
    showStyles();
    bind.show();
}

void ExceptionDialog::clear() {
    // The button is enabled just for a known rule, so name_ needs no check here.
    editor().clearException(name_);
}

void ExceptionDialog::remove() {
    if (!confirm("Do you want to delete this exception definition?", {}, this)) return;
    editor().removeException(name_);
    if (formats::isSharedException(name_))
        if (const auto stopped = formats::stopSharingException(name_); !stopped)
            desktop::ask({.text = "The exception stays shared with other reports.", .help = stopped.error().text},
                         this);
    // The rules are read after the removal, so the first one left is shown. With none left the
    // name is empty, and the fields begin anew because isKnown_ is still true.
    follow(formats().rules().empty() ? std::string() : formats().rules().front().name);
}

}  // namespace windows
