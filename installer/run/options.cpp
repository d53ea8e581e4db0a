/*
 * Reads the command line in one pass over its words, steered by a table that gives, for each
 * option, the member it sets, how it treats the next word and how long the whole line may be.
 * Options::read takes out "-nogui" first, so that it doesn't count towards those lengths. Reader
 * then fills the members word by word, notes which options it met, and judges the line's length at
 * the end in check, where some pairs that the table refuses are allowed again.
 */
#include "installer/run/options.h"

#include <algorithm>
#include <limits>
#include <vector>

#include "installer/services/paths.h"

namespace installer {

namespace {

using Flag = bool Options::*;
using Text = std::string Options::*;

// What an option does with the word after it. A word that begins with "-" never becomes a value;
// one that begins with "/" does, so "-s /tmp/a.ans" works and "-s /u" takes "/u" for the answer
// file.
enum class Takes {
    Nothing,
    Value,         // without one the line is refused at once
    ValueOrEnd,    // the same, but nothing may follow at all
    PerhapsValue,  // what begins with "-" is the next option
    SkipsNext,     // what begins with "-" is passed over
};

// How many words the line may have, with the program's name.
struct Count {
    int least = 0, most = std::numeric_limits<int>::max();
    bool allows(int count) const { return count >= least && count <= most; }
};
constexpr Count Any, Alone{2, 2}, WithValue{3, 3};

// `without` is the limit when no value was taken, `with` when one was. `given` tells a value from
// the line apart from the default that the text member starts with.
struct Row {
    std::string_view name;
    Flag flag;
    Takes takes = Takes::Nothing;
    Text value = nullptr;
    Flag given = nullptr;
    Count without = Any, with = Any;  // its value
    bool isForMedia = false;
};

// The first row has to stay "allflags", as rowOf returns it by its index. The rest is found by
// whole name, so "c" and "cd" don't get in each other's way.
constexpr Row Rows[] = {
    {"allflags", &Options::allFlags, Takes::Nothing, nullptr, nullptr, Alone},
    {"buildnum", &Options::buildNumber, Takes::Nothing, nullptr, nullptr, Alone},
    {"h", &Options::help, Takes::Nothing, nullptr, nullptr, Alone},
    {"nologo", &Options::noLogo},
    {"verbose", &Options::verbose},
    {"bypass", &Options::bypassRestart},
    {"a", &Options::administrative},
    {"demo", &Options::demo},
    {"i", nullptr, Takes::Value, &Options::definitionFile},
    {"s", &Options::silent, Takes::PerhapsValue, &Options::answerFile, &Options::hasAnswerFile},
    {"u", &Options::uninstall, Takes::PerhapsValue, &Options::listFile, &Options::hasListFile, Alone, WithValue},
    {"opt", &Options::useOptions, Takes::PerhapsValue, &Options::optionsFile, &Options::hasOptionsFile},
    {"configtool", &Options::configurationTool, Takes::SkipsNext, &Options::configurationArgument},
    {"defaultconfigtool", &Options::defaultConfigurationTool, Takes::SkipsNext, &Options::configurationArgument},
    {"cd", &Options::mediaRun, Takes::SkipsNext, &Options::mediaFolder},
    {"wct", &Options::configures, Takes::PerhapsValue, &Options::configurationFile, nullptr, {3}, {3}},
    {"cref", &Options::collectCheck, Takes::Nothing, nullptr, nullptr, Any, Any, true},
    {"c", &Options::collect, Takes::Nothing, nullptr, nullptr, Alone, Alone, true},
    {"collectfile", &Options::collectFileGiven, Takes::Value, &Options::collectFile, nullptr, Any, WithValue, true},
    {"mlog", &Options::collectLog, Takes::ValueOrEnd, &Options::collectInfoFile, nullptr, {2, 3}, {2, 3}, true},
    {"mlogupdate", &Options::collectUpdate, Takes::ValueOrEnd, &Options::collectUpdateLog, nullptr, Any, Any, true},
    {"zip", &Options::compress, Takes::Nothing, nullptr, nullptr, Alone, Any, true},
    {"setsizes", &Options::setSizes, Takes::Nothing, nullptr, nullptr, Alone, Any, true},
    {"ver", &Options::writeVersions, Takes::Nothing, nullptr, nullptr, Alone, Any, true},
    {"o", &Options::writeOptions, Takes::PerhapsValue, &Options::optionsFile, &Options::hasOptionsFile, Alone,
     WithValue, true},
    {"ans", &Options::recordAnswers, Takes::PerhapsValue, &Options::answerFile, &Options::hasAnswerFile, Alone,
     WithValue, true},
    {"dump_incompatible_complist", &Options::dumpIncompatible, Takes::Value, &Options::componentListToCheck, nullptr,
     Any, Any, true},
    {"list", &Options::list, Takes::SkipsNext, &Options::outlineFile, nullptr, Alone, Alone, true},
    {"listall", &Options::listAll, Takes::SkipsNext, &Options::outlineFile, nullptr, Alone, Alone, true},
    {"xcd", &Options::severalDisks, Takes::SkipsNext, &Options::diskMegabytes},
};

const Row* rowOf(std::string_view word) {
    if (word == "--allflags") return &Rows[0];
    // These spellings are refused although the table has the names: "/allflags" and "-verbose" are
    // found, "-allflags" and "/verbose" aren't. A lone "-" or "/" is too short to name anything.
    if (word == "/verbose" || word == "-allflags" || word.size() < 2 || (word[0] != '-' && word[0] != '/'))
        return nullptr;
    const Row* row = std::ranges::find(Rows, word.substr(1), &Row::name);
    return row == std::end(Rows) ? nullptr : row;
}

class Reader {
  public:
    explicit Reader(std::vector<std::string> words) : words_(std::move(words)) {}

