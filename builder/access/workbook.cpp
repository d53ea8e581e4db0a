/*
 * Turns the cells of a workbook's sheets into named tables whose rows are read one by one. Cells
 * are gathered with set and put in order by settle, on which the binary searches in row and in
 * rely, so tablesOf settles each sheet before sharing the workbook as const. From there a name
 * listed by names goes to open, which finds its range, cuts it to the sheet and hands out a
 * reader. That reader shares ownership of the workbook, so it may outlive the table file.
 */
#include "builder/access/workbook.h"

#include <algorithm>
#include <charconv>
#include <set>

#include "platform/text/text.h"

namespace tables {

Date dateOfCell(std::int64_t day) {
    // The numbering counts a day 60 that the calendar lacks, so days before it are moved up by
    // one: 59 becomes 28 February 1900 and 61 becomes 1 March.
    constexpr std::int64_t DayOf1970 = 25569, DayThatNeverWas = 60;  // 29 February 1900
    return dateOfDay(day - DayOf1970 + (day < DayThatNeverWas ? 1 : 0));
}

namespace {

std::pair<std::uint32_t, std::uint32_t> placeOf(const Sheet::Cell& cell) {
    return {cell.row, cell.column};
}

}  // namespace

void Sheet::set(std::uint32_t row, std::uint32_t column, Value value) {
    if (row >= mostRows_ || column >= mostColumns_ || isNull(value)) return;
    // Stays true only while places strictly ascend by row, then column. A second value for the
    // last place also clears it, so that settle removes the duplicate.
    isSettled_ = isSettled_ && (cells_.empty() || placeOf(cells_.back()) < std::pair(row, column));
    cells_.push_back({row, column, std::move(value)});
    rows_ = std::max(rows_, row + 1);
    columns_ = std::max(columns_, column + 1);
}

void Sheet::settle() {
    if (std::exchange(isSettled_, true)) return;
    // Must be stable: cells of the same place have to keep the order in which they were set, as
    // the last one wins below.
    std::ranges::stable_sort(cells_, {}, placeOf);
    // Going backwards, unique keeps the last value set for a place and gathers the survivors at
    // the end of the vector; kept.base() is the first of them, and everything before it is erased.
    // Of A1 = 1 and then A1 = 2, the 2 stays.
    const auto kept = std::unique(cells_.rbegin(), cells_.rend(),
                                  [](const Cell& a, const Cell& b) { return placeOf(a) == placeOf(b); });
    cells_.erase(cells_.begin(), kept.base());
}

Sheet::Row Sheet::row(std::uint32_t row) const {
    return std::ranges::equal_range(cells_, row, {}, &Cell::row);
}

const Value& Sheet::in(Row row, std::uint32_t column) {
    static const Value Nothing;
    if (row.empty() || column < row.front().column) return Nothing;
    // Most rows have no gaps.
    const std::size_t place = column - row.front().column;
    // In a row filled from B to D, column D (3) is at place 3 - 1 = 2. After a gap that place
    // holds a later column or lies past the end, and the binary search decides.
    if (place < row.size() && row[static_cast<std::ptrdiff_t>(place)].column == column)
        return row[static_cast<std::ptrdiff_t>(place)].value;
    const auto cell = std::ranges::lower_bound(row, column, {}, &Cell::column);
    return cell != row.end() && cell->column == column ? cell->value : Nothing;
}

namespace {

// A cell as people write it, "B7" or "$B$7"; without a row the whole column.
struct Place {
    std::uint32_t row = 0, column = 0;
    bool hasRow = false;
};

// Takes what it has read off the front of text, so the caller can go on behind it and see what is
// left. Empty if there is no column letter.
std::optional<Place> readPlace(std::string_view& text) {
    Place place;
    std::uint32_t column = 0;
    if (text.starts_with('$')) text.remove_prefix(1);
    while (!text.empty() && std::isalpha(static_cast<unsigned char>(text[0])) && column < 1000) {
        // Letters are digits from 1 to 26: "AB" is 1 * 26 + 2 = 28, column 27 counted from 0. The
        // limit of 1000 in the loop keeps long words from overflowing.
        column = column * 26 + static_cast<std::uint32_t>(std::toupper(text[0]) - 'A' + 1);
        text.remove_prefix(1);
    }
    if (column == 0) return {};
    place.column = column - 1;
    if (text.starts_with('$')) text.remove_prefix(1);
    const auto [end, error] = std::from_chars(text.begin(), text.end(), place.row);
    // Row 0 or a number too large for the type is not consumed; the digits stay in text, and
    // cellsOf refuses them.
    if (error == std::errc{} && place.row > 0) {
        --place.row;
        place.hasRow = true;
        text.remove_prefix(static_cast<std::size_t>(end - text.begin()));
    }
    return place;
}

std::string_view withoutFrame(std::string_view name, char first, char last) {
    return name.size() > 2 && name.front() == first && name.back() == last ? name.substr(1, name.size() - 2) : name;
}

std::string letterOf(std::uint32_t column) {
    std::string letters(1, static_cast<char>('A' + column % 26));
    // The inverse of readPlace. There is no letter for zero, hence the - 1: column 27 gives B,
    // then 27 / 26 - 1 = 0 gives A, together "AB".
    return column < 26 ? letters : letterOf(column / 26 - 1) + letters;
}

// Reports have titles above their table: it begins with the first row in which most columns are filled. Empty when
// that is the first one, and where all that is looked at is empty.
std::string cellsBelowTitles(const Sheet& sheet) {
    constexpr std::uint32_t MostTitles = 50;
    struct Filled {
        std::uint32_t count = 0, first = 0, last = 0;
    };
    std::vector<Filled> rows(std::min(sheet.rows(), MostTitles));
    for (std::uint32_t row = 0; row < rows.size(); ++row)
        if (const Sheet::Row cells = sheet.row(row); !cells.empty())
            rows[row] = {static_cast<std::uint32_t>(cells.size()), cells.front().column, cells.back().column};
    // Needs at least one row, since the maximum of an empty vector can't be dereferenced; names
    // asks only for sheets that have rows.
    const std::uint32_t most = std::ranges::max_element(rows, {}, &Filled::count)->count;
    // With 1, 0, 4 and 5 filled cells the most is 5, and the third row is the first to pass, as 2
    // * 4 > 5. If all rows are empty, 0 > 0 finds none.
    const auto heading = std::ranges::find_if(rows, [most](const Filled& row) { return 2 * row.count > most; });
    if (heading == rows.begin() || heading == rows.end()) return {};
    // A column may lack its heading.
    const Filled& data = heading + 1 == rows.end() || heading[1].count == 0 ? *heading : heading[1];
    // Only the first corner gets a row, as in "A3:E", which cellsOf reads as open to the bottom,
    // so rows below the heading are all included.
    return letterOf(std::min(heading->first, data.first)) + std::to_string(heading - rows.begin() + 1) + ":" +
           letterOf(std::max(heading->last, data.last));
}

// Reads one range of a settled sheet from top to bottom. The range must already be cut to the
// sheet, since readFields makes a field for each of its columns.
class SheetTable : public TableRows {
  public:
    SheetTable(std::shared_ptr<const Workbook> workbook, const Range& range, Headings headings)
        : workbook_(std::move(workbook)), sheet_(workbook_->sheets[range.sheet]), range_(range), row_(range.firstRow) {
        readFields(headings);
    }

