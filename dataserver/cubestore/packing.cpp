/*
 * Streams a cube file through zstd into a SafeFile, which takes the old file's name only at
 * commit, so an early return leaves the old file where it was. Both ways use a pair of fixed
 * buffers and treat a chunk shorter than the buffer as the last. packCube relies on the lock of
 * the cube it has opened for Update, unpackCube on flock over the packed file; the holder of
 * either lock must outlive the commit.
 */
#include "dataserver/cubestore/packing.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>
#include <zstd.h>

#include <array>
#include <cerrno>
#include <cstring>
#include <memory>
#include <vector>

#include "dataserver/cubestore/cubefile.h"
#include "dataserver/cubestore/storageerror.h"
#include "platform/paths/paths.h"
#include "platform/result.h"

namespace cubestore {

using platform::fail;
using platform::Result;
using platform::SafeFile;

namespace {

constexpr std::array<std::uint8_t, 4> FrameMark{0x28, 0xB5, 0x2F, 0xFD};

class Descriptor {
  public:
    explicit Descriptor(const std::string& path) : number_(::open(path.c_str(), O_RDONLY | O_CLOEXEC)) {}
    Descriptor(const Descriptor&) = delete;
    Descriptor& operator=(const Descriptor&) = delete;
    ~Descriptor() {
        if (number_ >= 0) ::close(number_);
    }
    explicit operator bool() const { return number_ >= 0; }
    int number() const { return number_; }

    // Fewer bytes than asked for: the file's end.
    Result<std::size_t> read(std::span<std::uint8_t> bytes, const std::string& path) const {
        // ::read may give fewer bytes than asked for before the end is reached. Filling the whole
        // span lets callers take a short count for the file's end.
        std::size_t done = 0;
        while (done < bytes.size()) {
            const auto count = ::read(number_, bytes.data() + done, bytes.size() - done);
            if (count < 0 && errno == EINTR) continue;
            if (count < 0) return fail(storageFailure(FileFailed, path, std::strerror(errno)));
            if (count == 0) break;
            done += static_cast<std::size_t>(count);
        }
        return done;
    }

  private:
    int number_;
};

Result<SafeFile> replacement(const std::string& path) {
    return SafeFile::create(path).map_error(
        [&](const platform::Failure& failure) { return storageFailure(WriteProtected, path, failure.text); });
}

// What went wrong while writing: mostly a full disk.
auto writeFailure(const std::string& path) {
    return [&path](const platform::Failure& failure) {
        const bool full = failure.number == ENOSPC || failure.number == EDQUOT || failure.number == EFBIG;
        return storageFailure(FileFailed, path, full ? DiskIsFull : failure.text);
    };
}

}  // namespace

bool isPacked(const std::string& path) {
    std::array<std::uint8_t, 4> start{};
    const Descriptor file(path);
    return file && file.read(start, path) == start.size() && start == FrameMark;
}

Result<void> packCube(const std::string& path) {
    auto cube = CubeFile::open(path, CubeMode::Update);
    if (!cube) {
        if (cube.error().number == Packed) return {};
        return fail(cube.error());
    }
    // Closing this descriptor frees the process's locks on the file, so it stays open until the new file is in place.
    const Descriptor source(path);
    struct stat status {};
    if (!source || ::fstat(source.number(), &status) != 0) return fail(storageFailure(Unreadable, path));
    auto target = TRY(replacement(path));

    const std::unique_ptr<ZSTD_CCtx, decltype(&ZSTD_freeCCtx)> context(ZSTD_createCCtx(), ZSTD_freeCCtx);
    ZSTD_CCtx_setParameter(context.get(), ZSTD_c_checksumFlag, 1);
    // With the size pledged, zstd reports an error at the end of the frame if the bytes fed to it
    // don't add up to it, so a source that changes length meanwhile isn't committed.
    ZSTD_CCtx_setPledgedSrcSize(context.get(), static_cast<unsigned long long>(status.st_size));
    std::vector<std::uint8_t> read(ZSTD_CStreamInSize()), written(ZSTD_CStreamOutSize());
    // A file of exactly two buffers takes three rounds: full, full, and one of 0 bytes that only
    // ends the frame.
    for (bool last = false; !last;) {
        const auto count = TRY(source.read(read, path));
        last = count < read.size();
        ZSTD_inBuffer input{read.data(), count, 0};
        // Before the last chunk it is enough that zstd has taken all input; it may hold some back.
        // In the last round ZSTD_e_end is repeated until it returns 0. Starting at 1 makes that
        // round run even without input.
        for (std::size_t left = 1; last ? left != 0 : input.pos < input.size;) {
            ZSTD_outBuffer output{written.data(), written.size(), 0};
            left = ZSTD_compressStream2(context.get(), &output, &input, last ? ZSTD_e_end : ZSTD_e_continue);
            if (ZSTD_isError(left)) return fail(storageFailure(FileFailed, path, ZSTD_getErrorName(left)));
            TRY(target.write(written.data(), output.pos).map_error(writeFailure(path)));
        }
    }
    return target.commit().map_error(writeFailure(path));
}

Result<void> unpackCube(const std::string& path) {
    const Descriptor source(path);
    if (!source) return fail(storageFailure(Unreadable, path));
    // Several programs may meet a packed cube at once: the first unpacks it, the others wait and find it done.
    while (::flock(source.number(), LOCK_EX) != 0)
        if (errno != EINTR) return fail(storageFailure(InUse, path));
    // Asked by path, not through source: after a wait the path leads to the file another program
    // has put there, while source is still the old one. isPacked closes a descriptor of its own,
    // which doesn't free the flock held through source.
    if (!isPacked(path)) return CubeFile::open(path, CubeMode::Query).map([](const auto&) {});
    auto target = TRY(replacement(path));

    const std::unique_ptr<ZSTD_DCtx, decltype(&ZSTD_freeDCtx)> context(ZSTD_createDCtx(), ZSTD_freeDCtx);
    std::vector<std::uint8_t> read(ZSTD_DStreamInSize()), written(ZSTD_DStreamOutSize());
    std::size_t left = 1;  // 0: the frame is whole and its checksum right
    for (bool last = false; !last;) {
        const auto count = TRY(source.read(read, path));
        last = count < read.size();
        ZSTD_inBuffer input{read.data(), count, 0};
        for (bool more = input.size > 0; more;) {
            if (left == 0) return fail(storageFailure(Damaged, path));  // something follows the frame
            ZSTD_outBuffer output{written.data(), written.size(), 0};
            left = ZSTD_decompressStream(context.get(), &output, &input);
            if (ZSTD_isError(left)) return fail(storageFailure(Damaged, path));
            TRY(target.write(written.data(), output.pos).map_error(writeFailure(path)));
            // Decoded bytes may still wait inside zstd when all input is taken. A full output
            // buffer is the sign of that, so zstd is called again without new input.
            more = input.pos < input.size || (left != 0 && output.pos == output.size);
        }
    }
    // A file that ends in mid-frame leaves the loop without an error from zstd; only left tells.
    if (left != 0) return fail(storageFailure(Damaged, path));
    // Only a cube may take the packed file's place.
    if (const auto cube = CubeFile::open(target.temporaryPath(), CubeMode::Query); !cube)
        return fail(storageFailure(static_cast<StorageError>(cube.error().number), path));
    return target.commit().map_error(writeFailure(path));
}

}  // namespace cubestore
