// Start and end of the process and its clients, and the errors that calls leave behind.
#include <charconv>
#include <cmath>
#include <cstring>

#include "dataserver/api/call.h"
#include "dataserver/api/qmds.h"
#include "dataserver/util/configuration.h"
#include "dataserver/util/value.h"
#include "platform/stream/stream.h"
#include "platform/text/text.h"

namespace {

using namespace qmds;
using namespace qmds::api;

// qmdsGetVersionInfo copies all four numbers, so a longer array here would write past the room
// that callers provide.
constexpr std::uint32_t version[4] = {27, 50, 8014, 0};

// Keeps one byte for the closing zero and cuts between characters, not inside one. With size 4, at
// most three bytes of text are copied. A null buffer or size 0 leaves everything untouched.
void copyText(std::string_view text, char* buffer, std::uint16_t size) {
    if (buffer == nullptr || size == 0) return;
    const auto fitting = platform::cutAtCharacter(text, size - 1u);
    buffer[fitting.copy(buffer, fitting.size())] = 0;
}

}  // namespace

extern "C" {

// Goes to Process directly: callProcess would give up at once, as there is no current process
// before the start.
QmdsStatus qmdsProcessInitialize(const char* application) {
    return Process::start(application);
}
QmdsStatus qmdsProcessTerminate(const char* application) {
    return Process::stop(application);
}

QmdsClient qmdsInitial() {
    return callProcess(Operation::Initial, QmdsClient{0}, [](Process& process) { return process.addClient(); });
}

// The block gets the default driver kind as a token stream. Its size isn't passed, so the caller
// must have room for the whole stream. It is filled before the client is added, whatever addClient
// then returns.
QmdsClient qmdsInitialEx(std::uint32_t flags, std::uint8_t* block) {
    return callProcess(
        Operation::InitialEx, QmdsClient{0},
        [&](Process& process) -> QmdsClient {
            if (block != nullptr) {
                constexpr std::uint8_t grammar = 6;
                platform::StreamWriter stream(grammar, 1);
                constexpr unsigned defaultDriver = 2;
                stream.putToken(defaultDriver);
                stream.putUnsigned(static_cast<std::uint32_t>(process.drivers.defaultKind()));
                stream.close();
                std::memcpy(block, stream.bytes().data(), stream.bytes().size());
            }
            return process.addClient();
        },
        flags);
}

QmdsStatus qmdsFinal(QmdsClient client) {
    return callProcess(
        Operation::Final, QmdsStatus{StatusFailed}, [&](Process& process) { return process.endClient(client); },
        client);
}

// Returns the former options. The answer 0 can also mean an unknown client or no process. The
// words serve the trace only: 1 shows as LOCAL, and 3 shows as UNKNOWN_OPTION but is stored all
// the same.
std::uint32_t qmdsSetOptions(QmdsClient id, std::uint32_t options) {
    static constexpr const char* words[] = {"END_USER", "LOCAL", "REMOTE"};
    return callProcess(
        Operation::SetOptions, std::uint32_t{0},
        [&](Process& process) -> std::uint32_t {
            auto* client = process.client(id);
            return client == nullptr ? 0 : std::exchange(client->options, options);
        },
        id, options < std::size(words) ? words[options] : "UNKNOWN_OPTION");
}

QmdsStatus qmdsGetVersionInfo(std::uint32_t* numbers) {
    if (numbers == nullptr) return StatusFailed;
    std::copy(std::begin(version), std::end(version), numbers);
    return StatusOk;
}

std::uint32_t GetOSVersion() {
    return 1;
}  // none of the systems that the callers know

// Only reads the error, while qmdsExplain takes it away, so a caller who wants both must ask for
// the number first.
std::uint32_t qmdsGetError(QmdsConnection number) {
    Process* process = Process::current();
    if (process == nullptr) return static_cast<std::uint32_t>(Process::startError());
    const auto* connection = process->connection(number);
    if (number != 0 && connection == nullptr) return static_cast<std::uint32_t>(Error::BadConnection);
    const Error detail = connection != nullptr ? connection->error : process->lastError.detail;
    // The API's own errors are their own numbers. DriverFailed only says where to look: the driver
    // is asked for its number.
    if (detail != Error::DriverFailed) return static_cast<std::uint32_t>(detail);
    if (connection != nullptr)
        return connection->driver->query.GetError(connection->driver->context, connection->driverNumber);
    // Without a connection there is no driver to ask, so the number kept with the process's error
    // must do, and DriverGone stands in when that is 0.
    const auto driverError = process->lastError.driverError;
    return driverError != 0 ? driverError : static_cast<std::uint32_t>(Error::DriverGone);
}

// Explaining uses the error up: a second call for the same connection gives StatusNothingToExplain
// unless something failed in between.
QmdsStatus qmdsExplain(QmdsConnection number, char* buffer, std::uint16_t size) {
    Process* process = Process::current();
    if (process == nullptr) {
        copyText(messageText(Process::startError()), buffer, size);
        return StatusOk;
    }
    // Counts as a call, so that anything the driver calls back into while it explains runs as a
    // nested one.
    const CallDepth depth(*process);
    auto* connection = process->connection(number);
    if (number != 0 && connection == nullptr) {
        copyText(messageText(Error::BadConnection), buffer, size);
        return StatusOk;
    }
    if (connection == nullptr) {
        const auto last = std::exchange(process->lastError, {});
        if (last.detail == Error::None) return StatusNothingToExplain;
        // DriverFailed would say nothing useful by itself, so DriverGone replaces it. A text that
        // was kept with the error goes before either message.
        const auto detail = last.detail == Error::DriverFailed ? Error::DriverGone : last.detail;
        copyText(last.text.empty() ? messageText(detail) : std::string_view(last.text), buffer, size);
        return StatusOk;
    }
    // Cleared even when there is no buffer to write to.
    const auto error = std::exchange(connection->error, Error::None);
    if (error == Error::None) return StatusNothingToExplain;
    if (error != Error::DriverFailed) {
        copyText(messageText(error), buffer, size);
    } else if (buffer != nullptr && size > 0) {
        *buffer = 0;
        // The buffer was emptied just before, so a driver that writes nothing leaves an empty
        // text.
        const auto& driver = *connection->driver;
        driver.query.Explain(driver.context, connection->driverNumber, buffer, size);
    }
    return StatusOk;
}

QmdsStatus qmdsSetError(QmdsConnection number, std::uint16_t error) {
    const auto status = call(
        Operation::SetError, number,
        [&](Connection& connection) -> QmdsStatus {
            const auto& driver = *connection.driver;
            if (driver.query.SetError != nullptr) driver.query.SetError(driver.context, connection.driverNumber, error);
            return StatusOk;
        },
        error);
    // Must follow the call, which clears the connection's error when its body succeeds. StatusOk
    // also proves that the process and the connection exist, so neither pointer needs a test.
    if (status == StatusOk) Process::current()->connection(number)->error = Error{error};
    return status;
}

// The buffer's size isn't passed: callers need room for their own texts and for up to 400 bytes of
// a number. A null text, an unknown state or a number that isn't present leaves the buffer as it
// was.
void qmdsResToA(const QmdsValue* value, char* buffer, std::uint16_t decimals, const char* missing,
                const char* divisionByZero, const char* overflow, const char* denied, const char* outsideDomain,
                const char* error, const char* notApplicable) {
    if (value == nullptr || buffer == nullptr) return;
    const auto write = [&](const char* text) {
        if (text != nullptr) std::strcpy(buffer, text);
    };
    switch (value->state) {
        case State::Missing:
            return write(missing);
        case State::DivisionByZero:
            return write(divisionByZero);
        case State::Overflow:
            return write(overflow);
        case State::Denied:
            return write(denied);
        case State::OutsideDomain:
            return write(outsideDomain);
        case State::Error:
            return write(error);
        case State::NotApplicable:
            return write(notApplicable);
        case State::Number:
            break;
        default:
            return;
    }
    if (value->type == ValueType::Sint64) return write("SInt6");
    const Number number = unpack(*value);
    if (!number.present()) return;
    constexpr std::uint16_t mostDecimals = 32;
    // Enough for any double: a sign, 309 digits, the point and 32 decimals make 343 characters.
    // That is why the result of to_chars needs no check.
    constexpr std::size_t room = 400;
    const auto places = std::min(decimals, mostDecimals);
    double shown = number.toDouble();
    if (value->type == ValueType::Float64 && places <= 15) {
        // Rounds the magnitude and puts the sign back afterwards: -1.234 with two places becomes
        // 123, then 1.23, then -1.23. If scaling overflows, the value stays unrounded.
        const double rounded = roundedMagnitude(shown, places) / powerOfTen(places);
        if (std::isfinite(rounded)) shown = std::copysign(rounded, shown);
    }
    // Like "%1.*f", whatever the locale.
    const auto end = std::to_chars(buffer, buffer + room - 1, shown, std::chars_format::fixed, places);
    *end.ptr = 0;
}

std::uint8_t qmdsStartPriorityTimer(std::int32_t* cachedTimeout, QmdsPriorityTimer* timer) {
    if (cachedTimeout == nullptr || timer == nullptr) return 0;
    if (*cachedTimeout == 0) {
        // Read only while the caller's variable is 0; -1 remembers that no usable setting was
        // found. A setting of 30 is kept as 30000. The upper bound keeps the product within 32
        // bits: 2147482 is the largest value that passes.
        const auto seconds = iniFile().number(DataServerSection, "PriorityTimeOut");
        *cachedTimeout = seconds > 0 && seconds < INT32_MAX / 1000 ? static_cast<std::int32_t>(seconds * 1000) : -1;
    }
    *timer = {*cachedTimeout, std::chrono::steady_clock::now().time_since_epoch().count(), 0};
    return 0;
}

// The priority stays as it is: a process that lowered it could not raise it again.
std::uint8_t qmdsCheckPriorityTimer(QmdsPriorityTimer*) {
    return 0;
}

// Stores the ticks of the steady clock, which changes to the system time don't move. They are in
// the clock's own unit, unlike the timeout.
std::uint8_t qmdsEndPriorityTimer(QmdsPriorityTimer* timer) {
    if (timer != nullptr) timer->start = std::chrono::steady_clock::now().time_since_epoch().count();
    return 0;
}

}  // extern "C"
