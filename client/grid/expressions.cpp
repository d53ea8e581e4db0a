/*
 * Turns intersections, ranks and forecast steps into bytes and back, and moves them between the
 * name pool and the XML of a specification. An expression begins with a type byte and a token
 * byte, and these two decide how the rest is decoded. `PlainCalculations` reads XML into bytes and
 * writes bytes as XML with the same helpers, so the writer and the reader of a form must change
 * together. Elements it can't decode stay in the pool as their own text.
 */
#include "client/grid/expressions.h"

#include <sstream>
#include <string>
#include <string_view>

#include "client/support/bytes.h"
#include "client/support/xml.h"

namespace grid {

namespace {

// Tokens of the client's expressions, as far as ranks and forecasts need them.
enum Token : std::uint8_t {
    Reference = 1,
    Function = 5,  // the type of an expression
    Rank = 14,
    RankEnd = 15,
    Expression = 29,
    Forecast = 32,
    // No type has this number: what follows is the text of an element that nobody here understands.
    KeptText = '<',
    End = 255,
};

bool begins(std::span<const std::uint8_t> expression, Token type, Token token) {
    return expression.size() > 2 && expression[0] == type && expression[1] == token;
}

struct RankedOperand {
    std::int32_t id = 0;
    PoolNumber operand = 0;
};

RankedOperand readRank(std::span<const std::uint8_t> expression) {
    support::ByteReader bytes(expression.subspan(2));
    RankedOperand rank;
    rank.id = bytes.get<std::int32_t>();
    bytes.get<std::uint8_t>();
    // A reference is a list with its count in front, an expression is a bare number. Skipping the
    // count brings both forms to the operand.
    if (bytes.get<std::uint8_t>() == Reference) bytes.get<std::int32_t>();
    rank.operand = bytes.get<std::uint32_t>();
    return rank;
}

}  // namespace

// Two leading bytes, a count, four bytes for each category and the end: three categories take 2 +
// 4 + 12 + 1 = 19 bytes.
std::vector<std::uint8_t> intersectionExpression(std::span<const PoolNumber> categories) {
    support::ByteWriter bytes;
    bytes.put<std::uint8_t>(Reference);  // the type and the token have one number
    bytes.put<std::uint8_t>(Reference);
    bytes.put<std::int32_t>(static_cast<std::int32_t>(categories.size()));
    for (const PoolNumber category : categories) bytes.put<std::uint32_t>(category);
    bytes.put<std::uint8_t>(End);
    return std::move(bytes).bytes();
}

std::vector<PoolNumber> intersectedCategories(std::span<const std::uint8_t> expression) {
    constexpr std::size_t frame = 7;
    if (!begins(expression, Reference, Reference) || expression.size() < frame) return {};
    support::ByteReader bytes(expression.subspan(2));
    // The count must agree with the length, else the list is empty and nothing more is read; a
    // wrong count thus can't ask for a huge list. With 15 bytes there is room for (15 - 7) / 4 = 2
    // categories, so a stored 3 gives none.
    std::vector<PoolNumber> categories(
        bytes.get<std::uint32_t>() == (expression.size() - frame) / 4 ? (expression.size() - frame) / 4 : 0);
    for (PoolNumber& category : categories) category = bytes.get<std::uint32_t>();
    return categories;
}

std::vector<std::uint8_t> rankExpression(std::int32_t id, PoolNumber operand, bool operandIsExpression) {
    support::ByteWriter bytes;
    bytes.put<std::uint8_t>(Function);
    bytes.put<std::uint8_t>(Rank);
    bytes.put<std::int32_t>(id);
    bytes.put<std::uint8_t>(Reference);  // the operand's type
    // This token tells `readRank` whether a count follows, so a rank takes 18 bytes over a
    // category and 14 over an expression.
    bytes.put<std::uint8_t>(operandIsExpression ? Expression : Reference);
    if (!operandIsExpression) bytes.put<std::int32_t>(1);  // a list of one category
    bytes.put<std::uint32_t>(operand);
    bytes.put<std::uint8_t>(RankEnd);
    bytes.put<std::uint8_t>(End);
    return std::move(bytes).bytes();
}

std::int32_t rankNumber(std::span<const std::uint8_t> expression) {
    return begins(expression, Function, Rank) ? readRank(expression).id : 0;
}

PoolNumber rankedOperand(std::span<const std::uint8_t> expression) {
    return begins(expression, Function, Rank) ? readRank(expression).operand : 0;
}

std::vector<std::uint8_t> forecastExpression(const ForecastStep& step) {
    support::ByteWriter bytes;
    bytes.put<std::uint8_t>(Function);
    bytes.put<std::uint8_t>(Forecast);
    // `readForecast` takes the numbers in this order and insists on the 2 + 12 + 1 = 15 bytes that
    // come out here.
    for (const std::int32_t number : {step.periods, step.period, step.method}) bytes.put<std::int32_t>(number);
    bytes.put<std::uint8_t>(End);
    return std::move(bytes).bytes();
}

std::optional<ForecastStep> readForecast(std::span<const std::uint8_t> expression) {
    constexpr std::size_t length = 15;
    if (!begins(expression, Function, Forecast) || expression.size() != length) return {};
    support::ByteReader bytes(expression.subspan(2));
    // Declarators and braced initialisers are evaluated from left to right, so the three reads
    // follow the order of the bytes.
    const auto periods = bytes.get<std::int32_t>(), period = bytes.get<std::int32_t>();
    return ForecastStep{periods, period, bytes.get<std::int32_t>()};
}

// Judges by the first two bytes alone. A rank gets no IsFunction, and a forecast gets HasForecast,
// which makes `canBeRanked` false. An empty expression has no facts, while kept text counts as a
// function and so as a calculation.
ExpressionFacts PlainCalculations::facts(PoolNumber expression) {
    const auto bytes = pool_.bytes(expression);
    if (begins(bytes, Reference, Reference)) return plainFacts;
    if (begins(bytes, Function, Rank)) return ExpressionFacts(ExpressionFacts::IsRank | ExpressionFacts::HasRank);
    if (begins(bytes, Function, Forecast))
        return ExpressionFacts(ExpressionFacts::IsFunction | ExpressionFacts::HasForecast);
    return bytes.empty() ? ExpressionFacts() : ExpressionFacts(ExpressionFacts::IsFunction);
}

void PlainCalculations::write(pugi::xml_node catExp, PoolNumber expression) {
    const auto bytes = pool_.bytes(expression);
    if (!bytes.empty() && bytes[0] == KeptText) {
        // The text is parsed straight into the element and brings its own elements along, so this
        // branch ends before an `Op` is appended.
        catExp.append_buffer(bytes.data(), bytes.size());
        // What it refers to must be written, too.
        for (const pugi::xpath_node& ref : catExp.select_nodes(".//Ref"))
            pool_.reference(pool_.parse(ref.node().attribute("RefId").value()));
        return;
    }
    pugi::xml_node operation = catExp.append_child("Op");
    if (const auto step = readForecast(bytes)) {
        operation.append_attribute("Code") = "f";
        operation.append_attribute("Horz") = step->periods;
        operation.append_attribute("HorzIdx") = step->period;
        operation.append_attribute("Method") = step->method;
        return;
    }
    if (const std::vector<PoolNumber> categories = intersectedCategories(bytes); !categories.empty()) {
        operation.append_attribute("Code") = "intersection";
        for (const PoolNumber category : categories)
            operation.append_child("Ref").append_attribute("RefId") = pool_.reference(category).c_str();
        return;
    }
    const RankedOperand rank = readRank(bytes);
    operation.append_attribute("Code") = "rank";
    operation.append_attribute("RankId") = rank.id;
    operation.append_child("Ref").append_attribute("RefId") = pool_.reference(rank.operand).c_str();
}

std::vector<std::uint8_t> PlainCalculations::read(pugi::xml_node catExp, const NumberOf& numberOf) {
    const pugi::xml_node operation = catExp.child("Op");
    const std::string_view code = operation.attribute("Code").value();
    const pugi::xml_node operand = operation.child("Ref");
    // A further element after the operation has no place in the bytes, so such an expression is
    // kept as text instead.
    if (code == "f" && !operation.next_sibling()) {
        constexpr std::int64_t most = 10000;
        const auto number = [&](const char* name) {
            return static_cast<std::int32_t>(support::readNumber(operation, name, 0, 0, most));
        };
        return forecastExpression({number("Horz"), number("HorzIdx"), number("Method")});
    }
    if (code == "rank" && operand && !operand.next_sibling()) {
        // A leading T marks an expression: "T7" goes in as a bare number, any other reference as a
        // list of one category.
        const std::string reference = operand.attribute("RefId").value();
        return rankExpression(support::readNumber<std::int32_t>(operation, "RankId", 0), numberOf(reference),
                              reference.starts_with('T'));
    }
    if (code == "intersection" && !operation.next_sibling() && !operation.child("Op")) {
        std::vector<PoolNumber> categories;
        for (const pugi::xml_node& each : operation.children("Ref"))
            categories.push_back(numberOf(each.attribute("RefId").value()));
        return intersectionExpression(categories);
    }
    // Printed without indentation, an element's text starts with '<', by which `write` knows it
    // again. Without children the result is empty.
    std::ostringstream text;
    for (const pugi::xml_node& child : catExp) child.print(text, "", pugi::format_raw);
    const std::string kept = text.str();
    return {kept.begin(), kept.end()};
}

}  // namespace grid
