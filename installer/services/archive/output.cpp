#include "installer/services/archive/output.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "installer/services/archive/reader.h"
#include "installer/services/newfile.h"

namespace installer::archive {
namespace {

constexpr mode_t ArchiveMode = 0666;
constexpr std::size_t CopyRound = 1 << 18;

class NewArchive : public Output {
  public:
    explicit NewArchive(NewFile file) : file_(std::move(file)) {}
    Result<void> write(std::string_view bytes) override { return file_.write(bytes); }
    Result<void> finish() override { return file_.replace(); }
    int descriptor() const override { return file_.descriptor(); }

  private:
    NewFile file_;
};

// Keeps the first bytes back, as the old end of the archive stands in their place.
class Addition : public Output {
  public:
    Addition(int descriptor, std::uint64_t start, std::size_t kept)
        : descriptor_(descriptor), start_(start), kept_(kept), oldSize_(lseek(descriptor, 0, SEEK_END)) {}
    ~Addition() override {
        if (!isFinished_) (void)!ftruncate(descriptor_, oldSize_);
        close(descriptor_);
    }
    Addition(const Addition&) = delete;

    Result<void> write(std::string_view bytes) override {
        const std::size_t toKeep = std::min(kept_ - first_.size(), bytes.size());
        first_ += bytes.substr(0, toKeep);
        bytes.remove_prefix(toKeep);
        if (bytes.empty()) return {};
        // The byte behind them goes at last. Until then the file doesn't end as a whole packed archive does, or what a
        // killed run has left would be taken for one, and all that is added later be lost.
        const std::uint64_t place = start_ + kept_ + behind_;
        TRY(writeAt(place + bytes.size(), std::string_view("", 1)));
        TRY(writeAt(place, bytes));
        behind_ += bytes.size();
        return {};
    }

    // From the last block on, so that the archive ends where it did until the first one is there.
    Result<void> finish() override {
        for (std::size_t end = first_.size(); end > 0;) {
            const std::size_t begin = (end - 1) / BlockSize * BlockSize;
            TRY(writeAt(start_ + begin, std::string_view(first_).substr(begin, end - begin)));
            end = begin;
        }
        isFinished_ = true;
        (void)!ftruncate(descriptor_, static_cast<off_t>(start_ + first_.size() + behind_));
        return {};
    }
    int descriptor() const override { return descriptor_; }

  private:
    Result<void> writeAt(std::uint64_t offset, std::string_view bytes) {
        while (!bytes.empty()) {
            const ssize_t written = pwrite(descriptor_, bytes.data(), bytes.size(), static_cast<off_t>(offset));
            if (written < 0 && errno == EINTR) continue;
            if (written <= 0) return platform::fail(platform::systemFailure("write", "the archive"));
            offset += written;
            bytes.remove_prefix(written);
        }
        return {};
    }

    int descriptor_;
    std::uint64_t start_;
    std::size_t kept_;
    off_t oldSize_;
    std::string first_;
    std::uint64_t behind_ = 0;
    bool isFinished_ = false;
};

bool endsWithPackedEnd(int descriptor) {
    const std::string& end = packedEnd();
    std::string last(end.size(), '\0');
    const off_t size = lseek(descriptor, 0, SEEK_END);
    return size >= static_cast<off_t>(end.size()) &&
           pread(descriptor, last.data(), last.size(), size - static_cast<off_t>(end.size())) ==
               static_cast<ssize_t>(last.size()) &&
           last == end;
}

platform::Failure failureOf(const Damage& damage) {
    return {damage.reason ? damage.reason : EILSEQ, "the archive"};
}

// Where the end of an archive begins, unpacked.
Result<std::uint64_t> endOf(const std::string& path) {
    Read<Reader> reader = Reader::open(path, Sums::Ignored);
    while (reader) {
        const Read<std::optional<Entry>> entry = reader->next();
        if (!entry) return platform::fail(failureOf(entry.error()));
        if (!*entry) return reader->start();
    }
    return platform::fail(failureOf(reader.error()));
}

// Packs an archive of another program again, with an end on its own.
Result<void> packAgain(const std::string& path) {
    std::uint64_t left = TRY(endOf(path));
    Unpacker old = TRY(Unpacker::open(path));
    NewFile file = TRY(NewFile::create(path, ArchiveMode));
    Packer packer([&](std::string_view bytes) { return file.write(bytes); }, StandardLevel);
    const auto buffer = std::make_unique_for_overwrite<char[]>(CopyRound);
    while (left > 0) {
        const std::size_t count = TRY(old.read(buffer.get(), std::min<std::uint64_t>(left, CopyRound)));
        if (count == 0) return platform::fail(platform::Failure{EILSEQ, path});
        TRY(packer.add({buffer.get(), count}));
        left -= count;
    }
    TRY(packer.finish());
    TRY(file.write(packedEnd()));
    return file.replace();
}

}  // namespace

const std::string& packedEnd() {
    static const std::string end = [] {
        std::string bytes;
        Packer packer(
            [&](std::string_view packed) {
                bytes += packed;
                return Result<void>();
            },
            StandardLevel);
        (void)packer.add(std::string(2 * BlockSize, '\0'));
        (void)packer.finish();
        return bytes;
    }();
    return end;
}

Result<std::unique_ptr<Output>> newArchive(const std::string& path) {
    return std::make_unique<NewArchive>(TRY(NewFile::create(path, ArchiveMode)));
}

Result<std::unique_ptr<Output>> behindArchive(const std::string& path, bool packed) {
    constexpr int Flags = O_RDWR | O_CLOEXEC | O_NOFOLLOW;
    int descriptor = open(path.c_str(), Flags);
    if (descriptor >= 0 && packed && !endsWithPackedEnd(descriptor)) {
        close(std::exchange(descriptor, -1));
        TRY(packAgain(path));
        descriptor = open(path.c_str(), Flags);
    }
    if (descriptor < 0) return platform::fail(platform::systemFailure("open", path));
    const std::size_t kept = packed ? packedEnd().size() : 2 * BlockSize;
    const Result<std::uint64_t> start =
        packed ? Result<std::uint64_t>(lseek(descriptor, 0, SEEK_END) - kept) : endOf(path);
    if (start) return std::make_unique<Addition>(descriptor, *start, kept);
    close(descriptor);
    return platform::fail(start.error());
}

}  // namespace installer::archive
