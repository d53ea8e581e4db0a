/*
 * Sorts names into kinds of sources, and reads and replaces a report's file through the lock that
 * is held on it. The object keeps the locked file from opening on, so reading and saving go
 * through the same one. The path changes only after the file operation has succeeded, and failures
 * leave as ReportErrors.
 */
#include "client/report/reportfile.h"

#include <algorithm>
#include <filesystem>

#include "client/cube/source.h"
#include "client/report/reporterror.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace report {

namespace {

constexpr std::size_t LargestFile = std::size_t{1} << 30;

// Gives back the path as it came where the system can't complete it, so this never fails.
std::string absolute(const std::string& path) {
    std::error_code error;
    const auto whole = std::filesystem::absolute(path, error);
    return error ? path : whole.lexically_normal().string();
}

}  // namespace

// The order decides: a report's ending wins over a remote source, and that over a cube's ending.
// Without an extension a semicolon makes the difference: "a;b" is a connection, "a" an archive.
FileKind kindOf(std::string_view name) {
    const std::string small = platform::toLower(name);
    if (small.ends_with(".qmx")) return FileKind::Xml;
    if (small.ends_with(".save")) return FileKind::Recovery;
    if (small.ends_with(".qmr")) return FileKind::Archive;
    if (cube::Source(name).isRemote()) return FileKind::Connection;
    if (small.ends_with(".mdc") || small.ends_with(".cub")) return FileKind::CubeFile;
    const auto parts = platform::splitPath(name);
    return parts.extension.empty() && parts.name.find(';') != std::string::npos ? FileKind::Connection
                                                                                : FileKind::Archive;
}

ReportFile ReportFile::open(const std::string& path) {
    ReportFile report;
    auto file = LockedFile::open(path);
    if (!file) throw ReportError::notOpened(path, file.error());
    report.file_ = std::move(*file);
    report.path_ = absolute(path);
    return report;
}

std::string ReportFile::read() const {
    // One byte above the limit is asked for, which tells a file of exactly 1 GiB, still accepted,
    // from a larger one.
    auto bytes = file_.read(LargestFile + 1);
    if (!bytes) throw ReportError::notOpened(path_, bytes.error());
    if (bytes->size() > LargestFile)
        throw ReportError::notOpened(path_, std::string(text(support::TextId::FileTooLarge)));
    return std::move(*bytes);
}

std::string ReportFile::name() const {
    const auto parts = platform::splitPath(path_);
    return parts.name + parts.extension;
}

void ReportFile::save(const std::string& path, std::string_view bytes) {
    if (const auto saved = file_.replace(path, bytes); !saved) throw ReportError::notSaved(path, saved.error());
    // Reached only after the replacement succeeded, so a failed save leaves the report under its
    // old name.
    path_ = absolute(path);
}

}  // namespace report
