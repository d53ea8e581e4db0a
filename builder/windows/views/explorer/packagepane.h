// The left part of the metadata explorer: the items of the package, one tab for measures and one for levels. What is
// selected there is the focus, from which candidates follow.
#pragma once

#include <QWidget>

#include "builder/windows/views/explorer/packagerows.h"

class QStackedWidget;
class QTabBar;

namespace desktop {
class Tree;
}

namespace windows {

class PackagePane : public QWidget {
  public:
    PackagePane(PackageBrowser& browser, std::function<void()> focusChanged, QWidget* parent);

    // References of the items that are selected on the tab that is shown.
    std::vector<std::string> focus() const;
    bool showsMeasures() const;
    // Something is selected from the start.
    void selectFirst();

  private:
    struct List {
        PackageRows rows;
        desktop::Tree* tree;
    };
    void addList(const char* title, PackageItems items, bool several, PackageBrowser& browser);

    const std::function<void()> focusChanged_;
    QTabBar* tabs_;
    QStackedWidget* pages_;
    std::vector<std::unique_ptr<List>> lists_;
};

}  // namespace windows
