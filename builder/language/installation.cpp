/*
 * Works out where programs, documents, data and settings lie, and reads and writes the settings.
 * The company and edition names from rendition.cfg make up the registry key for the locations and
 * the names of the ini files to look for. Most lookups go through a chain of places and end in a
 * default, so the order of the steps decides which setting wins. LwRegistry offers one interface
 * to the registry and to an ini file and picks between them at each access.
 */
#include "builder/language/installation.h"

#include <filesystem>

#include "builder/language/messages.h"
#include "builder/language/preferences.h"
#include "builder/language/strings.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace language {
namespace {

using platform::IniFile;
using platform::SettingsRoot;
using platform::SettingsTree;

std::string withSeparator(std::string path, bool separator) {
    separator ? EnsureTrailingSeparator(path) : RemoveTrailingSeparator(path);
    return path;
}

std::string editionSetting(std::string_view key) {
    return IniFile(platform::joinPath(platform::programDirectory(), "rendition.cfg"))
        .get("Rendition", key)
        .value_or("");
}

// Company "C" with edition "R" looks below "Software\C\R\Rendition Locations" in the machine's
// settings. Nothing stored gives an empty text, which the callers take as a sign to look
// elsewhere.
std::string location(std::string_view name) {
    const std::string key = GetBaseRenditionKey() + "\\Rendition Locations";
    return SettingsTree(SettingsRoot::Machine).text(key, name).value_or("");
}

std::string locationOrPrograms(std::string_view name, bool separator) {
    const std::string path = location(name);
    return withSeparator(path.empty() ? platform::programDirectory() : path, separator);
}

std::string suiteIniName() {
    return platform::toLower(LoadStringT(MessageId::SuiteIniFileName));
}

// Root::IniFile also ends up at Machine. That is what an LwRegistry with this root but no ini file
// name uses.
SettingsRoot settingsRoot(LwRegistry::Root root) {
    switch (root) {
        case LwRegistry::Root::Classes:
            return SettingsRoot::Classes;
        case LwRegistry::Root::User:
            return SettingsRoot::User;
        default:
            return SettingsRoot::Machine;
    }
}

// An empty section adds no backslash, so the path itself is the key.
std::string join(std::string_view path, std::string_view section) {
    return section.empty() ? std::string(path) : std::string(path) + "\\" + std::string(section);
}

}  // namespace

std::string GetLoomwrightFullPath(bool separator) {
    return withSeparator(platform::programDirectory(), separator);
}
std::string GetRenditionBinPath(bool separator) {
    return GetLoomwrightFullPath(separator);
}
std::string GetLocalRenditionPath(bool separator) {
    return locationOrPrograms("Programs", separator);
}
std::string GetRenditionDocPath(bool separator) {
    return locationOrPrograms("Documentation", separator);
}
std::string GetRenditionComplimentaryDocPath(bool separator) {
    return locationOrPrograms("Complimentary Documentation", separator);
}

// The edition's ini file goes before the machine's settings, and the user's folder comes last.
std::string GetLocalRenditionDataPath(bool separator) {
    const std::string key = LoadStringT(MessageId::DataLocationKey);
    std::string path =
        IniFile(GetRenditionIniFileName()).get(LoadStringT(MessageId::LocationSection), key).value_or("");
    if (path.empty()) path = location(key);
    if (path.empty()) {
        // The programs lie where their users may not write.
        path = platform::userSettingsFolder().value_or(platform::programDirectory());
    } else {
        // A configured location gets a folder named like that of the programs: with programs in
        // /opt/loom, /data becomes /data/loom. Installations whose folders differ in name can thus
        // share one location.
        path = platform::joinPath(path, std::filesystem::path(platform::programDirectory()).filename().string());
    }
    std::error_code exists;
    // With the error code this doesn't throw. It makes just the last folder of the path, and the
    // path is returned even when that fails.
    std::filesystem::create_directory(path, exists);
    return withSeparator(path, separator);
}

std::string GetDataOutputDefaultPath() {
    // Trimmed first, so a directory of nothing but blanks counts as not set and the one for models
    // is tried.
    std::string path(platform::trim(GetMainPreferences()[MessageId::KeyCubeSaveDirectory].text()));
    if (path.empty()) path = GetMainPreferences()[MessageId::KeyModelSaveDirectory].text();
    return withSeparator(path.empty() ? platform::programDirectory() : path, true);
}

