/*
 * Checks how the text that names a data source is read: which type it names, where that type
 * begins and which parts must be hidden. The type is the piece before a semicolon, found first
 * among the built-in types and otherwise made by SourceTypes and kept there.
 */
#include "dataserver/util/sourcetype.h"

#include <gtest/gtest.h>

#include "platform/settings/settings.h"
#include "platform/tests/settingsfolder.h"

using namespace qmds;

namespace {

TEST(SourceType, FindsBuiltInTypesWhateverTheirCase) {
    const std::string source = "lOcAl;/cubes/sales.mdc";
    const auto* type = findBuiltinType(source);
    ASSERT_NE(type, nullptr);
    EXPECT_EQ(type->name, "Local");
    EXPECT_TRUE(type->isLocalFile());
    EXPECT_EQ(source, "lOcAl;/cubes/sales.mdc");
    EXPECT_FALSE(findBuiltinType("Dimvault;x")->isLocalFile());
    EXPECT_TRUE(isRelational("ORACLE;db"));
    EXPECT_FALSE(isRelational("Local;db"));
}

TEST(SourceType, UnknownNamesMakeOneTypeEach) {
    // The settings folder comes first, so that the file written next lies in it, and the symbols
    // are set before find makes the type that reads them.
    platform::SettingsFolder settings;
    platform::IniFile("mirvane.ini").set("Quellmark Server - Abacus", "Symbols", "XYZ");
    SourceTypes types;
    const auto* type = types.find("Abacus;server");
    ASSERT_NE(type, nullptr);
    // The same object comes back for another case and without a path, so pointers to types can be
    // compared.
    EXPECT_EQ(types.find("ABACUS"), type);
    EXPECT_EQ(type->libraryName(), "QMDSab32.DLL");
    // The library takes the first two letters of the name in lower case; the symbols "XYZ" are
    // likewise cut to "xy".
    EXPECT_EQ(type->symbols, "xy");
    EXPECT_EQ(type->id, SourceOther);
    EXPECT_EQ(types.find("New ODBO thing")->id, SourceProvider);
    EXPECT_EQ(types.find(";path"), nullptr);
}

TEST(SourceText, SkipsItemsBeforeTheType) {
    const struct {
        // Items with an equals sign before the type are skipped. A backslash takes away the
        // meaning of the next character, so "a\;b" doesn't end its item and "a\=b" isn't one.
        const char* source;
        const char* fromType;  // null: no type
    } cases[] = {{"Dimvault;/a.mdc", "Dimvault;/a.mdc"},
                 {"CubeName=Sales;Dimvault;/a.mdc", "Dimvault;/a.mdc"},
                 {"CubeName=a\\;b;Local;/a", "Local;/a"},
                 {"a\\=b;c", "a\\=b;c"},
                 {"CubeName=Sales;", nullptr},
                 {"Dimvault", nullptr},
                 {"ends with\\", nullptr}};
    for (const auto& [source, fromType] : cases) {
        const auto found = SourceText::fromTypeOn(source);
        EXPECT_EQ(found, fromType == nullptr ? std::nullopt : std::optional<std::string_view>(fromType)) << source;
    }
}

TEST(SourceText, HidesPasswords) {
    // The mask has five stars whatever it replaces, so it doesn't tell the length.
    EXPECT_EQ(SourceText::withoutSecrets("QMDSRemote;host;UID=ann;Pwd=s3cret;Ticket=abc"),
              "QMDSRemote;host;UID=ann;Pwd=*****;Ticket=*****");
    EXPECT_EQ(SourceText::withoutSecrets("Oracle;scott/tiger@sales"), "Oracle;scott/*****@sales");
    EXPECT_EQ(SourceText::withoutSecrets("Local;/cubes/a.mdc"), "Local;/cubes/a.mdc");
}

}  // namespace
