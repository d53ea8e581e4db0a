// Media are made from a build, and what is installed from them is the build, file by file.
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>

#include "installer/testing/testpackage.h"
#include "platform/paths/paths.h"

namespace installer {
namespace {

using Names = std::vector<std::string>;

struct Media : testing::Test {
    Media() : definition(scratch.machine), package(definition.package) {
        scratch.machine.macros.setMacro("BUILD", scratch.path("build"));
        scratch.machine.log.open(scratch.path("tmp/collect.log"), scratch.path("tmp/errors.log"), false);
        for (const char* name :
             {"bin/loom", "bin/help/start.html", "bin/help/deep/keys.html", "bin/help/notes.txt", "bin/help/LICENSE"})
            scratch.write("build/" + std::string(name), name);
        scratch.machine.files.changeMode(scratch.path("build/bin/loom"), 0755);
        package.name = "SUITE";
        package.location = scratch.path("opt");
        package.undoFile = "undo.dat";
        package.baseFolder = scratch.path("opt/uninstall");
        package.listKey = "suite";
    }

    // A component with one group, which has these entries.
    FileGroup& add(const std::string& name, std::vector<FileEntry> entries) {
        Component component(name);
        component.set(Component::Offered | Component::Selected);
        component.collectFrom = "$(BUILD)/bin";
        component.isPacked = true;
        component.fileGroups = {FileGroup(name + "_FILES", "files/" + name, "bin")};
        component.fileGroups[0].entries = std::move(entries);
        return package.add(std::move(component)).fileGroups[0];
    }
    static FileEntry folder(const std::string& name, Names endings = {}, bool includes = true) {
        FileEntry entry(name);
        entry.collectsAll = entry.recursive = true;
        entry.endings = std::move(endings);
        entry.includesEndings = includes;
        return entry;
    }
    static Names namesOf(const FileGroup& group) {
        Names names;
        for (const FileEntry& entry : group.entries) names.push_back(entry.name);
        std::ranges::sort(names);
        return names;
    }
    std::string errors() const { return platform::readFile(scratch.path("tmp/errors.log")).value_or(""); }

