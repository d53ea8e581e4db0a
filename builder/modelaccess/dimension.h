// Dimensions with their drill paths, levels and views. Their settings stand in settings.h.
#pragma once

#include "builder/modelaccess/list.h"

namespace modelaccess {

class CategoryRows;
class LwAssociation;
class LwCalcDef;
class LwCategory;
class LwDrillDown;
class LwLevel;
class LwView;
struct Association;
struct DimensionSettings;
struct DrillDownSettings;
struct LevelSettings;
struct ViewSettings;

class LwDimension : public HandleOf<ObjectType::Dimension, ObjectType::DateDimension> {
  public:
    using Settings = DimensionSettings;
    using HandleOf::HandleOf;

    ObjectList<LwDrillDown> drillDowns() const {
        return {*this, ObjectType::DrillDown};
    }  // the ways down through the levels, in the order of the dimension map
    ObjectList<LwLevel> levels() const { return {*this, ObjectType::Level}; }          // of all drill paths, each once
    ObjectList<LwView> views() const { return {*this, ObjectType::View}; }             // but those of user classes
    ObjectList<LwCategory> specials() const { return {*this, ObjectType::Category}; }  // categories outside the levels
    ObjectList<LwCalcDef> calculations() const { return {*this, ObjectType::CalculationDefinition}; }
    ObjectList<LwAssociation> associations() const { return {*this, ObjectType::Association}; }
    CategoryRows walk() const;  // all of its categories, parents first; each once, below its first parent
};

// A drill path. It is also a category: the first one on its way.
class LwDrillDown : public HandleOf<ObjectType::DrillDown, ObjectType::DateDrillDown> {
  public:
    using Settings = DrillDownSettings;
    using HandleOf::HandleOf;

    ObjectList<LwLevel> levels() const { return {*this, ObjectType::Level}; }  // from the top down
    ObjectList<LwCategory> categories() const { return {*this, ObjectType::Category}; }
    CategoryRows rows(std::size_t from = 0) const;  // the same at a glance, from any position on
};

class LwLevel : public HandleOf<ObjectType::Level, ObjectType::DateLevel> {
  public:
    using Settings = LevelSettings;
    using HandleOf::HandleOf;

    ObjectList<LwCategory> categories() const { return {*this, ObjectType::Category}; }
    CategoryRows rows(std::size_t from = 0) const;  // the same at a glance, from any position on
    ObjectList<LwDrillDown> drillDowns() const { return {*this, ObjectType::DrillDown}; }  // that it lies on
    ObjectList<LwAssociation> associations() const { return {*this, ObjectType::Association}; }
};

// What a cube or a user class sees of a dimension.
class LwView : public HandleOf<ObjectType::View> {
  public:
    using Settings = ViewSettings;
    using HandleOf::HandleOf;
};

// Binds a dimension, level, measure or currency table to the source column that feeds it.
class LwAssociation : public HandleOf<ObjectType::Association> {
  public:
    using Settings = Association;
    using HandleOf::HandleOf;
};

}  // namespace modelaccess
