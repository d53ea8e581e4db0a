/*
 * Builds a calculation request step by step while the user fills the dialog in. The fields are
 * bound to request_ and a few plain members, and after a change follow() brings the rest into
 * line: direction, category field, proposed label and the OK button. The second operand is empty,
 * a number or a member, and whichever of the last two was given last replaces the other. request()
 * finally returns a copy without what doesn't apply.
 */
#include "client/windows/calculate/calculationdialog.h"

#include <QButtonGroup>
#include <QLineEdit>
#include <QPushButton>

#include "client/formats/typednumber.h"
#include "client/windows/calculate/operands.h"
#include "client/windows/dialogs/typedfield.h"
#include "desktop/application.h"
#include "desktop/text.h"
#include "platform/text/text.h"

namespace windows {
CalculationDialog::CalculationDialog(const grid::Grid& report, grid::Calculations& calculations,
                                     const CalculationKind& kind, std::vector<grid::MemberRef> members, QWidget* parent)
    : Dialog(kind.title, parent),
      calculations_(calculations),
      kind_(kind),
      firstLabel_(report.axis(members.front().axis).label(members.front().member)) {
    desktop::setHelp(*this, kind.help);
    const grid::Axis& axis = report.axis(members.front().axis);
    // Both are worked out before the members are moved away below. Dividing three members gives
    // mustPart, so eachAlone starts as true and its check box can't be changed; with two members
    // the user is free to choose.
    const bool areSeveral = members.size() > 1, mustPart = kind.isForPairs && members.size() > 2;
    const bool mayPart = areSeveral && !kind.isForAll && report.mode() == grid::Mode::Reporter;
    request_.operation = kind.operation;
    request_.members = std::move(members);
    request_.eachAlone = mustPart;

    desktop::Form form(body());
    if (kind.isOrdered) {
        orders_ = form.choice("Cal&culation:", {{"this way", 0}, {"the other way", 1}});
        bind(orders_, order_).changed([this] { request_.reversed = order_ == 1; });
    }
    if (mayPart) bind(form.check("&Group"), request_.eachAlone).usable([mustPart] { return !mustPart; });
    if (mayPart || !areSeveral) addSecond(form, axis, mayPart);
    // A label equal to the proposed one doesn't count as the user's own, so typing the proposal
    // again makes the label follow the request once more.
    bind(form.edit("&Label:"), label_)
        .atMost(LongestLabel)
        .changed([this] { hasOwnLabel_ = label_ != defaultLabel(request_.reversed); })
        .usable([this] { return !request_.eachAlone; });
    // Must exist before the first follow(), which enables or disables it.
    ok_ = addButton("OK", [this] { accept(); });
    addButton("Cancel", [this] { reject(); });
    bind.onChange([this] { follow(); });
    follow();
    bind.show();
}

// A single member is offered just a number; a category can be chosen only where several may be
// calculated one by one. The callback keeps a reference to the axis, so the report's grid must
// outlive the dialog.
void CalculationDialog::addSecond(desktop::Form& form, const grid::Axis& axis, bool mayBeMember) {
    numberField_ = form.edit("&Number:");
    bind(numberField_, number_).atMost(LongestLabel).changed([this] { takeNumber(); }).usable([this] {
        return needsSecond();
    });
    if (!mayBeMember) return;
    member_.emplace(form, "C&ategory:", Operands, [this, &axis] { takeMember(axis); });
    member_->show(axis, grid::NoPosition);
}

void CalculationDialog::opening() {
    if (numberField_ != nullptr && needsSecond()) numberField_->setFocus();
}

// Checks the typed number again at the end, this time with a message. An operand that is a
// category, or isn't needed, passes at once.
bool CalculationDialog::agreed() {
    if (!needsSecond() || !std::holds_alternative<double>(request_.second)) return true;
    const bool isMeant = typedNumber(*numberField_, number_, "This is no number.").has_value();
    if (!isMeant) bind.show();
    return isMeant;
}

// Of number and category the one that was given last counts.
void CalculationDialog::takeNumber() {
    request_.second = std::monostate();
    if (const auto typed = formats::parseNumber(number_, support::Region::user())) request_.second = typed->value;
}
// The place field isn't bound like the others, so follow() and bind.show() are called by hand.
void CalculationDialog::takeMember(const grid::Axis& axis) {
    request_.second = grid::MemberRef{axis.id(), axis.at(member_->position(), 0)};
    number_.clear();
    follow();
    bind.show();
}

// While the second operand is still missing, dots stand in for it: "Sales ..." or, reversed, "...
// Sales". Otherwise the calculations make the label, and ", ..." is appended when there are
// several results.
std::string CalculationDialog::defaultLabel(bool isReversed) const {
    grid::CalculationRequest request = request_;
    request.reversed = isReversed;
    if (needsSecond() && request.second.index() == 0) return isReversed ? "... " + firstLabel_ : firstLabel_ + " ...";
    const std::vector<grid::NewCalculation> made = calculations_.make(request);
    if (made.empty()) return {};
    return made.front().label + (made.size() > 1 ? ", ..." : "");
}

void CalculationDialog::follow() {
    if (orders_ != nullptr) {
        // Turning round has a clear meaning for two operands only. With three members calculated
        // together, the order goes back to "this way".
        const bool canTurn = request_.members.size() <= 2 || request_.eachAlone;
        orders_->button(1)->setEnabled(canTurn);
        if (!canTurn) order_ = 0;
        request_.reversed = order_ == 1;
        // A single & would mark a shortcut key in Qt, so "R&D" is set as "R&&D" to be shown as it
        // is.
        for (const int order : {0, 1})
            orders_->button(order)->setText(desktop::qt(defaultLabel(order == 1)).replace(u'&', QStringLiteral("&&")));
    }
    if (member_) {
        member_->setEnabled(needsSecond());
        if (!std::holds_alternative<grid::MemberRef>(request_.second) && member_->position() != grid::NoPosition)
            member_->clear();
    }
    if (!hasOwnLabel_) label_ = defaultLabel(request_.reversed);
    const bool isComplete = !needsSecond() || request_.second.index() != 0;
    ok_->setEnabled(isComplete && (request_.eachAlone || !platform::trim(label_).empty()));
}

// A number may be left over from before "Group" was switched off, so it is dropped when no second
// operand is needed. The label is passed on only if the user wrote one for a single result.
grid::CalculationRequest CalculationDialog::request() const {
    grid::CalculationRequest request = request_;
    if (!needsSecond()) request.second = std::monostate();
    if (hasOwnLabel_ && !request.eachAlone) request.label = label_;
    return request;
}

}  // namespace windows
