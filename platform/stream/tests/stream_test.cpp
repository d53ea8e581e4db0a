/*
 * Pins down the byte format, then reads messages back, joins them, damages them and feeds the
 * reader random items. Expected bytes are spelled out in full, so a change of the format shows
 * even if writer and reader change together. The tests in which strings may be enciphered or
 * deciphered set up a SettingsFolder first.
 */
#include "platform/stream/stream.h"

#include <random>

#include <gmock/gmock.h>

#include "platform/tests/settingsfolder.h"

namespace platform {
namespace {

using testing::ElementsAre;
using testing::ElementsAreArray;

constexpr auto Ok = StreamStatus::Ok;

// The copy outlives the writer and can be changed, which the tests of damage need. An open writer
// gives an empty vector.
std::vector<std::uint8_t> copyOf(const StreamWriter& writer) {
    return {writer.bytes().begin(), writer.bytes().end()};
}

TEST(Stream, BytesAreThoseOfTheFormat) {
    StreamWriter empty(7, 1);
    EXPECT_TRUE(empty.bytes().empty());
    EXPECT_EQ(empty.close(), Ok);
    EXPECT_EQ(empty.putToken(1), StreamStatus::NotOpen);
    // Nine bytes: four of length, 200, grammar 7, the version as 210 and 1, and 201. The refused
    // token left no trace.
    EXPECT_THAT(copyOf(empty), ElementsAre(0, 0, 0, 9, 200, 7, 210, 1, 201));

    StreamWriter writer(6, 300);
    writer.putToken(10);
    EXPECT_EQ(writer.putToken(200), StreamStatus::BadToken);
    writer.putBool(true);
    // The three unsigned values lie at the borders between one, two and four bytes.
    writer.putUnsigned(255);
    writer.putUnsigned(256);
    writer.putUnsigned(65536);
    writer.putSigned(-2);
    writer.putSigned(0x1234);
    writer.putSigned(INT32_MIN);
    writer.putString("ab");
    // One byte more than a two-byte length can tell. Like token 200 above, it must be missing from
    // the bytes below.
    EXPECT_EQ(writer.putString(std::string(65536, 'x')), StreamStatus::BadString);
    writer.close();
    // Version 300 is 212, 1, 44. The signed numbers end in their sign byte: 1 for -2 and
    // INT32_MIN, 0 for 0x1234.
    EXPECT_THAT(copyOf(writer),
                ElementsAreArray(std::vector<std::uint8_t>{
                    0, 0, 0,   40, 200, 6,   212,  1,    44, 10,  202,  1, 210, 255, 212, 1,   0, 213, 0,   1,
                    0, 0, 216, 2,  1,   217, 0x12, 0x34, 0,  218, 0x80, 0, 0,   0,   1,   204, 2, 'a', 'b', 201}));
}

TEST(Stream, ReadsBackWhatWasWritten) {
    SettingsFolder settings;
    // 256 bytes is the shortest text that needs the two-byte length field.
    const std::string longText(256, 'y');
    StreamWriter writer(7, 1);
    writer.putToken(31);
    writer.putString(longText);
    writer.putSafeString("secret");
    // The longest text allowed; one byte more is refused before anything is written.
    writer.putSafeString(std::string(255, 's'));
    EXPECT_EQ(writer.putSafeString(std::string(256, 's')), StreamStatus::BadString);
    writer.putToken(11);
    writer.putSigned(INT32_MIN);
    writer.putBool(false);
    writer.close();
    const std::string message(writer.bytes().begin(), writer.bytes().end());
    EXPECT_EQ(message.find("secret"), std::string::npos);

    auto* handedOver = writer.release();
    auto reader = StreamReader::fromPointer(handedOver);
    // Freed before the first read, so the reader has to live on its own copy.
    std::free(handedOver);
    // Each call sets the position anew, so the header can be checked again and again. The grammar
    // is judged before the version.
    EXPECT_EQ(reader.checkHeader(6, 1), StreamStatus::WrongGrammar);
    EXPECT_EQ(reader.checkHeader(7, 2), StreamStatus::VersionTooLow);
    EXPECT_EQ(reader.checkHeader(7, 0), StreamStatus::VersionTooHigh);
    ASSERT_EQ(reader.checkHeader(7, 1), Ok);
    std::string text;
    std::uint32_t number = 0;
    std::int32_t signedNumber = 0;
    bool flag = true;
    // A getter of the wrong kind must leave the position alone, so token 31 is still next.
    EXPECT_EQ(reader.getString(text), StreamStatus::WrongKind);
    EXPECT_EQ(reader.peekKind(), StreamTag::Token);
    EXPECT_EQ(reader.getToken(), 31U);
    EXPECT_EQ(reader.getToken(), 232U);
    EXPECT_EQ(reader.getUnsigned(number), StreamStatus::WrongKind);
    EXPECT_EQ(reader.getBool(flag), StreamStatus::NoHeader);
    EXPECT_EQ(reader.getString(text), Ok);
    EXPECT_EQ(text, longText);
    EXPECT_EQ(reader.getString(text), Ok);
    EXPECT_EQ(text, "secret");
    // Passes the enciphered text of 255 letters, which is never read here.
    EXPECT_EQ(reader.skipToToken(), StreamTag::Token);
    EXPECT_EQ(reader.getToken(), 11U);
    EXPECT_EQ(reader.getSigned(signedNumber), Ok);
    EXPECT_EQ(signedNumber, INT32_MIN);
    EXPECT_EQ(reader.getBool(flag), Ok);
    EXPECT_FALSE(flag);
    // The end's tag comes out once as 201; behind it there is nothing but 232.
    EXPECT_EQ(reader.getToken(), 201U);
    EXPECT_EQ(reader.getToken(), 232U);
    EXPECT_EQ(reader.rewind(), Ok);
    EXPECT_EQ(reader.getToken(), 31U);
}

TEST(Stream, AppendsItemsOfOtherMessages) {
    // This version takes four bytes, so the source's items begin at byte 11 rather than 8. Joining
    // must step over it by its real size.
    StreamWriter source(6, 70000);
    source.putToken(1);
    source.putToken(2);
    source.putToken(3);
    StreamWriter target(7, 1);
    // An open writer shows no bytes, and so no whole message.
    EXPECT_EQ(target.appendRaw(source.bytes()), StreamStatus::Incomplete);
    source.close();
    EXPECT_EQ(target.appendRaw(source.bytes()), Ok);
    EXPECT_EQ(target.appendSlice(source.bytes(), 1, 1), Ok);
    // Only token 3 lies behind offset 2; the count of 9 is cut down to it. Offset 3 would still be
    // allowed, 4 is not.
    EXPECT_EQ(target.appendSlice(source.bytes(), 2, 9), Ok);
    EXPECT_EQ(target.appendSlice(source.bytes(), 4, 1), StreamStatus::OffsetTooLarge);
    // A version of eight bytes.
    const std::vector<std::uint8_t> wide = {0, 0, 0, 17, 200, 6, 215, 0, 0, 0, 0, 0, 0, 0, 1, 9, 201};
    EXPECT_EQ(target.appendRaw(wide), Ok);
    target.close();
    // 1, 2, 3 come from the whole source, then 2 and 3 from the slices and 9 from the wide
    // message. The target keeps its own grammar and version.
    EXPECT_THAT(copyOf(target), ElementsAre(0, 0, 0, 15, 200, 7, 210, 1, 1, 2, 3, 2, 3, 9, 201));
}

TEST(Stream, DamagedMessagesGetTheirStatus) {
    StreamWriter writer(7, 1);
    writer.putString("text");
    writer.close();
    const auto whole = copyOf(writer);
    for (std::size_t size = 0; size < whole.size(); ++size)
        EXPECT_EQ(StreamReader(std::span(whole).first(size)).checkHeader(7, 1), StreamStatus::Incomplete);
    // The last byte is still 201, so the length alone gives the damage away.
    auto longer = whole;
    longer.push_back(201);
    EXPECT_EQ(StreamReader(longer).checkHeader(7, 1), StreamStatus::Incomplete);

    auto overrun = whole;
    // The eight bytes of the header and version come first, then 204 at 8 and the length at 9.
    // With 5 the item would take 1 + 1 + 5 = 7 bytes, all that are left, where one must remain for
    // the end.
    overrun[9] = 5;  // the text would take the end's tag
    StreamReader reader(overrun);
    std::string text;
    EXPECT_EQ(reader.checkHeader(7, 1), Ok);
    EXPECT_EQ(reader.getString(text), StreamStatus::WrongKind);
    EXPECT_EQ(reader.skipToToken(), StreamTag::None);
}

TEST(Stream, MarksAreNeverSeen) {
    // Marks stand before the first token, between items, and in a row before the end, where the
    // reader must not stop either.
    const std::vector<std::uint8_t> marked = {0,  0,   0,   20, 200, 7,  210, 1,   224, 224,
                                              11, 224, 210, 5,  224, 12, 224, 224, 224, 201};
    StreamReader reader(marked);
    ASSERT_EQ(reader.checkHeader(7, 1), Ok);
    EXPECT_EQ(reader.getToken(), 11U);
    std::uint32_t number = 0;
    EXPECT_EQ(reader.getUnsigned(number), Ok);
    EXPECT_EQ(number, 5U);
    EXPECT_EQ(reader.skipToToken(), StreamTag::Token);
    EXPECT_EQ(reader.getToken(), 12U);
    EXPECT_EQ(reader.skipToToken(), StreamTag::End);
    EXPECT_EQ(reader.getToken(), 201U);
}

TEST(Stream, RandomBytesAreReadSafely) {
    SettingsFolder settings;
    // The fixed seed makes every run try the same bytes, so a failure can be repeated.
    std::mt19937 random(1);
    for (int round = 0; round < 20000; ++round) {
        std::vector<std::uint8_t> bytes(9 + random() % 24);
        // Two bytes of three fall into 198 to 233, around the tags, so that many items begin
        // properly; the others may be anything.
        for (auto& byte : bytes) byte = static_cast<std::uint8_t>(random() % 3 ? 198 + random() % 36 : random());
        // A proper header and end get each message past checkHeader(), so the random part reaches
        // the getters. The least size, 9, just holds these eight bytes and the 201.
        const std::uint8_t head[] = {0, 0, 0, static_cast<std::uint8_t>(bytes.size()), 200, 7, 210, 1};
        std::copy(std::begin(head), std::end(head), bytes.begin());
        bytes.back() = 201;
        StreamReader reader(bytes);
        ASSERT_EQ(reader.checkHeader(7, 1), Ok);
        std::string text;
        std::uint32_t number = 0;
        std::int32_t signedNumber = 0;
        bool flag = false;
        // Each turn takes an item or ends the message.
        for (std::size_t turn = 0; reader.getToken() != 201; ++turn) {
            // A turn that took nothing and still went on would repeat until this limit fails the
            // test.
            ASSERT_LT(turn, bytes.size());
            const bool taken = reader.getString(text) == Ok || reader.getUnsigned(number) == Ok ||
                               reader.getSigned(signedNumber) == Ok || reader.getBool(flag) == Ok;
            // Leaves an item that no getter takes, as an unknown tag or a string that runs over
            // the end.
            if (!taken && reader.peekKind() != StreamTag::Token && reader.peekKind() != StreamTag::End) break;
        }
        reader.skipToToken();
        // The statuses here don't matter; the calls only have to come back from any bytes.
        StreamWriter(7, 1).appendRaw(bytes);
    }
}

}  // namespace
}  // namespace platform
