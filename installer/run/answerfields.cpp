#include "installer/run/answerfields.h"

#include <algorithm>

#include "installer/run/location.h"
#include "installer/run/refusal.h"
#include "installer/services/textutilities.h"
#include "platform/text/text.h"

namespace installer {

namespace {

using Fields = std::vector<AnswerField>;
using Kind = DialogEntry::Kind;

// "$(Name)" and "name" are both the key "NAME".
std::string keyOf(const std::string& variable) {
    return macroName(toUpper(platform::trim(variable)));
}

class PageFields {
  public:
    PageFields(Package& package, const DialogEntry& page) : package_(package), machine_(package.machine), page_(page) {}

    Fields fields() {
        switch (page_.kind) {
            case Kind::WelcomeWithLanguage:
                return setupLanguages();
            case Kind::Agreement:
                return agreement();
            case Kind::UserInformation:
                return {person(page_.userNameMacro, "Base Rendition User", package_.user),
                        person(page_.companyMacro, "Base Rendition Company", package_.company)};
            case Kind::Location:
            case Kind::SeveralLocations:
            case Kind::SeveralLocationsOlder:
            case Kind::DynamicLocation:
                return locations();
            case Kind::Languages:
                return languages();
            case Kind::CharacterSet:
                return characterSets();
            case Kind::InstallType:
                return workstation();
            case Kind::ShortcutFolder:
                return shortcuts();
            case Kind::ProductLanguage:
                return productLanguage();
            case Kind::ConfigurationInformation:
                return configuration();
            default:
                return {};
        }
    }

  private:
    std::string valueOf(const std::string& variable) const {
        return machine_.macros.expandMacros("$(" + keyOf(variable) + ")");
    }
    // One that asks for the value of a macro.
    AnswerField macro(const std::string& variable, const char* missingKey = nullptr) const {
        Machine& machine = machine_;
        const std::string key = keyOf(variable);
        return {.key = key,
                .value =
                    [&machine, key] {
                        const std::string reference = "$(" + key + ")", value = machine.macros.expandMacros(reference);
                        return value == reference ? "" : value;
                    },
                .take = [&machine, key](const std::string& answer) -> Result<void> {
                    machine.macros.setMacro(key, answer);
                    return {};
                },
                .missingKey = missingKey};
    }

    Fields setupLanguages() {
        Fields fields;
        Texts& texts = machine_.texts;
        for (const std::string& code : texts.codes())
            fields.push_back({.key = code,
                              .value = [&texts, code] { return texts.languageCode() == code ? "1" : "0"; },
                              .take = [&texts, code](const std::string& answer) -> Result<void> {
                                  if (answer == "1") texts.loadCatalog(texts.codeValue(code));
                                  return {};
                              }});
        return fields;
    }

    Fields agreement() {
        Machine& machine = machine_;
        return {{.key = "I Agree",
                 .value = [] { return "n"; },
                 .take = [&machine](const std::string& answer) -> Result<void> {
                     if (toLower(answer) == "y") return {};
                     return refuse(machine, "IDS_ERR_LICENSE_NOT_ACCEPTED");
                 },
                 .comments = {machine.texts.text("IDS_LICENSE_INFO2"), machine.texts.text("IDS_LICENSE_INFO1")}}};
    }

    // Whoever a location belongs to already stays its owner.
    AnswerField person(const std::string& variable, const char* kept, std::string& person) {
        AnswerField field = macro(variable);
        field.take = [kept, &person, key = field.key, &package = package_](const std::string& answer) {
            const Machine& machine = package.machine;
            const std::string list = machine.files.ensureTrailingSlash(package.location) + "rendition.dat";
            const bool isKept = !package.registered && !package.location.empty() && machine.files.fileExists(list);
            const std::string owner = isKept ? machine.ini.read(list, "Rendition", kept) : "";
            person = owner.empty() ? answer : owner;
            package.machine.macros.setMacro(key, person);
            return Result<void>();
        };
        return field;
    }

    Fields locations() {
        Package& package = package_;
        const DialogEntry& page = page_;
        const auto field = [&](const std::string& variable, auto take) {
            AnswerField field = macro(variable, "IDS_ERR_PATH_EMPTY");
            field.take = [&package, &page, take, key = field.key](const std::string& answer) {
                return take(package, page, key, answer);
            };
            return field;
        };
        Fields fields = {field(page.location, takeLocation)};
        const auto addFolder = [&](const std::string& variable, std::string Package::*place, const char* usual) {
            fields.push_back(field(variable, [place, usual](Package& package, const DialogEntry&,
                                                            const std::string& key, const std::string& answer) {
                return takeFolder(package, key, answer, package.*place, usual);
            }));
        };
        if (page.kind == Kind::DynamicLocation) fields.push_back(field(page.secondLocation, takeSecondLocation));
        if (page.kind == Kind::SeveralLocations || page.kind == Kind::SeveralLocationsOlder) {
            addFolder(page.documentation, &Package::documentation, "documentation");
            addFolder(page.tour, &Package::tour, "tour");
            if (page.kind == Kind::SeveralLocations && !package.withoutDataFolder)
                addFolder(page.programData, &Package::programData, "data");
            addFolder(page.samples, &Package::samples, "samples");
        }
        if (package.offersBackup)
            fields.push_back({.key = "BACKUP",
                              .value = [&package] { return package.wantsBackup ? "1" : "0"; },
                              .take = [&package](const std::string& answer) -> Result<void> {
                                  package.wantsBackup = answer == "1" && mayBackUp(package);
                                  return {};
                              }});
        return fields;
    }

