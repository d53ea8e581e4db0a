/*
 * Copies filters between Filter and the engine's records, in both directions through
 * Kind::stored() and Kind::store(). A single filter is changed through Edit, which works with the
 * field table, while filtersOf() and setFilters() read and replace the whole list of a source.
 * Filter serves both as the settings and as their stored form, so each row of the table names the
 * same member twice.
 */
#include "builder/modelaccess/filters.h"

#include <algorithm>

#include "builder/modelaccess/editing.h"
#include "builder/modelaccess/model.h"

namespace modelaccess {

template <>
struct EditedKind<LwFilter> {
    using Record = engine::Filter;
    using Stored = Filter;
    static const std::vector<Field<Filter, Record, Stored>> fields;
    static Stored stored(engine::Ref<Record> filter);
    static Outcome store(engine::Ref<Record> filter, const Stored& settings);
    static constexpr Touches touches = Touches::Others;
};

namespace {

using engine::Query;
using engine::Ref;
using Kind = EditedKind<LwFilter>;
using S = Filter;
using Maker = FieldMaker<S, engine::Filter, S>;

Ref<engine::Filter> makeFilter(Ref<Query> query) {
    const Ref<engine::Filter> filter = engine::FilterCreate();
    // The empty reference goes back to the caller; setFilters() then answers with the session's
    // error.
    if (!filter) return filter;
    engine::FilterSetQuery(filter, query);
    engine::FilterListLink(filter);
    return filter;
}

}  // namespace

S Kind::stored(Ref<engine::Filter> filter) {
    return {.object = handleOf<LwFilter>(filter),
            .name = filter->name.str(),
            .originalName = filter->originalName.str(),
            .condition = filter->condition.str(),
            .combineWithAnd = filter->combineWithAnd};
}

Outcome Kind::store(Ref<engine::Filter> filter, const S& settings) {
    // The order matters: the empty name is refused first, then the engine verifies the settings,
    // and only then is anything changed. FilterSettings is filled here without combineWithAnd, so
    // that goes in by a call of its own. The query comes from the record, as Filter has none.
    if (settings.name.empty()) return MessageId::FilterNameNeeded;
    const engine::FilterSettings stored{.name = settings.name,
                                        .originalName = settings.originalName,
                                        .condition = settings.condition,
                                        .query = filter->query};
    TRY(engine::FilterVerify(filter, stored));
    engine::FilterSetBooleanAnd(filter, settings.combineWithAnd);
    return engine::FilterUpdate(filter, stored);
}

const std::vector<Maker::Row> Kind::fields{
    Maker::field("Name", &S::name, &S::name),
    Maker::field("", &S::originalName, &S::originalName),
    Maker::field("ExpressionText", &S::condition, &S::condition),
    Maker::field("", &S::combineWithAnd, &S::combineWithAnd),
};

template class Edit<LwFilter>;

Edit<LwFilter> LwDataSource::newFilter() const {
    if (!engine::QueryIsFlarelQuery(recordOf<Query>(*this))) raise(MessageId::OperationNotAllowed);
    // The lambda keeps the handle by value and looks the record up when it runs.
    return EditState::begin<LwFilter>(
        [source = *this]() -> Ref<engine::Object> { return makeFilter(recordOf<Query>(source)); });
}

std::vector<Filter> filtersOf(Ref<engine::Source> source) {
    std::vector<Filter> filters;
    if (const Ref<Query> query = engine::as<Query>(source))
        for (Ref<engine::Filter> filter : engine::filtersOf.of(query)) filters.push_back(Kind::stored(filter));
    return filters;
}

Outcome setFilters(Ref<engine::Source> source, const std::vector<Filter>& wanted) {
    const Ref<Query> query = engine::as<Query>(source);
    // A source that isn't a query has no filters, so wanting none succeeds and wanting some is
    // refused.
    if (!query) return wanted.empty() ? MessageId::None : MessageId::OperationNotAllowed;
    // filtersOf() has copied the filters out before the first one is deleted, so the loop doesn't
    // walk a list that it changes. With A and B in the model and B and a filter without object
    // wanted, A is deleted here; below, B is stored and a new filter is made.
    for (const Filter& old : filtersOf(source))
        if (std::ranges::find(wanted, old.object, &Filter::object) == wanted.end())
            engine::FilterDelete(recordOf<engine::Filter>(old.object));
    for (const Filter& each : wanted) {
        const Ref<engine::Filter> filter = each.object ? recordOf<engine::Filter>(each.object) : makeFilter(query);
        // The first failure ends the loop. Deletions and stores before it have been made by then.
        if (!filter) return engine::session().error;
        TRY(Kind::store(filter, each));
    }
    return MessageId::None;
}

}  // namespace modelaccess
