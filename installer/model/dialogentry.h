// One page of the wizard, as a definition describes it. An answer file has the same answers in a section for each page.
// Most texts belong to some kinds of pages; those with numbers belong together by their place.
//
//     DialogEntry page(DialogEntry::Kind::Location);
//     page.location = "$(APPPATH)";
//     if (page.applies(package)) ...      // else it is left out
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "installer/model/conditional.h"

namespace installer {

// Texts name macros and symbols as "$(NAME)" or just by their names. This is the name.
std::string macroName(std::string_view reference);

struct DialogEntry {
    enum class Kind : std::int32_t {
        Welcome = 0,
        WelcomeWithLanguage = 1,
        Agreement = 2,
        FurtherAgreement = 3,
        UserInformation = 4,
        Location = 5,
        SeveralLocations = 6,
        Components = 7,
        Summary = 8,
        Languages = 9,
        CharacterSet = 11,
        InstallType = 12,
        ShortcutFolder = 13,
        Information = 16,
        AdministrativeComponents = 17,
        Message = 20,
        Services = 21,  // comes with the location page, never from a definition
        DynamicLocation = 22,
        SeveralLocationsOlder = 23,
        ProductLanguage = 24,
        ConfigurationInformation = 25,
    };

    explicit DialogEntry(Kind kind = Kind::Welcome, std::string title = {}, std::int32_t flow = 0)
        : kind(kind), flow(flow), title(std::move(title)) {}

    Kind kind;
    std::int32_t flow;  // 1: only shown for an administrative install, else only for all others
    std::string title, description;
    std::string preselected;  // the choice that the page begins with, and keeps

    // Locations. The texts name macros or are folders with macros in them.
    std::string location, secondLocation, documentation, tour, samples, programData;
    bool isOnNetwork = false;

    std::string agreementFile, agreementText;
    std::int32_t agreementVariant = 0;

    std::string userNameMacro, companyMacro;
    std::string programFolder, allUsers;  // of shortcuts

    // Up to six values that are asked for, and what they must be.
    std::array<std::string, 6> labels, values;
    std::string valueType;  // "DIR_EXISTS", "URI" or any
    std::string valueLink;  // "value1=value2"
    std::string fixedValues;

    // Up to six choices.
    std::string choiceMacro;
    std::array<std::string, 6> choiceValues, choiceLabels;
    std::string chosenLabel;  // of this run; not stored

    std::vector<std::string> languageMacros, languageLabels;  // side by side

    std::string typeMacro;     // gets DEFAULT, CUSTOM or MINIMAL
    std::string optionSymbol;  // of the page's check box
    std::string optionLabel, guideText;
    std::array<std::string, 2> rowDescriptions;

    bool withoutStep = false;  // it has no line in the list of steps
    bool showsState = true;

    std::vector<Requirement> conditions;
    std::map<std::string, Requirement> namedConditions;  // of single values of the page

    // Read and written, and of no use.
    std::array<std::string, 10> kept;

    // Whether the page is shown. Its conditions are tested in their order up to the first that doesn't hold; each that
    // does defines its macro.
    bool applies(Package& package) const;
    // Whether a value of the page is asked for. True when there is no condition of that name.
    bool applies(Package& package, const std::string& name) const;
};

template <class Stream>
void fields(Stream& stream, DialogEntry& entry) {
    auto& kept = entry.kept;
    stream(entry.kind, entry.flow);
    stream(entry.agreementFile, kept[0], entry.location, entry.documentation, entry.tour, entry.samples);
    stream(entry.title, entry.description, kept[1], entry.preselected);
    for (int i = 2; i < 9; ++i) stream(kept[i]);
    for (int i = 0; i < 5; ++i) stream(entry.labels[i]);
    for (int i = 0; i < 5; ++i) stream(entry.values[i]);
    stream(entry.choiceMacro);
    for (std::string& value : entry.choiceValues) stream(value);
    for (std::string& label : entry.choiceLabels) stream(label);
    stream(entry.typeMacro, entry.optionSymbol, entry.programFolder, entry.allUsers);
    stream(entry.userNameMacro, entry.companyMacro, entry.conditions, entry.languageMacros, entry.languageLabels);
    stream.since(6, entry.showsState);
    stream.since(24, entry.labels[5], entry.values[5], entry.namedConditions);
    stream.since(26, entry.valueType);
    stream.since(27, entry.valueLink);
    stream.since(29, entry.fixedValues);
    stream.since(30, entry.agreementText, entry.optionLabel, kept[9]);
    stream.since(31, entry.agreementVariant);
    stream.since(32, entry.secondLocation);
    stream.since(39, entry.isOnNetwork);
    stream.since(40, entry.rowDescriptions[0], entry.rowDescriptions[1]);
    stream.since(41, entry.programData);
    stream.since(42, entry.guideText);
    stream.since(44, entry.withoutStep);
}

}  // namespace installer
