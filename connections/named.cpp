/*
 * Keeps the user's connections as values under one settings key, each value being a connection's
 * data-source string under the connection's name. Reading goes from the settings through parse,
 * and the name is put back afterwards, because text() does not write it. changeNamed compares two
 * lists and touches only the entries in which they differ, so an entry in neither list stays.
 */
#include "connections/named.h"

#include <algorithm>

#include "platform/settings/settings.h"
#include "platform/text/text.h"

namespace connections {

namespace {

constexpr char NamedServers[] = "Software/Mirvane/Quellmark/Quellmark Data Server/Servers";

platform::SettingsTree settings() {
    return platform::SettingsTree(platform::SettingsRoot::User);
}

const Connection* find(const std::vector<Connection>& all, std::string_view name) {
    const auto found =
        std::ranges::find_if(all, [&](const Connection& each) { return platform::equalIgnoringCase(each.name, name); });
    return found == all.end() ? nullptr : &*found;
}

}  // namespace

std::optional<std::string> namedSource(std::string_view name) {
    return name.empty() ? std::nullopt : settings().text(NamedServers, name);
}

std::optional<Connection> findNamed(std::string_view name) {
    const auto text = namedSource(name);
    // An empty value counts as no connection at all, so it never reaches parse.
    if (!text || text->empty()) return std::nullopt;
    Connection found = parse(*text);
    found.name = name;
    return found;
}

std::vector<Connection> namedConnections() {
    std::vector<Connection> all;
    for (const std::string& name : settings().values(NamedServers))
        if (auto found = findNamed(name)) all.push_back(std::move(*found));
    std::ranges::sort(all, {}, [](const Connection& each) { return platform::toLower(each.name); });
    return all;
}

platform::Result<void> changeNamed(const std::vector<Connection>& before, const std::vector<Connection>& after) {
    // New ones first: a failure in between leaves too many, never too few.
    for (const Connection& each : after) {
        const Connection* old = find(before, each.name);
        if (old && *old == each) continue;
        // find ignores case but == does not. "Head office" renamed to "HEAD OFFICE" therefore
        // finds its old entry, differs from it, and has the old spelling removed before the new
        // one is written.
        if (old && old->name != each.name) TRY(settings().removeValue(NamedServers, old->name));
        TRY(settings().write(NamedServers, each.name, each.text()));
    }
    // Asks the settings again, so an entry that has meanwhile gone is not removed a second time.
    for (const Connection& each : before)
        if (!find(after, each.name) && findNamed(each.name)) TRY(settings().removeValue(NamedServers, each.name));
    return {};
}

}  // namespace connections
