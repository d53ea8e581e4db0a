// Puts the files of one group in place.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "installer/model/package.h"

namespace installer {

// What all groups of a run share.
struct TransferRun {
    Package& package;
    std::uint32_t mode;  // Transfer::Mode
    bool skipsAll = false;
    Outcome outcome = {};

    bool does(std::uint32_t modes) const { return mode & modes; }
};

class GroupTransfer {
  public:
    // `folder` is where the component goes.
    GroupTransfer(TransferRun& run, Component& component, FileGroup& group, std::string folder);
    // What takes it back stands in the group's undo list afterwards.
    void transfer();

  private:
    enum class Choice { Retry, Skip };

    std::string destination() const;
    std::string networkFolder(const std::string& base) const;
    std::string copiedFolder(const std::string& base) const;
    void copyFiles();
    void copyEntry(const FileEntry& entry);
    void findArchive();
    bool findDisk();

    bool copyFile(const std::string& source, const std::string& target);
    bool replacesShared(const std::string& source, const std::string& target);
    Choice failed(const std::string& what, const std::string& reason);
    void skip(const std::string& what);
    bool backUp(const std::string& path);  // false: it can't be kept, so it mustn't go

    // The archive of a component holds only files; others may have some that say what else is to be done.
    void unpackOwn();
    std::vector<std::string> unpack(const std::string& archive);  // the names of what was in it
    Extracted extract(const std::string& archive, const std::string& folder, const std::string& below);
    void place(const std::string& folder, const std::string& name);
    bool obey(const std::string& file);

    bool makeFolder(const std::string& folder);
    void recordFolders(const std::vector<std::string>& names);
    void installed(const std::string& path);
    void record(Step::Action action);
    void addFont(const std::string& path);

    TransferRun& run_;
    Package& package_;
    Machine& machine_;
    Component& component_;
    FileGroup& group_;
    std::string folder_, destination_;
    std::string archive_;             // that of the component; without one its files lie loose
    std::set<std::string> recorded_;  // files that an earlier install has noted
    std::set<std::string> known_;     // folders that exist
    bool hasNewFonts_ = false;
};

}  // namespace installer
