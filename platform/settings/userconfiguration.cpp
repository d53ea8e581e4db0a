/*
 * Maps sections and entries to keys of a settings tree and passes reads, writes and removals on to
 * it. Company and edition, which come from rendition.cfg, are part of each key, so another
 * rendition has its own settings.
 */
#include "platform/settings/userconfiguration.h"

#include <cerrno>

#include "platform/paths/paths.h"

namespace platform {
namespace {

// Opens the file for each call. An entry that is there but empty is taken as it is, not replaced
// by the fallback.
std::string rendition(std::string_view entry, const char* fallback) {
    const IniFile file(joinPath(programDirectory(), "rendition.cfg"));
    return file.get("Rendition", entry).value_or(fallback);
}

std::string keyOf(std::string_view section) {
    // Put together once per process, so a later change of rendition.cfg doesn't move the keys. By
    // default the section "View" becomes
    // "Software/Mirvane/FramewellDefaultRendition/Framewell/View".
    static const std::string product =
        "Software/" + UserConfiguration::company() + "/" + UserConfiguration::edition() + "/" + ProductName + "/";
    return product + std::string(section);
}

// Turns ENOENT into success and passes other failures on.
Result<void> unlessMissing(Result<void> removed) {
    return removed || removed.error().number == ENOENT ? Result<void>() : removed;
}

}  // namespace

std::string UserConfiguration::company() {
    return rendition("Base Rendition Company", "Mirvane");
}

std::string UserConfiguration::edition() {
    return rendition("Base Rendition Name", "FramewellDefaultRendition");
}

std::uint32_t UserConfiguration::number(std::string_view section, std::string_view entry,
                                        std::uint32_t fallback) const {
    return tree_.number(keyOf(section), entry).value_or(fallback);
}

std::string UserConfiguration::text(std::string_view section, std::string_view entry, std::string_view fallback) const {
    return tree_.text(keyOf(section), entry).value_or(std::string(fallback));
}

Result<void> UserConfiguration::set(std::string_view section, std::string_view entry, std::uint32_t value) {
    return tree_.write(keyOf(section), entry, value);
}

Result<void> UserConfiguration::set(std::string_view section, std::string_view entry, std::string_view text) {
    return tree_.write(keyOf(section), entry, std::string(text));
}

Result<void> UserConfiguration::remove(std::string_view section, std::string_view entry) {
    return unlessMissing(tree_.removeValue(keyOf(section), entry));
}

// Takes the sections below this one along.
Result<void> UserConfiguration::removeSection(std::string_view section) {
    return unlessMissing(tree_.removeTree(keyOf(section)));
}

}  // namespace platform
