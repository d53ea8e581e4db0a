// The filters of package queries: between the settings of this library and the engine's records. Only this library
// includes it.
#pragma once

#include "builder/engine/model/source.h"
#include "builder/modelaccess/fields.h"

namespace modelaccess {

std::vector<Filter> filtersOf(engine::Ref<engine::Source> source);
// What isn't in `wanted` goes; what names no filter of the model is made.
Outcome setFilters(engine::Ref<engine::Source> source, const std::vector<Filter>& wanted);

template <class Maker>
auto filterField(std::vector<Filter> SourceSettings::*place) {
    return Maker::own("", place, filtersOf, setFilters);
}

}  // namespace modelaccess
