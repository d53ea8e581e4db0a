/*
 * Reads and changes ini files, each call working on the file anew with nothing kept between calls.
 * The reading methods hand the content to an IniText and take a section's lines or values from it.
 * The writing ones check their arguments, then pass an edit to change(), which runs it on the text
 * and replaces the file as a whole. Readers answer a problem with the fallback or an empty list,
 * writers with a failure.
 */
#include "installer/services/inifiles.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>

#include "installer/services/helpers.h"
#include "installer/services/initext.h"
#include "installer/services/machine.h"
#include "installer/services/newfile.h"
#include "installer/services/paths.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace installer {
namespace {

using platform::Failure;
using platform::trim;

// A break within a name or value would begin a further line in the file, which could read as
// another key or section.
bool breaksLines(std::string_view text) {
    return text.find_first_of("\r\n") != text.npos;
}

}  // namespace

// The texts are joined before the values go in, so the values must fit the places of the whole.
// One "%1" in any of them makes format() take the joined text as numbered.
void IniFiles::log(Entry entry, std::initializer_list<const char*> keys, Values values, Detail detail) const {
    std::string text;
    for (const char* key : keys) text += machine_.texts.text(key);
    machine_.log.write(Unit::Ini, entry, format(text, values), detail);
}

// The key of why a file can't be used.
const char* IniFiles::obstacle(int reason) {
    if (reason == ENOENT || reason == ENOTDIR) return "IDS_MSG_INI_PREFIX_FILE_DNE";
    return reason == EACCES || reason == EPERM || reason == EROFS ? "IDS_MSG_INI_PREFIX_PERMISSION_DENIED" : "";
}

// Logs that a file couldn't be opened or written, and what wasn't done for it.
void IniFiles::logFailure(const std::string& file, const Failure& reason, const char* undone, Values values) const {
    // An empty key means a reason without a text of its own here; the system's words for it are
    // then logged as a separate entry.
    const char* const why = obstacle(reason.number);
    if (!*why)
        machine_.log.write(Unit::Ini, Entry::SystemError,
                           machine_.texts.format("IDS_ERR_WRITE_FAIL", {file, errorText(machine_, reason.number)}));
    log(Entry::Error, {"IDS_MSG_INI_PREFIX_OPENINI_FAIL", why, undone}, values);
}

std::string IniFiles::read(const std::string& file, std::string_view section, std::string_view key,
                           std::string_view fallback) const {
    if (section.empty() || key.empty() || file.empty()) {
        log(Entry::Warning, {"IDS_WARN_INI_PREFIX_INSUFF_INFO", "IDS_MSG_INI_SUFFIX_USE_DEFAULT"}, {fallback});
        return std::string(fallback);
    }
    const Result<std::string> content = platform::readFile(paths::withSlashes(file));
    // A file that can't be read is treated as an empty one, so it ends at the fallback below like
    // a missing section or key.
    const IniText text(content ? *content : "");
    const std::optional<IniText::Section> found = text.section(section);
    if (const std::optional<std::string> value = found ? text.value(*found, key) : std::nullopt) {
        log(Entry::Message, {"IDS_MSG_INI_RETRIEVE_SUCCESS"}, {*value, trim(section), trim(key), file});
        return *value;
    }
    const char* const reason = content ? "" : obstacle(content.error().number);
    log(Entry::Warning, {"IDS_MSG_INI_PREFIX_OPENINI_FAIL", reason, "IDS_MSG_INI_SUFFIX_USE_DEFAULT"}, {file, fallback},
        Detail::Yes);
    return std::string(trim(fallback));
}

int IniFiles::readNumber(const std::string& file, std::string_view section, std::string_view key, int fallback) const {
    // The fallback travels as text and comes back the same way. A value that doesn't begin with a
    // number gives 0, not the fallback.
    return std::atoi(read(file, section, key, std::to_string(fallback)).c_str());
}

std::vector<std::string> IniFiles::readSection(const std::string& file, std::string_view section) const {
    if (section.empty() || file.empty()) {
        log(Entry::Error, {"IDS_MSG_INI_PREFIX_EMPTYSTR", "IDS_ERR_INI_RETRIEVE_FAIL"}, {section, file});
        return {};
    }
    const Result<std::string> content = platform::readFile(paths::withSlashes(file));
    if (!content) {
        logFailure(file, content.error(), "IDS_ERR_INI_NO_RETRIEVE", {file, section});
        return {};
    }
    const IniText text(*content);
    const std::optional<IniText::Section> found = text.section(section);
    log(Entry::Message, {"IDS_MSG_INI_SECTION_RETRIEVE_SUCCESS"}, {section, file});
    // A caller can't tell an absent section from an unreadable file by the result: both are empty.
    return found ? text.lines(*found) : std::vector<std::string>();
}