std::string GetCompanyName() {
    const std::string company = editionSetting("Base Rendition Company");
    // The fallback is the suite's ini file name without its extension: "mirvane.ini" gives
    // "mirvane".
    return company.empty() ? platform::splitPath(suiteIniName()).name : company;
}
std::string GetRenditionName() {
    return editionSetting("Base Rendition Name");
}
std::string GetCompanyRenditionName() {
    return GetCompanyName() + "\\" + GetRenditionName();
}
std::string GetBaseRenditionKey() {
    return "Software\\" + GetCompanyRenditionName();
}

// The first file that exists wins: the edition's in its configured place, the edition's beside the
// programs, then the company's beside the programs. Failing these, it is the bare suite name
// without a directory, which GetMirvaneIniString() compares with.
std::string GetRenditionIniFileName() {
    const std::string edition = GetRenditionName() + ".ini";
    for (const std::string& file : {GetLocalRenditionPath(true) + edition, GetLoomwrightFullPath(true) + edition,
                                    GetLoomwrightFullPath(true) + GetCompanyName() + ".ini"})
        if (FileExists(file)) return file;
    return suiteIniName();
}

// Asking for this name also makes the data folder when it is missing, through
// GetLocalRenditionDataPath().
std::string GetLoomwrightIniFileName() {
    return GetLocalRenditionDataPath(true) + LoadStringT(MessageId::IniFileName);
}

std::string GetMirvaneIniString(std::string_view section, std::string_view key, std::string_view otherwise) {
    const std::string name = suiteIniName(), edition = GetRenditionIniFileName();
    if (const auto value = IniFile(edition).get(section, key)) return *value;
    // A value found here or beside the edition's programs is returned without being copied.
    // Copying is left to the last place, the bare name.
    if (const auto folder = SettingsTree(SettingsRoot::Machine).text("Software\\Mirvane", "MirvaneIni"))
        if (const auto value = IniFile(platform::joinPath(*folder, name)).get(section, key)) return *value;
    if (const auto value = IniFile(GetLocalRenditionPath(true) + name).get(section, key)) return *value;
    const auto value = IniFile(name).get(section, key);
    // A value equal to the default isn't copied, as the caller gets the same text without it. The
    // comparison of edition and name below keeps a value from being written back to the file it
    // came from.
    if (!value || *value == otherwise) return std::string(otherwise);
    // Connections stay where their administrators keep them. A file that can't be written just isn't completed.
    if (!platform::equalIgnoringCase(section, LoadStringT(MessageId::DatabasesSection)) && edition != name)
        (void)IniFile(edition).set(section, key, *value);
    return *value;
}

std::string GetPrivateProfileStringT(std::string_view section, std::string_view key, std::string_view otherwise,
                                     const std::string& file) {
    if (const auto value = IniFile(file).get(section, key)) return *value;
    // The same file name without its directory. What is found there is written to the full path,
    // so the next call ends at the first lookup and later changes to the old file no longer count.
    const auto old = IniFile(CFileNameString(file).GetFileNameExt()).get(section, key);
    if (!old || *old == otherwise) return std::string(otherwise);
    (void)IniFile(file).set(section, key, *old);
    return *old;
}

std::string GetProductTitle() {
    return GetBldProductName();
}
// GetBool() takes a missing value as -1 and accepts 1 alone, so the product is customized just
// when the entry is exactly 1.
bool IsProductCustomized() {
    return LwRegistry(LwRegistry::Root::Machine, GetRenditionName(), {}, GetCompanyName())
        .GetBool("Customize", "CustomDialogs");
}
std::string GetProductCustomTitle() {
    const LwRegistry registry(LwRegistry::Root::Machine, GetRenditionName(), {}, GetCompanyName());
    const std::string title = IsProductCustomized() ? registry.GetString("Customize", "CustomAppCaption", "") : "";
    // A customized product with an empty caption still gets the normal title.
    return title.empty() ? GetProductTitle() : title;
}

std::string GetBldProductVersion() {
    return "7.5.2008.0 ";
}
std::string GetBldFullVersion() {
    return "7.5.2008.0.0";
}
std::string GetBldServiceVersion() {
    return "BLD_VS_RAZ_VER";
}
std::string GetBldProductName() {
    return LoadStringT(MessageId::ProductTitle);
}
std::string GetCopyrightLabel() {
    return LoadStringT(MessageId::CopyrightLabel);
}
std::string GetPatentLabel() {
    return LoadStringT(MessageId::PatentLabel);
}
std::string GetTrademarkLabel() {
    return LoadStringT(MessageId::TrademarkLabel);
}
std::string GetNotForSaleString() {
    return {};
}

