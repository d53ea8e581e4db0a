// Looks for categories by one of their texts, forth and back. There is one search at a time: a new one ends the last.
//
//     CategorySearch search({.text = "notebook"});
//     LwCategory found = search.next();   // throws LwError when there is none, or no other
#pragma once

#include <memory>

#include "builder/modelaccess/dimension.h"

namespace modelaccess {

class CategorySearch {
  public:
    enum class Match : std::uint8_t { Anywhere, AtStart, AtEnd, Whole, Wildcards };
    struct Settings {
        std::string text{};
        Match match = Match::Anywhere;
        bool matchCase = false;
        SearchField field = SearchField::LabelOrCode;
        LwDimension dimension{};  // none: all
        LwLevel level{};          // none: all
    };
    explicit CategorySearch(Settings settings) : settings_(std::move(settings)) {}

    LwCategory next();
    LwCategory previous();  // throws 35009 where no search has begun
    // Goes on with another text.
    void look(std::string_view text, bool matchCase);
    // How many categories were looked at since the last call of next() or previous().
    std::size_t searched() const { return *searched_; }

  private:
    Settings settings_;
    bool begun_ = false;
    // The engine counts on while it keeps the search.
    std::shared_ptr<std::size_t> searched_ = std::make_shared<std::size_t>(0);
};

}  // namespace modelaccess
