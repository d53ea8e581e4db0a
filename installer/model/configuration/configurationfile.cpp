#include "installer/model/configuration/configurationfile.h"

#include <algorithm>
#include <cstdlib>
#include <functional>
#include <ranges>

#include <pugixml.hpp>

#include "installer/services/textutilities.h"
#include "platform/paths/paths.h"

namespace installer {

namespace {

using Kind = ConfigurationStep::Kind;

struct Attribute {
    std::string_view name;
    std::string ConfigurationStep::*field;
};
struct Element {
    std::string_view name;
    Kind kind;
    bool isTakenBack;
    std::vector<Attribute> attributes;
};
const std::vector<Element>& elements() {
    using S = ConfigurationStep;
    static const std::vector<Element> Elements = {
        {"inivalue",
         Kind::IniValue,
         false,
         {{"file", &S::file}, {"section", &S::section}, {"name", &S::name}, {"value", &S::value}}},
        {"registryvalue",
         Kind::SettingsValue,
         true,
         {{"rootkey", &S::rootKey},
          {"keypath", &S::keyPath},
          {"name", &S::name},
          {"type", &S::type},
          {"value", &S::value}}},
        {"comfile", Kind::ServerFile, true, {{"file", &S::file}}},
        {"complusapplication", Kind::Application, true, {{"name", &S::name}}},
        {"component", Kind::ApplicationPart, false, {{"file", &S::file}}},
        {"command",
         Kind::Command,
         true,
         {{"application", &S::application},
          {"condition", &S::condition},
          {"arguments", &S::arguments},
          {"sucessstatus", &S::successStatus},
          {"windowstyle", &S::windowStyle},
          {"waitforexit", &S::waitForExit},
          {"waitforexitseconds", &S::waitSeconds}}},
    };
    return Elements;
}

std::string settingsKey(const ConfigurationStep& step) {
    for (const auto& [word, root] :
         {std::pair("HKLM", "HKEY_LOCAL_MACHINE\\"), std::pair("HKCR", "HKEY_CLASSES_ROOT\\"),
          std::pair("HKCU", "HKEY_CURRENT_USER\\")})
        if (step.rootKey == word) return root + step.keyPath;
    return step.rootKey + step.keyPath;
}

// In the order in which they begin in the file, however deep they stand.
class EachElement : public pugi::xml_tree_walker {
  public:
    explicit EachElement(std::function<void(const pugi::xml_node&)> read) : read_(std::move(read)) {}
    bool for_each(pugi::xml_node& node) override {
        if (node.type() == pugi::node_element) read_(node);
        return true;
    }

  private:
    std::function<void(const pugi::xml_node&)> read_;
};

// The file's folder is the current one until this is destroyed.
class CurrentFolder {
  public:
    CurrentFolder(const Files& files, const std::string& folder)
        : files_(files), before_(files.currentFolder().value_or("")) {
        files_.setCurrentFolder(folder);
    }
    ~CurrentFolder() {
        if (!before_.empty()) files_.setCurrentFolder(before_);
    }
    CurrentFolder(const CurrentFolder&) = delete;

