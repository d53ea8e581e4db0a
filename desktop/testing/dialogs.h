// Hands each dialog that opens to the function that the test has for it.
#pragma once

#include <deque>
#include <functional>

#include <QObject>

class QDialog;
class QWidget;

namespace desktop::test {

// Makes it the active window, as the desktop would.
void activate(QWidget& window);

class Dialogs : public QObject {
  public:
    static Dialogs& ofTest();

    void await(std::function<void(QWidget&)> use) { awaited_.push_back(std::move(use)); }
    // At the end of a test: none may have stayed away.
    void finish();
    bool eventFilter(QObject* object, QEvent* event) override;

  private:
    void serve(QDialog& dialog);
    std::deque<std::function<void(QWidget&)>> awaited_;
};

}  // namespace desktop::test
