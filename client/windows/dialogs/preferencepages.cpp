/*
 * Builds five pages of the preferences and hands them to the registry. Each page function adds its
 * controls to a form and binds them to fields of one Preferences object, so values travel through
 * the binder. Where a control depends on another one or on the disk, the page gives the binder a
 * condition or a rule to ask.
 */
#include "client/windows/dialogs/preferencepages.h"

#include <filesystem>

#include <QLineEdit>
#include <QPushButton>

#include "client/report/preferences.h"
#include "desktop/dialogs/filetypes.h"
#include "desktop/guard.h"
#include "desktop/sheets/binder.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"

namespace windows {
namespace {

using desktop::Binder;
using desktop::Form;
using report::Preferences;

void startup(Form& form, Binder& bind, Preferences& all) {
    bind(form.check("Maximize the &report"), all.maximizesReports);
    bind(form.check("Maximize the &application"), all.maximizesProgram);
    bind(form.check("Create an &explorer report by default"), all.startsInExplorer);
    bind(form.check("Show the &welcome dialog"), all.showsWelcome);
}

void options(Form& form, Binder& bind, Preferences& all) {
    constexpr int MostRecentFiles = 9, MostSteps = 5000;
    bind(form.check("&Get data automatically"), all.getsDataAutomatically);
    bind(form.check("&Refresh sub-cubes"), all.refreshesSubcubes);
    bind(form.number("&Most recently used files:"), all.recentFiles).between(0, MostRecentFiles);
    bind(form.number("Ma&ximum undo actions:"), all.undoSteps).between(0, MostSteps);
    // The number beside each entry is what whenUndoIsFull holds. Entries can be moved or reworded,
    // but a new number changes what a value already set stands for.
    bind(form.list("&When these are reached:",
                   {{"Clear the first action", 0}, {"Clear all actions", 1}, {"Save the report and clear all", 2}}),
         all.whenUndoIsFull);
}

void directories(Form& form, Binder& bind, Preferences& all) {
    constexpr int PathWidth = 18;  // in heights of a line
    // The handlers keep a reference to folder beyond this call, so it must be a field of the
    // preferences and not a local string.
    const auto add = [&](const char* label, std::string& folder) {
        QLineEdit* edit = form.edit(label);
        edit->setMinimumWidth(PathWidth * edit->fontMetrics().height());
        bind(edit, folder).atMost(255).rule([&folder] {
            std::error_code error;
            // An empty name passes as no folder at all. The overload with an error code makes a
            // path that can't be looked up count as no directory instead of throwing.
            return folder.empty() || std::filesystem::is_directory(folder, error)
                       ? std::string()
                       : "The directory name is invalid. Specify a valid directory name.";
        });
        QPushButton* browse = form.button("Browse...");
        browse->setObjectName(QStringLiteral("browse %1").arg(edit->objectName()));
        // With edit as the context object, the connection ends together with the field that the
        // handler writes to.
        QObject::connect(browse, &QPushButton::clicked, edit, desktop::guard([edit] {
                             const auto chosen =
                                 desktop::chooseFolder(edit, "Choose a Directory", desktop::utf8(edit->text()));
                             if (!chosen) return;
                             // Inserting over the whole selection replaces the old path as an edit
                             // that the field can undo; setText would clear that history.
                             edit->selectAll();
                             edit->insert(desktop::qt(*chosen));
                         }));
    };
    add("&Cubes:", all.cubeFolder);
    add("&Reports:", all.reportFolder);
    add("&Alternate for read-only reports:", all.otherReportFolder);
}

void dimensions(Form& form, Binder& bind, Preferences& all) {
    bind(form.check("&Show the dimension line"), all.showsDimensionLine);
    // Asked for the present state of the check box, not for the one at the time the page was
    // built.
    const auto isShown = [&all] { return all.showsDimensionLine; };
    bind(form.list("&Place in new reports:", {{"Above the report", 1}, {"Below the report", 2}}),
         all.dimensionLinePlace)
        .usable(isShown);
    bind(form.check("&First and last buttons when scrolling"), all.scrollsToEnds).usable(isShown);
    bind(form.check("S&hare the dimension line among reports on a cube"), all.sharesDimensionLine);
}

void suppress(Form& form, Binder& bind, Preferences& all) {
    form.note("Rows and columns are hidden that hold nothing but:");
    bind(form.check("&Zero values"), all.zeroIsEmpty);
    bind(form.check("&Division by zero"), all.divisionByZeroIsEmpty);
    bind(form.check("&Missing values"), all.missingIsEmpty);
    bind(form.check("&Overflow values"), all.overflowIsEmpty);
}

}  // namespace

void addPreferencePages(Registry& registry) {
    registry.add(PreferencePage{"Startup", startup});
    registry.add(PreferencePage{"Options", options});
    registry.add(PreferencePage{"Directories", directories});
    registry.add(PreferencePage{"Dimensions", dimensions});
    registry.add(PreferencePage{"Suppress", suppress});
}

}  // namespace windows
