// What the installer asks of the person in front of it. The console and the windows each have their own way to do it.
// Every function can be called from any thread.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

namespace installer {

struct Question {
    std::string title, text;
    std::vector<std::string> buttons;
    int standard = 0;  // the button that Enter presses
    int escape = 0;    // the one that changes least
};

// A program or service that uses files which the installer is about to change.
struct Running {
    std::string name, shownName;
    bool isService = false;
    bool operator==(const Running&) const = default;
};

// Shows that something takes a while, until it is destroyed.
class Waiting {
  public:
    virtual ~Waiting() = default;
};

class Progress {
  public:
    virtual ~Progress() = default;
    virtual void setTotal(int steps) = 0;
    virtual void step(const std::string& component) = 0;
    virtual void item(const std::string& text) = 0;  // a file, or what else is worked on
    virtual void finish() = 0;
};

class UserInterface {
  public:
    virtual ~UserInterface() = default;
    virtual int ask(const Question& question) = 0;  // the button's index
    // The folder in which the disk was found; nothing when the user gives up.
    virtual std::optional<std::string> nextDisk(const std::string& text) = 0;
    virtual bool goOnBeside(const std::vector<Running>& running, bool critical) = 0;
    virtual std::unique_ptr<Waiting> wait(const std::string& title, const std::string& text) = 0;
    virtual Progress& progress() = 0;
    virtual void idle() {}  // every 100 ms while a program is waited for
};

}  // namespace installer
