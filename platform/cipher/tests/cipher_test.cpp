/*
 * Checks enciphering, the making of keys and password hashes through the public functions alone.
 * The cipher tests start with a settings folder of their own, where the keys are looked up and
 * made.
 */
#include "platform/cipher/cipher.h"

#include <sys/stat.h>

#include <thread>

#include <gmock/gmock.h>

#include "platform/settings/settings.h"
#include "platform/tests/settingsfolder.h"

namespace platform {
namespace {

TEST(TextCipher, OpensOnlyWhatWasEncipheredUnderItsKey) {
    SettingsFolder settings;
    const TextCipher cipher("cubes"), other("models");
    // The length is given because the text would otherwise end at its zero byte. The 16 include
    // the literal's own final zero.
    const std::string secret("a \0 long one: \xff", 16);
    const auto first = cipher.encipher(secret), second = cipher.encipher(secret);
    ASSERT_TRUE(first && second);
    // Each call draws a fresh nonce, so equal texts don't look equal.
    EXPECT_NE(*first, *second);
    EXPECT_EQ(cipher.decipher(*first).value(), secret);
    EXPECT_EQ(cipher.decipher(cipher.encipher("").value()).value(), "");

    EXPECT_FALSE(other.decipher(*first));
    auto changed = *first;
    // The nonce takes the first 32 characters, so this one belongs to the check code.
    changed[40] ^= 1;
    // The secret gives 75 characters. Cut to 60 it still decodes to 45 bytes, enough for nonce and
    // check code, so opening it has to fail, not the test of the size.
    for (const std::string& wrong : {changed, first->substr(0, 60), *first + "A", std::string(), std::string("\"")})
        EXPECT_FALSE(cipher.decipher(wrong)) << wrong;
}

TEST(TextCipher, KeysAreSettingsOfTheirOwnerAlone) {
    SettingsFolder settings;
    const auto byDefault = TextCipher("signons", "27385529").encipher("x").value();
    EXPECT_FALSE(std::filesystem::exists(settings.file("keys.ini")));
    ASSERT_TRUE(IniFile("keys.ini").set("Keys", "signons", "27385529"));
    // The stored setting wins over the default "1", and it fits because it equals the earlier
    // default.
    EXPECT_EQ(TextCipher("signons", "1").decipher(byDefault).value(), "x");

    std::filesystem::remove(settings.file("keys.ini"));
    TextCipher("drawn").encipher("x").value();
    struct stat info = {};
    ASSERT_EQ(::stat(settings.file("keys.ini").c_str(), &info), 0);
    EXPECT_EQ(info.st_mode & 0777, 0600U);
}

TEST(TextCipher, FirstUsersAtOnceAgreeOnAKey) {
    SettingsFolder settings;
    std::vector<std::string> enciphered(8);
    {
        // The threads are joined at the end of this block, so the texts are complete before they
        // are read.
        std::vector<std::jthread> users;
        for (auto& text : enciphered)
            users.emplace_back([&text] { text = TextCipher("shared").encipher("x").value(); });
    }
    for (const auto& text : enciphered) EXPECT_EQ(TextCipher("shared").decipher(text).value_or("another key"), "x");
}

TEST(Passwords, OnlyTheRightOneFitsItsHash) {
    const auto hash = hashPassword("open sesame").value();
    EXPECT_LE(hash.size(), 255U);
    EXPECT_NE(hash, hashPassword("open sesame").value());
    EXPECT_TRUE(verifyPassword("open sesame", hash));
    EXPECT_FALSE(verifyPassword("open sesam", hash));
    // An empty hash fits nothing, not even the empty password.
    EXPECT_FALSE(verifyPassword("", ""));
}

}  // namespace
}  // namespace platform
