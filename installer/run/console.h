// The installer without windows: questions are printed, and get the answer that changes least.
#pragma once

#include "installer/services/userinterface.h"

namespace installer {

class Console : public UserInterface, public Progress {
  public:
    int ask(const Question& question) override;
    std::optional<std::string> nextDisk(const std::string& text) override;
    bool goOnBeside(const std::vector<Running>& running, bool critical) override;
    std::unique_ptr<Waiting> wait(const std::string& title, const std::string& text) override;
    Progress& progress() override { return *this; }

    void setTotal(int) override {}
    void step(const std::string&) override {}
    void item(const std::string&) override {}
    void finish() override {}
};

}  // namespace installer
