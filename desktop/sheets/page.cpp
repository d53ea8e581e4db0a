/*
 * Finds what holds a page by casting: the stack must be its direct parent, sheet and wizard its
 * window; otherwise null.
 */
#include "desktop/sheets/page.h"

#include "desktop/sheets/sheet.h"
#include "desktop/sheets/wizard.h"

namespace desktop {

PageStack* Page::stack() const {
    return dynamic_cast<PageStack*>(parentWidget());
}

Sheet* Page::sheet() const {
    return dynamic_cast<Sheet*>(window());
}

Wizard* Page::wizard() const {
    return dynamic_cast<Wizard*>(window());
}

}  // namespace desktop
