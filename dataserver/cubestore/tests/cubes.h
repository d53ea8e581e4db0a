// Cube files for tests, in a folder that goes when the test ends.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <memory>
#include <string>

#include "dataserver/cubestore/cubefile.h"

namespace cubestore::testing {

class TestFolder {
  public:
    TestFolder() {
        std::string name = (std::filesystem::temp_directory_path() / "cubestore.XXXXXX").string();
        path_ = ::mkdtemp(name.data());
    }
    ~TestFolder() { std::filesystem::remove_all(path_); }
    std::string operator/(const std::string& name) const { return (path_ / name).string(); }

  private:
    std::filesystem::path path_;
};

struct TestCube {
    TestFolder folder;
    std::string path = folder / "cube.mdc";

    TestCube() { EXPECT_TRUE(CubeFile::create(path)); }
    std::unique_ptr<CubeFile> open(CubeMode mode) {
        auto file = CubeFile::open(path, mode);
        EXPECT_TRUE(file) << file.error().text;
        return file ? std::move(*file) : nullptr;
    }
};

}  // namespace cubestore::testing