std::vector<std::string> IniFiles::readKeys(const std::string& file, std::string_view section, bool withEmpty) const {
    // errno is taken at once, before another call can change it.
    const int reason = access(paths::withSlashes(file).c_str(), R_OK) ? errno : 0;
    if (section.empty() || file.empty() || reason) {
        const bool isEmpty = section.empty() || file.empty();
        log(Entry::Error, {isEmpty ? "IDS_MSG_INI_PREFIX_EMPTYSTR" : obstacle(reason), "IDS_ERR_INI_KEY_RETRIEVE_FAIL"},
            {section, file});
        return {};
    }
    std::vector<std::string> keys;
    for (const std::string& line : readSection(file, section)) {
        const std::string_view plain = trim(line);
        const std::size_t equals = plain.find('=');
        // Left out are empty lines, comments and lines that begin with "=". Without a "=" equals
        // is npos, and the whole line counts as the key.
        if (plain.empty() || plain[0] == ';' || equals == 0) continue;
        // For "A=" equals is 1 and the size 2, so the "=" is last, the value is empty and
        // withEmpty decides.
        if (withEmpty || equals != plain.size() - 1) keys.emplace_back(trim(plain.substr(0, equals)));
    }
    log(Entry::Message, {"IDS_MSG_INI_KEY_RETRIEVE_SUCCESS"}, {section, file});
    return keys;
}

// Reads the file, lets it be changed, and puts the new version in its place. Nothing is written when nothing changed.
Result<void> IniFiles::change(const std::string& file, const std::function<void(IniText&)>& edit) const {
    const std::string path = TRY(paths::full(file));
    const Result<std::string> old = platform::readFile(path);
    // Only a missing file may start out empty. After any other error, an edit of empty text would
    // replace content that is still there.
    if (!old && old.error().number != ENOENT) return platform::fail(old.error());
    // Replacing by rename needs rights to the folder, not to the file, so a write-protected file
    // has to be refused by hand.
    if (old && access(path.c_str(), W_OK)) return platform::fail(platform::systemFailure("write", path));
    IniText text(old ? *old : "");
    edit(text);
    const std::string changed = text.text();
    if (old && changed == *old) return {};
    struct stat status;
    // Asked before the replacement, when the path still leads to the old file. status is filled
    // only if this is true.
    const bool keepsMode = old && !stat(path.c_str(), &status);
    NewFile replacement = TRY(NewFile::create(path, 0666));
    TRY(replacement.write(changed));
    if (keepsMode) replacement.takeOwner(status);
    return replacement.replace();
}

Result<void> IniFiles::write(const std::string& file, std::string_view section, std::string_view key,
                             std::string_view value) const {
    if (section.empty() || file.empty() || breaksLines(section) || breaksLines(key) || breaksLines(value)) {
        log(Entry::Error, {"IDS_MSG_INI_PREFIX_EMPTYSTR", "IDS_ERR_INI_WRITE_FAIL"}, {value, key, section, file});
        return platform::fail(Failure{EINVAL, file});
    }
    const std::string_view plainSection = trim(section), plainKey = trim(key);
    // Removing something must not create a folder or a section, so both depend on adds.
    const bool adds = !plainKey.empty() && !value.empty();
    if (adds) makeFolderOf(file);
    const Result<void> done = change(file, [&](IniText& text) {
        const std::optional<IniText::Section> found = text.section(plainSection);
        const std::string line = std::string(plainKey).append("=").append(value);
        // An empty key has to be sorted out before set() sees it. Where the section is absent,
        // only a complete key and value begin a new one.
        if (found && plainKey.empty())
            text.remove(*found);
        else if (found)
            text.set(*found, plainKey, value);
        else if (adds)
            text.append(plainSection, std::span(&line, 1));
    });
    if (!done)
        logFailure(file, done.error(), "IDS_ERR_INI_NO_WRITE", {file, value, key, section});
    else
        log(Entry::Message, {"IDS_MSG_INI_WRITE_SUCCESS"}, {value, plainKey, plainSection, file});
    return done;
}

