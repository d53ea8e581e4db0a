// Steps that start a program, and those that only describe a call of a library.
#include "installer/model/steps/kinds.h"

namespace installer {

StepStatus apply(const ProcessStep& step, const StepRun& run) {
    if (step.code != 1) return StepStatus::Done;
    const int exitCode =
        run.machine.programs.run(step.command, {.waits = step.waits, .clearsConfiguration = step.configures});
    return exitCode == -1 ? StepStatus::NotStarted : StepStatus::Done;
}

std::string text(const ProcessStep& step) {
    if (step.code != 1) return {};
    return std::string("Launch ") + (step.waits ? "blocking " : "") + (step.isBatch ? "batch " : "") + "application " +
           step.command;
}

std::string text(const LibraryStep& step) {
    return "Execute function " + step.function + " from library " + step.library + " using argument " + step.argument +
           " using return variable " + step.returnVariable;
}

}  // namespace installer
