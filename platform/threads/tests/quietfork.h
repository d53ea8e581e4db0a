// quietFork() forks once all other threads of this process sleep. What a running one has locked, such as the heap,
// would stay locked in the child for good.
#pragma once

#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <string>

namespace testing {

// How often each other thread has gone to sleep; empty while one of them runs.
inline std::string sleepsOfOthers() {
    std::string sleeps = "all sleep";
    for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
        if (thread.path().filename() == std::to_string(::gettid())) continue;
        std::ifstream status(thread.path() / "status");
        for (std::string line; std::getline(status, line);) {
            if (line.starts_with("State:") && !line.starts_with("State:\tS")) return "";
            if (line.starts_with("voluntary_ctxt_switches:")) sleeps += line;
        }
    }
    return sleeps;
}

inline pid_t quietFork() {
    for (std::string before, now;; before = now) {
        now = sleepsOfOthers();
        if (!now.empty() && now == before) return ::fork();
        ::usleep(100);
    }
}

}  // namespace testing
