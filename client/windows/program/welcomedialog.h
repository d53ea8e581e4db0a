// The first step after a start without a file: a new report, an existing one, or one of the last.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "desktop/dialogs/dialog.h"
#include "desktop/lists/rowsource.h"

class QTabWidget;

namespace desktop {
class Tree;
}

namespace windows {

class WelcomeDialog : public desktop::Dialog {
  public:
    enum class Choice { Nothing, NewReport, OpenReport, RecentFile };  // ends the dialog

    // `showsAgain`: at the next start, too.
    WelcomeDialog(const std::vector<std::string>& recent, bool& showsAgain, QWidget* parent = nullptr);
    ~WelcomeDialog() override;

    Choice choice() const { return choice_; }
    const std::string& file() const { return file_; }

    void done(int result) override;

  private:
    class Files;
    QWidget* startPage();
    QWidget* recentPage();
    void choose(Choice choice);
    void openSelected();

    std::unique_ptr<Files> files_;
    desktop::Tree* list_ = nullptr;
    QTabWidget* tabs_;
    Choice choice_ = Choice::Nothing;
    std::string file_;
};

}  // namespace windows
