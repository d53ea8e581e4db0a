// A dimension and the columns of one source that feed it: gives each row its category.
//
// Rows with equal texts lie in the same category, so each combination of texts is worked out once. Blocks are looked
// through on one thread for each feed; what isn't known yet is asked row by row afterwards.
#pragma once

#include "builder/engine/build/categoryfinder.h"

namespace engine {

// Answers beside the numbers of categories.
inline constexpr CategoryNumber UnknownRow = 0xFFFFFFFF, DiscardedRow = 0xFFFFFFFE;

class DimensionFeed {
  public:
    DimensionFeed(Ref<Query> query, CategoryNumbers& categories, PassFindings& findings);

    bool hasLevels() const { return finder_.hasLevels(); }
    CategoryNumbers& categories() const { return categories_; }

    // Fills in the rows of the open source's block, record by record; UnknownRow where the answer isn't known. Touches
    // nothing that feeds share.
    void lookUp(unsigned elements, std::vector<CategoryNumber>& rows);
    // The same for a single row, with whatever it takes. False with the session's error.
    bool ask(RowPlace place, CategoryNumber& answer);
    // Whether answers may have changed since lookUp.
    bool forgot() const { return forgot_; }

  private:
    // The texts of a row lie one behind the other in texts_, each behind its length.
    struct Entry {
        std::uint64_t hash = 0;
        std::uint32_t texts = 0;
        CategoryNumber answer = UnknownRow;  // an unused entry has this
    };

    std::uint64_t readTexts(RowPlace place);
    bool hasTexts(const Entry& entry) const;
    Entry& entryOf(std::uint64_t hash);
    void grow();
    void clear();

    CategoryNumbers& categories_;
    CategoryFinder finder_;
    std::vector<ColumnReader> columns_;
    std::vector<std::string_view> row_;  // the texts in hand
    std::vector<Entry> entries_;
    std::size_t used_ = 0;
    std::string texts_;
    bool forgot_ = false;
};

}  // namespace engine
