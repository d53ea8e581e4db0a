// Categories, and the calculations that make some of them. Their settings stand in settings.h.
#pragma once

#include "builder/modelaccess/list.h"

namespace modelaccess {

class LwCalcDef;
class LwCategorySet;
class LwDimension;
class LwDrillDown;
class LwLevel;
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

    LwDimension dimension() const;
    LwLevel level() const;          // none of roots, drill paths and specials
    LwCalcDef calculation() const;  // the definition that made it, if one did
    CategoryKind categoryKind() const;
    bool isCalculated() const;
    bool canChangeCalculation() const;  // not when a definition made it
    bool isSpecial() const;             // it lies outside the levels
    bool isRelativeTime() const;        // a special that stands for periods
    Outcome canCalculate() const;       // None, or why it can't become a calculated one
    unsigned depth() const;             // steps below the root, which has 0
    unsigned depth(const LwDrillDown& drillDown) const;
    bool isSuppressed() const;
    bool isFiltered() const;        // clipped: with all below it
    std::uint32_t lastUse() const;  // by the data, YYYYMMDD

    // Each enters the model at its first update(); without `before` behind its siblings.
    Edit<LwCategory> newCategory() const;  // at the lowest level
    Edit<LwCategory> newCategory(const LwLevel& level, const LwCategory& before = {}) const;
    Edit<LwCategory> newSpecial(const LwCategory& before = {}) const;

    // ---- Places

    void moveToLevel(const LwLevel& level) const;
    // To another parent, or among its siblings; without `before` behind them. Below a special a regular category
    // becomes a member, and keeps its place in the levels.
    void moveBelow(const LwCategory& parent, const LwCategory& before = {}) const;
    Outcome canMoveBelow(const LwCategory& parent) const;  // None, or why not
    // Makes the deeper of two categories a child of the other; a special gets the other as a member.
    void connect(const LwCategory& other) const;
    void connect(const LwCategory& other, const LwDrillDown& drillDown) const;
    // Members of a special category, which keep their places in the levels.
    void removeMember(const LwCategory& member) const;
    void moveMember(const LwCategory& member, const LwCategory& to, const LwCategory& before = {}) const;

    // ---- States that hold in all cubes. The user is asked when a cube may be out of step afterwards.

    void setSuppressed(bool on) const;
    void setFiltered(bool on) const;
    // Lets a dimension of its own begin here, or ends that.
    bool canChangeSubdimension() const;
    void makeSubdimension() const;
    void endSubdimension() const;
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
//
//     Savepoint savepoint(model);
//     const LwCalcDef growth = dimension.addCalculation("Growth");   // is in the model, so that expressions can name
//     growth.addSet("Some").addCategory(lined);                       // its sets
//     Edit<LwCalcDef> edit(growth);
//     edit->expression = "average ( catset ( \"Some\" ) )";
//     edit.update();                                                 // makes the categories
//     savepoint.keep();
class LwCalcDef : public HandleOf<ObjectType::CalculationDefinition> {
  public:
    using Settings = CalculationSettings;
    using HandleOf::HandleOf;

    ObjectList<LwCategorySet> sets() const { return {*this, ObjectType::CategorySet}; }

    LwDimension dimension() const;
    bool canGroup() const;                                    // until it has made categories
    LwCategorySet addSet(std::string_view label = {}) const;  // none: "Set 1", by the smallest number that is free
    void removeUnreferencedSets() const;                      // those that the expression doesn't name
    void purge() const;                                       // deletes the categories that it made
};

class LwCategorySet : public HandleOf<ObjectType::CategorySet> {
  public:
    using Settings = CategorySetSettings;
    using HandleOf::HandleOf;

    ObjectList<LwCategory> categories() const { return {*this, ObjectType::Category}; }

    LwCalcDef calculation() const;
    void addCategory(const LwCategory& category) const;  // once
    void removeCategory(const LwCategory& category) const;
    void moveCategory(const LwCategory& category, std::size_t place) const;
};

}  // namespace modelaccess
