// The builder's user, as the engine knows him: shows its messages and questions, asks for passwords, and passes what
// has changed to the window.
#pragma once

#include <functional>

#include "builder/modelaccess/host.h"
#include "desktop/dialogs/busy.h"

namespace windows {

using namespace modelaccess;

class WindowHost : public LwHost {
  public:
    WindowHost();
    ~WindowHost() override;
    void onChange(std::function<void(const Changes&)> tell) { tell_ = std::move(tell); }

    bool hasUser() const override { return true; }
    Answer show(const Message& message) override;
    bool askSignOn(SignOn& signOn) override;
    bool askLogOn(LogOn& logOn) override;
    Proceed progress(const Progress& progress) override;
    void changed(const Changes& changes) override;

  private:
    std::function<void(const Changes&)> tell_;
    std::unique_ptr<desktop::Busy> busy_;
};

}  // namespace windows
