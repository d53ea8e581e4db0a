/*
 * Lets the user choose the pages for a printed diagram: a changed number goes into the caller's
 * Pages, follow() reads both numbers back and marks the page areas in the pane, and the destructor
 * removes the marks.
 */
#include "builder/windows/diagram/pagesdialog.h"

#include "desktop/sheets/form.h"

namespace windows {

using diagram::Pages;

PagesDialog::PagesDialog(Pages& pages, diagram::DiagramPane& pane)
    : Dialog("Print diagram layout", &pane), pages_(pages), pane_(pane) {
    desktop::Form form(body());
    bind(form.number("Number of &horizontal pages:"), across_).between(1, Pages::Most).changed([this] {
        pages_.setAcross(across_);
        follow();
    });
    bind(form.number("Number of &vertical pages:"), down_).between(1, Pages::Most).changed([this] {
        pages_.setDown(down_);
        follow();
    });
    addOkCancel();
    follow();
}

PagesDialog::~PagesDialog() {
    pane_.showPages({});
}

void PagesDialog::follow() {
    // Setting one number can change the other, so both are read again.
    across_ = pages_.across();
    down_ = pages_.down();
    std::vector<diagram::Area> shown;
    for (int page = 1; page <= pages_.count(); ++page) shown.push_back(pages_.page(page));
    pane_.showPages(shown);
}

}  // namespace windows
