/*
 * Checks the path functions on plain strings, and SafeFile, TemporaryFile and readFile() on real
 * files. The file tests share a fixture that gives each test a fresh folder and deletes it
 * afterwards; its replace() runs create, write and commit in one go. They judge by what is on
 * disk: content, rights, file type and the number of entries.
 */
#include "platform/paths/paths.h"

#include <cerrno>
#include <cstdlib>
#include <filesystem>

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

namespace platform {

TEST(Paths, SplitAndJoin) {
    struct Case {
        const char *path, *folder, *name, *extension;
    };
    // "../.." is here because its last part must not be split at a dot, and "/data//" because both
    // separators must leave the folder while the name stays empty.
    for (const Case& c : std::initializer_list<Case>{{"/data/sales.v2.mdc", "/data", "sales.v2", ".mdc"},
                                                     {"C:\\data\\sales.mdc", "C:\\data", "sales", ".mdc"},
                                                     {"sales", "", "sales", ""},
                                                     {"/sales.mdc", "/", "sales", ".mdc"},
                                                     {"/data/.hidden", "/data", ".hidden", ""},
                                                     {"/data//", "/data", "", ""},
                                                     {"../..", "..", "..", ""},
                                                     {"", "", "", ""}}) {
        PathParts parts = splitPath(c.path);
        EXPECT_EQ(parts.folder, c.folder) << c.path;
        EXPECT_EQ(parts.name, c.name) << c.path;
        EXPECT_EQ(parts.extension, c.extension) << c.path;
    }
    EXPECT_EQ(joinPath("/", "a"), "/a");
    EXPECT_EQ(joinPath("b\\", "a"), "b\\a");
    EXPECT_EQ(joinPath("", "a"), "a");
}

TEST(Paths, ExpandVariables) {
    ::setenv("MIRVANE_PATHS_TEST", "x", 1);
    EXPECT_EQ(expandVariables("%MIRVANE_PATHS_TEST%/$MIRVANE_PATHS_TEST/${MIRVANE_PATHS_TEST}y"), "x/x/xy");
    // Nothing may change here: unknown names, a lone $, a "${" that is never closed, and "%%" with
    // no name in it. The first two % enclose " of ", which is looked up as a name and not found.
    EXPECT_EQ(expandVariables("100% of %NO_SUCH_NAME_% $ ${ $5 %%"), "100% of %NO_SUCH_NAME_% $ ${ $5 %%");
}

class Files : public testing::Test {
  protected:
    void SetUp() override {
        std::string pattern = joinPath(temporaryFolder(), "paths.XXXXXX");
        folder_ = ::mkdtemp(pattern.data());
        target_ = joinPath(folder_, "target");
    }
    void TearDown() override { std::filesystem::remove_all(folder_); }

    Result<void> replace(const std::string& path, std::string_view text) {
        Result<SafeFile> file = SafeFile::create(path);
        // An early return destroys the uncommitted file, so a failed replace() leaves no temporary
        // file behind.
        if (!file) return fail(file.error());
        if (Result<void> written = file->write(text); !written) return written;
        return file->commit();
    }

    std::string folder_, target_;
};

TEST_F(Files, SafeFileShowsNothingBeforeCommit) {
    ASSERT_TRUE(replace(target_, "old"));
    ::chmod(target_.c_str(), 0640);
    {
        // The end of this block destroys the file without a commit().
        Result<SafeFile> file = SafeFile::create(target_);
        ASSERT_TRUE(file->write("half"));
    }
    EXPECT_EQ(readFile(target_), "old");
    // The one entry is the target; a forgotten temporary file would be a second.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder_), {}), 1);

    // Through a link the named file is replaced, and its rights stay.
    std::string link = joinPath(folder_, "link");
    // The link's text counts from its own folder and so names `target_`. Were it not resolved, the
    // rename would put a plain file in the link's place.
    ASSERT_EQ(::symlink("target", link.c_str()), 0);
    ASSERT_TRUE(replace(link, "new"));
    EXPECT_TRUE(std::filesystem::is_symlink(link));
    EXPECT_EQ(readFile(target_), "new");
    struct stat info = {};
    ::stat(target_.c_str(), &info);
    // A new file would get 0644 under a mask of 022, so 0640 shows that the rights were taken
    // over.
    EXPECT_EQ(info.st_mode & 0777, 0640);
}

TEST_F(Files, ReadOnlyTargetIsRefusedEvenForRoot) {
    ASSERT_TRUE(replace(target_, "old"));
    ::chmod(target_.c_str(), 0444);
    // For root access() grants writing even here, so the refusal then rests on the test of the
    // mode bits.
    Result<void> replaced = replace(target_, "new");
    ASSERT_FALSE(replaced);
    EXPECT_EQ(replaced.error().number, EACCES);
    EXPECT_EQ(readFile(target_), "old");
}

TEST_F(Files, PipesAndDevicesAreNotReplaced) {
    ASSERT_EQ(::mkfifo(target_.c_str(), 0666), 0);
    // The type comes from stat(), so the pipe is never opened, which could wait for a reader.
    EXPECT_FALSE(replace(target_, "new"));
    EXPECT_TRUE(std::filesystem::is_fifo(target_));
}

TEST_F(Files, TemporaryFileIsTheOwnersAloneAndVanishes) {
    std::string path, kept;
    {
        Result<TemporaryFile> file = TemporaryFile::create(folder_);
        path = file->path();
        struct stat info = {};
        ASSERT_EQ(::fstat(file->descriptor(), &info), 0);
        EXPECT_EQ(info.st_mode & 0777, 0600);
        // The unnamed object dies at the end of this statement, and the file must outlive it.
        kept = TemporaryFile::create(folder_)->release();
    }
    EXPECT_FALSE(std::filesystem::exists(path));
    EXPECT_TRUE(std::filesystem::exists(kept));
}

}  // namespace platform
