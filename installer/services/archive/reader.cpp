#include "installer/services/archive/reader.h"

#include <algorithm>
#include <cerrno>

namespace installer::archive {

Read<Reader> Reader::open(const std::string& path, Sums sums) {
    Result<Unpacker> file = Unpacker::open(path);
    if (!file)
        return platform::fail(
            Damage{file.error().number == ENOENT ? Code::Missing : Code::OpenFailed, file.error().number});
    return Reader(std::move(*file), sums);
}

Read<std::size_t> Reader::read(char* bytes, std::size_t size) {
    const std::size_t wanted = std::min<std::uint64_t>(size, left_);
    const Result<std::size_t> count = wanted ? file_.read(bytes, wanted) : 0;
    if (!count) return platform::fail(Damage{Code::ReadFailed, count.error().number});
    if (*count < wanted) return platform::fail(Damage{Code::ReadFailed, EILSEQ});
    position_ += *count;
    left_ -= *count;
    return *count;
}

Read<void> Reader::skipRest() {
    const std::uint64_t size = left_ + padding_;
    if (const Result<void> done = size ? file_.skip(size) : Result<void>(); !done)
        return platform::fail(Damage{Code::ReadFailed, done.error().number});
    position_ += size;
    left_ = padding_ = 0;
    return {};
}

Read<std::optional<Entry>> Reader::nextHeader() {
    TRY(skipRest());
    RawHeader header;
    left_ = sizeof header;
    start_ = position_;
    TRY(read(reinterpret_cast<char*>(&header), sizeof header));
    // What stands behind may be the rest of an addition that was never completed.
    if (isEmpty(header)) return std::optional<Entry>();
    const std::optional<Entry> entry = parseHeader(header);
    if (!entry) return platform::fail(Damage{Code::NoHeader});
    if (sums_ == Sums::Checked && !hasRightSum(header)) return platform::fail(Damage{Code::WrongSum});
    const bool hasData = entry->type == Type::File || entry->type == Type::LongName || entry->type == Type::LongTarget;
    left_ = hasData ? entry->size : 0;
    padding_ = roundedUp(left_) - left_;
    return entry;
}

Read<std::string> Reader::readName(std::uint64_t size) {
    if (size > LongestName + 1) return platform::fail(Damage{Code::NameTooLong});
    std::string name(size, '\0');
    TRY(read(name.data(), name.size()));
    return std::string(name.c_str());
}

Read<std::optional<Entry>> Reader::next() {
    std::string name, target;
    const std::uint64_t first = position_ + left_ + padding_;
    while (true) {
        std::optional<Entry> entry = TRY(nextHeader());
        if (entry && (entry->type == Type::LongName || entry->type == Type::LongTarget)) {
            (entry->type == Type::LongName ? name : target) = TRY(readName(entry->size));
            continue;
        }
        start_ = first;
        if (entry && !name.empty()) entry->name = name;
        if (entry && !target.empty()) entry->target = target;
        // As all of the installer reads paths: whoever takes the file away again means the same one.
        if (entry) std::ranges::replace(entry->name, '\\', '/');
        if (entry) std::ranges::replace(entry->target, '\\', '/');
        return entry;
    }
}

}  // namespace installer::archive
