/*
 * Keeps the one Host and the one Session of the process and generates their setters and getters
 * from the member lists. Errors meet in fail, which stores an outcome in the session and hands it
 * back. guarded runs an operation and turns store exceptions into such outcomes, so its callers
 * deal with a return value only.
 */
#include "builder/engine/session/session.h"

#include <new>

namespace engine {

Host& host() {
    static Host callbacks;
    return callbacks;
}

#define ENGINE_HOST_EXPORT(Export, member, ...)        \
    void Export(std::function<__VA_ARGS__> callback) { \
        host().member = std::move(callback);           \
    }
ENGINE_HOST_CALLBACKS(ENGINE_HOST_EXPORT)
#undef ENGINE_HOST_EXPORT

Session& session() {
    static Session values;
    return values;
}

#define ENGINE_SESSION_EXPORT(Type, member, first, Setter, Getter) \
    void Setter(Type value) {                                      \
        session().member = std::move(value);                       \
    }                                                              \
    const Type& Getter() {                                         \
        return session().member;                                   \
    }
ENGINE_SESSION_VALUES(ENGINE_SESSION_EXPORT)
#undef ENGINE_SESSION_EXPORT

std::uint16_t dayNumber(const std::tm& local) {
    // Each month counts as 31 days, so numbers rise with the date but have gaps. 20241231 gives
    // 372 * 34 + 31 * 12 + 31 = 13051.
    return static_cast<std::uint16_t>(372 * (local.tm_year - 90) + 31 * (local.tm_mon + 1) + local.tm_mday);
}

std::uint16_t dayNumber(std::uint32_t date) {
    std::tm day{};
    day.tm_year = static_cast<int>(date / 10000) - 1900;
    day.tm_mon = static_cast<int>(date / 100 % 100) - 1;
    day.tm_mday = static_cast<int>(date % 100);
    return dayNumber(day);
}

std::uint16_t GetCurrentDate() {
    return session().today;
}

Outcome fail(Outcome error) {
    return session().error = error;
}

Outcome guarded(const std::function<Outcome()>& operation) {
    using recordstore::FailureKind;
    try {
        const Outcome error = operation();
        // Success leaves an earlier error in the session as it was; only failures are stored.
        return error == MessageId::None ? error : fail(error);
    } catch (const recordstore::EngineFailure& failure) {
        switch (failure.kind) {
            case FailureKind::OutOfMemory:
                return fail(MessageId::OutOfMemory);
            case FailureKind::Import:
                return fail(session().importError);
            case FailureKind::Message:
                break;
        }
        // A failure with number 0 brings its own text, any other number picks a message text. It
        // is stored before the last line passes it on as the parameter of PlainText.
        session().storeError =
            failure.number == 0 ? failure.text : language::Message(static_cast<MessageId>(failure.number)).text;
    } catch (const std::bad_alloc&) {
        return fail(MessageId::OutOfMemory);
    }
    return fail(MessageId::PlainText, session().storeError);
}

}  // namespace engine