  private:
    const Files& files_;
    std::string before_;
};

}  // namespace

ConfigurationFile::ConfigurationFile(Machine& machine, std::string file, Run run, std::string tag, bool logsHere,
                                     ApplicationCatalogue* applications)
    : machine_(machine),
      file_(machine.files.fullPath(file).value_or(file)),
      run_(run),
      tag_(std::move(tag)),
      logsHere_(logsHere),
      applications_(applications ? *applications : noApplications_) {}

int ConfigurationFile::process() {
    defineMacros();
    if (machine_.log.secondPath().empty()) machine_.log.setSecondPath(openLog());
    machine_.log.useSecond(true);
    int result = 2;
    {
        const CurrentFolder here(machine_.files, machine_.files.pathPart(file_));
        tell(Entry::Message, "IDS_DWCONFIG_COMPONENT_HEADER", {});
        tell(Entry::Message, "IDS_DWCONFIG_LOADING_FILE", {file_});
        if (read()) result = (run_ == Run::Apply ? applyAll() : takeBackAll()) ? 0 : 1;
    }
    tell(Entry::Message, "IDS_DWCONFIG_FINISHED_PROCESSING_FILE", {});
    machine_.log.useSecond(false);
    if (result) machine_.run.configurationSucceeded = false;
    return result;
}

void ConfigurationFile::defineMacros() {
    const Files& files = machine_.files;
    machine_.macros.setMacro("CFGDIR", files.stripTrailingSlash(files.pathPart(file_)), true);
    machine_.macros.setMacro("TMPDIR", files.stripTrailingSlash(machine_.run.temporaryFolder), true);
    machine_.macros.setMacro("SYSDIR", "$(WINSYSDIR)", true);
}

std::string ConfigurationFile::openLog() const {
    const Files& files = machine_.files;
    std::string folder = files.pathPart(machine_.log.path());
    if (logsHere_)
        folder = files.currentFolder().value_or("");
    else if (run_ == Run::TakeBack)
        folder = files.fullPath(machine_.run.setupFolder + "../instlog/").value_or(folder);
    return files.ensureTrailingSlash(folder) + "dwconfig-" + (tag_.empty() ? "" : tag_ + "-") + machine_.run.timeStamp +
           ".log";
}

bool ConfigurationFile::read() {
    const Result<std::string> text = platform::readFile(file_);
    if (!text) return refuse(0, text.error().text);
    pugi::xml_document document;
    const pugi::xml_parse_result parsed = document.load_buffer(text->data(), text->size());
    if (!parsed) {
        const std::string_view before = std::string_view(*text).substr(0, parsed.offset);
        return refuse(1 + std::ranges::count(before, '\n'), parsed.description());
    }
    EachElement elements([this](const pugi::xml_node& element) { read(element); });
    document.traverse(elements);
    return true;
}

bool ConfigurationFile::refuse(std::ptrdiff_t line, const std::string& reason) const {
    machine_.log.write(Unit::Others, Entry::Error,
                       "FATAL ERROR: Unable to load/parse configuration file '" + file_ +
                           "'. \nFatal error on or before line " + std::to_string(line) + " :" + reason + "\n");
    return false;
}

void ConfigurationFile::read(const pugi::xml_node& element) {
    if (!element.first_attribute()) return;
    const std::string_view name = element.name();
    if (name == "macro") {
        const std::string macro = expanded(element.attribute("name").value());
        const std::string value = expanded(element.attribute("value").value());
        machine_.macros.setMacro(macro, value);
        tell(Entry::Message, "IDS_DWCONFIG_DEFINED_MACRO", {macro, value});
    }
    const auto found = std::ranges::find(elements(), name, &Element::name);
    if (found == elements().end() || (run_ == Run::TakeBack && !found->isTakenBack)) return;
    ConfigurationStep& step = steps_.emplace_back();
    step.kind = found->kind;
    for (const Attribute& known : found->attributes)
        if (const pugi::xml_attribute given = element.attribute(known.name.data()))
            step.*known.field = expanded(given.value());
}

// Macros stand in brackets here: [NAME], [$NAME] or $(NAME).
std::string ConfigurationFile::expanded(std::string text) const {
    for (const auto& [bracket, meant] : {std::pair("[$", "$("), std::pair("[", "$("), std::pair("]", ")")})
        text = replaceSubstrings(text, bracket, meant);
    return machine_.macros.expandPath(text);
}

bool ConfigurationFile::applyAll() {
    bool succeeded = true;
    std::string application;
    std::vector<std::string> libraries;
    const auto finishApplication = [&] {
        if (!application.empty() && !libraries.empty()) succeeded &= installApplication(application, libraries);
        libraries.clear();
    };
    for (const ConfigurationStep& step : steps_) {
        if (step.kind == Kind::ApplicationPart) {
            libraries.push_back(step.file);
            continue;
        }
        finishApplication();
        if (step.kind == Kind::Application)
            application = step.name;
        else
            succeeded &= apply(step);
    }
    finishApplication();
    return succeeded;
}

bool ConfigurationFile::takeBackAll() {
    bool succeeded = true;
    for (const ConfigurationStep& step : steps_ | std::views::reverse) succeeded &= takeBack(step);
    return succeeded;
}

bool ConfigurationFile::apply(const ConfigurationStep& step) {
    countStep();
    switch (step.kind) {
        case Kind::IniValue:
            return writeIni(step);
        case Kind::SettingsValue:
            return writeSetting(step);
        case Kind::ServerFile:
            return machine_.programs.registerServerFile(step.file, false);
        case Kind::Command:
            return runCommand(step);
        default:
            return true;
    }
}

bool ConfigurationFile::takeBack(const ConfigurationStep& step) {
    if (step.kind == Kind::SettingsValue) return removeSetting(step);
    countStep();
    switch (step.kind) {
        case Kind::ServerFile:
            return machine_.programs.registerServerFile(step.file, true);
        case Kind::Application:
            return ended(removeApplication(applications_, step.name), "IDS_DWCONFIG_COMPLUS_REMOVE", {step.name});
        case Kind::Command:
            return runCommand(step);
        default:
            return true;
    }
}

bool ConfigurationFile::writeIni(const ConfigurationStep& step) {
    const bool written = machine_.ini.write(step.file, step.section, step.name, step.value).has_value();
    return ended(written, "IDS_DWCONFIG_INI", {step.file, step.section, step.name, step.value});
}

bool ConfigurationFile::writeSetting(const ConfigurationStep& step) {
    const std::string key = settingsKey(step);
    platform::SettingsValue value = step.value;
    if (step.type == "REG_DWORD") value = static_cast<std::uint32_t>(std::strtol(step.value.c_str(), nullptr, 10));
    const bool isKnown = step.type == "REG_DWORD" || step.type == "REG_SZ" || step.type == "REG_EXPAND_SZ";
    const bool written =
        isKnown && machine_.settings.createKey(key) && machine_.settings.setValue(key, step.name, value);
    return ended(written, "IDS_DWCONFIG_REG", {key, step.name, step.type, step.value});
}

bool ConfigurationFile::removeSetting(const ConfigurationStep& step) {
    const Settings& settings = machine_.settings;
    const std::string key = settingsKey(step);
    if (!settings.keyExists(key)) return true;
    countStep();
    const bool removed = settings.deleteValue(key, step.name).has_value();
    ended(removed, "IDS_DWCONFIG_REG_REMOVE", {key, step.name});
    // Keys that are empty now go with it, up to the first that isn't.
    for (const std::string& deleted : settings.deleteEmptyKeys(key))
        tell(Entry::Message, "IDS_DWCONFIG_REG_REMOVE_KEY", {deleted});
    return removed;
}

bool ConfigurationFile::runCommand(const ConfigurationStep& step) {
    const bool applies = run_ == Run::Apply;
    if (step.condition == (applies ? "REMOVE" : "ADD")) {
        tell(Entry::Message, applies ? "IDS_DWCONFIG_COMMAND_UNINSTALL_SKIP" : "IDS_DWCONFIG_COMMAND_INSTALL_SKIP",
             {step.application, step.arguments});
        return true;
    }
    const bool hasLimit = std::strtol(step.waitSeconds.c_str(), nullptr, 10) >= 1;
    tell(Entry::Message, hasLimit ? "IDS_DWCONFIG_COMMAND_WAIT_SECONDS" : "IDS_DWCONFIG_COMMAND",
         {step.application, step.arguments, step.successStatus, step.windowStyle,
          hasLimit ? step.waitSeconds : step.waitForExit});
    return machine_.programs.runProcess({.program = step.application,
                                         .arguments = step.arguments,
                                         .expectedExitCode = step.successStatus,
                                         .wait = step.waitForExit,
                                         .timeoutSeconds = step.waitSeconds}) == 0;
}

bool ConfigurationFile::installApplication(const std::string& name, const std::vector<std::string>& libraries) {
    countStep();
    for (const std::string& library : libraries) tell(Entry::Message, "IDS_DWCONFIG_COMPONENT", {library});
    return ended(installer::installApplication(applications_, name, libraries), "IDS_DWCONFIG_COMPLUS_ADD", {name});
}

void ConfigurationFile::tell(Entry entry, const char* key, Values values) const {
    machine_.log.write(Unit::Others, entry, machine_.texts.format(key, values));
}

bool ConfigurationFile::ended(bool succeeded, const std::string& key, Values values) const {
    tell(succeeded ? Entry::Message : Entry::Error, succeeded ? key.c_str() : (key + "_FAILED").c_str(), values);
    return succeeded;
}

}  // namespace installer
