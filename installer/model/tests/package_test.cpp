// Choosing components, and what a package knows of its surroundings.
#include "installer/model/package.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "installer/testing/testpackage.h"

namespace installer {
namespace {

using Names = std::vector<std::string>;
using C = Component;

// The definition is built on the scratch machine, and package refers into the definition, so the
// order of these members matters. Tests fill the empty definition through add() and name the top
// components themselves.
struct Packages : testing::Test {
    ScratchMachine scratch;
    Definition definition{scratch.machine};
    Package& package = definition.package;

    // Top components first; "hidden" ones begin with "_".
    Component& add(const std::string& name, Names children = {}, const std::string& required = {}) {
        Component component(name, name);
        component.set(C::Offered, !name.starts_with('_'));
        component.children = std::move(children);
        component.requiredComponent = required;
        // The returned reference is to the stored component, so callers can go on changing it.
        return definition.components.add(std::move(component));
    }
    // The components come in the order of their names. "_" sorts after capital letters, which is
    // why hidden ones stand last in the expected lists.
    Names with(std::uint32_t flag) const {
        Names names;
        for (const auto& [name, entry] : definition.components)
            if (entry.component.has(flag)) names.push_back(name);
        return names;
    }
    static Names sorted(Names names) {
        std::ranges::sort(names);
        return names;
    }
};

TEST_F(Packages, WalksVisitEachOnceAlsoInCircles) {
    package.topComponents = {"A", "NONE", "B"};
    // A and B are children of each other, B is a top component besides, and NONE has no component
    // at all. Parents first, B is reached through A and not visited again as a top one. Children
    // first, B comes before A, since A is already under way when B leads back to it.
    add("A", {"C", "B"});
    add("B", {"A"});
    add("C");
    Names down, up;
    package.walk(Order::ParentsFirst, [&](Component& component) { down.push_back(component.name); });
    package.walk(Order::ChildrenFirst, [&](Component& component) { up.push_back(component.name); });
    EXPECT_EQ(down, (Names{"A", "C", "B"}));
    EXPECT_EQ(up, (Names{"C", "B", "A"}));
    package.follow(C::Selected);
    package.setKinds();
}

TEST_F(Packages, ChoicesTakeAlongWhatTheyNeed) {
    package.topComponents = {"TOP", "OTHER", "_BASE"};
    // TOP has two offered children and a hidden one; ONE requires OTHER, which requires the hidden
    // _LIB; _BASE is hidden at the top.
    add("TOP", {"ONE", "TWO", "_HELP"});
    add("ONE", {}, "OTHER");
    add("TWO");
    add("OTHER", {}, "_LIB");
    for (const char* hidden : {"_HELP", "_BASE", "_LIB"}) add(hidden);
    // Selecting ONE puts its parent TOP on the list. OTHER and _LIB are marked because they are
    // required, but not listed, and _HELP and _BASE are marked as hidden companions. TOP alone,
    // without a chosen child, drops off the list and leaves only _BASE marked.
    const struct {
        Names names;
        std::uint32_t flag;
        // When removing, a parent goes only with its last offered child: TWO alone leaves TOP, ONE
        // and TWO take TOP and _HELP along, and TOP with ONE is reduced to ONE because TWO stays.
        // _BASE and _LIB go only when nothing offered remains.
        Names list, marked;
    } cases[] = {
        {{"TWO"}, C::Selected, {"TOP", "TWO"}, {"TOP", "TWO", "_BASE", "_HELP"}},
        {{"ONE"}, C::Selected, {"ONE", "TOP"}, {"ONE", "OTHER", "TOP", "_BASE", "_HELP", "_LIB"}},
        {{"TOP"}, C::Selected, {}, {"_BASE"}},
        {{"TWO"}, C::Removing, {"TWO"}, {"TWO"}},
        {{"ONE", "TWO"}, C::Removing, {"ONE", "TOP", "TWO"}, {"ONE", "TOP", "TWO", "_HELP"}},
        {{"TOP", "ONE"}, C::Removing, {"ONE"}, {"ONE"}},
        {{"ONE", "TWO", "OTHER"},
         C::Removing,
         {"ONE", "OTHER", "TOP", "TWO"},
         {"ONE", "OTHER", "TOP", "TWO", "_BASE", "_HELP", "_LIB"}},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.names));
        // A copy, because select() rewrites the list it is given.
        Names names = c.names;
        package.select(names, c.flag);
        EXPECT_EQ(sorted(names), c.list);
        // The rows share one package, so this also shows that select() clears the marks of the row
        // before: the second row no longer has TWO.
        EXPECT_EQ(with(c.flag), c.marked);
    }
    // With false it tells what the named components need and the list lacks; with true, which
    // others depend on those that go. Only the direct need is reported, not the hidden _LIB behind
    // OTHER.
    const auto needed = package.checkDependencies({"ONE"}, false);
    ASSERT_EQ(needed.size(), 1u);
    EXPECT_EQ(needed[0].name + " for " + needed[0].dependent, "OTHER for ONE");
    const auto going = package.checkDependencies({"OTHER"}, true);
    ASSERT_EQ(going.size(), 1u);
    EXPECT_EQ(going[0].name + " with " + going[0].dependent, "ONE with OTHER");
}

