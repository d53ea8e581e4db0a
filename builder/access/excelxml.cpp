// Workbooks of Excel from 2007 on (.xlsx): a ZIP archive with an XML part for each of these.
//
//   xl/workbook.xml              names of sheets with the ids of their parts, named ranges, the first day
//   xl/_rels/workbook.xml.rels   parts by id
//   xl/styles.xml                own formats, then the format of each cell style
//   xl/sharedStrings.xml         texts that cells share
//   a sheet                      <c r="B7" s="style" t="kind"><v>what it holds</v></c>
#include <expat.h>
#include <gsf/gsf-infile-zip.h>
#include <gsf/gsf-input-memory.h>

#include <map>
#include <vector>

#include "builder/access/bytes.h"
#include "builder/access/excelformats.h"
#include "builder/access/formats.h"

namespace tables {
namespace {

constexpr std::uint32_t MostRows = 1 << 20, MostColumns = 1 << 14;

// What somebody has filled shrinks to a tenth when it is packed, hardly ever to a hundredth. A few kilobytes can unpack
// to far more than any memory holds.
constexpr gsf_off_t AlwaysUnpacked = 256 << 20, MostTimesPacked = 200;
constexpr std::size_t MostMemory = 3'000'000'000;  // of all cells
constexpr gsf_off_t LongestTag = 1 << 20;          // the parser reads an unfinished one again with each block

struct Release {
    void operator()(void* object) const { g_object_unref(object); }
};
template <class Object>
using Held = std::unique_ptr<Object, Release>;

struct Archive {
    explicit Archive(std::string_view file)
        : bytes(gsf_input_memory_new(reinterpret_cast<const guint8*>(file.data()), static_cast<gsf_off_t>(file.size()),
                                     false)),
          files(gsf_infile_zip_new(bytes.get(), nullptr)),
          room(AlwaysUnpacked + static_cast<gsf_off_t>(file.size()) * MostTimesPacked) {}

    Held<GsfInput> bytes;
    Held<GsfInfile> files;
    gsf_off_t room;  // what parts may still unpack to
    std::size_t memory = MostMemory;
    bool isTooLarge = false;
};

// Names come with prefixes, which each program chooses for itself.
std::string_view withoutPrefix(std::string_view name) {
    return name.substr(name.find(':') + 1);
}

class Attributes {
  public:
    explicit Attributes(const char** pairs) : pairs_(pairs) {}
    std::string_view operator[](std::string_view name) const {
        for (const char** pair = pairs_; *pair; pair += 2)
            if (withoutPrefix(*pair) == name) return pair[1];
        return {};
    }
    std::uint32_t number(std::string_view name) const { return static_cast<std::uint32_t>(numberIn((*this)[name])); }

  private:
    const char** pairs_;
};

// A part hears of its elements while it is unpacked, so that large ones take no memory of their own.
class Part {
  public:
    virtual ~Part() = default;

    // False when it isn't there, is damaged, or had enough; and when it is too large, which the archive knows then.
    bool read(Archive& archive, const std::string& path) {
        Held<GsfInput> input(GSF_INPUT(g_object_ref(archive.files.get())));
        for (std::size_t begin = 0; input && begin <= path.size();) {
            const std::size_t end = std::min(path.find('/', begin), path.size());
            if (!GSF_IS_INFILE(input.get())) return false;
            if (end > begin)
                input.reset(gsf_infile_child_by_name(GSF_INFILE(input.get()), path.substr(begin, end - begin).c_str()));
            begin = end + 1;
        }
        if (!input) return false;
        const gsf_off_t size = gsf_input_size(input.get());
        archive.isTooLarge = archive.isTooLarge || size > archive.room;
        archive.room -= size;
        return !archive.isTooLarge && parse(*input);
    }

  protected:
    virtual void begin(std::string_view /*element*/, const Attributes&) {}
    // With the text since the last element began or ended.
    virtual void end(std::string_view /*element*/, std::string& /*text*/) {}
    void stop() { XML_StopParser(parser_, false); }

