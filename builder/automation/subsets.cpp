#include "builder/automation/subsets.h"

#include <algorithm>

#include "builder/modelaccess/edit.h"

namespace loomauto {

static const Subset::Part* partOf(const Subset& subset, const LwDimension& dimension) {
    const auto part = std::ranges::find(subset.dimensions, dimension, &Subset::Part::dimension);
    return part == subset.dimensions.end() ? nullptr : &*part;
}

bool shows(const Subset& subset, const LwMeasure& measure) {
    return std::ranges::find(subset.excludedMeasures, measure) == subset.excludedMeasures.end();
}
void show(Subset& subset, const LwMeasure& measure, bool shown) {
    std::erase(subset.excludedMeasures, measure);
    if (!shown) subset.excludedMeasures.push_back(measure);
}

ViewKind viewKind(const Subset& subset, const LwDimension& dimension) {
    const Subset::Part* part = partOf(subset, dimension);
    return part ? part->kind : ViewKind::AllCategories;
}

LwView viewOf(const Subset& subset, const LwDimension& dimension) {
    const Subset::Part* part = partOf(subset, dimension);
    if (part && part->view) return part->view;
    for (const LwView& view : dimension.views())
        if (Edit<LwView>(view)->kind == viewKind(subset, dimension)) return view;
    return {};
}

void setView(Subset& subset, const LwDimension& dimension, ViewKind kind, const LwView& view) {
    std::erase_if(subset.dimensions, [&](const Subset::Part& part) { return part.dimension == dimension; });
    if (kind != ViewKind::AllCategories)
        subset.dimensions.push_back({.dimension = dimension, .kind = kind, .view = view});
}

}  // namespace loomauto
