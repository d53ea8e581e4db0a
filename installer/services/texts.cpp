/*
 * Reads catalogues, picks a language and looks up texts by key. initCatalogs reads the headers,
 * registers the catalogues with unused names and codes, and lets chooseLanguage pick one, whose
 * texts loadCatalog then reads. The texts of all loaded languages share one map under keys that
 * end in the language's code, so a switch back to a loaded language needs no file. A lookup tries
 * the present language, then the defaults, then gives back the key. `mutex_` guards the state and
 * isn't recursive, so files are read and reports written while it is free.
 */
#include "installer/services/texts.h"

#include <algorithm>

#include "installer/services/machine.h"
#include "installer/services/textutilities.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace installer {
namespace {

constexpr std::string_view ByteOrderMark = "\xEF\xBB\xBF";
constexpr std::string_view DefaultCode = "DEF";
// The order is that of `fields` in readHeader, which uses the index of a word found here. The "="
// belongs to the words, so that "LANGUAGE=" doesn't match a line with "LANGUAGE_LIST=".
constexpr std::string_view HeaderWords[] = {"LANGUAGE=", "LANGUAGE_LIST=", "CODE=", "CODE_SET=", "WRAP="};
// These are compared with the beginning of a line, so a key must not start with one of them, or
// its line is skipped.
constexpr std::string_view FrameWords[] = {"STRINGTABLE", "BEGIN", "END"};

bool beginsWithOneOf(std::string_view line, std::span<const std::string_view> words) {
    return std::ranges::any_of(words, [&](std::string_view word) { return line.starts_with(word); });
}

// The lines of a catalogue that aren't comments, trimmed.
std::vector<std::string_view> linesOf(std::string_view text) {
    // The lines are views into `text`, so the content of the file has to outlive them.
    std::vector<std::string_view> lines;
    for (std::string_view line : splitLines(text)) {
        if (line.starts_with(ByteOrderMark)) continue;
        line = platform::trim(line);
        if (!line.empty() && !line.starts_with("//")) lines.push_back(line);
    }
    return lines;
}

// What stands between the quotes; nothing when they aren't there.
std::optional<std::string> unquote(std::string_view text) {
    // A single quote would both start and end the text, hence the check of the size. A final quote
    // behind a backslash counts as part of the text and not as its end, so a text can't end with a
    // backslash.
    if (text.size() < 2 || !text.starts_with('"') || !text.ends_with('"') || text.ends_with("\\\"")) return {};
    text = text.substr(1, text.size() - 2);
    std::string result;
    for (std::size_t at = 0; at < text.size(); ++at) {
        // Only \n, \t and \" are escapes. Any other backslash stays, and so does one in front of
        // another backslash: two backslashes and an "n" give a backslash and a line end.
        const char next = text[at] == '\\' && at + 1 < text.size() ? text[at + 1] : '\0';
        const bool isEscape = next == 'n' || next == 't' || next == '"';
        result += !isEscape ? text[at] : next == 'n' ? '\n' : next == 't' ? '\t' : '"';
        at += isEscape;
    }
    return result;
}

// "IDS_A" in English is kept as "IDS_A_EN", and among the defaults as "IDS_A_DEF".
std::string textKey(std::string_view key, std::string_view code) {
    return std::string(key).append("_").append(code);
}

}  // namespace

std::string Texts::text(std::string_view key) const {
    const std::lock_guard lock(mutex_);
    // While no language is set, `code_` is empty and "IDS_A_" isn't found, so the defaults answer.
    if (const auto found = texts_.find(textKey(key, code_)); found != texts_.end()) return found->second;
    if (const auto found = defaults_.find(textKey(key, DefaultCode)); found != defaults_.end()) return found->second;
    return std::string(key);
}

// Must not be called with `mutex_` held: format looks the key up through text, which locks it, and
// the thread would wait for itself.
void Texts::report(Entry entry, std::string_view key, Values values) const {
    machine_.log.write(Unit::Texts, entry, format(key, values));
}

