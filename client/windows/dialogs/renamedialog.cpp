/*
 * Edits a label that belongs to the caller. The field is bound to that very string, so the caller
 * has to keep a copy if it wants to know whether anything changed.
 */
#include "client/windows/dialogs/renamedialog.h"

#include <QLineEdit>

#include "client/support/texts/texts.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"
#include "platform/text/text.h"

namespace windows {
namespace {

constexpr std::size_t MostCharacters = 255;

}  // namespace

RenameDialog::RenameDialog(std::string& label, std::string original, QWidget* parent)
    : Dialog("Rename Label", parent), original_(std::move(original)) {
    desktop::Form form(body());
    edit_ = form.edit("&New category label:");
    bind(edit_, label).atMost(MostCharacters).rule([&label] {
        // Trimmed before the test, so that a label of blanks alone counts as empty and is refused.
        label = platform::trim(label);
        return label.empty() ? std::string(support::text(support::TextId::EmptyCategoryName)) : std::string();
    });
    addOkCancel();
    addButton("&Reset", [this] {
        // Makes the insertion replace the text instead of adding to it.
        edit_->selectAll();
        edit_->insert(desktop::qt(original_));  // as if it was typed
        edit_->selectAll();
        edit_->setFocus();
    });
}

}  // namespace windows
