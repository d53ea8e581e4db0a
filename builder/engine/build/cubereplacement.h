// The files of a cube that is being written, in a folder beside the cube that is there (platform/paths/replacement.h).
// They take its place when they are whole and closed; until then the old cube stays as it is. Whoever uses this holds
// the lock beside the cube's file.
#pragma once

#include <string>

#include "builder/engine/session/message.h"

namespace engine {

class CubeReplacement {
  public:
    CubeReplacement() = default;
    ~CubeReplacement();  // removes what hasn't moved
    CubeReplacement(const CubeReplacement&) = delete;
    CubeReplacement& operator=(const CubeReplacement&) = delete;

    Outcome begin(const std::string& target);  // with an empty folder
    // With copies of the cube's files. Nobody may write into them meanwhile.
    Outcome beginWithCopy(const std::string& target);
    bool isBegun() const { return !folder_.empty(); }
    const std::string& folder() const { return folder_; }
    const std::string& path() const { return path_; }  // of the cube's own file in it
    Outcome moveIntoPlace();

    // One file changes in a single transaction. Several can't.
    static bool hasSeveralFiles(const std::string& cube);
    static void finishInterrupted(const std::string& target);

  private:
    std::string target_, folder_, path_;
};

}  // namespace engine
