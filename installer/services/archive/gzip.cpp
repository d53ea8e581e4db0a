#include "installer/services/archive/gzip.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>

#include "installer/services/newfile.h"
#include "installer/services/paths.h"

namespace installer::archive {
namespace {

constexpr std::size_t BufferSize = 1 << 18;
constexpr int GzipFormat = 16;  // added to the window's size
constexpr int MemoryLevel = 8;
constexpr std::string_view Suffix = ".gz";

std::string outputPath(const std::string& path, const std::string& folder, const std::string& name) {
    return (folder.empty() ? std::string(paths::folder(path)) : paths::ensureSlash(folder)) + name;
}

Result<void> pack(const std::string& source, NewFile& file) {
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> input(std::fopen(source.c_str(), "rbe"), std::fclose);
    if (!input) return platform::fail(platform::systemFailure("open", source));
    Packer packer([&](std::string_view bytes) { return file.write(bytes); }, BestLevel);
    const auto buffer = std::make_unique_for_overwrite<char[]>(BufferSize);
    while (const std::size_t count = std::fread(buffer.get(), 1, BufferSize, input.get()))
        TRY(packer.add({buffer.get(), count}));
    if (std::ferror(input.get())) return platform::fail(platform::systemFailure("read", source));
    return packer.finish();
}

Result<void> unpack(const std::string& source, NewFile& file) {
    Unpacker input = TRY(Unpacker::open(source));
    const auto buffer = std::make_unique_for_overwrite<char[]>(BufferSize);
    while (const std::size_t count = TRY(input.read(buffer.get(), BufferSize))) TRY(file.write({buffer.get(), count}));
    return {};
}

// Writes a file, which appears only when all of it was written.
Result<void> fill(const std::string& target, const std::string& source,
                  Result<void> (*write)(const std::string&, NewFile&)) {
    struct stat status;
    if (stat(source.c_str(), &status)) return platform::fail(platform::systemFailure("open", source));
    NewFile file = TRY(NewFile::create(target, status.st_mode));
    TRY(write(source, file));
    return file.replace();
}

struct Job {
    std::string source, target;
    Code done, replaced, failed, notDeleted;
    bool removesSource;
    Result<void> (*work)(const std::string& source, NewFile& target);
};

bool run(const Job& job, const Tell& tell) {
    if (!access(job.target.c_str(), F_OK)) tell({job.replaced, {job.target}});
    if (const Result<void> done = fill(job.target, job.source, job.work); !done) {
        tell({Code::WriteFailed, {job.target}, done.error().number});
        tell({job.failed, {job.source}});
        return false;
    }
    if (job.removesSource && unlink(job.source.c_str())) tell({job.notDeleted, {job.source}});
    tell({job.done, {job.source, job.target}});
    return true;
}

}  // namespace

Packer::Packer(Write write, int level)
    : write_(std::move(write)), buffer_(std::make_unique_for_overwrite<char[]>(BufferSize)) {
    deflateInit2(&stream_, level, Z_DEFLATED, MAX_WBITS + GzipFormat, MemoryLevel, Z_DEFAULT_STRATEGY);
}

Packer::~Packer() {
    deflateEnd(&stream_);
}

Result<void> Packer::pack(std::string_view bytes, int flush) {
    stream_.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(bytes.data()));
    stream_.avail_in = static_cast<uInt>(bytes.size());
    do {
        stream_.next_out = reinterpret_cast<Bytef*>(buffer_.get());
        stream_.avail_out = BufferSize;
        if (deflate(&stream_, flush) == Z_STREAM_ERROR) return platform::fail(platform::Failure{ENOMEM, "deflate"});
        TRY(write_({buffer_.get(), BufferSize - stream_.avail_out}));
    } while (stream_.avail_out == 0);
    return {};
}

Result<Unpacker> Unpacker::open(const std::string& path) {
    const int descriptor = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
    const gzFile file = descriptor < 0 ? nullptr : gzdopen(descriptor, "rb");
    if (!file) {
        const platform::Failure failure = platform::systemFailure("open", path);
        if (descriptor >= 0) close(descriptor);
        return platform::fail(failure);
    }
    gzbuffer(file, BufferSize);
    return Unpacker(file);
}

Result<std::size_t> Unpacker::read(char* bytes, std::size_t size) {
    const int count = gzread(file_.get(), bytes, static_cast<unsigned>(size));
    int error = Z_OK;
    const char* const text = gzerror(file_.get(), &error);
    if (count >= 0 && (error == Z_OK || error == Z_STREAM_END)) return static_cast<std::size_t>(count);
    return platform::fail(platform::Failure{error == Z_ERRNO ? errno : EILSEQ, text});
}

Result<void> Unpacker::skip(std::uint64_t size) {
    if (gzseek(file_.get(), static_cast<z_off_t>(size), SEEK_CUR) >= 0) return {};
    return platform::fail(platform::Failure{EILSEQ, "seek"});
}

bool packFile(const std::string& path, const std::string& folder, const Tell& tell) {
    if (path.ends_with(Suffix)) {
        tell({Code::HasSuffix, {path, std::string(Suffix)}});
        tell({Code::PackedNotOpened, {path}});
        return false;
    }
    const std::string target = outputPath(path, folder, std::string(paths::fileName(path)).append(Suffix));
    return run({path, target, Code::Packed, Code::PackedReplaced, Code::NotPacked, Code::PackedNotDeleted, true, pack},
               tell);
}

bool unpackFile(const std::string& path, const std::string& folder, bool removesPacked, const Tell& tell) {
    std::string name(paths::fileName(path));
    Result<Unpacker> packed = Unpacker::open(path);
    const bool hasSuffix = name.ends_with(Suffix) && name.size() > Suffix.size();
    if (!packed || !hasSuffix || !packed->isPacked()) {
        tell({!packed     ? Code::OpenFailed
              : hasSuffix ? Code::UnpackFailed
                          : Code::WrongSuffix,
              {path},
              packed ? 0 : packed.error().number});
        tell({Code::PackedNotOpened, {path}});
        return false;
    }
    name.resize(name.size() - Suffix.size());
    return run({path, outputPath(path, folder, name), Code::Unpacked, Code::PackedReplaced, Code::NotUnpacked,
                Code::UnpackedNotDeleted, removesPacked, unpack},
               tell);
}

}  // namespace installer::archive
