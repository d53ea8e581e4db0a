// What a subcube takes over of its source: for each dimension a new root with what is kept below it, the measures that
// were chosen, and those that their calculations need, hidden.
//
// A subcube only shows what the user classes in force may see; a dimension that they don't see is left out. What the
// shown figures need besides is kept hidden, and stays closed to the same classes.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <unordered_set>
#include <vector>

#include "dataserver/local/context.h"

namespace local {

class SubcubePlan {
  public:
    // Categories that nobody is to see may be needed for the figures of others.
    enum class Needs : std::uint8_t { Visible, AllWithRows, All };

    struct Dimension {
        std::size_t place = 0;  // in the source's table
        std::uint32_t root = 0;
        bool isWhole = false;                       // rows anywhere in the source's dimension belong to it
        std::vector<std::uint32_t> categories;      // all that are kept, those of the tree first
        std::unordered_set<std::uint32_t> kept;     // the same
        std::unordered_set<std::uint32_t> regular;  // those that hang below the root by main links
        Needs needs = Needs::Visible;
        bool withoutSpecials = false;              // some figures would be wrong for special categories
        std::unordered_set<std::uint32_t> hidden;  // those that are only needed
        std::vector<std::uint32_t> closed;         // tops of what is left out because it may not be seen
        bool hasFiltered = false;                  // filters hide some categories, which aren't kept

        void add(std::uint32_t category) {
            if (kept.insert(category).second) categories.push_back(category);
        }
        // Nothing is kept any more; what is needed and what would be wrong stays known.
        void clear() {
            categories.clear();
            for (auto* some : {&kept, &regular, &hidden}) some->clear();
            closed.clear();
            hasFiltered = false;
        }
    };
    struct Measure {
        std::size_t place = 0;
        bool hidden = false;    // others need it, nobody has chosen it
        bool asStored = false;  // what it was calculated from isn't kept, so its values become plain ones

        // For values that come from above the subcube (sharedmeasures.cpp).
        std::string calculation = {};          // takes the place of the measure's own rows
        std::uint32_t copy = 0;                // a hidden copy has an id of its own,
        std::vector<std::uint32_t> from = {};  // and takes, in these of dimensions(), the rows of another category
        bool isMoney = true;                   // false: it can't be shown in other currencies
    };

    // A measure that is known only down to a category.
    struct Leaf {
        std::uint32_t measure, category;
        std::uint16_t kind;               // as SetLeaf takes it
        std::uint32_t allocationMeasure;  // by which its values are shared out below
    };

    // At most one category of each dimension; a dimension that isn't named is kept whole.
    // `mayBeWhole`: choosing everything isn't refused.
    static Result<SubcubePlan> make(CubeConnection& cube, std::span<const std::uint32_t> chosen,
                                    bool mayBeWhole = false);
    // Of a virtual cube's categories only those of its control cube stay, and periods of members that don't take part;
    // the others come from the members.
    Result<> keepControl(std::span<const std::size_t> members);

    const std::vector<Dimension>& dimensions() const { return dimensions_; }  // but that of the measures
    const Dimension& measureDimension() const { return measureDimension_; }
    const std::vector<Measure>& measures() const { return measures_; }
    const std::vector<Leaf>& leaves() const { return leaves_; }
    // Classes that the subcube is to know as well.
    const std::vector<ClassRecord>& classes() const { return classes_; }
    // Measures whose figures would be wrong in the subcube, and those that need them.
    const std::unordered_set<std::uint32_t>& leftOut() const { return leftOut_; }
    // Some rows are hidden from the user: totals that were made with them can't be taken over.
    bool hasHiddenRows() const { return hasHiddenRows_; }
    // Categories without rows were left out.
    bool dropsEmpty() const { return !filled_.empty(); }
    // A special category was chosen that can't be a root, and its parent took its place.
    bool replacedSpecial() const { return replacedSpecial_; }

  private:
    explicit SubcubePlan(CubeConnection& cube) : cube_(&cube) {}

    Result<> checkClasses();
    void keepClasses();
    Result<> choose(std::span<const std::uint32_t> chosen, bool mayBeWhole);
    Result<std::uint32_t> rootFor(std::uint32_t chosen);

    Result<> keepAll();
    Result<> keepOnce();
    void findNeeds();
    Result<> findFilled();

    // keptmeasures.cpp
    Result<> chooseMeasures();
    Result<> addChosenMeasures();
    Result<> addNeededMeasures();
    Result<> findStored();
    Result<std::vector<std::uint32_t>> neededBy(const MeasureEntry& measure);
    Result<bool> takesHiddenPeriod(const MeasureEntry& measure);
    Result<bool> takesUndated(const MeasureEntry& measure);
    Result<> findLeaves(const MeasureEntry& measure);
    Result<> placeMeasures();

    // sharedmeasures.cpp
    struct End;
    static std::vector<bool> areAbove(const std::vector<End>& ends);
    Result<bool> isAllocated(std::uint32_t measure);
    Result<std::vector<End>> endsOf(const MeasureEntry& measure);
    Result<bool> canBeCopied(const std::vector<End>& ends);
    bool isAddedUpInTime(const MeasureEntry& measure, const std::vector<End>& ends) const;
    Result<bool> isAlikeInMembers(std::uint32_t measure, const std::vector<End>& ends, bool hasShares);
    Result<bool> isLost(const MeasureEntry& measure, const std::vector<End>& ends, bool canBeCopied);
    Result<> takeFromAbove();
    void takeFromAbove(std::size_t measure, const std::vector<End>& ends);
    void calculate(std::size_t measure, std::uint32_t copy, const std::vector<End>& ends);
    std::uint32_t copyOf(std::uint32_t measure, const std::vector<End>& ends, const std::vector<bool>& atEnd);
    Result<> keepCurrency();

    // keptcategories.cpp. `filled`: only these; null: all.
    using Ids = std::unordered_set<std::uint32_t>;
    Result<> keepCategories(Dimension& dimension, const Ids* filled);
    Result<bool> staysBelowRoot(Dimension& dimension, const CategoryRecord& category, const Ids* filled);
    Result<> findShared(Dimension& dimension);
    Result<bool> keepSpecial(Dimension& dimension, std::uint32_t category, Ids& seen);
    Result<bool> hasClosedMembers(const Dimension& dimension, std::uint32_t special);
    Result<> dropUncalculable(Dimension& dimension);

    CubeConnection* cube_;
    std::vector<Dimension> dimensions_;
    Dimension measureDimension_;
    std::uint32_t topMeasure_ = 0;  // what was chosen of it
    std::vector<Measure> measures_;
    std::vector<Leaf> leaves_;
    std::vector<ClassRecord> classes_;
    std::vector<std::uint32_t> neededByCategories_;  // measures that calculated categories refer to
    Ids leftOut_;
    std::vector<Ids> filled_;  // for each dimension the categories with rows; none: empty ones are kept, too
    bool hasHiddenRows_ = false;
    bool replacedSpecial_ = false;
};

}  // namespace local
