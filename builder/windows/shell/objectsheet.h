// The window in which one model object is edited: its name, the pages of its kind, and a description page.
//
//     ObjectSheet sheet(window, kind, kind.edit(level));
//     if (sheet.run()) ...
//
// All pages work on one edit copy. Nothing reaches the model before OK, and what a page changes there at once is taken
// back by Cancel. OK is one step for Undo, with all that was done in the sheet.
#pragma once

#include "builder/modelaccess/savepoint.h"
#include "builder/windows/shell/registry.h"
#include "desktop/sheets/sheet.h"

namespace windows {

class ObjectSheet : private desktop::Subject, public desktop::Sheet {
  public:
    ObjectSheet(BuilderWindow& window, const ObjectKind& kind, std::unique_ptr<EditedObject> edited);
    ~ObjectSheet() override;
    // In which a widget stands, also when dialogs lie between them; null: in none.
    static ObjectSheet* of(const QWidget& widget);

    EditedObject& edited() { return *edited_; }
    // Before a page changes the model at once: Undo comes back to here.
    void beginStep();

  private:
    bool commit() override;
    void revert() override;
    void showTitle();
    void goToRefused();

    BuilderWindow& window_;
    const ObjectKind& kind_;
    std::unique_ptr<EditedObject> edited_;
    std::unique_ptr<Savepoint> savepoint_;
    ObjectSheet* outer_;  // null: it stands in none
    bool begun_ = false;
};

// What stands over the sheet of an object with this name, as the user's preferences want it.
std::string sheetTitle(const ObjectKind& kind, const LwObject& object, const std::string& name);

}  // namespace windows
