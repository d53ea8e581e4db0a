/*
 * Reads, checks and rewrites the JSON file that holds the directory. Reading and changing both go
 * through readFrom, which reports a missing file as NotPresent and one that can't be read, parsed
 * or accepted by faultOf as Unreadable. A change holds the folder's lock from reading to
 * committing, and its result must pass faultOf again before a file is created. The member names in
 * the macros are the keys in the file, so renaming a member of an entry changes the format.
 */
#include "platform/directory/directoryfile.h"

#include <algorithm>
#include <set>

#include <sys/stat.h>
#include <unistd.h>

#include <nlohmann/json.hpp>

#include "platform/paths/paths.h"
#include "platform/settings/folderlock.h"
#include "platform/settings/settings.h"

namespace platform {

// How each entry is written: by the names of its members.
NLOHMANN_JSON_SERIALIZE_ENUM(SignOnKind, {{SignOnKind::Named, "named"}, {SignOnKind::Basic, "basic"}})
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE_WITH_DEFAULT(DirectoryClass, id, name, description, parent)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE_WITH_DEFAULT(DirectoryUser, id, name, password, certificate, mustChangePassword,
                                                classes)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE_WITH_DEFAULT(DirectoryCube, id, name, description, location, container, password,
                                                database, classes)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE_WITH_DEFAULT(DirectoryDatabase, id, name, description, connection, signOnKind,
                                                classes)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE_WITH_DEFAULT(DirectorySignOn, id, name, description, database, userId, password,
                                                prompt, users, classes)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE_WITH_DEFAULT(DirectoryServer, name, location, numbers)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE_WITH_DEFAULT(DirectoryObject, id, name, type, classes)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE_WITH_DEFAULT(DirectoryNamespace, name, classes, users, cubes, databases, signOns,
                                                objects)
NLOHMANN_DEFINE_TYPE_NON_INTRUSIVE_WITH_DEFAULT(DirectoryContent, defaultNamespace, servers, namespaces)

namespace {

constexpr const char* FileName = "directory.json";

DirectoryFailure unreadable(const std::string& path, const std::string& why) {
    return {DirectoryStatus::Unreadable, "The security directory " + path + " can't be used: " + why};
}

// The set starts with 0, so an id of 0 fails just like a repeated one: with 1, 2, 1 the third
// insertion finds its id taken.
template <class Entries>
bool uniqueIds(const Entries& entries) {
    std::set<std::uint32_t> ids = {0};
    return std::ranges::all_of(entries, [&](const auto& entry) { return ids.insert(entry.id).second; });
}

// Every class must lead up to the one root: who walks the tree relies on it.
bool isTree(const std::vector<DirectoryClass>& classes) {
    // Grows the set of classes that hang on the root until a pass adds nothing. Further passes are
    // needed because a child may be listed before its parent.
    std::set<std::uint32_t> reached = {0};
    for (std::size_t before = 0; before != reached.size();) {
        before = reached.size();
        for (const auto& entry : classes)
            if (reached.contains(entry.parent)) reached.insert(entry.id);
    }
    // Classes 1 (parent 0) and 2 (parent 1) give {0, 1, 2}, which is 2 + 1. Two classes that are
    // each other's parent are never reached, so the sizes differ. The count then refuses a second
    // root; a namespace without classes passes with none.
    return reached.size() == classes.size() + 1 &&
           std::ranges::count(classes, 0U, &DirectoryClass::parent) == (classes.empty() ? 0 : 1);
}

// What is wrong with the content; empty: nothing.
std::string faultOf(const DirectoryContent& content) {
    for (const auto& space : content.namespaces) {
        // Comes before isTree, whose comparison of sizes holds only when the ids are distinct and
        // not 0.
        if (!uniqueIds(space.classes) || !uniqueIds(space.users) || !uniqueIds(space.cubes) ||
            !uniqueIds(space.databases) || !uniqueIds(space.signOns) || !uniqueIds(space.objects))
            return "in namespace \"" + space.name + "\" an id is 0 or stands twice. Give each entry an id of its own.";
        if (!isTree(space.classes)) {
            return "in namespace \"" + space.name +
                   "\" the user classes are no tree. Give one class no parent, and "
                   "each other one a parent that leads up to it.";
        }
    }
    return {};
}

DirectoryResult<DirectoryContent> readFrom(const std::string& path) {
    const auto text = readFile(path);
    if (!text) {
        return fail(text.error().number == ENOENT
                        ? DirectoryFailure{DirectoryStatus::NotPresent, "There is no security directory."}
                        : unreadable(path, text.error().text));
    }
    try {
        // Keys that are left out keep the defaults of entries.h, and an unknown signOnKind reads
        // as "named", the first in its list. Bad syntax and wrong types both throw a
        // json::exception.
        auto content = nlohmann::json::parse(*text).get<DirectoryContent>();
        if (const auto fault = faultOf(content); !fault.empty()) return fail(unreadable(path, fault));
        return content;
    } catch (const nlohmann::json::exception& error) {
        return fail(unreadable(path, error.what()));
    }
}

// The machine's directory when there is one, else the user's.
std::string findFile() {
    // Goes from the last folder to the first, because the machine's comes last. F_OK asks only
    // whether the file exists: a machine's directory that this user may not read is still chosen
    // and then fails, instead of giving way to the user's own.
    auto folders = settingsFolders();
    for (auto folder = folders.rbegin(); folder != folders.rend(); ++folder)
        if (auto path = joinPath(*folder, FileName); ::access(path.c_str(), F_OK) == 0) return path;
    // No file yet: readFrom answers NotPresent for this path, and changeDirectory creates the file
    // there.
    return joinPath(folders.front(), FileName);
}

}  // namespace

TextCipher directoryCipher() {
    return TextCipher("directory");
}

DirectoryResult<DirectoryContent> readDirectory() {
    return readFrom(findFile());
}

// `change` runs at most once, under the lock, and not at all when an earlier step fails. What it
// sets outside needs a starting value.
DirectoryResult<void> changeDirectory(const std::function<void(DirectoryContent&)>& change) {
    if (const auto folder = userSettingsFolder(); !folder) return fail(unreadable(FileName, folder.error().text));
    // Draws the key if there is none yet. `change` may encipher too, and keys.ini has the same lock.
    if (const auto key = directoryCipher().encipher(""); !key) return fail(unreadable(FileName, key.error().text));
    const auto path = findFile();
    const FolderLock lock(splitPath(path).folder);
    if (!lock) return fail(unreadable(path, systemFailure("lock", splitPath(path).folder).text));
    // Read only once the lock is held: otherwise two administrators could start from the same
    // content, and the later commit would undo the earlier one.
    auto content = readFrom(path);
    // Only a missing file may start from empty content. Going on after any other failure would
    // replace a damaged directory with a nearly empty one.
    if (!content && content.error().status != DirectoryStatus::NotPresent) return fail(content.error());
    auto changed = content ? std::move(*content) : DirectoryContent();
    change(changed);
    // A refusal here leaves the present file as it was, since no new one has been created yet.
    if (const auto fault = faultOf(changed); !fault.empty()) return fail(unreadable(path, fault));
    // What is not UTF-8 makes dump() throw; it is replaced instead of lost.
    const auto text = nlohmann::json(changed).dump(2, ' ', false, nlohmann::json::error_handler_t::replace) + "\n";
    auto file = SafeFile::create(path);
    if (!file) return fail(unreadable(path, file.error().text));
    // No content means that the file is new. Its rights are narrowed before the text is written,
    // so the hashes never lie in a file that others can read.
    if (!content && ::fchmod(file->descriptor(), S_IRUSR | S_IWUSR) != 0)
        return fail(unreadable(path, systemFailure("set the rights of", path).text));
    auto done = file->write(text);
    if (done) done = file->commit();
    return done ? DirectoryResult<void>() : fail(unreadable(path, done.error().text));
}

Result<std::string> drawCertificate(DirectoryUser& user) {
    // The id in front finds the user whose hash must fit.
    auto certificate = std::to_string(user.id) + "." + randomSecret();
    // The hash covers the id and the dot too: user 7 gets "7." and the secret, and must present
    // all of it. If hashing fails, TRY returns first and the old certificate stays. Only the entry
    // in memory changes, so storing it takes changeDirectory.
    user.certificate = TRY(hashPassword(certificate));
    return certificate;
}

}  // namespace platform
