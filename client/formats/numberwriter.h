// Writes the values of cells in one number format, as a region does.
#pragma once

#include <array>
#include <memory>
#include <string>

#include "client/formats/numberformat.h"
#include "client/support/numberstyle.h"
#include "dataserver/util/value.h"

namespace formats {

class NumberWriter {
  public:
    // Without a currency's symbol money has the region's.
    NumberWriter(const support::Region& region, const NumberFormat& format, std::string currency = {});

    // What is no number has a word: "na", "/0". Empty for what the format leaves blank.
    std::string text(const QmdsValue& value) const;
    // All that the format shows, without separators and signs that other programs may not know; empty for no number.
    std::string plainText(const QmdsValue& value) const;
    // The format in which a spreadsheet shows the same text.
    std::string pattern(const QmdsValue& value) const;

  private:
    const support::NumberStyle& styleFor(double number) const;

    support::Region region_;
    NumberFormat format_;
    std::string currency_;
    // By decimals: General has as many as the value. Made when they are needed.
    mutable std::array<std::unique_ptr<const support::NumberStyle>, NumberFormat::MostDecimals + 1> styles_;
};

// A mask as users of the region know it, for lists: "#.##0" in Germany.
std::string textOf(NumberMask mask, const support::Region& region);

}  // namespace formats
