/*
 * Works out for a crosstab which conditions hold for entire rows and columns, and on request
 * returns the cell values too. run() reads the request into parts, gets the cells in blocks or row
 * by row, and narrows the masks of a row and a column with each cell. The driver's zero check and
 * the shares of a total then set single bits before give() copies the outcome. Queries hand the
 * driver addresses that it may fill only at a flush, so those values must stay in place until
 * then. The exported functions offer each call to the driver first and calculate here only when it
 * gives no answer.
 */
#include "dataserver/api/filterquery.h"

#include <algorithm>
#include <numeric>

#include "dataserver/api/allocated.h"
#include "dataserver/api/call.h"
#include "dataserver/api/qmds.h"
#include "dataserver/util/configuration.h"
#include "platform/stream/stream.h"

namespace qmds::api {

namespace {

using Bytes = std::span<const std::uint8_t>;

// Bit 0 of a mask says that a row or column is empty. judgeRow() clears this bit from the filter's
// own result and sets it by isEmpty().
constexpr std::uint32_t EmptyBit = 1;

// The program with an end, as readers need it.
std::vector<std::uint8_t> ended(std::initializer_list<Bytes> parts) {
    std::vector<std::uint8_t> program;
    for (const auto part : parts) program.insert(program.end(), part.begin(), part.end());
    program.push_back(static_cast<std::uint8_t>(Opcode::End));
    return program;
}

}  // namespace

// Collects the ids of the Domain instructions. Any other instruction makes the part not plain, and
// its cells then need a calculated program instead of a simple query.
Result<> FilterQuery::readPart(Bytes bytes, Part& part) const {
    const auto program = ended({bytes});
    ProgramReader reader(program, Kind::CalculatedQuery);
    while (reader.next()) {
        const auto& instruction = reader.instruction();
        if (instruction.opcode == Opcode::End) break;
        if (instruction.opcode == Opcode::Domain)
            part.ids.push_back(instruction.numbers[0]);
        else
            part.plain = false;
    }
    // Cuts the part before its first End, so that programOf() can join parts without an End in the
    // middle. Of 10 bytes without an End all 10 stay, since the added one stands at position 10;
    // with an End at position 6 only 6 stay.
    part.bytes = bytes.first(std::min<std::size_t>(bytes.size(), reader.instruction().position));
    return resultOf(reader.error());
}

// A part reaches up to the next one.
Result<> FilterQuery::readAxis(const QmdsFilterAxis* axis, std::vector<Part>& parts) const {
    // A null axis is refused, while an axis without members may have a null member list. A null
    // program counts as empty, whatever its length says.
    if (axis == nullptr || (axis->count > 0 && axis->members == nullptr)) return fail(Error::InvalidArgument);
    const std::span members(axis->members, axis->count);
    const Bytes program(axis->program, axis->program == nullptr ? 0 : axis->length);
    // The program's size closes the last part. With offsets 0, 20, -1 and 8 in a program of 30
    // bytes the sorted begins are 0, 8, 20 and 30, so the second member gets bytes 20 to 30 and
    // the last one 8 to 20.
    std::vector<std::size_t> begins{program.size()};
    for (const auto& member : members)
        if (member.offset >= 0) begins.push_back(static_cast<std::size_t>(member.offset));
    std::sort(begins.begin(), begins.end());
    if (begins.back() > program.size()) return fail(Error::InvalidArgument);
    parts.resize(members.size());
    for (std::size_t i = 0; i < members.size(); ++i) {
        // A negative offset marks a member that stays: it has no program, its cells are neither
        // asked for nor judged, and give() returns 0 as its mask.
        parts[i].stays = members[i].offset < 0;
        if (parts[i].stays) continue;
        const auto begin = static_cast<std::size_t>(members[i].offset);
        // upper_bound passes over equal begins, so members with the same offset share the same
        // bytes instead of one of them getting an empty part.
        const auto next = std::upper_bound(begins.begin(), begins.end(), begin);
        const auto end = next == begins.end() ? program.size() : *next;
        TRY(readPart(program.subspan(begin, end - begin), parts[i]));
    }
    return {};
}

Result<> FilterQuery::readParameters() {
    if (request_.parameters == nullptr) return {};
    constexpr std::uint8_t grammar = 22;
    constexpr unsigned conditionFollows = 12, operationFollows = 13, end = 201;
    auto stream = platform::StreamReader::fromPointer(request_.parameters);
    if (stream.checkHeader(grammar, 1) != platform::StreamStatus::Ok) return fail(Error::StreamDamaged);
    // The condition outlives its token: each operation belongs to the last condition read, or to 0
    // if none came before it.
    std::uint32_t condition = 0;
    for (;;) {
        const unsigned token = stream.getToken();
        std::uint32_t operation = 0, percent = 0;
        if (token == end) return {};
        if (token == conditionFollows && stream.getUnsigned(condition) != platform::StreamStatus::Ok)
            return fail(Error::StreamDamaged);
        if (token == operationFollows) {
            // The condition becomes a bit position in a 32-bit mask, so an operation for a
            // condition above 31 is refused. Of the operations only TopSum is kept, as a share for
            // markSurplus().
            if (stream.getUnsigned(operation) != platform::StreamStatus::Ok ||
                stream.getUnsigned(percent) != platform::StreamStatus::Ok || condition > 31)
                return fail(Error::StreamDamaged);
            if (Opcode(operation) == Opcode::TopSum) shares_.push_back({condition, percent});
        }
        if (stream.skipToToken() == platform::StreamTag::None) return fail(Error::StreamDamaged);
    }
}

Result<> FilterQuery::readOptions() {
    if (request_.options == nullptr) return {};
    constexpr std::uint8_t grammar = 25;
    constexpr unsigned masksOnly = 1, end = 201;
    std::uint32_t* const empties[] = {&empties_.divisionByZero, &empties_.missing, &empties_.overflow, &empties_.zero};
    constexpr unsigned firstEmpty = 2;
    auto stream = platform::StreamReader::fromPointer(request_.options);
    if (stream.checkHeader(grammar, 1) != platform::StreamStatus::Ok) return fail(Error::StreamDamaged);
    for (;;) {
        const unsigned token = stream.getToken();
        if (token == end) return {};
        bool isSet = false;
        if (stream.getBool(isSet) != platform::StreamStatus::Ok) return fail(Error::StreamDamaged);
        if (token == masksOnly) masksOnly_ = isSet;
        // Tokens from firstEmpty on choose an entry of empties by their distance: token 4 gives
        // index 2, overflow. Other tokens still have their bool read, but it changes nothing.
        if (token >= firstEmpty && token - firstEmpty < std::size(empties)) *empties[token - firstEmpty] = isSet;
        if (stream.skipToToken() == platform::StreamTag::None) return fail(Error::StreamDamaged);
    }
}

std::optional<Program> FilterQuery::programOf(const Part& row, const Part& column) const {
    constexpr std::uint8_t query[] = {static_cast<std::uint8_t>(Opcode::Query)};
    // Parts that hold only ids need a Query instruction at the end to become a program. A part
    // with other instructions is taken to bring its own.
    const bool asks = !prefix_.plain || !row.plain || !column.plain;
    const auto bytes = ended({prefix_.bytes, row.bytes, column.bytes, Bytes(query).first(asks ? 0 : 1)});
    auto program = Program::decode(bytes, Kind::CalculatedQuery);
    return program ? std::optional(std::move(*program)) : std::nullopt;
}

// What a cell's program calculates from, in the driver's hands until the row is flushed.
struct FilterQuery::Expression {
    std::size_t column;
    Program program;
    // Starts as errors, so an operand that askOperands() passes over is calculated as an error.
    // The size comes from program, which must therefore be declared before this member.
    std::vector<QmdsValue> operands = std::vector(program.operands().size(), QmdsValue::absent(State::Error));
};

// Takes the ids by value, since the list must end with 0. The answer may reach value only when the
// queries are flushed.
QmdsStatus FilterQuery::ask(std::vector<QmdsId> ids, QmdsValue& value) const {
    ids.push_back(0);
    return qmdsQuery(connection_.number, ids.data(), &value);
}

QmdsStatus FilterQuery::askOperands(Expression& expression) const {
    for (std::size_t i = 0; i < expression.operands.size(); ++i) {
        const Operand& operand = expression.program.operands()[i];
        std::vector<QmdsId> ids;
        for (const auto& part : operand.domain)
            if (part.opcode == Opcode::Domain) ids.push_back(part.id);
        // Only a query whose domain consists of single categories can be asked. If a domain of
        // three parts yields two ids, the operand is skipped and stays an error.
        if (operand.opcode != Opcode::Query || ids.size() != operand.domain.size()) continue;
        if (const auto status = ask(std::move(ids), expression.operands[i])) return status;
    }
    return StatusOk;
}

QmdsStatus FilterQuery::askRow(std::size_t row, std::vector<Expression>& expressions) {
    for (std::size_t column = 0; column < columns_.size(); ++column) {
        if (columns_[column].stays) continue;
        auto& value = cell(row, column);
        // An error is the default for a cell whose program can't be decoded, because nothing is
        // asked for it below.
        value = QmdsValue::absent(State::Error);
        if (prefix_.plain && rows_[row].plain && columns_[column].plain) {
            std::vector<QmdsId> ids = prefix_.ids;
            for (const auto* part : {&rows_[row], &columns_[column]})
                ids.insert(ids.end(), part->ids.begin(), part->ids.end());
            if (const auto status = ask(std::move(ids), value)) return status;
        } else if (auto program = programOf(rows_[row], columns_[column])) {
            expressions.push_back({column, std::move(*program)});
        }
    }
    // A second pass, after the vector has stopped growing: the driver gets the addresses of
    // operand values, and growth could move the expressions that hold them.
    for (auto& expression : expressions)
        if (const auto status = askOperands(expression)) return status;
    return StatusOk;
}

// Asks for all cells of a row, then lets the driver answer them together.
QmdsStatus FilterQuery::readRow(std::size_t row) {
    std::vector<Expression> expressions;
    // The operand values end with this function, so a row that was asked for only in part is
    // flushed as well. The status of the first failure is returned, and that of this flush is
    // dropped.
    if (const auto status = askRow(row, expressions)) {
        (void)connection_.ask(&QmdsDriverOps::FlushQueries);  // else the driver would keep the addresses
        return status;
    }
    if (const auto status = qmdsFlushQueries(connection_.number)) return status;
    // The operands have their values only after the flush, so nothing may be evaluated before it.
    Evaluator evaluator;
    for (const auto& expression : expressions)
        cell(row, expression.column) = evaluator.run(expression.program, {{}, expression.operands, nullptr, {}}).value;
    return StatusOk;
}

// Whether the cells are all combinations of one category for each row and column.
bool FilterQuery::isProduct() const {
    // A row or column that stays rules out blocks. judgeCells() relies on this when it tests only
    // the first row of a block for staying.
    const auto isSingle = [](const Part& part) { return part.plain && !part.stays && part.ids.size() == 1; };
    return connection_.driver->query.VQuery != nullptr && prefix_.plain &&
           std::all_of(rows_.begin(), rows_.end(), isSingle) && std::all_of(columns_.begin(), columns_.end(), isSingle);
}

QmdsStatus FilterQuery::readBlock(std::size_t first, std::size_t count) {
    // Each dimension becomes a list that ends with 0, and the lists end with a null pointer.
    // Prefix id 7, rows 11 and 12 and columns 21, 22 and 23 give {7, 0}, {11, 12, 0} and {21, 22,
    // 23, 0}, and so six values from cell(first, 0) on.
    std::vector<std::vector<QmdsId>> lists;
    for (const QmdsId id : prefix_.ids) lists.push_back({id, 0});
    auto& rows = lists.emplace_back();
    for (std::size_t row = first; row < first + count; ++row) rows.push_back(rows_[row].ids[0]);
    rows.push_back(0);
    // This growth of lists may invalidate the reference rows, so the row list has to be complete
    // by now. For the same reason the pointers are collected only after the last list.
    auto& columns = lists.emplace_back();
    for (const auto& column : columns_) columns.push_back(column.ids[0]);
    columns.push_back(0);
    std::vector<const QmdsId*> pointers;
    for (const auto& list : lists) pointers.push_back(list.data());
    pointers.push_back(nullptr);
    return qmdsVQuery(connection_.number, pointers.data(), &cell(first, 0));
}

QmdsStatus FilterQuery::judgeCells(const Program& filter) {
    if (rows_.empty() || columns_.empty()) return StatusOk;  // there is no cell
    constexpr std::size_t cellsAtOnce = 1 << 16;
    const bool inBlocks = isProduct();
    // With 100 columns a block has 65536 / 100 = 655 rows. With more than 65536 columns the
    // quotient is 0, and the maximum keeps the loop moving by one row.
    const std::size_t rowsAtOnce = inBlocks ? std::max<std::size_t>(1, cellsAtOnce / columns_.size()) : 1;
    if (!masksOnly_) cells_.assign(rows_.size() * columns_.size(), QmdsValue::absent(State::Unset));
    const auto callback = connection_.callbacks.empty() ? nullptr : connection_.callbacks.back();
    for (std::size_t first = 0; first < rows_.size(); first += rowsAtOnce) {
        const std::size_t count = std::min(rowsAtOnce, rows_.size() - first);
        if (rows_[first].stays) continue;
        // The callback added last hears how many rows will be done after this step, and stops the
        // query by returning 0.
        if (callback != nullptr && callback(static_cast<std::uint32_t>(first + count), nullptr) == 0)
            return connection_.fail(Error::Interrupted);
        // When only masks are wanted, the buffer holds just the current rows, and firstRow_ says
        // where it begins. Otherwise cells_ was sized once for the whole table and must keep its
        // earlier rows.
        if (masksOnly_) {
            firstRow_ = first;
            cells_.assign(count * columns_.size(), QmdsValue::absent(State::Unset));
        }
        if (const auto status = inBlocks ? readBlock(first, count) : readRow(first)) return status;
        for (std::size_t row = first; row < first + count; ++row) judgeRow(row, filter);
    }
    return StatusOk;
}

bool FilterQuery::isEmpty(const QmdsValue& value) const {
    // The state decides first: a division by zero whose option is off isn't empty, whatever the
    // other options say. The test for zero is reached only by values that are neither an overflow
    // nor missing.
    if (value.state == State::DivisionByZero) return empties_.divisionByZero != 0;
    if (value.state == State::Overflow) return empties_.overflow != 0;
    if (isMissing(value.state)) return empties_.missing != 0;
    const auto number = unpack(value);
    return empties_.zero != 0 && number.present() && number.toDouble() == 0;
}

void FilterQuery::judgeRow(std::size_t row, const Program& filter) {
    Evaluator evaluator;
    Registers registers;
    for (std::size_t column = 0; column < columns_.size(); ++column) {
        if (columns_[column].stays) continue;
        const QmdsValue& value = cell(row, column);
        std::uint32_t conditions = 0;
        if (!request_.filter.empty()) {
            registers.clear();
            registers.store(Registers::CurrentValue, value);
            conditions = evaluator.run(filter, {{}, {}, &registers, {}}).conditions & ~EmptyBit;
        }
        if (isEmpty(value)) conditions |= EmptyBit;
        for (auto* part : {&rows_[row], &columns_[column]}) {
            // A condition stays in the mask only if it holds for every judged cell of the row or
            // column. Cells with conditions 6 and 4 leave at most 4. Without a filter the
            // conditions are 0, so only the empty bit can remain.
            part->mask &= conditions;
            part->judged = true;
        }
        // The sums serve only the shares, and an absent value adds nothing to them.
        if (!isPresent(value.state) || shares_.empty()) continue;
        const double number = unpack(value).toDouble();
        rows_[row].sum += number;
        columns_[column].sum += number;
    }
}

// Drivers can often tell empty rows and columns without looking at each cell, and know what counts as missing. The
// check sets a query context, so it can't be asked when the connection's own one is to hold.
bool FilterQuery::askZeroCheck() {
    const auto isPlain = [](const Part& part) { return part.plain || part.stays; };
    if (connection_.driver->query.ZeroCheck == nullptr || request_.context == nullptr || !prefix_.plain ||
        !std::all_of(rows_.begin(), rows_.end(), isPlain) || !std::all_of(columns_.begin(), columns_.end(), isPlain))
        return false;
    // The members that may go: for each the end of its ids, then all ids.
    struct Asked {
        explicit Asked(std::vector<Part>& all) {
            std::vector<std::uint32_t> ids;
            // The leading 0 lets the ids of member i run from entry i to entry i + 1. Members with
            // the ids {5} and {6, 7} give 0, 1, 3 and then 5, 6, 7.
            description.push_back(0);
            for (auto& part : all) {
                if (part.stays) continue;
                parts.push_back(&part);
                ids.insert(ids.end(), part.ids.begin(), part.ids.end());
                description.push_back(static_cast<std::uint32_t>(ids.size()));
            }
            description.insert(description.end(), ids.begin(), ids.end());
            empty.resize(parts.size());
            count.items = static_cast<std::uint32_t>(parts.size());
        }
        void mark() const {
            // After judging, the driver's answer replaces only the empty bit: a mask of 7 becomes
            // 6 if the driver finds the member not empty. A member without judged cells has no
            // conditions to keep, so its mask becomes just 0 or 1.
            for (std::size_t i = 0; i < parts.size(); ++i)
                parts[i]->mask = (parts[i]->judged ? parts[i]->mask & ~EmptyBit : 0) | (empty[i] != 0 ? EmptyBit : 0);
        }
        std::vector<Part*> parts;
        std::vector<std::uint32_t> description;
        std::vector<std::uint8_t> empty;
        QmdsZeroCheckCount count{0, 0};
    } rows(rows_), columns(columns_);
    if (rows.parts.empty() || columns.parts.empty()) return false;
    auto fixed = prefix_.ids;
    fixed.push_back(0);
    constexpr std::uint32_t bothAxes = 3;
    QmdsZeroCheckResult answer{rows.empty.data(), columns.empty.data()};
    if (connection_.ask(&QmdsDriverOps::ZeroCheck, &empties_, bothAxes, request_.context, fixed.data(), &rows.count,
                        rows.description.data(), &columns.count, columns.description.data(), &answer) != StatusOk)
        return false;
    rows.mark();
    columns.mark();
    return true;
}

void FilterQuery::markSurplus(std::vector<Part>& parts, const Share& share) const {
    std::vector<Part*> best;
    double total = 0;
    for (auto& part : parts) {
        if (part.stays) continue;
        best.push_back(&part);
        total += part.sum;
    }
    // Largest sums first; the stable sort keeps members with equal sums in their given order, so
    // the same request marks the same ones.
    std::stable_sort(best.begin(), best.end(), [](const Part* a, const Part* b) { return a->sum > b->sum; });
    const double wanted = total * share.percent / 100;
    const std::uint32_t bit = std::uint32_t{1} << share.condition;
    double reached = 0;
    for (auto* part : best) {
        // The test comes before the member's own sum is added, so the one that crosses the limit
        // isn't marked. For sums of 50, 30, 15 and 5 and 80 percent, reached is 0, 50, 80 and 95,
        // and the last two get the bit. A total of 0 or less marks nobody.
        part->mask = (part->mask & ~bit) | (reached >= wanted && total > 0 ? bit : 0);
        reached += part->sum;
    }
}

void FilterQuery::give(QmdsFilterResult& result) const {
    const auto fill = [this](const std::vector<Part>& parts, QmdsFilterMember* members, std::size_t cellCount,
                             auto&& cellOf) {
        for (std::size_t i = 0; i < parts.size(); ++i) {
            // A member without cells was never judged, so its mask would still have its initial
            // value; it is returned as 0.
            members[i].mask = parts[i].stays || cellCount == 0 ? 0 : parts[i].mask;
            if (masksOnly_) continue;
            members[i].cells = allocate<QmdsValue>(cellCount);
            for (std::size_t j = 0; j < cellCount; ++j) members[i].cells[j] = cellOf(i, j);
        }
    };
    // Arrays go into the result as soon as they are allocated, because qmdsFilterQuery() releases
    // the result's contents when memory runs out halfway. Columns get the same cells as rows, with
    // the indexes exchanged.
    result.rows = allocate<QmdsFilterMember>(rows_.size());
    result.rowCount = static_cast<std::uint32_t>(rows_.size());
    result.columns = allocate<QmdsFilterMember>(columns_.size());
    result.columnCount = static_cast<std::uint32_t>(columns_.size());
    fill(rows_, result.rows, columns_.size(), [&](std::size_t i, std::size_t j) { return cell(i, j); });
    fill(columns_, result.columns, rows_.size(), [&](std::size_t i, std::size_t j) { return cell(j, i); });
}

QmdsStatus FilterQuery::run(QmdsFilterResult& result) {
    const auto filterBytes = ended({request_.filter});
    const auto filter = Program::decode(filterBytes, Kind::Filter);
    if (!filter) return connection_.fail(filter.error());
    // The five reads have all run before the loop looks at the first result. The error reported is
    // that of the first failed one in this order.
    for (const auto& read : {readPart(request_.prefix, prefix_), readAxis(request_.rows, rows_),
                             readAxis(request_.columns, columns_), readParameters(), readOptions()})
        if (!read) return connection_.fail(read.error());

    const auto most = iniFile().number(DataServerSection, "MaxCrosstabZC_Cells");
    // A limit of 0 or less means none. With a limit of 10000, 200 rows by 50 columns pass and 201
    // by 50 are refused.
    if (most > 0 && rows_.size() * columns_.size() > static_cast<std::size_t>(most)) {
        connection_.error = Error::NotSupported;
        return StatusNotSupported;
    }
    const auto hasCells = [](const Part& part) { return !part.stays; };
    for (auto* parts : {&rows_, &columns_}) {
        // Without a cell no condition holds.
        const auto& others = parts == &rows_ ? columns_ : rows_;
        // If one axis is empty or all its members stay, the other has no cell to be judged by, so
        // its members stay too and end with mask 0.
        if (std::none_of(others.begin(), others.end(), hasCells))
            for (auto& part : *parts) part.stays = true;
    }
    if (request_.context != nullptr)
        if (const auto status = qmdsSetQueryContext(connection_.number, request_.context)) return status;
    // Which rows and columns are empty a driver can often tell without any cell.
    const bool asksForCells = !masksOnly_ || !request_.filter.empty() || !shares_.empty();
    QmdsStatus status = StatusOk;
    // If only emptiness is wanted, the zero check goes first and cells are read just when it gives
    // no answer. Otherwise the cells come first and the check afterwards corrects their empty
    // bits.
    if (asksForCells || !askZeroCheck()) status = judgeCells(*filter);
    const auto error = connection_.error;
    if (status == StatusOk && asksForCells) askZeroCheck();
    if (request_.context != nullptr) qmdsSetQueryContext(connection_.number, nullptr);
    // The later zero check is optional, and resetting the context is only tidying up. Neither may
    // replace the error that belongs to the cells.
    connection_.error = error;
    if (status != StatusOk) return status;
    // The sums are complete only after judging. Each share then replaces its own bit in the masks
    // and leaves the others as they are.
    for (const auto& share : shares_) {
        markSurplus(rows_, share);
        markSurplus(columns_, share);
    }
    give(result);
    // Moved only after give(), which still reads the cells. After a query for masks alone the kept
    // list is empty, so qmdsFilterDataQuery() finds no cell at any index.
    connection_.state<FilterCells>().cells = masksOnly_ ? std::vector<QmdsValue>() : std::move(cells_);
    return StatusOk;
}

}  // namespace qmds::api

