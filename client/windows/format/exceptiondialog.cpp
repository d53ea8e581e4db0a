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
#include "desktop/dialogs/ask.h"
#include "desktop/text.h"
#include "platform/text/text.h"

namespace windows {

using formats::ExceptionRange;
using formats::ExceptionRule;
using grid::AxisId;
using Where = ExceptionRule::Where;

namespace {

constexpr std::size_t MostCharacters = 30;
constexpr char Lowest[] = "Minimum", Highest[] = "Maximum", NoStyle[] = "<None>";

std::string textOf(double bound) {
    if (bound <= -ExceptionRange::Open) return Lowest;
    if (bound >= ExceptionRange::Open) return Highest;
    return platform::numberText(bound);
}

}  // namespace

ExceptionDialog::ExceptionDialog(const actions::Scene& scene, QWidget* parent)
    : Dialog("Custom Exceptions", parent), scene_(scene) {
    desktop::Form form(body());
    names_ = form.editableList("Exception &name:");
    bind(names_, name_).atMost(MostCharacters).changed([this] { followName(); });
    bind(form.list("Appl&y to:", {{"Selection", static_cast<int>(Where::Selection)},
                                  {"All rows", static_cast<int>(Where::Rows)},
                                  {"All columns", static_cast<int>(Where::Columns)},
                                  {"All", static_cast<int>(Where::All)}}),
         rule_.where)
        .changed([this] { driver_->show(actions::axis(scene_, driverAxis()), grid::NoPosition); });
    addRanges(form);
    addDriver(form);
    bind(form.check("&Shared"), isShared_);

    buttons_ = {addButton("A&pply", [this] { apply(); }), addButton("A&dd", [this] { add(); }),
                addButton("Cl&ear", [this] { clear(); }), addButton("De&lete", [this] { remove(); })};
    addButton("&Close", [this] { accept(); });
    if (!formats().rules().empty()) name_ = formats().rules().front().name;
    showNames();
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
    std::vector<std::string> styles = {NoStyle};
    for (const auto& [number, style] : formats().styles()) styles.push_back(style.name);

    for (std::size_t i = 0; i < ranges_.size(); ++i) {
        Range& range = ranges_[i];
        const auto add = [&](int column, const std::vector<std::string>& entries, bool isEditable, std::string& value) {
            auto* list = new QComboBox;
            for (const std::string& entry : entries) list->addItem(desktop::qt(entry));
            list->setEditable(isEditable);
            list->setObjectName(QString(titles[column]).remove(':') + ' ' + QString::number(i + 1));
            list->setAccessibleName(list->objectName());
            bind(list, value).atMost(MostCharacters);
            grid->addWidget(list, static_cast<int>(i) + 1, column);
            return list;
        };
        range.lowField = add(0, {Lowest}, true, range.low);
        range.highField = add(1, {Highest}, true, range.high);
        add(2, styles, false, range.style);
    }
    form.add(table);
}

// Only where the values of one row or column can decide for others.
void ExceptionDialog::addDriver(desktop::Form& form) {
    const auto canBeDriven = [this] { return rule_.where == Where::Rows || rule_.where == Where::Columns; };
    bind(form.check("&Based on category"), isDriven_).usable(canBeDriven);
    driver_.emplace(form, "Cate&gory:", canBeOperand, [] {});
    driver_->show(actions::axis(scene_, driverAxis()), grid::NoPosition);
    bind.onShow([this, canBeDriven] { driver_->setEnabled(isDriven_ && canBeDriven()); });
}

AxisId ExceptionDialog::driverAxis() const {
    return rule_.where == Where::Columns ? AxisId::Rows : AxisId::Columns;
}

void ExceptionDialog::showNames() {
    names_->clear();
    for (const ExceptionRule& rule : formats().rules()) names_->addItem(desktop::qt(rule.name));
    names_->setEditText(desktop::qt(name_));
}

// A known name brings its rule.
void ExceptionDialog::followName() {
    const ExceptionRule* known = formats().findRule(name_);
    if (known != nullptr) {
        rule_ = *known;
        load();
    }
    const bool hasName = !platform::trim(name_).empty();
    for (std::size_t i = 0; i < buttons_.size(); ++i)
        if (buttons_[i] != nullptr) buttons_[i]->setEnabled(i < 2 ? hasName : known != nullptr);
}

void ExceptionDialog::load() {
    for (std::size_t i = 0; i < ranges_.size(); ++i) {
        const bool isUsed = i < rule_.ranges.size();
        ranges_[i].low = isUsed ? textOf(rule_.ranges[i].low) : "";
        ranges_[i].high = isUsed ? textOf(rule_.ranges[i].high) : "";
        ranges_[i].style = isUsed && !rule_.ranges[i].style.empty() ? rule_.ranges[i].style : "";
    }
    isDriven_ = rule_.driver != 0;
    isShared_ = formats::isSharedException(rule_.name);
    const grid::Axis& axis = actions::axis(scene_, driverAxis());
    driver_->show(axis, isDriven_ ? axis.find(rule_.driver) : grid::NoPosition);
    bind.show();
}

std::optional<double> ExceptionDialog::bound(const std::string& text, QComboBox& field, double open) {
    if (text == (open < 0 ? Lowest : Highest)) return open;
    if (const auto typed = formats::parseNumber(text, support::Region::user())) return typed->value;
    desktop::refuseValue(field, "A value in the range is invalid.");
    return {};
}

std::optional<ExceptionRule> ExceptionDialog::read() {
    if (!taken()) return {};
    ExceptionRule rule = rule_;
    rule.name = platform::trim(name_);
    rule.ranges.clear();
    for (const Range& range : ranges_) {
        if (range.low.empty() && range.high.empty()) continue;
        const auto low = bound(range.low, *range.lowField, -ExceptionRange::Open);
        if (!low) return {};
        const auto high = bound(range.high, *range.highField, ExceptionRange::Open);
        if (!high) return {};
        if (*low > *high) {
            desktop::refuseValue(*range.highField, "A value in the range is invalid.");
            return {};
        }
        rule.ranges.push_back({range.style == NoStyle ? std::string() : range.style, false, *low, *high});
    }
    const grid::Axis& axis = actions::axis(scene_, driverAxis());
    const bool isDriven = isDriven_ && (rule.where == Where::Rows || rule.where == Where::Columns) &&
                          driver_->position() != grid::NoPosition;
    rule.driver = isDriven ? axis.expression(axis.at(driver_->position(), 0)) : 0;
    return rule;
}

// ---- The buttons

void ExceptionDialog::add() {
    const auto rule = read();
    if (!rule) return;
    if (formats().findRule(rule->name) != nullptr &&
        desktop::ask({.text = "Do you want to replace the exception “" + rule->name + "”?",
                      .buttons = {"&Yes", "&No"},
                      .standard = 1,
                      .mark = desktop::Mark::Question},
                     this) != 0)
        return;
    editor().setException(*rule);
    name_ = rule->name;
    if (isShared_)
        if (const auto shared = formats::shareException(*rule, scene_.report.grid()); !shared)
            desktop::ask({.text = "The exception can't be shared.", .help = shared.error().text}, this);
    showNames();
    followName();
}

void ExceptionDialog::apply() {
    const auto rule = read();
    if (!rule) return;
    grid::Change change(scene_.report.grid(), {support::TextId::UndoException, support::TextId::RedoException});
    editor().clearException(rule->name);  // it may stand elsewhere
    editor().setException(*rule);
    editor().applyException(rule->name, scene_.page.selection().members());
    change.done();
    name_ = rule->name;
    showNames();
    followName();
}

void ExceptionDialog::clear() {
    editor().clearException(name_);
}

void ExceptionDialog::remove() {
    if (desktop::ask({.text = "Do you want to delete this exception definition?",
                      .buttons = {"&Yes", "&No"},
                      .standard = 1,
                      .mark = desktop::Mark::Question},
                     this) != 0)
        return;
    editor().removeException(name_);
    if (formats::isSharedException(name_)) (void)formats::stopSharingException(name_);
    name_ = formats().rules().empty() ? std::string() : formats().rules().front().name;
    showNames();
    followName();
    bind.show();
}

}  // namespace windows
