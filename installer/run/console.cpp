#include "installer/run/console.h"

#include <iostream>

namespace installer {

namespace {

void print(const std::string& text) {
    std::cout << text << (text.ends_with('\n') ? "" : "\n") << std::flush;
}

}  // namespace

int Console::ask(const Question& question) {
    print(question.text);
    return question.escape;
}

std::optional<std::string> Console::nextDisk(const std::string& text) {
    print(text);
    return std::nullopt;
}

bool Console::goOnBeside(const std::vector<Running>& running, bool) {
    for (const Running& program : running) print(program.shownName);
    return false;
}

std::unique_ptr<Waiting> Console::wait(const std::string&, const std::string&) {
    return std::make_unique<Waiting>();
}

}  // namespace installer
