#include "desktop/sheets/pagestack.h"

#include <utility>

#include "desktop/dialogs/ask.h"
#include "desktop/guard.h"

namespace desktop {
namespace {

// A page that throws refuses.
bool asked(Page& page, bool (Page::*question)()) {
    bool agreed = false;
    guarded([&] { agreed = (page.*question)(); });
    return agreed;
}

}  // namespace

void PageStack::add(Page* page, int place) {
    insertWidget(place < 0 ? count() : place, page);
}

void PageStack::remove(Page* page) {
    removeWidget(page);
    page->deleteLater();
}

int PageStack::place(const Page* page) const {
    return indexOf(const_cast<Page*>(page));
}

Page* PageStack::page(int place) const {
    return static_cast<Page*>(widget(place));
}

// The first page that is added becomes Qt's current one before anybody has entered it.
Page* PageStack::current() const {
    Page* page = this->page(currentIndex());
    return page && page->shown_ ? page : nullptr;
}

bool PageStack::go(int place) {
    Page* page = this->page(place);
    if (!page) return false;
    if (page == current()) return true;
    if (!mayLeave() || !enter(*page)) return false;
    show(*page);
    return true;
}

bool PageStack::step(int direction) {
    if (!mayLeave()) return false;
    Page* named = direction > 0 && current() ? current()->following() : nullptr;
    for (int i = named ? place(named) : currentIndex() + direction; Page* next = page(i); i += direction)
        if (enter(*next)) {
            show(*next);
            return true;
        }
    return false;
}

bool PageStack::mayLeave() {
    Page* page = current();
    return !page || (taken(*page) && asked(*page, &Page::leave));
}

bool PageStack::enter(Page& page) {
    if (!std::exchange(page.built_, true)) {
        page.hide();  // Qt shows the controls of a page together with it, not later ones
        guarded([&] { page.build(); });
    }
    emit entering(place(&page));
    if (!asked(page, &Page::enter)) return false;
    page.bind.show();
    return true;
}

void PageStack::show(Page& page) {
    page.shown_ = true;
    setCurrentWidget(&page);
    page.show();
    emit moved();
}

bool PageStack::taken(Page& page) {
    std::optional<Refusal> refusal;
    const bool asked = guarded([&] { refusal = page.bind.take(); });
    if (!refusal) return asked;
    if (&page != current()) show(page);
    refuseValue(*refusal->field, refusal->text, refusal->help);
    return false;
}

bool PageStack::agree() {
    for (int i = 0; i < count(); ++i)
        if (page(i)->shown_ && !taken(*page(i))) return false;
    return !current() || asked(*current(), &Page::leave);
}

bool PageStack::apply() {
    for (int i = 0; i < count(); ++i) {
        Page& page = *this->page(i);
        if (!page.shown_ || asked(page, &Page::apply)) continue;
        if (&page != current()) show(page);
        return false;
    }
    return true;
}

QWidget* PageStack::toBlame(const std::function<bool()>& agrees) {
    for (int i = 0; i < count(); ++i) {
        QWidget* control = page(i)->bind.toBlame(agrees);
        if (!control) continue;
        if (page(i) != current()) show(*page(i));
        return control;
    }
    return nullptr;
}

void PageStack::refresh() {
    if (Page* page = current()) page->bind.show();
}

}  // namespace desktop
