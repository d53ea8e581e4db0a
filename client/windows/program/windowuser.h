// What reports ask or tell, as messages and questions of the program.
#pragma once

#include <chrono>
#include <exception>
#include <functional>
#include <map>
#include <memory>
#include <string>

#include <QObject>

#include "client/report/reportuser.h"

namespace desktop {
class Busy;
}

namespace windows {

class WindowUser : public report::ReportUser {
  public:
    WindowUser();
    ~WindowUser() override;

    bool confirm(const report::Question& question) override;
    std::string nameReport(const std::string& title) override;
    std::string findReport(const std::string& missing) override;
    Answer ask(const std::string& question) override;
    bool tell(const std::string& message) override;
    std::optional<std::string> chooseCube(const cube::CubeChoice& choice) override;
    // What he entered is kept for this run, so that a cube asks him once.
    cube::SignOn signOn(const std::string& key) override;
    Answer askSignOn(const cube::SignOnQuestion& question, cube::SignOn& signOn) override;
    // What takes a while shows that, and ends when the user presses Escape.
    void busy(const std::string& text) override;
    bool cancelled() override;
    // `tell` hears it when the work that noticed has ended.
    void onConnectionLost(std::function<void(const std::string& message)> tell) { lost_ = std::move(tell); }
    void connectionLost(const std::string& message) override;
    void whenIdle(std::function<bool()> work) override;
    void whenResting(std::function<void()> work) override;

  private:
    bool step();
    void endLater();

    QObject context_;  // nothing is told after the end of this object
    std::function<void(const std::string&)> lost_;
    std::map<std::string, cube::SignOn> signOns_;
    std::unique_ptr<desktop::Busy> busy_;
    bool isTold_ = false;  // its end will be told, too; else it ends with the work
    bool isWorking_ = false, isStepping_ = false;
    std::chrono::steady_clock::time_point began_{};
};

// A cube; a report or cube; the name for a report, of which one is proposed. Empty: the user gave up.
std::string chooseCubeFile(const std::string& folder = {});
std::string chooseToOpen(const std::string& folder = {});
std::string chooseToSave(const std::string& name);

// What was thrown, when it is a failure of reports or cubes; else it is thrown again.
void showFailure(const std::exception_ptr& failure);

}  // namespace windows
