/*
 * Keeps one entry for each pair of column and kind, holding the first value and row, and turns the
 * entries into log lines at the end.
 */
#include "builder/engine/build/oddvalues.h"

#include <algorithm>

#include "platform/text/text.h"

namespace engine {

void OddValues::add(Ref<Column> column, MessageId kind, std::uint32_t row, std::string_view value) {
    const auto same = [&](const Entry& entry) { return entry.column == column && entry.kind == kind; };
    const auto known = std::ranges::find_if(entries_, same);
    if (known == entries_.end()) {
        constexpr std::size_t LongestShown = 60;
        // The value is cut to 60 for the log. Rows 5, 5 and 9 give row 5, last 9 and count 2: only
        // the last row is remembered, so repeats are recognized when they follow each other.
        entries_.push_back({column, kind, std::string(platform::cutAtCharacter(value, LongestShown)), row, row, 1});
    } else if (known->last != row) {
        known->last = row;
        ++known->count;
    }
}

std::uint32_t OddValues::count() const {
    std::uint32_t count = 0;
    for (const Entry& entry : entries_) count += entry.count;
    return count;
}

std::vector<std::string> OddValues::lines() const {
    std::vector<std::string> lines;
    for (const Entry& entry : entries_)
        lines.push_back(language::Message(entry.kind, entry.count, ColumnGetName(entry.column),
                                          QueryGetName(ColumnQuery(entry.column)), entry.value, entry.row)
                            .text);
    return lines;
}

}  // namespace engine
