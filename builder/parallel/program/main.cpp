// loomda: reads one source for the engine, in a process of its own.
#include <fcntl.h>
#include <poll.h>
#include <sys/signalfd.h>
#include <unistd.h>

#include <clocale>
#include <csignal>

#include "builder/parallel/commandline.h"
#include "builder/parallel/server.h"

namespace {

enum ExitCode { Stopped = 0, ConversationOver = 1 };

// A file that can be read once the process is asked to end.
int closeRequests() {
    sigset_t ends;
    sigemptyset(&ends);
    sigaddset(&ends, SIGTERM);
    sigprocmask(SIG_BLOCK, &ends, nullptr);
    return signalfd(-1, &ends, SFD_CLOEXEC);
}

int converse(const parallel::CommandLine& line, parallel::Messages& messages) {
    engine::Pipe pipe(line.input, line.output);
    parallel::Server server(pipe, messages);
    if (!server.start()) return Stopped;
    pollfd waiting[] = {{pipe.input(), POLLIN, 0}, {closeRequests(), POLLIN, 0}};
    for (;;) {
        if (poll(waiting, std::size(waiting), -1) < 0 && errno != EINTR) return ConversationOver;
        if (waiting[1].revents) return Stopped;
        if (waiting[0].revents && !server.serve()) return ConversationOver;
    }
}

}  // namespace

int main(int count, char** words) {
    parallel::Messages messages;
    int result = Stopped;
    const auto line = parallel::parseCommandLine(count, words);
    const bool hasPipes = line && fcntl(line->input, F_GETFD) >= 0 && fcntl(line->output, F_GETFD) >= 0;
    if (!hasPipes) {
        std::string all;
        for (int i = 1; i < count; ++i) all.append(i > 1 ? " " : "").append(words[i]);
        messages.report({parallel::MessageId::DaServerCommandLineInvalid, all});
    } else if (!line->locale.empty() && !std::setlocale(LC_MESSAGES, line->locale.c_str())) {
        messages.report(parallel::MessageId::CheckSuiteIniFile);
    } else {
        result = converse(*line, messages);
    }
    messages.closeLog();
    for (const std::string& text : messages.take()) std::fprintf(stderr, "%s\n", text.c_str());
    return result;
}
