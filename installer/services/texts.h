// All texts of the installer by their keys, in the user's language. A key without a text shows as itself.
//
// A catalogue is a text file in UTF-8 with a header and a line for each text:
//
//     // A comment, as the first line is lost when a byte-order mark stands before it.
//     LANGUAGE=English
//     LANGUAGE_LIST=EN=English|DE=German
//     CODE=EN
//     CODE_SET=EN
//     WRAP=LATIN
//     IDS_MSG_COPY_SUCCESS "Copied \"%1s\" to \"%2s\".\n"
//
// Every function can be called from any thread.
#pragma once

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "installer/services/format.h"
#include "installer/services/log.h"

namespace installer {

struct Machine;

enum class Wrap { Latin, Asian };

class Texts {
  public:
    explicit Texts(Machine& machine) : machine_(machine) {}
    Texts(const Texts&) = delete;

    std::string text(std::string_view key) const;
    std::string format(std::string_view key, Values values) const { return installer::format(text(key), values); }

    // The texts for keys that the user's language lacks.
    bool loadDefault(const std::string& file);
    // Finds out what languages there are, and loads that of the system, or English. Happens once.
    void initCatalogs(std::vector<std::string> files);
    // Switches to a language, by the name under which it is offered.
    bool loadCatalog(const std::string& displayName);
    void reset();

    bool isInitialised() const;
    std::vector<std::string> codes() const;                     // "EN", "DE"
    std::vector<std::string> displayNames() const;              // in the same order
    std::string codeValue(const std::string& code) const;       // the display name of a code
    std::string ownName(const std::string& displayName) const;  // what the present language calls another one
    std::string languageCode() const;                           // of the present one; "" before one is loaded
    std::string systemLocale() const;                           // "de_DE", as it was found
    Wrap wrap() const;

    // What an uninstaller needs to have its texts without the catalogues.
    struct Defaults {
        std::string codeSets;
        std::map<std::string, std::string> texts;  // by key + "_DEF"
    };
    Defaults defaults() const;
    void setDefaults(Defaults defaults);

  private:
    struct Catalogue {
        std::string displayName{}, languages{}, code{}, codeSet{}, wrap{}, path{};
        bool isLoaded = false;
    };
    void report(Entry entry, std::string_view key, Values values) const;
    bool acceptCodeSet(std::string& codeSet) const;
    std::optional<Catalogue> readHeader(const std::string& path, bool checksCodeSet) const;
    std::shared_ptr<const std::map<std::string, std::string>> readTexts(const std::string& path,
                                                                        std::string_view code) const;
    bool registerCatalogue(const Catalogue& catalogue);
    std::string chooseLanguage(const std::string& locale);

    Machine& machine_;
    mutable std::mutex mutex_;
    std::map<std::string, Catalogue> catalogues_;  // by display name
    std::map<std::string, std::string> texts_, defaults_, names_;
    std::vector<std::string> codes_, displayNames_;
    std::string codeSets_ = "EN, DE, FR, JA";
    std::string code_, codeSet_, locale_;
    Wrap wrap_ = Wrap::Latin;
    bool isInitialised_ = false;
};

}  // namespace installer
