// How installing or removing has ended. The program's exit code is 0 only without both.
#pragma once

namespace installer {

struct Outcome {
    bool failed = false;   // something isn't as it should be; the log says what
    bool stopped = false;  // the user gave up, or going on made no sense

    Outcome& operator|=(const Outcome& other) {
        failed |= other.failed;
        stopped |= other.stopped;
        return *this;
    }
    explicit operator bool() const { return !failed && !stopped; }
};

}  // namespace installer
