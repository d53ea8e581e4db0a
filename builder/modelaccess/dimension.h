// Dimensions with their drill paths, levels and views. Their settings stand in settings.h; what only time dimensions
// can do stands in calendar.h.
#pragma once

#include "builder/modelaccess/category.h"

namespace modelaccess {

class LwAssociation;
class LwDataSource;
class LwDimension;
class LwDrillDown;
class LwMeasure;
class LwView;
struct Association;
struct DimensionSettings;
struct DrillDownSettings;
struct LevelSettings;
struct ViewSettings;

// How a level has to do with a measure or source.
enum class LevelScope : std::uint8_t {
    Outside,
    Indirect,   // a unique level below it has
    Inside,     // data enters the model here
    Allocated,  // values are allocated down to here
};

class LwLevel : public HandleOf<ObjectType::Level, ObjectType::DateLevel> {
  public:
    using Settings = LevelSettings;
    using HandleOf::HandleOf;

    ObjectList<LwCategory> categories() const { return {*this, ObjectType::Category}; }
    CategoryRows rows(std::size_t from = 0) const;  // the same at a glance, from any position on
    ObjectList<LwDrillDown> drillDowns() const { return {*this, ObjectType::DrillDown}; }  // that it lies on
    ObjectList<LwAssociation> associations() const { return {*this, ObjectType::Association}; }

    LwDimension dimension() const;
    bool isManual() const;  // no source makes its categories
    bool hasSubdimension() const;
    bool isBelowSubdimension() const;
    bool isConvergence() const;  // drill paths meet here
    unsigned depth() const;      // the deepest place below the root
    unsigned depth(const LwDrillDown& drillDown) const;
    LevelScope scope(const LwMeasure& measure) const;
    LevelScope scope(const LwDataSource& source) const;
    bool isExcluded(const LwObject& reportOwner, std::string_view report) const;  // from a drill-through report

    // name() is its own name, or else that of its source column.
    std::string qualifiedName() const;                         // with the drill path where two levels share a name
    std::string expressionName() const;                        // in calculations
    std::string fullName(const LwDrillDown& drillDown) const;  // with all levels above: "Year.Quarter.Month"
    std::string columnName(AssociationRole role) const;        // of the first column in this role

    // A level on all drill paths of this one, or on one of them only.
    Edit<LwLevel> newLevelBefore() const;
    Edit<LwLevel> newLevelBefore(const LwDrillDown& only) const;
    Edit<LwLevel> newLevelAfter() const;

    using LwObject::moveAfter;
    using LwObject::moveBefore;
    void moveBefore(const LwLevel& other, const LwDrillDown& drillDown) const;
    void moveAfter(const LwLevel& other, const LwDrillDown& drillDown) const;
    void addTo(const LwDrillDown& drillDown) const;
    // A new drill path that meets the others at this level.
    LwDrillDown addDrillDown() const;

    // What becomes of all its categories, also of new ones.
    LevelStatus categoryStatus() const;
    void setCategoryStatus(LevelStatus status) const;
};

// A drill path. It is also a category: the first one on its way.
class LwDrillDown : public HandleOf<ObjectType::DrillDown, ObjectType::DateDrillDown> {
  public:
    using Settings = DrillDownSettings;
    using HandleOf::HandleOf;

    ObjectList<LwLevel> levels() const { return {*this, ObjectType::Level}; }  // from the top down
    ObjectList<LwCategory> categories() const { return {*this, ObjectType::Category}; }
    CategoryRows rows(std::size_t from = 0) const;  // the same at a glance, from any position on

    LwDimension dimension() const;
    Edit<LwLevel> newLevel() const;  // below all others
    // Right below the path. Without a level it comes to the lowest, without `before` behind all others.
    Edit<LwCategory> newCategory(const LwLevel& level = {}, const LwCategory& before = {}) const;
};

// What a cube or a user class sees of a dimension.
class LwView : public HandleOf<ObjectType::View> {
  public:
    using Settings = ViewSettings;
    using HandleOf::HandleOf;

    LwDimension dimension() const;
    // How it shows a category or level. Setting a status ends with exactly that one; Shown takes it off. Excluded and
    // Hidden follow from what lies above, and can't be set.
    ViewStatus status(const LwObject& categoryOrLevel) const;
    void setStatus(const LwObject& categoryOrLevel, ViewStatus status) const;
};

class LwDimension : public HandleOf<ObjectType::Dimension, ObjectType::DateDimension> {
  public:
    using Settings = DimensionSettings;
    using HandleOf::HandleOf;

    ObjectList<LwDrillDown> drillDowns() const { return {*this, ObjectType::DrillDown}; }  // in the order of the map
    ObjectList<LwLevel> levels() const { return {*this, ObjectType::Level}; }              // of all of them, each once
    ObjectList<LwView> views() const { return {*this, ObjectType::View}; }                 // but those of user classes
    ObjectList<LwCategory> specials() const { return {*this, ObjectType::Category}; }      // outside the levels
    ObjectList<LwCalcDef> calculations() const { return {*this, ObjectType::CalculationDefinition}; }
    ObjectList<LwAssociation> associations() const { return {*this, ObjectType::Association}; }
    CategoryRows walk() const;  // all of its categories, parents first; each once, below its first parent

    LwDrillDown primaryDrillDown() const;
    LwCategory root() const;
    LwCategory findCategory(std::string_view code) const;  // empty when none has it
    std::size_t categoryCount() const;                     // in levels
    std::size_t specialCount() const;                      // all others, the root among them
    bool hasSubdimension() const;
    bool isExcluded(const LwObject& reportOwner, std::string_view report) const;  // from a drill-through report

    // Each enters the model at its first update(), without `before` behind all others.
    Edit<LwDrillDown> newDrillDown(const LwDrillDown& before = {}) const;  // it needs a joinLevel, where paths meet
    Edit<LwView> newView() const;
    Edit<LwCategory> newSpecial(const LwCategory& before = {}) const;
    // Enters the model at once, see LwCalcDef.
    LwCalcDef addCalculation(std::string_view name) const;
};

// Binds a dimension, level, measure or currency table to the source column that feeds it.
class LwAssociation : public HandleOf<ObjectType::Association> {
  public:
    using Settings = Association;
    using HandleOf::HandleOf;
};

}  // namespace modelaccess
