// A window with contents above and buttons below. The first field has the focus, its text selected; Enter presses the
// filled button, Escape is Cancel.
//
//     class RenameDialog : public Dialog {
//       public:
//         RenameDialog(std::string& name, QWidget* parent) : Dialog("Rename", parent) {
//             Form form(body());
//             bind(form.edit("&Name:"), name).required();
//             addOkCancel();
//         }
//     };
//     if (RenameDialog(name, this).run()) ...
#pragma once

#include <functional>
#include <string>
#include <string_view>

#include <QDialog>

#include "desktop/sheets/binder.h"

class QHBoxLayout;
class QPushButton;

namespace desktop {

class Dialog : public QDialog {
    Q_OBJECT
  public:
    explicit Dialog(const std::string& title, QWidget* parent = nullptr);

    QWidget& body() { return *body_; }
    Binder bind;

    // Buttons stand in the order in which they are added; the first one is the filled one.
    QPushButton* addButton(std::string_view caption, std::function<void()> pressed);
    void addOkCancel();
    // Can be sized by the user, and opens again with the size that it had last, also in the next run. Its first size is
    // the smallest.
    void setSizable();

    // True: OK.
    bool run();

    void accept() override;
    void done(int result) override;
    void setVisible(bool visible) override;

  protected:
    // Takes what was typed in the dialog's own fields. False: one is refused, and the user knows why.
    bool taken();
    // OK was pressed, and what was typed has been taken. False: the dialog stays open.
    virtual bool agreed() { return true; }
    void focusDefault();  // the filled button
    // Before it is shown for the first time.
    virtual void opening() {}

  private:
    QWidget* body_;
    QHBoxLayout* buttons_;
    bool sizable_ = false;
    bool opened_ = false;
};

// Gives the focus to the first field in it, with its text selected. False: there is none.
bool focusFirst(QWidget& place);
// Tab goes through all controls of the window in the order in which they stand in their parents, whenever they were
// made.
void orderTabs(QWidget& window);

}  // namespace desktop
