/*
 * Offers what can stand at a place of a model expression and carries out what accepting or
 * completing its text asks for. The expression's reading marks each word with what is expected
 * there and with the kinds that fit; offers() turns these two masks into words, values, functions
 * and objects. What is offered also depends on the kind of object that owns the expression, as
 * columns, measures and calculation definitions differ in functions and operands. Sets of
 * categories are left to CategorySets, which exists only for calculation definitions. settle() and
 * finish() may change the model, so words read before them can be out of date.
 */
#include "builder/expression/modellanguage.h"

#include <algorithm>
#include <array>
#include <ctime>

#include "builder/language/messages.h"
#include "builder/modelaccess/category.h"
#include "builder/modelaccess/dimension.h"
#include "builder/modelaccess/edit.h"
#include "builder/modelaccess/savepoint.h"
#include "builder/modelaccess/source.h"
#include "platform/text/text.h"

namespace expressions {
namespace {

using namespace modelaccess;
using enum TokenCode;

constexpr char NoIcon[] = " ";  // keeps the room of one
constexpr char FunctionIcon[] = "calculated";

// Masks with a bit for each kind, to be tested against the kinds that a word allows.
constexpr std::uint16_t Numbers = engine::maskOf(ValueKind::Number), Texts = engine::maskOf(ValueKind::Char),
                        Dates = engine::maskOf(ValueKind::Date), Categories = engine::maskOf(ValueKind::Category),
                        Levels = engine::maskOf(ValueKind::Level);

// ---- Functions that make sense in each kind of expression

constexpr std::array OfText{FirstWord, Left,       Lower,     NumberToString, Pack,         Reverse, Right,
                            Spread,    Substitute, Substring, TrimLeading,    TrimTrailing, Upper};
constexpr std::array OfNumbers{
    Absolute,      Ceiling,   CharLength, DateToDaysFrom1900, Day,      DaysToEndOfMonth, Floor,
    IntegerDivide, Mod,       Month,      MonthsBetween,      Position, RoundUp,          RoundDown,
    RoundNear,     RoundZero, Sqrt,       StringToNumber,     Year,     YearsBetween};
constexpr std::array OfDates{AddDays,      AddMonths,   AddYears,     Age,  DaysFrom1900ToDatetime,
                             FirstOfMonth, LastOfMonth, SrdateToDate, Today};
constexpr std::array OfMeasures{Absolute, Average, Max, Min, Percent};
constexpr std::array OfCategories{Average, PercentGrowth, Max, Min, Share, Change};

// Anything but a column or a measure gets the functions of categories. The spans point to
// constants, so they stay valid.
std::span<const TokenCode> numberFunctions(ObjectType owner) {
    if (owner == ObjectType::Column) return OfNumbers;
    if (owner == ObjectType::Measure) return OfMeasures;
    return OfCategories;
}

// ---- Single offers

std::string text(MessageId id) {
    return language::LoadStringT(id);
}

// The local date as year, month and day, ten characters that fit the buffer with their terminator.
// strftime returns the length without it, which becomes the length of the string.
std::string today() {
    const std::time_t now = std::time(nullptr);
    std::tm parts{};
    localtime_r(&now, &parts);
    std::array<char, 16> text{};
    return {text.data(), std::strftime(text.data(), text.size(), "%Y-%m-%d", &parts)};
}

// "left ( String, Number )"
std::string formOf(const WordInfo& word) {
    std::string form;
    // The bracket opens with the first argument, so a word without arguments is shown alone. Kinds
    // other than Char and Date appear as Number.
    for (const ValueKind kind : word.arguments)
        form += (form.empty() ? " ( " : ", ") + text(kind == ValueKind::Char   ? MessageId::WordString
                                                     : kind == ValueKind::Date ? MessageId::WordDate
                                                                               : MessageId::WordNumber);
    if (word.takesMore) form += ", ...";
    return word.text + form + (form.empty() ? "" : " )");
}

Offer offerOf(TokenCode code, const char* icon = NoIcon) {
    const WordInfo word = wordInfo(code);
    return {.label = word.text, .text = word.text, .tip = formOf(word) + "\n" + word.tip, .icon = icon};
}

// The selection counts bytes in `typed`: 1 and 0 put the caret between the quotes of '', while 0
// and 1 select the digit of "0", so that typing replaces it.
Offer value(MessageId label, MessageId tip, std::string typed, std::size_t selectFrom, std::size_t selectLength) {
    return {.label = text(label),
            .text = std::move(typed),
            .tip = text(label) + "\n" + (tip == MessageId::None ? std::string() : text(tip)),
            .icon = NoIcon,
            .selectFrom = selectFrom,
            .selectLength = selectLength};
}

// It has no text, which makes it a folder that can't be inserted. Offers are compared by
// `membersFor` too, so folders of the same title but for other kinds count as different.
Offer folder(MessageId label, const char* icon, std::function<std::vector<Offer>()> members, std::uint32_t kinds) {
    return {.label = text(label), .icon = icon, .members = std::move(members), .membersFor = kinds};
}

}  // namespace

// Quotes within the name are doubled, so a"b becomes "a""b".
std::string inQuotes(std::string_view name) {
    constexpr char Quote = '"';
    std::string text(1, Quote);
    for (const char c : name) text.append(c == Quote ? 2 : 1, c);
    return text += Quote;
}

std::string inWord(TokenCode word, const std::string& name) {
    return wordInfo(word).text + " ( " + inQuotes(name) + " )";
}

ModelLanguage::ModelLanguage(LwExpression expression, AskDataClass askDataClass)
    : expression_(std::move(expression)), askDataClass_(std::move(askDataClass)) {
    // For any other owner sets_ stays empty, and the methods below test it to tell the two cases
    // apart.
    if (const auto definition = expression_.owner().as<LwCalcDef>()) sets_.emplace(definition);
}

std::vector<Offer> ModelLanguage::offers(Words words, std::size_t caret) {
    // Its masks tell what could replace this word, or be put before it when the caret stands
    // between two words.
    const ExpressionWord& place = wordAt(words, caret);
    std::vector<Offer> offers;
    if (place.expected & engine::ExpectObject) addObjects(offers, place.kinds);
    if (place.expected & engine::ExpectLiteral) addValues(offers, place.kinds);
    addWords(offers, place.expected);
    if (place.expected & engine::ExpectFunction) addFunctions(offers, place.kinds);
    if (sets_)
        for (Offer& set : sets_->offers(words, place.kinds)) offers.push_back(std::move(set));
    // Whatever has members comes first, even a set that can be inserted itself; then labels
    // decide, without regard to case. Offers with equal labels keep the order in which they were
    // added. Members of folders are made later and aren't sorted here.
    std::ranges::stable_sort(offers, [](const Offer& one, const Offer& other) {
        return bool(one.members) != bool(other.members) ? bool(one.members)
                                                        : platform::compareIgnoringCase(one.label, other.label) < 0;
    });
    return offers;
}

void ModelLanguage::addWords(std::vector<Offer>& offers, std::uint32_t expected) const {
    using namespace engine;
    // Measures have their own code for this comparison; the other expressions share NotEqual.
    const TokenCode unequal = expression_.kind() == ObjectType::Measure ? Unequal : NotEqual;
    // Each row offers its words when at least one of its bits is expected. Plus has a single row
    // for adding and joining, so it is listed once even where both are possible.
    const struct {
        std::uint32_t expected;
        std::vector<TokenCode> words;
    } Rows[] = {
        {ExpectMinus, {Minus}}, {ExpectPlus | ExpectJoin, {Plus}},
        {ExpectTimes, {Times}}, {ExpectDivide, {Divide}},
        {ExpectPower, {Power}}, {ExpectComparison, {Greater, Less, GreaterEqual, LessEqual, Equal, unequal}},
        {ExpectAnd, {And}},     {ExpectOr, {Or}},
        {ExpectNot, {Not}},     {ExpectIsnull, {Isnull}},
        {ExpectIf, {If}},       {ExpectThen, {Then}},
        {ExpectElse, {Else}},   {ExpectOpen, {Open}},
        {ExpectClose, {Close}}, {ExpectComma, {Comma}},
        {ExpectNull, {Null}},
    };
    for (const auto& row : Rows)
        if (expected & row.expected)
            for (const TokenCode word : row.words) offers.push_back(offerOf(word));
}

void ModelLanguage::addValues(std::vector<Offer>& offers, std::uint16_t kinds) const {
    std::vector<Offer> values;
    if (kinds & Texts) values.push_back(value(MessageId::WordString, MessageId::TipString, "''", 1, 0));
    if (kinds & Numbers) values.push_back(value(MessageId::WordNumber, MessageId::TipNumber, "0", 0, 1));
    if (kinds & Dates) {
        const std::string date = today();
        values.push_back(value(MessageId::WordDate, MessageId::TipDate, date, 0, date.size()));
    }
    // A folder is only worth its place for two or more values: where texts and numbers fit, both
    // go into one, while a lone number is offered directly. The lambda copies the values because
    // it is called after this method has returned.
    if (values.size() > 1)
        offers.push_back(folder(
            MessageId::FolderValue, NoIcon, [values] { return values; }, kinds));
    else if (!values.empty())
        offers.push_back(values.front());
}

void ModelLanguage::addFunctions(std::vector<Offer>& offers, std::uint16_t kinds) const {
    std::vector<TokenCode> codes;
    // Takes a span because the arrays differ in length.
    const auto add = [&codes](std::span<const TokenCode> more) { codes.insert(codes.end(), more.begin(), more.end()); };
    const ObjectType owner = expression_.kind();
    if (kinds & Texts && owner == ObjectType::Column) add(OfText);
    // In expressions of categories the functions depend on the Categories bit, in those of columns
    // and measures on Numbers. Text and date functions are for columns alone: one where texts and
    // dates fit gets OfText and then OfDates, in a single folder.
    const bool isOfCategories = owner != ObjectType::Column && owner != ObjectType::Measure;
    if (kinds & (isOfCategories ? Categories : Numbers)) add(numberFunctions(owner));
    if (kinds & Dates && owner == ObjectType::Column) add(OfDates);
    if (codes.empty()) return;
    const auto members = [codes] {
        std::vector<Offer> functions;
        for (const TokenCode code : codes) functions.push_back(offerOf(code, FunctionIcon));
        return functions;
    };
    offers.push_back(folder(MessageId::FolderFunctions, FunctionIcon, members, kinds));
}

void ModelLanguage::addObjects(std::vector<Offer>& offers, std::uint16_t kinds) const {
    switch (expression_.kind()) {
        case ObjectType::Measure:
            return addOperands(offers, MessageId::FolderMeasures, "measure", kinds);
        case ObjectType::Column:
            return addOperands(offers, MessageId::FolderColumns, "source-column", kinds);
        case ObjectType::CalculationDefinition:
            // This relies on sets_ being filled, which the constructor does when the owner is a
            // calculation definition.
            if (kinds & engine::SetWord) offers.push_back(sets_->newSet(kinds));
            if (kinds & (engine::LevelWord | Levels)) addLevels(offers, kinds);
            // Calculation definitions can name single categories as well, so they go on to the
            // offer below.
            [[fallthrough]];
        default:
            if (kinds & Categories) {
                const std::string place = text(MessageId::CategoryCodePlaceholder);
                // The selection starts behind the opening quote and covers the placeholder, so
                // typing replaces the code and leaves the quotes.
                offers.push_back(
                    value(MessageId::WordSingleCategory, MessageId::None, inQuotes(place), 1, place.size()));
            }
    }
}

// Measures or columns of these kinds.
void ModelLanguage::addOperands(std::vector<Offer>& offers, MessageId title, const char* icon,
                                std::uint16_t kinds) const {
    // Copies the expression instead of holding `this`, since the offers may outlive this call. The
    // operands are read anew each time the folder opens.
    const auto members = [expression = expression_, kinds, icon] {
        std::vector<Offer> operands;
        // An operand of kind Null is listed whatever kinds are asked for; the others need a bit in
        // common with the mask.
        for (const ExpressionOperand& operand : expression.operands())
            if (operand.kind == ValueKind::Null || engine::maskOf(operand.kind) & kinds)
                operands.push_back({.label = operand.name,
                                    .text = inQuotes(operand.name),
                                    .icon = operand.calculated ? FunctionIcon : icon,
                                    .object = operand.object});
        return operands;
    };
    // The members are made once here only to leave out a folder that would be empty.
    if (!members().empty()) offers.push_back(folder(title, icon, members, kinds));
}

void ModelLanguage::addLevels(std::vector<Offer>& offers, std::uint16_t kinds) const {
    const auto members = [definition = LwCalcDef(expression_.owner()), kinds] {
        std::vector<Offer> levels;
        // Where the word for a level can stand, the offer brings it along with its parentheses;
        // behind that word the quoted name is enough.
        for (const LwLevel& level : definition.dimension().levels()) {
            const std::string name = level.expressionName();
            levels.push_back({.label = name,
                              .text = kinds & engine::LevelWord ? inWord(Level, name) : inQuotes(name),
                              .icon = "level",
                              .object = level});
        }
        return levels;
    };
    offers.push_back(folder(MessageId::FolderLevels, "level", members, kinds));
}

void ModelLanguage::verify(std::string_view text) {
    // finish() removes sets from the model, so the savepoint has to be there before it. It lasts
    // until the method is left, also by an exception. An empty set is reported by finish() before
    // the expression itself is checked.
    const Savepoint trial(expression_.model());
    finish(text);
    expression_.verify(text);
}
void ModelLanguage::finish(std::string_view text) {
    // Reads the text again, since the sets to keep are found by the objects of its words. Other
    // expressions have nothing to tidy up.
    if (sets_) sets_->finish(expression_.read(text));
}

// ---- The model

bool ModelLanguage::settle(std::string_view text, Words words, std::size_t caret) {
    // For calculation definitions only sets are made; the question for a data class is left to the
    // other expressions.
    if (sets_) return sets_->makeNamed(text, words, caret);
    bool hasChanged = false;
    // The call stands before `hasChanged` on purpose: the other way round, the first change would
    // keep the remaining columns from being asked for.
    for (const ExpressionWord& word : words) hasChanged = askForClass(word, caret) || hasChanged;
    return hasChanged;
}

bool ModelLanguage::askForClass(const ExpressionWord& word, std::size_t caret) {
    const auto column = word.object.as<LwColumn>();
    const bool isComplete = caret <= word.begin || caret >= word.end();
    // Each column is asked for at most once in the life of this object, and not while its name is
    // being typed.
    if (!column || !askDataClass_ || !isComplete || asked_.contains(column.id())) return false;
    Edit<LwColumn> edit(column);
    // Depends on the order of DataClass: values below Ignore, except Default, need no question.
    // Default, Ignore and what follows it do.
    if (edit->dataClass != DataClass::Default && edit->dataClass < DataClass::Ignore) return false;
    // Noted before the question is put, so that neither a call of settle() during it nor the
    // answer None leads to a second one.
    asked_.insert(column.id());
    edit->dataClass = askDataClass_();
    // Leaves before update(), and reports no change, so the text isn't read again.
    if (edit->dataClass == DataClass::None) return false;
    edit.update();
    return true;
}

// An offer without text means that the object is refused. This holds for the owner itself, for
// levels outside calculation definitions, and for objects that are neither level nor category.
// Levels are written by name and categories by code.
Offer ModelLanguage::offerFor(const LwObject& object) {
    const ObjectType owner = expression_.kind();
    if (object == expression_.owner()) return {};
    if (const auto level = object.as<LwLevel>(); level && owner == ObjectType::CalculationDefinition)
        return {.text = inWord(Level, level.expressionName())};
    const auto category = object.as<LwCategory>();
    if (!category || (owner != ObjectType::CalculationDefinition && owner != ObjectType::Category)) return {};
    return {.text = inQuotes(Edit<LwCategory>(category)->code)};
}

std::string ModelLanguage::tip(const ExpressionWord& word) {
    // The object that a word names says more than its code, so it goes first. Constants, unknown
    // words and the end have nothing to tell.
    if (word.object) return word.object.name() + "\n" + word.object.description();
    if (word.code == Constant || word.code == None || word.code == End) return {};
    const WordInfo info = wordInfo(word.code);
    return formOf(info) + "\n" + info.tip;
}

}  // namespace expressions
