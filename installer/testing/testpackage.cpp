/*
 * Builds a package of three components in memory and turns it into media that a test can install
 * from. definition() fills in the model alone. write() takes that model, sets macros and paths
 * through prepare(), writes a small file for each file entry, and then compresses, measures and
 * saves, in this order. readAgain() starts from the saved definition instead, so write() must have
 * run on the same scratch machine before.
 */
#include "installer/testing/testpackage.h"

#include <cstdlib>

namespace installer {

namespace {

// Each component starts as one that users see and that requires COMMON; definition() takes both
// back for COMMON itself. The versions share one section, with the component's name as the key.
Component makeComponent(const std::string& name, const std::string& title, const std::string& version) {
    Component component(name, title);
    component.description = title + " for texts";
    component.version = version;
    component.versionSection = "Components";
    component.versionKey = name;
    component.destination = "$(APPPATH)";
    component.set(Component::Offered | Component::InLocation);
    component.requiredComponent = "COMMON";
    return component;
}

// write() finds the media files of a group by this folder, so "bin" leads to "media/bin".
FileGroup makeGroup(const std::string& name, const std::string& folder, std::vector<FileEntry> entries) {
    FileGroup group(name, folder, folder);
    group.entries = std::move(entries);
    return group;
}

void addPages(Package& package) {
    using Kind = DialogEntry::Kind;
    // The indices below depend on this order: 1 is the user information, 2 the location, 3 the
    // install type, 5 the shortcut folder. A page put in between shifts them.
    for (const Kind kind : {Kind::Welcome, Kind::UserInformation, Kind::Location, Kind::InstallType, Kind::Components,
                            Kind::ShortcutFolder, Kind::Summary})
        package.dialogs.emplace_back(kind);
    package.dialogs[1].userNameMacro = "OWNER";
    package.dialogs[1].companyMacro = "COMPANY";
    package.dialogs[2].location = "$(APPPATH)";
    package.dialogs[3].typeMacro = "INSTALLTYPE";
    package.dialogs[5].programFolder = "$(PROGRAMFOLDER)";
    package.dialogs[5].allUsers = "ALLUSERS";
}

// The macro APPPATH and the package's location get the same path and have to change together, as
// the model spells its paths with the macro.
void prepare(ScratchMachine& scratch, Package& package) {
    Machine& machine = scratch.machine;
    machine.macros.setMacro("APPPATH", scratch.path("opt/test"));
    machine.macros.setMacro("OWNER", "Ann");
    machine.run.definitionFile = scratch.path("media/setup.msp");
    machine.run.package = &package;
    package.location = scratch.path("opt/test");
}

}  // namespace

Definition TestPackage::definition(Machine& machine) const {
    Definition definition(machine);
    Package& package = definition.package;
    package.name = package.key = "TESTSUITE";
    package.title = "Test suite";
    package.listKey = "test";
    package.settingsKey = "Software\\Mirvane\\TESTSUITE\\Deploywell";
    package.baseFolder = "$(APPPATH)/uninstall";
    package.undoFile = "undo.dat";
    package.definitionPath = "answers.ans";
    package.logFile = "$(APPPATH)/instlog/test-$(TIMESTAMP).log";
    package.registered = registered;
    package.componentLevel = package.withoutDataFolder = true;
    addPages(package);

    Component common = makeComponent("COMMON", "Common files", version);
    // Users don't see COMMON, and it must not require itself, as makeComponent() has set it up to
    // do.
    common.set(Component::Offered, false);
    common.requiredComponent.clear();
    common.fileGroups = {makeGroup("COMMON_LIB", "lib", {FileEntry("common.txt")})};

    // EDITOR alone takes editorVersion, so a test can bring out a newer editor beside unchanged
    // components.
    Component editor = makeComponent("EDITOR", "Editor", editorVersion);
    editor.fileGroups = {
        makeGroup("EDITOR_BIN", "bin", {FileEntry("editor")}),
        makeGroup("EDITOR_HELP", "help", {FileEntry("editor/start.html"), FileEntry("editor/keys.html")})};
    // VIEWER writes to the same site.ini, but in a section of its own, so neither entry replaces
    // the other.
    editor.steps = {
        Step::createEntry("$(APPPATH)/bin/site.ini", "Editor", "Owner", "$(OWNER)"),
        Step::createShortcut(
            {.folder = "PROGRAMS", .target = "$(APPPATH)/bin/editor", .linkName = "test-editor", .title = "Editor"})};

    Component viewer = makeComponent("VIEWER", "Viewer", version);
    viewer.fileGroups = {makeGroup("VIEWER_BIN", "bin", {FileEntry("viewer")})};
    viewer.steps = {Step::createEntry("$(APPPATH)/bin/site.ini", "Viewer", "Owner", "$(OWNER)")};

    // The components are moved into the package, so the three variables are of no use after this
    // loop.
    for (Component* component : {&editor, &viewer, &common}) {
        component->isPacked = packed;
        package.add(std::move(*component));
    }
    return definition;
}

Definition TestPackage::write(ScratchMachine& scratch) const {
    Definition definition = this->definition(scratch.machine);
    Package& package = definition.package;
    prepare(scratch, package);
    for (const auto& [name, entry] : definition.components)
        for (const FileGroup& group : entry.component.fileGroups)
            for (const FileEntry& file : group.entries) {
                // A file name may bring a folder along: "editor/start.html" of the group in "help"
                // becomes "media/help/editor/start.html".
                const std::string path = "media/" + group.mediaFolder + "/" + file.name;
                // The version is part of the text, so files of another version differ in their
                // bytes: "editor 7.5.2008.1" against "editor 8.0".
                scratch.write(path, file.name + " " + entry.component.version + "\n");
                // A file written through a stream isn't executable, and the programs in "bin"
                // should be.
                if (group.mediaFolder == "bin") scratch.machine.files.changeMode(scratch.path(path), 0755);
            }
    // The media files must exist by now. The definition is saved last, when compress() and
    // measure() are done with the package.
    const bool made = package.compress();
    package.measure();
    if (!made || !definition.write(scratch.machine, scratch.path("media/setup.msp"))) std::abort();
    return definition;
}

Definition readAgain(ScratchMachine& scratch) {
    // This list lives in the machine, not in the definition, so reading the file again wouldn't
    // empty it.
    scratch.machine.run.preservedFiles.clear();
    Result<Definition> definition = Definition::read(scratch.machine, scratch.path("media/setup.msp"));
    // Without a readable definition no test could go on, so this ends the program instead of
    // returning an error.
    if (!definition) std::abort();
    prepare(scratch, definition->package);
    return std::move(*definition);
}

}  // namespace installer
