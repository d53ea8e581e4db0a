// Cube files for tests, in a folder that goes when the test ends.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "dataserver/cubestore/cubefile.h"

namespace cubestore::testing {

class TestFolder {
  public:
    TestFolder() {
        // mkdtemp overwrites the six X in place with a unique ending, which needs a string that
        // may be written to and keeps tests that run side by side apart.
        std::string name = (std::filesystem::temp_directory_path() / "cubestore.XXXXXX").string();
        path_ = ::mkdtemp(name.data());
    }
    ~TestFolder() { std::filesystem::remove_all(path_); }
    std::string operator/(const std::string& name) const { return (path_ / name).string(); }

  private:
    std::filesystem::path path_;
};

struct TestCube {
    // Must stand before `path`, which is built from it. A file opened from this cube and declared
    // after it closes first, before the folder is removed.
    TestFolder folder;
    std::string path = folder / "cube.mdc";

    TestCube() {
        auto made = CubeFile::create(path);
        // A new cube can be opened by others only once it is committed and closed. The chain stops
        // at the first step that fails.
        EXPECT_TRUE(made && (*made)->commit() && (*made)->close());
    }
    std::unique_ptr<CubeFile> open(CubeMode mode) {
        auto file = CubeFile::open(path, mode);
        // Expects rather than asserts, as an ASSERT can't leave a function that returns a value.
        // The error text is read only when opening failed.
        EXPECT_TRUE(file) << file.error().text;
        return file ? std::move(*file) : nullptr;
    }
};

// A bitmap block with its data beside it.
struct Block {
    BitmapHead head{};
    std::vector<std::uint8_t> data;

    // Room to read a block.
    static Block room(std::uint32_t owner, std::uint16_t number) {
        Block block;
        block.head.owner = owner;
        block.head.partition = 1;
        block.head.block = number;
        block.data.resize(BlockBytes);
        return block;
    }
    // Plain bytes from `first` to `last`, different for each owner, number and salt.
    static Block filled(std::uint32_t owner, std::uint16_t number, int first, int last, int salt = 0) {
        auto block = room(owner, number);
        block.head.status = Unpacked | ValueExists;
        block.head.firstByte = static_cast<std::int16_t>(first);
        block.head.lastByte = static_cast<std::int16_t>(last);
        // Both ends count: 3 to 5 are 3 bytes.
        block.data.resize(static_cast<std::size_t>(last - first + 1));
        // Values wrap at 256. Owner 7, number 1 and salt 0 start at 217 + 7 = 224 and rise by one
        // per byte.
        for (std::size_t i = 0; i < block.data.size(); ++i)
            block.data[i] = static_cast<std::uint8_t>(owner * 31 + number * 7 + salt * 3 + i);
        return block;
    }
    // Points into this block, so make the record anew after `data` was resized or the block moved.
    StorageRecord record() {
        const auto size = static_cast<std::uint32_t>(data.size());
        return {&head, sizeof head, size, data.data(), size};
    }
};

// The records stay valid only while `blocks` lives and doesn't grow.
inline std::vector<StorageRecord> recordsOf(std::vector<Block>& blocks) {
    std::vector<StorageRecord> records;
    for (auto& block : blocks) records.push_back(block.record());
    return records;
}

}  // namespace cubestore::testing
