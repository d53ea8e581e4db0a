#include "installer/services/archive/header.h"

#include <algorithm>
#include <cstddef>
#include <cstdio>
#include <cstring>
#include <span>

namespace installer::archive {
namespace {

constexpr char Magic[] = "ustar";
constexpr mode_t AddedRights = 0555;  // whoever unpacks it can read everything
constexpr std::size_t ShortName = sizeof RawHeader::name;

template <std::size_t Size>
void writeNumber(char (&field)[Size], std::uint64_t number) {  // the last byte stays 0
    for (std::size_t at = Size - 1; at > 0; number /= 8) field[--at] = static_cast<char>('0' + number % 8);
}

template <std::size_t Size>
std::string_view textOf(const char (&field)[Size]) {
    return {field, strnlen(field, Size)};
}

template <std::size_t Size>
std::optional<std::uint64_t> numberOf(const char (&field)[Size]) {
    std::string_view digits = textOf(field);
    digits.remove_prefix(std::min(digits.find_first_not_of(' '), digits.size()));
    digits = digits.substr(0, digits.find(' '));
    std::uint64_t number = 0;
    for (const char digit : digits) {
        if (digit < '0' || digit > '7') return {};
        number = number * 8 + static_cast<std::uint64_t>(digit - '0');
    }
    return number;
}

// Each byte as a number of this type. The sum's own place counts as blanks.
template <class Byte>
long sumOf(const RawHeader& header) {
    RawHeader copy = header;
    std::ranges::fill(copy.sum, ' ');
    long sum = 0;
    for (const std::byte byte : std::as_bytes(std::span(&copy, 1))) sum += static_cast<Byte>(byte);
    return sum;
}

RawHeader rawHeader(const Entry& entry, std::string_view name) {
    RawHeader header{};
    std::ranges::copy(name, header.name);
    const bool isName = entry.type == Type::LongName;
    writeNumber(header.mode, isName ? 0 : entry.mode | AddedRights);
    writeNumber(header.owner, 0);
    writeNumber(header.group, 0);
    writeNumber(header.size, entry.size);
    writeNumber(header.time, isName ? 0 : std::max<std::time_t>(entry.time, 0));
    header.type = static_cast<char>(entry.type);
    std::memcpy(header.magic, Magic, sizeof Magic);
    std::ranges::fill(header.version, '0');
    writeNumber(header.deviceMajor, 0);
    writeNumber(header.deviceMinor, 0);
    writeNumber(header.sum, static_cast<std::uint64_t>(sumOf<signed char>(header)));
    return header;
}

std::string_view bytesOf(const RawHeader& header) {
    return {reinterpret_cast<const char*>(&header), sizeof header};
}

}  // namespace

std::string headerBlocks(const Entry& entry) {
    if (entry.name.size() <= ShortName) return std::string(bytesOf(rawHeader(entry, entry.name)));
    const Entry longName{.type = Type::LongName, .name = {}, .size = entry.name.size() + 1};
    std::string blocks(bytesOf(rawHeader(longName, "././@LongLink")));
    blocks += entry.name;
    blocks.resize(BlockSize + roundedUp(longName.size));
    return blocks.append(bytesOf(rawHeader(entry, std::string_view(entry.name).substr(0, ShortName - 1))));
}

std::optional<Entry> parseHeader(const RawHeader& header) {
    const auto mode = numberOf(header.mode), size = numberOf(header.size), time = numberOf(header.time);
    if (std::memcmp(header.magic, Magic, sizeof Magic - 1) || !mode || !size || !time) return {};
    Entry entry{.type = static_cast<Type>(header.type ? header.type : '0'),
                .name = std::string(textOf(header.name)),
                .target = std::string(textOf(header.target)),
                .ownerName = std::string(textOf(header.ownerName)),
                .groupName = std::string(textOf(header.groupName)),
                .mode = static_cast<mode_t>(*mode),
                .size = *size,
                .time = static_cast<std::time_t>(*time)};
    // Others split a long name. Where the magic word ends in a blank, something else stands there.
    if (header.magic[5] == '\0' && header.prefix[0]) entry.name.insert(0, std::string(textOf(header.prefix)) + '/');
    return entry;
}

bool hasRightSum(const RawHeader& header) {
    const auto told = numberOf(header.sum);
    // Programs differ in how they count the bytes of names that aren't English.
    return told && (static_cast<long>(*told) == sumOf<signed char>(header) ||
                    static_cast<long>(*told) == sumOf<unsigned char>(header));
}

bool isEmpty(const RawHeader& header) {
    return header.name[0] == '\0';
}

std::string verboseLine(const Entry& entry) {
    constexpr char Rights[] = "rwxrwxrwx";
    std::string mode(1, entry.type == Type::Folder                                 ? 'd'
                        : entry.type == Type::Link                                 ? 'l'
                        : entry.type == Type::File || entry.type == Type::HardLink ? '-'
                                                                                   : 'u');
    for (int bit = 0; bit < 9; ++bit) mode += entry.mode & (0400 >> bit) ? Rights[bit] : '-';
    std::tm local;
    char time[64], size[32];
    localtime_r(&entry.time, &local);
    std::strftime(time, sizeof time, "%b %d %Y %H:%M", &local);
    std::snprintf(size, sizeof size, "%3llu", static_cast<unsigned long long>(entry.size));
    const auto orZero = [](const std::string& name) { return name.empty() ? "0" : name; };
    std::string line = mode + ' ' + orZero(entry.ownerName) + '/' + orZero(entry.groupName) + ' ' + size + ' ' + time +
                       ' ' + entry.name;
    if (entry.type == Type::HardLink) line += " link to " + entry.target;
    if (entry.type == Type::Link) line += " -> " + entry.target;
    return line;
}

}  // namespace installer::archive