Result<void> IniFiles::writeNoSection(const std::string& file, std::string_view key, std::string_view value) const {
    if (file.empty() || breaksLines(key) || breaksLines(value)) {
        log(Entry::Error, {"IDS_MSG_INI_PREFIX_EMPTYSTR", "IDS_ERR_INI_WRITE_FAIL_NOSEC"}, {value, key, file});
        return platform::fail(Failure{EINVAL, file});
    }
    // change() would create a missing file, so that case ends here.
    if (access(paths::withSlashes(file).c_str(), F_OK)) return platform::fail(platform::systemFailure("write", file));
    // The whole file serves as one section here, and an empty key changes nothing.
    const Result<void> done = change(file, [&](IniText& text) {
        if (!trim(key).empty()) text.set(text.wholeFile(), key, value);
    });
    if (!done)
        logFailure(file, done.error(), "IDS_ERR_INI_NO_WRITE_NOSEC", {file, value, key});
    else
        log(Entry::Message, {"IDS_MSG_INI_WRITE_SUCCESS_NOSEC"}, {value, trim(key), file});
    return done;
}

Result<void> IniFiles::writeComment(const std::string& file, std::string_view section, std::string_view key,
                                    std::string_view comment) const {
    if (section.empty() || file.empty() || breaksLines(section) || breaksLines(comment)) {
        log(Entry::Error, {"IDS_MSG_INI_PREFIX_EMPTYSTR", "IDS_ERR_INI_WRITE_FAIL"},
            {comment, "comment", section, file});
        return platform::fail(Failure{EINVAL, file});
    }
    if (!comment.empty()) makeFolderOf(file);
    const Result<void> done = change(file, [&](IniText& text) {
        // Only a new section needs the line ready with its ";"; comment() is given the bare text.
        const std::string line = ";" + std::string(comment);
        if (comment.empty()) return;
        if (const std::optional<IniText::Section> found = text.section(section))
            text.comment(*found, trim(key), comment);
        else
            text.append(trim(section), std::span(&line, 1));
    });
    if (!done)
        logFailure(file, done.error(), "IDS_ERR_INI_NO_WRITE", {file, comment, "comment", section});
    else
        log(Entry::Message, {"IDS_MSG_INI_SECTION_WRITE_SUCCESS"}, {comment, section, file});
    return done;
}

Result<void> IniFiles::writeSection(const std::string& file, std::string_view section,
                                    std::span<const std::string> lines) const {
    // Joined for the log and for one search for line breaks; the file gets the lines one by one.
    // "A=1" and "B=2" are logged as "A=1; B=2".
    std::string joined;
    for (const std::string& line : lines) joined.append(joined.empty() ? "" : "; ").append(line);
    if (section.empty() || file.empty() || breaksLines(section) || breaksLines(joined)) {
        log(Entry::Error, {"IDS_MSG_INI_PREFIX_EMPTYSTR", "IDS_ERR_INI_SECTION_WRITE_FAIL"}, {section, file});
        return platform::fail(Failure{EINVAL, file});
    }
    // Asked before change(), which may create the file. After a failure it picks the message.
    const bool isNew = access(paths::withSlashes(file).c_str(), F_OK) != 0;
    const Result<void> done = change(file, [&](IniText& text) {
        if (const std::optional<IniText::Section> found = text.section(section))
            text.replace(*found, lines);
        else
            text.append(section, lines);
    });
    if (done)
        log(Entry::Message, {"IDS_MSG_INI_SECTION_WRITE_SUCCESS"}, {joined, section, file});
    else if (isNew)
        logFailure(file, done.error(), "IDS_ERR_INI_SECTION_WRITE_FAIL", {file, section, file});
    else
        log(Entry::Error, {"IDS_ERR_INI_OPENINI_FAIL", "IDS_ERR_INI_NO_SECTION_WRTIE"}, {file, joined, section});
    return done;
}

void IniFiles::makeFolderOf(const std::string& file) const {
    // A path that can't be made full is used as given. The result of makeFolder() is dropped,
    // since without the folder change() fails to create the new file in it, and that failure is
    // returned.
    const std::string full = paths::full(file).value_or(file);
    if (const std::string folder(paths::folder(full)); !machine_.files.folderExists(folder))
        (void)machine_.files.makeFolder(folder);
}

}  // namespace installer
