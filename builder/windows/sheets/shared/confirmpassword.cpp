/*
 * Has the user type a password a second time and compares it with the first, byte for byte,
 * telling them when the two differ.
 */
#include "builder/windows/sheets/shared/confirmpassword.h"

#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/shell/messages.h"
#include "desktop/dialogs/dialog.h"
#include "desktop/dialogs/edits.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"
#include "platform/cipher/cleartext.h"

namespace windows {
namespace {

class ConfirmPasswordDialog : public desktop::Dialog {
  public:
    // Holds a view, not a copy, so the caller's password must stay in place while the dialog runs.
    ConfirmPasswordDialog(std::string_view expected, QWidget* parent)
        : Dialog("Confirm Password", parent), expected_(expected), typed_(new desktop::PasswordEdit(&body())) {
        desktop::Form form(body());
        form.add("&Re-enter the password:", typed_);
        addOkCancel();
    }

  protected:
    bool agreed() override {
        const platform::ClearText typed(desktop::utf8(typed_->text()));
        if (typed.view() == expected_) return true;
        ask(modelaccess::messageOf({MessageId::PasswordsDiffer}));
        // The wrong entry is selected whole, so that typing replaces it at once.
        typed_->setFocus();
        typed_->selectAll();
        return false;
    }

  private:
    const std::string_view expected_;
    desktop::PasswordEdit* typed_;
};

}  // namespace

bool confirmPassword(std::string_view expected, QWidget& parent) {
    return ConfirmPasswordDialog(expected, &parent).run();
}

}  // namespace windows
