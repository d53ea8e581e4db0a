/*
 * Asks for the base of a percentage, a row or column on the axis that crosses the selected
 * members. The base is copied into request_ whenever it changes, and follow() then renews the
 * proposed label unless the user wrote one. The dialog keeps references to the axis and the
 * calculations, so both must outlive it.
 */
#include "client/windows/calculate/percentagedialog.h"

#include "client/windows/calculate/operands.h"
#include "desktop/application.h"

namespace windows {

using Operation = grid::CalculationRequest::Operation;

namespace {

const char* titleOf(Operation operation) {
    return operation == Operation::PercentOfBase ? "Percent of Base" : "Cumulative Percent of Base";
}

}  // namespace

PercentageDialog::PercentageDialog(const grid::Grid& report, grid::Calculations& calculations, Operation operation,
                                   std::vector<grid::MemberRef> members, QWidget* parent)
    : Dialog(titleOf(operation), parent),
      bases_(report.axis(grid::crossing(members.front().axis))),
      calculations_(calculations) {
    request_.operation = operation;
    request_.members = std::move(members);
    // Explorer and Reporter mode get different check boxes: subtotals as base in the first, and
    // leaving the base out of the accumulation in the second, there just for cumulative
    // percentages.
    desktop::setHelp(*this, operation == Operation::PercentOfBase ? 20814 : 20815);
    const bool isExplorer = report.mode() == grid::Mode::Explorer;

    desktop::Form form(body());
    base_.emplace(form, "&Select a base value:", Operands, [this] {
        takeBase();
        follow();
        bind.show();
    });
    // takeBase() is called by hand for the proposed base, so that request_ has it before the first
    // label is made.
    base_->show(bases_, firstOperand(bases_));
    takeBase();
    if (isExplorer) bind(form.check("&Use Subtotals as Base"), request_.ofSubtotals);
    if (!isExplorer && operation == Operation::CumulativePercent)
        bind(form.check("&Exclude Base from Accumulation"), request_.withoutBase);
    // Several members get a label each, so one can be typed only for a single member.
    bind(form.edit("&Label:"), label_)
        .atMost(LongestLabel)
        .changed([this] { hasOwnLabel_ = label_ != defaultLabel(); })
        .usable([this] { return request_.members.size() == 1; });
    addOkCancel();
    bind.onChange([this] { follow(); });
    follow();
    bind.show();
}

// Cleared first, so that an empty field leaves no earlier base behind.
void PercentageDialog::takeBase() {
    request_.second = std::monostate();
    if (base_->position() != grid::NoPosition) request_.second = bases_.expression(bases_.at(base_->position(), 0));
}

std::string PercentageDialog::defaultLabel() const {
    const std::vector<grid::NewCalculation> made = calculations_.make(request_);
    return made.empty() ? std::string() : made.front().label;
}

// Subtotals take the place of a chosen base, so the field is disabled while they are used.
void PercentageDialog::follow() {
    base_->setEnabled(!request_.ofSubtotals);
    if (!hasOwnLabel_) label_ = defaultLabel();
}

grid::CalculationRequest PercentageDialog::request() const {
    grid::CalculationRequest request = request_;
    if (hasOwnLabel_) request.label = label_;
    return request;
}

}  // namespace windows
