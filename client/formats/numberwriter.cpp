/*
 * Turns cell values into text by one number format and one region. A writer keeps its own copies
 * of region, format and currency and makes a style for a count of decimals when a number first
 * needs it; later numbers with that count use it again. The const methods fill this store without
 * a lock, so threads mustn't share a writer. Display text and patterns go through the stored
 * styles, while plain text goes round them and a mask's own text comes from a style made for that
 * one call.
 */
#include "client/formats/numberwriter.h"

#include <algorithm>
#include <charconv>

#include "client/grid/valuetext.h"
#include "client/support/texts/texts.h"

namespace formats {

NumberWriter::NumberWriter(const support::Region& region, const NumberFormat& format, std::string currency)
    : region_(region), format_(format), currency_(std::move(currency)) {
    // styleFor takes this as its place in styles_, which has MostDecimals + 1 of them, so -1 has
    // to become 0 here.
    format_.decimals = std::clamp(format_.decimals, 0, NumberFormat::MostDecimals);
}

const support::NumberStyle& NumberWriter::styleFor(double number) const {
    const int decimals = format_.mask == NumberMask::General ? countDecimals(number) : format_.decimals;
    auto& style = styles_[static_cast<std::size_t>(decimals)];
    if (!style) {
        support::NumberOverrides overrides{.currencySymbol = currency_, .digits = decimals};
        overrides.thousandsSymbol = support::text(support::TextId::ThousandsLetter);
        overrides.millionsSymbol = support::text(support::TextId::MillionsLetter);
        style = std::make_unique<support::NumberStyle>(region_, overrides, flagsOf(format_.mask));
    }
    return *style;
}

std::string textOf(NumberMask mask, const support::Region& region) {
    const std::uint32_t flags = flagsOf(mask);
    const bool hasWord = mask == NumberMask::Automatic || mask == NumberMask::General;
    if (hasWord || (flags & support::Scientific) != 0) return std::string(textOf(mask));
    support::NumberOverrides letters{.digits = 0};
    letters.thousandsSymbol = support::text(support::TextId::ThousandsLetter);
    letters.millionsSymbol = support::text(support::TextId::MillionsLetter);
    // Where the separator is a comma, this is written as "9,990" and becomes "#,##0" once each 9
    // is replaced; the 0 at the end stays. Masks without groups write a lone 0.
    constexpr double allDigits = 9990;
    const bool isGrouped = (flags & support::GroupDigits) != 0;
    std::string text = support::NumberStyle(region, letters, flags | support::Unscaled).text(isGrouped ? allDigits : 0);
    std::ranges::replace(text, '9', '#');
    return text;
}

std::string NumberWriter::text(const QmdsValue& value) const {
    const qmds::Number number = qmds::unpack(value);
    const auto isBlank = [this](NumberFormat::Blank when) { return (format_.blank & when) != 0; };
    if (number.present()) {
        const double size = number.toDouble();
        if (size == 0 && isBlank(NumberFormat::WhenZero)) return {};
        return styleFor(size).text(size);
    }
    if (value.state == qmds::State::DivisionByZero && isBlank(NumberFormat::WhenDividedByZero)) return {};
    if (value.state == qmds::State::Missing && isBlank(NumberFormat::WhenMissing)) return {};
    return grid::valueText(value);
}

std::string NumberWriter::plainText(const QmdsValue& value) const {
    const qmds::Number number = qmds::unpack(value);
    if (!number.present()) return {};
    constexpr int ofPercent = 2;
    const double size = number.toDouble();
    // A percentage is shown a hundred times as large, but the raw number is written here: 0.1234
    // shown as 12.34% has 2 decimals and needs 4.
    const int decimals = format_.mask == NumberMask::General
                             ? countDecimals(size)
                             : format_.decimals + (isPercent(format_.mask) ? ofPercent : 0);
    std::array<char, 400> text;  // the largest number has 309 digits
    const auto result = std::to_chars(text.data(), text.data() + text.size(), size, std::chars_format::fixed, decimals);
    return {text.data(), result.ptr};
}

std::string NumberWriter::pattern(const QmdsValue& value) const {
    const qmds::Number number = qmds::unpack(value);
    // A cell without a number gets the pattern for 0, so that it has a format as well.
    const double size = number.present() ? number.toDouble() : 0;
    return styleFor(size).pattern(size);
}

}  // namespace formats