TEST_F(Packages, AnotherDefinitionAddsToComponentsThatBothHave) {
    package.topComponents = {"A"};
    add("A", {"B", "D"}).fileGroups = {FileGroup("OLD", "", ""), FileGroup("BOTH", "", "")};
    Components other;
    Component newer("A");
    newer.children = {"C"};
    newer.fileGroups = {FileGroup("BOTH", "new", "")};
    other.add(newer);
    other.add(Component("E"));
    // Children are united, a file group of the same name is replaced by the newer one, groups
    // found only in the old component stay, and unknown components are added.
    definition.components.merge(other);
    const Component& merged = *definition.components.find("A");
    EXPECT_EQ(merged.children, (Names{"B", "C", "D"}));
    ASSERT_EQ(merged.fileGroups.size(), 2u);
    // Checks two things in one text: OLD is still the first group, and BOTH now has the media
    // folder of the newer component.
    EXPECT_EQ(merged.fileGroups[0].name + merged.fileGroups[1].mediaFolder, "OLDnew");
    EXPECT_TRUE(definition.components.find("E"));

    UndoTable undo, more;
    const Step first = Step::createFolder("1"), second = Step::createFolder("2");
    // An undo list needs both a name and at least one step. As add() must return false each time,
    // the second call is always reached.
    EXPECT_FALSE(undo.add("", {first}) || undo.add("A", {}));
    EXPECT_TRUE(undo.add("A", {first}) && more.add("A", {first, second, second}) && more.add("B", {first}));
    undo.merge(more);
    // The step that both tables have is not repeated, and the one given twice appears once.
    EXPECT_EQ(undo.lists["A"], (std::vector<Step>{first, second}));
    EXPECT_EQ(undo.lists["B"], std::vector<Step>{first});
}

TEST_F(Packages, VersionsDecideWhatIsNewer) {
    // Parts are compared as numbers, so 1.10 is newer than 1.9, and 1.2 equals 1.2.0. What is
    // installed counts as current also when it is newer than the package's own version. An empty
    // installed version means none was found; an empty own version sets none of the three flags.
    const struct {
        const char *own, *installed;
        std::uint32_t found;
    } cases[] = {
        {"1.2", "1.2.0", C::FoundCurrent}, {"1.10", "1.9", C::FoundOlder},    {"1.9", "1.10", C::FoundCurrent},
        {"1.0", "", C::FoundNone},         {"7.5-2", "7.5-1", C::FoundOlder}, {"", "1.0", 0},
    };
    package.location = scratch.path("opt");
    package.topComponents = {"A"};
    for (const auto& [own, installed, found] : cases) {
        Component& component = add("A");
        component.version = own;
        component.versionSection = "S";
        component.versionKey = "Name";
        // With a prefix the version is read from the key A_version, and the file has no key called
        // Name. The component further down has no prefix, and its versionKey K is read as it
        // stands.
        component.versionKeyPrefix = "A";
        scratch.write("opt/complist.txt", "[S]\nA_version=" + std::string(installed) + "\n");
        package.readInstalled();
        EXPECT_EQ(component.flags & (C::FoundCurrent | C::FoundOlder | C::FoundNone), found) << own << " " << installed;
    }
    Component& component = add("A");
    component.versionSection = "S";
    component.versionKey = "K";
    component.version = "x-6.0";
    scratch.write("opt/complist.txt", "[S]\nK=x-5.2\n");
    // The installed 5.2 does not fit the package's 6.0, while a folder without a component list,
    // as in the last check, fits.
    EXPECT_FALSE(package.fits(scratch.path("opt")));
    EXPECT_TRUE(package.reportIncompatible(scratch.path("opt/complist.txt"), scratch.path("report.txt")));
    EXPECT_EQ(scratch.read("report.txt"), "A( Section=S, Key=K ) incompatible:\n\t[Orig]x-5.2\n\t[New]x-6.0\n");
    EXPECT_TRUE(package.fits(scratch.path("none")));
}

