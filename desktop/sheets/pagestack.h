// Pages of which one is on show: in a sheet, in a wizard, or bare in a pane of a view.
//
// It moves between them: first the old page is asked, then the new one. A refusal keeps the old one on show, with all
// that was typed.
#pragma once

#include <functional>
#include <vector>

#include <QStackedWidget>

#include "desktop/sheets/page.h"

namespace desktop {

class PageStack : public QStackedWidget {
    Q_OBJECT
  public:
    using QStackedWidget::QStackedWidget;

    // Takes the page; at the end without a place.
    void add(Page* page, int place = -1);
    void remove(Page* page);  // and deletes it
    int place(const Page* page) const;
    Page* page(int place) const;
    Page* current() const;
    template <class Kind>
    Kind* find() const {
        for (int i = 0; i < count(); ++i)
            if (auto* found = dynamic_cast<Kind*>(page(i))) return found;
        return nullptr;
    }

    bool go(int place);
    // To the nearest page in this direction (+1, -1) that lets itself be entered.
    bool step(int direction);

    // Takes what was typed on all pages that were shown, in their order, then asks the one on show whether it may be
    // left. False: the page that refuses is on show, and the user knows why.
    bool agree();
    // Then this has them apply it.
    bool apply();
    // Shows the page with the control that Binder::toBlame() finds; null: none of the pages has one.
    QWidget* toBlame(const std::function<bool()>& agrees);
    // Controls of the page on show follow their values.
    void refresh();

  signals:
    void entering(int place);  // before the page is asked
    void moved();

  private:
    bool mayLeave();
    bool enter(Page& page);
    void show(Page& page);
    bool taken(Page& page);
};

}  // namespace desktop
