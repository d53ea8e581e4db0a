/*
 * Builds the pages on which a Dimvault's output, sources and processing are set. The controls are
 * bound to fields of edit, the copy being edited, or to members that are carried over when they
 * change. The base page gathers the facts and works out in can_ what is allowed, again at each
 * show, and the controls of the other pages follow it. Changes that bypass a binding, such as a
 * file chosen in a dialog, need bind.show() or an emitted textEdited to reach the rest.
 */
#include "builder/windows/sheets/cubes/cubepages.h"

#include <algorithm>

#include <QAbstractButton>
#include <QButtonGroup>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QMenu>
#include <QPushButton>

#include "builder/language/preferences.h"
#include "builder/modelaccess/directoryclasses.h"
#include "builder/modelaccess/plannedfile.h"
#include "builder/modelaccess/sourcekinds.h"
#include "builder/windows/sheets/shared/confirmpassword.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/messages.h"
#include "builder/windows/shell/objectsheet.h"
#include "desktop/dialogs/edits.h"
#include "desktop/dialogs/filetypes.h"
#include "desktop/guard.h"
#include "desktop/icons/icon.h"
#include "desktop/text.h"

namespace windows {

using desktop::Form;

// Derived pages call this before anything else, since their controls read model_, facts_ and can_.
// The facts are taken once; can_ is worked out again at each show, because the settings it depends
// on change in between.
void CubePage::build() {
    model_ = BuilderWindow::of(*this).document().model();
    facts_ = factsOf(model_, edit.object());
    can_ = choicesFor(*edit, facts_);
    bind.onShow([this] { can_ = choicesFor(*edit, facts_); });
}

// The function holds on to the page, so it may be used only while the page exists.
std::function<void()> CubePage::settles() {
    return [this] { settle(*edit, facts_); };
}

// ---- Output

void CubeOutputPage::build() {
    CubePage::build();
    offerNames();
    Form form(*this);
    addFile(form, "&Dimvault file name:", edit->file, [] { return true; });
    auto* planned = new desktop::CutLabel(desktop::CutLabel::Cut::Middle, this);
    planned->setObjectName("planned file");
    form.add("Written to:", planned);
    bind(form.check("Use &Temporary File Name if the original file is locked"), edit->useAlternateFile).usable([this] {
        return can_.alternate.enabled;
    });
    addFile(form, "Te&mporary file:", edit->alternateFile, [this] { return can_.alternateFile.enabled; });
    buildPassword(form);
    buildDatabase(form);
    // The name stems from the label given to addFile() above, so the two must be changed together.
    auto* file = findChild<QLineEdit*>("Dimvault file name");
    bind.onShow([this, planned, file] {
        setLabel(*file, textOf(can_.writesFolder ? MessageId::GroupDirectoryLabel : MessageId::DimvaultFileLabel));
        // The path is worked out from the settings as edited so far, applied or not. For a
        // Dimvault made on the server none is shown.
        planned->setText(edit->onServer ? QString() : desktop::qt(plannedFile(edit.copy())));
    });
}

// Under these names the security directory says who may open a Dimvault.
void CubeOutputPage::offerNames() {
    // The field for the name belongs to the sheet around this page, so it is sought from the
    // window by the name its label gives it. If it isn't there, no menu is offered.
    auto* name = window()->findChild<QLineEdit*>(desktop::qt(desktop::nameOf(textOf(MessageId::DimvaultNameLabel))));
    const std::vector<DirectoryCube> known = directoryCubes(model_);
    if (!name || known.empty()) return;
    auto* menu = new QMenu(this);
    for (const DirectoryCube& cube : known) {
        const QString text = desktop::qt(cube.name);
        // In a menu a single & marks an access key, so "R&D" is written as "R&&D" there. The field
        // gets the name unchanged.
        connect(menu->addAction(QString(text).replace('&', "&&")), &QAction::triggered, name, [name, text] {
            name->setText(text);
            // QLineEdit emits textEdited only for input by the user, not for setText(). Emitting
            // it here makes the chosen name count as typed.
            emit name->textEdited(text);
        });
    }
    QAction* open = name->addAction(desktop::icon("go-down"), QLineEdit::TrailingPosition);
    open->setToolTip("Names in the security directory (Alt+Down)");
    open->setShortcut(QKeySequence("Alt+Down"));
    // Limits the shortcut to the time when the field itself has the focus.
    open->setShortcutContext(Qt::WidgetShortcut);
    connect(open, &QAction::triggered, menu,
            [name, menu] { menu->popup(name->mapToGlobal(name->rect().bottomLeft())); });
}

void CubeOutputPage::buildPassword(Form& form) {
    auto* field = new desktop::PasswordEdit(this);
    form.add("Pass&word:", field);
    const LwCube group = facts_.isMember ? edit.object().group() : LwCube();
    // The prompt tells that the group has a password. Nothing is copied from it; the member's own
    // stays empty until something is typed.
    if (group && !Edit<LwCube>(group)->password.empty()) field->setPrompt("<Inherited From Parent>");
    field->setText(desktop::qt(edit->password.view()));
    // The password already stored counts as confirmed, so leaving the page without changing it
    // asks nothing.
    confirmed_ = edit->password;
    connect(field, &QLineEdit::textEdited, this,
            [this](const QString& text) { edit->password = ClearText(desktop::utf8(text)); });
}

// Asks for the password again only if it differs from the last confirmed one and isn't empty;
// removing it needs no confirmation. If the user fails to confirm, confirmed_ stays as it was and
// the next attempt to leave asks again.
bool CubeOutputPage::leave() {
    if (edit->password == confirmed_) return true;
    if (!edit->password.empty() && !confirmPassword(edit->password.view(), *this)) return false;
    confirmed_ = edit->password;
    return true;
}

// The string is held by reference and written later, so it must be a field of edit or otherwise
// live as long as the page.
void CubeOutputPage::addFile(Form& form, const char* label, std::string& file, std::function<bool()> usable) {
    QLineEdit* field = form.edit(label);
    QPushButton* button = form.button("Browse...");
    button->setObjectName(desktop::qt("Browse " + desktop::nameOf(label)));
    bind(field, file).usable(usable);
    // Only the field is bound to the setting, so the button has to follow the same condition by
    // itself.
    bind.onShow([=] { button->setEnabled(usable()); });
    connect(button, &QPushButton::clicked, this, desktop::guard([this, field, &file] { browse(*field, file); }));
}

void CubeOutputPage::browse(QLineEdit& field, std::string& file) {
    // Without a file of its own the dialog starts at the place where the Dimvault would be
    // written.
    const std::string now = file.empty() ? plannedFile(edit.copy()) : file;
    // A group is given a folder, others a file. If the dialog is cancelled, the setting stays as
    // it was.
    if (can_.writesFolder) {
        if (const auto folder = desktop::chooseFolder(this, textOf(MessageId::GroupDirectoryLabel), now))
            file = *folder;
    } else if (const auto chosen = desktop::FileTypes::parse(textOf(MessageId::FilterDimvault))
                                       .save(this, textOf(MessageId::DimvaultFileLabel), now)) {
        file = chosen->path;
    }
    // The setting was changed directly, so the field and the planned path must be brought up to
    // date.
    bind.show();
    field.setFocus();
}

// Dimvaults are made as files only. One that an older model keeps in a database can be taken out of it.
void CubeOutputPage::buildDatabase(Form& form) {
    const std::string local = textOf(MessageId::ContainerLocal);
    // The container holds the type up to the first semicolon and the connection after it: "A;b"
    // gives "A" here and "b" for the connection below.
    const std::string kind = edit->container.substr(0, edit->container.find(';'));
    if (kind.empty() || kind == local) return;
    QLabel* type = form.value("Database type:", kind);
    QPushButton* change = form.button("...");
    QLabel* connection = form.value("Connection string:", edit->container.substr(kind.size() + 1));
    connect(change, &QPushButton::clicked, this, desktop::guard([=, this] {
                if (ask(modelaccess::messageOf({MessageId::MakeCubeLocal}, Answer::Yes)) != Answer::Yes) return;
                // The type changes, the connection becomes empty and the sign-on is dropped with
                // it. The labels aren't bound, so they are set by hand, and the button goes off as
                // there is nothing left to change.
                edit->container = local + ";";
                edit->signOn = {};
                type->setText(desktop::qt(local));
                connection->clear();
                change->setEnabled(false);
            }));
}

// ---- General

void CubeGeneralPage::build() {
    CubePage::build();
    Form form(*this);
    bind(form.edit("Meas&ure name:"), edit->measureName);
    bind(form.list("&Consolidate:", options(MessageId::ListConsolidate)), edit->consolidate);
    // A member shows the category it stands for and gets no sources of its own.
    if (facts_.isMember)
        form.value("Owner category:", Edit<LwCategory>(edit.object().category())->code);
    else
        buildSources(form);
}

// Each source can be read from another file for this Dimvault.
void CubeGeneralPage::buildSources(Form& form) {
    std::vector<desktop::Option> names;
    for (const LwDataSource& source : model_.sources()) {
        if (source.kind() == ObjectType::PackageSource) continue;
        // The value is the place in sources_, not in the model, because packages are skipped: if
        // the second of three sources is a package, the third gets 1.
        names.push_back({source.name(), static_cast<std::int64_t>(sources_.size())});
        sources_.push_back(source);
    }
    // Without this, place 0 would be looked up in an empty vector at the first show.
    if (sources_.empty()) return;
    form.group("Sources of its own");
    bind(form.list("&Data source:", names), source_);
    QLineEdit* file = form.edit("S&ource file:");
    file->setPlaceholderText("As in the data source");
    QPushButton* button = form.button("&Browse...");
    // Brings the path of the chosen source into file_; an empty one means the file of the data
    // source itself.
    bind.onShow([this] {
        const AlternatePath* known = path(sources_[static_cast<std::size_t>(source_)]);
        file_ = known ? known->path : std::string();
    });
    bind(file, file_).changed([this] {
        const LwDataSource& source = sources_[static_cast<std::size_t>(source_)];
        AlternatePath* known = path(source);
        // The entry is made only once a path is given.
        if (!known) known = &edit->alternatePaths.emplace_back(AlternatePath{.source = source});
        known->path = file_;
        // An entry without a path here and on the server says nothing and is removed, after which
        // known must not be used. A server path alone keeps it.
        if (file_.empty() && known->serverPath.empty())
            std::erase_if(edit->alternatePaths, [&](const AlternatePath& each) { return each.source == source; });
    });
    connect(button, &QPushButton::clicked, this, desktop::guard([this, file] {
                const LwDataSource& source = sources_[static_cast<std::size_t>(source_)];
                const SourceKind* kind = sourceKind(Edit<LwDataSource>(source)->type);
                const auto chosen = desktop::FileTypes::parse(kind ? textOf(kind->fileFilter) : std::string())
                                        .open(this, textOf(MessageId::DataSourceFileCaption), file_);
                if (!chosen) return;
                file->setText(desktop::qt(*chosen));
                // Emitted so that the binding stores the path as if it had been typed.
                emit file->textEdited(file->text());
            }));
}

// The result points into the vector and doesn't outlive an insertion or removal there.
AlternatePath* CubeGeneralPage::path(const LwDataSource& source) {
    const auto found = std::ranges::find(edit->alternatePaths, source, &AlternatePath::source);
    return found == edit->alternatePaths.end() ? nullptr : &*found;
}

// ---- Processing

void CubeProcessingPage::build() {
    CubePage::build();
    Form form(*this);
    QComboBox* optimize = form.list("Opti&mization:");
    bind.onShow([this, optimize] {
        // The form can change while the sheet is open, as when a dimension makes a new Dimvault a
        // group, so the list is built anew at each show.
        const CubeForm kind = formOf(*edit, facts_);
        const bool isSingle = kind == CubeForm::Single;
        std::vector<desktop::Option> all = options(kind == CubeForm::Member ? MessageId::ListOptimizeMember
                                                   : isSingle               ? MessageId::ListOptimizeCube
                                                                            : MessageId::ListOptimizeGroup);
        // Texts and values are paired by place, so can_.optimize.values must have the order of the
        // texts and at least as many entries.
        for (std::size_t i = 0; i < all.size(); ++i) all[i].value = can_.optimize.values[i];
        offer(*optimize, all, can_.optimize);
    });
    bind(optimize, edit->optimize).changed(settles());
    const bool isMember = facts_.isMember;
    // A member can follow its group instead of being switched on by itself.
    bind(form.choice("Cube creation:", {{isMember ? "&Default from the parent" : "Ena&bled",
                                         static_cast<std::int64_t>(isMember ? MakeCube::Default : MakeCube::On)},
                                        {"D&isabled", static_cast<std::int64_t>(MakeCube::Off)}}),
         edit->makeCube);
    server_ = edit->onServer;
    // The choice works on an int, from which the setting is derived at each change.
    bind(form.choice("Processed:", {{"&Locally", false}, {"On the ser&ver", true}}), server_)
        .usable([this] { return can_.server.enabled; })
        .changed([this] { edit->onServer = server_ != 0; });
    const auto isOwn = [this] { return can_.own.enabled; };
    bind(form.check("&Store this Dimvault compressed"), edit->compress).usable(isOwn);
    bind(form.check("Enable crosstab cac&hing"), edit->cacheCrosstabs).usable(isOwn);
    bind(form.check("Bloc&k totals for parents with excluded children"), edit->blockParentTotals).usable(isOwn);
    QAbstractButton* several = form.check("Ena&ble multi-processing");
    several->setText("E&nable multi-processing");
    bind(several, edit->multiProcess).usable([this] { return can_.multiProcess.enabled; });
    // Where it makes no sense it is hidden, not just disabled.
    bind.onShow([this, several] { several->setVisible(can_.multiProcess.shown); });
    bind(form.check("&This cube is incrementally updated"), edit->incrementalUpdate)
        .usable([this] { return can_.incremental.enabled; })
        .changed(settles());
    // A new Dimvault has no object in the model yet, so it has no status and nothing to adopt.
    if (!edit.object()) return;
    QLabel* status = form.value("Status:");
    QPushButton* adopt = form.button("&Adopt");
    connect(adopt, &QPushButton::clicked, this, desktop::guard([this] { this->adopt(); }));
    bind.onShow([this, status, adopt] {
        using enum CubeStatus;
        // The status comes from the Dimvault itself, while onServer is taken as edited. So
        // choosing the server disables the button before anything is applied.
        const CubeStatus now = edit.object().status();
        status->setText(desktop::qt(statusText(edit.object())));
        adopt->setEnabled(!edit->onServer && (now == Warnings || now == Invalid || now == Failed || now == Missing));
    });
}

// An older model can have an optimization that this kind of Dimvault doesn't offer.
bool CubeProcessingPage::apply() {
    // Replaces such a value by Default before it is stored, judged by the values last offered.
    if (!std::ranges::count(can_.optimize.values, static_cast<std::int64_t>(edit->optimize)))
        edit->optimize = Optimize::Default;
    return true;
}

void CubeProcessingPage::adopt() {
    // The step must begin before adopt(), which works on the Dimvault itself and not on the copy
    // in edit.
    ObjectSheet::of(*this)->beginStep();
    edit.object().adopt();
    bind.show();
}

}  // namespace windows
