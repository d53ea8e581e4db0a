// The one exception of the builder's engine. It is thrown where an operation can't go on, and caught once by the
// exported function that began it.
#pragma once

#include <string>
#include <utility>

namespace recordstore {

enum class FailureKind {
    Message = 1,  // `number` is a message; `text` fills it, or says what went wrong when there is no number
    OutOfMemory = 2,
    Import = 3,  // a reader gives up; the error is the reader's own
};

// No std::exception: whoever catches those doesn't swallow it.
struct EngineFailure {
    FailureKind kind = FailureKind::Message;
    int number = 0;
    std::string text;
};

}  // namespace recordstore
