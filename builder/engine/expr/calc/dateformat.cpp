// Dates as text, by formats such as "YYYY/MM/DD".
#include <algorithm>
#include <array>
#include <cstdio>

#include "builder/engine/expr/calc/dates.h"
#include "builder/language/outcome.h"
#include "platform/text/text.h"

namespace calc {
namespace {

// Small and large letter of a part stand side by side, so position / 2 gives the part: 0 year, 1
// quarter, 2 month, 3 day. The text DateLetters has to follow the same order, since both
// translations below go by position.
constexpr std::string_view InternalLetters = "yYqQmMdD";
// InternalDateFormat() passes over these without quotes; the characters in AlsoPrinted are printed
// by DateWriter but have no such exemption there.
constexpr std::string_view Separators = " ,-./:";
constexpr std::string_view AlsoPrinted = "$()+";

// The text that stands some places behind another one in the table of texts.
std::string textFrom(MessageId first, unsigned index) {
    return language::LoadStringT(MessageId(static_cast<unsigned>(first) + index));
}

// The returned length is the one that snprintf wanted, not the one that fitted, so a format may
// give 15 characters at most. An int printed by "%d" needs up to 11.
template <class... Values>
std::string printed(const char* format, Values... values) {
    std::array<char, 16> buffer;
    return {buffer.data(), static_cast<std::size_t>(std::snprintf(buffer.data(), buffer.size(), format, values...))};
}

// How many times a letter stands here, large or small.
std::size_t runLength(std::string_view format, std::size_t at, char letter) {
    // `letter` has to be small, because setting the bit 0x20 makes the format's letter small
    // before they are compared. "YYyy" is thus one run of 4.
    std::size_t end = at;
    while (end < format.size() && (format[end] | 0x20) == letter) ++end;
    return end - at;
}

// Writes one date by one format.
class DateWriter {
  public:
    // The format and the calendar are only referred to, so both must outlive the writer.
    // FormatDate() uses it up within one expression.
    DateWriter(std::uint32_t date, std::string_view format, const Calendar& calendar)
        : date_(date), format_(format), calendar_(calendar) {}

    std::string write() {
        // A ';' outside quotes ends the format; what follows it is not printed.
        for (std::size_t at = 0; at < format_.size() && format_[at] != ';';) {
            const char c = format_[at];
            if (c == '"') {
                // Without a closing quote the rest of the format is printed as text: the end
                // becomes the size, and `at` lands behind it, which ends the loop.
                const std::size_t end = std::min(format_.find('"', at + 1), format_.size());
                text_ += format_.substr(at + 1, end - at - 1);
                at = end + 1;
            } else if (c == '\\') {
                // A character may take several bytes, and the escaped one has to be copied whole.
                const std::size_t length = platform::characterLength(format_, at + 1);
                text_ += format_.substr(at + 1, length);
                at += 1 + length;
            } else if (InternalLetters.find(c) != InternalLetters.npos) {
                const char letter = static_cast<char>(c | 0x20);
                const std::size_t length = runLength(format_, at, letter);
                // Five or more letters of a quarter, month or day end the writing, and the text
                // made so far is the result. Runs of the year are let through to writePart().
                if (letter != 'y' && length > 4) break;
                // A part that can't be told replaces the whole text, along with what was already
                // written.
                if (!writePart(letter, length)) return "#####";
                at += length;
            } else {
                // Any other character is dropped without a sign.
                if (Separators.find(c) != Separators.npos || AlsoPrinted.find(c) != AlsoPrinted.npos) text_ += c;
                ++at;
            }
        }
        return text_;
    }

  private:
    // Gives false when the year or month number is out of range, which write() turns into "#####".
    // A year of another length than 2 or 4 prints nothing but is still checked.
    bool writePart(char letter, std::size_t length) {
        if (letter == 'y') {
            const int year = calendar_.yearNumber(date_);
            if (length == 2) text_ += printed("%02d", year % 100);
            // Years below 100 are padded with two spaces to keep the width of four: 85 becomes "
            // 85".
            if (length == 4) text_ += printed(year < 100 ? "  %02d" : "%04d", year);
            return year > 0;
        }
        if (letter == 'q') {
            text_ += printed("%d", calendar_.quarterNumber(date_));
            return true;
        }
        if (letter == 'm') return writeMonth(length);
        if (length <= 2) {
            text_ += printed(length == 1 ? "%d" : "%02d", calendar_.dayNumberIn(periodOfDays(), date_));
        } else {
            // weekday() gives 0 for Sunday, whereas the names begin with Monday: Sunday becomes (0
            // + 6) % 7 = 6, the last of the seven texts.
            const unsigned fromMonday = (weekday(date_) + 6) % 7;
            text_ += textFrom(length == 3 ? MessageId::ShortMonday : MessageId::Monday, fromMonday);
        }
        return true;
    }

    bool writeMonth(std::size_t length) {
        // Lunar months are numbered by the calendar. Otherwise the month is that of the date
        // itself, wherever the year starts, so that its name fits.
        const bool lunar = yearKind(calendar_.settings().month) == YearKind::Lunar;
        const int month = lunar ? calendar_.monthNumber(date_) : static_cast<int>(date_ / 100 % 100);
        if (month < 1 || month > 13) return false;
        // A 13th lunar month has a number but no name, so it must be caught before textFrom()
        // steps behind December.
        if (length <= 2)
            text_ += printed(length == 1 ? "%d" : "%02d", month);
        else if (month == 13)
            text_ += language::LoadStringT(MessageId::UnknownMonth);
        else
            text_ +=
                textFrom(length == 3 ? MessageId::ShortJanuary : MessageId::January, static_cast<unsigned>(month) - 1);
        return true;
    }

