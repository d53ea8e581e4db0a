// A settings file that several processes read and change. Readers see the old or the new version, whole. A change
// locks the file's folder, so that nobody's change is lost.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "platform/result.h"
#include "platform/settings/initext.h"

namespace platform {

struct SharedFile {
    std::string readPath;
    std::string writePath;  // another one when only the machine's folder has the file: the first change copies it
    bool inSettingsFolder = true;  // which the first change creates

    // A name without a folder is looked for in the settings folders, in lower case.
    static SharedFile locate(std::string_view name);
    // A file in the machine's or the user's settings folder and nowhere else.
    static SharedFile ofMachine(std::string_view name);
    static SharedFile ofUser(std::string_view name);

    // The present version; empty when there is no file. It's read again only when the file was replaced.
    std::shared_ptr<const IniText> read() const;
    // `edit` changes the newest version, or refuses with a failure, which leaves the file as it is.
    Result<void> change(const std::function<Result<void>(IniText&)>& edit) const;
};

}  // namespace platform
