// The fields in which people say what feeds an object: the type of data source, where the model has more than one, and
// the column by its name. Names can be chosen or typed; letters complete them.
//
//     auto* source = new ElementField(model, {.label = "Order date"}, page);
//     source->offer(associationColumns(model, {}));
//     connect(source, &ElementField::changed, ...);
//     source->element().label
#pragma once

#include <string>
#include <vector>

#include <QWidget>

#include "builder/modelaccess/edit.h"
#include "builder/modelaccess/model.h"

class QComboBox;
class QPushButton;

namespace windows {

using namespace modelaccess;

struct SourceElement {
    AssociationType type = AssociationType::Column;
    std::string label{};
    std::string reference{};  // what the package calls its item; none: the label
    friend bool operator==(const SourceElement&, const SourceElement&) = default;
};

class ElementField : public QWidget {
    Q_OBJECT
  public:
    ElementField(const LwModel& model, SourceElement element, QWidget* parent);

    void offer(const std::vector<LwColumn>& columns);  // each name once, in the order of the alphabet
    SourceElement element() const;
    QComboBox& name() const { return *name_; }

  signals:
    void changed();

  private:
    AssociationType type() const;
    void chooseType();
    void chooseItem();

    SourceElement before_;
    const LwDataSource package_;
    QComboBox* type_ = nullptr;
    QComboBox* name_;
    QPushButton* choose_ = nullptr;
};

}  // namespace windows
