/*
 * Moves the preferences between an ini file and the struct, and derives a new report's options
 * from them. A single visit() lists sections, keys, members and bounds; given a Reader it fills
 * the members, given a Writer it stores them. Thus both directions agree on names and order. A
 * Reader changes a member only where the entry is usable, so the defaults of the struct must be in
 * place before the visit. A Writer touches only entries whose text differs and remembers whether
 * any failed.
 */
#include "client/report/preferences.h"

#include <algorithm>
#include <charconv>
#include <functional>
#include <limits>
#include <string_view>

#include "client/formats/looktexts.h"
#include "platform/settings/settings.h"

namespace report {
namespace {

constexpr char File[] = "quellmark.ini";
constexpr std::size_t PaletteSize = 16;

// ---- Lists of numbers: "1,0,25"

std::vector<std::int64_t> parseNumbers(std::string_view text) {
    // Reading ends where no number or comma follows, and the numbers before that are kept. Blanks
    // are skipped before a number but not after it: "1, 0,x" gives 1 and 0, while "1 ,2" gives
    // only 1.
    std::vector<std::int64_t> numbers;
    while (true) {
        // Without any other character the search gives npos; min limits that to the length, beyond
        // which remove_prefix must not go.
        text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
        std::int64_t number = 0;
        const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
        // Also the end for an empty text, and for a number too large for 64 bits.
        if (error != std::errc()) return numbers;
        numbers.push_back(number);
        text.remove_prefix(end - text.data());
        if (!text.starts_with(',')) return numbers;
        text.remove_prefix(1);
    }
}

template <class Numbers>
std::string join(const Numbers& numbers) {
    std::string text;
    for (const auto number : numbers) text += (text.empty() ? "" : ",") + std::to_string(number);
    return text;
}

// One of a list. A number outside its bounds keeps what was there.
struct Field {
    // Both constructors convert implicitly, so that visit() can list plain members. The functions
    // hold references: a Field must not outlive its variable.
    Field(bool& flag)
        : set([&flag](std::int64_t number) { flag = number != 0; }), get([&flag] { return std::int64_t{flag}; }) {}
    Field(int& number, std::int64_t least = std::numeric_limits<int>::min(),
          std::int64_t most = std::numeric_limits<int>::max())
        : set([&number, least, most](std::int64_t value) {
              // The bounds apply to set alone; get returns the number as it is.
              if (value >= least && value <= most) number = static_cast<int>(value);
          }),
          get([&number] { return std::int64_t{number}; }) {}

    std::function<void(std::int64_t)> set;
    std::function<std::int64_t()> get;
};

// ---- One visit reads or writes all entries

class Reader {
  public:
    // The count decides first: too many numbers, or fewer than least, leave all fields unchanged,
    // and least 0 demands the full count. With nine fields and least 6, six to nine numbers are
    // accepted, and the fields beyond them keep their values. Bounds are then checked field by
    // field, so one bad number doesn't spoil the others.
    void numbers(const char* section, const char* key, std::vector<Field> fields, std::size_t least = 0) {
        const std::vector<std::int64_t> found = parseNumbers(value(section, key));
        if (found.size() > fields.size() || found.size() < (least == 0 ? fields.size() : least)) return;
        for (std::size_t i = 0; i < found.size(); ++i) fields[i].set(found[i]);
    }
    void palette(const char* section, const char* key, std::vector<std::uint32_t>& numbers) {
        const std::vector<std::int64_t> found = parseNumbers(value(section, key));
        // Any other count leaves the palette as it was, so it is never partly filled.
        if (found.size() == PaletteSize) numbers.assign(found.begin(), found.end());
    }
    void text(const char* section, const char* key, std::string& text) {
        // An empty entry is treated like a missing one, and the default stays.
        if (std::string found = value(section, key); !found.empty()) text = std::move(found);
    }
    template <class Look>
    void look(const char* section, const char* key, Look& look) {
        if (const std::string found = value(section, key); !found.empty()) formats::parse(found, look);
    }
    // Older programs wrote fewer of them.
    void crosstab(const char* section, const char* key, std::array<int, 13>& values) {
        constexpr std::size_t Indent = 7, DataGrid = 6, Before8 = 8;
        const std::vector<std::int64_t> found = parseNumbers(value(section, key));
        // The accepted lengths. With any other, such as 7 or 12, the defaults stay.
        constexpr std::size_t counts[] = {4, 5, 6, 8, 10, 11, 13};
        if (std::ranges::find(counts, found.size()) == std::end(counts)) return;
        std::ranges::copy(found, values.begin());
        // Lists of up to six numbers don't reach this place, so it follows the first value:
        // "0,1,1,1,0,7" sets places 0 to 5, then place 6 to 0, and leaves 7 to 12 at their
        // defaults.
        if (found.size() < Before8) values[DataGrid] = values[0];
        // Outside 0 to 2 this becomes 0, not the default, which the copy has already overwritten.
        if (values[Indent] < 0 || values[Indent] > 2) values[Indent] = 0;
    }

