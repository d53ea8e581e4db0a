// The blocks of an archive.
//
//     header   512 bytes, below
//     data     the file, with zeros up to the next 512 bytes
//     ...
//     end      two blocks of zeros
//
// A name of more than 100 bytes has an entry of its own before its header, of the type 'L': its data are the name. 'K'
// is the same for the target of a link. Numbers are octal digits.
#pragma once

#include <cstdint>
#include <ctime>
#include <optional>
#include <string>
#include <string_view>

#include <sys/types.h>

namespace installer::archive {

inline constexpr std::size_t BlockSize = 512;
inline constexpr std::size_t LongestName = 260;
inline constexpr std::uint64_t LargestFile = 0xFFFFFFFF;

constexpr std::uint64_t roundedUp(std::uint64_t size) {
    return (size + BlockSize - 1) / BlockSize * BlockSize;
}

enum class Type : char { File = '0', HardLink = '1', Link = '2', Folder = '5', LongName = 'L', LongTarget = 'K' };

struct RawHeader {
    char name[100], mode[8], owner[8], group[8], size[12], time[12], sum[8];
    char type;
    char target[100], magic[6], version[2], ownerName[32], groupName[32], deviceMajor[8], deviceMinor[8], prefix[155];
    char padding[12];
};
static_assert(sizeof(RawHeader) == BlockSize);

struct Entry {
    Type type = Type::File;
    std::string name;  // of a folder with "/" at its end
    std::string target{};
    std::string ownerName{}, groupName{};
    mode_t mode = 0;
    std::uint64_t size = 0;
    std::time_t time = 0;
};

// All blocks before the entry's data.
std::string headerBlocks(const Entry& entry);

// Nothing: it's no header of an archive.
std::optional<Entry> parseHeader(const RawHeader& header);
bool hasRightSum(const RawHeader& header);
bool isEmpty(const RawHeader& header);

// "-rwxr-xr-x 0/0   12 Jan 31 2027 09:30 a.txt"
std::string verboseLine(const Entry& entry);

}  // namespace installer::archive
