/*
 * Builds the definition of the whole suite in memory and checks it against the folders of a build.
 * A static table says which files belong to which component, and helpers add versions, steps,
 * dialogs and conditions. makeSuite first makes the components, then hangs a file group on one of
 * them for each row of the table, and fails at the first file that the build lacks. Last, it
 * passes the result through checkNames, so a definition that comes back has distinct names and no
 * reference to an unknown component.
 */
#include "installer/definition/suite.h"

#include <cstdio>
#include <ctime>
#include <set>

namespace installer {

namespace {

// Picks the folder of BuildFolders in which the files of a group are looked for. makeSuite treats
// whatever is neither Programs nor Examples as Pictures, so a new value needs a branch there.
enum class From { Programs, Examples, Pictures };

// A file, or with "/" at its end all that a folder holds, without its name. Some are installed under another name.
struct File {
    // The path is relative to the folder that From picks, and may itself lead through folders, as
    // in "resource/dw_en_rc.txt".
    const char* name;
    const char* installedName = "";
};

struct Group {
    // Must be the name of a component that makeSuite has added, or makeSuite fails.
    const char* component;
    // Names the file group and its place on the media, "files/" and this name. It shares one set
    // of names with the components, so it must differ from those, too.
    const char* name;
    From from;
    const char* folder;  // on the media, and below the location
    std::vector<File> files;
};

// The table is built at the first call and shared by later ones. A component may have several
// rows, one for each folder that its files come from or go to. The setup program is installed a
// second time as "uninst", which is how the suite is removed later.
const std::vector<Group>& groups() {
    static const std::vector<Group> Groups = {
        {"SUITE",
         "SUITE_PROGRAMS",
         From::Programs,
         "bin",
         {{"libqmdsms32.so"},
          {"libqmdsut32.so"},
          {"libqmdbct32.so"},
          {"libqmds32.so"},
          {"libqmdsdv32.so"},
          {"libdesktop.so"},
          {"mirvane-directory"},
          {"rendition.cfg"}}},
        {"SUITE", "SUITE_REMOVAL", From::Programs, "uninstall", {{"suitesetup", "uninst"}, {"resource/dw_en_rc.txt"}}},
        {"LOOMWRIGHT",
         "LOOMWRIGHT_PROGRAMS",
         From::Programs,
         "bin",
         {{"loomwright"},
          {"loomwright-windows"},
          {"loomauto"},
          {"loomda"},
          {"loomaccess"},
          {"loomwright.pat"},
          {"loomwright_a.html"},
          {"liblanguage.so"},
          {"liblwado.so"},
          {"libapplication.so"},
          {"libloomil.so"},
          {"liblwexpr.so"},
          {"libexprui.so"},
          {"liblwdiagrm.so"}}},
        {"LOOMWRIGHT", "LOOMWRIGHT_PICTURES", From::Pictures, "icons", {{"loomwright.svg"}}},
        {"QUELLMARK",
         "QUELLMARK_PROGRAMS",
         From::Programs,
         "bin",
         {{"quellmark"}, {"qm_usr_gd_a.html"}, {"qmrc"}, {"libqmrcdll.so"}, {"libqmrpmsg.so"}, {"libqmrpmsg_de.so"}}},
        {"QUELLMARK", "QUELLMARK_PICTURES", From::Pictures, "icons", {{"quellmark.svg"}}},
        {"EXAMPLES", "EXAMPLES_SHOP", From::Examples, "samples/shop", {{"shop/"}}},
        {"EXAMPLES", "EXAMPLES_SCRIPTS", From::Examples, "samples/scripts", {{"scripts/"}}},
    };
    return Groups;
}

// Newer media are always newer: the day and the minute of the build stand behind the version.
std::string version() {
    // The build takes the local time. tm_year counts from 1900 and tm_mon from 0, hence the sums.
    // The last part is the minute of the day, from 0 to 1439: 14:30 gives 14 * 60 + 30 = 870.
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    ::localtime_r(&now, &local);
    char text[64];
    std::snprintf(text, sizeof text, "7.5.2008.%04d%02d%02d.%d", local.tm_year + 1900, local.tm_mon + 1, local.tm_mday,
                  local.tm_hour * 60 + local.tm_min);
    return text;
}

// Turns a row into an entry. "shop/" becomes the folder "shop", collected whole with what lies
// below it, while "quellmark" stays a single file. The slash has to go, because makeSuite puts the
// name behind a path and asks for a folder of that name.
FileEntry entryOf(const File& file) {
    std::string name = file.name;
    const bool isFolder = name.ends_with('/');
    if (isFolder) name.pop_back();
    FileEntry entry(name, file.installedName);
    entry.collectsAll = entry.recursive = isFolder;
    return entry;
}

Component makeComponent(const std::string& name, const std::string& title, const std::string& description) {
    Component component(name, title);
    component.description = description;
    // Each component carries the version under its own name as key, in a section that all of them
    // share.
    component.version = version();
    component.versionSection = "Components";
    component.versionKey = name;
    component.destination = "$(APPPATH)";
    component.isPacked = true;
    component.set(Component::InLocation);
    // The common files aren't offered, so users don't see them as a choice. The other components
    // require them instead, and Package::follow marks them along with whatever is selected.
    if (name != "SUITE") {
        component.set(Component::Offered);
        component.requiredComponent = "SUITE";
    }
    return component;
}

void addSteps(Component& loomwright, Component& quellmark) {
    // One program name yields all paths: "loomwright" gives the target bin/loomwright, the link
    // mirvane-loomwright and the picture icons/loomwright.svg. A program with a shortcut therefore
    // needs a row for its picture in the table as well.
    const auto shortcut = [](const std::string& program, const std::string& title) {
        return Step::createShortcut({.folder = "PROGRAMS",
                                     .target = "$(APPPATH)/bin/" + program,
                                     .linkName = "mirvane-" + program,
                                     .title = title,
                                     .iconFile = "$(APPPATH)/icons/" + program + ".svg"});
    };
    // By this file the session bus knows what to start for scripts.
    const std::string name = "MirvaneLoomwright.Application.mrs6", service = "$(DATAFOLDER)/../dbus-1/services/" + name;
    // Both entries go to one file and one section: Name says what is asked for, Exec what is
    // started. The path is quoted because the location may contain blanks.
    loomwright.steps = {
        shortcut("loomwright", "Loomwright"), Step::createEntry(service + ".service", "D-BUS Service", "Name", name),
        Step::createEntry(service + ".service", "D-BUS Service", "Exec", "\"$(APPPATH)/bin/loomauto\" -Embedding")};
    // It writes a menu entry and file types for each user who starts it.
    quellmark.steps = {shortcut("quellmark", "Quellmark")};
    // What the program wrote for its users isn't among the installed files, so the program itself
    // is called to take it back, and the removal waits for it.
    quellmark.undo = {
        Step::undoing(ProcessStep{.command = "\"$(APPPATH)/bin/quellmark\" -unregserver", .waits = true, .code = 1})};
}

void addPages(Package& package) {
    using Kind = DialogEntry::Kind;
    // The order here is the order of the dialogs, and the lines below reach them by index: 1 is
    // the user information, 2 the location, 3 the type. Who inserts or moves a kind must adapt
    // these numbers. Answer files count from 1, so index 2 is their Dialog3.
    for (const Kind kind :
         {Kind::Welcome, Kind::UserInformation, Kind::Location, Kind::InstallType, Kind::Components, Kind::Summary})
        package.dialogs.emplace_back(kind);
    package.dialogs[1].userNameMacro = "OWNER";
    package.dialogs[1].companyMacro = "COMPANY";
    package.dialogs[2].location = "$(APPPATH)";
    package.dialogs[3].typeMacro = "INSTALLTYPE";
}

// What these find becomes the macros of their names.
void addConditions(Package& package) {
    using Kind = Condition::Kind;
    using Join = Condition::Join;
    constexpr std::uint32_t Flags = Requirement::Plain | Requirement::GoesOn | Requirement::AtStart;
    // Reads as a test with two outcomes: where /opt can be written, the location is /opt/mirvane,
    // otherwise it is a folder in the user's home. The order of And before Or matters for this.
    const Condition location{.kind = Kind::FolderWritable,
                             .argument = "/opt",
                             .others = {{.kind = Kind::Value, .join = Join::And, .argument = "/opt/mirvane"},
                                        {.kind = Kind::Value, .join = Join::Or, .argument = "$(HOME)/mirvane"}}};
    package.attach("APPPATH", {.condition = location, .flags = Flags});
    package.attach("DATAFOLDER", {.condition = {.kind = Kind::SpecialFolder, .argument = "PROGRAMS"}, .flags = Flags});
}

// The line end belongs to the text, since makesuite prints it as it is.
platform::Failure failure(const std::string& text) {
    return {0, text + "\n"};
}

}  // namespace

Result<void> checkNames(const Definition& definition) {
    // The name of the package is in the set from the start, so no component or group can take it.
    std::set<std::string> names = {definition.package.name};
    const auto add = [&](const std::string& name) -> Result<void> {
        // An empty name is refused like a repeated one, because neither would find a single
        // record.
        if (!name.empty() && names.insert(name).second) return {};
        return platform::fail(failure("Two records are called \"" + name + "\"."));
    };
    for (const auto& [name, entry] : definition.components) {
        TRY(add(name));
        for (const FileGroup& group : entry.component.fileGroups) TRY(add(group.name));
        // Children and the required component are both references by name. An empty requirement
        // means none and is left out, as the lookup would fail for it.
        std::vector<std::string> needed = entry.component.children;
        if (!entry.component.requiredComponent.empty()) needed.push_back(entry.component.requiredComponent);
        for (const std::string& other : needed)
            if (!definition.components.find(other))
                return platform::fail(failure(name + " needs \"" + other + "\", which doesn't exist."));
    }
    return {};
}

Result<Definition> makeSuite(Machine& machine, const BuildFolders& build) {
    Definition definition(machine);
    Package& package = definition.package;
    package.name = package.key = "MIRVANE";
    package.title = "Mirvane OLAP Suite";
    package.listKey = "mirvane";
    package.baseFolder = "$(APPPATH)/uninstall";
    package.undoFile = "undo.dat";
    package.definitionPath = "answers.ans";
    package.logFile = "$(APPPATH)/instlog/mirvane-$(TIMESTAMP).log";
    package.componentLevel = package.withoutDataFolder = true;
    addPages(package);
    addConditions(package);

    package.add(makeComponent("SUITE", "Common files", "What both programs need"));
    // This reference and the next are used after further components were added, so add must keep
    // earlier ones in place.
    Component& loomwright =
        package.add(makeComponent("LOOMWRIGHT", "Loomwright", "Builds cubes from files and databases"));
    Component& quellmark = package.add(makeComponent("QUELLMARK", "Quellmark", "Explores cubes and makes reports"));
    package.add(makeComponent("EXAMPLES", "Examples", "A model to begin with, and scripts"));
    addSteps(loomwright, quellmark);

    for (const Group& row : groups()) {
        Component* component = definition.components.find(row.component);
        if (!component) return platform::fail(failure(std::string("There is no component ") + row.component + "."));
        // The three arguments are the name, the folder on the media and the folder below the
        // location, such as "SUITE_PROGRAMS", "files/SUITE_PROGRAMS" and "bin".
        FileGroup& group = component->fileGroups.emplace_back(row.name, std::string("files/") + row.name, row.folder);
        const std::string& folder = row.from == From::Programs   ? build.programs
                                    : row.from == From::Examples ? build.examples
                                                                 : build.pictures;
        // The names are appended directly below, so the folder must end with a slash.
        group.collectFrom = machine.files.ensureTrailingSlash(folder);
        for (const File& file : row.files) {
            const FileEntry& entry = group.entries.emplace_back(entryOf(file));
            const std::string path = group.collectFrom + entry.name;
            // Folders and files are tested apart, so a file in place of a folder fails, too.
            if (entry.collectsAll ? !machine.files.folderExists(path) : !machine.files.fileExists(path))
                return platform::fail(failure("The build has no \"" + path + "\"."));
        }
    }
    // This comes last because the names of the file groups only exist after the loop.
    TRY(checkNames(definition));
    return definition;
}

}  // namespace installer
