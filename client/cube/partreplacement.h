// A new version of a part of a cube, made in a folder beside the old one, whose place it takes in one step.
//
// A part of a cube that is made of others has several files: members, and one that names them. The new members get
// names and places of their own first. Then that one file is renamed, and with it the whole part is new: whoever opens
// it meanwhile, or after a kill, finds all of the old one or all of the new one. Then the old members go, but for those
// that another part in the folder names.
#pragma once

#include <string>
#include <vector>

#include "client/cube/connection.h"

namespace cube {

class PartReplacement {
  public:
    // `source`: the cube whose part is taken. `target`: the file that is there.
    PartReplacement(const Connection& source, std::string target);
    ~PartReplacement();  // removes what didn't take its place
    PartReplacement(const PartReplacement&) = delete;
    PartReplacement& operator=(const PartReplacement&) = delete;

    // Whether the target can be replaced.
    explicit operator bool() const;
    // Where the new version is to be made.
    const std::string& path() const { return path_; }
    // `replaced`: the old version, if it is open. False: it is still there.
    bool takePlace(const Connection* replaced);

  private:
    std::vector<std::string> newMembers() const;

    QmdsClient client_;
    std::string target_, folder_, path_;
    int lock_ = -1;  // tells others that the folder is in use
};

}  // namespace cube
