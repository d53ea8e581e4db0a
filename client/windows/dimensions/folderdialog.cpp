/*
 * Offers the folders that a command can still act on in a flat list and returns the chosen ones as
 * places on the dimension line. The list works with rows, one higher than the places, so Rows adds
 * 1 and chosen() takes it off again.
 */
#include "client/windows/dimensions/folderdialog.h"

#include "client/cube/cube.h"
#include "client/page/actions/dimensionfolders.h"
#include "desktop/lists/tree.h"
#include "desktop/sheets/form.h"

namespace windows {

// Folders that can still be hidden, or shown again. A row is a place from 1 on.
class FolderDialog::Rows : public desktop::RowSource {
  public:
    Rows(Way way, const cube::DimensionLine& line, const actions::DimensionFolders& folders) : line_(line) {
        // Hide lists the folders in sight, Unhide the hidden ones: one comparison serves both.
        for (std::size_t place = 0; place < line.size(); ++place)
            if (folders.isHidden(place) == (way == Way::Unhide)) rows_.push_back(place + 1);
    }
    std::vector<desktop::RowId> children(desktop::RowId parent) override {
        // Rows below the root have no children, which keeps the tree flat.
        return parent == desktop::Root ? rows_ : std::vector<desktop::RowId>();
    }
    desktop::Look look(desktop::RowId row, int) override { return {.text = line_.shown(row - 1).label()}; }

  private:
    // Held by reference and read whenever a row is drawn, so the line must outlive the dialog.
    const cube::DimensionLine& line_;
    std::vector<desktop::RowId> rows_;
};

FolderDialog::FolderDialog(Way way, const cube::DimensionLine& line, const actions::DimensionFolders& folders,
                           QWidget* parent)
    : Dialog("Show or Hide Dimensions", parent),
      rows_(std::make_unique<Rows>(way, line, folders)),
      list_(new desktop::Tree(*rows_)) {
    desktop::Form form(body());
    form.note("List of dimensions:");
    list_->setObjectName("List of dimensions");
    list_->setSeveral(true);
    list_->setRootIsDecorated(false);
    form.fill(list_);
    connect(list_, &desktop::Tree::rowActivated, this, [this] { accept(); });
    addButton(way == Way::Hide ? "&Hide" : "Un&hide", [this] { accept(); });
    addButton("Cancel", [this] { reject(); });
    setSizable();
}

// Stands here because the unique_ptr needs the complete Rows to delete it, and the header just
// declares that class.
FolderDialog::~FolderDialog() = default;

std::vector<std::size_t> FolderDialog::chosen() const {
    std::vector<std::size_t> places;
    for (const desktop::RowId row : list_->selected()) places.push_back(row - 1);
    return places;
}

}  // namespace windows
