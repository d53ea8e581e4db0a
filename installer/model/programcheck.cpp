#include "installer/model/programcheck.h"

#include <algorithm>
#include <array>
#include <iostream>

#include <dlfcn.h>

#include "installer/model/package.h"
#include "installer/services/textutilities.h"
#include "platform/text/text.h"

namespace installer {

namespace {

std::vector<Running> findRunning(Machine& machine, std::string_view list) {
    constexpr std::string_view ServiceMark = "service:";
    const std::vector<std::string> running = machine.programs.running();
    std::vector<Running> found;
    for (const std::string& entry : splitString(list, '|')) {
        const std::size_t middle = std::min(entry.find('='), entry.size());
        const std::string name(platform::trim(std::string_view(entry).substr(0, middle)));
        std::string shown(platform::trim(std::string_view(entry).substr(std::min(middle + 1, entry.size()))));
        const bool isService = toLower(shown).find(ServiceMark) != std::string::npos;
        if (isService)
            shown = machine.programs.serviceDisplayName(std::string(platform::trim(shown.substr(shown.find(':') + 1))));
        else if (shown.empty())
            shown = name;
        const std::string& sought = isService ? shown : toLower(name);
        if (sought.empty() || std::ranges::find(running, sought) == running.end()) continue;
        found.push_back({.name = isService ? shown : name, .shownName = shown, .isService = isService});
    }
    return found;
}

void warn(Machine& machine, std::string_view text) {
    machine.log.write(Unit::Others, Entry::Warning, text);
}

}  // namespace

void checkPrograms(Package& package, std::string_view list, bool isCritical) {
    Machine& machine = package.machine;
    if (!package.detectsPrograms || machine.run.toolMode != ToolMode::None) return;
    const std::vector<Running> found = findRunning(machine, list);
    if (found.empty()) return;

    std::string message = machine.texts.text(isCritical ? "IDS_DETECTCRITICALAPP_WARN_MSG" : "IDS_DETECTAPP_WARN_MSG");
    for (const Running& program : found) message += "\t\" " + program.shownName + " \"\n";
    const std::string canceled = machine.texts.text("IDS_TRANSFER_CANCELED");
    const bool isSilent = package.is(Package::Silent | Package::SilentRemoval);
    if (isSilent ? !isCritical : machine.user.goOnBeside(found, isCritical)) return warn(machine, message);

    if (isCritical) {
        warn(machine, message);
        warn(machine, canceled);
    }
    if (!isSilent) std::cout << canceled << std::flush;
    throw RunEnded{1};
}

bool callLibrary(Machine& machine, std::string_view call) {
    std::array<std::string, 3> parts;
    for (std::string& part : parts) {
        const std::size_t end = &part == &parts.back() ? call.size() : std::min(call.find('|'), call.size());
        part = machine.macros.expandPath(call.substr(0, end));
        call.remove_prefix(std::min(call.size(), end + 1));
    }
    const auto& [function, library, argument] = parts;
    const auto fail = [&](const std::string& text) {
        machine.log.write(Unit::Others, Entry::Error, text);
        return false;
    };
    const std::string failed = machine.texts.format("IDS_ERR_EXELIBFUNC_FAIL", {function, library});
    if (function.empty() || library.empty()) return fail(machine.texts.text("IDS_ERR_STRING_EMPTY") + failed);

    std::string path = library;
    if (!machine.files.fileExists(path)) path = machine.run.setupFolder + library;
    if (!machine.files.fileExists(path)) return fail(machine.texts.format("IDS_ERR_EXTLIB_DNE", {library}));
    path = machine.files.fullPath(path).value_or(path);
    void* handle = ::dlopen(path.c_str(), RTLD_NOW | RTLD_LOCAL);
    if (!handle) return fail(machine.texts.format("IDS_ERR_LOADLIBRARY_FAIL", {library}));

    using Function = int(char* buffer, int size, const char* argument, const char* folder);
    auto* const found = reinterpret_cast<Function*>(::dlsym(handle, function.c_str()));
    std::array<char, 780> buffer{};
    const std::string folder = machine.files.pathPart(path);
    const bool holds = found && found(buffer.data(), static_cast<int>(buffer.size()), argument.c_str(), folder.c_str());
    ::dlclose(handle);
    if (!found) return fail(machine.texts.format("IDS_ERR_LOADFUNC_FAIL", {function, library}));
    return holds || fail(failed);
}

}  // namespace installer
