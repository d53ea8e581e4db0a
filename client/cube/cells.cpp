// The calls of a cube that ask for cells.
#include <algorithm>
#include <stdexcept>

#include "client/cube/cellfilter.h"
#include "client/cube/contexts.h"
#include "client/cube/state.h"
#include "client/support/bytes.h"
#include "dataserver/util/opcodes.h"
#include "platform/stream/stream.h"

namespace cube {

namespace {

// One instruction: the byte of the opcode, then the id.
void appendDomain(std::vector<std::uint8_t>& program, QmdsId id) {
    program.push_back(static_cast<std::uint8_t>(qmds::Opcode::Domain));
    support::append(program, id);
}

// The shares of a filter as the message that data servers take.
platform::StreamWriter sharesMessage(const CellFilter& filter) {
    constexpr std::uint8_t grammar = 22;
    enum Token : unsigned { Begins = 9, OfRows = 10, OfColumns = 11, Condition = 12, Operation = 13, Ends = 14 };
    constexpr std::uint32_t operands = 2;
    platform::StreamWriter message(grammar, 1);
    // A share with number 3 and 80 percent becomes Begins, OfRows true, OfColumns false, Condition
    // 3, 2, Operation TopSum 80, Ends. With several shares, these groups follow one another in a
    // single message.
    for (const auto& [number, percent] : filter.shares) {
        message.putToken(Begins);
        message.putToken(OfRows);
        message.putBool(true);
        message.putToken(OfColumns);
        message.putBool(false);
        message.putToken(Condition);
        message.putUnsigned(number);
        message.putUnsigned(operands);
        message.putToken(Operation);
        message.putUnsigned(static_cast<std::uint32_t>(qmds::Opcode::TopSum));
        message.putUnsigned(percent);
        message.putToken(Ends);
    }
    message.close();
    return message;
}

}  // namespace

// Read from the line at each call, as the line may have changed. The list is kept in the state so
// that its pointer outlasts the call; the next call replaces it.
const std::vector<QmdsId>& Cube::State::context() {
    context_ = ended(line->context());
    return context_;
}

// One value for each combination: lists of 2 and 3 categories give 6. An empty list makes the
// count 0, and nothing is asked. Without any list the count stays 1, for the cell of the context
// alone.
std::vector<QmdsValue> Cube::values(const Lists& lists) const {
    std::size_t count = 1;
    std::vector<std::vector<QmdsId>> ids;
    std::vector<const QmdsId*> pointers;
    for (const auto& list : lists) {
        // It would end the list, and values would come to other cells than theirs.
        if (std::ranges::find(list, QmdsId{0}) != list.end()) throw std::logic_error("a cell at no category");
        count *= list.size();
        ids.push_back(ended(list));
    }
    for (const auto& list : ids) pointers.push_back(list.data());
    // Closes the list of lists, as a zero closes each list of ids.
    pointers.push_back(nullptr);
    std::vector<QmdsValue> values(count);
    if (count == 0) return values;
    // qmdsVQuery takes no context of its own, so it must be set beforehand.
    state_->connection.call(qmdsSetQueryContext, state_->context().data());
    state_->connection.query(qmdsVQuery, pointers.data(), values.data());
    return values;
}

// The programs stand one behind the other. Their length in bytes isn't passed on, so count must be
// the number of programs that are really there.
std::vector<QmdsValue> Cube::values(std::span<const std::uint8_t> programs, std::uint32_t count) const {
    std::vector<QmdsValue> values(count);
    if (count == 0) return values;
    constexpr std::uint16_t asTheyAre = 0;
    state_->connection.query(qmdsXQuery, state_->context().data(), programs.data(), count, asTheyAre, values.data(),
                             nullptr, nullptr, QmdsCancelCallback{nullptr});
    return values;
}

// Gives 0 when the question fails. The temporary list from ended() lives until the call is over.
QmdsId Cube::formatOf(std::span<const QmdsId> cell) const {
    QmdsId format = 0;
    return state_->connection.ask(qmdsGetCellFormatID, state_->context().data(), ended(cell).data(), &format) ? format
                                                                                                              : 0;
}

// ---- Filters

void FilterAxis::begin() {
    members_.push_back({0, static_cast<std::int32_t>(program_.size())});
}

void FilterAxis::add(std::span<const QmdsId> categories) {
    begin();
    for (const QmdsId id : categories) appendDomain(program_, id);
}

void FilterAxis::addProgram(std::span<const std::uint8_t> program) {
    begin();
    program_.insert(program_.end(), program.begin(), program.end());
}

void FilterAxis::clear() {
    members_.clear();
    program_.clear();
}

// Points into the two vectors and copies nothing, so the axis must not be changed or cleared while
// the view is in use.
QmdsFilterAxis FilterAxis::view() const {
    return {static_cast<std::uint32_t>(members_.size()), 0, static_cast<std::uint32_t>(program_.size()),
            members_.data(), program_.data()};
}

// Prefix, message and views are held in variables because the query gets pointers to them. Shares
// and options that aren't wanted go as null; an empty message of shares is closed all the same,
// but not sent.
FilterMasks Cube::filter(const CellFilter& filter) const {
    std::vector<std::uint8_t> prefix;
    for (const QmdsId id : filter.fixed) appendDomain(prefix, id);
    const auto shares = sharesMessage(filter);
    const QmdsFilterAxis rows = filter.rows.view(), columns = filter.columns.view();
    Allocated<QmdsFilterResult> result(state_->connection);
    state_->connection.query(qmdsFilterQuery, filter.conditions.data(),
                             static_cast<std::uint32_t>(filter.conditions.size()),
                             filter.shares.empty() ? nullptr : shares.bytes().data(), state_->context().data(),
                             prefix.data(), static_cast<std::uint32_t>(prefix.size()), &rows, &columns,
                             filter.options.empty() ? nullptr : filter.options.data(), &result.value);
    FilterMasks masks;
    // Copies the masks out, so that they outlast the result, whose owner ends with this method.
    // The order is kept: masks.rows[3] belongs to the fourth member added to the rows.
    const auto collect = [](const QmdsFilterMember* members, std::uint32_t count, std::vector<std::uint32_t>& into) {
        for (const QmdsFilterMember& member : std::span(members, count)) into.push_back(member.mask);
    };
    collect(result.value.rows, result.value.rowCount, masks.rows);
    collect(result.value.columns, result.value.columnCount, masks.columns);
    return masks;
}

}  // namespace cube
