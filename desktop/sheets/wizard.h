// Pages that are answered one after the other, with Back, Next, Finish and Cancel.
//
//     Wizard wizard("Date Wizard", dates, this);
//     wizard.add(new NamePage);
//     wizard.add(new YearsPage);
//     wizard.run();
//
// A page that refuses to be entered is passed over in the same direction. From enter() on a page can change the buttons
// (its wizard()), insert and remove pages, and name the one behind it. Finish takes what was typed on all pages that
// were shown, has them apply it, and the subject commits.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "desktop/dialogs/dialog.h"
#include "desktop/sheets/pagestack.h"
#include "desktop/sheets/subject.h"

class QLabel;
class QListWidget;

namespace desktop {

class Wizard : public Dialog {
    Q_OBJECT
  public:
    enum Button { Back, Next, Finish, Cancel };

    Wizard(const std::string& title, Subject& subject, QWidget* parent = nullptr);

    // Takes the page; at the end without a place.
    void add(Page* page, int place = -1) { pages_->add(page, place); }
    PageStack& pages() { return *pages_; }

    // Until the next page is entered, which starts with what its place gives: Back but on the first page, Next but on
    // the last, Finish on the last.
    void enable(Button button, bool enabled);
    void setCaption(Button button, const std::string& caption);
    // While something runs that must not be left: no button works, and the window can't be closed.
    void lock(bool locked);

    // A list of steps at the left, of which one is the current one.
    void showSteps(const std::vector<std::string>& steps);
    void setStep(int step);
    // A picture there instead.
    void showPicture(QWidget* picture);

    virtual void goNext();
    void goBack();
    void reject() override;

  protected:
    // Escape, Cancel or closing the window. False: go on.
    virtual bool mayCancel() { return true; }
    bool agreed() override;
    void opening() override;

  private:
    void setButtons(int place);
    void step(int direction);

    Subject& subject_;
    QWidget* side_ = nullptr;
    QListWidget* steps_ = nullptr;
    PageStack* pages_;
    std::array<QPushButton*, 4> buttons_{};
    bool locked_ = false;
};

}  // namespace desktop
