// The start of each program with windows: the suite's look, its icons, and what becomes of exceptions.
//
//     int main(int argc, char** argv) {
//         desktop::Application program(argc, argv, "Loomwright");
//         program.onFailure([](const std::exception_ptr& failure) { ... });
//         desktop::MainWindow window("Loomwright"); ...
//         return program.exec();
//     }
//
// Fonts and colours are those of the desktop. Numbers that C functions write and read keep their ".", whatever the
// user's region is.
#pragma once

#include <exception>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include <QApplication>
#include <QPointer>

class QMimeData;

namespace desktop {

class Application : public QApplication {
  public:
    // `name` stands over messages, and what windows remember is kept under it.
    Application(int& argc, char** argv, const char* name);
    // The running one; null in a program without windows.
    static Application* running() { return dynamic_cast<Application*>(qApp); }

    const std::string& name() const { return name_; }
    // Shows what was thrown. What `show` doesn't know it throws again: that goes to the log with its causes, and the
    // layer shows a plain message.
    void onFailure(std::function<void(const std::exception_ptr&)> show) { showFailure_ = std::move(show); }
    // Opens a help page by its number. F1 asks for the page of what has the focus (setHelp).
    void onHelp(std::function<void(int page)> show) { showHelp_ = std::move(show); }

    // Takes the place of the desktop's drags, where it has none: tests carry them out themselves.
    using Dragger = std::function<Qt::DropAction(QWidget& from, std::unique_ptr<QMimeData>, Qt::DropActions)>;
    void setDragger(Dragger dragger) { dragger_ = std::move(dragger); }
    const Dragger& dragger() const { return dragger_; }

    bool notify(QObject* receiver, QEvent* event) override;

  private:
    class MenuUse;
    friend void reportFailure() noexcept;
    void showHelp();

    std::string name_;
    std::function<void(const std::exception_ptr&)> showFailure_;
    std::function<void(int)> showHelp_;
    Dragger dragger_;
    int usedMenus_ = 0;                     // whose events are being handled
    std::vector<QPointer<QObject>> menus_;  // to be deleted when none is
};

// The help page of a window, page or control, and of all in it that has none of its own.
void setHelp(QWidget& widget, int page);

}  // namespace desktop
