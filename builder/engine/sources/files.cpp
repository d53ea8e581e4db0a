/*
 * Makes the folders and names under which the engine writes files. Both openForWriting and
 * processWorkFolder go through CreatePathOnly, so their callers needn't prepare a folder.
 */
#include "builder/engine/sources/files.h"

#include <unistd.h>

#include <cerrno>
#include <filesystem>

#include "builder/engine/session/message.h"
#include "builder/engine/session/paths.h"
#include "builder/language/strings.h"
#include "platform/result.h"

namespace engine {

Outcome CreatePathOnly(std::string_view path) {
    std::error_code error;
    std::filesystem::path folder;
    for (const std::filesystem::path& part : std::filesystem::path(path)) {
        folder /= part;
        std::filesystem::create_directory(folder, error);  // no error when it is there
        // This test alone decides: a folder that exists already, or that another process has just
        // made, is as good as a new one.
        if (std::filesystem::is_directory(folder, error)) continue;
        return Outcome(MessageId::CannotCreateDirectory, folder.string());
    }
    return MessageId::None;
}

Outcome openForWriting(const std::string& path, const char* mode, OpenFile& file) {
    // When this fails, `file` keeps what it held before; a failed fopen leaves it null.
    TRY(CreatePathOnly(directoryOf(path)));
    file.reset(std::fopen(path.c_str(), mode));
    if (file) return MessageId::None;
    return Outcome(MessageId::CannotOpenFile, path, Message_errno_Text(errno));
}

Outcome processWorkFolder(std::string_view base, std::string& folder) {
    constexpr std::size_t LongestBase = 248;
    if (base.empty() || base.size() > LongestBase) {
        return Outcome(MessageId::InvalidFileName, std::string(base));
    }
    // Room for "0X", four hex digits and the final zero: process 1234 gives 0X04D2.
    char name[8];
    std::snprintf(name, sizeof name, "0X%04X", static_cast<unsigned>(getpid()) & 0xFFFF);
    folder = base;
    language::EnsureTrailingSeparator(folder);
    folder += name;
    return CreatePathOnly(folder);
}

std::string cleanFileName(std::string_view name) {
    constexpr std::string_view Forbidden = "\\/!:?\"`<>*|";
    std::string clean;
    // The cast keeps bytes from 0x80 up, which a signed char would make negative. "Q1:
    // North/South" becomes "Q1 NorthSouth".
    for (const char byte : name)
        if (static_cast<unsigned char>(byte) >= ' ' && Forbidden.find(byte) == Forbidden.npos) clean += byte;
    return clean;
}

}  // namespace engine
