// The builder's user, as the engine knows him: shows its messages and questions, asks for passwords, and passes what
// has changed to the window.
#pragma once

#include <functional>
#include <memory>

#include "builder/modelaccess/host.h"

namespace windows {

using namespace modelaccess;

class ProgressWindow;

class WindowHost : public LwHost {
  public:
    WindowHost();
    ~WindowHost() override;
    // Whoever shows the model. While `freeze` is on it isn't read, since an operation is in the middle of it.
    void onChange(std::function<void(const Changes&)> tell) { tell_ = std::move(tell); }
    void onFreeze(std::function<void(bool)> freeze) { freeze_ = std::move(freeze); }

    // Takes the place of the progress window, for an operation with a window of its own; none: no longer.
    void onStep(std::function<Proceed()> step) { step_ = std::move(step); }

    // While one lives, messages aren't shown and the engine's own answers hold: the caller tells the reason himself.
    class Quiet {
      public:
        explicit Quiet(WindowHost& host) : host_(host) { host.quiet_ = this; }
        ~Quiet() { host_.quiet_ = nullptr; }
        Quiet(const Quiet&) = delete;
        Quiet& operator=(const Quiet&) = delete;
        const std::vector<Message>& messages() const { return messages_; }

      private:
        friend class WindowHost;
        WindowHost& host_;
        std::vector<Message> messages_;
    };

    // An operation that failed may have left its window.
    void endProgress();

    bool hasUser() const override { return true; }
    Answer show(const Message& message) override;
    bool askSignOn(SignOn& signOn) override;
    bool askLogOn(LogOn& logOn) override;
    std::string otherCubeFile(const LwObject& cube) override;
    void busy(bool begins) override;
    Proceed progress(const Progress& progress) override;
    void changed(const Changes& changes) override;

  private:
    std::function<void(const Changes&)> tell_;
    std::function<void(bool)> freeze_;
    std::function<Proceed()> step_;
    Quiet* quiet_ = nullptr;
    std::unique_ptr<ProgressWindow> progress_;
};

}  // namespace windows
