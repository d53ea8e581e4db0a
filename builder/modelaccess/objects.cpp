// What can be done with objects of any kind: names, descriptions, deletion, and places in lists. One table tells how
// the engine does it for each family.
#include <algorithm>

#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/tree.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/expr/calculationdefinition.h"
#include "builder/engine/model/association.h"
#include "builder/engine/model/change.h"
#include "builder/engine/sources/packages.h"
#include "builder/modelaccess/categories.h"
#include "builder/modelaccess/list.h"
#include "builder/modelaccess/operation.h"

namespace modelaccess {
namespace {

using engine::as;
using engine::Category;
using engine::Object;
using engine::Ref;
using EngineType = engine::ObjectType;

// ---- Names

// For kinds whose name is one of the settings that are verified and updated together.
template <auto settingsOf, auto ok, class T>
Outcome renameBySettings(Ref<Object> object, std::string_view name) {
    // The settings are read whole and handed back with only the name changed, so `ok` verifies the
    // new name together with everything else that the object holds now.
    auto settings = settingsOf(as<T>(object));
    settings.name = name;
    return ok(as<T>(object), settings);
}

Outcome renameCategory(Ref<Object> object, std::string_view name) {
    const Ref<Category> category = as<Category>(object);
    const std::string label = labelToStore(std::string(name));
    // Special categories have settings and a check of their own. All others, drill categories
    // among them, go through `CategoryOk`, although `eraseCategory` tells drill categories apart,
    // too.
    if (CategoryType(category) == CategoryKind::Special) {
        engine::SpecialSettings settings = engine::specialSettings(category);
        settings.label = label;
        return engine::SpecialOk(category, settings);
    }
    engine::CategorySettings settings = engine::categorySettings(category);
    settings.label = label;
    return engine::CategoryOk(category, settings);
}

Outcome renameCube(Ref<Object> object, std::string_view name) {
    // Groups and single cubes share the `CubeDefinition` row of the table, so the choice between
    // their settings and checks falls here.
    return as<engine::CubeGroup>(object)
               ? renameBySettings<engine::cubeGroupSettings, engine::BorgOk, engine::CubeGroup>(object, name)
               : renameBySettings<engine::cubeSettings, engine::CubeOk, engine::Cube>(object, name);
}

Outcome renameSource(Ref<Object> object, std::string_view name) {
    // The `Query` row also serves sources that aren't a `Query`. Their name is set directly, and
    // no outcome comes back that could be passed on.
    if (as<engine::Query>(object))
        return renameBySettings<engine::querySettings, engine::QueryOk, engine::Query>(object, name);
    engine::ObjectSetNameEx(object, name);
    return MessageId::None;
}

Outcome renameDefinition(Ref<Object> object, std::string_view name) {
    const auto definition = as<engine::CalculationDefinition>(object);
    // The engine checks name and group in one call, so the group that the definition has now is
    // passed back unchanged.
    return engine::CalcDefOk(definition, name, engine::CalcDefGroup(definition));
}

Outcome renameSet(Ref<Object> object, std::string_view name) {
    engine::CategorySetSetLabel(as<engine::CategorySet>(object), name);
    return MessageId::None;
}

Outcome renameUser(Ref<Object> object, std::string_view name) {
    return engine::renameUserClass(as<engine::UserClass>(object), name);
}

Outcome renameView(Ref<Object> object, std::string_view name) {
    return engine::ViewSetName(as<engine::View>(object), name);
}

// ---- Deletion

template <auto erase, class T>
Outcome eraseOne(Ref<Object> object) {
    // Some functions of the engine return an outcome and some return nothing. The latter count as
    // success, so both kinds fit the one function pointer type in `Ways`.
    if constexpr (std::is_void_v<decltype(erase(as<T>(object)))>)
        return erase(as<T>(object)), MessageId::None;
    else
        return erase(as<T>(object));
}

Outcome eraseCategory(Ref<Object> object) {
    const Ref<Category> category = as<Category>(object);
    switch (CategoryType(category)) {
        case CategoryKind::Special:
            return engine::SpecialDelete(category);
        case CategoryKind::Drill:
            return engine::DrillDelete(category);
        default:
            return engine::CategoryDelete(category);
    }
}

Outcome eraseCube(Ref<Object> object) {
    const auto cube = as<engine::Cube>(object);
    // A cube inside a group is refused here, before the engine is asked. A definition that isn't a
    // single cube gives null and goes on to `CubyDelete`.
    if (cube && cube->group) return MessageId::CannotDeleteMemberCube;
    return engine::CubyDelete(as<engine::CubeDefinition>(object));
}
Outcome eraseMeasure(Ref<Object> object) {
    return engine::MeasureDelete(as<engine::Measure>(object));
}
Outcome eraseAssociation(Ref<Object> object) {
    return engine::AssociationDelete(as<engine::Association>(object), true);
}
Outcome eraseSource(Ref<Object> object) {
    // Packages lie in the same row as queries but are deleted by another call, so the cast decides
    // which one is meant.
    const auto package = as<engine::PackageSource>(object);
    return package ? engine::FlarelDelete(package) : engine::QueryDelete(as<engine::Query>(object));
}
Outcome eraseColumn(Ref<Object> object) {
    const auto column = as<engine::Column>(object);
    return column->attribute ? engine::AttributeDelete(column) : engine::ColumnDelete(column);
}
Outcome eraseSet(Ref<Object> object) {
    const auto set = as<engine::CategorySet>(object);
    // A set is taken out through the calculation definition that it belongs to. The call gives no
    // outcome, hence the plain success.
    engine::CalcDefRemoveCategorySet(engine::CategorySetCalcDef(set), set);
    return MessageId::None;
}
Outcome eraseRate(Ref<Object> object) {
    const auto rate = as<engine::ConversionRate>(object);
    return engine::CurrencyRemoveConvRate(rate->currency, rate);
}

// ---- Places

template <auto move, class T>
Outcome moveOne(Ref<Object> object, unsigned position) {
    if constexpr (std::is_void_v<decltype(move(as<T>(object), position))>)
        return move(as<T>(object), position), MessageId::None;
    else
        return move(as<T>(object), position);
}

Outcome moveCube(Ref<Object> object, unsigned position) {
    const auto cube = as<engine::Cube>(object);
    // A cube of a group is moved through its group, by a call that can fail. Other cubes and whole
    // groups move in the list of cubes.
    if (cube && cube->group) return engine::BorgMoveCube(cube->group, cube, position);
    engine::CubyListMove(as<engine::CubeDefinition>(object), position);
    return MessageId::None;
}

// The measures of a folder follow it.
Outcome moveMeasure(Ref<Object> object, unsigned position) {
    const auto measure = as<engine::Measure>(object);
    // The folder goes first, because the places for its measures are worked out from where it
    // stands afterwards.
    engine::MeasureListMove(measure, position);
    // The measures are gathered before any of them moves, since each move reorders the list that
    // is being read. For a measure with nothing inside, the list stays empty and the recursion
    // ends.
    std::vector<Ref<engine::Measure>> inside;
    for (Ref<engine::Measure> other : engine::modelMeasures.of(engine::ApplicationId()))
        if (other->parent == measure) inside.push_back(other);
    for (const Ref<engine::Measure> other : inside) {
        unsigned place = 0, folder = 0;
        // Counts the folder's place without the measure that is about to move, as the engine
        // counts. With A, x, F in the list and x moving, A gets 0, x is not counted and F gets 1,
        // not 2.
        for (Ref<engine::Measure> each : engine::modelMeasures.of(engine::ApplicationId())) {
            if (each == measure) folder = place;
            if (each != other) ++place;
        }
        const auto before = static_cast<unsigned>(&other - &inside.front());
        // The call is recursive, so a folder within the folder brings its own measures along. A
        // failure ends the loop, and the moves made so far are left for `operate` to take back.
        TRY(moveMeasure(other, folder + 1 + before));
    }
    return MessageId::None;
}

// ---- The table. What is missing can't be done.

struct Ways {
    // The key by which `waysOf` finds the row.
    EngineType type;
    // Null in any of the three pointers means that the table has no function for it. `rename` and
    // `remove` pass theirs to `require` before the call.
    Outcome (*rename)(Ref<Object> object, std::string_view name) = nullptr;
    Outcome (*erase)(Ref<Object> object) = nullptr;
    Outcome (*move)(Ref<Object> object, unsigned position) = nullptr;
    // With `None`, `moveTo`, `moveBefore` and `moveAfter` refuse the object. Any other value needs
    // a `move` function too, except for categories and levels, which the free `moveBefore` handles
    // before it looks at `move`.
    ObjectType listed = ObjectType::None;  // as what its parent lists it
    // With `Categories`, the engine's finishing step for a user's action follows the operation and
    // has to succeed as well.
    Touches touches = Touches::Others;
};

// The order of rows has no meaning as long as each type stands here once, for the first match is
// taken. For example, an association has only `erase`, so it can be deleted but neither renamed
// nor moved.
constexpr Ways Families[] = {
    {EngineType::Association, nullptr, eraseAssociation},
    {EngineType::CalculationDefinition, renameDefinition,
     eraseOne<engine::DimensionRemoveCalcDef, engine::CalculationDefinition>, nullptr, ObjectType::None,
     Touches::Categories},
    {EngineType::CategorySet, renameSet, eraseSet, nullptr, ObjectType::None, Touches::Categories},
    {EngineType::Category, renameCategory, eraseCategory, nullptr, ObjectType::Category, Touches::Categories},
    {EngineType::CubeDefinition, renameCube, eraseCube, moveCube, ObjectType::Cube},
    {EngineType::CurrencyTable, nullptr, eraseOne<engine::ApplicationRemoveCurrencyTable, engine::CurrencyTable>},
    {EngineType::Currency, nullptr, eraseOne<engine::CurrencyRemoveCurrency, engine::Currency>},
    {EngineType::ConversionRate, nullptr, eraseRate},
    {EngineType::Query, renameSource, eraseSource, moveOne<engine::QueryListMove, engine::Source>, ObjectType::Source},
    {EngineType::SignOn, renameBySettings<engine::signOnSettings, engine::DatabaseOk, engine::SignOn>,
     eraseOne<engine::DatabaseDelete, engine::SignOn>, moveOne<engine::DatabaseListMove, engine::SignOn>,
     ObjectType::SignOn},
    {EngineType::Dimension, renameBySettings<engine::dimensionSettings, engine::DimensionOk, engine::Dimension>,
     eraseOne<engine::DimensionDelete, engine::Dimension>, moveOne<engine::DimensionListMove, engine::Dimension>,
     ObjectType::Dimension, Touches::Categories},
    {EngineType::Column, renameBySettings<engine::columnSettings, engine::ColumnOk, engine::Column>, eraseColumn,
     moveOne<engine::ColumnListMove, engine::Column>, ObjectType::Column},
    {EngineType::Filter, nullptr, eraseOne<engine::FilterDelete, engine::Filter>},
    {EngineType::Level, renameBySettings<engine::levelSettings, engine::LevelOk, engine::Level>,
     eraseOne<engine::LevelDelete, engine::Level>, nullptr, ObjectType::Level, Touches::Categories},
    {EngineType::Measure, renameBySettings<engine::measureSettings, engine::MeasureOk, engine::Measure>, eraseMeasure,
     moveMeasure, ObjectType::Measure},
    {EngineType::UserClass, renameUser, eraseOne<engine::UserDelete, engine::UserClass>},
    {EngineType::View, renameView, eraseOne<engine::ViewDelete, engine::View>,
     moveOne<engine::ViewListMove, engine::View>, ObjectType::View},
};

const Ways& waysOf(Ref<Object> object) {
    // Static, because a reference to it is returned. All its pointers are null and it is listed as
    // `None`, so a type without a row is refused everywhere.
    static constexpr Ways None{};
    const auto found = std::ranges::find(Families, object->type, &Ways::type);
    // The application itself gets the empty row whatever its type, so it can't be deleted or
    // moved. Its name is handled in `LwObject::rename`.
    return found == std::end(Families) || object == Ref<Object>(engine::ApplicationId()) ? None : *found;
}

// Takes an untyped pointer so that functions of different signatures can share the check; it is
// only compared with null, never called.
void require(const void* way) {
    if (!way) raise(MessageId::OperationNotAllowed);
}

// The list that an object lies in. Measures in folders stand in the model's list, too.
MemberList listWith(Ref<Object> object, const Ways& ways) {
    const Ref<Object> owner =
        object->type == EngineType::Measure ? Ref<Object>(engine::ApplicationId()) : engine::ObjectNextParent(object);
    // A query whose parent is a query, too, is found in the list of package queries, not in the
    // list of sources that its row names.
    const bool isOfPackage = object->type == EngineType::Query && owner->type == EngineType::Query;
    return {Record::handle(owner), isOfPackage ? ObjectType::PackageQuery : ways.listed};
}

// Before another member, or last.
Outcome moveBefore(Ref<Object> object, const Ways& ways, Ref<Object> next) {
    // Categories and levels are placed by their neighbour, not by a number. They must be dealt
    // with before `ways.move` is reached, which is null in their rows.
    if (const auto category = as<Category>(object))
        return engine::CategoryMoveWithinLevel(category, engine::CategoryParent(category), as<Category>(next));
    if (const auto level = engine::as<engine::Level>(object))
        return next ? engine::LevelMoveBefore(level, as<engine::Level>(next))
                    : engine::LevelMoveAfter(level, engine::DrillLastLevel(engine::LevelDrill(level)));
    if (!next) return ways.move(object, engine::LastPosition);
    // The engine counts all that it lists, without the one that moves. Only of views do programs see fewer.
    unsigned position = 0;
    // The walk goes through the engine's own views and stops at `next`, which must therefore be a
    // view of this dimension; the callers take it from the object's list or look it up there. With
    // views V, W, X and V going before X, only W is counted, so the position is 1.
    if (const auto view = as<engine::View>(object)) {
        for (Ref<engine::View> other; (other = engine::DimensionNextView(view->dimension, other)) != next;)
            if (other != view) ++position;
    } else {
        // With A, B, C, D and A going before D, B and C are counted and A is skipped. The position
        // is 2, which gives B, C, A, D.
        for (const LwObject& other : ObjectList<LwObject>(listWith(object, ways))) {
            if (other.id() == next->id) break;
            if (other.id() != object->id) ++position;
        }
    }
    return ways.move(object, position);
}

}  // namespace

void LwObject::rename(std::string_view name) const {
    const Ref<Object> object = Record::of(*this);
    // This has to come before the table is asked, since `waysOf` gives the application an empty
    // row and the renaming would be refused.
    if (object == Ref<Object>(engine::ApplicationId())) {
        engine::ApplicationSettings settings = engine::applicationSettings();
        settings.name = name;
        return operate([&] { return engine::ApplicationOk(settings); });
    }
    const Ways& ways = waysOf(object);
    require(reinterpret_cast<const void*>(ways.rename));
    operate([&] { return ways.rename(object, name); }, ways.touches);
}

void LwObject::describe(std::string_view text) const {
    const Ref<Object> object = Record::of(*this);
    // An equal text ends here, before `operate`, so the model isn't marked as modified and no
    // refusal can come up.
    if (description() == text) return;
    operate([&] {
        if (engine::UniqueSetDescription(engine::ObjectUniqueId(object), text)) engine::noteChanged(object);
        return MessageId::None;
    });
}

void LwObject::moveTo(std::size_t place) const {
    const Ref<Object> object = Record::of(*this);
    const Ways& ways = waysOf(object);
    if (ways.listed == ObjectType::None) raise(MessageId::OperationNotAllowed);
    std::vector<LwObject> others = ObjectList<LwObject>(listWith(object, ways)).all();
    // Places count in the list without the object itself. With A, B, C, moving A to 1 leaves B, C
    // and puts it before C, so it ends up at 1. A place at or beyond the end means last.
    std::erase(others, *this);
    const Ref<Object> next = place < others.size() ? Record::of(others[place]) : Ref<Object>();
    // The qualified name is needed: inside a member function, the plain one would find the member
    // `moveBefore` instead.
    operate([&] { return ::modelaccess::moveBefore(object, ways, next); }, ways.touches);
}

// A level can go to any other one of its dimension, also on other drill paths. True: it was one.
static bool moveLevel(const LwObject& object, const LwObject& other,
                      Outcome (*move)(Ref<engine::Level>, Ref<engine::Level>)) {
    const auto level = as<engine::Level>(Record::of(object)), target = as<engine::Level>(Record::of(other));
    // False tells the caller that the object is no level, so that it goes on with the table.
    if (!level) return false;
    // A target that is no level, or is the level itself, counts as not found.
    if (!target || target == level) raise(MessageId::ObjectNotFound);
    operate([&] { return move(level, target); }, Touches::Categories);
    return true;
}

void LwObject::moveBefore(const LwObject& other) const {
    if (moveLevel(*this, other, engine::LevelMoveBefore)) return;
    const Ref<Object> object = Record::of(*this);
    const Ways& ways = waysOf(object);
    if (ways.listed == ObjectType::None) raise(MessageId::OperationNotAllowed);
    // The other object must stand in the same list, because the free `moveBefore` counts up to it
    // and relies on finding it there.
    if (other == *this || !listWith(object, ways).position(other)) raise(MessageId::ObjectNotFound);
    operate([&] { return ::modelaccess::moveBefore(object, ways, Record::of(other)); }, ways.touches);
}

void LwObject::moveAfter(const LwObject& other) const {
    if (moveLevel(*this, other, engine::LevelMoveAfter)) return;
    const Ref<Object> object = Record::of(*this);
    const Ways& ways = waysOf(object);
    if (ways.listed == ObjectType::None) raise(MessageId::OperationNotAllowed);
    std::vector<LwObject> others = ObjectList<LwObject>(listWith(object, ways)).all();
    // Without this, the neighbour could be the object itself: with A, B, C and B going after A,
    // the next one must be C, not B. It also means that an object can't go after itself, since it
    // is no longer found.
    std::erase(others, *this);
    const auto found = std::ranges::find(others, other);
    if (found == others.end()) raise(MessageId::ObjectNotFound);
    // Going after one is going before its successor, or last when there is none. With A, B, C, D
    // and A going after C, the successor is D and the result is B, C, A, D.
    const Ref<Object> next = found + 1 == others.end() ? Ref<Object>() : Record::of(found[1]);
    operate([&] { return ::modelaccess::moveBefore(object, ways, next); }, ways.touches);
}

void LwObject::remove() const {
    const Ref<Object> object = Record::of(*this);
    const Ways& ways = waysOf(object);
    require(reinterpret_cast<const void*>(ways.erase));
    operate([&] { return ways.erase(object); }, ways.touches);
}

}  // namespace modelaccess