    Result<bool> next() override {
        if (row_ > range_.lastRow) return false;
        current_ = sheet_.row(row_++);
        return true;
    }
    // In a column with several kinds of cells each is what it is: a number that became a text would be read by the
    // source's separators, 12.5 as 125.
    Value value(std::size_t field) override {
        return Sheet::in(current_, range_.firstColumn + static_cast<std::uint32_t>(field));
    }
    std::size_t filled() override {
        // Counts fields up to the last filled one, gaps included: in a range from B to D with C
        // filled last it is 3 - 1 = 2. The maximum below keeps the unsigned difference from
        // wrapping when the row is empty or ends left of the range.
        const std::uint32_t end = current_.empty() ? 0 : std::min(current_.back().column, range_.lastColumn) + 1;
        return std::max(end, range_.firstColumn) - range_.firstColumn;
    }
    Result<bool> hasSeveralRows() override { return range_.lastRow > range_.firstRow; }

  private:
    void readFields(Headings headings) {
        std::set<std::string> known;
        const Sheet::Row first = sheet_.row(row_);
        for (std::uint32_t column = range_.firstColumn; column <= range_.lastColumn; ++column) {
            const std::string number = std::to_string(column - range_.firstColumn + 1);
            std::string name = headings == Headings::InFile ? textOf(Sheet::in(first, column)) : std::string();
            if (name.empty()) name = "F" + number;
            // A repeated name gets its column's number within the range: two columns "Name" become
            // "Name" and "Name2".
            if (!known.insert(name).second) known.insert(name += number);
            fields_.push_back(std::move(name));
        }
        // The headings are not data, so next starts below them.
        if (headings == Headings::InFile) ++row_;
    }

