// What is about to be installed, for the last page before it, and for the log.
#include <algorithm>

#include "installer/model/package.h"
#include "installer/services/helpers.h"
#include "installer/services/textutilities.h"
#include "platform/text/text.h"

namespace installer {

namespace {

constexpr char LineEnd[] = "\r\n", EmptyLine[] = "\r\n\r\n";

class Summary {
  public:
    explicit Summary(Package& package) : package_(package), machine_(package.machine) {}

    std::string text() {
        std::string text = machine_.texts.text("IDS_SUMMARY_COMPONENTS") + LineEnd;
        const std::string components = this->components();
        text += components.empty() ? machine_.texts.text("IDS_SUMMARY_NO_COMPONENTS") + LineEnd : components;
        text += space() + EmptyLine;
        text += dialogs() + LineEnd;
        return text + machine_.texts.text("IDS_SUM_ERR_LOG_LOCATION") + LineEnd + package_.summaryErrorLog() +
               EmptyLine;
    }

  private:
    std::string expand(const std::string& text) const { return machine_.macros.expandPath(text); }
    // Of a text that names a macro, with or without "$(" and ")".
    std::string valueOf(const std::string& macro) const {
        return macro.empty() || macro == "$()" ? "" : expand("$(" + macroName(macro) + ")");
    }

    std::string components() const {
        std::string text;
        package_.walkDown([&](Component& component, int depth) {
            if (!component.has(Component::Offered) || component.has(Component::Excluded)) return false;
            if (!component.has(Component::Selected)) return true;
            const std::string indent(2 * (depth + 1), ' ');
            text += indent + expand(component.title) + LineEnd;
            for (const std::string& item : splitString(expand(component.summaryItems), ','))
                text += indent + indent + "->" + item + LineEnd;
            return true;
        });
        return text;
    }

    // A row for each mount point that gets something.
    std::string space() const {
        std::string text = machine_.texts.text("IDS_INSLOCATION_DESC3");
        const auto row = [&](const std::string& mount, const std::string& needed, const std::string& free) {
            const auto cell = [](const std::string& value, std::size_t width) {
                const std::size_t length = platform::characterCount(value);
                return value + std::string(length < width ? width - length : 0, ' ');
            };
            text += LineEnd + cell(mount, 15) + " " + cell(needed, 15) + " " + cell(free, 15);
        };
        row(machine_.texts.text("IDS_DRIVE_COLUMN_ONE"), machine_.texts.text("IDS_DRIVE_COLUMN_TWO"),
            machine_.texts.text("IDS_DRIVE_COLUMN_THREE"));
        for (const auto& [mount, bytes] : package_.spaceByMount()) {
            const std::optional<std::uint64_t> free = machine_.files.freeSpace(mount);
            row(mount, sizeText(machine_, bytes), free ? sizeText(machine_, static_cast<std::int64_t>(*free)) : "?");
        }
        return text;
    }

    std::string dialogs() const {
        std::string text = machine_.texts.text("IDS_SUMMARY_DIALOGS") + LineEnd;
        for (const DialogEntry& entry : package_.dialogs) text += page(entry);
        return text;
    }

    std::string page(const DialogEntry& entry) const {
        using Kind = DialogEntry::Kind;
        const bool isLocation = entry.kind == Kind::Location || entry.kind == Kind::DynamicLocation;
        if (isLocation && entry.isOnNetwork && !entry.applies(package_)) return {};
        switch (entry.kind) {
            case Kind::UserInformation:
                return title(entry, "IDS_DLG_USERINFO_TITLE") + people(entry) + LineEnd;
            case Kind::Location:
            case Kind::DynamicLocation:
                return title(entry, "IDS_DLG_ENTERPRISEPATH_TITLE") + location(entry) + EmptyLine;
            case Kind::SeveralLocations:
            case Kind::SeveralLocationsOlder:
                return title(entry, "IDS_DLG_ENTERPRISEPATH_TITLE") + locations();
            case Kind::Languages:
                return title(entry, "IDS_DLG_LANGUAGESEL") + languages(entry) + LineEnd;
            case Kind::CharacterSet:
                return title(entry, "IDS_DLG_CHARACTERSET") + entry.chosenLabel + EmptyLine;
            case Kind::InstallType:
                return title(entry, "IDS_DLG_INSTALLTYPE_TITLE") + installType(entry) + EmptyLine;
            case Kind::Information:
            case Kind::ConfigurationInformation:
                return title(entry, "IDS_DLG_INFORMATION") + values(entry) + EmptyLine;
            default:
                return {};
        }
    }