  private:
    bool parse(GsfInput& input) {
        constexpr gsf_off_t Block = 1 << 16;
        const std::unique_ptr<XML_ParserStruct, void (*)(XML_Parser)> parser(XML_ParserCreate(nullptr), XML_ParserFree);
        parser_ = parser.get();
        XML_SetUserData(parser_, this);
        XML_SetElementHandler(
            parser_,
            [](void* part, const char* name, const char** attributes) {
                static_cast<Part*>(part)->text_.clear();
                if (withoutPrefix(name) == HowToSpeak) static_cast<Part*>(part)->isSpoken_ = true;
                static_cast<Part*>(part)->begin(withoutPrefix(name), Attributes(attributes));
            },
            [](void* part, const char* name) {
                if (withoutPrefix(name) == HowToSpeak) static_cast<Part*>(part)->isSpoken_ = false;
                if (!static_cast<Part*>(part)->isSpoken_)
                    static_cast<Part*>(part)->end(withoutPrefix(name), static_cast<Part*>(part)->text_);
                static_cast<Part*>(part)->text_.clear();
            });
        XML_SetCharacterDataHandler(parser_, [](void* part, const char* text, int size) {
            static_cast<Part*>(part)->text_.append(text, static_cast<std::size_t>(size));
        });
        while (const gsf_off_t rest = gsf_input_remaining(&input)) {
            const auto size = static_cast<std::size_t>(std::min(rest, Block));
            const guint8* bytes = gsf_input_read(&input, size, nullptr);
            if (!bytes || !XML_Parse(parser_, reinterpret_cast<const char*>(bytes), static_cast<int>(size), false) ||
                gsf_input_tell(&input) - XML_GetCurrentByteIndex(parser_) > LongestTag)
                return false;
        }
        return XML_Parse(parser_, nullptr, 0, true) == XML_STATUS_OK;
    }

    // How a text is spoken stands within it and is no part of it.
    static constexpr std::string_view HowToSpeak = "rPh";

    XML_Parser parser_ = nullptr;
    std::string text_;
    bool isSpoken_ = false;
};

class Relationships : public Part {
  public:
    std::map<std::string, std::string, std::less<>> targets;

  private:
    void begin(std::string_view element, const Attributes& attributes) override {
        if (element != "Relationship") return;
        const std::string_view target = attributes["Target"];
        targets.emplace(attributes["Id"], target.starts_with('/') ? std::string(target) : "xl/" + std::string(target));
    }
};

class Contents : public Part {
  public:
    struct Entry {
        std::string name, text;  // the id of a sheet's part, or the cells of a range
    };
    std::vector<Entry> sheets, ranges;
    bool isFrom1904 = false;

  private:
    void begin(std::string_view element, const Attributes& attributes) override {
        if (element == "workbookPr") isFrom1904 = attributes["date1904"] == "1" || attributes["date1904"] == "true";
        if (element == "sheet") sheets.push_back({std::string(attributes["name"]), std::string(attributes["id"])});
        if (element == "definedName") {
            const bool isHidden = attributes["hidden"] == "1" || attributes["name"].starts_with("_xlnm");
            name_ = isHidden ? std::string_view() : attributes["name"];
        }
    }
    void end(std::string_view element, std::string& text) override {
        if (element == "definedName" && !name_.empty()) ranges.push_back({name_, text});
    }

    std::string name_;
};

class Styles : public Part {
  public:
    std::vector<Shows> all;

  private:
    void begin(std::string_view element, const Attributes& attributes) override {
        if (element == "numFmt") own_[attributes.number("numFmtId")] = shownBy(attributes["formatCode"]);
        if (element == "cellXfs") ofCells_ = true;
        if (element != "xf" || !ofCells_) return;
        const std::uint32_t format = attributes.number("numFmtId");
        const auto own = own_.find(format);
        all.push_back(own == own_.end() ? shownByBuiltIn(static_cast<std::uint16_t>(format)) : own->second);
    }
    void end(std::string_view element, std::string&) override {
        if (element == "cellXfs") ofCells_ = false;
    }

    bool ofCells_ = false;
    std::map<std::uint32_t, Shows> own_;
};

// A text can have several runs.
class Texts : public Part {
  public:
    std::vector<std::string> all;

  private:
    void begin(std::string_view element, const Attributes&) override {
        if (element == "si") all.emplace_back();
    }
    void end(std::string_view element, std::string& text) override {
        if (element == "t" && !all.empty()) all.back() += text;
    }
};

// Ends at the first cell that makes no sense, such as one whose text is missing.
class Cells : public Part {
  public:
    Cells(Sheet& sheet, const Styles& styles, const Texts& texts, bool isFrom1904, Archive& archive)
        : sheet_(sheet), styles_(styles), texts_(texts), isFrom1904_(isFrom1904), archive_(archive) {}

  private:
    void begin(std::string_view element, const Attributes& attributes) override {
        if (element == "row") {
            const std::uint32_t number = attributes.number("r");
            row_ = number > 0 ? number - 1 : row_ + 1;
            column_ = 0;
        }
        if (element != "c") return;
        if (const std::string_view place = attributes["r"]; !place.empty()) column_ = columnOf(place);
        kind_ = attributes["t"];
        style_ = attributes.number("s");
        held_.clear();
    }
    void end(std::string_view element, std::string& text) override {
        if (element == "v" || element == "t") held_ += text;
        if (element != "c") return;
        Value value = this->value();
        const auto* const words = std::get_if<std::string>(&value);
        const std::size_t size = isNull(value) ? 0 : sizeof(Sheet::Cell) + (words ? words->size() : 0);
        archive_.isTooLarge = size > archive_.memory;
        if (archive_.isTooLarge) return stop();
        archive_.memory -= size;
        sheet_.set(row_, column_++, std::move(value));
    }

