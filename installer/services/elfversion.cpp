#include "installer/services/elfversion.h"

#include <elf.h>
#include <fcntl.h>
#include <unistd.h>

#include <cstring>
#include <string_view>

namespace installer {
namespace {

constexpr char SectionName[] = ".mirvane.version";

// A file of which any part may be missing.
class Reader {
  public:
    explicit Reader(const std::string& path) : descriptor_(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK)) {}
    ~Reader() {
        if (descriptor_ >= 0) close(descriptor_);
    }
    Reader(const Reader&) = delete;

    template <class Record>
    bool read(std::uint64_t offset, Record& record) const {
        return offset <= INT64_MAX && pread(descriptor_, &record, sizeof record, static_cast<off_t>(offset)) ==
                                          static_cast<ssize_t>(sizeof record);
    }

  private:
    int descriptor_;
};

}  // namespace

std::optional<ElfVersion> elfVersion(const std::string& path) {
    const Reader file(path);
    Elf64_Ehdr header;
    if (!file.read(0, header) || std::memcmp(header.e_ident, ELFMAG, SELFMAG) ||
        header.e_ident[EI_CLASS] != ELFCLASS64 || header.e_ident[EI_DATA] != ELFDATA2LSB)
        return {};
    const auto section = [&](std::size_t index, Elf64_Shdr& found) {
        return file.read(header.e_shoff + index * sizeof found, found);
    };
    Elf64_Shdr names, candidate;
    if (!section(header.e_shstrndx, names)) return {};
    for (std::size_t index = 0; index < header.e_shnum && section(index, candidate); ++index) {
        char name[sizeof SectionName];
        ElfVersion version;
        if (file.read(names.sh_offset + candidate.sh_name, name) && !std::memcmp(name, SectionName, sizeof name))
            return candidate.sh_size >= sizeof version && file.read(candidate.sh_offset, version)
                       ? std::optional(version)
                       : std::nullopt;
    }
    return {};
}

}  // namespace installer
