/*
 * Turns a reference taken from a text statement into an object of the model. findReference picks
 * the row of TargetRows that belongs to the wanted Target: an id is looked up directly and then
 * checked against the row, while a name goes to the row's own lookup function. Many of these
 * functions first look at what the context holds, such as a dimension, a query or a cube group,
 * and go through the session's application when it holds none. A search that finds nothing gives a
 * null reference.
 */
#include "builder/engine/text/context.h"

#include "builder/engine/dimension/categoryset.h"
#include "builder/engine/dimension/drillpath.h"
#include "builder/engine/dimension/tree.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/expr/calculationdefinition.h"
#include "builder/engine/expr/expression.h"
#include "builder/engine/session/host.h"

namespace engine {
namespace {

using Context = TextContext;

// Calls look(dimension) for the dimension in hand, or for each one until something is found.
template <class T, class Look>
Ref<T> inDimensions(const Context& context, Look look) {
    // A dimension in hand confines the search: when the name is missing there, the result is null
    // and the other dimensions are not tried.
    if (context.dimension) return look(context.dimension);
    for (Ref<Dimension> dimension : modelDimensions.of(session().application))
        if (const Ref<T> found = look(dimension)) return found;
    return {};
}

// The counterpart of inDimensions for queries: a query in hand is the only one searched, otherwise
// the first query where `look` finds something wins.
template <class T>
Ref<T> inQueries(const Context& context, Ref<T> (*look)(Ref<Query>, std::string_view), std::string_view name) {
    if (context.query) return look(context.query, name);
    for (Ref<Query> query; (query = QueryNextQuery(query));)
        if (const Ref<T> found = look(query, name)) return found;
    return {};
}

// Codes go before labels over the whole range searched. With no dimension in hand, a category of
// the last dimension whose code is `name` wins over one of the first dimension that merely has it
// as its label.
Ref<Object> findCategory(const Context& context, std::string_view name) {
    const Ref<Category> byCode = inDimensions<Category>(
        context, [name](Ref<Dimension> dimension) { return DimensionFindCategoryByCatCode(dimension, name); });
    if (byCode) return byCode;
    // Labels are compared as tags, so the text is looked up just once; when there is no tag for
    // it, the trees are not walked at all.
    const Tag label = findTag(name);
    if (!label) return {};
    return inDimensions<Category>(context, [label](Ref<Dimension> dimension) {
        TreeWalk walk(dimension->root);
        Ref<Category> category;
        // Stops either at the match or with `category` null at the end of the tree, so the one
        // return below serves both outcomes.
        while ((category = walk.next()) && category->label != label) {
        }
        return category;
    });
}

Ref<Object> findDrillPath(const Context& context, std::string_view name) {
    return inDimensions<Category>(context, [name](Ref<Dimension> dimension) {
        // Within a dimension, a name under any root goes before a label. The cast gives both
        // member pointers the same type, which the braced list needs.
        for (const auto of : {static_cast<Tag Category::*>(&Category::name), &Category::label})
            for (Ref<Category> root; (root = DimensionNextRoot(dimension, root));)
                for (Ref<Category> path; (path = RootNextMapDrill(root, path));)
                    if (((*path).*of).view() == name) return path;
        return Ref<Category>();
    });
}

// Tries three kinds of name, each over all levels of the dimension before the next kind. A level
// whose effective name matches therefore wins over one that stands earlier in the list but matches
// only by LevelGetName.
Ref<Object> findLevel(const Context& context, std::string_view name) {
    return inDimensions<Level>(context, [&](Ref<Dimension> dimension) {
        // The drill path narrows the choice only in its own dimension; in another one it would
        // rule out every level that is not on it, so it is ignored there.
        const bool here = context.drillPath && context.drillPath->dimension == dimension;
        for (const auto nameOf : {LevelGetEffectiveName, LevelGetQualifiedName, LevelGetName})
            for (Ref<Level> level : modelLevels.of(session().application))
                if (level->dimension == dimension && (!here || LevelOnDrill(level, context.drillPath)) &&
                    nameOf(level) == name)
                    return level;
        return Ref<Level>();
    });
}

Ref<Object> findCube(const Context& context, std::string_view name) {
    // Unlike a dimension, a group in hand is only a preference: if none of its members has the
    // name, the search goes on through the whole model.
    if (context.cubeGroup)
        for (Ref<Cube> member : cubesOf.of(context.cubeGroup))
            if (member->name.view() == name) return member;
    for (Ref<CubeDefinition> cube : modelCubes.of(session().application)) {
        if (cube->name.view() == name) return cube;
        if (const Ref<CubeGroup> group = as<CubeGroup>(cube))
            for (Ref<Cube> member : cubesOf.of(group))
                if (member->name.view() == name) return member;
    }
    return {};
}

Ref<Object> findView(const Context& context, std::string_view name) {
    return inDimensions<View>(context, [name](Ref<Dimension> dimension) {
        // The two fixed words match by the kind of view, whatever the view itself is called.
        for (Ref<View> view : viewsOf.of(dimension))
            if (view->name.view() == name || (name == "Omit" && view->kind == ViewKind::OmitDimension) ||
                (name == "All Categories" && view->kind == ViewKind::AllCategories))
                return view;
        return Ref<View>();
    });
}

// Head is deduced from the list alone, so the owner may be anything that converts to its Ref. A
// null owner gives null, as for a filter when the context has no query.
template <class Head, class Member>
Ref<Object> named(const List<Head, Member>& list, Ref<std::type_identity_t<Head>> owner, std::string_view name) {
    if (owner)
        for (Ref<Member> member : list.of(owner))
            if (member->name.view() == name) return member;
    return {};
}

Ref<Object> findSet(const Context& context, std::string_view name) {
    // For one definition, the host's answer comes first, and the labels of the definition's own
    // sets are tried only when that gives no category set.
    const auto setOf = [name](ObjectId id) {
        if (const Ref<CategorySet> set = as<CategorySet>(UniqueObject(CallGetILCategorySet(id, name)))) return set;
        if (const Ref<CalculationDefinition> definition = as<CalculationDefinition>(UniqueObject(id)))
            for (Ref<CategorySet> set : setsOf.of(definition))
                if (set->label.view() == name) return set;
        return Ref<CategorySet>();
    };
    // Tried outside inDimensions, so the definition of the context counts even when it belongs to
    // a dimension other than the one in hand.
    if (const Ref<CategorySet> set = setOf(context.definition)) return set;
    return inDimensions<CategorySet>(context, [setOf](Ref<Dimension> dimension) {
        for (Ref<CalculationDefinition> definition : definitionsOf.of(dimension))
            if (const Ref<CategorySet> set = setOf(definition->id)) return set;
        return Ref<CategorySet>();
    });
}

// How one Target is found. `type` and `fits` check only objects found by id, so `byName` has to
// return the right kind by itself, as the row for cube groups does with its cast.
struct TargetRow {
    ObjectType type;  // None: of several types
    Ref<Object> (*byName)(const Context& context, std::string_view name);
    bool (*fits)(Ref<Object> object) = nullptr;  // beyond its type
};

const Ref<Application>& model() {
    return session().application;
}

// In the order of Target.
const TargetRow TargetRows[] = {
    {ObjectType::Association, [](const Context&, std::string_view) { return Ref<Object>(); }},
    {ObjectType::CalculationDefinition,
     [](const Context& context, std::string_view name) -> Ref<Object> {
         return inDimensions<CalculationDefinition>(context, [name](Ref<Dimension> dimension) {
             Ref<CalculationDefinition> one;
             while ((one = DimensionNextCalcDef(dimension, one)) && one->name.view() != name) {
             }
             return one;
         });
     }},
    {ObjectType::Category, findCategory},
    {ObjectType::CategorySet, findSet},
    {ObjectType::Column,
     [](const Context& context, std::string_view name) -> Ref<Object> {
         // The first kind of name is tried in all queries in question before the second is tried
         // in any.
         const Ref<Column> column = inQueries(context, QueryFindColumnByName, name);
         return column ? column : inQueries(context, QueryFindColumnByOrgName, name);
     }},
    {ObjectType::CubeDefinition, findCube},
    {ObjectType::CubeDefinition,
     [](const Context&, std::string_view name) -> Ref<Object> { return as<CubeGroup>(findCube({}, name)); },
     [](Ref<Object> object) { return bool(as<CubeGroup>(object)); }},
    {ObjectType::Currency,
     [](const Context&, std::string_view name) -> Ref<Object> {
         for (Ref<Currency> currency : modelCurrencies.of(model()))
             if (currency->label.view() == name) return currency;
         return {};
     }},
    {ObjectType::CurrencyTable,
     [](const Context&, std::string_view name) -> Ref<Object> { return ApplicationFindCurrencyTableByName(name); }},
    {ObjectType::Dimension,
     [](const Context&, std::string_view name) -> Ref<Object> { return DimensionFindByName(name); }},
    {ObjectType::Category, findDrillPath, [](Ref<Object> object) { return bool(drillPart(as<Category>(object))); }},
    {ObjectType::Filter,
     [](const Context& context, std::string_view name) { return named(filtersOf, context.query, name); }},
    {ObjectType::Level, findLevel},
    {ObjectType::Measure,
     [](const Context&, std::string_view name) -> Ref<Object> { return MeasureFindByRpName(name); }},
    {ObjectType::Query,
     [](const Context&, std::string_view name) -> Ref<Object> {
         return as<PackageSource>(named(modelSources, model(), name));
     },
     [](Ref<Object> object) { return bool(as<PackageSource>(object)); }},
    {ObjectType::Query, [](const Context&, std::string_view name) -> Ref<Object> { return QueryGetQueryId(name); },
     [](Ref<Object> object) { return bool(as<Query>(object)); }},
    {ObjectType::None,
     [](const Context& context, std::string_view name) {
         // A category wins over a level of the same name.
         const Ref<Object> category = findCategory(context, name);
         return category ? category : findLevel(context, name);
     },
     [](Ref<Object> object) { return object->type == ObjectType::Category || object->type == ObjectType::Level; }},
    {ObjectType::SignOn, [](const Context&, std::string_view name) { return named(modelSignOns, model(), name); }},
    {ObjectType::UserClass,
     [](const Context&, std::string_view name) { return named(modelUserClasses, model(), name); }},
    {ObjectType::View, findView},
};

}  // namespace

// Definition 0 stands for none and is answered with 0 without calling the host.
ObjectId CallGetILCategorySet(ObjectId definition, std::string_view name) {
    return definition == 0 ? 0 : callHost(host().categorySet, ObjectId{0}, definition, name);
}

Ref<Object> findReference(const Reference& reference, Target target, const Context& context, bool& wrongType) {
    wrongType = false;
    // An object that is already known is returned as it is; neither the target nor the context
    // plays a part.
    if (reference.object) return reference.object;
    // The target's number is the index, so a new Target needs its row at the same position in the
    // table.
    const TargetRow& row = TargetRows[static_cast<std::size_t>(target)];
    // An id decides alone: if it finds nothing or the wrong kind, the name is not tried, even when
    // the reference has one.
    if (reference.id != 0) {
        const Ref<Object> found = UniqueObject(reference.id);
        // For Target::Level, the id of a category fails on the type. For Target::PackageSource,
        // the id of a plain query has the right type, ObjectType::Query, and it is `fits` that
        // turns it down. An unknown id gives null with `wrongType` false.
        wrongType =
            found && ((row.type != ObjectType::None && found->type != row.type) || (row.fits && !row.fits(found)));
        return wrongType ? Ref<Object>() : found;
    }
    return reference.name.empty() ? Ref<Object>() : row.byName(context, reference.name);
}

}  // namespace engine
