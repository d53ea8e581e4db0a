/*
 * Carries the views and measures of a subset between text and model. readScope only gathers
 * references, so that a statement can be read before its subset exists; applyScope looks them up
 * and changes the subset. writeScope writes the views first and then the measures, which is the
 * one order that readScope takes.
 */
#include "builder/engine/text/scope.h"

#include "builder/engine/dimension/view.h"

namespace engine {

void readScope(Reader& reader, ScopeText& scope) {
    while (reader.take(Keyword::DimensionView)) {
        ScopeText::ViewChoice& choice = scope.views.emplace_back();
        choice.dimension = reader.singleReference();
        choice.view = reader.reference();
    }
    while (reader.take(Keyword::MeasureInclude)) {
        const Reference measure = reader.reference();
        // The word is only peeked at until it is known to be an inclusion, so a wrong one is still
        // the next word when the error is raised.
        const auto code = codeOf(MessageId::KeywordsMeasureInclusions, reader.peekKeyword());
        if (!code) reader.syntaxError();
        reader.take();
        scope.measures.push_back({measure, static_cast<MeasureInclusion>(*code)});
    }
}

void applyScope(Reader& reader, Ref<Subset> subset, const ScopeText& scope, StatementForm form) {
    if (!subset) return;
    // Every form but Update replaces the scope, so the old entries go before new ones are added.
    if (form != StatementForm::Update) {
        SubsetDimensionDelete(subset);
        SubsetMeasureDelete(subset);
    }
    // Each view is looked up with its own dimension in the context. The former context has to be
    // back before the measures and whatever the caller reads next.
    const TextContext before = reader.context;
    for (const ScopeText::ViewChoice& choice : scope.views) {
        const Ref<Dimension> dimension = reader.need<Dimension>(choice.dimension, Target::Dimension);
        reader.context.dimension = dimension;
        if (!SubsetFindDimension(subset, dimension)) SubsetAddDimension(subset, dimension);
        reader.bind(choice.view, Target::View, [subset, dimension](Ref<Object> found) {
            const Ref<View> view = as<View>(found);
            // A view of another dimension is never set. If none is found, the dimension's entry
            // stays without a view.
            if (view && view->dimension != dimension) return MessageId::SilentCancel;
            if (view) SubsetSetView(subset, view);
            return MessageId::None;
        });
    }
    reader.context = before;
    for (const ScopeText::MeasureChoice& choice : scope.measures)
        reader.bind(choice.measure, Target::Measure, [subset, inclusion = choice.inclusion](Ref<Object> found) {
            const Ref<Measure> measure = as<Measure>(found);
            if (!SubsetFindMeasure(subset, measure)) SubsetAddMeasure(subset, measure);
            SubsetSetMeasureInclude(subset, measure, inclusion);
            return MessageId::None;
        });
}

void writeScope(Writer& writer, Ref<Subset> subset) {
    if (!subset) return;
    for (Ref<SubsetDimension> entry : subsetDimensions.of(subset)) {
        // An entry without a view can't be written, as readScope wants a reference behind each
        // dimension.
        if (!entry->view) continue;
        writer.word(Keyword::DimensionView);
        writer.reference(entry->dimension);
        // The predefined views go by the same names everywhere.
        if (entry->view->kind == ViewKind::OmitDimension)
            writer.text("Omit");
        else if (entry->view->kind == ViewKind::AllCategories)
            writer.text("All Categories");
        else
            writer.reference(entry->view);
    }
    for (Ref<SubsetMeasure> entry : subsetMeasures.of(subset)) {
        writer.word(Keyword::MeasureInclude);
        writer.reference(entry->measure);
        writer.item(MessageId::KeywordsMeasureInclusions, static_cast<unsigned>(entry->inclusion));
    }
}

}  // namespace engine
