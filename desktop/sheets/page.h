// One page of a sheet, wizard or pane. Every function may be left out.
//
//     class SourcePage : public Page {
//         void build() override {
//             Form form(*this);
//             bind(form.edit("&Source:"), edit->source).atMost(255);
//         }
//     };
//
// A page that is never shown is never built, and changes nothing.
#pragma once

#include <QWidget>

#include "desktop/sheets/binder.h"

namespace desktop {

class PageStack;
class Sheet;
class Wizard;

class Page : public QWidget {
  public:
    Binder bind;

    // Makes the controls and binds them; once, when the page is first shown.
    virtual void build() {}
    // The page is about to be shown. False: pass it over.
    virtual bool enter() { return true; }
    // The user leaves it; what he typed has been taken. False: stay.
    virtual bool leave() { return true; }
    // At OK, when all pages have agreed. False: the sheet stays open.
    virtual bool apply() { return true; }
    // In a wizard: the page behind this one; null for the next in order.
    virtual Page* following() { return nullptr; }

    PageStack* stack() const;
    Sheet* sheet() const;
    Wizard* wizard() const;

  private:
    friend class PageStack;
    bool built_ = false;
    bool shown_ = false;
};

}  // namespace desktop
