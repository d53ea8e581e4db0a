// A compound file is sectors behind a header of 512 bytes. A table (FAT) has for each sector the next one of its
// stream. Streams below 4096 bytes lie in smaller sectors within the root entry's stream, with a table of their own.
//
//   header      at 30 sector size as a power of 2 u16; u32: 48 directory, 60 small table, 68 table of the table, and
//               from 76 on the first 109 sectors of the table
//   directory   128 bytes each: name UTF-16, its size with the zero at 64 u16, 116 first sector u32, 120 size u32
#include "builder/access/compoundfile.h"

#include <vector>

#include "builder/access/bytes.h"

namespace tables {
namespace {

constexpr std::size_t HeaderSize = 512, EntrySize = 128, NameSize = 64, SectorsInHeader = 109;
constexpr std::uint32_t LastSector = 0xFFFFFFFA, SmallStream = 4096, SmallSector = 64;
constexpr std::string_view Magic = "\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1";

class CompoundFile {
  public:
    explicit CompoundFile(std::string_view file) : file_(file) {
        const auto power = valueAt<std::uint16_t>(file, 30);
        sectorSize_ = power == 12 ? 4096 : 512;
        readTable();
        directory_ = chain(valueAt<std::uint32_t>(file, 48));
        rootStream_ = chain(valueAt<std::uint32_t>(directory_, 116));
        smallTable_ = chain(valueAt<std::uint32_t>(file, 60));
    }

    std::optional<std::string> stream(std::string_view name) const {
        for (std::size_t at = 0; at + EntrySize <= directory_.size(); at += EntrySize) {
            const std::string_view entry = std::string_view(directory_).substr(at, EntrySize);
            if (nameOf(entry) != name) continue;
            const auto first = valueAt<std::uint32_t>(entry, 116), size = valueAt<std::uint32_t>(entry, 120);
            std::string content = size < SmallStream ? smallChain(first) : chain(first);
            if (content.size() < size) return {};
            content.resize(size);
            return content;
        }
        return {};
    }

  private:
    std::string_view sector(std::uint32_t index) const {
        return part(file_, HeaderSize + std::size_t{index} * sectorSize_, sectorSize_);
    }

    void readTable() {
        std::vector<std::uint32_t> sectors;
        for (std::size_t i = 0; i < SectorsInHeader; ++i) sectors.push_back(valueAt<std::uint32_t>(file_, 76 + i * 4));
        const std::size_t most = file_.size() / sectorSize_ + 1;  // a chain that is longer runs in a circle
        auto more = valueAt<std::uint32_t>(file_, 68);
        for (std::size_t count = 0; more < LastSector && count < most; ++count) {
            const std::string_view list = sector(more);
            for (std::size_t at = 0; at + 8 <= sectorSize_; at += 4)
                sectors.push_back(valueAt<std::uint32_t>(list, at));
            more = valueAt<std::uint32_t>(list, sectorSize_ - 4);
            if (list.empty()) break;
        }
        for (const std::uint32_t index : sectors)
            if (index < LastSector && table_.size() <= file_.size()) table_ += sector(index);
    }
    std::string chain(std::uint32_t index) const {
        std::string content;
        while (index < LastSector && content.size() <= file_.size()) {
            const std::string_view bytes = sector(index);
            if (bytes.empty()) break;
            content += bytes;
            index = std::size_t{index} * 4 < table_.size() ? valueAt<std::uint32_t>(table_, std::size_t{index} * 4)
                                                           : LastSector;
        }
        return content;
    }
    std::string smallChain(std::uint32_t index) const {
        std::string content;
        while (index < LastSector && content.size() < SmallStream) {
            const std::string_view bytes = part(rootStream_, std::size_t{index} * SmallSector, SmallSector);
            if (bytes.empty()) break;
            content += bytes;
            index = std::size_t{index} * 4 < smallTable_.size()
                        ? valueAt<std::uint32_t>(smallTable_, std::size_t{index} * 4)
                        : LastSector;
        }
        return content;
    }
    static std::string nameOf(std::string_view entry) {
        std::string name;
        for (std::size_t at = 0; at + 2 < valueAt<std::uint16_t>(entry, NameSize) && at < NameSize; at += 2)
            name += entry[at];
        return name;
    }

    std::string_view file_;
    std::size_t sectorSize_ = 512;
    std::string table_, directory_, rootStream_, smallTable_;
};

}  // namespace

std::optional<std::string> compoundStream(std::string_view file, std::initializer_list<std::string_view> names) {
    if (!file.starts_with(Magic) || file.size() < HeaderSize) return {};
    const CompoundFile compound(file);
    for (const std::string_view name : names)
        if (auto content = compound.stream(name)) return content;
    return {};
}

}  // namespace tables
