// The data source viewer: a pane beside a view, with the pages that the selected object's kind names.
//
//     class RowsPage : public ViewerPage {
//         bool showObject(const LwObject& source) override { ... }   // false: see unavailable()
//     };
//
// What was typed on a page and not yet applied is never lost without a question.
#pragma once

#include "builder/modelaccess/host.h"
#include "builder/windows/shell/objectkind.h"
#include "desktop/sheets/pagestack.h"

class QLabel;
class QTabBar;

namespace windows {

class ViewerPane;

class ViewerPage : public desktop::Page {
  public:
    virtual bool showObject(const LwObject& object) = 0;
    // The model has changed.
    virtual void refresh(const Changes&) {}
    // Why it couldn't; none: that nothing can be shown of the selection.
    virtual std::string unavailable() const { return {}; }
    // Stores what the user has changed. False: it can't be stored, and he knows why.
    virtual bool applyChanges() { return true; }

    bool isModified() const { return modified_; }
    void setModified(bool modified);  // its tab says so

    bool leave() final;

  private:
    friend class ViewerPane;
    std::string title_;
    bool modified_ = false;
    ViewerPane* pane_ = nullptr;
};

class ViewerPane : public QWidget {
  public:
    explicit ViewerPane(QWidget* parent);

    // The pages of this object; those that are there stay and show it.
    void show(const LwObject& object, const ObjectKind& kind);
    void refresh(const Changes& changes);
    // Asks about what wasn't applied. False: stay.
    bool settle();
    ViewerPage* current() const;

  private:
    friend class ViewerPage;
    void rebuild(const std::vector<ViewerPageMaker>& makers);
    void showTitles();
    void load();
    ViewerPage* page(int place) const;

    QTabBar* tabs_;
    desktop::PageStack* pages_;
    QLabel* message_;
    LwObject object_;
};

}  // namespace windows
