// The language in which measures, columns, categories and calculation definitions are calculated.
//
//     ModelLanguage language{LwExpression(measure)};
//     const auto words = language.read("\"Revenue\" ");
//     language.offers(words, 10);    // + - * / ^ ...
#pragma once

#include <optional>
#include <set>

#include "builder/expression/categorysets.h"

namespace expressions {

class ModelLanguage : public ExpressionLanguage {
  public:
    // Asked for a column that has none that can be calculated with; None: it stays as it is.
    using AskDataClass = std::function<modelaccess::DataClass()>;
    explicit ModelLanguage(modelaccess::LwExpression expression, AskDataClass askDataClass = {});

    std::vector<ExpressionWord> read(std::string_view text) override { return expression_.read(text); }
    std::vector<Offer> offers(Words words, std::size_t caret) override;
    std::string tip(const ExpressionWord& word) override;
    void verify(std::string_view text) override;
    void finish(std::string_view text) override;
    bool settle(std::string_view text, Words words, std::size_t caret) override;
    Offer offerFor(const modelaccess::LwObject& object) override;

  private:
    void addWords(std::vector<Offer>& offers, std::uint32_t expected) const;
    void addValues(std::vector<Offer>& offers, std::uint16_t kinds) const;
    void addFunctions(std::vector<Offer>& offers, std::uint16_t kinds) const;
    void addObjects(std::vector<Offer>& offers, std::uint16_t kinds) const;
    void addOperands(std::vector<Offer>& offers, language::MessageId title, const char* icon,
                     std::uint16_t kinds) const;
    void addLevels(std::vector<Offer>& offers, std::uint16_t kinds) const;

    bool askForClass(const ExpressionWord& word, std::size_t caret);

    modelaccess::LwExpression expression_;
    std::optional<CategorySets> sets_;  // of a calculation definition
    AskDataClass askDataClass_;
    std::set<std::uint32_t> asked_;  // columns
};

// A name as it stands in expressions.
std::string inQuotes(std::string_view name);
// The same in parentheses behind "Level" or "Catset".
std::string inWord(modelaccess::TokenCode word, const std::string& name);

}  // namespace expressions
