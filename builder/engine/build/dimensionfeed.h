// A dimension and the columns of one source that feed it: gives each row its category.
//
// Rows with equal texts lie in the same category, so each combination of texts is worked out once. What is known many
// threads look up; the rest is asked row by row (rowplaces.h).
#pragma once

#include <span>
#include <string>
#include <vector>

#include "builder/engine/build/categoryfinder.h"

namespace engine {

// Answers beside the numbers of categories.
inline constexpr CategoryNumber UnknownRow = 0xFFFFFFFF, DiscardedRow = 0xFFFFFFFE;
// Unknown, but as another row of the block, whose number is in the lower bits.
inline constexpr CategoryNumber RepeatedRow = 0x80000000;
inline bool isRepeated(CategoryNumber answer) {
    return answer >= RepeatedRow && answer < DiscardedRow;
}

class DimensionFeed {
  public:
    DimensionFeed(Ref<Query> query, CategoryNumbers& categories, PassFindings& findings);

    bool hasLevels() const { return finder_.hasLevels(); }
    CategoryNumbers& categories() const { return categories_; }

    // Fills in the answers for some rows of the open source's block, from `first` on, and adds those that are unknown
    // or discarded to `open`. Threads may do this side by side, each as another worker.
    void lookUp(std::size_t first, std::span<CategoryNumber> rows, std::vector<std::uint32_t>& open, unsigned worker);

    // The same for a single row, with whatever it takes.
    enum class Answer : std::uint8_t {
        Lasting,        // equal rows have the same
        OfRow,          // each row must be asked for
        ChangesOthers,  // what was answered before may be wrong now
        Failed,         // with the session's error
    };
    Answer ask(std::size_t row, CategoryNumber& answer);

  private:
    struct Entry {
        std::uint64_t hash = 0;
        std::uint32_t texts = 0;
        CategoryNumber answer = UnknownRow;  // an unused entry has this
    };
    // The texts of rows one behind the other, each behind its length.
    class TextPool {
      public:
        std::uint32_t add(std::span<const std::string_view> texts);
        bool has(std::uint32_t at, std::span<const std::string_view> texts) const;
        std::size_t size() const { return bytes_.size(); }
        void clear() { bytes_.clear(); }

      private:
        std::string bytes_;
    };
    // What one thread works with.
    struct Worker {
        std::vector<ColumnReader> columns{};
        std::vector<std::string_view> row{};  // the texts in hand
        std::vector<Entry> unknown{};         // of the rows in hand, each answered with the first of its kind
        TextPool unknownTexts{};

        std::uint64_t readTexts(RowPlace place);  // gives their hash
    };

    std::size_t placeOf(std::uint64_t hash, const Worker& worker) const;
    static CategoryNumber repeated(std::uint64_t hash, std::size_t row, Worker& worker);
    void grow();
    void clear();

    CategoryNumbers& categories_;
    CategoryFinder finder_;
    unsigned elements_;  // rows of each record
    std::vector<Worker> workers_;
    std::vector<Entry> entries_;
    std::size_t used_ = 0;
    TextPool texts_;
};

}  // namespace engine