    Fields languages() {
        Fields fields;
        for (const std::string& variable : page_.languageMacros) {
            AnswerField field = macro(variable, "IDS_ERR_LANGUAGE_VAR");
            field.value = [value = field.value] { return value() == "TRUE" ? "1" : "0"; };
            field.take = [take = field.take](const std::string& answer) {
                return take(answer == "1" ? "TRUE" : "FALSE");
            };
            fields.push_back(std::move(field));
        }
        return fields;
    }

    // The macro of the choice gets the name of the one that is chosen.
    Fields characterSets() {
        Fields fields;
        const auto chosen = std::make_shared<std::vector<std::string>>();
        const std::string choice = keyOf(page_.choiceMacro);
        for (const std::string& variable : page_.choiceValues) {
            const std::string key = keyOf(variable);
            if (key.empty()) continue;
            fields.push_back(
                {.key = key,
                 .value = [&machine = machine_, choice,
                           key] { return keyOf(machine.macros.expandMacros("$(" + choice + ")")) == key ? "1" : "0"; },
                 .take = [chosen, key](const std::string& answer) -> Result<void> {
                     if (answer == "1") chosen->push_back(key);
                     return {};
                 }});
        }
        if (fields.empty()) return fields;
        // The last one sees what all have answered.
        fields.back().take = [&machine = machine_, choice, chosen,
                              take = fields.back().take](const std::string& answer) -> Result<void> {
            TRY(take(answer));
            if (chosen->size() != 1) return refuse(machine, "IDS_ERR_INVALID_ARGUMENTS_SILENT");
            machine.macros.setMacro(choice, chosen->front());
            return {};
        };
        return fields;
    }

    Fields workstation() {
        return {{.key = "allow",
                 .value = [] { return "0"; },
                 .take =
                     [&package = package_, symbol = keyOf(page_.optionSymbol)](const std::string& answer) {
                         const bool isOn = answer == "1";
                         if (isOn) package.modes |= Package::Workstation;
                         if (!symbol.empty()) package.machine.macros.setSymbol(symbol, Symbol::of(isOn));
                         return Result<void>();
                     },
                 .section = "workstation"}};
    }

    Fields shortcuts() {
        AnswerField folder = macro(page_.programFolder, "IDS_ERR_PROGRAMFOLDER_VAR");
        folder.take = [&package = package_, take = folder.take](const std::string& answer) {
            return take(answer.empty() ? shortcutFolder(package) : answer);
        };
        const std::string symbol = keyOf(page_.allUsers);
        AnswerField everybody{.key = symbol,
                              .value =
                                  [&machine = machine_, symbol] {
                                      const std::optional<Symbol> set = machine.macros.symbol(symbol);
                                      return set && set->boolean ? "1" : "0";
                                  },
                              .take =
                                  [&machine = machine_, symbol](const std::string& answer) {
                                      machine.macros.setSymbol(symbol, Symbol::of(answer == "1"));
                                      machine.run.forAllUsers &= answer == "1";
                                      return Result<void>();
                                  },
                              .missingKey = "IDS_ERR_ALLUSERS_VAR",
                              .mayBeMissing = true};
        return {std::move(folder), std::move(everybody)};
    }

    Fields productLanguage() {
        Package& package = package_;
        return {{.key = "PRODLANG",
                 .value =
                     [&package] {
                         const std::string installed = installedLanguage(package);
                         return installed.empty() ? package.machine.texts.languageCode() : installed;
                     },
                 .take = [&package](const std::string& answer) -> Result<void> {
                     std::string language = installedLanguage(package);
                     if (language.empty()) language = answer;
                     if (language.empty()) language = package.machine.texts.languageCode();
                     package.machine.run.productLanguage = package.productLanguage = language;
                     return {};
                 }}};
    }

    Fields configuration() {
        Fields fields;
        for (const std::string& variable : std::span(page_.values).first(4)) fields.push_back(macro(variable));
        return fields;
    }

    Package& package_;
    Machine& machine_;
    const DialogEntry& page_;
};

const char* usualTitle(Kind kind) {
    switch (kind) {
        case Kind::WelcomeWithLanguage:
            return "IDS_DLG_WELCOME_TITLE";
        case Kind::Agreement:
            return "IDS_DLG_LICENSE_TITLE";
        case Kind::UserInformation:
            return "IDS_DLG_USERINFO_TITLE";
        case Kind::Languages:
            return "IDS_DLG_LANGUAGESEL";
        case Kind::CharacterSet:
            return "IDS_DLG_CHARACTERSET";
        case Kind::ShortcutFolder:
            return "IDS_DLG_SHORTCUT_TITLE";
        case Kind::ProductLanguage:
            return "IDS_DLG_PRODUCT_LANGUAGE_SELECTION_TITLE";
        case Kind::ConfigurationInformation:
            return "IDS_DLG_CONFIGINFORMATION_TITLE";
        default:
            return "IDS_DLG_ENTERPRISEPATH_TITLE";
    }
}

}  // namespace

AnswerPage answerPage(Package& package, const DialogEntry& page) {
    const bool hasOwnTitle = page.kind != Kind::ConfigurationInformation;
    const std::string own = hasOwnTitle ? package.machine.macros.expandMacros(page.title) : "";
    return {own.empty() ? package.machine.texts.text(usualTitle(page.kind)) : own, PageFields(package, page).fields()};
}

}  // namespace installer
