#include "installer/services/archive/extraction.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "installer/services/archive/destination.h"
#include "installer/services/newfile.h"
#include "installer/services/paths.h"

namespace installer::archive {
namespace {

constexpr std::size_t CopyRound = 1 << 18;
constexpr mode_t OwnersRights = 0700;

// What becomes of one entry. Stop: there is no sense in going on.
enum class Fate { Made, WasThere, LeftOut, Skipped, Stop };

class Extraction {
  public:
    Extraction(const std::string& archive, const std::string& folder, const Extracting& how, const Tell& tell)
        : archive_(archive), root_(paths::ensureSlash(folder)), destination_(folder), how_(how), tell_(tell) {}

    Outcome run();

  private:
    bool readAll(Reader& reader);
    std::optional<std::string> nameOf(const Entry& entry);
    Fate extract(Reader& reader, const Entry& entry, const std::string& name);
    Fate makeFolder(const Entry& entry, const Destination::Place& place, const std::string& name);
    Fate makeFile(Reader& reader, const Entry& entry, const Destination::Place& place, const std::string& name);
    Fate makeLink(const Entry& entry, const Destination::Place& place, const std::string& name);
    Fate write(const std::function<Read<std::size_t>(char*, std::size_t)>& read, const Entry& entry,
               const Destination::Place& place, const std::string& name);
    bool keepOld(const Destination::Place& place, const std::string& name);
    void finishFolders();

    Fate skip(Code code, std::vector<std::string> names) {
        tell_({code, std::move(names)});
        return code == Code::Skipped || code == Code::NoAccessGiven ? Fate::Skipped : Fate::LeftOut;
    }
    Fate stop(Code code, const std::string& name, int reason = 0) {
        tell_({code, {name}, reason});
        return Fate::Stop;
    }

