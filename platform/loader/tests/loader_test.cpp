/*
 * Checks how names become file names, and binds real libraries from the program's directory and
 * from the system.
 */
#include "platform/loader/loader.h"

#include <gtest/gtest.h>

namespace platform {

TEST(Loader, NamesOfLibraries) {
    EXPECT_EQ(libraryFileName("QMDSDV32.DLL"), "libqmdsdv32.so");
    EXPECT_EQ(libraryFileName("qmdsms32"), "libqmdsms32.so");
    EXPECT_EQ(libraryFileName("QMDSBW32.DLL"), "libqmdspl32.so");
    EXPECT_EQ(libraryFileName("libsqlite3.so.0"), "libsqlite3.so.0");
    EXPECT_EQ(libraryFileName("C:\\Mirvane\\Bin\\QMDBCT32.DLL"), "libqmdbct32.so");
}

TEST(Loader, BindsByNameFromTheProgramDirectoryAndTheSystem) {
    Result<Library> messages = Library::open("QMDSMS32.DLL");
    ASSERT_TRUE(messages) << messages.error().text;
    // The type is taken on trust, as dlsym knows only names; it must match the library's function
    // exactly.
    auto* getMessage = messages->symbol<std::uint16_t(std::uint16_t, char*, std::uint16_t)>("qmdsGetMessage");
    ASSERT_TRUE(getMessage);
    char text[32];
    getMessage(600, text, sizeof text);
    EXPECT_STREQ(text, "mirvane.ini");
    EXPECT_FALSE(messages->symbol<void()>("qmdsNoSuchName"));

    EXPECT_TRUE(Library::open("libsqlite3.so.0"));
    // The message has to give the name as the caller wrote it, not the file name made from it.
    Result<Library> missing = Library::open("QMDSXX32.DLL");
    ASSERT_FALSE(missing);
    EXPECT_NE(missing.error().text.find("QMDSXX32.DLL"), std::string::npos);
}

}  // namespace platform
