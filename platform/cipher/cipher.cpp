/*
 * Enciphers short secrets with libsodium's secretbox, hashes passwords, and draws random secrets.
 * A TextCipher holds no key, just the name of a setting and perhaps a default: each call looks the
 * key text up, hashes it to the size of a key, and overwrites the key after use. The text comes
 * from the settings folders, else from the default, else from a random secret that makeKey()
 * stores. Processes that read the same settings can therefore open each other's texts.
 */
#include "platform/cipher/cipher.h"

#include <fcntl.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <cstdlib>
#include <optional>
#include <span>

#include <sodium.h>

#include "platform/paths/paths.h"
#include "platform/settings/settings.h"
#include "platform/settings/sharedfile.h"

namespace platform {

namespace {

constexpr const char* KeyFile = "keys.ini";
constexpr const char* KeySection = "Keys";
// Both directions must use the same variant. This one has neither "+" nor "/" nor padding.
constexpr int Variant = sodium_base64_VARIANT_URLSAFE_NO_PADDING;

using Key = std::array<unsigned char, crypto_secretbox_KEYBYTES>;

void startSodium() {
    // Safe to call from every thread and every time; it fails only on a machine without random numbers.
    if (sodium_init() < 0) std::abort();
}

std::string toBase64(std::span<const unsigned char> bytes) {
    // The length counts a terminating zero: 32 bytes need 44 characters, of which 43 remain.
    std::string text(sodium_base64_ENCODED_LEN(bytes.size(), Variant), '\0');
    sodium_bin2base64(text.data(), text.size(), bytes.data(), bytes.size(), Variant);
    text.pop_back();  // the terminating zero
    return text;
}

// The first folder that has a value wins. An empty value counts as none, so the search goes on to
// the next folder.
std::optional<std::string> storedKey(const std::string& setting) {
    for (const auto& folder : settingsFolders())
        if (auto text = IniFile(joinPath(folder, KeyFile)).get(KeySection, setting); text && !text->empty())
            return text;
    return std::nullopt;
}

// Draws a key and stores it. Processes that come here at once agree on the first one's.
Result<std::string> makeKey(const std::string& setting) {
    const auto folder = TRY(userSettingsFolder());
    const auto path = joinPath(folder, KeyFile);
    // Made here so that nobody else can read it even while the first key is written.
    const int file = ::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    if (file < 0) return fail(systemFailure("open", path));
    ::close(file);
    std::string key;
    auto changed = SharedFile::locate(path).change([&](IniText& text) -> Result<void> {
        // Looked up once more within the change, as another process may have stored a key since
        // storedKey() found none. Replacing that one would make texts unreadable that are already
        // enciphered under it.
        if (const auto stored = text.get(KeySection, setting); stored && !stored->empty()) {
            key = *stored;
            return {};
        }
        key = randomSecret();
        text.set(KeySection, setting, key);
        return {};
    });
    return changed ? Result<std::string>(std::move(key)) : fail(changed.error());
}

Result<Key> findKey(const std::string& setting, const std::string& defaultKey) {
    startSodium();
    auto text = storedKey(setting);
    // A default is used but not stored, so a setting that is made later takes its place.
    if (!text && !defaultKey.empty()) text = defaultKey;
    if (!text) {
        text = TRY(makeKey(setting));
    }
    Key key;
    // The hash turns a key text of any length into exactly the bytes that a key needs, so a
    // setting may be a short word as well as a random secret.
    crypto_generichash(key.data(), key.size(), reinterpret_cast<const unsigned char*>(text->data()), text->size(),
                       nullptr, 0);
    wipe(*text);
    return key;
}

}  // namespace

TextCipher::TextCipher(std::string_view keySetting, std::string_view defaultKey)
    : setting_(keySetting), defaultKey_(defaultKey) {}

Result<std::string> TextCipher::encipher(std::string_view text) const {
    auto key = findKey(setting_, defaultKey_);  // TRY would leave a copy in memory
    if (!key) return fail(key.error());
    // A fresh nonce, then the sealed text.
    std::vector<unsigned char> sealed(crypto_secretbox_NONCEBYTES + crypto_secretbox_MACBYTES + text.size());
    // The nonce is no secret, but must not come twice under one key. It travels in front: a text
    // of one byte becomes 24 + 16 + 1 = 41 bytes with nonce and check code, or 55 characters.
    randombytes_buf(sealed.data(), crypto_secretbox_NONCEBYTES);
    crypto_secretbox_easy(sealed.data() + crypto_secretbox_NONCEBYTES,
                          reinterpret_cast<const unsigned char*>(text.data()), text.size(), sealed.data(), key->data());
    sodium_memzero(key->data(), key->size());
    return toBase64(sealed);
}

Result<std::string> TextCipher::decipher(std::string_view enciphered) const {
    auto key = findKey(setting_, defaultKey_);
    if (!key) return fail(key.error());
    std::vector<unsigned char> sealed(enciphered.size() + 1);  // never without memory
    std::size_t size = 0;
    const char* end = nullptr;
    // The decoder stops at the first foreign character without an error when it is given `end`, so
    // `end` has to be compared. The size is tested before anything is subtracted from it, as it is
    // unsigned and would wrap around.
    const bool readable = sodium_base642bin(sealed.data(), sealed.size(), enciphered.data(), enciphered.size(), nullptr,
                                            &size, &end, Variant) == 0 &&
                          end == enciphered.data() + enciphered.size() &&
                          size >= crypto_secretbox_NONCEBYTES + crypto_secretbox_MACBYTES;
    std::string text(readable ? size - crypto_secretbox_NONCEBYTES - crypto_secretbox_MACBYTES : 0, '\0');
    const bool opened =
        readable && crypto_secretbox_open_easy(reinterpret_cast<unsigned char*>(text.data()),
                                               sealed.data() + crypto_secretbox_NONCEBYTES,
                                               size - crypto_secretbox_NONCEBYTES, sealed.data(), key->data()) == 0;
    // Before the result is looked at, so that the key is overwritten on both ways out.
    sodium_memzero(key->data(), key->size());
    if (!opened) {
        return fail(
            Failure{EBADMSG, "A stored secret can't be read: it was changed, or enciphered under another key \"" +
                                 setting_ + "\". Enter it again."});
    }
    return text;
}

// The result holds the salt and the costs beside the hash, so verifyPassword() needs nothing else,
// and the same password gives another text each time.
Result<std::string> hashPassword(std::string_view password) {
    startSodium();
    std::string hash(crypto_pwhash_STRBYTES, '\0');
    if (crypto_pwhash_str(hash.data(), password.data(), password.size(), crypto_pwhash_OPSLIMIT_INTERACTIVE,
                          crypto_pwhash_MEMLIMIT_INTERACTIVE) != 0)
        return fail(Failure{ENOMEM, "Not enough memory to hash a password."});
    // The buffer is filled up with zeros; the stored text ends before the first.
    hash.resize(hash.find('\0'));
    return hash;
}

bool verifyPassword(std::string_view password, std::string_view hash) {
    startSodium();
    // The copy is there for its terminating zero, which a view needn't have. A text that isn't a
    // hash fits no password.
    return crypto_pwhash_str_verify(std::string(hash).c_str(), password.data(), password.size()) == 0;
}

std::string randomSecret() {
    startSodium();
    Key random;
    randombytes_buf(random.data(), random.size());
    return toBase64(random);
}

void wipe(std::string& secret) {
    // A plain memset could be optimized away, as nobody reads the memory afterwards. It has to
    // come before clear(), which sets the size to zero.
    sodium_memzero(secret.data(), secret.size());
    secret.clear();
}

}  // namespace platform
