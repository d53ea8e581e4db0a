// Processes that die in the middle of their work, for tests of what is left of it.
//
//     killDuring([&](const auto& ready) {
//         editAndLeave(document, "shop.mdl");
//         ready();      // from here on it can come at any moment
//     });
#pragma once

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <functional>

#include <gtest/gtest.h>

#include "builder/document/document.h"

namespace document {

inline void killDuring(const std::function<void(const std::function<void()>& ready)>& work) {
    int told[2];
    ASSERT_EQ(pipe(told), 0);
    const pid_t child = fork();
    if (child == 0) {
        work([&] { (void)!write(told[1], "!", 1); });
        pause();
    }
    char sign;
    ASSERT_EQ(read(told[0], &sign, 1), 1);
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    close(told[0]);
    close(told[1]);
}

// A change of the shop's model that was marked, but not saved.
inline void editAndLeave(Document& document, const std::string& path, const char* newName = "Turnover") {
    document.open(path);
    document.model().measures().find("Revenue").rename(newName);
    document.model().checkpoint();
}

}  // namespace document
