// The main window of a program: menus, toolbars, child windows and a status line. It answers the commands that no view
// answers.
//
//     class Builder : public MainWindow {
//         Builder() : MainWindow("Loomwright") {
//             commands().add(table);
//             commands().setMenu(FileMenu, {New, Open, Separator, Quit});
//             showMenus({FileMenu, EditMenu});
//             addToolbar("Standard", {New, Open, Save, Separator, Undo});
//         }
//         std::span<const Handler> handlers() override { return handlers_; }
//     };
//
// Size and place are those of the last run.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include <QMainWindow>

#include "desktop/commands/commands.h"

class QLabel;

namespace desktop {

class FrameArea;
class Toolbars;

class MainWindow : public QMainWindow, public CommandTarget {
    Q_OBJECT
  public:
    explicit MainWindow(const std::string& title);
    ~MainWindow() override;

    Commands& commands() { return *commands_; }
    FrameArea& area() { return *area_; }

    void showMenus(const std::vector<int>& menus);
    QToolBar* addToolbar(const std::string& name, const std::vector<int>& ids);
    Toolbars& toolbars() { return *toolbars_; }
    // What the status line says while no command's prompt is shown.
    void setStatus(const std::string& text);

  protected:
    // The window is about to close. False: it stays.
    virtual bool mayClose() { return true; }
    void closeEvent(QCloseEvent* event) override;
    void showEvent(QShowEvent* event) override;
    // What the right button opens on menus and toolbars: a way back when the user has removed the others.
    QMenu* createPopupMenu() override;
    bool eventFilter(QObject* object, QEvent* event) override;

  private:
    Commands* commands_;
    FrameArea* area_;
    std::unique_ptr<Toolbars> toolbars_;
    QLabel* status_;
    bool opened_ = false;
};

}  // namespace desktop
