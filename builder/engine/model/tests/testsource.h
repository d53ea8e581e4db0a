// Small sources and measures for tests.
#pragma once

#include "builder/engine/model/association.h"
#include "builder/engine/testhost/testmodel.h"

namespace engine {

// A delimited text file with these columns.
inline Ref<Query> makeQuery(std::string_view name, std::initializer_list<const char*> columns = {}) {
    const Ref<Query> query = QueryCreate();
    QuerySettings settings = querySettings(query);
    settings.name = name;
    settings.sourceType = SourceType::DelimitedWithNames;
    settings.clientPath = std::string(name) + ".csv";
    // A refused query is returned as an empty reference and never enters the model's list.
    if (QueryOk(query, settings) != MessageId::None) return {};
    QueryListLink(query);
    std::uint32_t offset = 0;
    for (const char* title : columns) {
        const Ref<Column> column = ColumnCreate(0, query, title, ColumnOrigin::Source);
        // Unlike the query, a column is linked before its settings are checked. If they are
        // refused, the query and the columns so far stay in the model although the caller gets an
        // empty reference.
        ColumnListLink(column);
        ColumnSettings layout = columnSettings(column);
        layout.name = title;
        // Offsets are positions in the order given: 0, 1, 2 and so on.
        layout.offset = offset++;
        if (ColumnOk(column, layout) != MessageId::None) return {};
    }
    return query;
}

inline Ref<Association> addColumn(Ref<Measure> measure, std::string_view column) {
    const Ref<Association> association =
        AssociationCreate(0, measure, AssociationType::Column, AssociationRole::Source);
    // The link is made by name alone. No column is looked up here, so a caller that needs a real
    // one makes the query first.
    AssociationSetObjectReferenceName(association, column);
    MeasureAddSourceAssociation(measure, association, AssociationType::Column);
    return association;
}

// A measure in the model's list; with `column` it has its values from there.
inline Ref<Measure> makeMeasure(std::string_view name, std::string_view column = {}, MeasureSettings settings = {}) {
    const Ref<Measure> measure = MeasureCreate();
    if (!measure) return {};
    // Added before MeasureOk, so that the measure already has its source when its settings are
    // checked.
    if (!column.empty()) addColumn(measure, column);
    // Replaces a name that the caller may have put into the settings.
    settings.name = name;
    if (MeasureOk(measure, settings) != MessageId::None) return {};
    MeasureListLink(measure);
    return measure;
}

}  // namespace engine
