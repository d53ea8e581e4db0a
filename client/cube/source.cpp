/*
 * Takes a connection string apart once, in the constructor, and writes it again in the forms that
 * callers need. A remote type or another product's name is looked for first, then a name from the
 * user's settings; what matches none of these is a local cube and keeps only its text. For a
 * remote source the parts are in the order of `Part`, with the port always joined to its server,
 * and the formatting methods build on them. Without a cube name they fall back on the text.
 */
#include "client/cube/source.h"

#include <algorithm>
#include <cctype>

#include "connections/connection.h"
#include "connections/named.h"
#include "dataserver/util/sourcetype.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace cube {

namespace {

constexpr std::string_view RemoteType = "QMDSRemote";
constexpr std::string_view OtherProducts[] = {"Mirvane Tallybook", "Tributary", "Assayer"};

enum Part : std::size_t { Type, Server, CubeName, TimeOut };

// Where "type;" begins, in any case; npos.
std::size_t placeOf(std::string_view type, std::string_view text) {
    // The ";" keeps a longer word that merely begins with the type from matching. The place is
    // used in the original text, so lower case must not change its length.
    return platform::toLower(text).find(platform::toLower(type) + ';');
}

// At each ";" that isn't in brackets.
std::vector<std::string> split(std::string_view text) {
    std::vector<std::string> parts(1);
    int brackets = 0;
    for (const char letter : text) {
        // Brackets stay in their part: "a;[b;c];d" gives "a", "[b;c]" and "d". A "]" with none
        // open is ignored, so the depth never falls below 0.
        brackets += letter == '[' ? 1 : letter == ']' && brackets > 0 ? -1 : 0;
        if (letter == ';' && brackets == 0)
            parts.emplace_back();
        else
            parts.back() += letter;
    }
    return parts;
}

bool isNumber(std::string_view text) {
    return !text.empty() && std::ranges::all_of(text, [](unsigned char letter) { return std::isdigit(letter) != 0; });
}

// Type, server with its port, and the rest.
std::vector<std::string> remoteParts(std::string_view text) {
    auto parts = split(text);
    // Brings both spellings to one: "QMDSRemote;8010;host;Sales" becomes type, "host:8010",
    // "Sales", so the later parts have the same index either way.
    if (parts.size() > 2 && isNumber(parts[1])) {
        parts[2] += ':' + parts[1];
        parts.erase(parts.begin() + 1);
    }
    return parts;
}

// The place of the ":" between a server and its port: none that stands in brackets.
std::size_t portPlace(std::string_view server) {
    const auto bracket = server.find(']');
    // Starting at the bracket skips the colons of an address: in "[::1]:8010" the place is 5, not
    // 1.
    const auto colon = server.find(':', bracket == server.npos ? 0 : bracket);
    return colon != server.npos && colon > 0 && isNumber(server.substr(colon + 1)) ? colon : server.npos;
}

}  // namespace

Source::Source(std::string_view text) : text_(text) {
    if (const auto place = placeOf(RemoteType, text); place != text.npos) {
        parts_ = remoteParts(text.substr(place));
        isRemote_ = true;
        return;
    }
    for (const std::string_view product : OtherProducts) {
        const auto place = placeOf(product, text);
        if (place == text.npos) continue;
        parts_ = remoteParts(text.substr(place));
        // Nothing after the database is kept in the parts, so format() leaves it out once there is
        // a name.
        parts_.resize(std::min<std::size_t>(parts_.size(), CubeName + 1));
        isRemote_ = true;
        return;
    }
    // A path or a list of parts can't be a name, so the settings aren't searched for it.
    if (text.empty() || text.find_first_of("/\\;") != text.npos) return;
    const auto named = connections::namedSource(text);
    if (!named || placeOf(RemoteType, *named) == named->npos) return;
    // The text stays the short name, while the parts come from the settings. format() therefore
    // writes the full string as soon as a cube name is there.
    parts_ = remoteParts(std::string_view(*named).substr(placeOf(RemoteType, *named)));
    isRemote_ = true;
}

std::string Source::server() const {
    return part(Server);
}
std::string Source::cubeName() const {
    return part(CubeName);
}
std::string Source::timeOut() const {
    return part(TimeOut);
}

void Source::setCubeName(std::string_view name) {
    if (!isRemote_) return;
    // A source that names only its server has fewer parts; the gap is filled with empty ones.
    if (parts_.size() <= CubeName) parts_.resize(CubeName + 1);
    parts_[CubeName] = name;
    text_ = format();
}

std::string Source::path() const {
    if (isRemote_) return {};
    constexpr std::string_view local = "local;";
    return platform::toLower(text_).starts_with(local) ? text_.substr(local.size()) : text_;
}

std::string Source::key() const {
    if (isRemote_) return cubeName();
    const connections::Connection cube = connections::parse(text_);
    const std::string& name = cube[connections::Field::Cube];
    return cube.isFile() ? platform::splitPath(name).name : name;
}

std::string Source::joined(const std::string& server) const {
    std::string text = type() + ';' + server + ';' + cubeName();
    for (std::size_t i = TimeOut; i < parts_.size(); ++i) text += ';' + parts_[i];
    return text;
}

std::string Source::format() const {
    return isRemote_ && !cubeName().empty() ? joined(server()) : text_;
}

std::string Source::formatWithPort() const {
    if (!isRemote_ || cubeName().empty()) return text_;
    const std::string name = server();
    const auto colon = portPlace(name);
    // The reverse of remoteParts(): "host:8010" is passed on as "8010;host", which makes the port
    // a part of its own.
    return colon == name.npos ? joined(name) : joined(name.substr(colon + 1) + ';' + name.substr(0, colon));
}

std::string Source::shown() const {
    return qmds::SourceText::withoutSecrets(format());
}

}  // namespace cube
