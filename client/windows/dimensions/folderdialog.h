// "Show or Hide Dimensions": which folders the dimension line shall no longer show, or show again.
#pragma once

#include <memory>
#include <vector>

#include "desktop/dialogs/dialog.h"

namespace actions {
class DimensionFolders;
}
namespace cube {
class DimensionLine;
}
namespace desktop {
class Tree;
}

namespace windows {

class FolderDialog : public desktop::Dialog {
  public:
    enum class Way { Hide, Unhide };
    FolderDialog(Way way, const cube::DimensionLine& line, const actions::DimensionFolders& folders, QWidget* parent);
    ~FolderDialog() override;

    std::vector<std::size_t> chosen() const;  // places on the dimension line

  private:
    class Rows;
    std::unique_ptr<Rows> rows_;
    desktop::Tree* list_;
};

}  // namespace windows