// Whether a code set can be shown. "EN" takes the place of one that can't.
bool Texts::acceptCodeSet(std::string& codeSet) const {
    const std::lock_guard lock(mutex_);
    // The list is searched as plain text. With "EN, DE, FR, JA", "IT" isn't found and becomes
    // "EN"; the result is false only when "EN" is missing from the list as well. An empty code set
    // is found at once and stays empty, which readHeader then refuses.
    if (codeSets_.find(codeSet) == codeSets_.npos) codeSet = "EN";
    return codeSets_.find(codeSet) != codeSets_.npos;
}

std::optional<Texts::Catalogue> Texts::readHeader(const std::string& path, bool checksCodeSet) const {
    Catalogue catalogue{.path = path};
    std::string* const fields[] = {&catalogue.displayName, &catalogue.languages, &catalogue.code, &catalogue.codeSet,
                                   &catalogue.wrap};
    // A file that can't be read counts as empty, so its fields stay empty and it ends in the same
    // error as an incomplete header.
    const std::string content = platform::readFile(path).value_or("");
    for (const std::string_view line : linesOf(content)) {
        const auto word =
            std::ranges::find_if(HeaderWords, [&](std::string_view word) { return line.starts_with(word); });
        // The header ends at the first line that begins with none of its words, so a header line
        // further down has no effect.
        if (word == std::end(HeaderWords)) break;
        std::string& field = *fields[word - std::begin(HeaderWords)];
        // The first value of a field counts, and later lines for it are passed over. An empty
        // value leaves the field open for a later line.
        if (!field.empty()) continue;
        const std::string_view value = platform::trim(line.substr(word->size()));
        field =
            &field == &catalogue.displayName || &field == &catalogue.languages ? std::string(value) : toUpper(value);
        // Any value but ASIAN means LATIN, even an empty one. Without a WRAP line the field stays
        // empty, though, and the catalogue is refused.
        if (&field == &catalogue.wrap && field != "ASIAN") field = "LATIN";
        if (&field == &catalogue.codeSet && checksCodeSet && !acceptCodeSet(field)) {
            // The value is reported as it stands in the file, since acceptCodeSet has already put
            // "EN" into the field. Clearing the field makes the catalogue fail below, unless a
            // later CODE_SET line is accepted.
            report(Entry::Error, "IDS_ERR_RSC_INVALID_CODE", {value});
            field.clear();
        }
    }
    // LANGUAGE_LIST may be missing; the other four are required.
    if (!catalogue.displayName.empty() && !catalogue.code.empty() && !catalogue.codeSet.empty() &&
        !catalogue.wrap.empty())
        return catalogue;
    report(Entry::Error, "IDS_ERR_RSC_FAILED_INIT", {path});
    return {};
}

// Null when the texts can't be read.
std::shared_ptr<const std::map<std::string, std::string>> Texts::readTexts(const std::string& path,
                                                                           std::string_view code) const {
    const platform::Result<std::string> content = platform::readFile(path);
    if (!content) {
        report(Entry::Error, "IDS_ERR_RSC_OPEN_FAILED", {path});
        return {};
    }
    auto texts = std::make_shared<std::map<std::string, std::string>>();
    for (const std::string_view line : linesOf(*content)) {
        if (beginsWithOneOf(line, HeaderWords) || beginsWithOneOf(line, FrameWords)) continue;
        // A line without a blank is all key. What is left for unquote is then empty, so the line
        // is reported as malformed. Such a line costs only its own text, and the rest of the file
        // is still used. When a key comes twice, the later text wins.
        const std::string_view key = line.substr(0, line.find_first_of(" \t"));
        if (const std::optional<std::string> text = unquote(platform::trim(line.substr(key.size()))))
            (*texts)[textKey(key, code)] = *text;
        else
            report(Entry::Error, "IDS_ERR_RSC_INVALID_FORMAT", {path, key});
    }
    return texts;
}

