// Texts, options, and files that are looked for.
#include <filesystem>
#include <fstream>

#include <gtest/gtest.h>

#include "client/support/locate.h"
#include "client/support/options.h"
#include "client/support/texts/texts.h"
#include "platform/settings/settings.h"
#include "platform/tests/settingsfolder.h"

namespace support {
namespace {

TEST(Texts, HavePlacesForArguments) {
    EXPECT_EQ(text(TextId::LocateFile), "Locate a specific file");
    EXPECT_EQ(text(TextId(1)), "");
    // The letters after the percent sign do not matter: %d, %s, %u and %ld each take the next
    // argument, while %1 and %2 choose by place. In the third case %u finds no argument left and
    // becomes empty. A percent sign that starts none of these stays, as in "50% off".
    const struct {
        const char* text;
        std::string filled;
    } cases[] = {{"Layer %d of %d", "Layer a of b"}, {"[%2 of %1]", "[b of a]"},      {"%ld%s|%u|", "ab||"},
                 {"100%% of %s", "100% of a"},       {"50% off, %1%", "50% off, a%"}, {"", ""}};
    for (const auto& [text, filled] : cases) EXPECT_EQ(fill(text, {"a", "b"}), filled);
    // Arguments that were put in are not searched for places again.
    EXPECT_EQ(fill("%s and %s", {"%s", "b"}), "%s and b");
}

TEST(ReportOption, ComesFromTheSettings) {
    const platform::SettingsFolder settings;
    EXPECT_EQ(reportOption("MaxAxisSize", 7), 7);
    ASSERT_TRUE(platform::IniFile("quellmark.ini").set("Quellmark Report Options", "MaxAxisSize", "500"));
    // The same call now gives the new number, so the first answer was not kept.
    EXPECT_EQ(reportOption("MaxAxisSize", 7), 500);
}

TEST(Locate, LooksWhereItIsTold) {
    const platform::SettingsFolder folder;
    std::filesystem::create_directories(folder.file("cubes") + "/sales.mdc");  // a folder is no file
    std::filesystem::create_directories(folder.file("moved"));
    // The temporary stream creates an empty file and closes it at once.
    std::ofstream(folder.file("moved") + "/sales.mdc");
    const std::string moved = folder.file("moved") + "/sales.mdc", missing = folder.file("cubes") + "/sales.mdc";

    EXPECT_FALSE(locate(""));
    EXPECT_FALSE(locate(missing));
    const auto found = locate(moved);
    ASSERT_TRUE(found);
    EXPECT_EQ(found->path, moved);
    EXPECT_FALSE(found->elsewhere);

    int asked = 0;
    // Says where the file is when asked first and gives up after that. It is asked with the path
    // that was wanted, not with one made from a folder.
    LocateOptions options{.folders = {folder.file("cubes"), folder.file("moved")}, .ask = [&](const std::string& path) {
                              ++asked;
                              EXPECT_EQ(path, missing);
                              return asked == 1 ? moved : "";
                          }};
    // The second path has backslashes, and its file name must be found behind them on any
    // platform. In "cubes" the name belongs to a folder, so the search has to go on to "moved".
    for (const std::string& path : {missing, std::string("C:\\data\\sales.mdc")}) {
        const auto elsewhere = locate(path, options);
        ASSERT_TRUE(elsewhere) << path;
        EXPECT_EQ(elsewhere->path, moved);
        EXPECT_TRUE(elsewhere->elsewhere);
    }
    // A hit in the folders comes before the question.
    EXPECT_EQ(asked, 0);
    options.folders.clear();
    // With no folders left, the question decides: its first answer is the path, and its second, an
    // empty one, means not found.
    EXPECT_EQ(locate(missing, options)->path, moved);
    EXPECT_FALSE(locate(missing, options));
}

}  // namespace
}  // namespace support
