// What is fixed for one cube before its first row: which dimensions and measures it has, what its records look like,
// and in which category of the cube a category of the source lies.
#pragma once

#include <deque>
#include <functional>

#include "builder/engine/build/cellmerger.h"
#include "builder/engine/build/classviews.h"
#include "builder/engine/build/workset.h"
#include "builder/engine/model/cube.h"
#include "builder/engine/model/measure.h"
#include "builder/engine/model/subset.h"

namespace engine {

struct Column;
struct Query;

// The numbers of all dimensions, shared by the sources and cubes of a build.
class BuildCategories {
  public:
    CategoryNumbers& of(Ref<Dimension> dimension);
    std::deque<CategoryNumbers>& all() { return dimensions_; }

  private:
    std::deque<CategoryNumbers> dimensions_;
};

// How a cube takes a category in.
enum class CubePlace : std::uint8_t {
    Written,     // when it is in use
    WithParent,  // its data stays with the parent
    Unseen,      // left out like that, but its rows must be known apart: written as a hidden leaf
    Out,         // with its data
};
// Whether its values are whole numbers of a limited size. Averages never are.
bool hasWholeNumbers(Ref<Measure> measure);
// As a cell keeps its values. Averages have more than are shown, as totals are made of them.
unsigned storedDecimals(Ref<Measure> measure);

// The column from which a source gives a measure its values, or null.
Ref<Column> columnOf(Ref<Measure> measure, Ref<Query> query);

class CubePlan {
  public:
    // What a member of a cube group has of the group's main dimension: all below its category, and the rest summed up
    // or not at all.
    struct MemberScope {
        Ref<Category> category;
        Ref<Level> detail;   // the lowest level; none: all
        Ref<Level> summary;  // the lowest one of other categories; none: these are left out
    };
    struct DimensionPlan {
        CategoryNumbers* categories;
        unsigned viewIndex;
        Ref<Category> root;       // in the cube: the apex of the view, or the dimension's root
        int time = -1, own = -1;  // words of the row's own category
        bool rootOnly = false;    // the cube that shows members together has no more of this dimension
        MemberScope member{};     // of a member in its group's main dimension
        std::vector<ClassView> classes{};
        bool foldsClosed = false;  // rows of hidden periods can't be told from others above them, whoever may see them
        std::vector<Ref<Level>> counted{};  // whose categories some measure counts
        // By number: where a category lies in the cube, DroppedRow, or NoCategory while that isn't known.
        std::vector<CategoryNumber> places{};

        CubePlace placeOf(Ref<Category> category) const;
        // Whether its rows also count in the cube on another drill path than its first.
        bool countsBeside(Ref<Category> category) const;

      private:
        // Whether some user class sees the rows of its parent, but not its own.
        bool isClosed(Ref<Category> category) const;
        bool isCounted(Ref<Category> category) const;
        CubePlace ownPlaceOf(Ref<Category> category) const;
    };
    struct MeasurePlan {
        Ref<Measure> measure;
        MeasureInclusion inclusion;
        int slot = -1;               // its value in a record; none for a measure that is calculated from others
        int weight = -1;             // of an average: the value that weighs it in the cube
        int ownWeight = -1;          // the same of those rows alone that have a value to be weighed
        bool weighedByCell = false;  // no source has both, so each cell weighs what it has
        bool hidden = false;         // the companion of an average
    };
    static constexpr CategoryNumber DroppedRow = 0xFFFFFFFE;

    // For a group the records keep their own categories: its members divide them.
    Outcome make(Ref<CubeDefinition> cube, BuildCategories& categories);

    Ref<CubeDefinition> cube() const { return cube_; }
    bool isGroup() const { return isGroup_; }
    std::deque<DimensionPlan>& dimensions() { return dimensions_; }
    const std::deque<DimensionPlan>& dimensions() const { return dimensions_; }
    const std::vector<MeasurePlan>& measures() const { return measures_; }
    const RecordLayout& layout() const { return layout_; }
    const MergeRules& rules() const { return rules_; }
    // For records that are cells already, and make the totals of partitions.
    MergeRules rulesOfSums() const;

    // Where a row of this category lies in the cube, or DroppedRow. What is known many threads may ask.
    CategoryNumber place(DimensionPlan& dimension, CategoryNumber number) {
        if (number < dimension.places.size() && dimension.places[number] != NoCategory) return dimension.places[number];
        return findPlace(dimension, number);
    }
    bool knowsPlace(const DimensionPlan& dimension, CategoryNumber number) const {
        return isGroup_ || (number < dimension.places.size() && dimension.places[number] != NoCategory);
    }

    // After the last record has come.
    void orderPeriods(WorkSet& records) const;
    // False when an average is weighed by a calculation, which only the cube knows: then cells can't be summed up here.
    bool knowsWeights() const;
    // Gives averages the weights that are known once the rows of a cell are merged.
    void weighCell(const RecordView& cell) const;
    bool weighsCells() const { return !weighted_.empty(); }  // else each cell is the row that the cube gets for it
    // Calls row(record) for each row that the cube gets for a cell: mostly the cell itself. Where a measure has not the
    // sum that weighs an average, the average goes into a row with its own weight, and the rest into another. What is
    // calculated for each row needs the whole sum beside the other values: then a third row takes the weight back.
    using Row = std::function<Outcome(std::byte* record)>;
    Outcome eachRow(std::byte* cell, const Row& row) const;

    // The message that whole numbers of a measure have become too large, so many times.
    Outcome overflowed(Ref<Measure> measure, std::uint32_t times) const;

    // Writes the words of a dimension for a row of this category.
    void file(DimensionPlan& dimension, std::size_t word, CategoryNumber number, const RecordView& record) {
        record.word(word) = place(dimension, number);
        if (dimension.own >= 0) record.word(static_cast<std::size_t>(dimension.own)) = number;
        if (dimension.time >= 0) record.word(static_cast<std::size_t>(dimension.time)) = number;
    }

  private:
    CategoryNumber findPlace(DimensionPlan& dimension, CategoryNumber number);
    void addMeasure(Ref<Measure> measure, MeasureInclusion inclusion);
    void addCompanion(Ref<Measure> average);
    void findWeights(MeasurePlan& plan);
    bool isWeighed(const MeasurePlan& plan, const RecordView& cell) const;

    Ref<CubeDefinition> cube_;
    bool isGroup_ = false, calculatesRows_ = false;
    std::deque<DimensionPlan> dimensions_;
    std::vector<MeasurePlan> measures_;
    std::vector<std::size_t> weighted_;  // averages with a measure as their weight
    RecordLayout layout_;
    MergeRules rules_;
};

}  // namespace engine
