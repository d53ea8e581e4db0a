// The language in which measures, columns, categories and calculation definitions are calculated.
//
//     ModelLanguage language{LwExpression(measure)};
//     const auto words = language.read("\"Revenue\" ");
//     language.offers(words, 10);    // + - * / ^ ...
#pragma once

#include "builder/expression/language.h"

namespace expressions {

class ModelLanguage : public ExpressionLanguage {
  public:
    explicit ModelLanguage(modelaccess::LwExpression expression);

    std::vector<ExpressionWord> read(std::string_view text) override { return expression_.read(text); }
    std::vector<Offer> offers(Words words, std::size_t caret) override;
    std::string tip(const ExpressionWord& word) override;
    void verify(std::string_view text) override { expression_.verify(text); }

  private:
    void addWords(std::vector<Offer>& offers, std::uint32_t expected) const;
    void addValues(std::vector<Offer>& offers, std::uint16_t kinds) const;
    void addFunctions(std::vector<Offer>& offers, std::uint16_t kinds) const;
    void addObjects(std::vector<Offer>& offers, std::uint16_t kinds) const;
    void addOperands(std::vector<Offer>& offers, language::MessageId title, const char* icon,
                     std::uint16_t kinds) const;
    void addLevels(std::vector<Offer>& offers, std::uint16_t kinds) const;

    modelaccess::LwExpression expression_;
};

// A name as it stands in expressions.
std::string inQuotes(std::string_view name);

}  // namespace expressions