TEST_F(Packages, OptionsFilesKeepAndGiveChoices) {
    package.topComponents = {"A", "_H", "X"};
    add("A", {"B"});
    add("B");
    // The hidden _H is not written to the options file but its child D is. X is excluded, and its
    // child Y is left out with it.
    add("_H", {"D"});
    add("D");
    add("X", {"Y"}).set(C::Excluded);
    add("Y");
    package.dialogs.emplace_back(DialogEntry::Kind::Languages).languageMacros = {"$(GERMAN)", "FRENCH"};
    package.languageMacros = "german=GERMAN, french = FRENCH,none=";
    scratch.machine.macros.setMacro("GERMAN", "TRUE");
    // Only TRUE counts as chosen, so "yes" is written as FRENCH=0.
    scratch.machine.macros.setMacro("FRENCH", "yes");
    const std::string all = "A=1\nB=1\nD=1\n", languages = "[Language Selection]\nGERMAN=1\nFRENCH=0\n";
    package.writeOptionsFile(scratch.path("options.ini"));
    EXPECT_EQ(scratch.read("options.ini"), "[Default Install]\n" + all + "[Custom Install]\n" + all + languages);

    // B alone is chosen for the default type, which brings its parent A and the hidden _H. D
    // stands only under the custom type and stays out, although _H is its parent.
    scratch.write("media/options.ini", "[Default Install]\nB=1\n[Custom Install]\nD=1\n" + languages);
    // Set to the opposite of what the file says, so the TRUE expected below can only come from the
    // file.
    scratch.machine.macros.setMacro("GERMAN", "FALSE");
    package.applyInstallType(InstallType::Default);
    EXPECT_EQ(with(C::Selected), (Names{"A", "B", "_H"}));
    EXPECT_EQ(scratch.machine.macros.macro("GERMAN"), "TRUE");
    EXPECT_EQ(scratch.machine.macros.macro("FRENCH"), "FALSE");
    package.saveOptionsFile(scratch.path("saved"), false);
    EXPECT_EQ(scratch.machine.ini.read(scratch.path("saved/options.ini"), "Default Install", "B"), "1");
    // The saved file follows the present selection, unlike the one written first, which listed
    // everything as chosen.
    EXPECT_EQ(scratch.machine.ini.read(scratch.path("saved/options.ini"), "Default Install", "D"), "0");
}

TEST_F(Packages, SharedLocationsTakeWhatFits) {
    using Check = Package::RenditionCheck;
    package.location = scratch.path("opt");
    package.carriedOut = true;
    // The rows below share this file and run in order. C is Different at first and leaves it
    // unchanged; once "Z, B" names a rendition that is there, C is Compatible and gets added,
    // which the last row then finds.
    scratch.write("opt/rendition.dat", "[Rendition]\nBase Rendition Name=A,B\n");
    const struct {
        const char *key, *compatible;
        bool needsOne;
        Check check;
        const char* names;
    } cases[] = {
        {"B", "", false, Check::Same, "A,B"},       {"B", "", true, Check::Fits, "A,B"},
        {"C", "", false, Check::Different, "A,B"},  {"C", "Z, B", false, Check::Compatible, "A,B,C"},
        {"", "", false, Check::Different, "A,B,C"},
    };
    std::string message;
    for (const auto& c : cases) {
        package.key = c.key;
        package.compatibleRenditions = c.compatible;
        package.needsRendition = c.needsOne;
        EXPECT_EQ(package.checkRendition(package.location, message, LocationKind::Application, 0), c.check) << c.key;
        // The text is reused from row to row. After Same has filled it, Fits must leave it empty,
        // so the check has to clear what was there.
        EXPECT_EQ(message.empty(), c.check == Check::Fits || c.check == Check::Compatible);
        package.updateRenditionFile();
        EXPECT_EQ(scratch.machine.ini.read(scratch.path("opt/rendition.dat"), "Rendition", "Base Rendition Name"),
                  c.names);
    }
    package.needsRendition = true;
    // A folder without a rendition file is Missing when the package needs a rendition.
    EXPECT_EQ(package.checkRendition(scratch.path("none"), message, LocationKind::Application, 0), Check::Missing);
    package.needsRendition = false;
    package.removeRenditionNames({"A", "C"});
    EXPECT_EQ(scratch.machine.ini.read(scratch.path("opt/rendition.dat"), "Rendition", "Base Rendition Name"), "B");
}

