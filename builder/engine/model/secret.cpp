#include "builder/engine/model/secret.h"

#include "platform/cipher/cipher.h"

namespace engine {
namespace {

// The key that models had before it became a setting: their secrets stay readable.
constexpr std::string_view FirstKey = "27385529";

const platform::TextCipher& cipher() {
    static const platform::TextCipher instance("model", FirstKey);
    return instance;
}

}  // namespace

void setSecret(Text& field, const ClearText& secret) {
    if (secret.empty()) return setText(field, {});
    const auto enciphered = cipher().encipher(secret.view());
    if (!enciphered)
        throw recordstore::EngineFailure{recordstore::FailureKind::Message, 0,
                                         "A password can't be enciphered: " + enciphered.error().text};
    setText(field, *enciphered);
}

ClearText openSecret(const Text& field) {
    if (!field) return {};
    auto clear = cipher().decipher(field.view());
    if (!clear) return {};
    ClearText secret(*clear);
    platform::wipe(*clear);
    return secret;
}

}  // namespace engine