// Replaces all defaults, but only after header and texts have been read, so a failure leaves the
// old ones in place. The code set isn't checked here.
bool Texts::loadDefault(const std::string& file) {
    const std::optional<Catalogue> catalogue = readHeader(file, false);
    if (!catalogue) return false;
    const auto texts = readTexts(file, DefaultCode);
    if (!texts) return false;
    {
        const std::lock_guard lock(mutex_);
        defaults_ = *texts;
        // Without a language the new defaults show at once, until loadCatalog sets one. Texts
        // already loaded stay in `texts_`.
        code_.clear();
        codeSet_.clear();
    }
    report(Entry::Message, "IDS_MSG_RSC_FILE_LOADED", {file});
    return true;
}

// The name and the code must both be new. The two lists grow together, because codeValue uses the
// index of a code to find its display name.
bool Texts::registerCatalogue(const Catalogue& catalogue) {
    const std::lock_guard lock(mutex_);
    if (catalogues_.contains(catalogue.displayName) || std::ranges::count(codes_, catalogue.code)) return false;
    codes_.push_back(catalogue.code);
    displayNames_.push_back(catalogue.displayName);
    catalogues_[catalogue.displayName] = catalogue;
    return true;
}

void Texts::initCatalogs(std::vector<std::string> files) {
    if (isInitialised()) return;
    const std::string locale = machine_.programs.localeName();
    // When two catalogues share a name or a code, the first by path is kept, whatever order the
    // caller gave.
    std::ranges::sort(files);
    std::string forced;  // a catalogue without a language in its name is taken whatever the system speaks
    for (const std::string& file : files) {
        const std::optional<Catalogue> catalogue = readHeader(file, true);
        if (!catalogue) continue;
        if (!registerCatalogue(*catalogue)) {
            report(Entry::Error, "IDS_ERR_RSC_DUPLICATE_DISPNAME_OR_CODE", {catalogue->displayName, catalogue->code});
            report(Entry::Error, "IDS_ERR_RSC_FAILED_INIT", {file});
            continue;
        }
        const platform::PathParts parts = platform::splitPath(file);
        // If several files in different folders have this name, the last one registered wins.
        if (toLower(parts.name + parts.extension) == "dw_rc.txt") forced = catalogue->displayName;
        report(Entry::Message, "IDS_MSG_RSC_SUCCESS_INIT", {file});
    }
    const std::string language = chooseLanguage(locale);
    // With no forced catalogue and neither the system's language nor English, nothing is loaded
    // and texts come from the defaults.
    if (const std::string& name = forced.empty() ? language : forced; !name.empty()) loadCatalog(name);
}

// The language of the system, else English; "" when there is neither.
std::string Texts::chooseLanguage(const std::string& locale) {
    const std::lock_guard lock(mutex_);
    isInitialised_ = true;
    locale_ = locale;
    // "de_DE" gives "DE". If no catalogue has that code, "EN" is set even when there is no English
    // one; `chosen` then stays empty.
    code_ = toUpper(std::string_view(locale).substr(0, 2));
    if (!std::ranges::count(codes_, code_)) code_ = "EN";
    std::string chosen, languages;
    for (const auto& [name, catalogue] : catalogues_) {
        if (catalogue.code == code_) chosen = name;
        if (catalogue.code == code_ || (catalogue.code == "EN" && languages.empty())) languages = catalogue.languages;
    }
    std::map<std::string, std::string> nameOfCode;
    // "EN=Englisch|DE=Deutsch" becomes Englisch for EN and Deutsch for DE. An item without "=" is
    // left out.
    for (const std::string& item : splitString(languages, '|'))
        if (const std::size_t equals = item.find('='); equals != item.npos)
            nameOfCode[toUpper(platform::trim(item.substr(0, equals)))] = platform::trim(item.substr(equals + 1));
    // Links the names to the catalogues through their codes. A catalogue that the list lacks gets
    // no entry, and ownName then reports it and returns the display name.
    for (const auto& [name, catalogue] : catalogues_)
        if (const auto found = nameOfCode.find(catalogue.code); found != nameOfCode.end()) names_[name] = found->second;
    return chosen;
}

