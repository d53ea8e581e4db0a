/*
 * Walks several ranges side by side. open() puts each on its first row, so the first next() moves
 * nothing; later ones call step() for the next cells and, once all bodies are exhausted,
 * nextRows() for their next rows. Headers keep their row and start over at its end.
 */
#include "builder/access/crosstab.h"

#include <algorithm>

namespace tables {

Result<std::unique_ptr<TableRows>> Crosstab::open(TableFile& file, const std::vector<std::string>& names) {
    auto crosstab = std::make_unique<Crosstab>();
    for (const std::string& name : names) {
        auto rows = TRY(file.open(name, Headings::None));
        const auto several = rows->hasSeveralRows();
        // A range that can't tell its number of rows counts as a body.
        const bool isHeader = several && !*several;
        TRY(rows->next());
        crosstab->ranges_.push_back({std::move(rows), isHeader, 0, isHeader});
        crosstab->fields_.push_back(name);
    }
    // Without a body there would be no end.
    if (!crosstab->ranges_.empty() && std::ranges::all_of(crosstab->ranges_, &Range::isHeader))
        crosstab->ranges_.back().isHeader = crosstab->ranges_.back().isExhausted = false;
    return crosstab;
}

// Every range gives its next cell. True when all bodies have come to the end of their rows.
bool Crosstab::step() {
    bool isComplete = false;
    for (Range& range : ranges_) {
        const std::size_t cells = range.rows->fields().size();
        // Bodies of 2 and 4 cells give four rows, the shorter one repeating its second cell in the
        // last two.
        if (++range.position < cells) continue;
        if (range.isHeader) {
            range.position = 0;
            continue;
        }
        range.isExhausted = true;
        if (std::ranges::all_of(ranges_, &Range::isExhausted))
            isComplete = true;
        else
            --range.position;  // goes on with its last cell
    }
    return isComplete;
}

Result<bool> Crosstab::nextRows() {
    bool more = true;
    for (Range& range : ranges_) {
        if (range.isHeader) continue;
        const auto moved = TRY(range.rows->next());
        more = more && moved;
        range.isExhausted = false;
        range.position = 0;
    }
    // The first body to run out of rows ends the whole.
    return more;
}

Result<bool> Crosstab::next() {
    if (isFirst_) {
        isFirst_ = false;
        return !ranges_.empty();
    }
    return step() ? nextRows() : Result<bool>(true);
}

Value Crosstab::value(std::size_t field) {
    Range& range = ranges_[field];
    return range.rows->value(range.position);
}

}  // namespace tables
