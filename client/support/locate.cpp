/*
 * Looks for a file in a fixed order of places and stops at the first hit. Each candidate passes
 * through existing(), so a result always named a regular file when it was tested, and its path is
 * absolute.
 */
#include "client/support/locate.h"

#include <filesystem>

#include "platform/paths/paths.h"

namespace support {

namespace {

std::optional<Located> existing(const std::string& path, bool elsewhere) {
    // With an error code, a path that can't be examined counts as missing instead of throwing.
    std::error_code error;
    if (path.empty() || !std::filesystem::is_regular_file(path, error)) return std::nullopt;
    const auto absolute = std::filesystem::absolute(path, error);
    return error ? std::nullopt : std::optional(Located{absolute.lexically_normal().string(), elsewhere});
}

}  // namespace

std::optional<Located> locate(const std::string& path, const LocateOptions& options) {
    if (path.empty()) return std::nullopt;
    if (auto found = existing(path, false)) return found;
    // Reports also hold paths with "\" between the folders.
    const auto parts = platform::splitPath(path);
    const std::string name = parts.name + parts.extension;
    if (auto found = existing(platform::joinPath(parts.folder, name), false)) return found;
    // Without a file name there is nothing to look for elsewhere, and the user isn't asked either.
    if (name.empty()) return std::nullopt;

    for (const std::string& folder : options.folders)
        if (auto found = existing(platform::joinPath(folder, name), true)) return found;
    if (options.currentFolder)
        if (auto found = existing(name, true)) return found;
    // The answer is tested like any other path, so an empty or wrong one gives no result.
    return options.ask ? existing(options.ask(path), true) : std::nullopt;
}

}  // namespace support
