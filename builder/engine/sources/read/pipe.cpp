#include "builder/engine/sources/read/pipe.h"

#include <poll.h>
#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <csignal>
#include <cstring>
#include <ctime>
#include <utility>

namespace engine {
namespace {

constexpr std::size_t LongestPart = 1 << 30;

// Keeps a broken pipe from raising a signal in this thread, whatever the program does with it.
class WithoutPipeSignal {
  public:
    WithoutPipeSignal() {
        sigemptyset(&pipe_);
        sigaddset(&pipe_, SIGPIPE);
        sigset_t pending;
        sigpending(&pending);
        wasPending_ = sigismember(&pending, SIGPIPE);
        pthread_sigmask(SIG_BLOCK, &pipe_, &before_);
    }
    ~WithoutPipeSignal() {
        constexpr timespec Now{};
        if (!wasPending_) sigtimedwait(&pipe_, nullptr, &Now);
        pthread_sigmask(SIG_SETMASK, &before_, nullptr);
    }

  private:
    sigset_t pipe_, before_;
    bool wasPending_;
};

}  // namespace

void Pipe::close() {
    for (int* end : {&input_, &output_})
        if (*end >= 0) ::close(std::exchange(*end, -1));
}

bool Pipe::isAbandoned() const {
    pollfd end{input_, 0, 0};
    return poll(&end, 1, 0) > 0;
}

bool Pipe::closeAndWait(int milliseconds) {
    if (output_ >= 0) ::close(std::exchange(output_, -1));
    char passed[4096];
    for (pollfd waiting{input_, POLLIN, 0}; poll(&waiting, 1, milliseconds) > 0;)
        if (::read(input_, passed, sizeof passed) <= 0) return true;
    return false;
}

bool Pipe::becomesReady(int end, short event) {
    using namespace std::chrono;
    constexpr int BetweenQuestions = 100;  // milliseconds
    if (!waitsOn_) return true;
    const auto start = steady_clock::now();
    for (pollfd waiting{end, event, 0}; poll(&waiting, 1, BetweenQuestions) <= 0;)
        if (!waitsOn_(duration_cast<milliseconds>(steady_clock::now() - start))) {
            failure_ = std::strerror(ETIMEDOUT);
            return false;
        }
    return true;
}

bool Pipe::write(std::string_view bytes) {
    const WithoutPipeSignal quiet;
    while (!bytes.empty()) {
        if (!becomesReady(output_, POLLOUT)) return false;
        // A pipe that is ready has room for that much.
        const std::size_t size = waitsOn_ ? std::min<std::size_t>(bytes.size(), PIPE_BUF) : bytes.size();
        const ssize_t written = ::write(output_, bytes.data(), size);
        if (written >= 0) {
            bytes.remove_prefix(static_cast<std::size_t>(written));
        } else if (errno != EINTR) {
            failure_ = std::strerror(errno);
            return false;
        }
    }
    return true;
}

bool Pipe::send(std::string_view part) {
    const auto length = static_cast<std::uint32_t>(part.size());
    return write({reinterpret_cast<const char*>(&length), sizeof length}) && write(part);
}

bool Pipe::endMessage() {
    constexpr std::uint32_t End = 0;
    return write({reinterpret_cast<const char*>(&End), sizeof End});
}

// How many bytes came before the end.
std::size_t Pipe::fill(char* to, std::size_t size) {
    std::size_t filled = 0;
    while (filled < size && becomesReady(input_, POLLIN)) {
        const ssize_t count = ::read(input_, to + filled, size - filled);
        if (count > 0) {
            filled += static_cast<std::size_t>(count);
        } else if (count == 0 || errno != EINTR) {
            if (count < 0) failure_ = std::strerror(errno);
            break;
        }
    }
    return filled;
}

Pipe::Part Pipe::read(Bytes& part) {
    constexpr std::size_t Step = 1 << 20;  // a wrong length costs no memory
    part.clear();
    std::uint32_t length = 0;
    if (fill(reinterpret_cast<char*>(&length), sizeof length) != sizeof length || length > LongestPart)
        return Part::Failed;
    while (part.size() < length) {
        const std::size_t before = part.size(), step = std::min(length - before, Step);
        part.resize(before + step);
        if (fill(part.data() + before, step) != step) return Part::Failed;
    }
    return length == 0 ? Part::End : Part::Data;
}

}  // namespace engine
