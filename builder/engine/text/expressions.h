// Expressions in text models. Double quotes hold references to objects, single quotes texts; two that touch are one
// with a quote between, as the printer writes it.
//
// A reference is a name, with "@" also its kind and the object's id: "Notebooks@Category@117", "Revenue@105".
#pragma once

#include "builder/engine/expr/calculation.h"
#include "builder/engine/text/property.h"

namespace engine {

struct ExpressionText {
    struct Piece {
        TokenCode code;
        ValueKind kind;
        std::string text;  // of a literal or reference
        std::int32_t begin, length;
        char quote = 0;  // around it
    };
    std::vector<Piece> pieces{};
    bool given = false;
    std::uint32_t line = 1;
    Ref<Calculation> known{};  // of an object that is written
    ObjectType owner{};

    // False: the token is no part of an expression.
    bool add(const TextToken& token, std::uint64_t origin);
    // What the reference at a place stands for; null when that is nothing.
    Ref<Object> objectAt(std::size_t place, const TextContext& context) const;
};

// What stands behind "Calc".
void readExpression(Reader& reader, ExpressionText& expression);
// Whether all that it names is there already.
bool isKnown(Reader& reader, const ExpressionText& expression);
void writeExpression(Writer& writer, Keyword keyword, const ExpressionText& expression);

// Puts a part behind the others of a calculation, or its end.
void append(Ref<Calculation> calculation, const ExpressionText::Piece& piece, Ref<Object> object);
void appendEnd(Ref<Calculation> calculation);
// A new one, with the text that the editor shows. Null for an expression that wasn't given, or is empty. A name that
// stands for nothing stays without an object, and the batch log has it.
Ref<Calculation> makeCalculation(Reader& reader, const ExpressionText& expression);

// Refuses one that nobody could work out, by the name of its owner. One that names what isn't there may come right.
void checkCalculation(Reader& reader, Ref<Calculation> calculation, ObjectType context, const std::string& owner,
                      ValueKind result = ValueKind::Number);

template <class S>
Property<S> calculation() {
    return {
        Keyword::Calc, [](Reader& reader, S& settings) { readExpression(reader, settings.expression); },
        [](Writer& writer, Keyword word, const S& settings) { writeExpression(writer, word, settings.expression); }};
}

}  // namespace engine
