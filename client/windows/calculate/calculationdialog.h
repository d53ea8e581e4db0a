// "Add", "Divide", "Percent Growth" and the others: what a new row, column or layer is worked out from.
//
//     CalculationDialog dialog(grid, calculations, {Operation::Growth, "Percent Growth", ...}, selected, window);
//     if (dialog.run()) edit.addCalculated(place, dialog.request());
//
// Several members are joined with each other. A single one is joined with a number, and so is each of several that are
// calculated one by one; these may have another member as their second operand.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "client/grid/grid.h"
#include "client/windows/dialogs/placefield.h"
#include "desktop/dialogs/dialog.h"

class QButtonGroup;
class QLineEdit;
class QPushButton;

namespace windows {

// How an operation treats its operands.
struct CalculationKind {
    grid::CalculationRequest::Operation operation;
    const char* title;
    int help;                           // the page that F1 opens
    const char* subsetTitle = nullptr;  // of one over all members of a subset, which follows the subset
    bool isOrdered = false;             // A - B is another value than B - A
    bool isForPairs = false;            // more than two members are calculated one by one
    bool isForAll = false;              // several members always together
};

class CalculationDialog : public desktop::Dialog {
  public:
    CalculationDialog(const grid::Grid& report, grid::Calculations& calculations, const CalculationKind& kind,
                      std::vector<grid::MemberRef> members, QWidget* parent = nullptr);

    grid::CalculationRequest request() const;

  protected:
    void opening() override;  // into the number, where one is needed
    bool agreed() override;

  private:
    bool needsSecond() const { return request_.members.size() == 1 || request_.eachAlone; }
    void addSecond(desktop::Form& form, const grid::Axis& axis, bool mayBeMember);
    void takeNumber();
    void takeMember(const grid::Axis& axis);
    std::string defaultLabel(bool isReversed) const;
    void follow();

    grid::Calculations& calculations_;
    const CalculationKind kind_;
    const std::string firstLabel_;
    grid::CalculationRequest request_;
    int order_ = 0;
    std::string number_, label_;
    bool hasOwnLabel_ = false;
    QButtonGroup* orders_ = nullptr;
    QLineEdit* numberField_ = nullptr;
    std::optional<PlaceField> member_;
    QPushButton* ok_ = nullptr;
};

}  // namespace windows