// Directories count as well. The error code makes a path that can't be examined come out as
// missing instead of throwing.
bool FileExists(const std::string& path) {
    std::error_code error;
    return !path.empty() && std::filesystem::exists(path, error);
}

LwRegistry::LwRegistry(Root root, std::string product, std::string iniFile, std::string company)
    : root_(root),
      company_(company.empty() ? "Mirvane" : std::move(company)),
      product_(std::move(product)),
      iniFile_(std::move(iniFile)) {}

// Without a product this is the company's own key, as join() leaves out an empty part.
std::string LwRegistry::productKey() const {
    return join("Software\\" + company_, product_);
}

// This and the next three pass productKey() as the path to their Ex forms, where ini file and
// registry part ways.
std::int32_t LwRegistry::GetInt(std::string_view section, std::string_view key, std::int32_t otherwise) const {
    return GetIntEx(productKey(), section, key, otherwise);
}
std::string LwRegistry::GetString(std::string_view section, std::string_view key, std::string_view otherwise) const {
    return GetStringEx(productKey(), section, key, otherwise);
}
bool LwRegistry::SetInt(std::string_view section, std::string_view key, std::int32_t value) {
    return SetIntEx(productKey(), section, key, value);
}
bool LwRegistry::SetString(std::string_view section, const std::string* key, const std::string* value) {
    return SetStringEx(productKey(), section, key, value);
}

// An ini file has no place for the path: there the section and key alone name the value, so
// company and product make no difference.
std::int32_t LwRegistry::GetIntEx(std::string_view path, std::string_view section, std::string_view key,
                                  std::int32_t otherwise) const {
    if (inIniFile()) return static_cast<std::int32_t>(IniFile(iniFile_).number(section, key, otherwise));
    const auto value = SettingsTree(settingsRoot(root_)).number(join(path, section), key);
    // Stored numbers are unsigned. The casts here and in SetIntEx() bring negative ones back: -1
    // is kept as 4294967295 and read as -1.
    return value ? static_cast<std::int32_t>(*value) : otherwise;
}

std::string LwRegistry::GetStringEx(std::string_view path, std::string_view section, std::string_view key,
                                    std::string_view otherwise) const {
    const auto value = inIniFile() ? IniFile(iniFile_).get(section, key)
                                   : SettingsTree(settingsRoot(root_)).text(join(path, section), key);
    // The default is for a missing value; an empty one that is stored comes back empty.
    return value.value_or(std::string(otherwise));
}

bool LwRegistry::SetIntEx(std::string_view path, std::string_view section, std::string_view key, std::int32_t value) {
    if (inIniFile()) return bool(IniFile(iniFile_).set(section, key, std::to_string(value)));
    return bool(SettingsTree(settingsRoot(root_)).write(join(path, section), key, static_cast<std::uint32_t>(value)));
}

bool LwRegistry::SetStringEx(std::string_view path, std::string_view section, const std::string* key,
                             const std::string* value) {
    if (inIniFile()) {
        IniFile file(iniFile_);
        // The key is tested before the value because both calls below dereference it. Without a
        // key, a given value is ignored.
        if (!key) return bool(file.removeSection(section));
        return bool(value ? file.set(section, *key, *value) : file.remove(section, *key));
    }
    SettingsTree tree(settingsRoot(root_));
    const std::string place = join(path, section);
    // In the registry, removing what isn't there counts as done: a missing key or value gives true
    // without a call to remove it.
    if (!key) return !tree.exists(place) || tree.removeKey(place);
    if (!value) return !tree.read(place, *key) || tree.removeValue(place, *key);
    return bool(tree.write(place, *key, *value));
}

bool LwRegistry::DeleteRegKey(std::string_view path) {
    SettingsTree tree(settingsRoot(root_));
    if (!tree.removeKey(path)) return false;
    // Climbs from the deleted key: after "Software\A\B" it tries "Software\A", then "Software". It
    // stops at the first parent that still has keys or can't be removed. The result stays true
    // then, since it tells of the key that was asked for.
    for (auto end = path.rfind('\\'); end != std::string_view::npos; end = path.rfind('\\')) {
        path = path.substr(0, end);
        if (!tree.keys(path).empty() || !tree.removeKey(path)) break;
    }
    return true;
}

// Takes the root as an argument and needs no LwRegistry. Root::IniFile means the machine's
// settings here, by way of settingsRoot().
bool LwRegistry::DelRegTree(Root root, std::string_view path) {
    return bool(SettingsTree(settingsRoot(root)).removeTree(path));
}

}  // namespace language
