#include "installer/services/paths.h"

#include <algorithm>
#include <cctype>
#include <cerrno>
#include <filesystem>
#include <ranges>

namespace installer::paths {

std::string withSlashes(std::string_view path) {
    std::string result(path);
    std::ranges::replace(result, '\\', '/');
    return result;
}

std::string ensureSlash(std::string path) {
    if (!path.ends_with('/')) path += '/';
    return path;
}

std::string stripSlash(std::string path) {
    while (path.size() > 1 && path.ends_with('/')) path.pop_back();
    return path;
}

bool isAbsolute(std::string_view path) {
    return path.starts_with('/');
}

bool isForeign(std::string_view path) {
    const bool hasDrive = path.size() >= 2 && std::isalpha(static_cast<unsigned char>(path[0])) && path[1] == ':';
    return path.starts_with("\\\\") || (hasDrive && (path.size() == 2 || path[2] == '\\' || path[2] == '/'));
}

std::string_view fileName(std::string_view path) {
    return path.substr(path.rfind('/') + 1);
}

std::string_view folder(std::string_view path) {
    const std::size_t end = path.rfind('/');
    return end == path.npos ? path : path.substr(0, end + 1);
}

std::string resolve(std::string_view absolute) {
    std::string result = "/";
    std::string_view step;
    for (const auto part : std::views::split(absolute, '/')) {
        step = std::string_view(part.begin(), part.end());
        if (step == "..")
            result.erase(result.rfind('/', result.size() - 2) + 1);
        else if (!step.empty() && step != ".")
            result.append(step) += '/';
    }
    return step.empty() || step == "." ? result : stripSlash(result);
}

platform::Result<std::string> full(std::string_view path, std::string_view base) {
    std::string result = withSlashes(path);
    if (path.empty() || isForeign(path) || isForeign(base)) {
        errno = EINVAL;
        return platform::fail(platform::systemFailure("use the path", std::string(path)));
    }
    if (!isAbsolute(result)) {
        std::string start = withSlashes(base);
        if (!isAbsolute(start)) {
            std::error_code error;
            const std::string current = std::filesystem::current_path(error).string();
            if (error) {
                errno = error.value();
                return platform::fail(platform::systemFailure("find", "the current folder"));
            }
            start = ensureSlash(current) + start;
        }
        result = ensureSlash(start) + result;
    }
    return resolve(result);
}

}  // namespace installer::paths
