// The file "rendition.dat" of a location: which packages are installed there.
//
//     [Rendition]
//     Base Rendition Name=A,B            their keys, in the order of the alphabet
//     Base Rendition User=...            of those that aren't registered
//     Base Rendition Company=...
#include <algorithm>

#include "installer/model/package.h"
#include "installer/services/textutilities.h"
#include "platform/text/text.h"

namespace installer {

namespace {

using Names = std::vector<std::string>;

constexpr char Section[] = "Rendition", NamesKey[] = "Base Rendition Name";

Names split(std::string_view list) {
    Names names;
    for (const std::string& name : splitString(list, ',')) names.emplace_back(platform::trim(name));
    return names;
}

std::string join(const Names& names) {
    std::string list;
    for (const std::string& name : names) list += (list.empty() ? "" : ",") + name;
    return list;
}

bool contains(const Names& names, const std::string& name) {
    return std::ranges::find(names, name) != names.end();
}

std::string fileIn(const Package& package, const std::string& folder) {
    return package.machine.files.ensureTrailingSlash(folder) + "rendition.dat";
}

std::string readNames(const Package& package, const std::string& file) {
    if (!package.machine.files.fileExists(file)) return {};
    return std::string(platform::trim(package.machine.ini.read(file, Section, NamesKey)));
}

// An update has its new name, and perhaps the one that it replaces.
struct OwnNames {
    OwnNames(const Package& package, bool updates) {
        if (!updates) {
            name = package.keyName();
            return;
        }
        const Names names = splitString(package.machine.macros.expandPath(package.updateKey), '|');
        if (!names.empty()) name = platform::trim(names[0]);
        if (names.size() > 1) before = platform::trim(names[1]);
    }
    std::string name, before;
};

enum class Likeness { Same, Compatible, Different };

Likeness compare(const Package& package, const std::string& found, bool updates) {
    const OwnNames own(package, updates);
    if (own.name.empty()) return Likeness::Different;
    const Names names = split(found);
    if ((!own.before.empty() && own.before == found) || contains(names, own.name)) return Likeness::Same;
    const Names compatible = split(package.machine.macros.expandPath(package.compatibleRenditions));
    return std::ranges::any_of(names, [&](const std::string& name) { return contains(compatible, name); })
               ? Likeness::Compatible
               : Likeness::Different;
}

std::string joinedNames(const Package& package, const std::string& file, bool updates) {
    const OwnNames own(package, updates);
    if (!package.machine.files.fileExists(file)) return own.name;
    Names names = split(readNames(package, file));
    if (!contains(names, own.name) && (own.before.empty() || !contains(names, own.before))) names.push_back(own.name);
    std::ranges::sort(names);
    return join(names);
}

}  // namespace

Package::RenditionCheck Package::checkRendition(const std::string& folder, std::string& message, LocationKind kind,
                                                int row) {
    using Check = RenditionCheck;
    const Files& files = machine.files;
    const bool isUpdate = row == 1 || updates;
    const bool needsOne = isUpdate ? needsRenditionOnUpdate : needsRendition;
    const std::string wanted(platform::trim(folder));
    Check result = Check::Fits;

    std::string registeredFolder = registered ? registeredLocation(kind) : "";
    if (!registeredFolder.empty()) {
        registeredFolder = files.ensureTrailingSlash(files.fullPath(registeredFolder).value_or(registeredFolder));
        if (files.ensureTrailingSlash(wanted) != registeredFolder) result = Check::OtherLocation;
    }
    if (needsOne) result = Check::Missing;
    if (const std::string found = readNames(*this, fileIn(*this, wanted)); !found.empty()) {
        const Likeness likeness = compare(*this, found, isUpdate);
        if (likeness == Likeness::Different)
            result = Check::Different;
        else if (needsOne)
            result = Check::Fits;
        else if (!registered)
            result = likeness == Likeness::Same ? Check::Same : Check::Compatible;
    }

    const Texts& texts = machine.texts;
    renditionAllowed = result == Check::Fits || result == Check::Same || result == Check::Compatible;
    message.clear();
    switch (result) {
        case Check::Same:
            message = texts.text("IDS_WARN_PREFIX") + texts.text("IDS_WARN_REND_SAME_RENDITION");
            break;
        case Check::Different:
            message = texts.text("IDS_ERR_REND_DIFF_RENDITION");
            break;
        case Check::Missing:
            message = texts.text("IDS_ERR_REND_EXISTING_REND_REQD");
            break;
        case Check::OtherLocation:
            message = texts.format("IDS_ERR_REND_INST_TO_SAME_LOC", {registeredFolder});
            break;
        default:
            break;
    }
    return result;
}

void Package::updateRenditionFile() {
    if (!renditionAllowed || !carriedOut || is(Administrative)) return;
    const IniFiles& ini = machine.ini;
    if (!location.empty() && machine.files.folderExists(location)) {
        const std::string file = fileIn(*this, location);
        ini.write(file, Section, NamesKey, joinedNames(*this, file, false));
        machine.log.write(Unit::Others, Entry::Message,
                          machine.texts.format("IDS_MSG_RENDITION_UPDATE",
                                               {keyName(), machine.macros.expandPath(compatibleRenditions)}));
        if (!registered && !user.empty()) ini.write(file, Section, "Base Rendition User", user);
        if (!registered && !company.empty()) ini.write(file, Section, "Base Rendition Company", company);
    }
    if (!secondLocation.empty() && machine.files.folderExists(secondLocation)) {
        const std::string file = fileIn(*this, secondLocation);
        ini.write(file, Section, NamesKey, joinedNames(*this, file, true));
    }
}

void Package::removeRenditionNames(const Names& names) {
    const std::string file = fileIn(*this, location);
    if (needsRendition || !machine.files.fileExists(file)) return;
    Names left = split(readNames(*this, file));
    std::erase_if(left, [&](const std::string& name) { return contains(names, name); });
    machine.ini.write(file, Section, NamesKey, join(left));
    if (left.empty())
        for (const char* owner : {"Base Rendition User", "Base Rendition Company"})
            machine.ini.write(file, Section, owner, "");
}

bool Package::deleteRenditionFile() {
    const std::string file = fileIn(*this, location);
    return needsRendition || !machine.files.fileExists(file) || machine.files.deleteFile(file).has_value();
}

}  // namespace installer
