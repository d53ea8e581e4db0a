// Where the values of measures come from, and at which level of each dimension they arrive.
#include <algorithm>

#include "builder/engine/dimension/drillpath.h"
#include "builder/engine/model/change.h"
#include "builder/engine/model/columnname.h"
#include "builder/engine/model/fields.h"
#include "builder/engine/model/measureedit.h"
#include "builder/engine/model/services.h"
#include "builder/engine/model/sourceedit.h"
#include "builder/engine/session/message.h"

namespace engine {
namespace {

// A column counts for an association when it isn't ignored and both are of the same sort. A
// package column doesn't feed an association of type Column, even when the names match.
bool feeds(Ref<Column> column, Ref<Association> association) {
    const bool item = column->kind == SourceKind::Package;
    return column->dataClass != DataClass::Ignore && item == (association->kind == AssociationType::PackageItem);
}

// The lowest level of a dimension that all rows of these queries tell, going down its primary drill path.
Ref<Level> lowestLevel(Ref<Dimension> dimension, const std::vector<Ref<Query>>& queries) {
    // lowest trails one step behind the walk: it takes over a level once that level has passed the
    // test. For Year, Quarter and Month and one query that tells the first two, Month breaks the
    // loop and Quarter is returned. A gap ends the walk too, so levels below it don't count.
    // Without queries or a root the result is empty.
    Ref<Level> lowest;
    const Ref<Category> path = dimension->root ? RootPrimaryDrill(dimension->root) : Ref<Category>();
    for (Ref<Level> level; path && (level = DrillNextLevel(path, level)); lowest = level)
        if (std::ranges::none_of(queries, [level](Ref<Query> query) { return LevelInSource(level, query) != 0; }))
            break;
    return lowest;
}

// Writes one of the two levels of a LeafLevel, chosen by the member pointer. A record is worth
// keeping while at least one of them is set, so the first level creates it and clearing the last
// one drops it.
void setLevel(Ref<Measure> measure, ObjectId dimension, Ref<Level> level, Ref<Level> LeafLevel::*field) {
    Ref<LeafLevel> leaf = leafLevels.find({measure, dimension});
    if (leaf ? (*leaf).*field == level : !level) return;
    if (!leaf) {
        leaf = make<LeafLevel>();
        edit(leaf).dimension = dimension;
        edit(leaf).measure = measure;
        leafLevels.add(leaf);
        leafLevelsOf.addLast(measure, leaf);
    }
    edit(leaf).*field = level;
    if (!leaf->level && !leaf->given) dropLeafLevel(leaf);
}

// Package measures whose values arrive at the same levels come in one query; each such group has a number.
bool sameGroup(Ref<Measure> a, Ref<Measure> b) {
    // Compares the levels in effect, so an override separates package measures just as a derived
    // level does.
    for (Ref<Dimension> dimension : modelDimensions.of(session().application))
        if (MeasureLeafLevel(a, dimension) != MeasureLeafLevel(b, dimension)) return false;
    const auto package = [](Ref<Measure> measure) {
        const auto queries = queriesOf(measure);
        return queries.empty() ? Ref<PackageSource>() : queries.front()->parent;
    };
    return package(a) == package(b);
}

// Joins the group of the first other measure that fits, or else takes the lowest free number from
// 1 up; 0 means no group. The measure's own number isn't marked as taken, so it may be kept or
// give way to a lower one.
void setGroup(Ref<Measure> measure) {
    std::uint16_t group = 0;
    // Group numbers index this vector directly. With three measures it has five places: if the
    // others hold 1 and 3, the search begins at 1 and stops at 2.
    std::vector<bool> taken(ApplicationMeasureCount() + 2);
    for (Ref<Measure> other : modelMeasures.of(session().application)) {
        if (other == measure || other->group == 0) continue;
        if (sameGroup(measure, other)) {
            group = other->group;
            break;
        }
        if (other->group < taken.size()) taken[other->group] = true;
    }
    if (group == 0)
        group = static_cast<std::uint16_t>(std::ranges::find(taken.begin() + 1, taken.end(), false) - taken.begin());
    if (measure->group == group) return;
    edit(measure).group = group;
    refreshPackageQueries(measure);
}

Outcome deriveLeafLevels(Ref<Measure> measure) {
    if (measure->calculation) return MessageId::None;
    const std::vector<Ref<Query>> queries = queriesOf(measure);
    for (Ref<Dimension> dimension : modelDimensions.of(session().application))
        setLevel(measure, dimension->id, lowestLevel(dimension, queries), &LeafLevel::level);
    // Comes after the loop because sameGroup compares the leaf levels just written.
    if (MeasureIsFlarelMeasure(measure)) setGroup(measure);
    return MessageId::None;
}

}  // namespace

void dropLeafLevel(Ref<LeafLevel> leaf) {
    leafLevels.remove(leaf);
    leafLevelsOf.remove(leaf->measure, leaf);
    drop(leaf);
}

bool hasColumn(Ref<Association> association) {
    if (association->boundTo)
        for (Ref<Column> column : columnsNamed.of(association->boundTo))
            if (feeds(column, association)) return true;
    return false;
}

// The length is tested before a name is added: at 198 bytes one more name still goes in whole, so
// the list can pass 200. Without queries a dash takes its place.
Outcome missingColumn(MessageId message, const std::string& owner, Ref<Association> association) {
    constexpr std::size_t LongestShown = 200;
    std::string names;
    for (Ref<Query> query; names.size() < LongestShown && (query = QueryNextQuery(query));)
        names += (names.empty() ? "" : ", ") + QueryGetName(query);
    return {message, owner, AssociationGetObjectReferenceName(association), names.empty() ? "-" : names};
}

// The order follows the source associations and then the columns of each name; a query reached by
// several columns appears once. sameGroup and checkSources take the first entry as their measure
// of comparison, so the order matters.
std::vector<Ref<Query>> queriesOf(Ref<Measure> measure) {
    std::vector<Ref<Query>> queries;
    for (Ref<Association> a; (a = MeasureNextAssociation(measure, a, {}, AssociationRole::Source));) {
        if (!a->boundTo) continue;
        for (Ref<Column> column : columnsNamed.of(a->boundTo))
            if (feeds(column, a) && std::ranges::find(queries, column->query) == queries.end())
                queries.push_back(column->query);
    }
    return queries;
}

void refreshPackageQueries(Ref<Measure> measure) {
    if (!MeasureIsFlarelMeasure(measure) || !generatesPackageQueries()) return;
    const std::vector<Ref<Query>> queries = queriesOf(measure);
    for (Ref<Query> query : queries) QuerySetSQLneedsSynch(query, true);
    // Where queries were found, marking them is enough. Where there are none, the package sources
    // get their queries reset instead, provided that service is set.
    if (!queries.empty() || !sourceServices().resetQueries) return;
    for (Ref<Source> source; (source = ApplicationNextFlarelSource(source));)
        sourceServices().resetQueries(as<PackageSource>(source));
}

Outcome checkSources(Ref<Measure> measure) {
    const std::vector<Ref<Query>> queries = queriesOf(measure);
    for (std::size_t i = 1; i < queries.size(); ++i)
        for (Ref<Dimension> dimension : modelDimensions.of(session().application)) {
            if (lowestLevel(dimension, {queries[0]}) != lowestLevel(dimension, {queries[i]}))
                return Outcome(MessageId::MeasureSourcesDifferInLevels, measure->name.str());
            // Equal levels aren't enough for a time dimension: the columns of two queries must
            // also agree in ColumnDateLevel.
            if (!dimension->time) continue;
            const auto columnIn = [measure](Ref<Query> query) {
                return SourceFindElementByAssociation(
                    query, MeasureGetAssociationforDataSource(measure, query, AssociationRole::Source));
            };
            const Ref<Column> column = columnIn(queries[i]);
            if (ColumnDateLevel(columnIn(queries[0])) == ColumnDateLevel(column)) continue;
            return Outcome(MessageId::MeasureSourcesDifferInDetail, measure->name.str(), ColumnGetName(column));
        }
    return MessageId::None;
}

void leafLevelsChanged(Ref<Measure> measure) {
    if (measure) {
        // The work is put off to the end of the operation and holds the id, not the record,
        // because the measure may be deleted in between. UniqueObject then finds nothing and no
        // levels are derived.
        ChangeScope::later(LeafLevelsRank, "leaf levels", measure->id, [id = measure->id] {
            const Ref<Measure> still = as<Measure>(UniqueObject(id));
            return still ? deriveLeafLevels(still) : MessageId::None;
        });
        return;
    }
    ChangeScope::later(LeafLevelsRank, "all leaf levels", 0, [] {
        for (Ref<Measure> each : modelMeasures.of(session().application)) deriveLeafLevels(each);
        return MessageId::None;
    });
}
// Follows the column's name to the associations bound to it. One owned by a measure concerns that
// measure alone; one owned by a level can change how far down queries reach, so the levels of all
// measures are derived again.
void tellNamers(Ref<Column> column) {
    if (!column->boundTo) return;
    for (Ref<Association> association : associationsNaming.of(column->boundTo)) {
        const Ref<Object> owner = AssociationOwner(association);
        if (const Ref<Measure> measure = as<Measure>(owner))
            leafLevelsChanged(measure);
        else if (as<Level>(owner))
            leafLevelsChanged();
    }
}

// ---- Associations

bool MeasureIsRegular(Ref<Object> measure) {
    return measure && UniqueNextAssociationFiltered(measure->id, {});
}
bool MeasureIsFlarelMeasure(Ref<Measure> measure) {
    return measure &&
           UniqueNextAssociationFiltered(measure->id, {}, AssociationRole::None, AssociationType::PackageItem);
}
Ref<Association> MeasureNextAssociation(Ref<Measure> measure, Ref<Association> previous, AssociationType type,
                                        AssociationRole role) {
    return measure ? UniqueNextAssociationFiltered(measure->id, previous, role, type) : Ref<Association>();
}

Outcome MeasureAddAssociation(Ref<Measure> measure, Ref<Association> association, AssociationType type,
                              AssociationRole role) {
    AssociationSetType(association, type);
    AssociationSetRole(association, role);
    if (association->owner != measure->id) {
        UniqueRemoveAssociation(association->owner, association);
        UniqueLinkAssociation(measure->id, association);
    }
    noteChanged(measure);
    leafLevelsChanged(measure);
    return MessageId::None;
}
Outcome MeasureAddSourceAssociation(Ref<Measure> measure, Ref<Association> association, AssociationType type) {
    return MeasureAddAssociation(measure, association, type, AssociationRole::Source);
}
void MeasureRemoveAssociation(Ref<Measure> measure, Ref<Association> association) {
    // Has to come before the removal: the queries are found through the measure's associations,
    // and without its last package item the measure would no longer count as a package measure.
    refreshPackageQueries(measure);
    UniqueRemoveAssociation(measure->id, association);
    if (association->role == AssociationRole::Source) leafLevelsChanged(measure);
}

Ref<Association> MeasureGetAssociationforDataSource(Ref<Measure> measure, Ref<Source> source, AssociationRole role) {
    const Ref<Query> query = as<Query>(source);
    const bool package = query ? QueryIsFlarelQuery(query) : source && source->kind == SourceKind::Package;
    const AssociationType type = package ? AssociationType::PackageItem : AssociationType::Column;
    // For a query the association must lead to one of its columns. For another source, or none,
    // the first association of the fitting type and role is enough.
    for (Ref<Association> a; (a = MeasureNextAssociation(measure, a, type, role));)
        if (!query || SourceFindElementByAssociation(query, a)) return a;
    return {};
}

// Builds the list anew on each call. A previous query that has left the list meanwhile ends the
// walk.
Ref<Query> MeasureNextQuery(Ref<Measure> measure, Ref<Query> previous) {
    const std::vector<Ref<Query>> queries = queriesOf(measure);
    auto next = previous ? std::ranges::find(queries, previous) : queries.begin();
    if (previous && next != queries.end()) ++next;
    return next == queries.end() ? Ref<Query>() : *next;
}

// ---- Leaf levels

Ref<Level> MeasureLeafLevel(Ref<Measure> measure, Ref<Dimension> dimension) {
    const Ref<LeafLevel> leaf = measure && dimension ? leafLevels.find({measure, dimension->id}) : Ref<LeafLevel>();
    if (!leaf) return {};
    // An override takes effect for package measures alone; for others the derived level counts,
    // even while given is set.
    return leaf->given && MeasureIsFlarelMeasure(measure) ? leaf->given : leaf->level;
}
Ref<Level> MeasureGetOverrideLevel(Ref<Measure> measure, Ref<Dimension> dimension) {
    const Ref<LeafLevel> leaf = measure && dimension ? leafLevels.find({measure, dimension->id}) : Ref<LeafLevel>();
    return fieldOf(leaf, &LeafLevel::given);
}
bool MeasureLeafLevelOverridden(Ref<Measure> measure, Ref<Dimension> dimension) {
    return bool(MeasureGetOverrideLevel(measure, dimension));
}
void MeasureSetOverrideLevel(Ref<Measure> measure, Ref<Level> level) {
    setLevel(measure, level->dimension->id, level, &LeafLevel::given);
    // The override can move a package measure to another group, which setGroup works out when the
    // put-off work runs.
    leafLevelsChanged(measure);
    refreshPackageQueries(measure);
}
void MeasureResetOverrideLevel(Ref<Measure> measure, Ref<Dimension> dimension) {
    setLevel(measure, dimension->id, {}, &LeafLevel::given);
    leafLevelsChanged(measure);
    refreshPackageQueries(measure);
}
void MeasureSetLeafLevel(Ref<Measure> measure, Ref<Level> level) {
    setLevel(measure, level->dimension->id, level, &LeafLevel::level);
}

}  // namespace engine
