// Many cells in one call: a row of expressions over cells, or all combinations of some lists.
#include <algorithm>
#include <cstring>
#include <optional>

#include "dataserver/local/engine/cells.h"
#include "dataserver/local/engine/idlist.h"
#include "dataserver/local/engine/listedcells.h"
#include "dataserver/local/operation.h"
#include "dataserver/util/program.h"
#include "dataserver/util/summary.h"

#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

using qmds::Opcode;
using qmds::State;

constexpr std::uint8_t ExpressionLost = 0x08;  // flag of a cell that an expression's value doesn't have
// Both ends belong to the range, so it holds the ids whose highest four bits are 0xD.
constexpr std::uint32_t FirstDynamic = 0xD0000000, LastDynamic = 0xDFFFFFFF;
constexpr std::uint8_t FirstForeign = 54, LastForeign = 64;  // opcodes that only the API can work out

bool isDynamic(std::uint32_t id) {
    return FirstDynamic <= id && id <= LastDynamic;
}

// Expressions that follow one another. Most ask for one cell only; their ids are read straight from the bytes.
class Expressions {
  public:
    // Keeps a reference only, so the cells have to outlive this. read() adds cells in the order of
    // the expressions, and evaluate() expects their values in that same order.
    explicit Expressions(ManyCells& cells) : cells_(cells) {}

    // False: something in them is the API's to work out.
    Result<bool> read(const std::uint8_t* program, std::uint32_t count) {
        expressions_.reserve(count);
        for (std::uint32_t i = 0; i < count; ++i) {
            // Tried first, as it needs no decoding. A domain of one id takes 1 + 4 bytes, Query
            // and End one each, so the next expression begins 7 bytes on. Otherwise readProgram()
            // sets the length.
            const std::uint8_t* const end = singleCell(program);
            auto length = end ? static_cast<std::uint32_t>(end - program) : 0;
            if (end) {
                expressions_.push_back({std::nullopt, 1});
            } else {
                auto more = readProgram(program, length);
                if (!more || !*more) return more;
            }
            program += length;
        }
        // A dynamic id in a single cell doesn't end the loop by itself; it is told here, or by the
        // next readProgram().
        return !foreign_;
    }

    // One value for each expression, from those of the cells.
    void evaluate(std::span<const QmdsValue> cells, QmdsValue* results, const std::function<bool()>& goesOn) const {
        qmds::Evaluator evaluator;
        for (const Expression& expression : expressions_) {
            // Each expression takes its values off the front: with 1, 3 and 1 cells, they get
            // value 0, values 1 to 3, and value 4. There must be as many values as read() added
            // cells.
            const auto operands = cells.first(expression.cells);
            cells = cells.subspan(expression.cells);
            if (!expression.program) {
                *results++ = operands[0];
                continue;
            }
            // Asked before each program, not for plain cells, which are only copied.
            if (!goesOn()) {
                // What wasn't worked out says so; the last one tells the caller that the work was stopped.
                const auto done = static_cast<std::size_t>(&expression - expressions_.data());
                // Stopped at expression 7 of 10, results has moved on by 7 and the last 3 become
                // Unset, plain cells among them too.
                std::fill_n(results, expressions_.size() - done, QmdsValue::absent(State::Unset));
                return;
            }
            const qmds::Outcome outcome = evaluator.run(*expression.program, {{}, operands, nullptr, {}});
            // A program that fails spoils its own value only; the others are still worked out.
            const bool stands = outcome.status == Error::None || outcome.status == Error::ResultStands;
            *results = stands ? outcome.value : QmdsValue::absent(State::Error);
            results->flags &= static_cast<std::uint8_t>(~ExpressionLost);
            ++results;
        }
    }

  private:
    struct Expression {
        std::optional<qmds::Program> program;  // none: the value is the cell's
        std::size_t cells;
    };

    // Behind an expression that is one query; null for any other.
    const std::uint8_t* singleCell(const std::uint8_t* program) {
        // Nothing is added to the cells until the whole expression is known to be one query;
        // otherwise readProgram() collects the ids again and would add the cell twice.
        ids_.clear();
        while (*program == static_cast<std::uint8_t>(Opcode::Domain)) {
            std::uint32_t id;
            // Copied because the id follows a one-byte opcode and needn't be aligned.
            std::memcpy(&id, program + 1, sizeof id);
            foreign_ |= isDynamic(id);
            ids_.push_back(id);
            program += 1 + sizeof id;
        }
        // The second byte is looked at only if the first is Query.
        if (program[0] != static_cast<std::uint8_t>(Opcode::Query) ||
            program[1] != static_cast<std::uint8_t>(Opcode::End))
            return nullptr;
        cells_.add(ids_);
        return program + 2;
    }

    // Sets the length once it is known and adds one cell for each operand, in the order in which
    // the evaluator gets them.
    Result<bool> readProgram(const std::uint8_t* bytes, std::uint32_t& length) {
        const auto found = qmds::programLength(bytes, qmds::Kind::CalculatedQuery);
        if (!found) return refuse(bytes, found.error());
        length = *found;
        auto program = qmds::Program::decode({bytes, length}, qmds::Kind::CalculatedQuery);
        if (!program) return refuse(bytes, program.error());
        std::size_t cells = 0;
        for (const qmds::Operand& operand : program->operands()) {
            ids_.clear();
            for (const qmds::DomainPart& part : operand.domain) {
                // The id is noted even if the part is foreign; the caller then gives up all the
                // cells.
                foreign_ |= part.opcode != Opcode::Domain || isDynamic(part.id);
                ids_.push_back(part.id);
            }
            cells_.add(ids_);
            ++cells;
        }
        expressions_.push_back({std::move(*program), cells});
        // Also false if an earlier expression was foreign, since the flag is never taken back.
        return !foreign_;
    }

