// The language of a metadata package, in which the filters and attributes of its queries are written. The service that
// keeps the package knows it; while there is none, any text will do.
#pragma once

#include "builder/expression/language.h"
#include "builder/modelaccess/packageservice.h"

namespace expressions {

class PackageLanguage : public ExpressionLanguage {
  public:
    PackageLanguage(modelaccess::PackageService* service, modelaccess::PackageText kind)
        : service_(service), kind_(kind) {}
    // Whether it is more than plain text.
    bool isKnown() const { return service_ && service_->readText(kind_, {}); }

    std::vector<ExpressionWord> read(std::string_view text) override;
    std::vector<Offer> offers(Words words, std::size_t caret) override;
    std::string tip(const ExpressionWord& word) override;
    std::string faultTip(const ExpressionWord& word) override;
    void verify(std::string_view text) override;
    std::vector<Offer> completions(Words words, std::size_t caret) override;
    Signature signature(Words words, std::size_t caret) override;

  private:
    const modelaccess::PackageWord* wordAt(std::size_t begin) const;
    std::string_view before(std::size_t caret) const { return std::string_view(text_).substr(0, caret); }

    modelaccess::PackageService* service_;
    modelaccess::PackageText kind_;
    std::string text_;  // that was read last
    std::vector<modelaccess::PackageWord> read_;
};

}  // namespace expressions
