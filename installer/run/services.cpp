/*
 * Gets services out of the way in two ways. stopServices finds them by the ".service" files in a
 * location's "logs" folder and has them stopped and removed one by one, while unconfigure collects
 * the names of those that belong to components being removed and hands them to the "cfgpanel"
 * program. Both work from files below the package's folder, so they have to run before these are
 * deleted. A user who doesn't accept a failure in stopServices ends the run by the exception
 * RunEnded.
 */
#include "installer/run/services.h"

#include <algorithm>

#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace installer {

void stopServices(Package& package, const std::string& location) {
    Machine& machine = package.machine;
    const std::string folder = machine.files.ensureTrailingSlash(location) + "logs";
    if (!machine.files.folderExists(folder)) return;
    const Texts& texts = machine.texts;
    const bool isSilent = package.is(Package::Silent | Package::SilentRemoval);
    const std::unique_ptr<Waiting> waiting = isSilent ? nullptr
                                                      : machine.user.wait(texts.text("IDS_UNINSTALL_WIZARD_TITLE"),
                                                                          texts.text("IDS_UNCONFIG_INSTALL_PROGRESS"));
    bool stopped = true;
    for (const std::string& service :
         machine.programs.listedServices(machine.programs.findLogFiles(folder, ".service"))) {
        machine.log.write(Unit::Others, Entry::Message, texts.format("IDS_STOPPING_PROCESS", {service}));
        // A service is removed only once it has stopped, but a failure doesn't keep the loop from
        // the services after it.
        stopped &= machine.programs.stopService(service) == ServiceStop::Stopped &&
                   machine.programs.removeService(service) == ServiceRemoval::Removed;
    }
    // A silent run asks nothing and goes on even if a service couldn't be stopped or removed.
    if (stopped || isSilent) return;
    const int answer =
        machine.user.ask({texts.text("IDS_UNINSTALL_WIZARD_TITLE"),
                          texts.text("IDS_STOP_DELETE_SERVICE_ERROR") + texts.text("IDS_SELECT_OKAY_OR_CANCEL"),
                          {texts.text("IDS_OK"), texts.text("IDS_ACTION_CANCEL")},
                          0,
                          1});
    if (answer != 0) throw RunEnded{1};
}

void unconfigure(Package& package) {
    Machine& machine = package.machine;
    // The list belongs to the run, not to the package, so names found for earlier packages are
    // still in it.
    std::vector<std::string>& services = machine.run.services;
    const std::string logs = machine.files.ensureTrailingSlash(package.location) + "logs/";
    package.walk(Order::ChildrenFirst, [&](Component& component) {
        if (!component.has(Component::Removing) || component.serviceFile.empty()) return;
        const std::string text =
            platform::readFile(logs + machine.macros.expandPath(component.serviceFile)).value_or("");
        // The name is the first line; without a line break find gives npos and the whole text is
        // taken. A file that can't be read yields "" and is passed over.
        const std::string name(platform::trim(std::string_view(text).substr(0, text.find('\n'))));
        if (!name.empty()) services.push_back(name);
    });
    services.erase(std::unique(services.begin(), services.end()), services.end());
    if (services.empty()) return;
    const auto tell = [&](Entry entry, const std::string& text) { machine.log.write(Unit::Others, entry, text); };
    tell(Entry::Message, machine.texts.text("IDS_UNCONFIG_REMOVING_SERVICES"));
    std::string list;
    for (const std::string& service : services) {
        list += service + "\n";
        tell(Entry::Message, service + "\n");
    }
    const std::string registered = package.registeredLocation(LocationKind::Application);
    const std::string program =
        machine.files.ensureTrailingSlash(registered.empty() ? package.location : registered) + "bin/cfgpanel";
    if (!machine.files.isExecutable(program))
        return tell(Entry::Warning, machine.texts.format("IDS_WARN_NO_CONFIGURATION_PROGRAM", {program}));
    const std::string file = machine.run.ownFolder + "removeservices.txt";
    const std::string arguments =
        package.registersLocationOnly ? " " + machine.macros.expandMacros(package.configurationArguments) : "";
    // Waits for the program, because the removal of the package's files follows once this returns.
    if (machine.files.write(file, list))
        machine.programs.run("\"" + program + "\" -z \"" + file + "\"" + arguments, {.waits = true});
}

}  // namespace installer
