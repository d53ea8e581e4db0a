// What holds the dates of a dimension: a column, chosen from a list or typed, or an item of the metadata package.
#pragma once

#include "builder/windows/sheets/shared/elementfield.h"

class QLineEdit;
class QListWidget;

namespace windows {

class DateSource : public QWidget {
    Q_OBJECT
  public:
    DateSource(const LwModel& model, SourceElement element, QWidget* parent);

    SourceElement element() const;
    QLineEdit& name() const { return *name_; }

  signals:
    void changed();

  private:
    QListWidget* columns_;
    QLineEdit* name_;
    SourceElement item_;  // of the package, while its name stands in the field
};

}  // namespace windows
