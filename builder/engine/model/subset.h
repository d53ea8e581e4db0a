// What a cube, cube group or user class shows of the model: a view of each dimension, and which measures.
#pragma once

#include "builder/engine/model/object.h"

namespace engine {

struct Dimension;
struct Measure;
struct View;

enum class MeasureInclusion : std::uint8_t { None, Yes, Indirect, No };  // Indirect: an included calculation needs it

struct SubsetDimension {
    Ref<Dimension> dimension;
    Ref<View> view;
    Links<SubsetDimension> links;
    ROOT_RECORD(SubsetDimension, dimension, view, links)
};
struct SubsetMeasure {
    Ref<Measure> measure;
    MeasureInclusion inclusion = MeasureInclusion::Yes;
    Links<SubsetMeasure> links;
    ROOT_RECORD(SubsetMeasure, measure, inclusion, links)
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

}  // namespace engine
