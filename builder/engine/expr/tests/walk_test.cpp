/*
 * Tests of walk() on tokens made from short texts, without a store of objects. The helpers turn a
 * text into tokens, walk them and reduce the outcome to something that can be compared: a string
 * of marked places, a kind, or the printed text. The tests go from the marks over the resulting
 * kind and the offers for the editor to printing. The last one feeds random tokens and only asks
 * that the walk comes to an end.
 */
#include "builder/engine/expr/walk.h"

#include <gtest/gtest.h>

#include <random>

#include "builder/engine/expr/tests/typed.h"

namespace engine {
namespace {

// The contexts under short names for the tables below. A calculation definition is walked with
// ObjectType::Dimension.
constexpr auto Category = ObjectType::Category, Definition = ObjectType::Dimension, Column = ObjectType::Column,
               Measure = ObjectType::Measure;

// The places of the wrong tokens: "3s 5k" for a syntax error at the third and a kind error at the fifth.
std::string errors(std::string_view text, ObjectType context) {
    std::vector<PlainToken> tokens = typed::tokens(text);
    const Walked walked = walk(tokens, {.context = context});
    std::string found;
    for (std::size_t i = 0; i < tokens.size(); ++i) {
        // walk() leaves its marks in the tokens themselves, so they are read from there and not
        // from what it returns. They come out in the order of the text, whichever was found first.
        if (!(tokens[i].expected & (SyntaxError | KindError))) continue;
        if (!found.empty()) found += ' ';
        // Places count from one and the End token has one too, so an empty text gives "1s". A
        // token with both marks would show as 's'.
        found += std::to_string(i + 1) + (tokens[i].expected & SyntaxError ? 's' : 'k');
    }
    // A marked expression must have no kind. The reverse is not asked, since a walk without errors
    // can still end with a kind that does not fit the wanted one.
    EXPECT_TRUE(found.empty() || walked.kind == ValueKind::Null) << text;
    return found;
}

std::string nested(std::string_view before, std::string_view middle, std::string_view behind, int times) {
    std::string text(middle);
    // Wraps from the inside out: "( ", "1", " )" and 2 give "( ( 1 ) )".
    for (int i = 0; i < times; ++i) text = std::string(before) + text + std::string(behind);
    return text;
}

TEST(Walk, MarksWhatIsWrongAndGoesOn) {
    struct Case {
        std::string text;
        ObjectType context;
        std::string_view errors;
    };
    // Many of these show that one mistake is marked once. In "n ) + t" the stray parenthesis
    // becomes a value of kind Null, so t is not blamed as well. With eleven parentheses the
    // eleventh is refused at 11, the number stands at 12, ten ends follow up to 22, and the one
    // left over is wrong at 23.
    for (const Case& one : std::initializer_list<Case>{
             {"n + m", Column, ""},
             {"n + t", Column, "3k"},
             {"n + t * d", Column, "3k 5k"},
             {"n )", Column, "2s"},
             {"n ) + t", Column, "2s"},
             {"n + ) + upper ( n )", Column, "3s 5k 7k"},
             {"( n", Column, "3s"},
             {"n > m", Column, "2s"},
             {"n and m", Column, "2s"},
             {"absolute ( n , m )", Column, "4s"},
             {"absolute n", Column, "2s"},
             {"mod ( n )", Column, "4s"},
             {"today ( )", Column, "2s 3s"},
             {"accumulate ( n )", Column, "1s"},
             {"NULL", Column, "1s"},
             {"", Column, "1s"},
             {"if ( n ) then ( m ) else ( m )", Column, "3k"},
             {"if ( n > m ) then ( m ) else ( t )", Column, "13k"},
             {"if ( n > m then ( m ) else ( NULL )", Column, "6s"},
             {"if ( n not = m ) then ( m ) else ( n )", Column, "4s"},
             {"if ( isnull ( n ) ) then ( 0 ) else ( n )", Measure, ""},
             {"if ( isnull ( n ) ) then ( 0 ) else ( n )", Column, "3s"},
             {"average ( A , 2 )", Category, ""},
             {"average ( 2 , A )", Category, "3k"},
             {"percent-growth ( A , B ) + A", Category, ""},
             {"change ( A , n )", Category, "5k"},
             {"share ( n , m )", Measure, "3k 5k"},
             {"average ( catset ( Set ) )", Definition, ""},
             {"average ( level ( Set ) )", Definition, "5k"},
             {"average ( A )", Definition, "3s"},
             {"percent-growth ( level ( Region ) )", Definition, ""},
             {"share ( catset ( Set ) , A )", Definition, ""},
             {"share ( level ( Region ) , A )", Definition, "8k"},
             {nested("( ", "1", " )", 10), Column, ""},
             {nested("( ", "1", " )", 11), Column, "11s 23s"},
             {nested("absolute ( ", "1", " )", 200), Column, ""},
         })
        EXPECT_EQ(errors(one.text, one.context), one.errors) << one.text;
    // One call beyond the limit. Just the presence of a mark is asked, not its place.
    EXPECT_NE(errors(nested("absolute ( ", "1", " )", 201), Column), "");
}

TEST(Walk, GivesTheKindThatWasAskedFor) {
    const auto kind = [](std::string_view text, ValueKind result) {
        std::vector<PlainToken> tokens = typed::tokens(text);
        return walk(tokens, {.result = result}).kind;
    };
    EXPECT_EQ(kind("d - e", ValueKind::Number), ValueKind::Null);  // a count of days is no number, but can be compared
    EXPECT_EQ(kind("if ( d - e > 3 ) then ( n ) else ( NULL )", ValueKind::Number), ValueKind::Number);
    EXPECT_EQ(kind("d + 1", ValueKind::Date), ValueKind::Date);
    EXPECT_EQ(kind("d + 1", ValueKind::Char), ValueKind::Null);
    // A column of unknown kind takes on the kind that is asked for.
    EXPECT_EQ(kind("x", ValueKind::Char), ValueKind::Char);
}

TEST(Walk, TellsWhatMayStandAtEachToken) {
    std::vector<PlainToken> tokens = typed::tokens("if ( n = 1 ) then ( t ) else ( u )");
    walk(tokens, {.result = ValueKind::Char});
    // Asks that these offers are among those made; others may be there too. Places count from zero
    // here, unlike in errors(): token 5 is the first ")" and token 8 is t.
    const auto offers = [&](std::size_t token, std::uint32_t expected) {
        return (tokens[token].expected & expected) == expected;
    };
    EXPECT_TRUE(offers(0, ExpectIf | ExpectFunction | ExpectObject | ExpectLiteral));
    EXPECT_TRUE(offers(1, ExpectOpen));
    EXPECT_TRUE(offers(2, ExpectNot));
    EXPECT_TRUE(offers(3, ExpectPlus | ExpectDivide | ExpectPower | ExpectComparison | ExpectIsnull));
    EXPECT_TRUE(offers(5, ExpectClose));
    EXPECT_TRUE(offers(6, ExpectThen));
    EXPECT_TRUE(offers(9, ExpectJoin | ExpectClose));
    EXPECT_TRUE(offers(10, ExpectElse));
    EXPECT_TRUE(offers(12, ExpectNull));
    // The mask is compared as a whole: a branch of a Char expression may hold texts and nothing
    // else, not even a condition.
    EXPECT_EQ(tokens[8].allowed, maskOf(ValueKind::Char));
}

std::string printed(std::string_view text, ObjectType context, PrintMode mode, bool displayWords = false) {
    std::vector<PlainToken> tokens = typed::tokens(text);
    return walk(tokens, {.context = context, .print = true, .mode = mode, .displayWords = displayWords}).text;
}

TEST(Walk, PrintsWhatReadsBackToTheSameTokens) {
    // The texts are written just as the printer writes them, with quoted names and a blank behind
    // each part, the last included. So printing must give back the same string.
    for (const auto& [text, context] : std::initializer_list<std::pair<std::string_view, ObjectType>>{
             {"- \"n\" + ( \"m\" * 1.5 ) ^ 2 / 3 ", Column},
             {"if ( not \"t\" <> 'O''Neil' and \"n\" isnull ) then ( 2004-03-05 ) else ( NULL ) ", Column},
             {"substring ( \"t\" , 1 , char-length ( 'a \"b\"' ) ) ", Column},
             {"share ( catset ( \"Set\" ) , \"A\" ) + average ( level ( \"Region\" ) ) ", Definition}})
        EXPECT_EQ(printed(text, context, PrintMode::WithNames), text);
    EXPECT_EQ(printed("month-of-ymd-interval ( d )", Column, PrintMode::Plain, true),
              " month-of-ymd-interval ( \"d\" ) ");
    // In a definition a bare level gets its word when printed, while one already inside "level (
    // )" above does not get it twice.
    EXPECT_EQ(printed("\"Region\"", Definition, PrintMode::Plain), "Level ( \"Region\" ) ");
}

TEST(Walk, PrintsForCubes) {
    // For cubes "then" and "else" become commas within "iff( )", the isnull behind a value moves
    // in front of it, and "!=" is written "<>".
    EXPECT_EQ(printed("if ( n isnull or n != 0 ) then ( m / n ) else ( NULL )", Measure, PrintMode::Cube),
              "iff( ( isnull ( \"n\" ) or \"n\" <> 0 ) , ( \"m\" / \"n\" ) , ( NULL ) ) ");
}

// Nothing is compared: the test passes when walk() returns for each list. The seed is fixed, so a
// failure comes back on the next run.
TEST(Walk, EndsForAnyTokens) {
    std::mt19937 random(1);
    for (int i = 0; i < 20000; ++i) {
        // From 0 to 39 tokens, with an End token just by chance, so the walk also has to cope with
        // running past the end of the list.
        std::vector<PlainToken> tokens(random() % 40);
        for (PlainToken& token : tokens) {
            // About half the tokens come from a short list of words that open, part and close
            // things. Purely random codes would seldom lead into nested calls and branches.
            const bool isLikely = random() % 2;
            constexpr TokenCode Likely[]{TokenCode::Item,  TokenCode::Open,    TokenCode::Close,
                                         TokenCode::If,    TokenCode::Then,    TokenCode::Else,
                                         TokenCode::Comma, TokenCode::Average, TokenCode::Catset};
            token = {isLikely ? Likely[random() % std::size(Likely)] : TokenCode(random() % 256),
                     ValueKind(random() % 13), "text"};
        }
        const auto context = std::array{Category, Definition, Column, Measure}[random() % 4];
        walk(tokens, {.context = context, .print = true, .mode = PrintMode(random() % 4)});
    }
}

}  // namespace
}  // namespace engine