    ScratchMachine scratch;
    Definition definition;
    Package& package;
};

TEST_F(Media, BecomeWhatWasBuilt) {
    add("LOOM", {folder("")});
    FileEntry renamed("notes.txt", "read me.txt");
    renamed.collectFrom = "$(BUILD)/bin/help";
    add("NOTES", {renamed});
    EXPECT_TRUE(package.hasCollectInformation());
    EXPECT_TRUE(package.checkCollect());
    ASSERT_TRUE(package.collectFiles());
    EXPECT_FALSE(package.hasCollectInformation());
    const Contents gathered = contentsOf(scratch.path("media"));
    ASSERT_TRUE(package.collectFiles()) << "nothing is left to do";
    EXPECT_EQ(contentsOf(scratch.path("media")), gathered);
    ASSERT_TRUE(package.compress());
    package.measure();
    std::filesystem::remove_all(scratch.path("media/files"));
    ASSERT_TRUE(definition.write(scratch.machine, scratch.path("media/setup.msp")));

    Definition media = Definition::read(scratch.machine, scratch.path("media/setup.msp")).value();
    media.package.location = scratch.path("opt");
    std::int64_t built = 0;
    Contents expected = contentsOf(scratch.path("build/bin"));
    for (const auto& [name, content] : expected) built += static_cast<std::int64_t>(content.size());
    EXPECT_EQ(media.components.find("LOOM")->size, built);
    EXPECT_TRUE(media.package.transfer(scratch.path("opt"), Transfer::Install));
    expected["read me.txt"] = expected["help/notes.txt"];
    EXPECT_EQ(contentsOf(scratch.path("opt/bin")), expected);
    EXPECT_TRUE(scratch.machine.files.isExecutable(scratch.path("opt/bin/loom")));
}

TEST_F(Media, FoldersGiveFilesWithTheNamedEndings) {
    const struct {
        Names endings;
        bool includes;
        Names found;
    } cases[] = {
        {{}, true, {"LICENSE", "deep/keys.html", "notes.txt", "start.html"}},
        {{"txt"}, true, {"notes.txt"}},
        {{"txt"}, false, {"deep/keys.html", "start.html"}},  // never those without one
    };
    for (const auto& c : cases) {
        FileGroup& group = add("HELP", {folder("help", c.endings, c.includes)});
        EXPECT_TRUE(package.collectFiles());
        EXPECT_EQ(namesOf(group), c.found);
        EXPECT_FALSE(group.entries[0].collectsAll);
    }
}

TEST_F(Media, MissingSourcesAreNamedAndFail) {
    add("A", {FileEntry("none.txt"), FileEntry("loom")});
    add("B", {folder("nowhere")});
    add("C", {folder("help", {"pdf"})});
    EXPECT_FALSE(package.checkCollect());
    EXPECT_FALSE(package.collectFiles());
    for (const char* told :
         {"COMPONENT: A\n", "bin/none.txt\" not found", "bin/nowhere/\" not found", "extension \"pdf\""})
        EXPECT_NE(errors().find(told), std::string::npos) << told << errors();
    EXPECT_EQ(scratch.read("media/files/A/loom"), "bin/loom") << "the rest is gathered";
}

TEST_F(Media, UpdaterKitsHaveWhatThereIs) {
    package.updaterKit = true;
    FileGroup& group = add("A", {FileEntry("none.txt"), FileEntry("loom")});
    add("B", {FileEntry("none.txt")});
    EXPECT_TRUE(package.collectFiles());
    EXPECT_EQ(namesOf(group), Names{"loom"});
    EXPECT_TRUE(definition.components.find("B")->fileGroups.empty());
}

TEST_F(Media, OtherCopiersGetALineForEachFile) {
    add("A", {FileEntry("loom"), FileEntry("help/notes.txt")});
    add("B", {FileEntry("loom"), FileEntry("help/notes.txt")}).collectSource = "$(BUILD)/all";
    EXPECT_TRUE(package.logCollectSources(scratch.path("list.txt")));
    const std::string build = scratch.path("build/"), media = scratch.path("media/files/");
    EXPECT_EQ(scratch.read("list.txt"), build + "bin/loom::" + media + "A/loom\n" + build + "bin/help/notes.txt::" +
                                            media + "A/help/notes.txt\n" + build + "all::" + media + "B/\n");
}

TEST_F(Media, SeveralDisksAreAskedForInTurn) {
    scratch.write("build/bin/large", std::string(600, 'x'));
    scratch.write("build/bin/larger", std::string(700, 'y'));
    add("A", {FileEntry("large")});
    add("B", {FileEntry("larger")});
    for (auto& [name, entry] : definition.components) entry.component.isPacked = false;
    EXPECT_EQ(package.prepareDisks(1000), "") << "without sizes";
    ASSERT_TRUE(package.collectFiles());
    package.measure();
    EXPECT_EQ(package.prepareDisks(650), "") << "one doesn't fit";
    for (auto& [name, entry] : definition.components) entry.component.hasDisk = false;
    const std::string first = package.prepareDisks(1000);
    EXPECT_EQ(first, scratch.path("MultiCD/Disk1/"));

    scratch.machine.run.setupFolder = first;
    scratch.user.disks = {scratch.path("build"), scratch.path("MultiCD/Disk2")};
    EXPECT_TRUE(package.transfer(scratch.path("opt"), Transfer::Install));
    EXPECT_EQ(scratch.user.questions.size(), 2u) << "the sizes, and the wrong disk";
    EXPECT_EQ(scratch.read("opt/bin/large").size() + scratch.read("opt/bin/larger").size(), 1300u);
}

}  // namespace
}  // namespace installer
