/*
 * Translates between settings and the engine's subset records. What is read back names only
 * departures: a dimension that shows all its categories and a measure that is included are left
 * out. Writing relies on this, as a dimension missing from the wanted parts loses its stored
 * entry. Each view is resolved by viewOf before it is stored, and the measures follow last.
 */
#include "builder/modelaccess/subsets.h"

#include <algorithm>

#include "builder/engine/dimension/view.h"
#include "builder/engine/session/session.h"

namespace modelaccess {

using engine::Ref;

Subset readSubset(Ref<engine::Subset> stored) {
    Subset subset;
    if (!stored) return subset;
    for (Ref<engine::SubsetDimension> entry : engine::subsetDimensions.of(stored)) {
        const ViewKind kind = engine::ViewType(entry->view);
        if (!entry->view || kind == ViewKind::AllCategories) continue;
        // A custom view is named by its handle; the others are known by their kind alone, so
        // viewOf looks them up in the dimension.
        subset.dimensions.push_back({.dimension = handleOf<LwDimension>(entry->dimension),
                                     .kind = kind,
                                     .view = kind == ViewKind::Custom ? handleOf<LwView>(entry->view) : LwView()});
    }
    for (Ref<engine::SubsetMeasure> entry : engine::subsetMeasures.of(stored))
        if (entry->inclusion != MeasureInclusion::Yes)
            subset.excludedMeasures.push_back(handleOf<LwMeasure>(entry->measure));
    return subset;
}

Outcome viewOf(const Subset::Part& part, Ref<engine::View>& view) {
    const auto dimension = engine::as<engine::Dimension>(Record::find(part.dimension));
    if (!dimension) return engine::fail(MessageId::DimensionNotInSubset);
    if (part.kind == ViewKind::Custom) {
        view = recordOrNone<engine::View>(part.view);
        // The view may exist and still belong to another dimension; that is refused too.
        return view && view->dimension == dimension ? MessageId::None : engine::fail(MessageId::DimensionNotInSubset);
    }
    // The walk starts from an empty own and ends at the first view of the wanted kind.
    view = {};
    for (Ref<engine::View> own; !view && (own = engine::DimensionNextView(dimension, own));)
        if (own->kind == part.kind) view = own;
    return view ? MessageId::None : engine::fail(MessageId::OperationNotAllowed);
}

void writeMeasures(Ref<engine::Subset> stored, const std::vector<LwMeasure>& excluded) {
    for (Ref<engine::Measure> measure; (measure = engine::MeasureNextMeasure(measure));) {
        const bool out = std::ranges::find(excluded, handleOf<LwMeasure>(measure)) != excluded.end();
        const bool wasOut = engine::SubsetMeasureInclude(stored, measure) != MeasureInclusion::Yes;
        if (out != wasOut)
            engine::SubsetSetMeasureInclude(stored, measure, out ? MeasureInclusion::No : MeasureInclusion::Yes);
    }
    // Goes by the inclusions that the loop has set, so it comes after it.
    engine::SubsetSetReferencedMeasures(stored);
}

Outcome writeSubset(Ref<engine::Subset> stored, const Subset& wanted) {
    // readSubset gives a copy, so entries can be removed while the loop runs.
    for (const Subset::Part& old : readSubset(stored).dimensions)
        if (std::ranges::find(wanted.dimensions, old.dimension, &Subset::Part::dimension) == wanted.dimensions.end())
            engine::SubsetRemoveDimension(stored, recordOf<engine::Dimension>(old.dimension));
    for (const Subset::Part& part : wanted.dimensions) {
        Ref<engine::View> view;
        TRY(viewOf(part, view));
        engine::SubsetSetView(stored, view);
    }
    writeMeasures(stored, wanted.excludedMeasures);
    return MessageId::None;
}

}  // namespace modelaccess
