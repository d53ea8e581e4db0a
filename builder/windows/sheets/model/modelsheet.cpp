// The sheet of the model itself.
#include <algorithm>

#include <QAbstractButton>
#include <QComboBox>
#include <QLineEdit>

#include "builder/document/objectlists.h"
#include "builder/windows/dialogs/userclasses/userclasses.h"
#include "builder/windows/kinds.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/objectsheet.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"

namespace windows {
namespace {

using desktop::Form;

class ModelGeneralPage : public ObjectPage<LwModel> {
    void build() override {
        // The form takes plain numbers for its choices, so the enum values are converted.
        const auto value = [](OrderDefault order) { return static_cast<std::int64_t>(order); };
        Form form(*this);
        bind(form.choice("Default category ordering:",
                         {{"&Yes", value(OrderDefault::Yes)},
                          {"N&o", value(OrderDefault::No)},
                          {"&Use the preference setting", value(OrderDefault::AsPreferred)}}),
             edit->orderDefault);
    }
};

class ModelServerPage : public ObjectPage<LwModel> {
    void build() override {
        Form form(*this);
        bind(form.edit("Model &path:"), edit->serverPath);
        bind(form.edit("&Connection:"), edit->serverConnection);
    }
};

// Which security directory tells who may see what.
class AuthenticationPage : public ObjectPage<LwModel> {
    // The list is bound to shown_ and not to the setting itself, so that merely opening the page
    // doesn't change the model.
    void build() override {
        Document& document = BuilderWindow::of(*this).document();
        const std::vector<std::string> spaces = document.application().namespaces();
        Form form(*this);
        if (spaces.empty()) form.note("There is no security directory on this computer.");
        QComboBox* list = form.list("&Wardhold configuration:");
        for (const std::string& name : spaces) list->addItem(desktop::qt(name));
        const bool isKnown = std::ranges::find(spaces, edit->directoryNamespace) != spaces.end();
        // A stored name that this computer doesn't know, or none at all, shows the default
        // instead. The setting keeps its old value until apply decides.
        shown_ = isKnown ? edit->directoryNamespace : document.application().defaultNamespace();
        bind(list, shown_).usable([any = !spaces.empty()] { return any; });

        const LwModel model = document.model();
        // Read once while the page is built. With a package source, the user class boxes can't be
        // used.
        const bool hasPackage = bool(document::packageSource(model));
        bind(form.check("Include Wardhold &user classes in the model"), edit->includeUserClasses)
            .usable([hasPackage] { return !hasPackage; })
            .changed([this] {
                // The browser box can't be used without user classes, so its tick is removed too
                // and doesn't linger in a disabled control.
                if (!edit->includeUserClasses) edit->useUserClassBrowser = false;
            });
        bind(form.check("Include Wardhold auto-a&ccess in the model"), edit->useDirectory);
        // Three things must hold: there is a directory to browse, no package source, and user
        // classes are included. The last is read anew each time, as the box above can change it.
        bind(form.check("Use user class &browser..."), edit->useUserClassBrowser)
            .usable([=, this, any = !spaces.empty()] { return any && !hasPackage && edit->includeUserClasses; });
    }

    // The configuration that is only shown is stored once the model takes something from it. Then its classes are
    // chosen, if that is wanted and wasn't done yet; what the sheet says by then is in the model already, so that the
    // browser reads the right directory. Cancel takes all of it back.
    bool apply() override {
        // If neither box is ticked, the name that was merely shown is not stored.
        if (!shown_.empty() && (edit->includeUserClasses || edit->useDirectory)) edit->directoryNamespace = shown_;
        BuilderWindow& window = BuilderWindow::of(*this);
        const LwModel model = window.document().model();
        // The browser is skipped if it was opened from this page before, isn't wanted, or the
        // model has a root user class already. Apply then succeeds at once.
        if (asked_ || !edit->useUserClassBrowser || !edit->includeUserClasses || model.rootUserClass()) return true;
        // Set before the browser opens, so that applying again after it was cancelled doesn't open
        // it a second time.
        asked_ = true;
        // The step has to begin before the update, so that Cancel can take back what is written
        // early.
        ObjectSheet::of(*this)->beginStep();
        edit.copy().update();
        // The outcome of the browser becomes the outcome of apply.
        return browseUserClasses(window);
    }

    std::string shown_;
    bool asked_ = false;
};

class ModelKind : public EditedKind<LwModel> {
  public:
    std::string name(const LwObject&) const override { return textOf(MessageId::KindModel); }
    const char* icon(const LwObject&) const override { return "cube"; }
    std::string nameLabel(const LwObject&) const override { return textOf(MessageId::ModelNameLabel); }
    std::vector<PageMaker> pages(const LwObject&) const override {
        return {page<ModelGeneralPage>("General", 445), page<ModelServerPage>("Server", 228),
                page<AuthenticationPage>("Authentication", 229)};
    }
};

}  // namespace

void addModelSheet(Registry& registry) {
    // Static, so that it lives on after the registration.
    static const ModelKind model;
    registry.add(ObjectType::Model, model);
}

}  // namespace windows
