// What reports ask or tell, as messages and questions of the program.
#pragma once

#include <exception>

#include "client/report/reportuser.h"

namespace windows {

class WindowUser : public report::ReportUser {
  public:
    bool confirm(const report::Question& question) override;
    std::string nameReport(const std::string& title) override;
    Answer ask(const std::string& question) override;
    bool tell(const std::string& message) override;
    std::optional<std::string> chooseCube(const cube::CubeChoice& choice) override;
};

// A cube; a report or cube; the name for a report, of which one is proposed. Empty: the user gave up.
std::string chooseCubeFile();
std::string chooseToOpen();
std::string chooseToSave(const std::string& name);

// What was thrown, when it is a failure of reports or cubes; else it is thrown again.
void showFailure(const std::exception_ptr& failure);

}  // namespace windows
