/*
 * Runs set programs on a stack whose entries are category sets or single values. Instructions that
 * belong to a value expression aren't carried out one by one but collected; a later instruction of
 * another kind takes the expression, either to evaluate it for the members of the set on top or to
 * run it once and push its value. While a named set is being defined, instructions go to a block
 * instead of the stack. One entry has to remain at the end, and give() copies the resulting set
 * into memory for the caller.
 */
#include "dataserver/api/query/setprogram.h"

#include <algorithm>
#include <cmath>

#include "dataserver/api/allocated.h"
#include "dataserver/api/query/ranking.h"
#include "dataserver/util/summary.h"

namespace qmds::api {

namespace {

constexpr std::size_t MostEntries = 65520;

// Operations on a set that a value expression decides.
bool needsValues(Opcode opcode) {
    // Relies on the order of the opcodes: what lies from Sum to Sort takes a value for each
    // member. applyValues() splits the same range again at All.
    return opcode >= Opcode::Sum && opcode <= Opcode::Sort;
}
bool isRanking(Opcode opcode) {
    return opcode >= Opcode::TopCount && opcode <= Opcode::BottomPercentile;
}

bool isInteger(const Number& value) {
    return value.kind == Number::Kind::Integer;
}

// Yes or no; nothing when the value is neither.
Result<bool> truthOf(const Number& value) {
    // A missing value means no, while a real number or text is an error, even 1.0.
    if (!value.present()) return false;
    if (!isInteger(value)) return fail(Error::ValueNotInteger);
    return value.integer != 0;
}

}  // namespace

Result<CategorySet> SetProgram::run(std::span<const std::uint8_t> program) {
    ProgramReader reader(program, Kind::CategorySet);
    while (reader.next()) {
        const auto& instruction = reader.instruction();
        TRY(run_.goOn());
        // Looks ahead for End: only the last instruction keeps values just because the caller
        // asked for them.
        const bool isLast =
            reader.position() < program.size() && program[reader.position()] == std::uint8_t(Opcode::End);
        TRY(block_ ? stepInBlock(instruction) : step(instruction, program, isLast));
    }
    TRY(resultOf(reader.error()));
    if (stack_.size() != 1) return fail(Error::MalformedExpression);
    if (auto* set = topSet()) {
        if (!set->values.empty() && set->values.front().type == ValueType::Text) set->values.clear();
        return std::move(*set);
    }
    // A value alone travels as a set with the single member 0; give() knows it by that.
    CategorySet single;
    single.members = {0};
    single.values = {std::get<Scalar>(stack_.back()).value};
    return single;
}

Result<> SetProgram::step(const Instruction& instruction, std::span<const std::uint8_t> program, bool isLast) {
    const Opcode opcode = instruction.opcode;
    if (opcode == Opcode::Noop) return {};
    if (opcode != Opcode::End && instruction.info().allowedIn(Kind::SetExpression))
        return addToExpression(instruction, program);
    // Has to come before closeExpression(), which would run the open expression once and push its
    // value, leaving nothing to evaluate for the members.
    if (needsValues(opcode)) return applyValues(instruction, isLast);
    if (expression_.isOpen()) TRY(closeExpression());
    if (opcode == Opcode::End) return {};
    if (Generators::makesSet(opcode)) {
        CategorySet set;
        TRY(generators_.make(instruction, set));
        return push(std::move(set));
    }
    const auto number = static_cast<std::uint8_t>(instruction.numbers[0]);
    if (opcode == Opcode::NamedSet) {
        block_ = {number, {}};
        return {};
    }
    if (opcode == Opcode::LoadSet) {
        const auto& stored = run_.connection.state<NamedSets>().sets[number];
        // The stack gets a copy, so changes made to it leave the named set as it is.
        return stored ? push(*stored) : fail(Error::NamedSetMissing);
    }
    return changeSet(instruction);
}

Result<> SetProgram::stepInBlock(const Instruction& instruction) {
    CategorySet more;
    if (instruction.opcode == Opcode::NamedSetEnd) {
        auto& [number, set] = *block_;
        // An empty block deletes the named set, and a later LoadSet fails with NamedSetMissing.
        if (set.empty())
            run_.connection.state<NamedSets>().sets[number].reset();
        else
            store(number, std::move(set));
        block_.reset();
        return {};
    }
    if (Generators::makesSet(instruction.opcode)) {
        TRY(generators_.make(instruction, more));
    } else if (instruction.opcode == Opcode::LoadSet) {
        const auto& stored = run_.connection.state<NamedSets>().sets[instruction.numbers[0] & 0xFF];
        if (!stored) return fail(Error::NamedSetMissing);
        more = *stored;
    } else {
        return fail(Error::NotInNamedSet);
    }
    // An empty set fits any other; the arity only counts when both sides have members.
    if (!more.empty() && !block_->set.empty() && more.arity != block_->set.arity) return fail(Error::SetsDiffer);
    return append(block_->set, std::move(more));
}

// ---- The stack

CategorySet* SetProgram::topSet(std::size_t below) {
    // 0 means the top entry, 1 the one beneath. Null covers both a stack that is too small and a
    // value where a set is needed.
    return stack_.size() > below ? std::get_if<CategorySet>(&stack_[stack_.size() - 1 - below]) : nullptr;
}

Result<> SetProgram::push(Entry entry) {
    if (stack_.size() == MostEntries) return fail(Error::OutOfMemory);
    stack_.push_back(std::move(entry));
    return {};
}

void SetProgram::store(std::uint8_t number, CategorySet set) {
    // Texts go with the program.
    if (std::any_of(set.values.begin(), set.values.end(),
                    [](const QmdsValue& value) { return value.type == ValueType::Text; }))
        set.values.clear();
    run_.connection.state<NamedSets>().sets[number] = std::move(set);
}

// Everything that works on the sets lying on the stack.
Result<> SetProgram::changeSet(const Instruction& instruction) {
    const Opcode opcode = instruction.opcode;
    CategorySet* const set = topSet();
    if (set == nullptr) return fail(Error::TooFewOperands);
    if (Generators::replacesSet(opcode)) {
        if (set->arity != 1) return fail(Error::SingleCategoriesNeeded);
        return generators_.replace(instruction, *set);
    }
    switch (opcode) {
        case Opcode::StoreSet:
            store(static_cast<std::uint8_t>(instruction.numbers[0]), std::move(*set));
            stack_.pop_back();
            return {};
        case Opcode::Distinct:
            removeRepeated(*set);
            return {};
        case Opcode::Count: {
            // Read before the assignment, which destroys the set.
            const auto count = static_cast<std::int64_t>(set->size());
            stack_.back() = Scalar{pack(Number::ofInteger(count)), {}};
            return {};
        }
        case Opcode::Intersection:
        case Opcode::Union:
        case Opcode::Difference:
        case Opcode::CrossProduct:
            return combineSets(opcode);
        case Opcode::ExtractMembers:
            keepRange(*set, instruction.numbers[0], instruction.numbers[1]);
            return {};
        case Opcode::ReplaceMember:
        case Opcode::InsertMember:
        case Opcode::DeleteMember:
            return editSet(instruction);
        default:
            return fail(Error::InvalidInstruction);
    }
}

Result<> SetProgram::combineSets(Opcode opcode) {
    CategorySet* const first = topSet(1);
    if (first == nullptr) return fail(Error::TooFewOperands);
    // Moved out before the pop. The pointer to the first set stays valid, since pop_back() only
    // removes the last entry.
    CategorySet second = std::move(*topSet());
    stack_.pop_back();
    if (opcode == Opcode::CrossProduct) {
        // A product with an empty set is empty: the first set stays if it is the empty one, else
        // the empty second takes its place.
        if (first->empty()) return {};
        if (second.empty()) {
            *first = std::move(second);
            return {};
        }
        auto product = TRY(crossProduct(*first, second));
        *first = std::move(product);
        return {};
    }
    if (first->arity != second.arity && !first->empty() && !second.empty()) return fail(Error::SetsDiffer);
    if (opcode == Opcode::Union) return append(*first, std::move(second));
    *first = opcode == Opcode::Intersection ? intersection(*first, second) : difference(*first, second);
    return {};
}

Result<> SetProgram::editSet(const Instruction& instruction) {
    CategorySet& set = *topSet();
    const std::uint32_t place = instruction.numbers[0];
    if (set.arity != 1) return fail(Error::SingleCategoriesNeeded);
    // Insertion comes before the range check, which is for members that already exist: in a set of
    // 3 the places 0 to 2 can be replaced or deleted.
    if (instruction.opcode == Opcode::InsertMember) {
        insertMember(set, place, instruction.numbers[1]);
        return {};
    }
    if (place >= set.size()) return fail(Error::MemberIndexTooLarge);
    if (instruction.opcode == Opcode::ReplaceMember)
        set.members[place] = instruction.numbers[1];
    else
        deleteMember(set, place);
    return {};
}

// ---- Value expressions

// A value on top of the stack becomes the first operand of the expression that begins.
Result<> SetProgram::addToExpression(const Instruction& instruction, std::span<const std::uint8_t> program) {
    if (!expression_.isOpen() && !stack_.empty())
        if (const auto* scalar = std::get_if<Scalar>(&stack_.back())) {
            // A value needs something beneath it; alone on the stack it leaves no set that its
            // expression could apply to.
            if (stack_.size() == 1) return fail(Error::TooFewOperands);
            expression_.beginWith(scalar->value, scalar->text);
            stack_.pop_back();
        }
    if (instruction.opcode == Opcode::UseCurrentValue) {
        // A value on top was popped above, so this sees the set whose stored values are to be
        // read. An empty set passes, as it has no member to read a value for.
        const CategorySet* set = topSet();
        if (set == nullptr || (set->values.empty() && !set->empty())) return fail(Error::ValueNotStored);
    }
    return expression_.add(instruction, program);
}

// Runs the expression once, for what it stores or for its value.
Result<> SetProgram::closeExpression() {
    const auto program = TRY(expression_.close());
    const auto value = TRY(evaluateOnce(context_, program));
    // An expression without a value of its own leaves the stack as it is.
    if (value.state == State::Skipped) return {};
    return push(Scalar{value, std::string(context_.textOf(value))});
}

Result<> SetProgram::applyValues(const Instruction& instruction, bool isLast) {
    const Opcode opcode = instruction.opcode;
    CategorySet* const set = topSet();
    if (!expression_.isOpen() || set == nullptr) return fail(Error::NoValueExpression);
    const bool marks = expression_.marksCurrent(), keepsCurrent = marks || expression_.usesCurrent();
    if (marks && (opcode == Opcode::Evaluate || isRanking(opcode))) return fail(Error::CurrentValueRefused);
    const auto program = TRY(expression_.close());
    const auto values = TRY(evaluateMembers(context_, program, *set, keepsCurrent));
    if (opcode <= Opcode::All) return summarize(opcode, *set, values);
    // A Filter in the middle of a program thus drops the values it decided by, unless its
    // expression works with current ones.
    const bool keepsValues =
        keepsCurrent || opcode == Opcode::Evaluate || (isLast && (options_ & SetReturnValues) != 0);
    return chooseMembers(instruction, values, keepsValues, *set);
}

// Puts one value in the place of the set.
Result<> SetProgram::summarize(Opcode opcode, const CategorySet& set, const MemberValues& values) {
    std::vector<Number> numbers;
    for (const auto& value : values.results) numbers.push_back(context_.numberOf(value));
    Number result = Number::absent(State::Missing);
    if (opcode == Opcode::Any || opcode == Opcode::All) {
        // Looks for the value that settles the answer, yes for Any and no for All. For 1, 0 Any
        // stops at the 1 with found and wanted both true, which gives 1; All stops at the 0 with
        // found true and wanted false, which gives 0. Without members Any gives 0 and All 1.
        const bool wanted = opcode == Opcode::Any;
        bool found = false;
        for (const Number& number : numbers) {
            const auto truth = TRY(truthOf(number));
            if ((found = truth == wanted)) break;
        }
        result = Number::ofInteger(found == wanted);
    } else {
        const auto kind = opcode == Opcode::SetMin   ? RollupKind::Minimum
                          : opcode == Opcode::SetMax ? RollupKind::Maximum
                                                     : RollupKind::Sum;
        Summary summary(kind);
        std::erase_if(numbers,
                      [](const Number& number) { return !number.present() || number.kind == Number::Kind::Text; });
        for (const Number& number : numbers) summary.add(number);
        result = summary.number();
        // Members without a value count too: 10, 20 and a missing value give 30 / 3 = 10.
        if (opcode == Opcode::SetAverage && result.present())
            result = Number::ofReal(result.toDouble() / static_cast<double>(set.size()));
        if (opcode == Opcode::SetDeviation && result.present()) {
            // Here only the values that are present count: 10 and 20 have the mean 15 and squares
            // of 25 + 25, so the result is the root of 50 / 2, which is 5.
            const double count = static_cast<double>(numbers.size()), mean = result.toDouble() / count;
            double squares = 0;
            for (const Number& number : numbers) squares += std::pow(number.toDouble() - mean, 2);
            result = Number::ofReal(std::sqrt(squares / count));
        }
    }
    // Has to come last, since `set` refers to the entry that is overwritten here.
    stack_.back() = Scalar{pack(result), {}};
    return {};
}

// Filters, evaluates, ranks or sorts the set.
Result<> SetProgram::chooseMembers(const Instruction& instruction, const MemberValues& values, bool keepsValues,
                                   CategorySet& set) {
    const Opcode opcode = instruction.opcode;
    const auto operand = static_cast<std::uint8_t>(instruction.numbers[0]);
    std::vector<Number> numbers;
    numbers.reserve(values.results.size());
    for (const auto& value : values.results) numbers.push_back(context_.numberOf(value));
    // The values come in before pick(), while they still stand in the order of the members.
    set.values = values.current.empty() ? values.results : values.current;
    if (!keepsValues) set.values.clear();
    if (opcode == Opcode::Evaluate) return {};

    Places places;
    if (opcode == Opcode::Filter) {
        for (std::uint32_t i = 0; i < numbers.size(); ++i) {
            const auto stays = TRY(truthOf(numbers[i]));
            if (stays) places.push_back(i);
        }
    } else if (opcode == Opcode::Sort) {
        places = sorted(numbers, operand != 0);
    } else {
        const auto amount = TRY(amountIn(operand, opcode));
        places = ranked(numbers, opcode, amount, (options_ & SetReturnAllTies) != 0);
    }
    set = pick(set, places);
    // The numbers still lie in the old order, which is what the places refer to, so this works
    // although the set has been replaced.
    if (isRanking(opcode) && (options_ & SetReturnRankPositions) != 0)
        set.rankPositions = rankPositions(numbers, places);
    return {};
}

// How many members, or how much of their sum, a ranking shall keep.
Result<double> SetProgram::amountIn(std::uint8_t number, Opcode opcode) const {
    if (number == Registers::CurrentValue) return fail(Error::ZeroOperand);
    const QmdsValue value = context_.registers.value(number);
    const Number amount = unpack(value);
    // The limit holds for counts alone, which also lose their fraction: 3.7 keeps 3 members, while
    // 0.5 becomes 0 and keeps all.
    constexpr double most = 2'147'483'647;
    const bool counts = opcode == Opcode::TopCount || opcode == Opcode::BottomCount;
    if (!amount.present() || (counts && amount.toDouble() > most)) return fail(Error::RankCountWrong);
    return counts ? std::trunc(amount.toDouble()) : amount.toDouble();
}

// ---- The result

namespace {

template <class T>
T* giveItems(const std::vector<T>& items, std::size_t count, T none) {
    T* const given = allocate<T>(count);
    // A list that was never filled, such as rank positions without a ranking, comes out as `count`
    // times `none`. The items must not be more than `count`, or the copy would write past the end.
    std::fill_n(given, count, none);
    std::copy(items.begin(), items.end(), given);
    return given;
}

}  // namespace

QmdsCategorySet give(const CategorySet& set, std::uint32_t options) {
    // Starts with null pointers, so that releaseContents() can clear away a result that is only
    // partly filled.
    QmdsCategorySet given{};
    try {
        given.count = static_cast<std::uint32_t>(set.size());
        given.arity = set.arity;
        given.members = giveItems(set.members, set.members.size(), QmdsId{0});
        const bool isSingleValue = set.size() == 1 && set.members[0] == 0 && !set.values.empty();
        if ((options & SetReturnValues) != 0 || isSingleValue)
            given.values = giveItems(set.values, set.size(), QmdsValue::absent(State::Unset));
        if ((options & SetReturnRankPositions) != 0) given.rankPositions = giveItems(set.rankPositions, set.size(), 0u);
        // Parents go by category, values and positions by tuple: 3 tuples of arity 2 have 3
        // positions but 6 parents.
        if ((options & SetReturnParents) != 0) given.parents = giveItems(set.parents, set.members.size(), QmdsId{0});
    } catch (const std::bad_alloc&) {
        releaseContents(given);
        throw;
    }
    return given;
}

}  // namespace qmds::api
