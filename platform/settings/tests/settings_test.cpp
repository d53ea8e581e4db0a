#include "platform/settings/settings.h"

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include <gmock/gmock.h>

#include "platform/paths/paths.h"

namespace platform {

using testing::ElementsAre;

class Settings : public testing::Test {
  protected:
    void SetUp() override {
        std::string pattern = joinPath(temporaryFolder(), "settings.XXXXXX");
        folder_ = ::mkdtemp(pattern.data());
        ::setenv("MIRVANE_SETTINGS", folder_.c_str(), 1);
    }
    void TearDown() override { std::filesystem::remove_all(folder_); }

    void store(const std::string& name, std::string_view text) { std::ofstream(joinPath(folder_, name)) << text; }
    std::string stored(const std::string& name) { return readFile(joinPath(folder_, name)).value_or("no file"); }

    std::string folder_;
};

TEST_F(Settings, IniFileReadsAsProgramsAlwaysHave) {
    store("mirvane.ini", "\xEF\xBB\xBF[Reader] \r\n Name = 'a b ' \r\n;Name=other\r\nSize=12K\r\nOff=-3\r\nword=x\r\n");
    IniFile file("MIRVANE.INI");
    EXPECT_EQ(file.get("reader", "NAME"), "a b ");
    EXPECT_EQ(file.get("reader", "none"), std::nullopt);
    EXPECT_EQ(file.number("Reader", "Size"), 12);
    EXPECT_EQ(file.number("Reader", "Off"), -3);
    EXPECT_EQ(file.number("Reader", "word", 7), 7);
    EXPECT_THAT(file.keys("Reader"), ElementsAre("Name", "Size", "Off", "word"));
}

TEST_F(Settings, IniFileChangesOneLineAndKeepsTheRest) {
    store("mirvane.ini", "; ours\n[One]\na=1\nb=2\n\n[Two]\na=3");
    IniFile file("mirvane.ini");
    ASSERT_TRUE(file.set("one", "A", " x "));
    ASSERT_TRUE(file.set("One", "c", "4"));
    ASSERT_TRUE(file.set("Two", "d", ""));
    ASSERT_TRUE(file.remove("One", "b"));
    EXPECT_EQ(stored("mirvane.ini"), "; ours\n[One]\nA=\" x \"\nc=4\n\n[Two]\na=3\nd=\n");
    EXPECT_EQ(file.get("One", "a"), " x ");
    // What would add lines of its own is refused.
    EXPECT_FALSE(file.set("One", "a", "1\n[Two]\na=9"));
    EXPECT_FALSE(file.set("One", "a=b", "1"));
    EXPECT_EQ(file.get("Two", "a"), "3");
}

TEST_F(Settings, TreeKeepsEveryKindOfValue) {
    SettingsTree tree(SettingsRoot::User);
    const std::string odd = " [x]=\"%41\n;é ";
    ASSERT_TRUE(tree.write("Software\\Mirvane/Reader]", odd, odd));
    ASSERT_TRUE(tree.write("software/mirvane\\", "", std::uint32_t(4'000'000'000)));
    ASSERT_TRUE(tree.write("Software\\Mirvane", "bytes", std::vector<std::uint8_t>{0, 10, 255}));
    EXPECT_EQ(tree.text("SOFTWARE\\Mirvane\\reader]", odd), odd);
    EXPECT_EQ(tree.number("Software\\Mirvane", ""), 4'000'000'000);
    EXPECT_EQ(tree.text("Software\\Mirvane", ""), std::nullopt);
    EXPECT_EQ(tree.read("Software\\Mirvane", "bytes"), SettingsValue(std::vector<std::uint8_t>{0, 10, 255}));
    EXPECT_THAT(tree.keys(""), ElementsAre("Software"));
    EXPECT_THAT(tree.keys("software\\mirvane"), ElementsAre("Reader]"));
    EXPECT_THAT(tree.values("software\\mirvane"), ElementsAre("", "bytes"));

    EXPECT_FALSE(tree.removeKey("Software\\Mirvane"));
    EXPECT_TRUE(tree.removeKey("Software\\Mirvane\\Reader]"));
    EXPECT_TRUE(tree.exists("Software\\Mirvane"));
    EXPECT_TRUE(tree.removeTree("Software"));
    EXPECT_FALSE(tree.exists("Software\\Mirvane"));
    EXPECT_EQ(tree.removeTree("Software").error().number, ENOENT);
}

}  // namespace platform
