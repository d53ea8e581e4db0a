/*
 * Takes the passwords out of a connection text, and puts them back after an edit. Both ways run
 * through replacePasswords, which walks the text key by key, asks a callback what to write for a
 * password, and copies the rest as it stands. withoutPasswords answers with stars. withPasswords
 * answers stars with a password from the earlier text, and anything else with what was typed. No
 * state is kept between calls.
 */
#include "builder/modelaccess/connectiontext.h"

#include <algorithm>
#include <functional>
#include <string_view>

#include "platform/cipher/cipher.h"
#include "platform/text/text.h"

namespace modelaccess {
namespace {

constexpr std::string_view Stars = "*****", Asked = "%s";

bool isPassword(std::string_view key) {
    const std::string name = platform::toLower(key);
    return std::ranges::any_of(std::initializer_list<std::string_view>{"pwd", "passw", "passphrase", "secret", "token"},
                               [&](std::string_view word) { return name.find(word) != name.npos; });
}

// Where the value ends that begins here. Between braces ";" is part of it, and "}}" a brace.
std::size_t endOfValue(std::string_view text, std::size_t begin) {
    // In "{a;b}}c};X=1" the first ";" and the doubled brace are passed over, and the value ends at
    // the ";" before X. If the brace is never closed, the value reaches to the end of the text.
    std::size_t end = begin;
    if (end < text.size() && text[end] == '{')
        for (++end; end < text.size(); ++end)
            if (text[end] == '}' && (end + 1 == text.size() || text[++end] != '}')) break;
    return std::min(text.find(';', end), text.size());
}

using Replace = std::function<std::string_view(std::string_view key, std::string_view password)>;

std::string replacePasswords(std::string_view text, const Replace& replace) {
    std::string result;
    while (!text.empty()) {
        // The ";" behind a value is left for the next round, where it is a piece with an empty
        // key: "Server=w;PWD=abc" is taken as "Server=w", ";" and "PWD=abc". Where no sign is
        // left, the rest is copied without looking for a value.
        const std::size_t sign = text.find_first_of("=;");
        const std::size_t begin = sign == text.npos ? text.size() : sign + 1;
        const std::string_view key = text.substr(0, std::min(sign, text.size()));
        result += text.substr(0, begin);
        const bool hasValue = begin > key.size() && text[sign] == '=';
        const std::size_t end = hasValue ? endOfValue(text, begin) : begin;
        const std::string_view value = text.substr(begin, end - begin);
        result += value.empty() || value == Asked || !isPassword(key) ? value : replace(key, value);
        text.remove_prefix(end);
    }
    return result;
}

}  // namespace

std::string withoutPasswords(const ClearText& connection) {
    return replacePasswords(connection.view(), [](auto, auto) { return Stars; });
}

ClearText withPasswords(const std::string& shown, const ClearText& before) {
    // Its key may have got another name.
    const auto passwordOf = [&](std::string_view wanted) {
        std::string_view first, found;
        replacePasswords(before.view(), [&](std::string_view key, std::string_view password) {
            if (first.empty()) first = password;
            if (platform::equalIgnoringCase(key, wanted)) found = password;
            return Stars;
        });
        // If "PWD=abc" became "Password=*****", no key matches, and the first password, "abc", is
        // taken. Both views point into `before`, which has to outlive their use.
        return !found.empty() ? found : !first.empty() ? first : Stars;
    };
    std::string text = replacePasswords(
        shown, [&](std::string_view key, std::string_view typed) { return typed == Stars ? passwordOf(key) : typed; });
    ClearText connection(text);
    // This string holds the passwords in the clear, so it is wiped as soon as the ClearText has
    // been made from it.
    platform::wipe(text);
    return connection;
}

}  // namespace modelaccess
