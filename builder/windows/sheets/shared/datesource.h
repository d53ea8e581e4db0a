// The column that holds the dates of a dimension: chosen from a list, or typed.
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
};

}  // namespace windows
