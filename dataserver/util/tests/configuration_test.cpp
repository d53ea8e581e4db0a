/*
 * Follows findIniFile through one scenario in which files and settings are added step by step.
 * Each expectation depends on the steps before it, so their order matters.
 */
#include "dataserver/util/configuration.h"

#include <gtest/gtest.h>

#include <fstream>

#include "platform/tests/settingsfolder.h"

namespace qmds {
namespace {

TEST(Configuration, PrefersTheFileOfTheEdition) {
    platform::SettingsFolder folder;  // also holds the "programs"
    const std::string programs = folder.path();
    EXPECT_EQ(findIniFile(programs), "mirvane.ini") << "found in the settings folders";
    // The stream closes at the end of the statement and leaves an empty file; that it exists is
    // enough.
    std::ofstream(folder.file("mirvane.ini"));
    EXPECT_EQ(findIniFile(programs), folder.file("mirvane.ini"));

    platform::IniFile rendition(folder.file("rendition.cfg"));
    ASSERT_TRUE(rendition.set("Rendition", "Base Rendition Company", "Mirvane"));
    ASSERT_TRUE(rendition.set("Rendition", "Base Rendition Name", "Suite"));
    EXPECT_EQ(findIniFile(programs), folder.file("mirvane.ini")) << "the edition has none";
    std::ofstream(folder.file("Suite.ini"));
    EXPECT_EQ(findIniFile(programs), folder.file("Suite.ini"));

    platform::SettingsTree machine(platform::SettingsRoot::Machine);
    // The folder asked about is no longer the edition's, so neither file in it is taken and the
    // bare name comes back.
    ASSERT_TRUE(machine.write("Software\\Mirvane\\Suite\\Rendition Locations", "Programs", std::string("/nowhere/")));
    EXPECT_EQ(findIniFile(programs), "mirvane.ini") << "the edition's programs lie elsewhere";
}

}  // namespace
}  // namespace qmds
