// The dialog in which the user arranges toolbars and menus: all commands at the left, at the right those on the chosen
// one. They go across by dragging, by buttons, or with Insert and Delete; Alt with an arrow moves one.
#pragma once

#include <memory>

#include "desktop/dialogs/dialog.h"
#include "desktop/lists/rowsource.h"

class QComboBox;
class QLayout;
class QPushButton;

namespace desktop {

class Commands;
class Toolbars;
class Tree;
enum class Text;

class CustomizeDialog : public Dialog {
  public:
    CustomizeDialog(Toolbars& toolbars, Commands& commands, QWidget* parent);
    ~CustomizeDialog() override;

  protected:
    bool agreed() override;
    bool eventFilter(QObject* object, QEvent* event) override;

  private:
    class All;
    class Shown;
    QComboBox* barList();
    QPushButton* button(Text text, std::function<void()> pressed);
    QLayout* buttonsBetween();
    QLayout* buttonsBelow();

    void chooseBar(int bar);
    void put(RowId command);
    void reset();
    void take();
    void move(int by);
    void editItem(bool fresh);
    void dropItem();

    Toolbars& toolbars_;
    Commands& commands_;
    std::unique_ptr<All> all_;
    std::unique_ptr<Shown> shown_;
    Tree* allTree_;
    Tree* shownTree_;
    int bar_ = 0;
};

}  // namespace desktop
