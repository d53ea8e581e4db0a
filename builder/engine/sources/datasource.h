// Reading a query's data source, of whatever kind: open it, take row after row, read values, close it. One source is
// open at a time.
//
//     if (Outcome error = OpenDataSource(QueryGetPath(query), query); error != MessageId::None) return error;
//     const ColumnReader revenue = columnReader(column);          // resolved once
//     while (GetSourceRow(query, newRecord, error)) sum += revenue.number(status);
//     CloseDataSource(query);
//
// Loops over millions of rows take them by blocks from openSource() (read/sourcesession.h).
#pragma once

#include "builder/engine/model/source.h"
#include "builder/engine/sources/read/sourcesession.h"

namespace engine {

enum class Processes : bool { One, AsQuerySays };  // whether a child process may read the source
enum class RecordRows : bool { One, TimeArray };   // what a record with a time array gives

// Closes a source that is still open. An empty path means the query's own.
Outcome OpenDataSource(std::string_view path, Ref<Query> query, Processes processes = Processes::One,
                       RecordRows rows = RecordRows::TimeArray);
// False at the end, or with an error. `newRecord`: the row isn't one more of a record with a time array.
bool GetSourceRow(Ref<Query> query, bool& newRecord, Outcome& error);
Outcome CloseDataSource(Ref<Query> query);

// For those who change double quotes of a source's values to single ones: closing the source tells the user once.
void quotesChanged();

// The open source; without one it has no rows.
SourceSession& openSource();

// The values of a column in the open source. Numbers are multiplied by ten to its input scale less its scale.
SlotPlace slotOf(Ref<Column> column);
inline ColumnReader columnReader(Ref<Column> column) {
    return {openSource(), slotOf(column)};
}

// Values of the current row by their place, for a single look.
std::int16_t GetSlotShort(const SlotPlace& place, Outcome& error, Status& status);
std::int32_t GetSlotLong(const SlotPlace& place, Outcome& error, Status& status);
double GetSlotBigFloat(const SlotPlace& place, Outcome& error, Status& status);
std::uint32_t GetSlotDate(const SlotPlace& place, Outcome& error, Status& status);  // YYYYMMDD
// `truncated`: blanks were cut from its end, or it was longer than `longest` bytes.
std::string GetSlotAsciiValue(const SlotPlace& place, Outcome& error, Status& status, bool& truncated,
                              std::size_t longest = LongestText - 1);

// A test build reads only so many rows of each source.
void SetTestBuildRecNumber(std::uint32_t rows);
void UnSetTestBuildRecNumber();
std::uint32_t GetTestBuildRecNumber();  // the number that was set last, also when it holds no more
std::uint32_t testBuildRows();          // the limit that holds; 0 when there is none

// What readers need to know of a query.
SourceSpec sourceSpec(std::string_view path, Ref<Query> query, RecordRows rows);
// Opens a file with `open`, and again as long as it can't be opened and the user says so.
Outcome openAsking(const std::string& path, const std::function<Outcome()>& open);

}  // namespace engine