    // An opcode that this kind of program may not hold; some of them the API knows.
    static Result<bool> refuse(const std::uint8_t* bytes, qmds::Error error) {
        constexpr std::size_t Longest = 1 << 20;
        // Reads once more, just to find where reading ends: the byte there decides between the
        // API's opcodes and a plain failure.
        qmds::ProgramReader reader({bytes, Longest}, qmds::Kind::CalculatedQuery);
        while (reader.next()) continue;
        const std::uint8_t opcode = bytes[reader.position()];
        if (error == Error::InvalidInstruction && FirstForeign <= opcode && opcode <= LastForeign) return false;
        return fail(error, Location::Query);
    }

    ManyCells& cells_;
    std::vector<Expression> expressions_;
    std::vector<std::uint32_t> ids_;
    // Holds for all expressions together: one that is foreign hands the whole call to the API.
    bool foreign_ = false;
};

}  // namespace
}  // namespace local

using namespace local;

extern "C" {

// The programs are read before the context is touched, so a call that is left to the API changes
// nothing there. Then all cells are computed together, the expressions evaluated from them and the
// results ranked.
QmdsStatus qmdsmvXQuery(void* driver, QmdsConnection connection, const QmdsId* context, const std::uint8_t* program,
                        std::uint32_t count, std::uint16_t order, QmdsValue* results, std::uint32_t* positions,
                        std::uint8_t* ties, QmdsCancelCallback cancel) {
    using Answer = Result<qmds::Status>;
    return failedIfNotFound(operation(driver, connection, Location::Query, [&](CubeConnection& cube) -> Answer {
        if (count == 0) return qmds::StatusOk;
        if (!program || !results) return fail(Error::InvalidArgument, Location::Query);
        const auto given = idList(context);
        if (std::ranges::any_of(given, isDynamic)) return qmds::StatusNotSupported;

        // Who wants the work to end is told apart: a cancelled query keeps what it has, a stopped one fails.
        std::uint32_t steps = 0;
        bool cancelled = false;
        const auto goesOn = [&] {
            // Once cancelled, it stays so and the callback isn't asked again. The steps go on
            // counting from computing the cells to evaluating the expressions.
            cancelled = cancelled || (cancel && cancel() != 0);
            return !cancelled && cube.goesOn(++steps);
        };
        ManyCells cells(cube, goesOn);
        Expressions expressions(cells);
        auto ours = TRY(expressions.read(program, count));
        if (!ours) return qmds::StatusNotSupported;

        Cells& all = cellsOf(cube);
        TRY(all.begin());
        const ContextForNow contextForNow(all);
        if (context) {
            auto set = all.setContext(given);
            // A context that may not be seen is no failure of the call: every result says Denied,
            // and positions and ties stay unwritten.
            if (!set && set.error().number == Error::NotVisible) {
                std::fill_n(results, count, QmdsValue::absent(State::Denied));
                return qmds::StatusOk;
            }
            if (!set) return failed(set);
        }
        std::vector<QmdsValue> values(cells.size(), QmdsValue::absent(State::Unset));
        auto computed = cells.compute(values);
        // A failure is passed over only if the callback asked for the end; evaluate() then still
        // runs on the values there are.
        if (!computed && !cancelled) return failed(computed);
        expressions.evaluate(values, results, goesOn);
        // The results are written by now, even if the call fails, but not ranked. After a cancel,
        // plain cells ahead of the first program keep their values; from that program on all is
        // Unset. The count is at least 1 here.
        if (results[count - 1].state == State::Unset) return fail(Error::Interrupted, Location::Query);
        qmds::rank({results, count}, static_cast<qmds::Order>(order), {positions, positions ? count : 0},
                   {ties, ties ? count : 0});
        return qmds::StatusOk;
    }));
}

// The lists end with a null pointer. The values need room for the product of their lengths: lists
// of 2, 3 and 4 ids take 24. Without a list there is one value; an empty list makes the product 0,
// and nothing is computed.
QmdsStatus qmdsmvVQuery(void* driver, QmdsConnection connection, const QmdsId* const* lists, QmdsValue* values) {
    return failedIfNotFound(operation(driver, connection, Location::Query, [&](CubeConnection& cube) -> Result<> {
        if (!lists || !values) return fail(Error::InvalidArgument, Location::Query);
        ListedCells::Lists all;
        std::size_t count = 1;
        for (; *lists; ++lists) {
            const auto list = idList(*lists);
            all.emplace_back(list.begin(), list.end());
            count *= list.size();
        }
        if (count == 0) return {};
        TRY(cellsOf(cube).begin());
        std::uint32_t steps = 0;
        return ListedCells(cube, [&] { return cube.goesOn(++steps); }).compute(all, {values, count});
    }));
}

}  // extern "C"
