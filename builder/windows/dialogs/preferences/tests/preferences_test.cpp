// The window of the preferences, used as a person would use it.
#include "builder/windows/tests/builderfixture.h"

#include "builder/diagram/painting.h"
#include "builder/language/preferences.h"

namespace windows {
namespace {

using namespace desktop;

// In the order in which the sheet adds them. The test below moves on by keyboard and trusts this
// list to know where it is.
const char* const Pages[] = {"General", "Directories",   "AutoDesign", "Diagram", "Files",
                             "Titles",  "Dimension Map", "Logging",    "Viewer"};

// The process has one set of preferences; each test begins with one that was never changed.
struct FreshPreferences {
    // Reset both before and after, so a test neither inherits changes nor leaves any behind.
    FreshPreferences() { language::GetMainPreferences() = language::LwUiPreferences(); }
    ~FreshPreferences() { language::GetMainPreferences() = language::LwUiPreferences(); }
};

// What a new process would read.
int stored(const char* key) {
    // A second object loads what was saved, so a value that was changed in memory but never
    // written would not pass.
    language::LwUiPreferences fresh;
    fresh.LoadPreferences();
    return fresh[key].number();
}

TEST(Preferences, AreKeptWhenAllPagesAgree) {
    const FreshPreferences fresh;
    Builder builder;
    // Makes the same edits in both runs; the ending differs, and so does the answer to the
    // question about the missing folder.
    const auto visit = [&](const char* end, bool creates) {
        // The steps must be registered before the command is chosen, since the command doesn't
        // return until the window is closed.
        test::onDialog([=, &builder](QWidget& sheet) {
            for (const char* page : Pages) {
                const std::string name = page;
                test::checkWindow(sheet);
                if (name == "General") test::press("Enable automatic label editing");
                if (name == "AutoDesign") test::enter("Number of rows used as a sample", "77");
                if (name == "Titles") test::press("Category code");
                if (name == "Dimension Map") test::press("Default Colors");
                if (name == "Logging") test::press("Enable message logging");
                if (name == "Viewer") test::press("Width of the title");
                if (name == "Directories") {
                    test::enter("Log files", builder.folder.file("new/logs"));
                    // The answer is prepared first, because the question appears while the next
                    // key is being handled.
                    test::answer(creates ? "Yes" : "No");
                    test::key("Ctrl+PgDown");
                    // With "Yes" the folder was made and the page has been left already. Falling
                    // through would press the key twice and skip a page.
                    if (creates) continue;
                    EXPECT_TRUE(test::find("Log files").hasFocus());  // the page stays, with what was typed
                    // With "No" the page is still there. An empty directory passes the check, so
                    // the key after this block moves on.
                    test::enter("Log files", "");
                }
                test::key("Ctrl+PgDown");
            }
            test::press(end);
        });
        test::choose(Preferences);
    };
    visit("Cancel", false);
    // After Cancel the standard values must still be there, although each page was edited.
    EXPECT_EQ(stored("AutoEdit"), 0);
    EXPECT_EQ(stored("sampleMax"), 300);
    visit("OK", true);
    EXPECT_TRUE(std::filesystem::is_directory(builder.folder.file("new/logs")));
    EXPECT_EQ(stored("AutoEdit"), 1);
    EXPECT_EQ(stored("sampleMax"), 77);
    // The standard is 3, and the press adds the bit for the category code, which makes 11.
    EXPECT_EQ(stored("DlgTitle"), 3 | 8);
    // Logging is on by standard, so one press switches it off, which is stored as -1.
    EXPECT_EQ(stored("LogDetailLevel"), -1);
    EXPECT_EQ(stored("DsPreviewColumnWidthRule"), 17);
}

TEST(Preferences, HaveTheDesktopsColoursAsTheirStandard) {
    const FreshPreferences fresh;
    Builder builder;
    language::GetMainPreferences()["WinBacGndClr"] = 255;
    // The lowest byte of the number is red, so 255 is pure red.
    EXPECT_EQ(diagram::Look::of(builder.window).ground, QColor(255, 0, 0));
    test::onDialog([](QWidget&) {
        // Three steps lead from General over Directories and AutoDesign to Diagram.
        for (int page = 0; page < 3; ++page) test::key("Ctrl+PgDown");
        test::press("Default Colors");
        test::press("OK");
    });
    test::choose(Preferences);
    EXPECT_EQ(diagram::Look::of(builder.window).ground, builder.window.palette().color(QPalette::Base));
}

TEST(Preferences, OfTheCommandLineCannotBeChanged) {
    const FreshPreferences fresh;
    Builder builder;
    language::LwUiPreferences& preferences = language::GetMainPreferences();
    // Kept so that the mark can be taken off again at the end of the test.
    const auto before = preferences["AutoEdit"].GetModifable();
    preferences["AutoEdit"].SetModifable(language::PreferenceSource::CommandLine);
    test::onDialog([](QWidget&) {
        EXPECT_FALSE(test::find("Enable automatic label editing").isEnabled());
        // A setting on the same page that isn't marked stays usable, so the lock works by key and
        // not by page.
        EXPECT_TRUE(test::find("Order categories by default").isEnabled());
        test::press("Cancel");
    });
    test::choose(Preferences);
    preferences["AutoEdit"].SetModifable(before);
}

}  // namespace
}  // namespace windows
