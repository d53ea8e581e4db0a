/*
 * Copies the rows that a query's source delivers into CSV files while they are read.
 * StartSourceExtract hangs a SourceExtract on the session's open source as a watcher, which writes
 * the rows of a block when it is called; with no directory set it does nothing. The extract keeps
 * the places of its columns and the line of names, which opens each file. When a file can't be
 * opened, the extract ends without telling the source.
 */
#include "builder/engine/sources/extract.h"

#include <algorithm>

#include "builder/engine/session/family.h"
#include "builder/language/preferences.h"
#include "builder/language/strings.h"

namespace engine {
namespace {

std::string& extractDirectory() {
    static std::string directory;
    return directory;
}

const FamilyRow preferences{{.start = [] {
    SetExtractDirectory(language::GetPrefStructPtr()->dumpCsvPath);
    return MessageId::None;
}}};

// A value such as 5" disk, blue is written as '5" disk, blue'; without the comma it would stand
// bare, because its quote isn't at the start.
void appendField(std::string& line, std::string_view value) {
    const bool quoted = value.starts_with('"') || value.starts_with('\'') || value.find(',') != value.npos;
    if (!quoted) {
        line += value;
        return;
    }
    const bool holdsDouble = value.find('"') != value.npos;
    const char quote = holdsDouble ? '\'' : '"';
    line += quote;
    // Taken behind the opening quote, so that the replacement below changes neither that quote nor
    // the fields before it.
    const std::size_t start = line.size();
    line += value;
    if (holdsDouble) std::replace(line.begin() + static_cast<std::ptrdiff_t>(start), line.end(), '\'', '"');
    line += quote;
}

}  // namespace

void SetExtractDirectory(std::string_view directory) {
    extractDirectory() = directory;
    if (!directory.empty()) language::EnsureTrailingSeparator(extractDirectory());
}

void StartSourceExtract(Ref<Query> query) {
    if (extractDirectory().empty()) return;
    auto extract = std::make_shared<SourceExtract>(extractDirectory() + cleanFileName(QueryGetName(query)), query);
    openSource().watchNext([extract](const SourceSession& source) { extract->write(source); });
}

SourceExtract::SourceExtract(std::string base, Ref<Query> query, std::uint64_t longestFile)
    : base_(std::move(base)), longestFile_(longestFile) {
    for (Ref<Column> column; (column = QueryNextColumn(query, column));) {
        // Skipped in places_ and names_ alike, which keeps the names above their values.
        if (ColumnExpVal(column)) continue;
        places_.push_back({.slot = static_cast<int>(ColumnOffset(column)), .width = ColumnSourceSize(column)});
        if (places_.size() > 1) names_ += ',';
        appendField(names_, ColumnGetOrgName(column));
    }
    openNext();
}

void SourceExtract::openNext() {
    // The first file has no number, the second gets ".1".
    const std::string number = sequence_ ? "." + std::to_string(sequence_) : "";
    ++sequence_;
    bytes_ = 0;
    if (openForWriting(base_ + number + ".csv", "w", file_) != MessageId::None)
        file_.reset();
    else
        writeLine(names_);
}

void SourceExtract::writeLine(std::string line) {
    line += '\n';
    std::fwrite(line.data(), 1, line.size(), file_.get());
    bytes_ += line.size();
}

void SourceExtract::write(const SourceSession& source) {
    std::vector<ColumnReader> columns;
    for (const SlotPlace& place : places_) columns.emplace_back(source, place);
    // file_ is tested for each row because openNext can lose it in the middle of a block.
    for (std::size_t row = 0; file_ && row < source.block().rows(); ++row) {
        std::string line;
        for (const ColumnReader& column : columns) {
            Status status;
            if (&column != columns.data()) line += ',';
            appendField(line, column.text(row, 0, status));
        }
        writeLine(std::move(line));
        // Tested after the row, so a row is never split and a file passes the limit by one row at
        // most.
        if (bytes_ > longestFile_) openNext();
    }
}

}  // namespace engine
