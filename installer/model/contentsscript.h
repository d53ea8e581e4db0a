// The list of an installed documentation: a script that fills an array, with a block of lines for each set of pages.
//
//     var docList = new Array();
//     var docInfo = new Array();
//
//     docInfo = new Array();
//     docInfo['id'] = 'loomwright';          tells blocks apart
//     docInfo['title'] = 'Loomwright';
//     docList.push(docInfo);
//
// A set comes with a fragment file that holds its block. The script is replaced as a whole, or not at all.
#pragma once

#include <string>
#include <string_view>

namespace installer {

struct Machine;
struct Package;

class ContentsScript {
  public:
    ContentsScript(Machine& machine, std::string path) : machine_(machine), path_(std::move(path)) {}
    // The script that belongs to a fragment lies beside it, and has the package's name for it.
    static ContentsScript of(Package& package, const std::string& fragment);

    const std::string& path() const { return path_; }
    bool hasEntries() const;
    bool containsEntry(std::string_view id) const;

    // Takes the place of an older block with the same id.
    bool addFragment(const std::string& fragment);
    bool removeEntry(std::string_view id);

  private:
    Machine& machine_;
    std::string path_;
};

// What the first line with an id names; "" when there is none.
std::string entryId(std::string_view text);

}  // namespace installer
