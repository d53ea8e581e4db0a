// The host of runs that nobody watches: the engine's own answers hold. It remembers what such a run's owner must hear.
#pragma once

#include <string>

#include "builder/modelaccess/host.h"

namespace document {

using namespace modelaccess;

class UnattendedHost : public LwHost {
  public:
    Answer show(const Message& message) override;
    bool askSignOn(SignOn& signOn) override;

    // The last question whose own answer ended what was under way. Without it that would look as if somebody had
    // cancelled it.
    const std::string& declined() const { return declined_; }
    // What was told of a cube that was in use, so that its new rows went into a file of another name.
    const std::string& renamedCube() const { return renamedCube_; }
    void forget() { declined_.clear(), renamedCube_.clear(); }

  private:
    std::string declined_, renamedCube_;
};

}  // namespace document
