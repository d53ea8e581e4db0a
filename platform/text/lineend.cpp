/*
 * Finds the last place, counted in bytes, where ICU's line rules let UTF-8 text be broken within
 * its first `most` bytes; 0 when there is none or ICU fails.
 */
#include <memory>

#include <unicode/ubrk.h>
#include <unicode/utext.h>

#include "platform/text/text.h"

namespace platform {

std::size_t lastLineEnd(std::string_view text, std::size_t most) {
    UErrorCode status = U_ZERO_ERROR;
    const std::unique_ptr<UText, decltype(&utext_close)> units(
        utext_openUTF8(nullptr, text.data(), static_cast<std::int64_t>(text.size()), &status), utext_close);
    const std::unique_ptr<UBreakIterator, decltype(&ubrk_close)> ends(ubrk_open(UBRK_LINE, "", nullptr, 0, &status),
                                                                      ubrk_close);
    ubrk_setUText(ends.get(), units.get(), &status);
    if (U_FAILURE(status) || most == 0) return 0;
    const auto last = static_cast<std::int32_t>(std::min(most, text.size()));
    // ubrk_preceding() looks strictly before `last`, so `last` itself is tried first: "hello
    // world" gives 6 for a `most` of 6 and of 8.
    const std::int32_t end = ubrk_isBoundary(ends.get(), last) ? last : ubrk_preceding(ends.get(), last);
    return end == UBRK_DONE ? 0 : static_cast<std::size_t>(end);
}

}  // namespace platform
