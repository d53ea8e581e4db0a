// Asks on how many pages a diagram is printed. Each number follows the other one, and the diagram shows where pages
// end.
#pragma once

#include "builder/diagram/diagrampane.h"
#include "builder/diagram/layout/pages.h"
#include "desktop/dialogs/dialog.h"

namespace windows {

class PagesDialog : public desktop::Dialog {
  public:
    PagesDialog(diagram::Pages& pages, diagram::DiagramPane& pane);
    ~PagesDialog() override;

  private:
    void follow();

    diagram::Pages& pages_;
    diagram::DiagramPane& pane_;
    int across_ = 1, down_ = 1;
};

}  // namespace windows
