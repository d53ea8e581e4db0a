// Categories, and the calculations that make some of them. Their settings stand in settings.h.
#pragma once

#include "builder/modelaccess/list.h"

namespace modelaccess {

class LwCategory;
class LwCategorySet;
struct CalculationSettings;
struct CategorySetSettings;
struct CategorySettings;

// A category at a glance, as lists, trees and diagrams show it. Its texts are good until the model changes.
struct CategoryRow;
class CategoryRows;

class LwCategory : public HandleOf<ObjectType::Category, ObjectType::SpecialCategory, ObjectType::RelativeTimeCategory,
                                   ObjectType::DrillDown, ObjectType::DateDrillDown> {
  public:
    using Settings = CategorySettings;
    using HandleOf::HandleOf;

    ObjectList<LwCategory> children() const { return {*this, ObjectType::Category, Which::Children}; }
    ObjectList<LwCategory> parents() const {
        return {*this, ObjectType::Category, Which::Parents};
    }  // one for each drill path that it lies on

    CategoryRows rows(std::size_t from = 0) const;  // its children, from any position on
    CategoryRows walk() const;                      // all below it, parents first
};

struct CategoryRow {
    LwCategory category{};
    std::string_view code{}, label{};  // label: none where the code stands for it
    CategoryKind kind = CategoryKind::None;
    bool calculated = false;
    bool generated = false;  // by a calculation definition
    bool suppressed = false;
    bool orphanage = false;
    std::uint32_t children = 0;
    std::uint32_t depth = 0;  // steps below the one where a walk began

    std::string_view name() const { return label.empty() ? code : label; }
};

// Rows one after the other, read in blocks. Can be gone through again, which begins anew.
//
//     for (const CategoryRow& row : dimension.walk()) print(row.name());
class CategoryRows {
  public:
    struct Reader;
    explicit CategoryRows(std::shared_ptr<Reader> reader) : reader_(std::move(reader)) {}

    class Iterator {
      public:
        using value_type = CategoryRow;
        using difference_type = std::ptrdiff_t;
        using iterator_category = std::input_iterator_tag;
        using pointer = const CategoryRow*;
        using reference = const CategoryRow&;

        const CategoryRow& operator*() const { return *row_; }
        const CategoryRow* operator->() const { return row_; }
        Iterator& operator++() {
            if (++row_ == end_) next();
            return *this;
        }
        void operator++(int) { ++*this; }
        friend bool operator==(const Iterator& a, std::default_sentinel_t) { return !a.row_; }

      private:
        friend class CategoryRows;
        explicit Iterator(Reader* reader) : reader_(reader) { next(); }
        void next();  // takes the next block; null at the end
        Reader* reader_;
        const CategoryRow* row_ = nullptr;
        const CategoryRow* end_ = nullptr;
    };
    Iterator begin() const;
    std::default_sentinel_t end() const { return {}; }

  private:
    std::shared_ptr<Reader> reader_;
};

// A calculation definition: one expression over sets of categories, from which calculated categories are made.
class LwCalcDef : public HandleOf<ObjectType::CalculationDefinition> {
  public:
    using Settings = CalculationSettings;
    using HandleOf::HandleOf;

    ObjectList<LwCategorySet> sets() const { return {*this, ObjectType::CategorySet}; }
};

class LwCategorySet : public HandleOf<ObjectType::CategorySet> {
  public:
    using Settings = CategorySetSettings;
    using HandleOf::HandleOf;

    ObjectList<LwCategory> categories() const { return {*this, ObjectType::Category}; }
};

}  // namespace modelaccess
