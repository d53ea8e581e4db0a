// Where the suite is installed and keeps its files: directories, editions, ini files, registry keys, and version texts.
//
// An installation is an edition of a company. Both are named by rendition.cfg beside the programs; without it the
// company is "mirvane" and the edition has no name.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "platform/settings/settings.h"

namespace language {

// Directories; with `separator` they end in one.
std::string GetLoomwrightFullPath(bool separator);  // of the programs
std::string GetRenditionBinPath(bool separator);
std::string GetLocalRenditionPath(bool separator);
std::string GetRenditionDocPath(bool separator);
std::string GetRenditionComplimentaryDocPath(bool separator);
// The user's data: made when it is missing. Without a location in the settings it is the user's settings folder.
std::string GetLocalRenditionDataPath(bool separator);
// Where cubes go when nothing else is said.
std::string GetDataOutputDefaultPath();

std::string GetCompanyName();
std::string GetRenditionName();
std::string GetCompanyRenditionName();
std::string GetBaseRenditionKey();

std::string GetRenditionIniFileName();
std::string GetLoomwrightIniFileName();
// A value of the suite's settings: the edition's ini file, then mirvane.ini where it may lie.
std::string GetMirvaneIniString(std::string_view section, std::string_view key, std::string_view otherwise);
// A value of an ini file. One that only the file of the same name in the settings folder has is copied over.
std::string GetPrivateProfileStringT(std::string_view section, std::string_view key, std::string_view otherwise,
                                     const std::string& file);

std::string GetProductTitle();
bool IsProductCustomized();
std::string GetProductCustomTitle();

inline constexpr int FileMajor = 7, FileMinor = 5, FileBuildMajor = 2008, FileBuildMinor = 0;
inline int GetBldFileMajor() {
    return FileMajor;
}
inline int GetBldFileMinor() {
    return FileMinor;
}
inline int GetBldFileBuildMajor() {
    return FileBuildMajor;
}
inline int GetBldFileBuildMinor() {
    return FileBuildMinor;
}
inline bool IsReleaseBuild() {
    return true;
}
std::string GetBldProductVersion();  // ends in a blank
std::string GetBldFullVersion();
std::string GetBldServiceVersion();
std::string GetBldProductName();
std::string GetCopyrightLabel();
std::string GetPatentLabel();
std::string GetTrademarkLabel();
std::string GetNotForSaleString();

bool FileExists(const std::string& path);

// Registry values of a product, or the same in an ini file.
class LwRegistry {
  public:
    enum class Root { IniFile = -1, Classes, User, Machine };

    explicit LwRegistry(Root root, std::string product = {}, std::string iniFile = {}, std::string company = "Mirvane");

    Root GetRootKey() const { return root_; }
    void SetRootKey(Root root) { root_ = root; }
    void SetProfileName(std::string product) { product_ = std::move(product); }
    void SetCompanyName(std::string company) { company_ = company.empty() ? "Mirvane" : std::move(company); }

    std::int32_t GetInt(std::string_view section, std::string_view key, std::int32_t otherwise) const;
    std::string GetString(std::string_view section, std::string_view key, std::string_view otherwise) const;
    bool SetInt(std::string_view section, std::string_view key, std::int32_t value);
    // Without a value the key goes, without a key the section.
    bool SetString(std::string_view section, const std::string* key, const std::string* value);
    // The same below a given key in place of company and product.
    std::int32_t GetIntEx(std::string_view path, std::string_view section, std::string_view key,
                          std::int32_t otherwise) const;
    std::string GetStringEx(std::string_view path, std::string_view section, std::string_view key,
                            std::string_view otherwise) const;
    bool SetIntEx(std::string_view path, std::string_view section, std::string_view key, std::int32_t value);
    bool SetStringEx(std::string_view path, std::string_view section, const std::string* key, const std::string* value);
    bool GetBool(std::string_view section, std::string_view key) const { return GetInt(section, key, -1) == 1; }
    bool SetBool(std::string_view section, std::string_view key) { return SetInt(section, key, 1); }

    // Deletes a key, and each parent that is then without keys.
    bool DeleteRegKey(std::string_view path);
    static bool DelRegTree(Root root, std::string_view path);

  private:
    std::string productKey() const;
    bool inIniFile() const { return root_ == Root::IniFile && !iniFile_.empty(); }

    Root root_;
    std::string company_, product_, iniFile_;
};

}  // namespace language
