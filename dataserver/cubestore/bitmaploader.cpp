/*
 * Collects bitmap blocks in whatever order they come and hands them to a cube group by group, in
 * key order. add copies each block's data into memory chunks and notes an entry that points there;
 * when a chunk can't take the next block and the memory limit is reached, spill writes the sorted
 * entries with their data to a temporary file. writeTo sorts what still waits, opens a Run over
 * each file and one over memory, and merges them. The runs stay in order of age, because that
 * order decides which copy of a block wins.
 */
#include "dataserver/cubestore/bitmaploader.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <tuple>

#include "platform/result.h"

namespace cubestore {

using platform::fail;
using platform::Result;

namespace {

constexpr std::size_t ChunkBytes = 4u << 20;
constexpr std::size_t FileBufferBytes = 1u << 20;

Result<void> writeAll(const platform::TemporaryFile& file, const std::vector<std::uint8_t>& bytes) {
    for (std::size_t done = 0; done < bytes.size();) {
        const ssize_t written = ::write(file.descriptor(), bytes.data() + done, bytes.size() - done);
        // A signal may interrupt the call before a byte is written, so it is tried again. A short
        // write only moves done on, and the next round sends the rest.
        if (written < 0 && errno == EINTR) continue;
        if (written <= 0) return fail(platform::systemFailure("write temporary file", file.path()));
        done += static_cast<std::size_t>(written);
    }
    return {};
}

}  // namespace

// Reads the blocks of a run one by one, from its file or, for the last run, from memory.
class BitmapLoader::Run {
  public:
    explicit Run(std::span<const Entry> entries) : entries_(entries) {}
    explicit Run(const platform::TemporaryFile& file) : file_(&file), buffer_(FileBufferBytes) {}

    const Entry& entry() const { return entry_; }
    // False: the run is over.
    Result<bool> next() {
        if (!file_) {
            if (entries_.empty()) return false;
            entry_ = entries_.front();
            entries_ = entries_.subspan(1);
            return true;
        }
        if (auto found = hold(sizeof(Entry)); !found || !*found) return found;
        std::memcpy(&entry_, buffer_.data() + at_, sizeof(Entry));
        at_ += sizeof(Entry);
        // The length is known only once the entry itself has been read, so entry and data are
        // fetched in two steps.
        if (auto found = hold(entry_.length); !found || !*found) return found;
        // The pointer read from the file dates from the spill and is void by now. The new one
        // holds until the following call of next, which may move or overwrite the buffer.
        entry_.data = buffer_.data() + at_;
        at_ += entry_.length;
        return true;
    }

  private:
    // Makes sure that the next `bytes` are in the buffer. False: the file is over.
    Result<bool> hold(std::size_t bytes) {
        if (end_ - at_ >= bytes) return true;
        // The unread rest moves to the front, so that the 1 MiB buffer has room for what next asks
        // for: an entry, or at most 1,792 bytes of data.
        std::memmove(buffer_.data(), buffer_.data() + at_, end_ - at_);
        end_ -= at_;
        at_ = 0;
        while (end_ < bytes) {
            // pread takes its own offset, so reading begins at 0 although writing left the
            // descriptor's position at the end.
            const ssize_t got = ::pread(file_->descriptor(), buffer_.data() + end_, buffer_.size() - end_, offset_);
            if (got < 0 && errno == EINTR) continue;
            if (got < 0) return fail(platform::systemFailure("read temporary file", file_->path()));
            if (got == 0) return false;
            end_ += static_cast<std::size_t>(got);
            offset_ += got;
        }
        return true;
    }

