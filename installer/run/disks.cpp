#include "installer/run/disks.h"

#include <charconv>
#include <filesystem>
#include <iostream>

#include "installer/run/refusal.h"
#include "installer/services/process.h"
#include "platform/paths/paths.h"

namespace installer {

namespace {

constexpr char CopyPrefix[] = "MIR_copy_", Program[] = "suitesetup";

// With its windows and texts.
bool copyProgram(const Machine& machine, const std::string& target) {
    const Files& files = machine.files;
    const std::string source = machine.run.setupFolder;
    std::vector<std::string> names = {Program, "suitesetup-windows", "libdesktop.so"};
    if (files.folderExists(source + "resource"))
        for (const std::string& path : files.fileList(source + "resource").value_or(std::vector<std::string>()))
            names.push_back("resource/" + files.fileNamePart(path));
    if (!files.makeFolder(target + "resource")) return false;
    bool copied = true;
    for (const std::string& name : names)
        if (name == Program || files.fileExists(source + name))
            copied &= files.copy(source + name, target + name).has_value();
    return copied;
}

}  // namespace

Result<int> makeDisks(Definition& definition, const std::string& megabytes) {
    Machine& machine = definition.package.machine;
    std::int64_t size = 0;
    const auto [end, error] = std::from_chars(megabytes.data(), megabytes.data() + megabytes.size(), size);
    constexpr std::int64_t Most = 1 << 30;
    if (error != std::errc() || *end || size < 1 || size > Most)
        return refuse(machine, "IDS_ERR_DISK_SIZE", {megabytes});
    const std::string disk = definition.package.prepareDisks(size << 20);
    if (disk.empty() || !copyProgram(machine, disk) || !definition.write(machine, disk + "setup.msp")) return 1;
    std::cout << "Creation of multiple CD images completed.\n" << std::flush;
    return 0;
}

Result<int> startFromMedia(Machine& machine) {
    const Result<std::string> folder = machine.files.createTemporaryFolder(machine.run.temporaryFolder, CopyPrefix);
    const std::string copy = folder ? machine.files.ensureTrailingSlash(*folder) : "";
    if (copy.empty() || !copyProgram(machine, copy))
        return refuse(machine, "IDS_MULTICD_SUITESETUP_ERR", {machine.run.setupFolder + Program});
    TRY(Process::start({copy + Program, "-cd", machine.run.setupFolder}, {.folder = copy, .isWaitedFor = false}));
    return 0;
}

void removeCopy(Machine& machine) {
    const std::string folder = platform::programDirectory();
    std::error_code error;
    if (folder.starts_with(machine.run.temporaryFolder + CopyPrefix)) std::filesystem::remove_all(folder, error);
}

}  // namespace installer
