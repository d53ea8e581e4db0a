#include <gtest/gtest.h>

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "installer/services/archive/header.h"
#include "installer/services/archive/tests/trees.h"
#include "installer/services/tests/testmachine.h"

namespace installer::archive {
namespace {

namespace fs = std::filesystem;

struct TestArchives : TestMachine {
    const Archives& archives = machine.archives;

    std::string archiveOf(const std::string& name, std::vector<Entry> entries) const {
        std::string bytes;
        for (Entry& entry : entries) {
            const std::string data = entry.type == Type::File ? "new" : "";
            entry.size = data.size();
            std::string blocks = headerBlocks(entry);
            if (!entry.target.empty()) {
                RawHeader* const header = reinterpret_cast<RawHeader*>(blocks.data() + blocks.size() - BlockSize);
                std::ranges::copy(entry.target, header->target);
                // The sum is that of the bytes, with blanks in its own place.
                long sum = 0;
                std::ranges::fill(header->sum, ' ');
                for (std::size_t at = 0; at < BlockSize; ++at) sum += reinterpret_cast<signed char*>(header)[at];
                std::snprintf(header->sum, sizeof header->sum, "%07lo", sum);
            }
            bytes += blocks + data + std::string(roundedUp(data.size()) - data.size(), '\0');
        }
        return put(name, bytes + std::string(2 * BlockSize, '\0'));
    }
};

TEST(Archives, AreReadByOthersAndTheOtherWayRound) {
    for (const bool packed : {false, true}) {
        const TestArchives test;
        const std::string folder = test.folder, letter = packed ? "z" : "";
        makeTree(test.path("tree"), packed);
        const auto content = contentOf(test.path("tree"));
        ASSERT_GT(content.size(), 40u);

        EXPECT_TRUE(test.archives.createFromPath(test.path("ours"), ".", test.path("tree"), packed));
        fs::create_directory(test.path("theirs"));
        EXPECT_EQ(shell("tar -x" + letter + "f " + folder + "ours -C " + folder + "theirs"), 0);
        EXPECT_EQ(contentOf(test.path("theirs")), content);

        EXPECT_EQ(shell("tar -c" + letter + "f " + folder + "other -C " + folder + "tree ."), 0);
        const Extracted extracted = test.archives.extract(test.path("other"), test.path("here"));
        EXPECT_TRUE(extracted.whole);
        EXPECT_TRUE(extracted.leftOver.empty());
        EXPECT_EQ(extracted.names.size(), content.size());
        EXPECT_EQ(contentOf(test.path("here")), content);
    }
}

TEST(Archives, HaveTheSameBytesOnEachMachine) {
    const TestArchives test;
    makeTree(test.path("a"), 3);
    EXPECT_EQ(
        shell("mkdir " + test.path("b") + " && cd " + test.path("a") + " && ls -r | xargs -d '\\n' -I% cp -a -- % " +
              test.path("b") + " && touch -r " + test.path("a") + " " + test.path("b")),
        0);
    for (const std::string name : {"a", "b"})
        EXPECT_TRUE(test.archives.createFromPath(test.path(name + ".tgz"), ".", test.path(name)));
    EXPECT_EQ(test.content("a.tgz"), test.content("b.tgz"));
}

TEST(Archives, GrowAtTheirEnd) {
    for (const bool packed : {false, true})
        for (const bool isForeign : {false, true}) {
            const TestArchives test;
            const std::string letter = packed ? "z" : "", archive = test.path("archive");
            test.put("tree/zeros", std::string(5000, '\0'));
            test.put("tree/second", "2");
            fs::create_directory(test.path("tree/empty"));
            if (isForeign)
                shell("tar -c" + letter + "f " + archive + " -C " + test.path("tree") + " zeros");
            else
                EXPECT_TRUE(test.archives.append(archive, "zeros", test.path("tree"), false, packed));
            EXPECT_FALSE(test.archives.append(archive, "missing", test.path("tree"), false, packed));
            for (const char* name : {"second", "empty"})
                EXPECT_TRUE(test.archives.append(archive, name, test.path("tree"), false, packed));
            EXPECT_EQ(shell("test \"$(tar -t" + letter + "f " + archive + " | xargs)\" = 'zeros second empty/'"), 0);
            fs::create_directory(test.path("theirs"));
            shell("tar -x" + letter + "f " + archive + " -C " + test.path("theirs"));
            EXPECT_EQ(contentOf(test.path("theirs")), contentOf(test.path("tree")));
        }
}

TEST(Archives, TellWhatCouldNotBeAdded) {
    const TestArchives test;
    std::vector<std::string> paths = {test.put("a", "1"), test.path("missing"), test.put("sub/b", "22")};
    EXPECT_TRUE(test.archives.create(test.path("list.tgz"), paths));
    EXPECT_EQ(paths, std::vector{test.path("missing")});
    EXPECT_TRUE(test.archives.extractEntry(test.path("list.tgz"), "b", test.path("to"), {}));
    EXPECT_FALSE(test.archives.extractEntry(test.path("list.tgz"), "missing", test.path("to"), {}));
    EXPECT_EQ(contentOf(test.path("to")), (std::map<std::string, std::string>{{"b", "22"}}));
    EXPECT_EQ(test.archives.entrySizes(test.path("list.tgz")),
              (std::map<std::string, std::uint64_t>{{"a", 1}, {"b", 2}}));
}

TEST(Archives, StayInTheirDestination) {
    const TestArchives test;
    test.put("outside/file", "old");
    test.put("to/sub/kept", "old");
    fs::create_directory_symlink(test.path("outside"), test.path("to/way"));
    fs::create_symlink(test.path("outside/file"), test.path("to/link"));
    const auto file = [](const char* name) { return Entry{.type = Type::File, .name = name, .mode = 04755}; };
    const auto link = [](Type type, const char* name, const char* target) {
        return Entry{.type = type, .name = name, .target = target, .mode = 0777};
    };
    const std::string archive = test.archiveOf("evil.tar", {file("../outside/file"),
                                                            file("sub/../../outside/file"),
                                                            file("way/file"),
                                                            file("/absolute"),
                                                            file("link"),
                                                            link(Type::Link, "out", "../outside"),
                                                            file("out/file"),
                                                            link(Type::Link, "self", "."),
                                                            link(Type::Link, "twice", "self/../outside"),
                                                            link(Type::Link, "root", "/etc"),
                                                            link(Type::HardLink, "hard", "way/file"),
                                                            link(Type::HardLink, "copy", "absolute"),
                                                            {.type = Type::Folder, .name = "way/", .mode = 0755},
                                                            link(Type::Link, "sub/inside", "../absolute")});
    const Extracted extracted = test.archives.extract(archive, test.path("to"));
    EXPECT_FALSE(extracted.whole);
    EXPECT_EQ(contentOf(test.path("outside")), (std::map<std::string, std::string>{{"file", "old"}}));
    EXPECT_EQ(extracted.names,
              (std::vector<std::string>{"absolute", "link", "out/file", "self", "copy", "sub/inside"}));
    for (const char* made : {"absolute", "link", "copy"}) EXPECT_EQ(test.content(std::string("to/") + made), "new");
    EXPECT_EQ(fs::status(test.path("to/absolute")).permissions() & fs::perms::set_uid, fs::perms::none);
    EXPECT_TRUE(fs::is_directory(fs::symlink_status(test.path("to/out"))));
}

TEST(Archives, ExtractOneFolderAndKeepWhatItReplaces) {
    TestArchives test;
    test.put("tree/GROUP/bin/program", "new");
    test.put("tree/GROUP/readme", "new");
    test.put("tree/OTHER/readme", "other");
    EXPECT_TRUE(test.archives.createFromPath(test.path("a.tgz"), ".", test.path("tree")));
    test.put("to/readme", "old");
    test.machine.run.installLocation = test.path("to");
    test.machine.run.backupFolder = test.path("backup");
    for (int round = 0; round < 2; ++round) {
        const Extracted extracted =
            test.archives.extract(test.path("a.tgz"), test.path("to"), {.below = "GROUP", .backUp = true});
        EXPECT_TRUE(extracted.whole);
        EXPECT_EQ(extracted.names.size(), round ? 2u : 3u);  // a folder that is there isn't made again
        EXPECT_EQ(contentOf(test.path("to")), contentOf(test.path("tree/GROUP")));
        EXPECT_EQ(test.content("backup/readme"), "old");
    }
    // Outside the location the backup keeps the whole path.
    test.put("elsewhere/readme", "old");
    EXPECT_TRUE(
        test.archives.extract(test.path("a.tgz"), test.path("elsewhere"), {.below = "GROUP", .backUp = true}).whole);
    EXPECT_EQ(test.content("backup" + test.path("elsewhere/readme")), "old");
}

TEST(Archives, DamagedOnesHarmNothing) {
    const TestArchives test;
    makeTree(test.path("tree"), 5);
    std::minstd_rand random(7);
    for (const bool packed : {false, true}) {
        EXPECT_TRUE(test.archives.createFromPath(test.path("sound"), ".", test.path("tree"), packed));
        const std::string sound = test.content("sound");
        for (int round = 0; round < 60; ++round) {
            std::string damaged = sound;
            const bool isCut = round % 2;
            if (isCut) damaged.resize(random() % (sound.size() - (packed ? 20 : 2 * BlockSize)));
            for (int change = 0; !isCut && change < 30; ++change) damaged[random() % damaged.size()] = random() % 256;
            test.put("damaged/archive", damaged);
            const Extracted extracted = test.archives.extract(test.path("damaged/archive"), test.path("damaged/to"));
            EXPECT_FALSE(isCut && extracted.whole) << damaged.size();
            std::vector<std::string> lines;
            test.archives.list(test.path("damaged/archive"), lines, ListedKinds::Both, true);
            fs::remove_all(test.path("damaged/to"));
            EXPECT_EQ(std::distance(fs::directory_iterator(test.path("damaged")), {}), 1);
        }
    }
}

TEST(PackedFiles, GoOnlyWhenTheOtherOneIsWhole) {
    const TestArchives test;
    const std::string text(100'000, 'x');
    EXPECT_TRUE(test.archives.compressFile(test.put("a.txt", text)));
    EXPECT_FALSE(fs::exists(test.path("a.txt")));
    EXPECT_EQ(shell("gunzip -t " + test.path("a.txt.gz")), 0);
    const std::string packed = test.content("a.txt.gz");
    for (const std::string& damaged : {packed.substr(0, packed.size() / 2), std::string("no gzip"), std::string()}) {
        EXPECT_FALSE(test.archives.decompressFile(test.put("b.gz", damaged), {}, true));
        EXPECT_FALSE(fs::exists(test.path("b")));
        EXPECT_EQ(test.content("b.gz"), damaged);
    }
    EXPECT_TRUE(test.archives.decompressFile(test.path("a.txt.gz"), test.path("out"), true));
    EXPECT_EQ(test.content("out/a.txt"), text);
    EXPECT_FALSE(fs::exists(test.path("a.txt.gz")));
    EXPECT_FALSE(test.archives.compressFile(test.put("c.gz", "x")));
    EXPECT_FALSE(test.archives.decompressFile(test.put("c.tgz", "x")));
    // What is packed already is packed again, not unpacked.
    test.put("d.tgz", packed);
    EXPECT_TRUE(test.archives.compressFile(test.path("d.tgz")));
    EXPECT_TRUE(test.archives.decompressFile(test.path("d.tgz.gz")));
    EXPECT_EQ(test.content("d.tgz"), packed);
}

}  // namespace
}  // namespace installer::archive
