#include "installer/run/usage.h"

namespace installer {

namespace {

constexpr char AllFlags[] =
    "usage:\tsuitesetup [ -buildnum | -h | -s [<filename>] | -u ]\n"
    "options:\n"
    "\t-a\t\t(windows only) run in administrative mode\n"
    "\t--allflags\t\tdisplays all available flags\n"
    "\t-buildnum\t\tdisplays current build version number\n"
    "\t-bypass\t\t(windows only) ignore an existing reboot flag\n"
    "\t-c\t\texecute collect functionality using default file - \"collect.msp\"\n"
    "\t-collectfile\n"
    "\t   <filename>\texecute collect functionality using provided file name\n"
    "\t-cref\t\tverify collect source files\n"
    "\t-h\t\tprint help menu\n"
    "\t-i <filename>\tinput binary definition file to execute (default \"setup.msp\")\n"
    "\t-nologo\t\tdo not display copyright notice\n"
    "\t-o\t\tcreate the \"options.ini\" file in the current directory\n"
    "\t-s [<filename>]\texecute silent install optionally using <filename> (default: \"response.ans\")\n"
    "\t-ans [<filename>]\tcreate a silent install file, optionally using <filename> (default: \"response.ans\")\n"
    "\t-u\t\tuninstall\n"
    "\t-ver\t\tcreate the \"versions.ini\" file in the current directory\n"
    "\t-zip\t\tcompresses files to the \"zipfiles\" directory\n"
    "\t-verbose\t\tinstallation log displays more detail\n"
    "\t-wct <XmlFile>\t(windows only) Windows Configuration Tool runs the specified XML file\n";

}  // namespace

std::optional<int> showTexts(Machine& machine, const Options& options) {
    const Texts& texts = machine.texts;
    const bool removes = options.uninstall;
    const auto show = [&](const std::string& text) {
        machine.user.ask({texts.text(removes ? "IDS_UNINSTALL_WIZARD_TITLE" : "IDS_INSTALLATION_WIZARD_TITLE"),
                          text,
                          {texts.text("IDS_OK")}});
    };
    if (!options.valid) {
        const char* usage = removes ? "IDS_USAGE_UNINST_EXE" : "IDS_USAGE_SUITESETUP_EXE";
        show(texts.format(options.configures ? "IDS_USAGE_WCT_SUITESETUP_EXE" : usage, {options.program}));
        return 1;
    }
    if (options.help)
        show(texts.format(removes ? "IDS_HELP_UNINST_EXE" : "IDS_HELP_SUITESETUP_EXE", {options.program}));
    else if (options.buildNumber)
        show(texts.format("IDS_BUILD_VERSION_SUITESETUP_EXE", {options.program, 7, 0, 854, 0}));
    else if (options.allFlags)
        show(AllFlags);
    else
        return {};
    return 0;
}

}  // namespace installer
