/*
 * Turns byte programs of expressions over cells into values, and serves the two C calls that ask
 * for many cells at once. Each call usually offers the work to the driver and does it here where
 * dynamic categories stand in the way. For programs, read() hands the cells of the expressions to
 * one CellBatch, compute() fetches them together and runs the expressions, and rank() comes last.
 * Only the order of adding ties cells to their expressions, so both steps must go through them
 * alike.
 */
#include "dataserver/api/query/calculatedquery.h"

#include <algorithm>
#include <limits>

#include "dataserver/api/call.h"
#include "dataserver/api/qmds.h"
#include "dataserver/api/query/dynamiccategories.h"
#include "dataserver/util/summary.h"

namespace qmds::api {

namespace {

// A program that came without its length.
std::span<const std::uint8_t> unbounded(const std::uint8_t* program) {
    // The size is just an upper limit. Where a program ends is told by its own End, so callers
    // must pass complete programs.
    return {program, std::numeric_limits<std::uint32_t>::max()};
}

}  // namespace

// Adds one expression and its cells, and reports in `length` how many bytes it took. Domain 5,
// Domain 9, Query, End takes the short way: one cell of 5 and 9, and an entry without a program.
// Anything else is decoded again from its first byte.
Result<> CalculatedQuery::readOne(std::span<const std::uint8_t> bytes, std::uint32_t& length) {
    // Most expressions ask for one cell and do nothing with it.
    ProgramReader reader(bytes, Kind::CalculatedQuery);
    domain_.clear();
    while (reader.next() && reader.instruction().opcode == Opcode::Domain)
        domain_.push_back({Opcode::Domain, reader.instruction().numbers[0]});
    TRY(resultOf(reader.error()));
    if (reader.instruction().opcode == Opcode::Query && bytes[reader.position()] == std::uint8_t(Opcode::End)) {
        length = reader.position() + 1;
        cells_.add(domain_);
        expressions_.emplace_back();
        return {};
    }

    auto program = TRY(Program::decode(bytes, Kind::CalculatedQuery));
    length = program.length();
    const auto& operands = program.operands();
    // The batch gets the operands in the program's order, in which compute() later passes their
    // values. An operand that isn't a Query becomes the cell of a single category.
    for (const Operand& operand : operands)
        cells_.add(operand.opcode == Opcode::Query ? operand.domain
                                                   : std::vector{DomainPart{Opcode::Domain, operand.id}});
    // Counted before `program` is moved away, since `operands` may refer into it.
    const auto count = static_cast<std::uint32_t>(operands.size());
    expressions_.push_back({std::move(program), count});
    return {};
}

Result<> CalculatedQuery::read(const std::uint8_t* program, std::uint32_t count) {
    for (std::uint32_t i = 0; i < count; ++i) {
        std::uint32_t length = 0;
        TRY(readOne(unbounded(program), length));
        program += length;
    }
    return {};
}

Result<> CalculatedQuery::compute(std::span<QmdsValue> results) {
    constexpr std::uint8_t cellFlag = 0x08;  // of a cell's value, and of no other
    std::fill(results.begin(), results.end(), QmdsValue::absent(State::Unset));
    const bool onlyCells = std::none_of(expressions_.begin(), expressions_.end(),
                                        [](const Expression& expression) { return expression.program.has_value(); });
    // Without programs there is exactly one cell to an expression, so the batch can write straight
    // into `results`.
    if (onlyCells) return cells_.compute(results);

    std::vector<QmdsValue> values(cells_.size());
    TRY(cells_.compute(values));
    // What no expression has used yet. Expressions of 1, 2 and 1 cells take value 0, then 1 and 2,
    // then 3.
    std::span<const QmdsValue> rest(values);
    Evaluator evaluator;
    for (std::size_t i = 0; i < results.size(); ++i) {
        const auto& [program, count] = expressions_[i];
        const auto operands = rest.first(count);
        rest = rest.subspan(count);
        TRY(run_.goOn());
        if (!program) {
            results[i] = operands[0];
            continue;
        }
        const Outcome outcome = evaluator.run(*program, {{}, operands, nullptr, {}});
        // With ResultStands the value is used in spite of the status. Other failures cost this one
        // result and not the whole query.
        const bool stands = outcome.status == Error::None || outcome.status == Error::ResultStands;
        results[i] = stands ? outcome.value : QmdsValue::absent(State::Error);
        // The mask is 0xF7. Results taken over from a cell have left the loop body before this and
        // keep the bit.
        results[i].flags &= static_cast<std::uint8_t>(~cellFlag);
    }
    return {};
}

}  // namespace qmds::api