bool Texts::loadCatalog(const std::string& displayName) {
    std::optional<Catalogue> catalogue;
    {
        const std::lock_guard lock(mutex_);
        // A copy is taken, so that the file can be read below without the lock.
        if (const auto found = catalogues_.find(displayName); found != catalogues_.end()) catalogue = found->second;
    }
    if (!catalogue) {
        report(Entry::Error, "IDS_ERR_RSC_NO_LOAD", {displayName});
        return false;
    }
    // A loaded catalogue isn't read again, and null then means that there is nothing to add. Null
    // for one that isn't loaded means that the file couldn't be read, and the present language
    // stays.
    const auto texts = catalogue->isLoaded ? nullptr : readTexts(catalogue->path, catalogue->code);
    if (!catalogue->isLoaded && !texts) return false;
    {
        const std::lock_guard lock(mutex_);
        // insert keeps entries that are already there. Languages can't displace each other's
        // texts, since the code is part of the key.
        if (texts) texts_.insert(texts->begin(), texts->end());
        catalogues_[displayName].isLoaded = true;
        code_ = catalogue->code;
        codeSet_ = catalogue->codeSet;
        // Japanese wraps the Asian way even if its catalogue says LATIN.
        wrap_ = code_ == "JA" || catalogue->wrap == "ASIAN" ? Wrap::Asian : Wrap::Latin;
    }
    // Comes after the switch, so the message itself is looked up in the new language first.
    if (texts) report(Entry::Message, "IDS_MSG_RSC_FILE_LOADED", {catalogue->path});
    return true;
}

// Afterwards initCatalogs can run again, and until texts are loaded or set a lookup gives back its
// key. The accepted code sets are kept.
void Texts::reset() {
    const std::lock_guard lock(mutex_);
    catalogues_.clear();
    for (auto* map : {&texts_, &defaults_, &names_}) map->clear();
    for (auto* list : {&codes_, &displayNames_}) list->clear();
    for (auto* text : {&code_, &codeSet_, &locale_}) text->clear();
    wrap_ = Wrap::Latin;
    isInitialised_ = false;
}

bool Texts::isInitialised() const {
    const std::lock_guard lock(mutex_);
    return isInitialised_;
}

std::vector<std::string> Texts::codes() const {
    const std::lock_guard lock(mutex_);
    return codes_;
}

std::vector<std::string> Texts::displayNames() const {
    const std::lock_guard lock(mutex_);
    return displayNames_;
}

std::string Texts::codeValue(const std::string& code) const {
    {
        const std::lock_guard lock(mutex_);
        if (const auto found = std::ranges::find(codes_, code); found != codes_.end())
            return displayNames_[found - codes_.begin()];
    }
    // Reported outside the block above, whose end releases the lock that the report needs.
    report(Entry::Error, "IDS_ERR_RSC_NO_SUCH_CODE", {code});
    return {};
}

std::string Texts::ownName(const std::string& displayName) const {
    {
        const std::lock_guard lock(mutex_);
        if (const auto found = names_.find(displayName); found != names_.end()) return found->second;
    }
    report(Entry::Error, "IDS_ERR_RSC_NO_SUCH_CURRENT_LOCALE_NAME", {displayName});
    return displayName;
}

std::string Texts::languageCode() const {
    const std::lock_guard lock(mutex_);
    return code_;
}

std::string Texts::systemLocale() const {
    const std::lock_guard lock(mutex_);
    return locale_;
}

Wrap Texts::wrap() const {
    const std::lock_guard lock(mutex_);
    return wrap_;
}

Texts::Defaults Texts::defaults() const {
    const std::lock_guard lock(mutex_);
    // Both are copied under one lock, so they belong together even when another thread calls
    // setDefaults.
    return {codeSets_, defaults_};
}

void Texts::setDefaults(Defaults defaults) {
    const std::lock_guard lock(mutex_);
    codeSets_ = std::move(defaults.codeSets);
    defaults_ = std::move(defaults.texts);
}

}  // namespace installer
