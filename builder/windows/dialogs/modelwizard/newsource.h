// What the model wizard asks for, and what follows from the answers. Its pages only fill a NewSource and don't know
// each other; nothing here needs a window.
//
//     NewSource source;
//     source.setKind(1);
//     source.settings.path = "sales.csv";
//     if (after(WizardPage::File, source).finish) makeSource(model, source);
#pragma once

#include <optional>

#include "builder/modelaccess/model.h"
#include "builder/modelaccess/settings.h"
#include "builder/modelaccess/sourcekinds.h"

namespace windows {

using namespace modelaccess;

struct NewSource {
    // `last`: the kind that was made before, which is offered first. Preferences give all else.
    explicit NewSource(bool onlySource = false, SourceType last = SourceType::None,
                       std::vector<const SourceKind*> kinds = offeredKinds(), bool withPackages = true);

    bool onlySource;  // for the open model: it keeps its name and its security
    std::vector<const SourceKind*> kinds;
    std::size_t kind = 0;
    bool ownKind = false;  // the user has chosen it

    bool introduction = true;  // shown the next time
    std::string modelName;
    bool security = false;
    LwDataSource::Settings settings;
    bool ownSeparator = false;  // the user has typed one

    std::string directory;  // the security namespace, and what the model takes from it
    bool userClasses = false, classBrowser = false, autoAccess = false;

    bool design = true;         // AutoDesign follows
    bool designPackage = true;  // that of a package; else its explorer opens

    const SourceKind& its() const { return *kinds.at(kind); }
    bool isPackage() const { return its().type == SourceType::Package; }
    // The name follows the kind until the user types one.
    void setKind(std::size_t place);
    // A file of another kind than the one that was only proposed.
    void followFile();
    // A file that plainly has another sign between its fields than the preferences say gets that.
    void proposeSeparator();
};

enum class WizardPage : std::uint8_t { Introduction, Name, Kind, File, Security, Package, Finish, FinishPackage };

// Whether the way through the wizard leads over a page.
bool isAsked(WizardPage page, const NewSource& source);

struct WizardStep {
    std::optional<WizardPage> next{};                 // behind this page; none: Next finishes
    bool back = false, goOn = false, finish = false;  // which buttons can be pressed
};
WizardStep after(WizardPage page, const NewSource& source);

// What the source is called unless the user names it: as its file, with the table that is read; else as the package.
std::string standardName(const NewSource& source);

// Makes the source, and gives the model its name. A package source that the model has already is taken over. Throws
// when there is none; the model is then as before.
LwDataSource makeSource(const LwModel& model, const NewSource& source);

}  // namespace windows
