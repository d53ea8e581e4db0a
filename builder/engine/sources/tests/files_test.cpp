/*
 * Checks that missing folders are made for a file or for work, and that unusable names are refused
 * or cleaned.
 */
#include "builder/engine/sources/files.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "builder/engine/testhost/testmodel.h"

namespace engine {
namespace {

TEST(Files, HaveTheirFolders) {
    const TestModel model;
    OpenFile file;
    ASSERT_EQ(openForWriting(model.file("a/b/file"), "w", file), MessageId::None);
    EXPECT_TRUE(std::filesystem::exists(model.file("a/b/file")));
    // The path leads through what is now a plain file, below which no folder can be made.
    const Outcome error = CreatePathOnly(model.file("a/b/file/below"));
    EXPECT_EQ(error, MessageId::CannotCreateDirectory);
    EXPECT_THAT(error.text(), testing::HasSubstr("a/b/file"));
    std::string folder;
    EXPECT_EQ(processWorkFolder(model.file("work"), folder), MessageId::None);
    EXPECT_TRUE(std::filesystem::is_directory(folder));
    // A name of 249 characters is too long for a work folder.
    EXPECT_EQ(processWorkFolder(std::string(249, 'x'), folder), MessageId::InvalidFileName);
    EXPECT_EQ(cleanFileName("a/b:c\td|e"), "abcde");
}

}  // namespace
}  // namespace engine
