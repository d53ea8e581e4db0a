/*
 * One handler for six fatal signals puts the cause and the address into a fixed buffer, hands that
 * line to the trace and raises the signal again. A signal that arrives before traceCrashes() has
 * run leaves no line.
 */
#include "builder/windows/shell/crash.h"

#include <signal.h>

#include <cstdint>
#include <cstring>

#include "builder/language/trace.h"

namespace windows {
namespace {

// Puts a line together without memory of its own: a signal handler may do no more.
class Line {
  public:
    // Text that no longer fits into the 256 bytes is cut off. There is no closing zero, so write()
    // passes the length.
    Line& operator<<(const char* text) {
        while (*text && length_ < sizeof text_) text_[length_++] = *text++;
        return *this;
    }
    Line& operator<<(const void* address) {
        constexpr int Digits = 2 * sizeof(void*);
        const auto number = reinterpret_cast<std::uintptr_t>(address);
        char digits[Digits + 1] = {};
        // Ends at the highest digit that isn't 0: 0x2F sets F, then 2, and prints from there. Null
        // leaves it at the last digit and prints as 0x0.
        int first = Digits - 1;
        for (int i = 0; i < Digits; ++i) {
            digits[Digits - 1 - i] = "0123456789ABCDEF"[number >> 4 * i & 0xF];
            if (digits[Digits - 1 - i] != '0') first = Digits - 1 - i;
        }
        return *this << "0x" << digits + first;
    }
    void write() const { language::lwlog_TraceCrash(text_, length_); }

  private:
    char text_[256];
    std::size_t length_ = 0;
};

struct Cause {
    int signal, code;  // code 0: all others
    const char* name;
};
// The first match counts, so a row with code 0 stands below the particular codes of its signal.
// SIGFPE has no such row: other codes give "Unknown Exception".
constexpr Cause causes[] = {
    {SIGBUS, BUS_ADRALN, "Datatype Misalignment"},
    {SIGBUS, 0, "Page Error"},
    {SIGTRAP, TRAP_TRACE, "Single Step"},
    {SIGTRAP, 0, "Breakpoint"},
    {SIGSEGV, 0, "Access Violation"},
    {SIGILL, ILL_PRVOPC, "Private Instruction"},
    {SIGILL, 0, "Invalid Instruction"},
    {SIGFPE, FPE_INTDIV, "Integer Divide By Zero"},
    {SIGFPE, FPE_INTOVF, "Integer Overflow"},
    {SIGFPE, FPE_FLTDIV, "Float Divide By Zero"},
    {SIGFPE, FPE_FLTOVF, "Float Overflow"},
    {SIGFPE, FPE_FLTUND, "Float Underflow"},
    {SIGFPE, FPE_FLTRES, "Float Inexact Result"},
    {SIGFPE, FPE_FLTINV, "Float Invalid Operation"},
    {SIGFPE, FPE_FLTSUB, "Array Bounds Exceeded"},
    {SIGABRT, 0, "Non-continuable Exception"},
};

const char* nameOf(const siginfo_t& info) {
    for (const Cause& cause : causes)
        if (cause.signal == info.si_signo && (cause.code == 0 || cause.code == info.si_code)) return cause.name;
    return "Unknown Exception";
}

// The handler is gone by then (SA_RESETHAND), so the same signal again ends the program as it would have.
void handle(int signal, siginfo_t* info, void*) {
    Line line;
    line << "EXCEPTION: " << nameOf(*info) << ": ADDRESS: " << info->si_addr << ".\n";
    line.write();
    // Without this, a signal sent by kill would be over when the handler returns, and the program
    // would run on.
    raise(signal);
}

}  // namespace

void traceCrashes() {
    struct sigaction action {};
    action.sa_sigaction = handle;
    action.sa_flags = SA_SIGINFO | SA_RESETHAND;
    for (const int signal : {SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGTRAP, SIGABRT}) sigaction(signal, &action, nullptr);
}

}  // namespace windows