    static std::uint32_t columnOf(std::string_view place) {
        std::uint32_t column = 0;
        for (const char letter : place) {
            if (letter < 'A' || letter > 'Z' || column > MostColumns) break;
            column = column * 26 + static_cast<std::uint32_t>(letter - 'A' + 1);
        }
        return column > 0 ? std::min(column - 1, MostColumns) : 0;
    }

    Value value() {
        if (held_.empty() || kind_ == "e") return {};
        if (kind_ == "s") {
            const auto index = static_cast<std::size_t>(numberIn(held_));
            if (index >= texts_.all.size()) return stop(), Value();
            return texts_.all[index].empty() ? Value() : Value(texts_.all[index]);
        }
        if (kind_ == "str" || kind_ == "inlineStr") return held_;
        if (kind_ == "b") return std::int64_t{held_ == "1" ? -1 : 0};
        if (kind_ == "d") return dateIn(held_);
        double number = 0;
        const auto [end, error] = std::from_chars(held_.data(), held_.data() + held_.size(), number);
        if (error != std::errc() || *end != '\0' || (style_ > 0 && style_ >= styles_.all.size()))
            return stop(), Value();
        return shownAs(style_ < styles_.all.size() ? styles_.all[style_] : Shows::Number, number, isFrom1904_);
    }
    static Value dateIn(std::string_view text) {  // 2025-12-31T00:00:00
        const auto number = [text](std::size_t at, std::size_t size) {
            return static_cast<int>(numberIn(part(text, at, size)));
        };
        return dateOf(number(0, 4), number(5, 2), number(8, 2));
    }

    Sheet& sheet_;
    const Styles& styles_;
    const Texts& texts_;
    const bool isFrom1904_;
    Archive& archive_;
    std::uint32_t row_ = 0xFFFFFFFF, column_ = 0, style_ = 0;
    std::string kind_, held_;
};

// Cells of one sheet, as in 'Plan 2025'!$A$1:$C$9. Other formulas are no tables.
std::optional<Range> rangeOf(const Contents::Entry& entry, const std::vector<Sheet>& sheets) {
    const std::size_t mark = entry.text.rfind('!');
    if (mark == std::string::npos) return {};
    std::string_view name = std::string_view(entry.text).substr(0, mark);
    if (name.size() > 2 && name.front() == '\'') name = name.substr(1, name.size() - 2);
    for (std::size_t i = 0; i < sheets.size(); ++i) {
        if (sheets[i].name() != name) continue;
        auto range = cellsOf(i, std::string_view(entry.text).substr(mark + 1));
        if (range) range->name = entry.name;
        return range;
    }
    return {};
}

}  // namespace

FileResult openExcelXml(std::string_view file) {
    Archive archive(file);
    const auto failed = [&archive](const std::string& text) {
        return platform::fail(archive.isTooLarge
                                  ? "It holds more than fits into memory. If that is right, save its sheets as CSV."
                                  : text);
    };
    Contents contents;
    Relationships parts;
    if (!archive.files || !contents.read(archive, "xl/workbook.xml") ||
        !parts.read(archive, "xl/_rels/workbook.xml.rels"))
        return failed("It is no workbook of Excel. Save it as .xlsx, .xls or CSV.");
    Styles styles;
    Texts texts;
    // Not every workbook has them. Cells that need what is missing or damaged are refused.
    if (!styles.read(archive, "xl/styles.xml")) styles.all.clear();
    if (!texts.read(archive, "xl/sharedStrings.xml")) texts.all.clear();
    Workbook workbook;
    for (const Contents::Entry& entry : contents.sheets) {
        Sheet& sheet = workbook.sheets.emplace_back(entry.name, MostRows, MostColumns);
        const auto path = parts.targets.find(entry.text);
        if (path == parts.targets.end() || path->second.find("worksheets/") == std::string::npos) continue;  // a chart
        if (!Cells(sheet, styles, texts, contents.isFrom1904, archive).read(archive, path->second))
            return failed("Sheet \"" + entry.name + "\" can't be read.");
    }
    for (const Contents::Entry& entry : contents.ranges)
        if (auto range = rangeOf(entry, workbook.sheets)) workbook.ranges.push_back(std::move(*range));
    return tablesOf(std::move(workbook));
}

}  // namespace tables
