/*
 * Gives the converter's texts by number from a library chosen by the user's language. The library
 * is looked for once, at the first text, and then kept; without it the caller gets a sentence with
 * the number, so a failure can be told in any case.
 */
#include "converter/messages/loader.h"

#include <array>

#include "platform/loader/loader.h"
#include "platform/text/language.h"

namespace converter {

namespace {

using GetMessage = char*(int number, char* buffer, int size);

// Libraries are named by language; the one without a name serves all others.
platform::Library load() {
    auto own = platform::Library::open("QMRPMsg_" + platform::messageLanguage() + ".dll");
    if (!own) own = platform::Library::open("QMRPMsg.dll");
    return own ? std::move(*own) : platform::Library();
}

}  // namespace

std::string message(int number) {
    static const platform::Library library = load();
    auto* const get = library ? library.symbol<GetMessage>("qmrpGetMessage") : nullptr;
    if (get == nullptr) return "Message file open error, message id is " + std::to_string(number) + ".";
    // Room for 511 bytes and the ending zero. The returned pointer is copied into the string
    // before the buffer goes.
    std::array<char, 512> buffer{};
    return get(number, buffer.data(), static_cast<int>(buffer.size()));
}

}  // namespace converter
