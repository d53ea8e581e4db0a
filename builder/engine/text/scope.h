// What a cube or user class shows of the model: the views and measures behind its statement.
#pragma once

#include "builder/engine/model/subset.h"
#include "builder/engine/text/property.h"

namespace engine {

struct ScopeText {
    struct ViewChoice {
        Reference dimension, view;
    };
    struct MeasureChoice {
        Reference measure;
        MeasureInclusion inclusion;
    };
    std::vector<ViewChoice> views;
    std::vector<MeasureChoice> measures;
};

void readScope(Reader& reader, ScopeText& scope);
// Nothing is done without a subset. An update keeps what isn't given.
void applyScope(Reader& reader, Ref<Subset> subset, const ScopeText& scope, StatementForm form);
void writeScope(Writer& writer, Ref<Subset> subset);

}  // namespace engine
