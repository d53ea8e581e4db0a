// The window in which one model object is edited: its name, the pages of its kind, and a description page.
//
//     ObjectSheet sheet(window, kind, kind.edit(level));
//     if (sheet.run()) ...
//
// All pages work on one edit copy. Nothing reaches the model before OK, and what a page changes there at once is taken
// back by Cancel. OK is one step for Undo.
#pragma once

#include "builder/modelaccess/savepoint.h"
#include "builder/windows/shell/registry.h"
#include "desktop/sheets/sheet.h"

namespace windows {

class ObjectSheet : private desktop::Subject, public desktop::Sheet {
  public:
    ObjectSheet(BuilderWindow& window, const ObjectKind& kind, std::unique_ptr<EditedObject> edited);
    ~ObjectSheet() override;

    EditedObject& edited() { return *edited_; }

  private:
    bool commit() override;
    void revert() override;
    void showTitle();

    BuilderWindow& window_;
    const ObjectKind& kind_;
    std::unique_ptr<EditedObject> edited_;
    std::unique_ptr<Savepoint> savepoint_;
};

}  // namespace windows
