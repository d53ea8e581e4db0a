// What a cube, cube group or user class shows of the model: a view of each dimension, and which measures.
#pragma once

#include "builder/engine/model/object.h"

namespace engine {

struct Dimension;
struct Measure;
struct View;

struct Subset;

struct SubsetDimension {
    Ref<Dimension> dimension;
    Ref<View> view;
    Links<SubsetDimension> links;
    ROOT_RECORD(SubsetDimension, dimension, view, links)
};
struct SubsetMeasure {
    Ref<Subset> subset;
    Ref<Measure> measure;
    MeasureInclusion inclusion = MeasureInclusion::Yes;
    Links<SubsetMeasure> ofMeasure;
    Links<SubsetMeasure> links;
    ROOT_RECORD(SubsetMeasure, subset, measure, inclusion, ofMeasure, links)
};
struct Subset {
    ObjectId owner = 0;
    Ref<SubsetDimension> dimensions;
    Ref<SubsetMeasure> measures;
    Links<Subset> links;
    ROOT_RECORD(Subset, owner, dimensions, measures, links)
};
inline constexpr List subsetDimensions{&Subset::dimensions, &SubsetDimension::links};
inline constexpr List subsetMeasures{&Subset::measures, &SubsetMeasure::links};

// Null gives the first, the last gives null.
Ref<Subset> SubsetNextSubset(Ref<Subset> previous);
Ref<SubsetDimension> SubsetNextDimension(Ref<Subset> subset, Ref<SubsetDimension> previous);
Ref<SubsetMeasure> SubsetNextMeasure(Ref<Subset> subset, Ref<SubsetMeasure> previous);
Ref<Dimension> SubsetGetDimension(Ref<SubsetDimension> entry);
Ref<Measure> SubsetGetMeasure(Ref<SubsetMeasure> entry);

Ref<Subset> makeSubset(Ref<Object> owner);
void deleteSubset(Ref<Subset> subset);

// Dimensions without an entry are shown whole.
Ref<SubsetDimension> SubsetAddDimension(Ref<Subset> subset, Ref<Dimension> dimension);
Ref<SubsetDimension> SubsetFindDimension(Ref<Subset> subset, Ref<Dimension> dimension);
void SubsetRemoveDimension(Ref<Subset> subset, Ref<Dimension> dimension);
void SubsetDimensionDelete(Ref<Subset> subset);                      // all entries
Ref<View> SubsetView(Ref<Subset> subset, Ref<Dimension> dimension);  // null without an entry
void SubsetSetView(Ref<Subset> subset, Ref<View> view);

// Measures without an entry are included.
Ref<SubsetMeasure> SubsetAddMeasure(Ref<Subset> subset, Ref<Measure> measure);
Ref<SubsetMeasure> SubsetFindMeasure(Ref<Subset> subset, Ref<Measure> measure);
void SubsetRemoveMeasure(Ref<Subset> subset, Ref<Measure> measure);
void SubsetMeasureDelete(Ref<Subset> subset);  // all entries
MeasureInclusion SubsetMeasureInclude(Ref<Subset> subset, Ref<Measure> measure);
void SubsetSetMeasureInclude(Ref<Subset> subset, Ref<Measure> measure, MeasureInclusion inclusion);
void SubsetOrderMeasures(Ref<Subset> subset);  // as the model has them
// Includes the excluded measures that an included one needs, however indirectly.
void SubsetSetReferencedMeasures(Ref<Subset> subset);
void SubsetSetSubsets();           // the same for all
void referencedMeasuresChanged();  // the same, when the operation ends

}  // namespace engine
