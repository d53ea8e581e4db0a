/*
 * Finds the code page for text files that aren't UTF-8: the one in the builder's ini file, or else
 * the region's. keepCodePages() copies the region's pages into that file, so that codePageOf()
 * finds them in runs without a region. In both, 0 stands for "not set".
 */
#include "builder/language/codepages.h"

#include <charconv>
#include <string>

#include "builder/language/installation.h"
#include "builder/language/outcome.h"
#include "platform/text/region.h"
#include "platform/text/text.h"

namespace language {
namespace {

struct Setting {
    const char *key, *ofRegion;
};
// In the order of FileCharacters, whose values are the index here.
constexpr Setting Settings[] = {{"AnsiCodePage", "iAnsiCodePage"}, {"OemCodePage", "iOemCodePage"}};

// Text that doesn't begin with a digit leaves 0, as does a number too large for unsigned; "1252"
// gives 1252.
unsigned numberIn(const std::string& text) {
    unsigned number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

unsigned storedPage(const Setting& setting) {
    return numberIn(GetPrivateProfileStringT(LoadStringT(MessageId::SettingsSection), setting.key, "",
                                             GetLoomwrightIniFileName()));
}

}  // namespace

unsigned codePageOf(FileCharacters characters) {
    const Setting& setting = Settings[static_cast<std::size_t>(characters)];
    const unsigned stored = storedPage(setting);
    return stored ? stored : numberIn(platform::localeValue(setting.ofRegion).value_or(""));
}

void keepCodePages() {
    if (!platform::hasRegion()) return;
    platform::IniFile file(GetLoomwrightIniFileName());
    for (const Setting& setting : Settings)
        if (storedPage(setting) == 0)  // a file that can't be written just keeps none
            (void)file.set(LoadStringT(MessageId::SettingsSection), setting.key,
                           *platform::localeValue(setting.ofRegion));
}

}  // namespace language
