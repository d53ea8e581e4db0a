// What is offered can be written, and what is written can be stored.
#include "builder/expression/modellanguage.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "builder/modelaccess/error.h"
#include "builder/modelaccess/testhost/testmodel.h"

namespace expressions {
namespace {

using namespace modelaccess;
using testing::ElementsAre;

// Opens folders one level deep: their members are taken as they come, without looking for folders
// among them.
std::vector<Offer> leavesOf(const std::vector<Offer>& offers) {
    std::vector<Offer> leaves;
    for (const Offer& offer : offers) {
        if (!offer.isFolder()) {
            leaves.push_back(offer);
            continue;
        }
        const std::vector<Offer> members = offer.members();
        leaves.insert(leaves.end(), members.begin(), members.end());
    }
    return leaves;
}

std::string labelsOf(const std::vector<Offer>& offers) {
    std::string labels;
    for (const Offer& offer : offers) labels += (labels.empty() ? "" : " ") + offer.label;
    return labels;
}

// The caret is put at the end of the text, so the labels are those of what can follow its last
// word.
std::string offered(ExpressionLanguage& language, std::string_view text) {
    return labelsOf(language.offers(language.read(text), text.size()));
}

// The words that are wrong, each with its fault.
std::string faults(ExpressionLanguage& language, std::string_view text) {
    // Each fault gives the word in brackets and the number of its fault, such as [avg]1. An empty
    // result means that nothing is marked.
    std::string faults;
    for (const ExpressionWord& word : language.read(text))
        if (word.fault != Fault::None)
            faults += "[" + std::string(text.substr(word.begin, word.length)) + "]" +
                      std::to_string(static_cast<int>(word.fault));
    return faults;
}

// The model has to stay the first member: members are initialised in the order of their
// declaration, and the objects and languages below are found in it.
struct Everything : testing::Test {
    TestModel test;
    LwDimension products = test.model.dimensions().find("Products");
    LwMeasure margin = test.model.measures().find("Margin");
    ModelLanguage measure{LwExpression(margin)};
    LwColumn doubled = test.model.sources().find("Sales").columns().find("Double");
    ModelLanguage column{LwExpression(doubled)};
    ModelLanguage category{LwExpression(products.findCategory("Share of notebooks"))};
    ModelLanguage definition{LwExpression(products.calculations().find("Growth"))};
};

// The labels are compared as one string, so an offer that is missing, additional or in another
// place fails the case.
TEST_F(Everything, OffersWhatCanStandAtEachPlace) {
    struct Case {
        ModelLanguage& language;
        const char *text, *offers;
    } const cases[] = {
        {measure, "", "Functions Measures ( + - if Number"},
        {measure, "\"Revenue\" ", "* + - / ^"},
        {measure, "if ( \"Revenue\" ", "!= * + - / < <= = > >= ^"},
        {measure, "average ", "("},
        {category, "", "Functions ( + - Number Single Category"},
        {category, "average ( ", "Functions ( Single Category"},
        {definition, "", "Functions ("},
        {definition, "average ( ", "Levels Category Set"},
        {definition, "average ( catset ( \"Some\" ) ", "Some )"},
        {column, "\"Price\" ", "* + - / ^"},
    };
    for (const Case& each : cases) EXPECT_EQ(offered(each.language, each.text), each.offers) << each.text;
}

// The empty text still has a word of length zero at its end, and that one bears the mark, hence
// []5. A name whose quote isn't closed is marked up to the end of the text.
TEST_F(Everything, MarksWhatIsWrongWhereItStands) {
    struct Case {
        ModelLanguage& language;
        const char *text, *faults;
    } const cases[] = {
        {measure, R"("Revenue" - "Cost" * 0.5)", ""},
        {measure, "", "[]5"},
        {measure, R"("Revenue" - avg ( "Cost" ))", "[avg]1"},
        {measure, R"("Revenue" - "Nobody" * 2)", "[\"Nobody\"]2"},
        {measure, R"("Revenue" - "Cost)", "[\"Cost]4"},
        {measure, R"("Revenue" "Cost")", "[\"Cost\"]5"},
        {measure, R"(floor ( "Revenue" ))", "[floor]5"},
        {measure, R"(1 MeasureDelete "Cost")", "[MeasureDelete]1"},
        {measure, R"(1 Use "more.mdl")", "[Use]1[\"more.mdl\"]2"},
        {measure, "1 // 2", "[/]5"},
        {column, R"("Price" * 'two')", "['two']6"},
        {column, "days-to-end-of-month ( 2024-02-31 )", "[2024-02-31]1"},
    };
    for (const Case& each : cases) EXPECT_EQ(faults(each.language, each.text), each.faults) << each.text;
}

// Writes an expression of what is offered at each place, until it is complete. Checks each step.
std::string write(ExpressionLanguage& language, std::mt19937& random, const std::string& category) {
    // MostWords gives up texts that don't come to an end. FewWords keeps them from ending at once:
    // an end counts from word 5 on, when five offers have been written.
    constexpr int MostWords = 60, FewWords = 4;
    std::string text;
    for (int word = 0; word < MostWords; ++word) {
        const std::vector<ExpressionWord> words = language.read(text);
        // The last word is the empty one at the end of the text. Without a fault there, nothing is
        // missing and the expression is complete.
        if (word > FewWords && words.back().fault == Fault::None) return text;
        const std::vector<Offer> leaves = leavesOf(language.offers(words, text.size()));
        EXPECT_FALSE(leaves.empty()) << text;
        if (leaves.empty()) break;
        const Offer& chosen = leaves[random() % leaves.size()];
        // An offer with << in it can't be read as it stands, so the name of a real category in
        // quotes replaces its whole text.
        const bool isPlaceholder = chosen.text.find("<<") != std::string::npos;
        text += (isPlaceholder ? inQuotes(category) : chosen.text) + " ";
        // Only the empty word at the end may have a fault here, since a text that is still being
        // written lacks something there.
        for (const ExpressionWord& now : language.read(text))
            EXPECT_TRUE(now.fault == Fault::None || now.length == 0) << text << "\n" << text.substr(now.begin);
        if (testing::Test::HasFailure()) break;
    }
    // Empty tells the caller that no complete expression came about, be it for want of offers, a
    // failed check or too many words.
    return {};
}

// Codes tell categories apart, labels may not.
TEST_F(Everything, RefusesNamesOfSeveralThings) {
    // Both categories now have the label Notebook, so that name fits two and gets fault 3, while
    // Lined still finds one of them by its code.
    for (const char* code : {"Lined", "Sketchbook"}) products.findCategory(code).rename("Notebook");
    EXPECT_EQ(faults(category, R"("Notebook" / "Lined")"), "[\"Notebook\"]3");
    EXPECT_EQ(faults(category, R"("Fountain" / "Lined")"), "");
}

// Whatever bytes are typed, the words lie in the text one behind the other.
TEST_F(Everything, ReadsAnyBytes) {
    std::mt19937 random(2);
    // The zero byte is made with a count, since a string made from the literal alone would end
    // before it.
    const std::string parts[] = {"\"Revenue\"",
                                 "'",
                                 "\"",
                                 "(",
                                 ")",
                                 "if",
                                 "level",
                                 "catset",
                                 "1.5",
                                 "2024-01-01",
                                 "\n",
                                 "\xf0\x9f",
                                 "@",
                                 "\"Some@Set@449\"",
                                 std::string(1, '\0'),
                                 "-",
                                 " ",
                                 "average",
                                 "/*",
                                 "//",
                                 "e9",
                                 "."};
    for (int i = 0; i < 3000; ++i) {
        std::string text;
        // The count is drawn once, from 0 to 11. Three times out of four a known part is added,
        // otherwise a single byte of any value.
        for (unsigned n = random() % 12; n > 0; --n)
            text += random() % 4 ? parts[random() % std::size(parts)] : std::string(1, static_cast<char>(random()));
        for (ModelLanguage* language : {&measure, &column, &category, &definition}) {
            // Gaps between words are allowed, as for blanks, but a word that begins before the end
            // of the last one fails.
            std::size_t end = 0;
            const std::vector<ExpressionWord> words = language->read(text);
            for (const ExpressionWord& word : words) {
                ASSERT_GE(word.begin, end);
                end = word.end();
            }
            // The last word begins where the text ends, even in an empty text. write() relies on
            // this when it looks at words.back().
            ASSERT_EQ(words.back().begin, text.size());
            // The caret can be at any byte, within a word or behind the last one; adding 1 also
            // avoids a division by zero for empty texts. The offers aren't looked at: the call
            // just has to return.
            language->offers(words, random() % (text.size() + 1));
        }
    }
}

// Words and names, whatever the blanks between them.
std::string meaningOf(ExpressionLanguage& language, std::string_view text) {
    std::string meaning;
    for (const ExpressionWord& word : language.read(text)) {
        // Constants are compared by their letters. Other words count by code and object, so two
        // ways of naming the same object have the same meaning.
        const bool isLiteral = word.code == TokenCode::Constant;
        meaning += isLiteral ? std::string(text.substr(word.begin, word.length))
                             : std::to_string(static_cast<int>(word.code)) + ":" + std::to_string(word.object.id());
        meaning += " ";
    }
    return meaning;
}

// An unknown word is the first that is wrong, wherever it is put.
void marksUnknownWord(ExpressionLanguage& language, const std::string& text, std::mt19937& random) {
    // The text passed in has to be free of faults. The empty last word can be chosen too, which
    // puts the unknown word at the very end.
    const std::vector<ExpressionWord> words = language.read(text);
    const std::size_t place = words[random() % words.size()].begin;
    const std::string wrong = text.substr(0, place) + " nosuchword " + text.substr(place);
    for (const ExpressionWord& word : language.read(wrong))
        if (word.fault != Fault::None) {
            // The blank put in front shifts the unknown word by one: at place 0 it begins at byte
            // 1. Words behind it may be wrong as a result, so only the first fault is checked.
            EXPECT_EQ(word.begin, place + 1) << wrong;
            return;
        }
    ADD_FAILURE() << "nothing is marked in " << wrong;
}

template <class T>
std::string stored(const T& object, const std::string& text) {
    // The text goes through an edit copy into the model and is then asked of the object itself, so
    // the result is what the model makes of it and not the string passed in.
    Edit<T> edit(object);
    edit->expression = text;
    edit.update();
    return LwExpression(object).text();
}

TEST_F(Everything, TakesAllThatItOffers) {
    constexpr unsigned Expressions = 600;
    // With a fixed seed the choices are the same in each run, so a failure can be repeated.
    std::mt19937 random(1);
    ModelLanguage* const languages[] = {&measure, &column, &category, &definition};
    unsigned complete = 0;
    for (unsigned i = 0; i < Expressions && !HasFailure(); ++i) {
        // The languages take turns: expression 0 is for the measure, 1 for the column, 2 for the
        // category, 3 for the definition, 4 for the measure again.
        ModelLanguage& language = *languages[i % 4];
        const std::string text = write(language, random, "Lined");
        if (text.empty()) continue;
        ++complete;
        marksUnknownWord(language, text, random);
        // Definitions can name only one set or level, which the model finds out when it makes their categories.
        if (&language == &definition) continue;
        EXPECT_NO_THROW(language.verify(text)) << text;
        // Each text is stored in the object whose language wrote it. Definitions have left the
        // loop above, so the last case can only be the column.
        const std::string printed = &language == &measure    ? stored(margin, text)
                                    : &language == &category ? stored(products.findCategory("Share of notebooks"), text)
                                                             : stored(doubled, text);
        EXPECT_EQ(meaningOf(language, printed), meaningOf(language, text)) << text << "\n" << printed;
    }
    // More than 60 of the 600 have to be complete, or the test could pass with hardly anything
    // checked.
    EXPECT_GT(complete, Expressions / 10);
}

}  // namespace
}  // namespace expressions