using namespace qmds;
using namespace qmds::api;

extern "C" {

QmdsStatus qmdsFilterQuery(QmdsConnection number, const std::uint8_t* filter, std::uint32_t filterLength,
                           const std::uint8_t* parameters, const QmdsId* context, const std::uint8_t* prefix,
                           std::uint32_t prefixLength, const QmdsFilterAxis* rows, const QmdsFilterAxis* columns,
                           const std::uint8_t* options, QmdsFilterResult* result) {
    return call(
        Operation::FilterQuery, number,
        [&](Connection& connection) {
            if (result == nullptr) return connection.fail(Error::InvalidArgument);
            *result = {};
            if (connection.process.trace.details())
                connection.process.trace.note("#" + describeProgram({filter, filterLength}, Kind::Filter) +
                                              describeMessage(parameters));
            if (const auto offered = connection.offer(&QmdsDriverOps::FilterQuery, filter, filterLength, parameters,
                                                      context, prefix, prefixLength, rows, columns, options, result))
                return *offered;
            const FilterRequest request{{filter, filter == nullptr ? 0 : filterLength},
                                        parameters,
                                        context,
                                        {prefix, prefix == nullptr ? 0 : prefixLength},
                                        rows,
                                        columns,
                                        options};
            try {
                return FilterQuery(connection, request).run(*result);
            } catch (const std::bad_alloc&) {
                // The caller gets no result from a failed call, so the arrays that give() had
                // already placed there are released before the exception goes on.
                releaseContents(*result);
                throw;
            }
        },
        IdList{context});
}

QmdsStatus qmdsFilterDataQuery(QmdsConnection number, const std::uint8_t* parameters, std::uint32_t count,
                               const std::uint32_t* wanted, std::uint32_t reserved1, std::uint32_t reserved2,
                               QmdsValue* values) {
    return call(
        Operation::FilterDataQuery, number,
        [&](Connection& connection) -> QmdsStatus {
            if (const auto offered = connection.offer(&QmdsDriverOps::FilterDataQuery, parameters, count, wanted,
                                                      reserved1, reserved2, values))
                return *offered;
            if (count > 0 && (wanted == nullptr || values == nullptr)) return connection.fail(Error::InvalidArgument);
            const auto& cells = connection.state<FilterCells>().cells;
            for (std::uint32_t i = 0; i < count; ++i) {
                // The indexes count through the cells kept by the last query calculated here. One
                // past their end stops the copying, and values already written stay written.
                if (wanted[i] >= cells.size()) return connection.fail(Error::NotFound);
                values[i] = cells[wanted[i]];
            }
            return StatusOk;
        },
        count);
}

QmdsStatus qmdsDeleteFQCache(QmdsConnection number) {
    return call(Operation::DeleteFQCache, number, [&](Connection& connection) -> QmdsStatus {
        // The connection's own state goes first, whatever the driver then answers. A driver that
        // gives no answer counts as success.
        connection.forget(Feature::FilterQuery);
        return connection.offer(&QmdsDriverOps::DeleteFQCache).value_or(StatusOk);
    });
}

}  // extern "C"
