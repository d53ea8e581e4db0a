/*
 * Builds the property sheet of a sign-on and registers it for that object type. pages() decides
 * which pages appear, and the build() of each page ties its widgets to the fields of edit. What
 * can't be tied directly is brought up to date in the functions given to bind.onShow. User ID,
 * password and connection can only be changed while isOwn() holds. A newly typed password is
 * confirmed in leave(), and a connection text is stripped of its passwords before it is shown and
 * passed through withPasswords() before it is stored.
 */
#include "builder/windows/sheets/sources/signonsheet.h"

#include <algorithm>

#include <QAbstractButton>
#include <QComboBox>
#include <QPlainTextEdit>
#include <QPushButton>

#include "builder/language/preferences.h"
#include "builder/modelaccess/connectiontext.h"
#include "builder/modelaccess/directoryclasses.h"
#include "builder/windows/kinds.h"
#include "builder/windows/sheets/shared/confirmpassword.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/objectsheet.h"
#include "desktop/dialogs/dialog.h"
#include "desktop/dialogs/edits.h"
#include "desktop/guard.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"
#include "platform/cipher/cipher.h"

namespace windows {

using desktop::Form;

// ---- The kind

std::string SignOnKind::name(const LwObject&) const {
    return textOf(MessageId::KindSignon);
}
std::string SignOnKind::nameLabel(const LwObject&) const {
    return textOf(MessageId::SignonNameLabel);
}
std::vector<PageMaker> SignOnKind::pages(const LwObject& signOn) const {
    std::vector<PageMaker> pages{page<SignOnGeneralPage>("General", 347)};
    // With this preference at 0 the sheet has the General page alone.
    if (language::GetMainPreferences()[MessageId::KeySQLView].number() == 0) return pages;
    pages.push_back(page<SignOnAliasPage>("Alias", 438));
    // A sign-on that is still new has no object, which is tested first so that no Edit is made
    // from an empty one. An existing sign-on gets the connection page only if it is marked manual.
    if (!signOn || Edit<LwSignOn>(signOn.as<LwSignOn>())->manual)
        pages.push_back(page<SignOnConnectionPage>("Connection", 373));
    return pages;
}
std::unique_ptr<EditedObject> SignOnKind::insert(const LwObject&, BuilderWindow& window) const {
    return copy(window.document().model().newSignOn());
}

// True while the values entered here count: the model doesn't use the directory, or the directory
// has no sign-on of this name. The name is read from edit at each call, so renaming can change the
// answer.
bool SignOnPage::isOwn() const {
    const LwModel model = BuilderWindow::of(*this).document().model();
    return !Edit<LwModel>(model)->useDirectory || !isSignOnInDirectory(edit->name);
}

// ---- General

void SignOnGeneralPage::build() {
    Form form(*this);
    form.group("Security information");
    bind(form.edit("&User ID:"), edit->userId).usable([this] { return isOwn(); });
    bind(form.check("Prompt for passwo&rd"), edit->promptForPassword)
        .usable([this] { return isOwn(); })
        .changed([this] { promptChanged(); });
    password_ = new desktop::PasswordEdit(this);
    form.add("&Password:", password_);
    // before_ keeps the password the page opened with, confirmed_ the last one that was typed
    // twice. Both start out the same, so leaving an untouched page asks nothing.
    before_ = confirmed_ = edit->password;
    password_->setText(desktop::qt(edit->password.view()));
    connect(password_, &QLineEdit::textEdited, this,
            [this](const QString& text) { edit->password = ClearText(desktop::utf8(text)); });
    // The password field isn't tied through bind, so its state has to be set by hand here.
    bind.onShow([this] { password_->setEnabled(isOwn() && !edit->promptForPassword); });
}

// Who is asked each time has no stored password.
void SignOnGeneralPage::promptChanged() {
    // Clearing the check box brings back the password the page opened with, not one typed in the
    // meantime. setText() doesn't emit textEdited, so the field has to be filled separately and
    // doesn't write back into edit.
    edit->password = edit->promptForPassword ? ClearText() : before_;
    password_->setText(desktop::qt(edit->password.view()));
}

// Asks for confirmation only when the password is neither the opening one nor the last confirmed
// one. With "a" stored, typing "b" asks once; leaving again with "b", or after going back to "a",
// doesn't. False keeps the user on the page.
bool SignOnGeneralPage::leave() {
    if (edit->promptForPassword || edit->password == before_ || edit->password == confirmed_) return true;
    if (!confirmPassword(edit->password.view(), *this)) return false;
    confirmed_ = edit->password;
    return true;
}

// ---- Alias

void SignOnAliasPage::build() {
    // Entry 0 is the empty sign-on and means no alias; the number of each name is its place in
    // others. On the sheet of B among A, B and C, others holds none, A, C, and C has number 2. The
    // sign-on itself is left out, so it can't be chosen as its own alias.
    std::vector<LwSignOn> others{{}};
    std::vector<desktop::Option> names{{"", 0}};
    for (const LwSignOn& signOn : BuilderWindow::of(*this).document().model().signOns()) {
        if (signOn == edit.object()) continue;
        names.push_back({signOn.name(), static_cast<std::int64_t>(others.size())});
        others.push_back(signOn);
    }
    Form form(*this);
    form.note("Another signon can be used in place of this one.");
    bind(form.list("&Alias:", names), alias_).changed([this, others] {
        edit->alias = others[static_cast<std::size_t>(alias_)];
    });
    bind.onShow([this, others] {
        // An alias that isn't among the others shows as the empty entry, but edit keeps it until
        // the user chooses.
        const auto found = std::ranges::find(others, edit->alias);
        alias_ = found == others.end() ? 0 : static_cast<int>(found - others.begin());
    });
}

// ---- Connection

namespace {

class ConnectionDialog : public desktop::Dialog {
  public:
    ConnectionDialog(std::string& connection, QWidget* parent) : Dialog("Connection String", parent) {
        constexpr int Lines = 4, Width = 30;  // in line heights
        Form form(body());
        form.note(
            "The database's own connection text. The first %s in it stands for the user ID, the second one for the "
            "password.");
        QPlainTextEdit* text = form.text("&Connection:", Lines);
        // The line height is the unit for the width as well: at 16 pixels, 30 of them make 480.
        text->setMinimumWidth(Width * fontMetrics().height());
        text->setMaximumHeight(text->minimumHeight());
        bind(text, connection);
        addOkCancel();
    }
};

}  // namespace

// A type of database that isn't installed here stays, and can be chosen again.
void SignOnConnectionPage::build() {
    Form form(*this);
    form.group("Connection parameters");
    QComboBox* types = form.list("&Database type:");
    types->addItem(" NONE", QString());
    std::vector<std::string> kinds = databaseKinds();
    const std::string& stored = edit->databaseTypeName;
    if (!stored.empty() && std::ranges::find(kinds, stored) == kinds.end()) kinds.push_back(stored);
    for (const std::string& kind : kinds) types->addItem(desktop::qt(kind), desktop::qt(kind));
    // The signal activated comes only from a choice by the user, so setCurrentIndex() in onShow
    // below doesn't store anything or start another refresh. The refresh is needed because the
    // edit button depends on the type.
    connect(types, &QComboBox::activated, this, desktop::guard([this, types] {
                edit->databaseTypeName = desktop::utf8(types->currentData().toString());
                sheet()->refresh();
            }));
    auto* connection = new desktop::CutLabel(desktop::CutLabel::Cut::End, this);
    connection->setObjectName("Connection String");
    form.add("Connection String:", connection);
    QPushButton* change = form.button("&Edit...");
    connect(change, &QPushButton::clicked, this, desktop::guard([this] { editConnection(); }));
    bind.onShow([=, this] {
        types->setCurrentIndex(types->findData(desktop::qt(edit->databaseTypeName)));
        types->setEnabled(isOwn());
        change->setEnabled(isOwn() && !edit->databaseTypeName.empty());
        connection->setText(desktop::qt(withoutPasswords(edit->connection)));
    });
}

// The user edits a copy without passwords. On OK the stored connection is still needed to complete
// the typed text, so it is replaced only by the result. The copy may hold a password the user has
// typed, and is wiped once it has been used.
void SignOnConnectionPage::editConnection() {
    std::string text = withoutPasswords(edit->connection);
    if (!ConnectionDialog(text, this).run()) return;
    edit->connection = withPasswords(text, edit->connection);
    platform::wipe(text);
    sheet()->refresh();
}

void addSignOnSheet(Registry& registry) {
    static const SignOnKind signOn;
    registry.add(ObjectType::SignOn, signOn);
}

}  // namespace windows
