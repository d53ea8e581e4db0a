// Services, which are systemd's, and the processes that run.
#include <algorithm>
#include <filesystem>
#include <fstream>
#include <set>
#include <thread>

#include "installer/services/machine.h"
#include "installer/services/process.h"
#include "installer/services/textutilities.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace installer {
namespace {

constexpr std::chrono::seconds StopTimeOut{80};
constexpr std::chrono::milliseconds StopInterval{100};

// Nothing: there is no systemd, or it doesn't answer.
std::optional<std::string> property(const std::string& service, const char* name) {
    const auto output = outputOf({"systemctl", "show", "--property", name, "--value", "--", service});
    return output ? std::optional(std::string(platform::trim(*output))) : std::nullopt;
}

bool isMissing(const std::string& loadState) {
    return loadState.empty() || loadState == "not-found";
}

}  // namespace

void Programs::logService(const char* prefix, const char* reason, const std::string& name) const {
    const std::string text = machine_.texts.text(prefix) + machine_.texts.text(reason);
    machine_.log.write(Unit::Others, Entry::Message, format(text, {name}), Detail::Yes);
}

ServiceStop Programs::stopService(const std::string& name) const {
    const auto failed = [&](const char* reason, ServiceStop result) {
        logService("IDS_STOP_SERVICE_PREFIX", reason, name);
        return result;
    };
    const std::optional<std::string> loaded = property(name, "LoadState");
    if (!loaded) return failed("IDS_ERR_OPENSCMANAGER", ServiceStop::NoManager);
    if (isMissing(*loaded)) return failed("IDS_ERR_OPENSERVICE", ServiceStop::NoService);
    if (!outputOf({"systemctl", "stop", "--no-block", "--", name}))
        return failed("IDS_SERVICE_STOP_DESC_ERROR", ServiceStop::Refused);
    const auto start = std::chrono::steady_clock::now();
    while (true) {
        const std::optional<std::string> state = property(name, "ActiveState");
        if (!state) return failed("IDS_ERR_QUERYSERVICE", ServiceStop::Unreadable);
        if (*state == "inactive" || *state == "failed") break;
        if (std::chrono::steady_clock::now() - start > StopTimeOut)
            return failed("IDS_SERVICE_STOP_DESC_ERROR", ServiceStop::StillStopping);
        machine_.user.idle();
        std::this_thread::sleep_for(StopInterval);
    }
    log(Entry::Message, "IDS_SUCCESS_STOP_SERVICE", {name});
    return ServiceStop::Stopped;
}

ServiceRemoval Programs::removeService(const std::string& name) const {
    const auto failed = [&](const char* reason, ServiceRemoval result) {
        logService("IDS_DELETE_SERVICE_PREFIX", reason, name);
        return result;
    };
    const std::optional<std::string> loaded = property(name, "LoadState");
    if (!loaded) return failed("IDS_ERR_OPENSCMANAGER", ServiceRemoval::NoManager);
    if (isMissing(*loaded)) return failed("IDS_ERR_OPENSERVICE", ServiceRemoval::NoService);
    if (!outputOf({"systemctl", "disable", "--now", "--", name}))
        return failed("IDS_ERR_DELETESERVICE", ServiceRemoval::Refused);
    log(Entry::Message, "IDS_SUCCESS_DELETE_SERVICE", {name});
    return ServiceRemoval::Removed;
}

std::string Programs::serviceDisplayName(const std::string& name) const {
    return isMissing(property(name, "LoadState").value_or("")) ? "" : property(name, "Description").value_or("");
}

std::vector<std::string> Programs::services() const {
    // name, load, active and sub state, description
    constexpr int ColumnsBefore = 4;
    const std::string output = outputOf({"systemctl", "list-units", "--type=service", "--state=active", "--plain",
                                         "--no-legend", "--no-pager", "--full"})
                                   .value_or("");
    std::vector<std::string> names;
    for (std::string_view line : splitLines(output)) {
        for (int column = 0; column < ColumnsBefore; ++column) {
            line = platform::trim(line);
            line.remove_prefix(std::min(line.find(' '), line.size()));
        }
        if (line = platform::trim(line); !line.empty()) names.emplace_back(line);
    }
    return names;
}

std::vector<std::string> Programs::listedServices(const std::vector<std::string>& files) const {
    std::vector<std::string> listed;
    const std::vector<std::string> active = services();
    for (const std::string& file : files) {
        std::ifstream stream(file);
        std::string name;
        std::getline(stream, name);
        if (name.ends_with('\r')) name.pop_back();
        if (std::ranges::count(active, name) && !std::ranges::count(listed, name)) listed.push_back(name);
    }
    return listed;
}

std::vector<std::string> Programs::processNames() const {
    std::set<std::string> names;
    std::error_code error;
    for (const auto& process : std::filesystem::directory_iterator("/proc", error)) {
        const std::string id = process.path().filename();
        if (id.find_first_not_of("0123456789") != id.npos) continue;
        // Programs and libraries that it has loaded; of other users' processes only the name is told.
        std::ifstream maps(process.path() / "maps");
        for (std::string line; std::getline(maps, line);)
            if (const std::size_t path = line.find('/'); path != line.npos && line.find(" r-xp ") != line.npos)
                names.insert(toLower(std::string_view(line).substr(line.rfind('/') + 1)));
        std::string name;
        if (std::getline(std::ifstream(process.path() / "comm"), name)) names.insert(toLower(name));
    }
    return {names.begin(), names.end()};
}

std::vector<std::string> Programs::running() const {
    std::vector<std::string> names = processNames();
    for (std::string& name : services()) names.push_back(std::move(name));
    return names;
}

}  // namespace installer
