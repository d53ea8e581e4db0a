// Runs of the installer on a scratch machine, each as a program of its own would be.
#pragma once

#include <string>
#include <vector>

#include "installer/run/setup.h"
#include "installer/testing/testpackage.h"
#include "platform/paths/paths.h"

namespace installer {

// Each run gets a new Machine and a new user; what carries over from one to the next is only what
// lies on the scratch machine.
struct SetupRuns : testing::Test {
    ScratchMachine scratch;
    std::string program = "suitesetup";

    SetupRuns() {
        // loadTexts looks below the setup folder, so the catalogue has to lie on the media for the
        // tests to find its wording in `printed`.
        const std::string texts = platform::joinPath(platform::programDirectory(), "resource/dw_en_rc.txt");
        scratch.write("media/resource/dw_en_rc.txt", platform::readFile(texts).value_or(""));
    }

    // The exit code. What was asked stands in `asked`.
    int run(const std::string& folder, std::vector<std::string> words, Wizard* wizard = nullptr) {
        // Goes first, as in argv; the name alone makes Options tell a removal from an
        // installation.
        words.insert(words.begin(), program);
        std::vector<char*> arguments;
        for (std::string& word : words) arguments.push_back(word.data());
        TestUser user;
        Machine machine(user);
        // Set before runSetup, which would otherwise take the folder of the test program. The
        // slash is needed because names are simply appended.
        machine.run.setupFolder = scratch.path(folder) + "/";
        testing::internal::CaptureStdout();
        const int code = runSetup(machine, arguments, wizard);
        printed = testing::internal::GetCapturedStdout();
        asked = user.questions;
        return code;
    }
    int install(const std::string& answers) {
        scratch.write("site.ans", answers);
        return run("media", {"-nogui", "-s", scratch.path("site.ans")});
    }
    int remove(std::vector<std::string> words = {"-nogui", "-s", "-u"}) {
        // Changed for this one call only, so later installations run under the usual name again.
        program = "uninst";
        const int code = run("opt/test/uninstall", std::move(words));
        program = "suitesetup";
        return code;
    }
    // The components come last, so a caller can append lines or whole sections such as [Dialog8].
    std::string answers(const std::string& components, const std::string& folder = "$(HOME)/../opt/test") const {
        return "[Dialog2]\nOWNER=Ann\nCOMPANY=Ann & Co.\n[Dialog3]\nAPPPATH=" + folder +
               "\n[Dialog6]\nPROGRAMFOLDER=Test\nALLUSERS=0\n[Component List]\n" + components;
    }

    std::string printed;
    std::vector<Question> asked;
};

}  // namespace installer
