/*
 * Loads and saves the layout of a window in the user's settings. Two tables pair the stored names
 * with members of WindowLayout, and read() and write() both run through them, so a new entry there
 * is loaded and saved alike. Entries that aren't stored leave their member as it was, which lets
 * the defaults stand.
 */
#include "builder/expression/window/windowlayout.h"

#include <algorithm>

#include "platform/settings/settings.h"

namespace expressions {
namespace {

struct Flag {
    const char* name;
    bool WindowLayout::*value;
};
struct Size {
    const char* name;
    int WindowLayout::*value;
};
constexpr Flag Flags[] = {{"OptionAreaClosed", &WindowLayout::optionsClosed},
                          {"ComponentAreaClosed", &WindowLayout::componentsClosed},
                          {"TipAreaClosed", &WindowLayout::tipsClosed}};
constexpr Size Sizes[] = {{"Horizontal", &WindowLayout::horizontal},
                          {"Vertical", &WindowLayout::vertical},
                          {"Width", &WindowLayout::width},
                          {"Height", &WindowLayout::height}};

}  // namespace

void WindowLayout::read(const std::string& name) {
    if (name.empty()) return;
    const platform::SettingsTree settings(platform::SettingsRoot::User);
    for (const Flag& flag : Flags)
        if (const auto stored = settings.number(name, flag.name)) this->*flag.value = *stored != 0;
    constexpr std::uint32_t Largest = 10'000;  // a damaged entry can't make the window unusable
    // The limit is applied while the number is still unsigned: 4294967295 becomes 10000, where a
    // cast alone would give -1.
    for (const Size& size : Sizes)
        if (const auto stored = settings.number(name, size.name))
            this->*size.value = static_cast<int>(std::min(*stored, Largest));
}

// What can't be kept is missing the next time, which is no reason to disturb the user now.
void WindowLayout::write(const std::string& name) const {
    if (name.empty()) return;
    platform::SettingsTree settings(platform::SettingsRoot::User);
    for (const Flag& flag : Flags) (void)settings.write(name, flag.name, std::uint32_t{this->*flag.value});
    // Stored numbers are unsigned, so a negative size is kept as 0. Cast as it is, -5 would come
    // back as the largest size.
    for (const Size& size : Sizes)
        (void)settings.write(name, size.name, static_cast<std::uint32_t>(std::max(this->*size.value, 0)));
}

}  // namespace expressions
