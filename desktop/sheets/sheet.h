// A window in which one object is edited: its name where it has one, pages behind tabs, OK and Cancel.
//
//     Sheet sheet("Level - Month", level, this);
//     sheet.add(new SourcePage, "Source");
//     sheet.add(new TimePage, "Time", level.isTime());
//     if (sheet.run()) ...
//
// OK takes what was typed on all pages that were shown, in the order of the tabs. When all agree they apply it, and
// then the subject commits. A refusal at any point keeps the sheet open, with everything typed still there.
#pragma once

#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "desktop/dialogs/dialog.h"
#include "desktop/sheets/page.h"
#include "desktop/sheets/pagestack.h"
#include "desktop/sheets/subject.h"

class QLineEdit;
class QTabBar;

namespace desktop {

class Sheet : public Dialog {
    Q_OBJECT
  public:
    Sheet(const std::string& title, Subject& subject, QWidget* parent = nullptr);

    // Takes the page.
    void add(Page* page, const std::string& title, bool enabled = true);
    // The same with a rule for when the tab can be chosen, which is asked again after each change.
    void add(Page* page, const std::string& title, std::function<bool()> usable);
    // Whether the page's tab can be chosen. The one on show makes room for the next that can; the last one stays.
    void enable(const Page& page, bool enabled);
    // What the sheet edits has changed without the user's doing: name row, page on show and tabs follow.
    void refresh();
    PageStack& pages() { return *pages_; }

    // A row above the tabs, which every page shares. `typed` hears each change of the text.
    QLineEdit* showName(const std::string& label, std::string& name, std::function<void()> typed = {});
    void reject() override;

  protected:
    bool agreed() override;
    void opening() override;

  private:
    void choose(int tab);

    Subject& subject_;
    QWidget* nameRow_;
    QTabBar* tabs_;
    PageStack* pages_;
    std::vector<std::pair<Page*, std::function<bool()>>> rules_;
};

}  // namespace desktop