  private:
    std::string value(const char* section, const char* key) const { return file_.get(section, key).value_or(""); }
    platform::IniFile file_{File};
};

class Writer {
  public:
    // The last parameter is there only so that the same calls in visit() fit both visitors.
    void numbers(const char* section, const char* key, const std::vector<Field>& fields, std::size_t = 0) {
        std::vector<std::int64_t> numbers;
        for (const Field& field : fields) numbers.push_back(field.get());
        put(section, key, join(numbers));
    }
    void palette(const char* section, const char* key, const std::vector<std::uint32_t>& numbers) {
        // An empty palette stands for the program's own, so nothing is put, and an entry already
        // in the file stays.
        if (!numbers.empty()) put(section, key, join(numbers));
    }
    void text(const char* section, const char* key, const std::string& text) { put(section, key, text); }
    template <class Look>
    void look(const char* section, const char* key, const Look& look) {
        put(section, key, formats::textOf(look));
    }
    void crosstab(const char* section, const char* key, const std::array<int, 13>& values) {
        put(section, key, join(values));
    }
    bool isDone() const { return isDone_; }

  private:
    void put(const char* section, const char* key, const std::string& text) {
        // set stands before isDone_ so that it still runs after an earlier failure; the other way
        // round, && would skip all later entries.
        if (file_.get(section, key).value_or("") != text) isDone_ = file_.set(section, key, text) && isDone_;
    }
    platform::IniFile file_{File};
    bool isDone_ = true;
};

// The count must be visited before the pictures: a Reader learns from it how many to make room
// for, while for a Writer the resize changes nothing. Keys carry the index, so two pictures use
// PictureTop0 and PictureTop1. Entries with higher numbers may remain in the file from a longer
// list, but the count keeps them from being read.
template <class Visitor>
void visit(Visitor& each, const char* section, PreferredText& text) {
    constexpr int MostPictures = 100;
    each.text(section, "Text", text.markup);
    each.text(section, "Font", text.font);
    int count = static_cast<int>(text.pictures.size());
    each.numbers(section, "PictureCnt", {Field(count, 0, MostPictures)});
    text.pictures.resize(static_cast<std::size_t>(count));
    for (int i = 0; i < count; ++i) {
        PreferredText::Picture& picture = text.pictures[i];
        // The string it returns lives until the end of the full expression, long enough for the
        // c_str() passed to the visitor.
        const auto key = [i](const char* name) { return name + std::to_string(i); };
        each.numbers(section, key("PictureTop").c_str(), {picture.top});
        each.numbers(section, key("PictureLeft").c_str(), {picture.left});
        each.numbers(section, key("PictureBottom").c_str(), {picture.bottom});
        each.numbers(section, key("PictureRight").c_str(), {picture.right});
        each.numbers(section, key("PictureAlign").c_str(), {Field(picture.align, 0, 3)});
        each.text(section, key("PictureName").c_str(), picture.file);
    }
}

// The place of a member in a list is its place in the file, so an insertion or a swap would give
// existing entries another meaning. New members can only go at the end, with a least count that
// still admits the shorter lists.
template <class Visitor>
void visit(Visitor& each, Preferences& all) {
    // The two blanks in "PGChart  Options" belong to the name; with one, the existing entries
    // would not be found.
    constexpr char Display[] = "Preferences\\Display Type", Dimensions[] = "Preferences\\Dimension Options",
                   Folders[] = "Preferences\\Directories", DrillThrough[] = "Preferences\\Drill Through",
                   Charts[] = "PGChart  Options", Totals[] = "PGChart  Options\\CrosstabTotals";
    each.numbers(
        "Preferences\\Display Options", "Display Option Values",
        {all.keptDisplayOption, all.maximizesProgram, all.maximizesReports, all.startsInExplorer, all.showsWelcome});
    each.numbers(Display, "Default Display Type", {all.displayType, all.showsLegend, all.showsPreview});
    each.numbers(Display, "Tooltips", {all.showsTips});
    each.text(Display, "LegendFont", all.legendFont);
    each.palette(Display, "Custom Colors", all.colors);
    each.palette(Display, "Custom Pattern IDs", all.patterns);
    each.numbers(Display, "Display As Patterns", {all.showsPatterns});
    each.look("Preferences\\Font", "font", all.looks.font);
    each.look("Preferences\\Number Format", "numformat", all.looks.number);
    each.look("Preferences\\Alignment", "alignment", all.looks.alignment);
    each.look("Preferences\\Pattern", "pattern", all.looks.pattern);
    constexpr std::size_t WithoutSensitivity = 6;  // so few older programs wrote
    // With only the first six numbers present, sensitivity and the two switches after it keep
    // their defaults: 5, true and false.
    each.numbers("Preferences\\Miscellaneous", "Miscellaneous Values",
                 {all.getsDataAutomatically, all.keptSwitches[0], all.keptSwitches[1], Field(all.recentFiles, 0, 9),
                  Field(all.undoSteps, 0, 5000), Field(all.whenUndoIsFull, 0, 2), Field(all.sensitivity, 1, 10),
                  all.refreshesSubcubes, all.sheetForEachLayer},
                 WithoutSensitivity);
    each.text(Folders, "Cube directory", all.cubeFolder);
    each.text(Folders, "Save directory", all.reportFolder);
    each.text(Folders, "Macros Directory", all.macroFolder);
    each.text(Folders, "Alternate Save Directory", all.otherReportFolder);
    // dimensionFolders has a lower bound only; its upper one is the largest int.
    each.numbers(Dimensions, "Dimension Option Values",
                 {Field(all.dimensionLinePlace, 1, 2), Field(all.dimensionFolders, 1), all.scrollsToEnds,
                  all.showsDimensionLine, all.sharesDimensionLine});
    each.text(Dimensions, "Font", all.dimensionLineFont);
    each.numbers("Preferences\\Rank", "Rank Values",
                 {all.rankedOrdinals, Field(all.rankedCount, 1, 9999999), Field(all.rankOrder, 0, 2),
                  Field(all.rankHighestIs1, 0, 1), all.ranksAgain});
    each.numbers("Preferences\\Sort", "Sort Values",
                 {Field(all.sortOrders[0], 1, 2), Field(all.sortOrders[1], 1, 2), Field(all.sortOrders[2], 1, 2),
                  all.sortsAgain[0], all.sortsAgain[1], all.sortsAgain[2]});
    // Here "Preferences\Crosstab Settings" is the key, backslash included, not a section.
    each.crosstab(Charts, "Preferences\\Crosstab Settings", all.crosstab);
    each.text(Totals, "Row Label", all.rowSummary);
    each.text(Totals, "Column Label", all.columnSummary);
    each.text(Totals, "Row Label Font", all.rowSummaryFont);
    each.text(Totals, "Column Label Font", all.columnSummaryFont);
    each.numbers("Preferences\\Suppress", "Suppress Option Values",
                 {all.zeroIsEmpty, all.divisionByZeroIsEmpty, all.missingIsEmpty, all.overflowIsEmpty});
    each.text(DrillThrough, "Drill Path", all.drillPath);
    each.text(DrillThrough, "Macro", all.drillMacro);
    each.numbers(DrillThrough, "Drill Through Options",
                 {all.drillThroughTarget, all.replacesReportPlace, all.deletesMacro});
    each.text("Preferences\\Tree Control", "Font", all.treeFont);
    constexpr char Titles[] = "Preferences\\Titles Option";
    visit(each, Titles, all.texts.title);
    // Visited apart from the title's text, as headers and footers have no such switch.
    each.numbers(Titles, "PDFTitleDimLine", {all.texts.extendsPdfTitle});
    visit(each, "Preferences\\Headers Option", all.texts.header);
    visit(each, "Preferences\\Footers Option", all.texts.footer);
}

}  // namespace

// The object starts with its defaults, and the visit overwrites those for which the file has a
// usable entry.
Preferences Preferences::read() {
    Preferences preferences;
    Reader reader;
    visit(reader, preferences);
    constexpr char Display[] = "Preferences\\Display Type";
    // These two stand outside visit(), so that write() leaves them in the file as the user set
    // them.
    reader.numbers(Display, "MaxGraphSize", {Field(preferences.chartLimit, 100, 5000)});
    reader.numbers(Display, "ShowGraphSizeDlg", {preferences.asksAboutLargeCharts});
    return preferences;
}

bool Preferences::write() const {
    // visit() takes its members by changeable reference, which a const object can't give.
    Preferences copy = *this;  // the same visit reads and writes
    Writer writer;
    visit(writer, copy);
    return writer.isDone();
}

// Copies the part of the preferences that concerns a report. The casts below rely on the bounds
// that visit() sets on reading; values set in another way must keep to them.
ReportOptions optionsOf(const Preferences& preferences) {
    ReportOptions options;
    options.mode = preferences.startsInExplorer ? grid::Mode::Explorer : grid::Mode::Reporter;
    options.texts = preferences.texts;
    grid::Settings& settings = options.settings;
    settings.zeroIsEmpty = preferences.zeroIsEmpty;
    settings.divisionByZeroIsEmpty = preferences.divisionByZeroIsEmpty;
    settings.missingIsEmpty = preferences.missingIsEmpty;
    settings.overflowIsEmpty = preferences.overflowIsEmpty;
    settings.automaticData = preferences.getsDataAutomatically;
    settings.sensitivity = preferences.sensitivity;
    options.looks = preferences.looks;
    options.sharesDimensionLine = preferences.sharesDimensionLine;
    options.refreshesSubcubes = preferences.refreshesSubcubes;
    // Read as 0 to 5000; a negative number would become a huge count here.
    options.undoSteps = static_cast<std::size_t>(preferences.undoSteps);
    options.whenFull = static_cast<WhenFull>(preferences.whenUndoIsFull);
    // No member of Preferences: it is taken from the file at each call, and Preferences::write()
    // doesn't touch it.
    options.recovers = platform::IniFile(File).number("Quellmark AutoSave", "SaveDocument", 1) == 1;
    const auto add = [](std::vector<std::string>& folders, const std::string& folder) {
        if (!folder.empty()) folders.push_back(folder);
    };
    // The order is kept: the usual folder comes before the alternate one, and an empty name adds
    // no folder.
    add(options.reportFolders, preferences.reportFolder);
    add(options.reportFolders, preferences.otherReportFolder);
    add(options.cubeFolders, preferences.cubeFolder);
    return options;
}

}  // namespace report