    std::span<const Entry> entries_;
    const platform::TemporaryFile* file_ = nullptr;
    std::vector<std::uint8_t> buffer_;
    std::size_t at_ = 0, end_ = 0;
    off_t offset_ = 0;
    Entry entry_{};
};

Result<void> BitmapLoader::add(std::span<const StorageRecord> blocks) {
    for (const StorageRecord& record : blocks) {
        const GroupRow::Block block = storedBlock(record);
        if (block.data.size() > BlockBytes) return fail(storageFailure(BadRecord, folder_));
        // The limit is looked at only here, so used_ may pass memory_ before anything is spilled.
        // A block is never split: with 1,000 bytes left, one of 1,792 bytes opens a new chunk and
        // the 1,000 stay unused.
        if (chunkLeft_ < block.data.size()) {
            if (used_ >= memory_) TRY(spill());
            chunks_.push_back(std::make_unique_for_overwrite<std::uint8_t[]>(ChunkBytes));
            chunkLeft_ = ChunkBytes;
        }
        std::uint8_t* data = chunks_.empty() ? nullptr : chunks_.back().get() + (ChunkBytes - chunkLeft_);
        if (!block.data.empty()) std::memcpy(data, block.data.data(), block.data.size());
        chunkLeft_ -= block.data.size();
        used_ += block.data.size() + sizeof(Entry);
        const auto& head = *static_cast<const BitmapHead*>(record.record);
        entries_.push_back({groupOf(head), static_cast<std::uint8_t>(head.block % GroupBlocks), block.status,
                            block.firstByte, block.lastByte, static_cast<std::uint16_t>(block.data.size()), data});
    }
    return {};
}

void BitmapLoader::sort() {
    std::ranges::stable_sort(entries_, [](const Entry& one, const Entry& other) {
        return std::tie(one.group, one.block) < std::tie(other.group, other.block);
    });
    // Equal blocks are still in the order in which they came: only the last of them stays.
    const auto same = [](const Entry& one, const Entry& other) {
        return one.group == other.group && one.block == other.block;
    };
    // Seen from the back, the last copy comes first and is the one that unique keeps. For A1 A2 B
    // it keeps B and A2, which end up at the vector's end; base() points to A2, and the one entry
    // before it is erased.
    entries_.erase(entries_.begin(), std::unique(entries_.rbegin(), entries_.rend(), same).base());
}

Result<void> BitmapLoader::spill() {
    auto file = TRY(platform::TemporaryFile::create(folder_));
    sort();
    std::vector<std::uint8_t> bytes;
    for (const Entry& entry : entries_) {
        const auto* head = reinterpret_cast<const std::uint8_t*>(&entry);
        bytes.insert(bytes.end(), head, head + sizeof entry);
        bytes.insert(bytes.end(), entry.data, entry.data + entry.length);
        if (bytes.size() < FileBufferBytes) continue;
        TRY(writeAll(file, bytes));
        bytes.clear();
    }
    TRY(writeAll(file, bytes));
    spilled_.push_back(std::move(file));
    // Entries point into the chunks, so both go together, and only after the file is complete.
    entries_.clear();
    chunks_.clear();
    chunkLeft_ = used_ = 0;
    return {};
}

Result<void> BitmapLoader::writeTo(CubeFile& cube) {
    sort();
    // open will hold pointers into this vector, so all runs must be in it before the first pointer
    // is taken.
    std::vector<Run> runs;
    for (const auto& file : spilled_) runs.emplace_back(file);
    runs.emplace_back(entries_);
    std::vector<Run*> open;  // that have blocks left, the oldest first
    for (Run& run : runs)
        if (TRY(run.next())) open.push_back(&run);
    // Each run is sorted, so the first of their next groups is the next row of the table.
    const auto nextGroup = [](const Run* run) { return run->entry().group; };
    while (!open.empty()) {
        const GroupKey key = nextGroup(*std::ranges::min_element(open, {}, nextGroup));
        TRY(writeGroup(cube, key, open));
    }
    *this = BitmapLoader(folder_, memory_);
    return {};
}

// Takes the blocks of one group from all runs. Those of later runs replace those of earlier ones.
Result<void> BitmapLoader::writeGroup(CubeFile& cube, const GroupKey& key, std::vector<Run*>& open) {
    GroupRow row;
    std::vector<std::uint8_t> copies;  // a run that lies in a file forgets its data when it goes on
    // The row's spans point into copies, so it must not grow beyond this. A run has at most 8
    // blocks of a group with 1,792 bytes each: three open runs need no more than 43,008 bytes.
    copies.reserve(spilled_.empty() ? 0 : open.size() * GroupBlocks * BlockBytes);
    std::vector<Run*> left;
    for (Run* run : open) {
        bool hasMore = true;
        while (hasMore && run->entry().group == key) {
            const Entry& entry = run->entry();
            std::span<const std::uint8_t> data(entry.data, entry.length);
            if (!spilled_.empty()) {
                copies.insert(copies.end(), data.begin(), data.end());
                data = std::span(copies).last(data.size());
            }
            row.set(entry.block, {entry.status, entry.firstByte, entry.lastByte, data});
            hasMore = TRY(run->next());
        }
        if (hasMore) left.push_back(run);
    }
    open = std::move(left);
    return cube.putGroup(key, row);
}

}  // namespace cubestore