    std::string title(const DialogEntry& entry, const char* usual) const {
        const std::string own = expand(entry.title);
        return format(machine_.texts.text("IDS_DLG_TITLE_FORMAT") + LineEnd,
                      {own.empty() ? machine_.texts.text(usual) : own});
    }
    std::string people(const DialogEntry& entry) const {
        const auto line = [&](const char* key, const std::string& macro, const std::string& usual) {
            return machine_.texts.format(key, {macro.empty() || macro == "$()" ? usual : valueOf(macro)}) + LineEnd;
        };
        return line("IDS_USERINFO_USER", entry.userNameMacro, package_.user) +
               line("IDS_USERINFO_COMP", entry.companyMacro, package_.company);
    }
    std::string location(const DialogEntry& entry) const {
        if (entry.isOnNetwork) return machine_.run.networkFolder;
        const bool hasSecond = entry.kind == DialogEntry::Kind::DynamicLocation && !package_.secondLocation.empty();
        return package_.location + (hasSecond ? LineEnd + package_.secondLocation : "");
    }
    std::string locations() const {
        const Texts& texts = machine_.texts;
        const auto line = [&](const char* key, const std::string& path) { return texts.format(key, {path}) + LineEnd; };
        return line("IDS_MULTIPATH_APP", package_.location) + line("IDS_MULTIPATH_DOC", package_.documentation) +
               line("IDS_MULTIPATH_TOUR", package_.tour) +
               (package_.withoutDataFolder ? "" : line("IDS_MULTIPATH_PROGRAMDATA", package_.programData)) +
               line("IDS_MULTIPATH_SAMP", package_.samples);
    }
    std::string languages(const DialogEntry& entry) const {
        std::string text;
        for (std::size_t i = 0; i < std::min(entry.languageMacros.size(), entry.languageLabels.size()); ++i)
            if (valueOf(entry.languageMacros[i]) == "TRUE") text += expand(entry.languageLabels[i]) + LineEnd;
        return text;
    }
    std::string installType(const DialogEntry& entry) const {
        const std::string type = valueOf(entry.typeMacro);
        // The texts are those of the page's buttons, with the letters that press them.
        for (const auto& [name, key, letter] : {std::tuple("DEFAULT", "IDS_INSTYPE_DEFAULT_RADIO", "(&D)"),
                                                std::tuple("CUSTOM", "IDS_INSTYPE_CUSTOM_RADIO", "(&C)"),
                                                std::tuple("MINIMAL", "IDS_INSTYPE_MINIMAL_RADIO", "(&M)")})
            if (type == name) {
                const std::string text = machine_.texts.text(key);
                return replaceSubstrings(text, text.find(letter) == std::string::npos ? "&" : letter, "");
            }
        return type;
    }
    std::string values(const DialogEntry& entry) const {
        std::string text;
        for (std::size_t i = 0; i < entry.values.size(); ++i)
            if (const std::string value = expand(entry.values[i]); !value.empty())
                text += expand(entry.labels[i]) + "\r\n\t" + value + LineEnd;
        return text;
    }

    Package& package_;
    Machine& machine_;
};

}  // namespace

const std::string& Package::summary(bool again) {
    if (again || summaryText.empty()) summaryText = Summary(*this).text();
    return summaryText;
}

std::string Package::summaryErrorLog() const {
    const Files& files = machine.files;
    const std::string log = machine.macros.expandPath(logFile);
    const std::string name = files.fileNamePart(log);
    std::string folder = log.substr(0, log.size() - name.size());
    if (is(Administrative)) folder = machine.run.temporaryFolder;
    const std::size_t end = name.rfind('.');
    return folder + name.substr(0, end) + "_summary_error" + (end == std::string::npos ? ".log" : name.substr(end));
}

std::string Package::copyrightFile() const {
    const std::string own =
        copyright.empty() ? "copyright_" + toLower(machine.texts.languageCode()) + ".txt" : copyright;
    const std::string name = machine.macros.expandPath(own);
    return name.empty() ? "" : machine.run.setupFolder + name;
}

bool Package::hasPage(DialogEntry::Kind kind, std::int32_t flow) const {
    return std::ranges::any_of(dialogs,
                               [&](const DialogEntry& entry) { return entry.kind == kind && entry.flow == flow; });
}

void Package::readPageDefaults() {
    const auto isOn = [&](const std::string& reference) {
        const std::optional<Symbol> symbol = machine.macros.symbol(macroName(toUpper(platform::trim(reference))));
        return symbol ? std::optional(symbol->isSet && symbol->kind == Symbol::Kind::Boolean && symbol->boolean)
                      : std::nullopt;
    };
    // A page that is shown asks for itself.
    for (const auto& [name, entry] : namedDialogs) {
        if (hasPage(entry.kind)) continue;
        if (entry.kind == DialogEntry::Kind::ShortcutFolder)
            machine.run.forAllUsers = isOn(entry.allUsers).value_or(machine.run.forAllUsers);
        if (entry.kind == DialogEntry::Kind::InstallType && typeSetsWorkstation)
            if (const std::optional<bool> on = isOn(entry.optionSymbol))
                modes = *on ? modes | Workstation : modes & ~Workstation;
    }
}

}  // namespace installer
