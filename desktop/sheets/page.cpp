#include "desktop/sheets/page.h"

#include "desktop/sheets/wizard.h"

namespace desktop {

PageStack* Page::stack() const {
    return dynamic_cast<PageStack*>(parentWidget());
}

Wizard* Page::wizard() const {
    return dynamic_cast<Wizard*>(window());
}

}  // namespace desktop