namespace {

using namespace qmds;
using namespace qmds::api;

// Computes in a context of its own; the connection's one is back afterwards.
QmdsStatus computeIn(Connection& connection, const QmdsId* context, CalculatedQuery& query,
                     std::span<QmdsValue> results) {
    if (context == nullptr) return statusOf(connection, query.compute(results));
    // A copy, since the connection's own list is about to be replaced. The 0 ends it, as the
    // context is passed without a count.
    auto before = connection.queryContext;
    before.push_back(0);
    if (const auto status = qmdsSetQueryContext(connection.number, context)) {
        // A context that isn't visible is an answer and not a failure: the call succeeds with
        // every value Denied.
        if (qmdsGetError(connection.number) != static_cast<std::uint32_t>(Error::NotVisible)) return status;
        std::fill(results.begin(), results.end(), QmdsValue::absent(State::Denied));
        return StatusOk;
    }
    const auto computed = query.compute(results);
    // Comes before the outcome is looked at, so a failed or stopped query puts the old context
    // back too.
    qmdsSetQueryContext(connection.number, before.data());
    return statusOf(connection, computed);
}

QmdsStatus calculate(Connection& connection, const QmdsId* context, const std::uint8_t* program, std::uint16_t order,
                     std::span<QmdsValue> results, std::span<std::uint32_t> positions, std::span<std::uint8_t> ties,
                     QmdsCancelCallback cancel) {
    QueryRun run(connection, cancel);
    CalculatedQuery query(run);
    const auto read = query.read(program, static_cast<std::uint32_t>(results.size()));
    if (!read) return connection.fail(read.error());
    if (const auto status = computeIn(connection, context, query, results)) return status;
    rank(results, static_cast<Order>(order), positions, ties);
    return StatusOk;
}

// The context is one that the driver doesn't know of: the cells of a dynamic category without members.
bool contextIsOurs(const Connection& connection) {
    const auto* dynamic = DynamicCategories::of(connection);
    return dynamic != nullptr && dynamic->contextState() != State::Number;
}

// A program whose length can't be told ends the line early, because the start of the next one is
// then unknown.
void notePrograms(Trace& trace, const std::uint8_t* program, std::uint32_t count) {
    std::string line = "#";
    for (std::uint32_t i = 0; i < count; ++i) {
        const auto length = programLength(program, Kind::CalculatedQuery);
        if (!length) break;
        line += describeProgram({program, *length}, Kind::CalculatedQuery);
        program += *length;
    }
    trace.note(line);
}

using Axes = std::vector<std::span<const QmdsId>>;

// The outer list ends with a null pointer and each inner one with 0, which the spans leave out.
// The spans point into the caller's memory.
Axes axesOf(const QmdsId* const* lists) {
    Axes axes;
    for (; *lists != nullptr; ++lists) {
        std::size_t count = 0;
        while ((*lists)[count] != 0) ++count;
        axes.emplace_back(*lists, count);
    }
    return axes;
}

bool namesDynamic(const Axes& axes) {
    return std::any_of(axes.begin(), axes.end(), [](const auto& axis) {
        return std::any_of(axis.begin(), axis.end(), DynamicCategories::isDynamic);
    });
}

// All combinations, for categories that the driver doesn't know.
Result<> computeCombinations(Connection& connection, const Axes& axes, QmdsValue* values) {
    QueryRun run(connection);
    CellBatch batch(run);
    std::size_t cells = 1;
    // An empty axis makes this 0 and nothing is asked; without axes it stays 1, a cell without
    // ids.
    for (const auto& axis : axes) cells *= axis.size();
    std::vector<QmdsId> ids(axes.size());
    for (std::size_t cell = 0; cell < cells; ++cell) {
        // Takes `cell` apart so that the last axis varies fastest. With axes of 2 and 3 ids, cell
        // 4 has place 4 % 3 = 1 on the second and 4 / 3 = 1 on the first.
        std::size_t rest = cell;
        for (std::size_t axis = axes.size(); axis-- > 0; rest /= axes[axis].size())
            ids[axis] = axes[axis][rest % axes[axis].size()];
        batch.add({}, ids);
    }
    return batch.compute({values, cells});
}

}  // namespace

extern "C" {

QmdsStatus qmdsXQuery(QmdsConnection number, const QmdsId* context, const std::uint8_t* program, std::uint32_t count,
                      std::uint16_t order, QmdsValue* results, std::uint32_t* positions, std::uint8_t* ties,
                      QmdsCancelCallback cancel) {
    return call(
        Operation::XQuery, number,
        [&](Connection& connection) -> QmdsStatus {
            if (count == 0) return StatusOk;
            if (program == nullptr || results == nullptr) return connection.fail(Error::InvalidArgument);
            if (connection.process.trace.details()) notePrograms(connection.process.trace, program, count);
            for (auto& result : std::span(results, count)) result.flags = 0;
            // A context given with the call replaces the connection's, so the latter matters only
            // when `context` is null. If the driver answers, its status is final, good or bad; an
            // empty offer leads to the calculation below.
            if (context != nullptr || !contextIsOurs(connection))
                if (const auto offered = connection.offer(&QmdsDriverOps::XQuery, context, program, count, order,
                                                          results, positions, ties, cancel))
                    return *offered;
            return calculate(connection, context, program, order, {results, count},
                             {positions, positions == nullptr ? 0 : count}, {ties, ties == nullptr ? 0 : count},
                             cancel);
        },
        count,
        order == 0   ? ""
        : order == 1 ? "asc"
                     : "dsc",
        IdList{context});
}

QmdsStatus qmdsVQuery(QmdsConnection number, const QmdsId* const* lists, QmdsValue* values) {
    return call(Operation::VQuery, number, [&](Connection& connection) -> QmdsStatus {
        if (lists == nullptr || values == nullptr) return connection.fail(Error::InvalidArgument);
        const Axes axes = axesOf(lists);
        for (const auto& axis : axes)
            if (connection.process.trace.details()) connection.process.trace.note("#(" + describeIds(axis) + ")");
        const bool isOurs = contextIsOurs(connection) || (connection.extension && namesDynamic(axes));
        // Combinations are worked out here only for drivers that have VQuery themselves. Otherwise
        // the call runs on to the offer and, unanswered, to VectorQueryMissing.
        if (isOurs && connection.driver->query.VQuery != nullptr)
            return statusOf(connection, computeCombinations(connection, axes, values));
        if (const auto offered = connection.offer(&QmdsDriverOps::VQuery, lists, values)) return *offered;
        return connection.fail(Error::VectorQueryMissing);
    });
}

}  // extern "C"