TEST_F(Packages, TheSummaryTellsWhatWasChosen) {
    // These hide the fixture's own members of the same names, which stay empty in this test.
    Definition definition = TestPackage().write(scratch);
    Package& package = definition.package;
    package.applyInstallType(InstallType::Default);
    // The summary names the type by this macro, so it says Custom although the default type was
    // applied.
    scratch.machine.macros.setMacro("INSTALLTYPE", "CUSTOM");
    scratch.machine.macros.setMacro("COMPANY", "Example");
    definition.components.find("EDITOR")->summaryItems = "Help,Examples";
    package.logFile = scratch.path("log.d/install");
    const std::string text = package.summary();
    EXPECT_NE(text.find("\r\n  Editor\r\n    ->Help\r\n    ->Examples\r\n  Viewer\r\n"), std::string::npos) << text;
    EXPECT_NE(text.find("Name: Ann\r\nCompany: Example\r\n\r\n"), std::string::npos) << text;
    EXPECT_NE(text.find(package.location + "\r\n"), std::string::npos) << text;
    EXPECT_NE(text.find("\r\nCustom\r\n"), std::string::npos) << text;
    // The log's name has no extension. The dot in the folder log.d must not be taken for the start
    // of one, or the folder's name would be cut.
    EXPECT_NE(text.find("/log.d/install_summary_error.log\r\n"), std::string::npos) << text;
    package.setFlags(C::Selected, false);
    // The first text is kept, so clearing the selection does not change it. Passing true makes it
    // anew, and Editor is gone.
    EXPECT_EQ(package.summary(), text);
    EXPECT_EQ(package.summary(true).find("Editor"), std::string::npos);
}

TEST_F(Packages, PagesThatAreNotShownGiveTheirDefaults) {
    DialogEntry type(DialogEntry::Kind::InstallType), shortcuts(DialogEntry::Kind::ShortcutFolder);
    type.typeMacro = "INSTALLTYPE";
    // Written with brackets and in mixed case here, and with spaces around it for allUsers below.
    // The symbols set in the loop are plain capitals, so all these forms must lead to the same
    // symbol.
    type.optionSymbol = "$(ofNetwork)";
    shortcuts.allUsers = " everybody ";
    package.namedDialogs = {{"a", type}, {"b", shortcuts}};
    package.typeSetsWorkstation = true;
    // Both values are needed: the second pass shows that a default also switches off what the
    // first switched on.
    for (const bool on : {true, false}) {
        scratch.machine.macros.setSymbol("OFNETWORK", Symbol::of(on));
        scratch.machine.macros.setSymbol("EVERYBODY", Symbol::of(on));
        package.readPageDefaults();
        EXPECT_EQ(package.is(Package::Workstation), on);
        EXPECT_EQ(scratch.machine.run.forAllUsers, on);
    }
    package.dialogs = {type, shortcuts};
    // The last pass left Workstation off, so it could be on now only if the default of a page that
    // is shown were taken.
    scratch.machine.macros.setSymbol("OFNETWORK", Symbol::of(true));
    package.readPageDefaults();
    EXPECT_FALSE(package.is(Package::Workstation)) << "the page asks for it";
}

TEST_F(Packages, SpaceIsCountedAbove2Gigabytes) {
    package.topComponents = {"A", "B"};
    package.location = scratch.path("opt");
    for (const char* name : {"A", "B"}) {
        Component& component = add(name);
        // 3 << 30 is 3221225472 bytes, more than a signed 32-bit number holds, and the two
        // together, 6442450944, exceed an unsigned one as well. Any sum made in 32 bits would come
        // out wrong.
        component.size = std::int64_t{3} << 30;
        component.set(C::Selected | C::Samples);
    }
    EXPECT_EQ(package.sizes(package.location), std::int64_t{6} << 30);
    // /proc is a file system of its own, so nothing of the package takes up space there.
    EXPECT_EQ(package.sizes("/proc/self"), 0);
    EXPECT_EQ(package.kindSizes.samples, std::int64_t{6} << 30);
    // Space is counted for each mount point, with the working space on top of the components.
    EXPECT_EQ(package.spaceOn(scratch.machine.files.mountPoint(package.location)),
              (std::int64_t{6} << 30) + package.workingSpace);
}

}  // namespace
}  // namespace installer
