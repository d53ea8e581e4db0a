/*
 * Carries out a command line on one model and turns the outcome into an exit code. runBatch()
 * installs the signal handlers, then BatchRun opens the model, applies sign-ons and period, and
 * takes the wanted steps in a fixed order. Opening, sign-ons and period are preconditions, so the
 * first of them to fail ends the run. Signal handlers and host share one flag, which is read
 * before the later steps and whenever progress is reported.
 */
#include "builder/document/batchrun.h"

#include <atomic>
#include <csignal>
#include <cstdio>

#include "builder/document/document.h"
#include "builder/document/unattended.h"

namespace document {
namespace {

void print(std::string_view text) {
    // A string_view needn't end in a zero byte, so the length goes along as the precision.
    std::fprintf(stderr, "loomwright: %.*s\n", static_cast<int>(text.size()), text.data());
}

// SIGTERM and Ctrl+C end a run as a user would, so that databases hear of it, too. A second one kills.
std::atomic<bool>& isAskedToEnd() {
    static std::atomic<bool> asked;
    return asked;
}
void hearRequestsToEnd() {
    // Cleared before the handlers are installed, or a signal that comes in between would be lost.
    isAskedToEnd() = false;
    struct sigaction request {};
    request.sa_handler = [](int) { isAskedToEnd() = true; };
    // SA_RESETHAND restores the default action once a signal was delivered, so the next of its
    // kind ends the process. SA_RESTART lets interrupted system calls go on.
    request.sa_flags = static_cast<int>(SA_RESETHAND | SA_RESTART);
    for (const int signal : {SIGTERM, SIGINT}) ::sigaction(signal, &request, nullptr);
}

class BatchHost : public UnattendedHost {
    Proceed progress(const Progress& now) override {
        // A request to end waits while an incremental cube is reported.
        return isAskedToEnd() && !now.incrementalCube ? Proceed::StopAndUndo : Proceed::GoOn;
    }
    Answer show(const Message& message) override {
        print(message.text);
        for (const std::string& line : message.details) print(line);
        return UnattendedHost::show(message);
    }
};

class BatchRun {
  public:
    explicit BatchRun(const CommandLine& line) : line_(line) {}

    bool run() {
        if (line_.workCopy == WorkCopy::Leave && document_.suspended(line_.file))
            print(
                "A program that was killed left changes of this model, which stay unused: take them up with -p, or "
                "drop them with -i.");
        if (!step([&] { document_.open(line_.file, line_.workCopy, {}, line_.save); })) return false;
        // Without its passwords and its period a build would be a wrong one.
        for (const platform::ClearText& entry : line_.signOns)
            if (!step([&] { document_.signOn(entry.view()); })) return false;
        if (!line_.currentPeriod.empty() && !step([&] { document_.setCurrentPeriod(line_.currentPeriod); }))
            return false;

        bool succeeded = true;
        // A failed step doesn't keep the later ones from running, but a request to end does: if it
        // comes during createCubes() and -s was given, save() is skipped and the result is false.
        const auto also = [&](bool wanted, auto action) {
            if (wanted && (isAskedToEnd() || !step(action))) succeeded = false;
        };
        also(line_.createCubes, [&] {
            return document_.createCubes({.isSavedNext = line_.save}).incompleteCubes == 0 &&
                   host_.renamedCube().empty();
        });
        also(line_.generateCategories, [&] { document_.generateCategories(); });
        also(line_.updateCubes, [&] { document_.updateCubes(); });
        for (const std::string& cube : line_.partitionCubes) step([&] { logPartitions(document_.model(), cube); });
        also(line_.save, [&] { document_.save(document_.model().path()); });
        return succeeded;
    }

  private:
    // False: it failed, and the user knows why.
    template <class Action>
    bool step(Action action) {
        try {
            // An action that returns bool judges itself; another has succeeded once it returns
            // without throwing.
            if constexpr (std::is_same_v<decltype(action()), bool>)
                return action();
            else
                action();
            return true;
        } catch (const LwError& error) {
            if (!error.isCancelled() || host_.declined().empty()) document_.application().show(error);
        } catch (const std::exception& error) {
            print(error.what());
        }
        return false;
    }

    const CommandLine& line_;
    // Declared before document_, which is built with it and must be destroyed first.
    BatchHost host_;
    Document document_{host_};
};

}  // namespace

int runBatch(const CommandLine& line) {
    if (line.file.empty()) {
        print("A run without a window needs the name of a model.");
        return 1;
    }
    hearRequestsToEnd();
    try {
        return BatchRun(line).run() ? 0 : 1;
    } catch (const std::exception& error) {  // the engine couldn't start
        print(error.what());
        return 1;
    }
}

}  // namespace document
