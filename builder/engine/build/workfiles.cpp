/*
 * Manages the temporary files of record sets: where they lie, what they are called and how they
 * are written and read. On first use a locked folder is made for this process below each work
 * directory; next() then deals out paths among these folders in turn, and find() collects the
 * parts of a set from all of them. Writer and reader share one head, built from the record's size
 * and number of keys, so a file of another format is refused. The locks also tell clean() which
 * folders still have a living owner.
 */
#include "builder/engine/build/workfiles.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <filesystem>

#include "builder/engine/session/message.h"
#include "builder/engine/session/paths.h"
#include "builder/language/preferences.h"
#include "platform/result.h"

namespace engine {
namespace {

constexpr std::size_t PartBuffer = 1 << 20;

std::string headOf(const WorkFormat& format) {
    char text[32];
    // The length is given because the text contains zero bytes. A record of 32 bytes with two keys
    // gets a head of 6 + 14 + 2 * 19 = 58 bytes, the keys at places 0 and 4.
    std::string head("PK  \0\0", 6);
    std::snprintf(text, sizeof text, "SORT1%6.6zu%3.3zu", format.record, format.keys);
    head += text;
    for (std::size_t key = 0; key < format.keys; ++key) {
        std::snprintf(text, sizeof text, "SORT2a%6.6zui%6.6d", key * 4, 4);
        head += text;
    }
    return head;
}

// "0X12AB", perhaps with "_" behind it
bool isWorkFolder(const std::string& name) {
    constexpr std::size_t Length = 6;
    // The first character that is no capital hexadecimal digit must stand right behind the fourth
    // digit, or be missing if the name ends there. "0X12AB" and "0X12AB__" pass; "0X12ABC" and
    // "0X12AB_1" do not.
    return name.size() >= Length && name.starts_with("0X") &&
           name.find_first_not_of("0123456789ABCDEF", 2) == (name.size() == Length ? name.npos : Length) &&
           name.find_first_not_of('_', Length) == name.npos;
}

// Folders of processes that are gone. Files for a bulk loader are left to it.
void removeForgotten(const std::string& directory) {
    std::error_code ignored;
    for (const auto& entry : std::filesystem::directory_iterator(directory, ignored)) {
        const std::string folder = entry.path();
        // The directory belongs to the user, so whatever does not look like a work folder is left
        // alone.
        if (!isWorkFolder(fileNameOf(folder)) || !entry.is_directory(ignored)) continue;
        // A living process holds this lock, so getting it means that the folder was left behind.
        // It is kept until the folder is removed: a process that wants the same name meanwhile
        // finds it locked and goes on to another.
        const FileLock lock = FileLock::existing(folder);
        const auto isForLoader = [](const auto& file) {
            return file.path().string().find(".pdp.") != std::string::npos;
        };
        if (lock && std::ranges::none_of(std::filesystem::directory_iterator(folder, ignored), isForLoader))
            std::filesystem::remove_all(folder, ignored);
    }
}

}  // namespace

WorkDirectories::~WorkDirectories() {
    std::error_code ignored;
    if (keep_) return;
    // The locks are released after this body, so the folders are still locked while they are
    // removed.
    for (const std::string& folder : folders_) std::filesystem::remove_all(folder, ignored);
}

Outcome WorkDirectories::directories(std::vector<std::string>& directories) const {
    const std::string& all = given_.empty() ? language::GetPrefStructPtr()->dataWorkDirectories : given_;
    for (std::size_t begin = 0; begin <= all.size();) {
        // Without a further ";" the piece reaches to the end of the list. "a;b" gives the pieces
        // at 0 and 2; then begin is 4, past the size of 3, and the loop ends.
        const std::size_t end = std::min(all.find(';', begin), all.size());
        std::string directory;
        if (const Outcome error = expandPath(all.substr(begin, end - begin), directory); error != MessageId::None)
            return fail(error);
        begin = end + 1;
        if (!directory.empty()) directories.push_back(directory);
    }
    return MessageId::None;
}

void WorkDirectories::clean() const {
    std::vector<std::string> all;
    if (directories(all) == MessageId::None) std::ranges::for_each(all, removeForgotten);
}

Outcome WorkDirectories::load() {
    std::vector<std::string> all;
    TRY(directories(all));
    for (const std::string& directory : all)
        if (const Outcome error = take(directory); error != MessageId::None) return fail(error);
    // Callers rely on at least one folder after success: next() divides by their number.
    return folders_.empty() ? fail(MessageId::NoWorkDirectories) : MessageId::None;
}

// Makes this process's folder below a directory.
Outcome WorkDirectories::take(const std::string& directory) {
    std::string folder;
    TRY(processWorkFolder(directory, folder));
    for (;;) {
        FileLock lock = FileLock::existing(folder);
        // Taken at once, before another call can change errno.
        const int reason = lock ? 0 : errno;
        // A missing folder is made below and then locked in the next round. A locked one belongs
        // to another process, so the name grows: "0X12AB" becomes "0X12AB_", and that is tried in
        // turn.
        if (reason != EWOULDBLOCK && reason != ENOENT) {
            locks_.push_back(std::move(lock));
            folders_.push_back(folder);
            return MessageId::None;
        }
        // Its name is made of the end of the process's number, so another process can have the same one. And until it
        // was locked, another process could take it for a forgotten one.
        if (reason == EWOULDBLOCK) folder += '_';
        TRY(CreatePathOnly(folder));
    }
}

Outcome WorkDirectories::folders(std::vector<std::string>& folders) {
    const Outcome error = folders_.empty() ? load() : MessageId::None;
    folders = folders_;
    return error;
}

std::string workPartName(const std::string& set, std::size_t part) {
    // Part 0 of "0D" is "0D" itself, part 7 is "0D.007".
    if (part == 0) return set;
    char suffix[32];
    std::snprintf(suffix, sizeof suffix, ".%3.3zu", part);
    return set + suffix;
}

Outcome WorkDirectories::find(const std::string& name, std::vector<std::string>& parts) {
    if (folders_.empty()) TRY(load());
    for (std::size_t number = 0; number <= MostWorkParts; ++number) {
        std::vector<std::string> found;
        // next() spreads the parts over the folders, so each number is looked for in all of them.
        // The same number in two folders is an error, since nothing tells which one belongs to the
        // set.
        for (const std::string& folder : folders_)
            if (const std::string path = folder + "/" + workPartName(name, number);
                std::filesystem::is_regular_file(path))
                found.push_back(path);
        if (found.size() > 1) return fail(MessageId::TemporaryFilePartExists, found[1]);
        // Parts are numbered without gaps, so the first missing number ends the set.
        if (found.empty()) break;
        parts.push_back(found.front());
    }
    return parts.empty() ? fail(MessageId::CannotOpenFile, name, std::string()) : MessageId::None;
}

Outcome WorkDirectories::next(const std::string& name, std::string& path) {
    if (folders_.empty()) TRY(load());
    // Changing the folder with each call spreads the load when the directories are on different
    // disks.
    path = folders_[turn_] + "/" + name;
    turn_ = (turn_ + 1) % folders_.size();
    return MessageId::None;
}

Outcome WorkPartWriter::open(const std::string& path, const WorkFormat& format) {
    path_ = path;
    if (const Outcome error = openForWriting(path, "wb", file_); error != MessageId::None) return fail(error);
    // Must come before the first write, as the buffer of a stream can't be changed safely later.
    std::setvbuf(file_.get(), nullptr, _IOFBF, PartBuffer);
    const std::string head = headOf(format);
    return write(reinterpret_cast<const std::byte*>(head.data()), head.size());
}

Outcome WorkPartWriter::write(const std::byte* bytes, std::size_t size) {
    return std::fwrite(bytes, 1, size, file_.get()) == size ? MessageId::None : fail(MessageId::CannotWriteFile);
}

Outcome WorkPartWriter::close() {
    // Released first, because fclose() ends the stream even when it fails, and file_ would close
    // it a second time.
    return std::fclose(file_.release()) == 0 ? MessageId::None : fail(MessageId::CannotCloseFile);
}

Outcome WorkPartReader::open(const std::string& path, const WorkFormat& format, std::size_t* size) {
    file_.reset(std::fopen(path.c_str(), "rb"));
    if (!file_) {
        return fail(MessageId::CannotOpenFile, path, Message_errno_Text(errno));
    }
    std::setvbuf(file_.get(), nullptr, _IOFBF, PartBuffer);
    const std::string wanted = headOf(format);
    std::string head(wanted.size(), '\0');
    // Success leaves the file at its first record, which skip() and read() count on.
    if (std::fread(head.data(), 1, head.size(), file_.get()) == head.size() && head == wanted) {
        if (size) *size = static_cast<std::size_t>(std::filesystem::file_size(path)) - head.size();
        return MessageId::None;
    }
    return fail(MessageId::TemporaryFileCorrupted, path);
}

Outcome WorkPartReader::skip(std::size_t bytes) {
    return std::fseek(file_.get(), static_cast<long>(bytes), SEEK_CUR) == 0 ? MessageId::None
                                                                            : fail(MessageId::CannotReadDataFile);
}

Outcome WorkPartReader::read(std::byte* bytes, std::size_t size, std::size_t& got) {
    got = std::fread(bytes, 1, size, file_.get());
    // A short count alone is just the end of the file; the stream's error flag tells a failure
    // from it.
    return std::ferror(file_.get()) ? fail(MessageId::CannotReadDataFile) : MessageId::None;
}

}  // namespace engine
