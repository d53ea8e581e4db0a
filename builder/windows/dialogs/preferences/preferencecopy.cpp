/*
 * Holds edited values apart from the main preferences: a key is read at its first use, callers
 * write through the reference they got, and store() writes back what differs.
 */
#include "builder/windows/dialogs/preferences/preferencecopy.h"

namespace windows {
namespace {

language::LwUiPreferences::Selected stored(MessageId key) {
    return language::GetMainPreferences()[key];
}

}  // namespace

template <class Value, class Read>
Value& PreferenceCopy::find(Entries<Value>& entries, MessageId key, Read read) {
    // An entry that exists is left alone, so a second call returns the edited value. Nodes of a
    // std::map don't move, which keeps earlier references good.
    const auto [place, isNew] = entries.try_emplace(key);
    if (isNew) place->second.now = place->second.before = read(stored(key));
    return place->second.now;
}

std::string& PreferenceCopy::text(MessageId key) {
    return find(texts_, key, [](const auto& preference) { return preference.text(); });
}
int& PreferenceCopy::number(MessageId key) {
    return find(numbers_, key, [](const auto& preference) { return preference.number(); });
}
bool& PreferenceCopy::flag(MessageId key) {
    // A stored 5 reads as true and stays 5 unless the flag is changed.
    return find(flags_, key, [](const auto& preference) { return preference.number() != 0; });
}

bool PreferenceCopy::isFixed(MessageId key) {
    // Relies on the order of PreferenceSource: what ranks above IniFile is fixed.
    return stored(key).GetModifable() > language::PreferenceSource::IniFile;
}

void PreferenceCopy::store() {
    const auto write = [](auto& entries, auto convert) {
        for (auto& [key, entry] : entries) {
            if (entry.now == entry.before) continue;
            stored(key) = convert(entry.now);
            // A second store() then skips what this one wrote.
            entry.before = entry.now;
        }
    };
    write(texts_, [](const std::string& text) { return std::string_view(text); });
    write(numbers_, [](int number) { return static_cast<std::int32_t>(number); });
    write(flags_, [](bool flag) { return static_cast<std::int32_t>(flag); });
}

}  // namespace windows