    // Days count within the smallest period that the format shows. In plain years that is the month.
    DateFunction periodOfDays() const {
        const CalendarSettings& settings = calendar_.settings();
        const auto shows = [this](std::string_view letters) { return format_.find_first_of(letters) != format_.npos; };
        // A month in the format, or no quarter and no year either, makes days count within the
        // calendar's month level.
        if (shows("mM") || !shows("qQyY")) return settings.month;
        const bool plain = yearKind(settings.year) != YearKind::Lunar &&
                           yearKind(settings.quarter) != YearKind::Lunar && settings.yearStart / 100 % 100 == 1;
        // None makes dayNumberIn() count from the first of the month. Otherwise the quarter goes
        // before the year, being smaller. With calendar years from April, "YYYY D" prints 3 May as
        // day 33.
        return plain ? DateFunction::None : shows("qQ") ? settings.quarter : settings.year;
    }

    std::uint32_t date_;
    std::string_view format_;
    const Calendar& calendar_;
    std::string text_;
};

}  // namespace

std::string FormatDate(std::uint32_t date, std::string_view format, const Calendar& calendar) {
    // These three values stand for no day, so they get a fixed text, whatever the format, before
    // any arithmetic is done with them.
    switch (date) {
        case EarlyDate:
            return language::LoadStringT(MessageId::EarlyDates);
        case LateDate:
            return language::LoadStringT(MessageId::LateDates);
        case InvalidDate:
            return language::LoadStringT(MessageId::InvalidDates);
        default:
            return DateWriter(date, format, calendar).write();
    }
}

std::string FormatDate(std::uint32_t date, std::string_view format) {
    // Built at the first call and shared by later ones, which merely read it.
    static const Calendar plain;
    return FormatDate(date, format, plain);
}

std::string GetDefaultDateFrmtString(DateFunction function) {
    switch (function) {
        case DateFunction::Undefined:
        case DateFunction::None:
            return {};
        case DateFunction::Year:
        case DateFunction::LunarYear:
            return language::LoadStringT(MessageId::FormatYear);
        case DateFunction::Quarter:
        case DateFunction::LunarQuarter:
            return language::LoadStringT(MessageId::FormatQuarter);
        case DateFunction::Month:
            return language::LoadStringT(MessageId::FormatMonth);
        case DateFunction::Week:
            return language::LoadStringT(MessageId::FormatWeek);
        case DateFunction::Day:
            return language::LoadStringT(MessageId::FormatDay);
        // The four kinds of lunar month share one format.
        default:
            return language::LoadStringT(MessageId::FormatLunarMonth);
    }
}

// Replaces letters by position: if DateLetters were "jJqQmMtT", "DD" would become "TT". Quoted and
// escaped characters stay, and a backslash within quotes is plain text, as it is for DateWriter.
std::string ExternalDateFormat(std::string_view format) {
    const std::string letters = language::LoadStringT(MessageId::DateLetters);
    std::string text(format);
    bool quoted = false;
    for (std::size_t at = 0; at < text.size(); ++at) {
        const std::size_t letter = InternalLetters.find(text[at]);
        if (text[at] == '"')
            quoted = !quoted;
        else if (text[at] == '\\' && !quoted)
            ++at;
        else if (!quoted && letter < letters.size())
            text[at] = letters[letter];
    }
    return text;
}

// Goes the other way and checks as well. No value means that the format was refused; an empty
// format gives an empty text, which is a valid result.
std::optional<std::string> InternalDateFormat(std::string_view format) {
    const std::string letters = language::LoadStringT(MessageId::DateLetters);
    std::string text(format);
    // Each part's letter stands twice, small and large.
    const auto partAt = [&](std::size_t at) { return at < text.size() ? letters.find(text[at]) / 2 : letters.npos; };
    // Text from a ';' on is returned unchanged and unchecked.
    for (std::size_t at = 0; at < text.size() && text[at] != ';';) {
        if (Separators.find(text[at]) != Separators.npos) {
            ++at;
        } else if (text[at] == '"') {
            at = text.find('"', at + 1);
            // The position is compared before it is moved, so that an unclosed quote is refused
            // and a closed one is stepped over.
            if (at++ == text.npos) return {};
        } else if (text[at] == '\\') {
            if (at + 1 == text.size()) return {};
            at += 1 + platform::characterLength(text, at + 1);
        } else {
            const std::size_t part = partAt(at), begin = at;
            // A character that isn't in `letters` gives npos / 2, which is still far above the
            // four parts.
            if (part >= InternalLetters.size() / 2) return {};
            // Small and large letters of one part make one run and keep their size. At the end of
            // the text partAt() gives npos, which is no part, so the loop stops there.
            while (partAt(at) == part) {
                text[at] = InternalLetters[letters.find(text[at])];
                ++at;
            }
            const std::size_t length = at - begin;
            const char letter = InternalLetters[part * 2];
            // Accepts the lengths that DateWriter has an output for: one letter for quarters, two
            // or four for years, one to four for months and days. "YYY" is refused.
            if (length > 4 || (letter == 'q' && length > 1) || (letter == 'y' && length % 2 != 0)) return {};
        }
    }
    return text;
}

}  // namespace calc
