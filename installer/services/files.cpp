// Paths, and how the unit logs.
#include "installer/services/files.h"

#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <ranges>

#include "installer/services/helpers.h"
#include "installer/services/machine.h"
#include "installer/services/paths.h"
#include "platform/text/text.h"

namespace installer {

std::string Files::text(const char* key, Values values) const {
    return machine_.texts.format(key, values);
}

void Files::log(Entry entry, std::string_view text, Detail detail) const {
    machine_.log.write(Unit::Files, entry, text, detail);
}

Failure Files::refused(int number, const std::string& text, Detail detail) const {
    log(Entry::Error, text, detail);
    return {number, std::string(platform::trim(text))};
}

Failure Files::systemError(const char* key, Values paths, Detail detail) const {
    const int number = errno;
    std::vector<Value> values(paths);
    values.emplace_back(errorText(machine_, number));
    const std::string text = format(machine_.texts.text(key), values);
    log(Entry::SystemError, text, detail);
    return {number, std::string(platform::trim(text))};
}

Failure Files::emptyPath(const char* doing, const std::string& headline, Detail detail) const {
    return refused(EINVAL, text("IDS_ERR_STRING_EMPTY") + text(doing) + headline, detail);
}

Failure Files::failed(Failure reason, const char* key, Values values, Detail detail) const {
    log(Entry::Error, text(key, values), detail);
    return reason;
}

std::string Files::ensureTrailingSlash(const std::string& path) const {
    if (!path.empty()) return paths::ensureSlash(paths::withSlashes(path));
    emptyPath("IDS_ERR_ADDREMOVETS", {}, Detail::Yes);
    log(Entry::Error, text("IDS_ERR_ETS_FAIL", {path}));
    return path;
}

std::string Files::stripTrailingSlash(const std::string& path) const {
    if (!path.empty()) return paths::stripSlash(paths::withSlashes(path));
    emptyPath("IDS_ERR_ADDREMOVETS", {}, Detail::Yes);
    log(Entry::Error, text("IDS_ERR_STS_FAIL", {path}), Detail::Yes);
    return path;
}

std::string Files::fileNamePart(const std::string& path) const {
    if (!path.empty()) return std::string(paths::fileName(paths::withSlashes(path)));
    emptyPath("IDS_ERR_GETPATHORFILE");
    log(Entry::Error, text("IDS_ERR_GETFILENAME_FAIL", {path}));
    return path;
}

std::string Files::pathPart(const std::string& path) const {
    if (!path.empty()) return std::string(paths::folder(paths::withSlashes(path)));
    emptyPath("IDS_ERR_GETPATHORFILE");
    log(Entry::Error, text("IDS_ERR_GETPATH_FAIL", {path}));
    return path;
}

bool Files::isPathAbsolute(const std::string& path) const {
    if (!path.empty()) return paths::isAbsolute(paths::withSlashes(platform::trim(path)));
    emptyPath("IDS_ERR_ISPATHABSOLUTE", text("IDS_ERR_ISPATHABSOLUTE_FAIL", {path}));
    return false;
}

bool Files::isPathRoot(const std::string& path) const {
    if (!path.empty()) return paths::stripSlash(paths::withSlashes(path)) == "/";
    emptyPath("IDS_ERR_ISPATHROOT", text("IDS_ERR_ISPATHROOT_FAIL", {path}));
    return false;
}

bool Files::isPathNormal(const std::string& path) const {
    const std::string plain = paths::withSlashes(path);
    if (!paths::isAbsolute(plain) || plain.find("$(") != plain.npos) return true;
    return std::ranges::none_of(std::views::split(plain, '/'), [](const auto part) {
        const std::string_view step(part.begin(), part.end());
        return step == "." || step == "..";
    });
}

Result<std::string> Files::fullPath(const std::string& path, const std::string& base) const {
    const auto withoutBlanks = [](const std::string& text) {
        const std::size_t start = text.find_first_not_of(" \t\n\v\f\r");
        return start == text.npos ? std::string() : text.substr(start);
    };
    const std::string headline = text("IDS_ERR_GETFULLPATHNAME_FAIL", {path});
    if (withoutBlanks(path).empty()) return platform::fail(emptyPath("IDS_ERR_GETFULLPATHNAME", headline));
    Result<std::string> full = paths::full(withoutBlanks(path), withoutBlanks(base));
    if (!full) return platform::fail(refused(full.error().number, headline));
    return full;
}

Result<std::string> Files::currentFolder() const {
    std::error_code error;
    const std::filesystem::path path = std::filesystem::current_path(error);
    if (!error) return paths::ensureSlash(path.string());
    errno = error.value();
    return platform::fail(failed(systemError("IDS_ERR_GETCWD_FAIL", {}), "IDS_ERR_GETCURWD_FAIL", {}));
}

Result<void> Files::setCurrentFolder(const std::string& path) const {
    if (chdir(paths::withSlashes(path).c_str())) return platform::fail(systemError("IDS_ERR_SETCWD_FAIL", {path}));
    return {};
}

}  // namespace installer
