// A configuration file: changes of ini files and settings, servers to register and commands, in XML.
//
//     <configuration>
//       <macro name="DATA" value="[APPPATH]/data"/>
//       <inivalue file="site.ini" section="Site" name="Data" value="[DATA]"/>
//       <registryvalue rootkey="HKLM" keypath="Software\Mirvane\Site" name="Seats" type="REG_DWORD" value="10"/>
//       <command application="/usr/bin/systemctl" arguments="daemon-reload" condition="ADD"/>
//     </configuration>
//
//     ConfigurationFile(machine, "site.xml", ConfigurationFile::Run::Apply).process()
//
// Elements may stand in one another; only their order counts. Taken back they are from the last one to the first, and
// values in ini files stay. While the file is processed, its folder is the current one, and a log of its own is
// written.
#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "installer/model/configuration/applicationcatalogue.h"
#include "installer/services/machine.h"

namespace pugi {
class xml_node;
}

namespace installer {

// One change that the file asks for. What an attribute doesn't say stays as it is here.
struct ConfigurationStep {
    enum class Kind { IniValue, SettingsValue, ServerFile, Application, ApplicationPart, Command };

    Kind kind = Kind::IniValue;
    std::string application, arguments, condition, file, keyPath, name, rootKey, section, value;
    std::string successStatus = "0", type = "REG_SZ", waitForExit = "YES", waitSeconds = "0", windowStyle = "HIDDEN";
};

class ConfigurationFile {
  public:
    enum class Run { Apply, TakeBack };

    // `tag` becomes a part of the log's name; `logsHere` puts it into the current folder.
    ConfigurationFile(Machine& machine, std::string file, Run run, std::string tag = {}, bool logsHere = false,
                      ApplicationCatalogue* applications = nullptr);

    // 0: all steps succeeded; 1: one didn't; 2: the file can't be read, and nothing was changed.
    int process();

  private:
    std::string openLog() const;
    void defineMacros();
    bool read();
    void read(const pugi::xml_node& element);
    bool refuse(std::ptrdiff_t line, const std::string& reason) const;
    std::string expanded(std::string text) const;

    bool applyAll();
    bool takeBackAll();
    bool apply(const ConfigurationStep& step);
    bool takeBack(const ConfigurationStep& step);
    bool writeIni(const ConfigurationStep& step);
    bool writeSetting(const ConfigurationStep& step);
    bool removeSetting(const ConfigurationStep& step);
    bool runCommand(const ConfigurationStep& step);
    bool installApplication(const std::string& name, const std::vector<std::string>& libraries);

    void tell(Entry entry, const char* key, Values values) const;
    // Tells how a step has ended; the text for a failure has "_FAILED" behind the key.
    bool ended(bool succeeded, const std::string& key, Values values) const;
    void countStep() { tell(Entry::Message, "IDS_DWCONFIG_STEP_COUNT", {step_++}); }

    Machine& machine_;
    std::string file_;
    Run run_;
    std::string tag_;
    bool logsHere_;
    NoApplications noApplications_;
    ApplicationCatalogue& applications_;
    std::vector<ConfigurationStep> steps_;
    int step_ = 1;
};

}  // namespace installer
