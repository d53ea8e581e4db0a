// Says how far the engine is: the step, a gauge, and what is in hand. It is there only while something takes long
// enough to be seen.
//
// "Pause" stops the work until the user has said how to go on. Nothing else can be clicked meanwhile, and the window
// closes only when the work has ended.
#pragma once

#include <chrono>
#include <map>

#include <QDialog>

#include "builder/modelaccess/host.h"
#include "desktop/dialogs/busy.h"

class QGridLayout;
class QLabel;
class QProgressBar;
class QPushButton;

namespace windows {

class ProgressWindow : public QDialog {
  public:
    explicit ProgressWindow(QWidget* parent);

    // Shows it and lets the user act.
    modelaccess::Proceed tell(const modelaccess::Progress& progress);

  protected:
    void reject() override {}
    void closeEvent(QCloseEvent* event) override;

  private:
    class Mark;
    struct Fact {
        QLabel *title, *value, *count;
    };
    void setFact(const char* label, const std::string& value, const std::string& count = {});
    void pause();

    // Keeps commands disabled as long as the window lives.
    desktop::Busy busy_;
    std::chrono::steady_clock::time_point begin_ = std::chrono::steady_clock::now();
    modelaccess::Progress now_;
    modelaccess::Proceed proceed_ = modelaccess::Proceed::GoOn;
    QGridLayout* grid_;
    QLabel *step_, *percent_;
    Mark* mark_;
    QProgressBar* gauge_;
    QPushButton* pause_;
    std::map<std::string, Fact> facts_;
};

}  // namespace windows
