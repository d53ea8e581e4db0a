// The sets of categories that a calculation definition names while it is written.
//
// A set enters the model when it is chosen, or when the typed name of one that doesn't exist is complete. It counts as
// long as the text names it, and keeps its members until the end, so that a step back brings back both.
#pragma once

#include "builder/expression/language.h"
#include "builder/modelaccess/category.h"

namespace expressions {

class CategorySets {
  public:
    explicit CategorySets(const modelaccess::LwCalcDef& definition) : definition_(definition) {}

    // Those that the text names, with their members. `kinds`: of what may stand at the caret.
    std::vector<Offer> offers(Words words, std::uint16_t kinds) const;
    // A new one, named by the next free number.
    Offer newSet(std::uint16_t kinds) const;
    // Makes those whose complete names nobody has. False: there were none.
    bool makeNamed(std::string_view text, Words words, std::size_t caret) const;
    // Throws LwError when one that is named is empty. Removes all others.
    void finish(Words words) const;

  private:
    std::vector<modelaccess::LwCategorySet> named(Words words) const;
    modelaccess::LwCalcDef definition_;
};

}  // namespace expressions
