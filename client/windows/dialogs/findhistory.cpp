/*
 * Keeps the last search and up to 15 texts in an ini file between runs. One entry packs the
 * settings into three groups of numbers, parted by a semicolon and a colon; the texts have
 * numbered entries of their own and one for their count. Reading takes the texts first and the
 * numbers after them, so damaged numbers cost no texts. Writing puts the current text in front and
 * so can name it as number 0.
 */
#include "client/windows/dialogs/findhistory.h"

#include <algorithm>
#include <array>
#include <cstdio>

#include "platform/settings/settings.h"

namespace windows {
namespace {

constexpr char File[] = "quellmark.ini", Section[] = "Find", Settings[] = "Settings", Count[] = "NumOfStrings";
constexpr std::size_t MostTexts = 15;

std::string keyOf(std::size_t text) {
    return "Query" + std::to_string(text);
}

}  // namespace

// "text, where, direction, whole label, case, wildcards, options; rows, columns, layers, all layers: dimension, name"
FindHistory FindHistory::read() {
    const platform::IniFile file(File);
    FindHistory history;
    // The file can be edited by hand: a count of -3 becomes 0 and 400 becomes 15, so the loop
    // stays bounded.
    const auto count = static_cast<std::size_t>(std::clamp<std::int64_t>(file.number(Section, Count), 0, MostTexts));
    for (std::size_t i = 0; i < count; ++i)
        if (auto text = file.get(Section, keyOf(i)); text && !text->empty()) history.texts.push_back(*text);
    const std::string all = file.get(Section, Settings).value_or("");
    std::array<int, 7> search{};
    std::array<int, 4> where{};
    // Where a mark is missing, find gives npos and min turns it into the size. The scans below
    // then start at the end of the string, match nothing and leave the defaults.
    const std::size_t behind = std::min(all.find(';'), all.size()), last = std::min(all.find(':'), all.size());
    if (std::sscanf(all.c_str(), "%d,%d,%d,%d,%d,%d,%d;", &search[0], &search[1], &search[2], &search[3], &search[4],
                    &search[5], &search[6]) != 7)
        return history;
    actions::FindSettings& settings = history.settings;
    if (search[0] >= 0 && static_cast<std::size_t>(search[0]) < history.texts.size())
        settings.text = history.texts[search[0]];
    settings.where = static_cast<actions::FindSettings::Where>(std::clamp(search[1], 0, 2));
    settings.way = search[2] == 1 ? actions::FindSettings::Way::Up : actions::FindSettings::Way::Down;
    settings.wholeLabel = search[3] != 0;
    settings.matchCase = search[4] != 0;
    settings.wildcards = search[5] != 0 && !settings.wholeLabel;
    history.showsOptions = search[6] != 0;
    if (std::sscanf(all.c_str() + behind, ";%d,%d,%d,%d:", &where[0], &where[1], &where[2], &where[3]) == 4)
        settings.rows = where[0] != 0, settings.columns = where[1] != 0, settings.layers = where[2] != 0,
        settings.allLayers = where[3] != 0;
    std::sscanf(all.c_str() + last, ":%d,%d", &history.dimension, &history.name);
    return history;
}

void FindHistory::write() {
    if (!settings.text.empty()) {
        // Taking the text out before it goes in front keeps it from being listed twice. With 15
        // texts and a new one, the 16 are cut back to 15 and the oldest goes.
        std::erase(texts, settings.text);
        texts.insert(texts.begin(), settings.text);
        texts.resize(std::min(texts.size(), MostTexts));
    }
    // The order has to be the one that read() scans, as the numbers carry no names.
    const int numbers[] = {static_cast<int>(settings.where),
                           settings.isBackwards(),
                           settings.wholeLabel,
                           settings.matchCase,
                           settings.wildcards,
                           showsOptions};
    std::string all = "0";
    for (const int number : numbers) all += "," + std::to_string(number);
    const int where[] = {settings.rows, settings.columns, settings.layers, settings.allLayers};
    for (std::size_t i = 0; i < std::size(where); ++i) all += (i == 0 ? ";" : ",") + std::to_string(where[i]);
    all += ":" + std::to_string(dimension) + "," + std::to_string(name);
    platform::IniFile file(File);
    // What can't be kept is only missed at the next start.
    (void)file.set(Section, Settings, all);
    (void)file.set(Section, Count, std::to_string(texts.size()));
    for (std::size_t i = 0; i < texts.size(); ++i) (void)file.set(Section, keyOf(i), texts[i]);
}

}  // namespace windows
