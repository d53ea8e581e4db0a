/*
 * Turns the rows of one open source into texts, a stretch at a time. A read asks for rows from the
 * place next on; reach makes sure that the block in hand covers that place, and valueOf makes one
 * text per column of each row taken. Blocks are taken in forward order only, so going back, or
 * finding that another source was opened meanwhile, means opening again and passing over blocks
 * from row 0. Only next carries the place across such a reopening.
 */
#include "builder/modelaccess/sourcerows.h"

#include <algorithm>
#include <cstdio>

#include "builder/engine/sources/datasource.h"
#include "builder/modelaccess/operation.h"
#include "platform/text/text.h"

namespace modelaccess {
namespace {

using engine::Column;
using engine::Ref;

constexpr std::size_t LongestShown = 255;

// Goes by the order of the enumerators: those from Int16 to Float64 count as numbers.
bool isNumber(Ref<Column> column) {
    return column->storage >= ColumnStorage::Int16 && column->storage <= ColumnStorage::Float64;
}

// A floating point column may not tell its decimals.
unsigned decimalsOf(Ref<Column> column) {
    // Nine decimals are printed and the zeros then dropped: 2.5 becomes 2.500000000, then 2.5
    // again.
    constexpr unsigned Most = 9;
    return column->decimals == 0 && column->storage == ColumnStorage::Float64 ? Most : column->decimals;
}

std::string withoutZeros(std::string text) {
    // Without a point the zeros belong to the number: 100 stays 100, while 3.00 becomes "3." and
    // then 3.
    if (text.find('.') == text.npos) return text;
    text.erase(text.find_last_not_of('0') + 1);
    if (text.ends_with('.')) text.pop_back();
    return text;
}

std::string numberText(double value, unsigned decimals) {
    // The largest double has 309 digits before the point, so sign, point and nine decimals still
    // fit.
    char text[512];
    std::snprintf(text, sizeof text, "%.*f", static_cast<int>(decimals), value);
    return withoutZeros(text);
}

}  // namespace

struct SourceRows::State {
    State(const LwDataSource& source, const std::string& path) : source(source), path(path) {
        for (const LwColumn& column : source.columns()) columns.push_back(column);
        open();
    }
    ~State() {
        // A source that was opened later has another serial and stays open.
        if (isOpen()) engine::openSource().close();
    }

    // Another one may have been opened since.
    bool isOpen() const { return engine::openSource().isOpen() && engine::openSource().serial() == serial; }

    void open() {
        requireFree();
        const Ref<engine::Query> query = recordOf<engine::Query>(source);
        check(engine::OpenDataSource(path, query, engine::Processes::One, engine::RecordRows::One));
        serial = engine::openSource().serial();
        blockBegin = blockEnd = 0;
        readers.clear();
        for (const LwColumn& column : columns) {
            const Ref<Column> record = recordOf<Column>(column);
            readers.push_back({engine::columnReader(record), isNumber(record), decimalsOf(record)});
        }
    }

    // Takes blocks until one has the next row. Databases give more rows at a time than they are asked for. False at
    // the end.
    bool reach(std::size_t rows) {
        if (!isOpen() || next < blockBegin) open();
        while (next >= blockEnd) {
            // Rows before next are passed over in blocks of at most 1024: to get from 0 to 2500 it
            // asks for 1024, 1024 and 452, then for the rows that are wanted.
            const std::size_t skipped = next - blockEnd;
            check(engine::openSource().nextBlock({.rows = std::min(skipped != 0 ? skipped : rows, MostAtOnce)}));
            blockBegin = blockEnd;
            blockEnd += engine::openSource().block().rows();
            if (blockBegin == blockEnd) return false;
        }
        return true;
    }

    std::string valueOf(const auto& value, std::size_t row) const {
        engine::Status status = engine::Status::Ok;
        if (!value.isNumber)
            return std::string(platform::cutAtCharacter(value.reader.text(row, 0, status), LongestShown));
        const double number = value.reader.number(row, 0, status);
        return status == engine::Status::Ok ? numberText(number, value.decimals) : std::string();
    }

    static constexpr std::size_t MostAtOnce = 1024;
    struct Value {
        engine::ColumnReader reader;
        bool isNumber;
        unsigned decimals;
    };

    LwDataSource source;
    std::string path;
    std::vector<LwColumn> columns;
    std::vector<Value> readers;
    std::uint64_t serial = 0;
    std::size_t blockBegin = 0, blockEnd = 0;  // the rows that the open source gave last
    std::size_t first = 0, next = 0;
    // Row after row, one text for each column.
    std::vector<std::string> texts;
    std::size_t count = 0;
};

SourceRows::SourceRows(const LwDataSource& source, const std::string& path)
    : state_(std::make_unique<State>(source, path)) {}
SourceRows::~SourceRows() = default;

const std::vector<LwColumn>& SourceRows::columns() const {
    return state_->columns;
}
std::optional<std::size_t> SourceRows::indexOf(const LwColumn& column) const {
    const auto found = std::ranges::find(state_->columns, column);
    if (found == state_->columns.end()) return {};
    return static_cast<std::size_t>(found - state_->columns.begin());
}

bool SourceRows::read(std::size_t rows) {
    State& state = *state_;
    state.texts.clear();
    state.count = 0;
    state.first = state.next;
    // A block may end before the wanted rows do, or hold more: of 250 rows given for 100, the
    // other 150 serve the next read.
    while (state.count < rows && state.reach(rows - state.count)) {
        const std::size_t end = std::min(state.blockEnd, state.next + rows - state.count);
        state.count += end - state.next;
        for (; state.next < end; ++state.next)
            for (const State::Value& value : state.readers)
                state.texts.push_back(state.valueOf(value, state.next - state.blockBegin));
    }
    return state.count != 0;
}

// Only notes the place; the next read opens again or skips as needed, so errors come up there.
void SourceRows::seek(std::size_t row) {
    state_->next = row;
}

std::size_t SourceRows::first() const {
    return state_->first;
}
std::size_t SourceRows::count() const {
    return state_->count;
}
std::string_view SourceRows::text(std::size_t row, std::size_t column) const {
    return state_->texts.at(row * state_->columns.size() + column);
}

}  // namespace modelaccess
