// The builder's preferences. A value comes from the first of these that has it: command line, environment variable of
// the key's name, the ini files in their order, the user's locale, the default. Where it came from decides whether it
// may be changed and saved.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "builder/language/messageid.h"

namespace language {

enum class PreferenceSource : std::uint8_t { Default, IniFile, Environment, CommandLine, Fixed };

// What the engine reads of the preferences. Directories end in a separator.
struct PrefStruct {
    int incrementalMessages = 1;
    int lunarFiscalLabeling = 0;
    int progressLogMinutes = -1;  // below 0: no progress lines
    int fileNameVariables = 0;
    int workFileCompress = 0;
    int partitionSizeOverride = 0;
    int autoPartitionOff = 0;
    std::uint32_t workFileMaxSize = 1'500'000'000;
    std::uint32_t workFileSortBufferSize = 8'000'000;
    int localOptimizer = 0;
    int multiFileCubeThreshold = 0;
    int childRatioThreshold = 35;
    int maxTransactionNumber = 500'000;
    int windowsSortRule = 0;
    int sampleMax = 300;
    int rowCheckMax = 600;
    int measureThreshold = 10;
    int threshold = 5;
    int candidateWeight = 10;
    int decimalWeight = 10;
    int decimal2Weight = 10;
    int negativeWeight = 20;
    int measureWeight = 200;
    int qualifierWeight = -100;
    std::string patternFile = "loomwright.pat";
    std::string patternPath = "loomwright.pat";
    std::string metaCharacters;
    int dateOrder = 1;  // 1 the builder's own, 2 year first, 3 day first, 4 month first
    int detachDataSource = 0;
    char decimalPoint = '\0', listSeparator = '\0', thousandsSeparator = '\0';
    char moneyDecimalPoint = '\0', moneyThousandsSeparator = '\0';
    std::string modelSaveDirectory;
    std::string dataWorkDirectories;  // separated by ";"
    std::string modelWorkDirectory;
    std::string temporaryDirectory;
    std::string dataOutputDirectory;
    std::string dataSourceDirectory;
    int haltOnSecurityError = 0;
    int logDetailLevel = 4;
    std::string logFileName;
    std::string logFileDirectory;
    int logFileAppend = 0;
    int cubeWriterTrace = 0, dataTrace = 0, modelTextTrace = 0, modelTextVerbose = 0, serverTextVerbose = 0;
    int workFileTrace = 0, uniqueIdOutput = 1, warningLevel = 0, centuryBreak = 50;
    int orderCategoriesByDefault = 0;
    int workCount = 0;
    std::string dumpCsvPath;
};
PrefStruct* GetPrefStructPtr();

// The host's locale: a value by its name ("SDecimal"), or none.
using LocaleValues = std::function<std::optional<std::string>(std::string_view name)>;

class LwUiPreferences {
  public:
    // One preference as it was selected. Assigning also writes it to the first ini file.
    class Selected {
      public:
        std::string text() const;
        std::int32_t number() const;
        void operator=(std::string_view value);
        void operator=(std::int32_t value);

        bool isStandard() const;  // as it is before anybody has set it
        PreferenceSource GetModifable() const;
        void SetModifable(PreferenceSource source);

      private:
        friend class LwUiPreferences;
        Selected(LwUiPreferences& all, int entry, std::string key) : all_(all), entry_(entry), key_(std::move(key)) {}
        LwUiPreferences& all_;
        int entry_;  // -1: a key that is no preference, read from the ini files
        std::string key_;
    };

    LwUiPreferences();

    // Adds a file at the end of the list, once. With `check` it must be there: a bare name in the home directory or in
    // the settings folders.
    bool AddIniFileEntry(const std::string& name, bool check);
    void LoadPreferences();
    // Reads one key from the ini files and the environment.
    PreferenceSource LoadEntry(const std::string& key, std::string& value) const;

    Selected operator[](MessageId id);
    Selected operator[](std::string_view key);

    bool Save();
    bool AddFromCommandLine(std::string_view key, std::string_view value);
    bool OverridePreference(MessageId id, std::string_view value, PreferenceSource source);

    void SetMirLocale(LocaleValues locale) { locale_ = std::move(locale); }
    void UpdateLocaleFromOs();
    void UpdatePreferencesStruct();

    int GetYMDformat();
    char GetListSeparator() { return first(MessageId::KeySlist); }
    char GetWinThousandSep() { return first(MessageId::KeySThousand); }
    char GetWinMonThousandSep() { return first(MessageId::KeySMonThousandSep); }
    char GetWinDecimalPoint() { return first(MessageId::KeySdecimal); }
    char GetWinMonDecimalPoint() { return first(MessageId::KeySMonDecimalSep); }
    int GetPrefShowScope() const;
    int GetWindowSnapRange() const;
    void SetDateFormat(const std::string& key, std::string_view format);
    std::string GetDateFormatA(const std::string& key) const;  // empty when there is none
    // Replaces the locale's decimal separator by the system's, or back.
    std::string FixupDecimalSeparator(std::string text, bool toSystem) const;

  private:
    struct Entry {
        MessageId id;
        bool isText, isPrivate;
        std::string text;
        std::int32_t number;
        PreferenceSource source;
    };
    bool set(Entry& entry, std::string_view value);
    void store(Entry& entry, std::string_view value);
    static std::string textOf(const Entry& entry);
    void write(const Entry* entry, const std::string& key, std::string_view value);
    int find(std::string_view key) const;
    char first(MessageId id);
    std::string directory(std::initializer_list<MessageId> keys);

    std::vector<Entry> entries_;
    std::vector<std::string> files_;
    bool fromCommandLine_ = false;
    LocaleValues locale_;
};

// The preferences of the process.
LwUiPreferences& GetMainPreferences();

}  // namespace language
