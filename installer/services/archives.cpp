#include "installer/services/archives.h"

#include <unistd.h>

#include <algorithm>

#include "installer/services/archive/extraction.h"
#include "installer/services/archive/gzip.h"
#include "installer/services/archive/writer.h"
#include "installer/services/helpers.h"
#include "installer/services/machine.h"
#include "installer/services/paths.h"

namespace installer {
namespace {

using archive::Code;

struct MessageText {
    Code code;
    const char* key;
    Entry entry = Entry::Message;  // what goes wrong with an archive has its own words for it
};
constexpr MessageText MessageTexts[] = {
    {Code::StrippedSlash, "IDS_MSG_TAR_STRIP_LEAD_SLASH"},
    {Code::IsArchive, "IDS_MSG_TAR_IS_ARCHIVE"},
    {Code::ArchiveReplaced, "IDS_WARN_TAR_OVERWRITE_TARFILE"},
    {Code::Replaced, "IDS_WARN_TAR_OVERWRITE_FILE"},
    {Code::NoMode, "IDS_WARN_TAR_RESTORE_MODE"},
    {Code::NoTime, "IDS_WARN_TAR_RESTORE_TIMESTAMP"},
    {Code::Skipped, "IDS_WARN_TAR_INSUF_PRIV"},
    {Code::FolderInPlace, "IDS_WARN_TAR_NO_EXTRACT"},
    {Code::NoAccessGiven, "IDS_WARN_TAR_PERMMODIFY_FAIL"},
    {Code::NoLinkTarget, "IDS_WARN_TAR_CANNOT_LINK"},
    {Code::NotOpened, "IDS_ERR_TAR_OPEN_TAR_FAIL"},
    {Code::NotClosed, "IDS_ERR_TAR_CLOSE_TAR_FAIL"},
    {Code::NotAdded, "IDS_ERR_TAR_ADD_FAIL"},
    {Code::NotExtracted, "IDS_ERR_TAR_EXTRACT_FAIL"},
    {Code::NotFound, "IDS_ERR_TAR_EXT_FAIL_FILE_DNE"},
    {Code::NoHeader, "IDS_ERR_TAR_NOT_USTAR"},
    {Code::NotListed, "IDS_ERR_TAR_LIST_ENTRIES_FAIL"},

    {Code::SizeTooLarge, "IDS_ERR_TAR_TOO_LARGE", Entry::Error},
    {Code::Missing, "IDS_ERR_FILE_DNE", Entry::Error},
    {Code::NameTooLong, "IDS_ERR_TAR_NAME_TOO_LONG", Entry::Error},
    {Code::WrongType, "IDS_ERR_TAR_WRONG_TYPE", Entry::Error},
    {Code::WrongSum, "IDS_ERR_TAR_DAMAGED", Entry::Error},
    {Code::NoBackup, "IDS_ERR_BACKUPFILE_FAIL", Entry::Error},
    {Code::ReadFailed, "IDS_ERR_READ_FAIL", Entry::SystemError},
    {Code::WriteFailed, "IDS_ERR_WRITE_FAIL", Entry::SystemError},
    {Code::OpenFailed, "IDS_ERR_OPEN_FAIL", Entry::SystemError},
    {Code::CloseFailed, "IDS_ERR_CLOSE_FAIL", Entry::SystemError},
    {Code::NoFolder, "IDS_ERR_CREATE_DIR", Entry::SystemError},

    {Code::Packed, "IDS_MSG_ZIP_COMP_SUCCESS"},
    {Code::Unpacked, "IDS_MSG_ZIP_DECOMP_SUCCESS"},
    {Code::PackedReplaced, "IDS_WARN_ZIP_FILE_OVERWRITE"},
    {Code::PackedNotDeleted, "IDS_WARN_ZIP_COMP_FILE_NOT_DEL"},
    {Code::UnpackedNotDeleted, "IDS_WARN_ZIP_DECOMP_FILE_NOT_DEL"},
    {Code::PackedNotOpened, "IDS_ERR_ZIP_OPEN_FAIL", Entry::Error},
    {Code::NotPacked, "IDS_ERR_ZIP_COMPRESS_FAIL", Entry::Error},
    {Code::NotUnpacked, "IDS_ERR_ZIP_DECOMPRESS_FAIL", Entry::Error},
    {Code::WrongSuffix, "IDS_ERR_ZIP_NO_SUFFIX", Entry::Error},
    {Code::HasSuffix, "IDS_ERR_ZIP_HAS_SUFFIX", Entry::Error},
    {Code::UnpackFailed, "IDS_ERR_ZIP_DAMAGED", Entry::Error},
};

}  // namespace

void Archives::log(Entry entry, const char* key, Values values) const {
    machine_.log.write(Unit::Others, entry, machine_.texts.format(key, values));
}

archive::Tell Archives::teller() const {
    return [this](const archive::Message& message) {
        const auto* const text = std::ranges::find(MessageTexts, message.code, &MessageText::code);
        if (text == std::end(MessageTexts)) return;
        std::vector<Value> values(message.names.begin(), message.names.end());
        if (text->entry == Entry::SystemError) values.emplace_back(errorText(machine_, message.reason));
        machine_.log.write(Unit::Others, text->entry, format(machine_.texts.text(text->key), values));
    };
}

// Where an archive is written: a relative path lies in "zipfiles". "" when there is no such folder.
std::string Archives::target(const std::string& archive) const {
    const Files& files = machine_.files;
    const std::string folder = files.isPathAbsolute(archive) ? "" : "zipfiles";
    const std::string path = files.fullPath(archive, folder).value_or("");
    return path.empty() || !files.makeFolder(files.pathPart(path)) ? "" : path;
}

bool Archives::create(const std::string& archive, std::vector<std::string>& paths, bool packed) const {
    const std::string path = target(archive);
    const archive::Tell tell = teller();
    const auto writer = path.empty() ? nullptr : archive::Writer::open(path, packed, false, tell);
    if (!writer) return false;
    std::vector<std::string> left;
    for (const std::string& entry : paths)
        if (const Result<std::string> full = machine_.files.fullPath(entry);
            !full ||
            !writer->add(machine_.files.fileNamePart(*full), machine_.files.pathPart(*full), {.recursive = false}))
            left.push_back(entry);
    if (!writer->close()) return false;
    paths = std::move(left);
    log(Entry::Message, "IDS_MSG_TAR_CREATE_SUCCESS", {archive});
    return true;
}

bool Archives::createFromPath(const std::string& archive, const std::string& path, const std::string& folder,
                              bool packed) const {
    const std::string file = machine_.files.fullPath(archive).value_or("");
    const archive::Tell tell = teller();
    const auto writer = file.empty() ? nullptr : archive::Writer::open(file, packed, false, tell);
    const bool isAdded = writer && writer->add(path, folder, {});
    const bool isWhole = writer && writer->close() && isAdded;
    if (isWhole)
        log(Entry::Message, "IDS_MSG_TAR_CREATE_SUCCESS", {file});
    else
        log(Entry::Error, "IDS_ERR_TAR_CREATE_FAIL", {file});
    return isWhole;
}

bool Archives::append(const std::string& archive, const std::string& name, const std::string& folder,
                      bool keepsAbsoluteNames, bool packed) const {
    const std::string path = target(archive);
    const archive::Tell tell = teller();
    const auto writer = path.empty() ? nullptr : archive::Writer::open(path, packed, true, tell);
    const bool isAdded =
        writer && writer->add(name, folder, {.recursive = false, .keepsAbsoluteNames = keepsAbsoluteNames});
    const bool isWhole = isAdded && writer->close();
    if (isWhole)
        log(Entry::Message, "IDS_MSG_TAR_APPEND_SUCCESS", {name, archive});
    else
        log(Entry::Error, "IDS_ERR_TAR_APPEND_FAIL", {name, archive});
    return isWhole;
}

// False: the archive can't be read to its end.
bool Archives::forEach(const std::string& archive, const std::function<void(const archive::Entry&)>& visit) const {
    const std::string path = machine_.files.fullPath(archive).value_or("");
    if (path.empty()) return false;
    const archive::Tell tell = teller();
    archive::Read<archive::Reader> reader = archive::Reader::open(path, archive::Sums::Ignored);
    archive::Damage damage;
    while (reader) {
        const archive::Read<std::optional<archive::Entry>> entry = reader->next();
        if (entry && !*entry) return true;
        if (!entry)
            reader = platform::fail(entry.error());
        else
            visit(**entry);
    }
    damage = reader.error();
    tell({damage.code, {path}, damage.reason});
    tell({Code::NotListed, {path}});
    return false;
}

bool Archives::list(const std::string& archive, std::vector<std::string>& lines, ListedKinds kinds,
                    bool verbose) const {
    std::vector<std::string> found;
    const bool isListed = forEach(archive, [&](const archive::Entry& entry) {
        const bool isFolder = entry.type == archive::Type::Folder;
        if (kinds == (isFolder ? ListedKinds::Files : ListedKinds::Folders)) return;
        found.push_back(verbose ? archive::verboseLine(entry) : entry.name);
    });
    lines = isListed ? std::move(found) : std::vector<std::string>();
    if (isListed) log(Entry::Message, "IDS_MSG_TAR_GETLISTING_SUCCESS", {archive});
    return isListed;
}

std::map<std::string, std::uint64_t> Archives::entrySizes(const std::string& archive) const {
    std::map<std::string, std::uint64_t> sizes;
    const bool isListed = forEach(archive, [&](const archive::Entry& entry) {
        if (entry.type != archive::Type::Folder) sizes[entry.name] = entry.size;
    });
    return isListed ? sizes : std::map<std::string, std::uint64_t>();
}

bool Archives::backUp(const std::string& path) const {
    const Files& files = machine_.files;
    const RunFacts& run = machine_.run;
    if (run.backupFolder.empty()) return false;
    const std::string location = run.installLocation.empty() ? "/" : files.ensureTrailingSlash(run.installLocation);
    const std::string below = path.substr(path.starts_with(location) ? location.size() : 1);
    const std::string backup = files.ensureTrailingSlash(run.backupFolder) + below;
    if (!access(backup.c_str(), F_OK)) return true;
    // The old file itself, which stays in its place until the new one takes it; another disk gets a copy.
    return files.makeFolder(files.pathPart(backup)) &&
           (!link(path.c_str(), backup.c_str()) || files.copy(path, backup).has_value());
}

Extracted Archives::extract(const std::string& archive, const std::string& folder, const Extraction& how) const {
    const std::string path = machine_.files.fullPath(archive).value_or("");
    const std::string target =
        machine_.files.fullPath(folder.empty() ? machine_.run.extractionFolder : folder).value_or("");
    if (path.empty() || target.empty() || !machine_.files.makeFolder(target)) return {};
    archive::Extracting extracting{.below = how.below};
    if (how.backUp) extracting.backUp = [this](const std::string& file) { return backUp(file); };
    archive::Outcome outcome = archive::extract(path, target, extracting, teller());
    for (const std::string& name : outcome.made) log(Entry::Message, "IDS_MSG_TAR_EXTRACT_SUCCESS", {name});
    return {outcome.isWhole, std::move(outcome.made), std::move(outcome.leftOver)};
}

bool Archives::extractEntry(const std::string& archive, const std::string& name, const std::string& folder,
                            const EntryExtraction& how) const {
    const std::string path = machine_.files.fullPath(archive).value_or("");
    const std::string target =
        folder.empty() ? machine_.files.currentFolder().value_or("") : machine_.files.fullPath(folder).value_or("");
    if (path.empty() || target.empty() || !machine_.files.makeFolder(target)) return false;
    archive::Extracting extracting{
        .name = name, .restoresTimes = how.restoresTimes, .restoresModes = how.restoresModes};
    if (how.backUp) extracting.backUp = [this](const std::string& file) { return backUp(file); };
    const archive::Outcome outcome = archive::extract(path, target, extracting, teller());
    const bool isExtracted = outcome.isWhole && outcome.leftOver.empty();
    if (isExtracted) log(Entry::Message, "IDS_MSG_TAR_EXTRACT_SUCCESS", {name});
    return isExtracted;
}

bool Archives::compressFile(const std::string& path, const std::string& folder) const {
    const Result<std::string> full = machine_.files.fullPath(path);
    return full && (folder.empty() || machine_.files.makeFolder(folder)) &&
           archive::packFile(*full, paths::withSlashes(folder), teller());
}

bool Archives::decompressFile(const std::string& path, const std::string& folder, bool removesPacked) const {
    const Result<std::string> full = machine_.files.fullPath(path);
    return full && (folder.empty() || machine_.files.makeFolder(folder)) &&
           archive::unpackFile(*full, paths::withSlashes(folder), removesPacked, teller());
}

}  // namespace installer