    Options read() {
        std::string name(paths::fileName(paths::withSlashes(words_[0])));
        if (const std::size_t end = name.rfind(".exe"); end != std::string::npos) name.erase(end);
        options_.program = name;
        options_.isRemovalProgram = name.rfind("uninst") == 0;
        while (at_ < words_.size())
            if (!readOption()) break;
        check();
        return options_;
    }

  private:
    // False: what follows isn't read any more.
    bool readOption() {
        const Row* row = rowOf(words_[at_++]);
        if (!row) {
            options_.valid = false;
            return true;
        }
        if (row->flag) options_.*row->flag = true;
        // With this option a program started as "uninst" no longer needs "-u", which check would
        // demand.
        if (row->flag == &Options::configures) options_.isRemovalProgram = false;
        const bool hasNext = at_ < words_.size();
        const bool hasValue = row->takes != Takes::Nothing && hasNext && !words_[at_].starts_with('-');
        // At the end of the line ValueOrEnd does without a value: "-mlog" alone passes, "-mlog
        // -zip" is refused.
        const bool needsValue = row->takes == Takes::Value || (row->takes == Takes::ValueOrEnd && hasNext);
        if (!hasValue && needsValue) return options_.valid = false;
        if (row->flag == &Options::listAll && !hasNext) options_.outlineFile = "ComponentListAll.txt";
        if (hasValue) {
            options_.*row->value = words_[at_];
            if (row->given) options_.*row->given = true;
        }
        if (hasValue || (row->takes == Takes::SkipsNext && hasNext)) ++at_;
        if (row->flag == &Options::dumpIncompatible && at_ < words_.size()) options_.incompatibleLog = words_[at_++];
        options_.toolMode |= row->isForMedia;
        found_.push_back({row, hasValue});
        return true;
    }

    void check() {
        if (options_.valid) {
            const int count = static_cast<int>(words_.size());
            // Each limit is for the whole line, so two options that want to stand alone exclude
            // each other: "-c -zip" has 3 words with the program's name, and both allow 2.
            for (const auto& [row, hasValue] : found_)
                if (!(hasValue ? row->with : row->without).allows(count)) options_.valid = false;
            if (options_.collectFileGiven) options_.collect = true;
            if (options_.isRemovalProgram && !options_.uninstall) options_.valid = false;
            // Has to come after the limits, because it makes valid again what they have refused.
            if (options_.uninstall) allowPairs(count);
            if (options_.isRemovalProgram && (options_.buildNumber || options_.help))
                options_.valid = options_.uninstall = true;
        }
        // The usage is that of the removal then.
        if (options_.isRemovalProgram && !options_.valid) options_.uninstall = true;
    }

    // Beside a removal one other option may stand. A silent one has one file for both.
    void allowPairs(int count) {
        const bool hasBoth = options_.hasAnswerFile && options_.hasListFile;
        // "-s -u list.ini" has 4 words with the program's name, 3 and one file, so list.ini
        // becomes the answer file as well. With no file named the count is 3, and the default list
        // file serves for both.
        if (options_.silent && !hasBoth && count == 3 + options_.hasAnswerFile + options_.hasListFile) {
            if (options_.hasAnswerFile)
                options_.listFile = options_.answerFile;
            else
                options_.answerFile = options_.listFile;
            options_.valid = true;
        }
        // The file may stand after either option: "-u x.xml -wct" and "-u -wct x.xml" both count 4
        // words and end with x.xml as the configuration file.
        if (options_.configures && (count == 4 || count == 5)) {
            if (options_.listFile.find(".xml") != std::string::npos) options_.configurationFile = options_.listFile;
            if (!options_.configurationFile.empty()) options_.valid = true;
        }
    }

    std::vector<std::string> words_;
    std::size_t at_ = 1;
    Options options_;
    std::vector<std::pair<const Row*, bool>> found_;
};

}  // namespace

Options Options::read(std::span<char* const> arguments) {
    std::vector<std::string> words(arguments.begin(), arguments.end());
    // Reader takes words_[0] for the program's name, and the search for "-nogui" starts behind it,
    // so there has to be a first word.
    if (words.empty()) words.emplace_back("suitesetup");
    const std::size_t all = words.size();
    words.erase(std::remove(words.begin() + 1, words.end(), "-nogui"), words.end());
    const bool withoutWindows = words.size() < all;
    Options options = Reader(std::move(words)).read();
    options.withoutWindows = withoutWindows;
    return options;
}

}  // namespace installer
