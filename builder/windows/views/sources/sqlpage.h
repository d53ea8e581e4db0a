// The SQL of a query, which can be changed here.
#pragma once

#include "builder/windows/shell/viewerpane.h"

class QPlainTextEdit;

namespace windows {

class SqlPage : public ViewerPage {
  public:
    void build() override;
    bool showObject(const LwObject& object) override;
    bool applyChanges() override;

  private:
    QPlainTextEdit* text_ = nullptr;
    LwDataSource query_;
};

}  // namespace windows
