// qmstyles.ini                                     qmexcept.ini
//   [List of Styles]                                 [Exception]
//   NumberOfStyles=1                                 Number of exceptions=1
//   Style -1=Loud                                    Exception1=Losses, 1, 3, 0, 0, , ...
//   [Style -Loud]                                    Exception1Range1=Loud, 0.000000000, Minimum ... up to Range5
//   font=..., pattern=, alignment=, numformat=       Exception1Driver=Products, Notebooks: its dimension and code
#include "client/formats/sharedlooks.h"

#include <algorithm>

#include "client/formats/looktexts.h"
#include "client/formats/numberwriter.h"
#include "client/grid/gridstate.h"
#include "platform/settings/settings.h"

namespace formats {

namespace {

using platform::IniFile;
using Done = platform::Result<void>;

// The prefix serves twice: with a number it is a key of the list, "Style -1", and with a name it
// is the section of that style, "Style -Loud".
constexpr const char *StyleFile = "qmstyles.ini", *StyleList = "List of Styles", *StyleCount = "NumberOfStyles",
                     *StylePrefix = "Style -";
// RuleList is the section and also the beginning of its keys, as in "Exception1Range1".
constexpr const char *RuleFile = "qmexcept.ini", *RuleList = "Exception", *RuleCount = "Number of exceptions";
constexpr std::int64_t MostShared = 10000;  // a damaged count doesn't keep anybody waiting

// No value means that the key has to go. It is looked up first, so that a key which isn't there
// counts as done and not as a failure to remove it.
Done setOrRemove(IniFile& file, const std::string& section, const char* key, const std::optional<std::string>& value) {
    if (value) return file.set(section, key, *value);
    return file.get(section, key) ? file.remove(section, key) : Done();
}

template <class Value>
std::optional<std::string> textOfAny(const std::optional<Value>& value) {
    return value ? std::optional(textOf(*value)) : std::nullopt;
}

// ---- The numbered list of styles

std::vector<std::string> styleNames() {
    const IniFile file(StyleFile);
    std::vector<std::string> names;
    // A negative count is as 0. Numbers without a name are skipped, so places here may differ from
    // those in the file: without "Style -2" the third style comes second.
    const std::int64_t count = std::clamp<std::int64_t>(file.number(StyleList, StyleCount), 0, MostShared);
    for (std::int64_t i = 1; i <= count; ++i)
        if (const auto name = file.get(StyleList, StylePrefix + std::to_string(i)); name && !name->empty())
            names.push_back(*name);
    return names;
}

Done writeStyleNames(const std::vector<std::string>& names) {
    IniFile file(StyleFile);
    // The old count tells which keys may be left over. If five names become three, the loop writes
    // 1 to 3 and removes 4 and 5. The new count is written last; if a longer list fails on the
    // way, the old count still hides the keys added behind it.
    const auto before =
        static_cast<std::size_t>(std::clamp<std::int64_t>(file.number(StyleList, StyleCount), 0, MostShared));
    for (std::size_t i = 0; i < std::max(before, names.size()); ++i) {
        const std::string key = StylePrefix + std::to_string(i + 1);
        const Done done =
            setOrRemove(file, StyleList, key.c_str(), i < names.size() ? std::optional(names[i]) : std::nullopt);
        if (!done) return done;
    }
    return file.set(StyleList, StyleCount, std::to_string(names.size()));
}

StyleDefinition readStyle(const std::string& name) {
    const IniFile file(StyleFile);
    StyleDefinition definition;
    // A key that is missing leaves its part unset. One that is there sets the part before its text
    // is parsed, so even an empty text gives a value.
    const auto read = [&](const char* key, auto& value) {
        if (const auto text = file.get(StylePrefix + name, key)) parse(*text, value.emplace());
    };
    read("font", definition.font);
    read("pattern", definition.pattern);
    read("alignment", definition.alignment);
    read("numformat", definition.number);
    return definition;
}

// ---- Exceptions

struct StoredRule {
    ExceptionRule rule;
    std::string driver;  // dimension and code, as a range's style and bound would be written
};

std::vector<StoredRule> readRules() {
    const IniFile file(RuleFile);
    std::vector<StoredRule> rules;
    const std::int64_t count = std::clamp<std::int64_t>(file.number(RuleList, RuleCount), 0, MostShared);
    for (std::int64_t i = 1; i <= count; ++i) {
        const std::string key = RuleList + std::to_string(i);
        const auto text = file.get(RuleList, key);
        if (!text || text->empty()) continue;
        StoredRule stored;
        parse(*text, stored.rule);
        // All slots are tried, because one without a style may lie between others. Those found
        // move together: Range1 and Range3 become the first two ranges, and the next writeRules
        // stores them as Range1 and Range2.
        for (std::size_t slot = 1; slot <= ExceptionRule::MostRanges; ++slot) {
            ExceptionRange range;
            parse(file.get(RuleList, key + "Range" + std::to_string(slot)).value_or(""), range);
            if (!range.style.empty()) stored.rule.ranges.push_back(range);
        }
        stored.driver = file.get(RuleList, key + "Driver").value_or("");
        if (!stored.rule.name.empty()) rules.push_back(std::move(stored));
    }
    return rules;
}

// Writes all rules anew, as their keys are numbered by their place: if the second of three goes,
// the third becomes Exception2 and the keys of Exception3 are removed. The count comes last, as
// with the styles.
Done writeRules(const std::vector<StoredRule>& rules) {
    IniFile file(RuleFile);
    const auto before =
        static_cast<std::size_t>(std::clamp<std::int64_t>(file.number(RuleList, RuleCount), 0, MostShared));
    for (std::size_t i = 0; i < std::max(before, rules.size()); ++i) {
        const std::string key = RuleList + std::to_string(i + 1);
        const StoredRule* stored = i < rules.size() ? &rules[i] : nullptr;
        // Behind the last rule there is nothing stored, and each key that is put is removed
        // instead.
        const auto put = [&](const std::string& name, const std::string& text) {
            return setOrRemove(file, RuleList, name.c_str(), stored == nullptr ? std::nullopt : std::optional(text));
        };
        std::string rule = stored == nullptr ? "" : textOf(stored->rule);
        if (Done done = put(key, rule); !done) return done;
        for (std::size_t slot = 0; slot < ExceptionRule::MostRanges; ++slot) {
            const bool isSet = stored != nullptr && slot < stored->rule.ranges.size();
            // A slot that the rule doesn't use is still written, with an empty style. This
            // replaces a range that an earlier rule had under the same number, and readRules
            // passes over it.
            const ExceptionRange range = isSet ? stored->rule.ranges[slot] : ExceptionRange{{}, false, 0, 0};
            if (Done done = put(key + "Range" + std::to_string(slot + 1), textOf(range)); !done) return done;
        }
        if (Done done = put(key + "Driver", stored == nullptr ? "" : stored->driver); !done) return done;
    }
    return file.set(RuleList, RuleCount, std::to_string(rules.size()));
}

// Turns a stored driver into a number of this report's pool. In "Products, Notebooks" the parser's
// name is the dimension and its macro the code of the category. If the cube has no such category,
// the pool gets a missing one with these codes, so the rule keeps what it refers to.
grid::PoolNumber findDriver(const std::string& text, grid::Grid& report) {
    ExceptionRule names;  // a driver is written as the name and the macro of one
    parse(text, names);
    const cube::Cube& cube = report.cube();
    const cube::Category category = cube.find(cube.dimension(names.name), names.macro);
    grid::NamePool& pool = report.pool();
    return category ? pool.number(category.id()) : pool.missing(pool.dimension(names.name), names.macro);
}

}  // namespace

// ---- For reports

void readShared(FormatList& formats, grid::Grid& report) {
    for (const std::string& name : styleNames()) formats.setStyle(name, readStyle(name), true);
    for (StoredRule& stored : readRules()) {
        // The report's own rule goes before a shared one of the same name.
        if (formats.findRule(stored.rule.name) != nullptr) continue;
        if (!stored.driver.empty()) stored.rule.driver = findDriver(stored.driver, report);
        formats.setRule(stored.rule);
    }
}

// The style's section is written before its name enters the list. If a step fails, a new style
// isn't listed yet, and readShared, which goes by the list, doesn't see a half-written one.
Done shareStyle(std::string_view name, const StyleDefinition& definition) {
    IniFile file(StyleFile);
    const std::string section = StylePrefix + std::string(name);
    constexpr double sample = 1e6;
    const auto number = definition.number;
    // Parts that the definition leaves unset have no value here, so their keys from an earlier
    // sharing are removed. "numformattext" shows a million in the number format, in the user's
    // region; readStyle doesn't use it.
    const std::pair<const char*, std::optional<std::string>> values[] = {
        {"numformat", textOfAny(number)},
        {"numformattext",
         number ? std::optional(NumberWriter(support::Region::user(), *number).text(QmdsValue::float64(sample)))
                : std::nullopt},
        {"font", textOfAny(definition.font)},
        {"pattern", textOfAny(definition.pattern)},
        {"alignment", textOfAny(definition.alignment)}};
    for (const auto& [key, value] : values)
        if (Done done = setOrRemove(file, section, key, value); !done) return done;
    std::vector<std::string> names = styleNames();
    // A style that is listed already needed only its section written again.
    if (std::ranges::find(names, name) != names.end()) return {};
    names.emplace_back(name);
    return writeStyleNames(names);
}

Done stopSharingStyle(std::string_view name) {
    std::vector<std::string> names = styleNames();
    const auto isIt = [name](const std::string& each) { return platform::equalIgnoringCase(each, name); };
    // Nothing to remove counts as success, and the files stay untouched. Otherwise the list goes
    // first: should the section then fail to go, the style is no longer offered.
    if (std::erase_if(names, isIt) == 0) return {};
    if (Done done = writeStyleNames(names); !done) return done;
    return IniFile(StyleFile).removeSection(StylePrefix + std::string(name));
}

// Reads all the rules from the file at each call, so it is costly inside a loop.
bool isSharedException(std::string_view name) {
    return std::ranges::any_of(readRules(), [name](const StoredRule& each) { return each.rule.name == name; });
}

Done shareException(const ExceptionRule& rule, const grid::Grid& report) {
    StoredRule stored{rule, {}};
    // A driver's number means something in this report's pool only, so it is stored by codes. A
    // category of the cube gives its own; one that the cube lacks gives those that the pool
    // remembers. What has neither is refused before anything is written.
    if (rule.driver != 0) {
        const grid::NamePool& pool = report.state().pool;
        const cube::Category category = report.cube().category(pool.id(rule.driver));
        const auto missing = pool.find(rule.driver);
        if (!category && missing.dimension < 0)
            return platform::fail(
                platform::Failure{0, "The exception \"" + rule.name +
                                         "\" can't be used in other reports, because a calculation of this one "
                                         "decides. Choose a category in its place."});
        stored.driver = textOf(category ? ExceptionRule{.name = category.dimension().code(), .macro = category.code()}
                                        : ExceptionRule{.name = pool.name(missing.dimension), .macro = missing.code});
    }
    std::vector<StoredRule> rules = readRules();
    // A known rule is replaced in its place, so that the others keep their numbers; a new one goes
    // to the end.
    const auto known = std::ranges::find_if(rules, [&](const StoredRule& each) { return each.rule.name == rule.name; });
    if (known == rules.end())
        rules.push_back(std::move(stored));
    else
        *known = std::move(stored);
    return writeRules(rules);
}

Done stopSharingException(std::string_view name) {
    std::vector<StoredRule> rules = readRules();
    // An unknown name is no failure and causes no writing.
    if (std::erase_if(rules, [name](const StoredRule& each) { return each.rule.name == name; }) == 0) return {};
    return writeRules(rules);
}

}  // namespace formats
