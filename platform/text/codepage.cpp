/*
 * Converts text between UTF-8 and a character set given by name or number, by means of ICU. Both
 * ways of opening end in openConverter(), and the CodePage then owns a Converter with one ICU
 * converter for the set and one for UTF-8. Both directions run through the same convert(), with
 * the two changing places.
 */
#include <unicode/ucnv.h>

#include <algorithm>
#include <mutex>

#include "platform/text/text.h"

namespace platform {

namespace {

// Numbers that ICU doesn't know as "cp<number>" or "windows-<number>".
struct NumberedSet {
    unsigned number;
    const char* name;
};
constexpr NumberedSet NumberedSets[] = {
    {932, "windows-932"},   {936, "windows-936"},  {949, "windows-949"},   {950, "windows-950"},
    {1200, "UTF-16LE"},     {1201, "UTF-16BE"},    {12000, "UTF-32LE"},    {12001, "UTF-32BE"},
    {10000, "macintosh"},   {20127, "US-ASCII"},   {20866, "KOI8-R"},      {21866, "KOI8-U"},
    {20932, "EUC-JP"},      {28591, "ISO-8859-1"}, {28592, "ISO-8859-2"},  {28593, "ISO-8859-3"},
    {28594, "ISO-8859-4"},  {28595, "ISO-8859-5"}, {28596, "ISO-8859-6"},  {28597, "ISO-8859-7"},
    {28598, "ISO-8859-8"},  {28599, "ISO-8859-9"}, {28603, "ISO-8859-13"}, {28605, "ISO-8859-15"},
    {50220, "ISO-2022-JP"}, {51932, "EUC-JP"},     {51936, "GB2312"},      {51949, "EUC-KR"},
    {54936, "GB18030"},     {65000, "UTF-7"},      {65001, "UTF-8"},
};

UConverter* openConverter(const std::string& name) {
    UErrorCode status = U_ZERO_ERROR;
    auto* converter = ucnv_open(name.c_str(), &status);
    if (U_FAILURE(status)) return nullptr;
    // Characters that the set lacks come out as a question mark. The status isn't looked at again,
    // so a converter that refuses this is still returned.
    ucnv_setSubstString(converter, u"?", 1, &status);
    return converter;
}

Failure unknownSet(std::string_view name) {
    return {U_ILLEGAL_ARGUMENT_ERROR, "The character set \"" + std::string(name) + "\" isn't known."};
}

}  // namespace

// A converter keeps state while it works, so one thread at a time uses it.
struct CodePage::Converter {
    // Takes over `open` and closes it in the destructor, together with the UTF-8 converter opened
    // here.
    explicit Converter(UConverter* open) : set(open), utf8(openConverter("UTF-8")) {}
    ~Converter() {
        ucnv_close(set);
        ucnv_close(utf8);
    }

    std::string convert(UConverter* to, UConverter* from, std::string_view text) {
        const std::lock_guard lock(mutex);
        // An earlier text may have left state behind, such as half a character, so both start
        // afresh under the lock.
        ucnv_reset(to);
        ucnv_reset(from);
        std::string result;
        char piece[4096];
        UChar between[1024];
        // UTF-16 on its way between the two sets waits here when `piece` is full. Like `source`,
        // these pointers must keep their values from turn to turn, or text would be lost or
        // doubled.
        UChar *readFrom = between, *writtenTo = between;
        const char* source = text.data();
        for (;;) {
            char* target = piece;
            UErrorCode status = U_ZERO_ERROR;
            // No reset, which would drop the state between turns; flush, since the whole text is
            // at hand from the first call.
            ucnv_convertEx(to, from, &target, piece + sizeof piece, &source, text.data() + text.size(), between,
                           &readFrom, &writtenTo, between + std::size(between), false, true, &status);
            result.append(piece, target);
            // A full `piece` only asks for another turn: 10,000 bytes come out as 4096, 4096 and
            // 1808. Any other status ends the work with what has been converted so far.
            if (status != U_BUFFER_OVERFLOW_ERROR) return result;
        }
    }

    std::mutex mutex;
    UConverter* set;
    UConverter* utf8;
};

// These members stand here because unique_ptr needs the whole of Converter to destroy it. A
// CodePage that was moved from has no converter left and can't convert.
CodePage::CodePage(std::unique_ptr<Converter> converter) : converter_(std::move(converter)) {}
CodePage::CodePage(CodePage&&) noexcept = default;
CodePage& CodePage::operator=(CodePage&&) noexcept = default;
CodePage::~CodePage() = default;

Result<CodePage> CodePage::open(std::string_view name) {
    // ICU takes an empty name for the system's own set.
    auto* set = name.empty() ? nullptr : openConverter(std::string(name));
    if (!set) return fail(unknownSet(name));
    return CodePage(std::make_unique<Converter>(set));
}

Result<CodePage> CodePage::open(unsigned number) {
    const auto* known = std::ranges::find(NumberedSets, number, &NumberedSet::number);
    // The table goes first, so 65001 opens "UTF-8" without trying any family.
    if (known != std::end(NumberedSets)) return open(known->name);
    const auto digits = std::to_string(number);
    // The first name that ICU opens wins, so 1252 is tried as "windows-1252" before "cp1252". If
    // all three fail, the message names the bare number.
    for (const char* family : {"windows-", "cp", "ibm-"})
        if (auto set = open(family + digits)) return set;
    return fail(unknownSet(digits));
}

std::string CodePage::toUtf8(std::string_view bytes) const {
    // The target comes first in convert(), then the source.
    return converter_->convert(converter_->utf8, converter_->set, bytes);
}

std::string CodePage::fromUtf8(std::string_view text) const {
    return converter_->convert(converter_->set, converter_->utf8, text);
}

}  // namespace platform
