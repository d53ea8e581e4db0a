#include "installer/services/process.h"

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdlib>
#include <thread>

#include "installer/services/paths.h"
#include "installer/services/textutilities.h"

namespace installer {
namespace {

constexpr std::chrono::milliseconds IdleInterval{100};
constexpr int SignalCodes = 128;  // the end by a signal is this and its number

// Exit codes have 8 bits here. These stand for others that programs were made to return.
int widened(int code) {
    if (code == 255) return -1;
    return code == (3010 & 255) ? 3010 : code;
}

bool isProgram(const std::string& path) {
    struct stat found;
    return !stat(path.c_str(), &found) && S_ISREG(found.st_mode) && !access(path.c_str(), X_OK);
}

bool canStart(const std::string& name) {
    if (name.find('/') != name.npos) return isProgram(name);
    const char* const folders = std::getenv("PATH");
    for (const std::string& folder : splitString(folders ? folders : "", ':'))
        if (isProgram(paths::ensureSlash(folder) + name)) return true;
    return false;
}

struct Word {
    std::string text;
    std::size_t end = 0;  // in the command
};

std::vector<Word> wordsOf(std::string_view command) {
    std::vector<Word> words;
    bool isQuoted = false, isInWord = false;
    for (std::size_t at = 0; at < command.size(); ++at) {
        const char letter = command[at];
        const bool separates = !isQuoted && (letter == ' ' || letter == '\t');
        if (!separates && !isInWord) words.emplace_back();
        isInWord = !separates;
        if (separates) continue;
        if (letter == '"')
            isQuoted = !isQuoted;
        else
            words.back().text += letter;
        words.back().end = at + 1;
    }
    return words;
}

class FileActions {
  public:
    FileActions() { posix_spawn_file_actions_init(&actions_); }
    ~FileActions() { posix_spawn_file_actions_destroy(&actions_); }
    FileActions(const FileActions&) = delete;
    posix_spawn_file_actions_t* get() { return &actions_; }

  private:
    posix_spawn_file_actions_t actions_;
};

class Attributes {
  public:
    explicit Attributes(short flags) {
        posix_spawnattr_init(&attributes_);
        sigset_t none, all;
        sigemptyset(&none);
        sigfillset(&all);
        posix_spawnattr_setsigmask(&attributes_, &none);
        posix_spawnattr_setsigdefault(&attributes_, &all);
        posix_spawnattr_setflags(&attributes_, flags | POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    }
    ~Attributes() { posix_spawnattr_destroy(&attributes_); }
    Attributes(const Attributes&) = delete;
    const posix_spawnattr_t* get() const { return &attributes_; }

  private:
    posix_spawnattr_t attributes_;
};

}  // namespace

std::vector<std::string> splitCommand(std::string_view command) {
    const std::vector<Word> words = wordsOf(command);
    std::vector<std::string> arguments;
    if (words.empty()) return arguments;
    std::string program = paths::withSlashes(words[0].text);
    std::size_t next = 1;
    const std::size_t start = command.find_first_not_of(" \t");
    for (std::size_t count = 1; command[start] != '"' && !canStart(program) && count < words.size(); ++count) {
        const std::string longer = paths::withSlashes(command.substr(start, words[count].end - start));
        if (!canStart(longer)) continue;
        program = longer;
        next = count + 1;
    }
    arguments.push_back(program);
    for (; next < words.size(); ++next) arguments.push_back(words[next].text);
    return arguments;
}

Result<Process> Process::start(const std::vector<std::string>& arguments, const ProcessStart& how) {
    FileActions actions;
    posix_spawn_file_actions_addopen(actions.get(), STDIN_FILENO, "/dev/null", O_RDONLY, 0);
    for (const int stream : {STDOUT_FILENO, STDERR_FILENO})
        if (!how.isWaitedFor || how.output >= 0)
            posix_spawn_file_actions_addopen(actions.get(), stream, "/dev/null", O_WRONLY, 0);
    if (how.output >= 0) posix_spawn_file_actions_adddup2(actions.get(), how.output, STDOUT_FILENO);
    posix_spawn_file_actions_addclosefrom_np(actions.get(), STDERR_FILENO + 1);
    if (!how.folder.empty()) posix_spawn_file_actions_addchdir_np(actions.get(), how.folder.c_str());

    std::vector<char*> pointers;
    for (const std::string& argument : arguments) pointers.push_back(const_cast<char*>(argument.c_str()));
    pointers.push_back(nullptr);
    const Attributes attributes(!how.isWaitedFor ? POSIX_SPAWN_SETSID : how.hasTimeOut ? POSIX_SPAWN_SETPGROUP : 0);
    pid_t id = 0;
    errno = arguments.empty()
                ? EINVAL
                : posix_spawnp(&id, pointers[0], actions.get(), attributes.get(), pointers.data(), environ);
    if (errno) return platform::fail(platform::systemFailure("start", arguments.empty() ? "" : arguments[0]));
    return Process(id);
}

std::optional<int> Process::wait(const std::function<void()>& idle, std::chrono::seconds timeOut) {
    const int descriptor = static_cast<int>(syscall(SYS_pidfd_open, id_, 0));
    const auto start = std::chrono::steady_clock::now();
    siginfo_t end{};
    while (!waitid(P_PID, id_, &end, WEXITED | WNOHANG) && !end.si_pid) {
        pollfd ended{descriptor, POLLIN, 0};
        if (poll(&ended, descriptor >= 0, IdleInterval.count()) > 0) continue;
        idle();
        if (timeOut.count() > 0 && !wasEnded_ && std::chrono::steady_clock::now() - start > timeOut)
            wasEnded_ = !kill(-id_, SIGKILL);
    }
    if (descriptor >= 0) close(descriptor);
    if (!end.si_pid) return {};
    return end.si_code == CLD_EXITED ? widened(end.si_status) : SignalCodes + end.si_status;
}

void Process::leaveAlone() {
    std::thread([id = id_] { waitpid(id, nullptr, 0); }).detach();
}

std::optional<std::string> outputOf(const std::vector<std::string>& arguments) {
    int ends[2];
    if (pipe2(ends, O_CLOEXEC)) return {};
    Result<Process> process = Process::start(arguments, {.output = ends[1]});
    close(ends[1]);
    std::string output;
    char buffer[4096];
    while (process) {
        const ssize_t count = read(ends[0], buffer, sizeof buffer);
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) break;
        output.append(buffer, count);
    }
    close(ends[0]);
    return process && process->wait([] {}) == 0 ? std::optional(output) : std::nullopt;
}

}  // namespace installer