    // Must be declared before sheet_, which is initialized through it and refers into the workbook
    // it keeps alive.
    std::shared_ptr<const Workbook> workbook_;
    const Sheet& sheet_;
    Range range_;
    std::uint32_t row_;
    Sheet::Row current_;
};

class Tables : public TableFile {
  public:
    explicit Tables(Workbook workbook) : workbook_(std::make_shared<Workbook>(std::move(workbook))) {}

    Result<std::vector<std::string>> names() override {
        std::vector<std::string> names;
        for (const Sheet& sheet : workbook_->sheets)
            if (sheet.rows() > 0) names.push_back(sheet.name() + workbook_->sheetMark + cellsBelowTitles(sheet));
        for (const Range& range : workbook_->ranges) names.push_back(range.name);
        std::ranges::sort(names, [](const std::string& a, const std::string& b) {
            // Names that differ only in case are ordered by their bytes, so the order doesn't
            // depend on that of the sheets.
            const int order = platform::compareIgnoringCase(a, b);
            return order != 0 ? order < 0 : a < b;
        });
        return names;
    }

    Result<std::unique_ptr<TableRows>> open(const std::string& name, Headings headings) override {
        // Brackets come off first, so quotes inside them are removed too: "['Costs']" becomes
        // "Costs".
        auto range = find(withoutFrame(withoutFrame(name, '[', ']'), '\'', '\''));
        if (!range) return platform::fail("There is no table \"" + name + "\" in the spreadsheet.");
        // Whole rows and columns end with the sheet.
        const Sheet& sheet = workbook_->sheets[range->sheet];
        if (sheet.rows() == 0 || sheet.columns() == 0) return platform::fail("The sheet is empty.");
        // The check above keeps rows() - 1 from wrapping. In a sheet of 10 rows an open end
        // becomes row 9, while a range that starts below the sheet keeps its first row, which is
        // empty, instead of ending before it begins.
        range->lastRow = std::min(range->lastRow, std::max(sheet.rows() - 1, range->firstRow));
        range->lastColumn = std::min(range->lastColumn, std::max(sheet.columns() - 1, range->firstColumn));
        return std::make_unique<SheetTable>(workbook_, *range, headings);
    }

  private:
    // Named ranges take precedence over sheets; one that is inverted or points to no sheet is
    // passed over. For a sheet, what follows its name and mark is read as cells, and nothing there
    // means the whole sheet.
    std::optional<Range> find(std::string_view name) const {
        for (const Range& range : workbook_->ranges)
            if (platform::equalIgnoringCase(range.name, name) && range.sheet < workbook_->sheets.size() &&
                range.firstRow <= range.lastRow && range.firstColumn <= range.lastColumn)
                return range;
        for (std::size_t i = 0; i < workbook_->sheets.size(); ++i) {
            const std::string start = workbook_->sheets[i].name() + workbook_->sheetMark;
            if (platform::equalIgnoringCase(name.substr(0, start.size()), start))
                return cellsOf(i, name.substr(start.size()));
        }
        return {};
    }

    std::shared_ptr<const Workbook> workbook_;
};

}  // namespace

std::optional<Range> cellsOf(std::size_t sheet, std::string_view cells) {
    constexpr std::uint32_t Last = 0xFFFFFF;
    Range range{{}, sheet, 0, 0, Last, Last};
    if (cells.empty()) return range;
    const auto first = readPlace(cells);
    while (!cells.empty() && (cells[0] == ':' || cells[0] == '.')) cells.remove_prefix(1);
    const auto last = cells.empty() ? first : readPlace(cells);
    // Anything left behind the second place refuses the whole text, as in "A1:B2:C3".
    if (!first || !last || !cells.empty()) return {};
    // Corners may come in any order: "D9:B2" is the same as "B2:D9". Without a row in the last
    // place the range runs to the end, so "A3:E" covers row 2, counted from 0, up to Last, which
    // open cuts to the sheet.
    range.firstRow = last->hasRow ? std::min(first->row, last->row) : first->row;
    range.lastRow = last->hasRow ? std::max(first->row, last->row) : Last;
    range.firstColumn = std::min(first->column, last->column);
    range.lastColumn = std::max(first->column, last->column);
    return range;
}

std::unique_ptr<TableFile> tablesOf(Workbook workbook) {
    // Has to happen here, while the sheets can still be changed; Tables holds them as const.
    for (Sheet& sheet : workbook.sheets) sheet.settle();
    return std::make_unique<Tables>(std::move(workbook));
}

}  // namespace tables
