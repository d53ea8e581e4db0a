// What is left when a run is killed, or the disk is full: each file is the old one or the new one.
#include <gtest/gtest.h>

#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <random>

#include "installer/services/archive/tests/trees.h"
#include "installer/services/tests/testmachine.h"

namespace installer {
namespace {

namespace fs = std::filesystem;

const std::string Old(300'000, 'o'), New(400'000, 'n');

struct Work {
    const char* name;
    std::function<bool(TestMachine&)> run;
};
const Work Works[] = {
    {"copy", [](TestMachine& t) { return t.machine.files.copy(t.path("new"), t.path("to/file")).has_value(); }},
    {"write", [](TestMachine& t) { return t.machine.files.write(t.path("to/file"), New).has_value(); }},
    {"extract", [](TestMachine& t) { return t.machine.archives.extract(t.path("archive"), t.path("to")).whole; }},
    {"unpack", [](TestMachine& t) { return t.machine.archives.decompressFile(t.path("file.gz"), t.path("to"), true); }},
};

void prepare(TestMachine& test) {
    test.put("to/file", Old);
    test.put("new", New);
    if (!fs::exists(test.path("archive"))) {
        test.put("tree/file", New);
        ASSERT_TRUE(test.machine.archives.createFromPath(test.path("archive"), ".", test.path("tree")));
    }
    if (!fs::exists(test.path("file.gz"))) {
        test.put("file", New);
        ASSERT_TRUE(test.machine.archives.compressFile(test.path("file")));
    }
}

TEST(Interruptions, KilledRunsLeaveWholeFiles) {
    std::minstd_rand random(3);
    for (const Work& work : Works) {
        SCOPED_TRACE(work.name);
        TestMachine test;
        int killed = 0;
        for (int round = 0; round < 60; ++round) {
            prepare(test);
            const pid_t child = fork();
            if (child == 0) _exit(work.run(test) ? 0 : 1);
            usleep(random() % 4000);
            kill(child, SIGKILL);
            int status = 0;
            waitpid(child, &status, 0);
            killed += WIFSIGNALED(status);
            const std::string content = test.content("to/file");
            EXPECT_TRUE(content == New || (WIFSIGNALED(status) && content == Old)) << content.size();
        }
        EXPECT_GT(killed, 0);
        // What killed runs have left goes with the next one.
        prepare(test);
        EXPECT_TRUE(work.run(test));
        EXPECT_EQ(std::distance(fs::directory_iterator(test.path("to")), {}), 1);
    }
}

TEST(Interruptions, ArchivesGrowAtOnceOrNotAtAll) {
    std::minstd_rand random(5);
    for (const bool packed : {false, true}) {
        TestMachine test;
        const std::string archive = test.path("archive");
        test.put("tree/random", std::string(200'000, '\1'));
        std::vector<std::string> names, before;
        for (int round = 0; round < 60; ++round) {
            const pid_t child = fork();
            if (child == 0) _exit(!test.machine.archives.append(archive, "random", test.path("tree"), false, packed));
            usleep(random() % 3000);
            kill(child, SIGKILL);
            int status = 0;
            waitpid(child, &status, 0);
            if (!fs::exists(archive)) continue;
            ASSERT_TRUE(test.machine.archives.list(archive, names));
            EXPECT_TRUE(names.size() == before.size() + 1 || (WIFSIGNALED(status) && names == before));
            before = names;
        }
        EXPECT_TRUE(test.machine.archives.append(archive, "random", test.path("tree"), false, packed));
        EXPECT_TRUE(test.machine.archives.extract(archive, test.path("to")).whole);
        EXPECT_EQ(archive::shell(std::string("tar -t") + (packed ? "z" : "") + "f " + archive + " >/dev/null"), 0);
    }
}

// Files can't grow above a size, as on a full disk.
TEST(Interruptions, FullDisksLeaveTheOldFiles) {
    std::vector<Work> works(std::begin(Works), std::end(Works));
    works.push_back({"append", [](TestMachine& t) {
                         return t.machine.files.copy(t.path("new"), t.path("to/file"), true).has_value();
                     }});
    works.push_back(
        {"ini", [](TestMachine& t) { return t.machine.ini.write(t.path("to/file"), "A", "key", New).has_value(); }});
    works.push_back({"grow", [](TestMachine& t) {
                         return t.machine.archives.append(t.path("plain"), "random", t.path("tree"), false, false);
                     }});
    works.push_back({"pack", [](TestMachine& t) { return t.machine.archives.compressFile(t.path("random")); }});
    for (const Work& work : works) {
        SCOPED_TRACE(work.name);
        TestMachine test;
        prepare(test);
        std::minstd_rand random(9);
        std::string noise(400'000, '\0');
        for (char& byte : noise) byte = static_cast<char>(random());
        test.put("tree/random", noise);
        test.put("random", noise);
        EXPECT_TRUE(test.machine.archives.append(test.path("plain"), "file", test.path("tree"), false, false));
        const auto before = archive::contentOf(test.folder);
        const pid_t child = fork();
        if (child == 0) {
            const rlimit limit{350'000, 350'000};
            std::signal(SIGXFSZ, SIG_IGN);
            test.machine.log.discardTemporary();
            setrlimit(RLIMIT_FSIZE, &limit);
            _exit(work.run(test));
        }
        int status = 0;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
        auto after = archive::contentOf(test.folder);
        for (const auto& [name, content] : before)
            if (name.ends_with("log")) after[name] = content;
        EXPECT_TRUE(after == before);
    }
}

}  // namespace
}  // namespace installer
