/*
 * Checks that numbers in XML attributes are either read exactly or refused with a ReadError, and
 * that a missing attribute isn't an error.
 */
#include "client/support/xml.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace support {
namespace {

TEST(Xml, TakesNumbersWithinTheirLimitsOnly) {
    pugi::xml_document document;
    // For an 8-bit number 255 is the last that fits. "Empty" is there but holds no number, so it
    // throws, while the absent "None" gives the default.
    ASSERT_TRUE(document.load_string(R"(<Set Key="255" Large="256" Signed="-7" Text="7a" Empty="" Huge="9e9"/>)"));
    const pugi::xml_node set = document.first_child();
    EXPECT_EQ(readNumber<std::uint8_t>(set, "Key", 0), 255);
    EXPECT_EQ(readNumber<std::uint8_t>(set, "None", 3), 3);
    EXPECT_EQ(readNumber(set, "Signed", 0), -7);
    for (const char* name : {"Large", "Signed", "Text", "Empty", "Huge"})
        EXPECT_THROW(readNumber<std::uint8_t>(set, name, 0), ReadError) << name;
    // Looks at the message only; the loop above has already made sure that "Large" throws.
    try {
        readNumber<std::uint8_t>(set, "Large", 0);
    } catch (const ReadError& error) {
        EXPECT_THAT(error.what(), testing::HasSubstr(R"("Large" of an element "Set" is "256")"));
    }
}

TEST(Xml, KeepsEachBitOfAReal) {
    pugi::xml_document document;
    pugi::xml_node filter = document.append_child("ValueFilter");
    // Two fractions that binary can't hold exactly, then the smallest and the largest positive
    // double.
    for (const double value : {0.1, -1.0 / 3, 5e-324, 1.7976931348623157e308}) {
        support::writeReal(filter, "Value", value);
        EXPECT_EQ(readReal(filter, "Value"), value);
        filter.remove_attribute("Value");
    }
    EXPECT_EQ(readReal(filter, "Value"), std::nullopt);
    filter.append_attribute("Value") = "inf";
    EXPECT_THROW(readReal(filter, "Value"), ReadError);
}

}  // namespace
}  // namespace support
