// What command lines mean, and which make no sense.
#include <gtest/gtest.h>

#include <random>

#include "installer/run/options.h"
#include "installer/services/textutilities.h"

namespace installer {
namespace {

// Splits at blanks, so no value in these tests can contain one. The first word is the program's
// name, as in argv, and `words` has to stay alive while the pointers into it are read.
Options read(const std::string& line) {
    std::vector<std::string> words = splitString(line, ' ');
    std::vector<char*> arguments;
    for (std::string& word : words) arguments.push_back(word.data());
    return Options::read(arguments);
}

TEST(SetupOptions, MakeSenseOrNot) {
    // Many lines come in pairs that differ in one point: two dashes or one before allflags, -wct
    // with or without a file, uninst with or without -u.
    const std::pair<const char*, bool> cases[] = {
        {"suitesetup", true},
        {"suitesetup -nogui -s", true},
        {"suitesetup /s site.ans -verbose -bypass", true},
        {"suitesetup -i", false},
        {"suitesetup -i -s", false},
        {"suitesetup -NOGUI", false},
        {"suitesetup /verbose", false},
        {"suitesetup -zip -verbose", false},
        {"suitesetup -o -s", false},
        {"suitesetup -o my.ini", true},
        {"suitesetup -list names.txt", false},
        {"suitesetup -mlog -c", false},
        {"suitesetup -collectfile my.msp", true},
        {"suitesetup --allflags", true},
        {"suitesetup -allflags", false},
        {"suitesetup -u -s -verbose", false},
        {"suitesetup -wct", false},
        {"suitesetup -wct site.xml -u", true},
        {"uninst", false},
        {"uninst -s", false},
        {"uninst -h", true},
        {"uninst -nogui -s -u", true},
        {"uninst -u other.ini", true},
    };
    // The line is added to the message because the loop alone wouldn't show which case failed.
    for (const auto& [line, valid] : cases) EXPECT_EQ(read(line).valid, valid) << line;
}

TEST(SetupOptions, TakeTheirValues) {
    EXPECT_EQ(read("suitesetup -s site.ans").answerFile, "site.ans");
    // A word that begins another option isn't taken as the value, so the default applies. It
    // depends on the program: response.ans here, uninst.ini for the removal below.
    EXPECT_EQ(read("suitesetup -s -bypass").answerFile, "response.ans");
    EXPECT_EQ(read("uninst -s -u").answerFile, "uninst.ini");
    EXPECT_EQ(read("uninst -s my.ini -u").listFile, "my.ini");
    // The file needn't follow its option directly.
    EXPECT_EQ(read("suitesetup -wct -u site.xml").configurationFile, "site.xml");
    EXPECT_EQ(read("suitesetup -listall").outlineFile, "ComponentListAll.txt");
    EXPECT_EQ(read("suitesetup -dump_incompatible_complist a.txt b.log").incompatibleLog, "b.log");
    EXPECT_TRUE(read("uninst").uninstall) << "so the usage is that of the removal";
}

TEST(SetupOptions, AreReadInAnyOrderAndNumber) {
    const char* const words[] = {"-s",    "-u",   "-c",    "-i",    "-o", "-cd", "-xcd",
                                 "-mlog", "-wct", "-list", "x.xml", "-",  "/"};
    // The fixed seed makes a failing line come up again in the next run.
    std::mt19937 random(61);
    for (int round = 0; round < 5000; ++round) {
        std::string line = round % 2 ? "uninst" : "suitesetup";
        // Up to 29 words, so options repeat, lose their values at the end of the line, or stand
        // beside a bare dash or slash. Reading has to get through all of that.
        for (unsigned count = random() % 30; count; --count)
            line.append(" ").append(words[random() % std::size(words)]);
        const Options options = read(line);
        // The one rule checked for arbitrary lines: a valid one never asks for a tool and a
        // removal at once.
        EXPECT_FALSE(options.valid && options.toolMode && options.uninstall) << line;
    }
}

}  // namespace
}  // namespace installer