    const std::string& archive_;
    const std::string root_;
    Destination destination_;
    const Extracting& how_;
    const Tell& tell_;
    Outcome outcome_;
    const std::unique_ptr<char[]> buffer_ = std::make_unique_for_overwrite<char[]>(CopyRound);
    bool hasStripped_ = false, hasFound_ = false;
    std::vector<std::pair<std::string, Entry>> folders_;  // get their times when all is in them
};

// The entry's name below the destination; nothing when it wasn't asked for.
std::optional<std::string> Extraction::nameOf(const Entry& entry) {
    std::string_view name = entry.name;
    if (name.starts_with('/') && !std::exchange(hasStripped_, true)) tell_({Code::StrippedSlash, {}});
    while (name.starts_with('/') || name.starts_with("./")) name.remove_prefix(name[0] == '/' ? 1 : 2);
    if (!how_.below.empty()) {
        const std::string start = paths::ensureSlash(how_.below);
        if (!name.starts_with(start)) return {};
        name.remove_prefix(start.size());
    }
    if (name.empty()) return {};  // the destination itself
    const bool isWanted = how_.name == "." || name == how_.name || name == paths::ensureSlash(how_.name);
    return isWanted ? std::optional<std::string>(name) : std::nullopt;
}

Fate Extraction::makeFolder(const Entry& entry, const Destination::Place& place, const std::string& name) {
    struct stat found;
    if (!fstatat(place.folder, place.name.c_str(), &found, AT_SYMLINK_NOFOLLOW)) {
        if (S_ISDIR(found.st_mode)) return Fate::WasThere;
        if (S_ISLNK(found.st_mode)) return skip(Code::Skipped, {root_ + name});
        if (!keepOld(place, name)) return stop(Code::NoBackup, root_ + name);
        unlinkat(place.folder, place.name.c_str(), 0);
    }
    if (mkdirat(place.folder, place.name.c_str(), (entry.mode & ACCESSPERMS) | OwnersRights))
        return stop(Code::NoFolder, root_ + name, errno);
    folders_.emplace_back(name, entry);
    return Fate::Made;
}

// False: the file that stands there can't be kept, so it mustn't be replaced.
bool Extraction::keepOld(const Destination::Place& place, const std::string& name) {
    struct stat found;
    if (fstatat(place.folder, place.name.c_str(), &found, AT_SYMLINK_NOFOLLOW)) return true;
    tell_({Code::Replaced, {root_ + name}});
    return !how_.backUp || !S_ISREG(found.st_mode) || how_.backUp(root_ + name);
}

Fate Extraction::write(const std::function<Read<std::size_t>(char*, std::size_t)>& read, const Entry& entry,
                       const Destination::Place& place, const std::string& name) {
    Result<NewFile> file = NewFile::create(place.folder, place.name, entry.mode);
    struct stat folder;
    if (!file && file.error().number == EACCES && !fstatat(place.folder, "", &folder, AT_EMPTY_PATH) &&
        !fchmodat(place.folder, ".", folder.st_mode | OwnersRights, 0))
        file = NewFile::create(place.folder, place.name, entry.mode);
    if (!file && file.error().number == EACCES) return skip(Code::NoAccessGiven, {root_ + name});
    if (!file) return stop(Code::OpenFailed, root_ + name, file.error().number);
    while (true) {
        const Read<std::size_t> count = read(buffer_.get(), CopyRound);
        if (!count) return stop(count.error().code, archive_, count.error().reason);
        if (*count == 0) break;
        if (const Result<void> done = file->write({buffer_.get(), *count}); !done)
            return stop(Code::WriteFailed, root_ + name, done.error().number);
    }
    const timespec times[] = {{entry.time, 0}, {entry.time, 0}};
    if (how_.restoresModes && fchmod(file->descriptor(), entry.mode & ACCESSPERMS))
        tell_({Code::NoMode, {root_ + name}});
    if (how_.restoresTimes && futimens(file->descriptor(), times)) tell_({Code::NoTime, {root_ + name}});
    if (!keepOld(place, name)) return stop(Code::NoBackup, root_ + name);
    if (const Result<void> done = file->replace(); !done)
        return stop(Code::CloseFailed, root_ + name, done.error().number);
    return Fate::Made;
}

// A link to a file that was extracted before. Here it becomes a copy.
Fate Extraction::makeLink(const Entry& entry, const Destination::Place& place, const std::string& name) {
    const std::optional<std::string> target = nameOf({.type = Type::File, .name = entry.target});
    Destination source(root_);
    const Destination::Place from =
        target ? source.find(*target, false) : Destination::Place{Destination::Way::Blocked, -1, {}};
    if (from.way == Destination::Way::Outside) return skip(Code::Skipped, {root_ + name});
    const int file =
        from.folder < 0 ? -1 : openat(from.folder, from.name.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK);
    struct stat found;
    if (file < 0 || fstat(file, &found) || !S_ISREG(found.st_mode)) {
        if (file >= 0) close(file);
        return skip(Code::NoLinkTarget, {root_ + name, entry.target});
    }
    const Fate fate = write(
        [&](char* bytes, std::size_t size) -> Read<std::size_t> {
            const ssize_t count = ::read(file, bytes, size);
            if (count < 0) return platform::fail(Damage{Code::ReadFailed, errno});
            return static_cast<std::size_t>(count);
        },
        entry, place, name);
    close(file);
    return fate;
}

Fate Extraction::makeFile(Reader& reader, const Entry& entry, const Destination::Place& place,
                          const std::string& name) {
    struct stat found;
    if (!fstatat(place.folder, place.name.c_str(), &found, AT_SYMLINK_NOFOLLOW) && S_ISDIR(found.st_mode))
        return skip(Code::FolderInPlace, {root_ + name, root_ + name});
    if (entry.type == Type::HardLink) return makeLink(entry, place, name);
    if (entry.type == Type::File)
        return write([&](char* bytes, std::size_t size) { return reader.read(bytes, size); }, entry, place, name);
    if (!Destination::keepsWithin(name, entry.target)) return skip(Code::Skipped, {root_ + name});
    if (!keepOld(place, name)) return stop(Code::NoBackup, root_ + name);
    if (const Result<void> done = NewFile::link(place.folder, place.name, entry.target); !done)
        return stop(Code::OpenFailed, root_ + name, done.error().number);
    return Fate::Made;
}

Fate Extraction::extract(Reader& reader, const Entry& entry, const std::string& name) {
    const Destination::Place place = destination_.find(name, true);
    if (place.way == Destination::Way::Outside) return skip(Code::Skipped, {root_ + name});
    if (place.way == Destination::Way::Blocked) return stop(Code::NoFolder, root_ + name, errno);
    switch (entry.type) {
        case Type::Folder:
            return makeFolder(entry, place, name);
        case Type::File:
        case Type::HardLink:
        case Type::Link:
            return makeFile(reader, entry, place, name);
        default:
            return stop(Code::WrongType, name);
    }
}

// False: the archive ended early, or nothing more could be written.
bool Extraction::readAll(Reader& reader) {
    bool hasStopped = false;
    while (true) {
        const Read<std::optional<Entry>> entry = reader.next();
        if (!entry) tell_({entry.error().code, {archive_}, entry.error().reason});
        if (!entry || !*entry) return entry && !hasStopped;
        const std::optional<std::string> name = nameOf(**entry);
        if (!name) continue;
        hasFound_ = true;
        const Fate fate = hasStopped ? Fate::LeftOut : extract(reader, **entry, *name);
        hasStopped |= fate == Fate::Stop;
        if (fate == Fate::Skipped) outcome_.isWhole = false;
        if (fate == Fate::Made) tell_({Code::Extracted, {root_ + *name}});
        if (fate != Fate::WasThere) (fate == Fate::Made ? outcome_.made : outcome_.leftOver).push_back(*name);
    }
}

void Extraction::finishFolders() {
    for (auto folder = folders_.rbegin(); folder != folders_.rend(); ++folder) {
        const auto& [name, entry] = *folder;
        const Destination::Place place = destination_.find(name, false);
        const timespec times[] = {{entry.time, 0}, {entry.time, 0}};
        if (place.way != Destination::Way::Open) continue;
        if (how_.restoresTimes && utimensat(place.folder, place.name.c_str(), times, AT_SYMLINK_NOFOLLOW))
            tell_({Code::NoTime, {root_ + name}});
    }
}

Outcome Extraction::run() {
    Read<Reader> reader = Reader::open(archive_, Sums::Checked);
    if (!reader) tell_({reader.error().code, {archive_}, reader.error().reason});
    if (reader && !destination_.isOpen()) tell_({Code::NoFolder, {root_}, errno});
    const bool isRead = reader && destination_.isOpen() && readAll(*reader);
    finishFolders();
    const bool isMissing = isRead && !hasFound_ && how_.name != ".";
    if (isMissing) tell_({Code::NotFound, {how_.name, archive_}});
    if (!isRead) tell_({Code::NotExtracted, {how_.below.empty() ? how_.name : how_.below, archive_}});
    outcome_.isWhole &= isRead && !isMissing;
    return std::move(outcome_);
}

}  // namespace

Outcome extract(const std::string& archive, const std::string& folder, const Extracting& how, const Tell& tell) {
    return Extraction(archive, folder, how, tell).run();
}

}  // namespace installer::archive
