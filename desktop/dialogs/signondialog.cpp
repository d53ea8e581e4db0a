/*
 * Builds a form whose fields are bound to `user_` and `password_`, from which the caller reads
 * them after the dialog was accepted.
 */
#include "desktop/dialogs/signondialog.h"

#include <cstring>

#include "desktop/dialogs/edits.h"
#include "desktop/sheets/form.h"
#include "platform/text/text.h"

namespace desktop {

SignOnDialog::SignOnDialog(const SignOnTexts& texts, std::string user, QWidget* parent, std::string password)
    : Dialog(texts.title, parent), user_(std::move(user)), password_(std::move(password)) {
    Form form(body());
    form.group(texts.heading);
    form.note(texts.text);
    for (const auto& [label, value] : texts.facts) form.value(label, value);
    // Blanks at the end belong to a name, but blanks alone are none.
    if (!texts.user.empty())
        bind(form.edit(texts.user), user_).rule([this, missing = texts.missing] {
            return platform::trim(user_).empty() ? missing : std::string();
        });
    auto* password_edit = new PasswordEdit(&body());
    form.add(texts.password, password_edit);
    bind(password_edit, password_);
    if (!texts.notice.empty()) {
        auto* notice = new QuietLabel(texts.notice, &body());
        notice->setWordWrap(true);
        form.add(notice);
    }
    addButton(texts.ok, [this] { accept(); });
    addButton(texts.cancel, [this] { reject(); });
}

// Overwrites the characters before the string frees them; the compiler may drop a plain memset()
// here. References from password() end with the dialog.
SignOnDialog::~SignOnDialog() {
    explicit_bzero(password_.data(), password_.size());
}

}  // namespace desktop
