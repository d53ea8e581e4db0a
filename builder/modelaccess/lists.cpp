/*
 * Serves all lists of model objects from one table, whose rows are chosen by the type of the owner
 * and the kind of the members. A row knows how to step from one place to the next and which object
 * lies at a place; some rows also count or find without a walk. MemberList keeps only a shared
 * ListState with the owner, the kind and the direction, and its methods look up the record and the
 * row anew through openList(). A place is the number of an engine record, and 0 stands for none.
 * Jumps by position remember places until the model's change counter moves.
 */
#include "builder/modelaccess/lists.h"

#include <algorithm>

#include "builder/engine/dimension/tree.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/expr/calculationdefinition.h"
#include "builder/engine/model/association.h"
#include "builder/modelaccess/operation.h"

namespace modelaccess {
namespace {

using engine::as;
using engine::Category;
using engine::CategoryLink;
using engine::Dimension;
using engine::Object;
using engine::Ref;
using Cursor = ListRow::Cursor;
using EngineType = engine::ObjectType;

// ---- The forms that lists of the engine have

// A list of records, as recordstore declares them.
template <const auto& list, class Owner, class Member>
Cursor nextInList(Ref<Object> owner, Cursor place) {
    // An owner of another type has no members. Place 0 makes an empty reference, from which the
    // engine's list starts at its first member.
    const Ref<Owner> head = as<Owner>(owner);
    return head ? list.next(head, Ref<Member>(place)).number : 0;
}
// A function that gives the object after another one.
template <auto next, class Owner, class Member>
Cursor nextObject(Ref<Object> owner, Cursor place) {
    return next(as<Owner>(owner), Ref<Member>(place)).number;
}
// For lists whose places are the numbers of the members themselves. Lists that go through links or
// entries need a function of their own here.
Ref<Object> itself(Cursor place) {
    return Ref<Object>(place);
}

// The type None stands for the model as owner; listOf() puts the same value in when it is given
// the application.
template <const auto& list, class Member>
constexpr ListRow ofModel(ObjectType member) {
    return {EngineType::None, member, Which::Own, nextInList<list, engine::Application, Member>, itself};
}
template <const auto& list, class Owner, class Member>
constexpr ListRow plain(EngineType owner, ObjectType member) {
    return {owner, member, Which::Own, nextInList<list, Owner, Member>, itself};
}
template <auto next, class Owner, class Member>
constexpr ListRow walked(EngineType owner, ObjectType member) {
    return {owner, member, Which::Own, nextObject<next, Owner, Member>, itself};
}

// ---- Those that take more than one step

Ref<Category> nextDrillPath(Ref<Dimension> dimension, Ref<Category> previous) {
    return engine::RootNextMapDrill(engine::DimensionRoot(dimension), previous);
}

Ref<engine::View> nextOwnView(Ref<Dimension> dimension, Ref<engine::View> previous) {
    // Steps before it tests: `previous` is itself a view that passed the test, and testing first
    // would return it for ever. Views that belong to a user are skipped.
    do previous = engine::DimensionNextView(dimension, previous);
    while (previous && previous->user);
    return previous;
}

Ref<engine::Measure> nextInFolder(Ref<engine::Measure> folder, Ref<engine::Measure> previous) {
    // The engine's walk isn't limited to the folder, so measures with another parent are passed
    // over. After the last member it runs on to the end of that walk.
    do previous = engine::MeasureNextMeasure(previous);
    while (previous && previous->parent != folder);
    return previous;
}

Cursor nextAssociation(Ref<Object> owner, Cursor place) {
    return engine::UniqueNextAssociationFiltered(owner->id, Ref<engine::Association>(place)).number;
}
constexpr ListRow associations(EngineType owner) {
    return {owner, ObjectType::Association, Which::Own, nextAssociation, itself};
}

// Children and parents hang on links, which lie in the order of the tree.
Cursor nextChild(Ref<Object> owner, Cursor place) {
    // The place is the number of the link, not of the child. A category can hang below several
    // parents, and only the link says where it stands below this one; child() leads from there to
    // the category.
    return engine::ParentNextKidRef(as<Category>(owner), Ref<CategoryLink>(place)).number;
}
Ref<Object> child(Cursor place) {
    return Ref<CategoryLink>(place)->child;
}
std::size_t childCount(Ref<Object> owner) {
    return engine::CategoryKidCount(as<Category>(owner));
}
// The code is looked up in the whole dimension, and then the link below this parent is sought. The
// result has to be a link, as in nextChild(), because child() reads it as one.
Cursor findChild(Ref<Object> owner, std::string_view code) {
    const Ref<Category> parent = as<Category>(owner);
    const Ref<Category> found = engine::DimensionFindCategoryByCatCode(parent->dimension, code);
    return found ? engine::ParentFindKidRef(parent, found).number : 0;
}
Cursor nextParent(Ref<Object> owner, Cursor place) {
    return engine::CategoryNextMomRef(as<Category>(owner), Ref<CategoryLink>(place)).number;
}
Ref<Object> parent(Cursor place) {
    return Ref<CategoryLink>(place)->parent;
}

std::size_t levelCount(Ref<Object> owner) {
    return engine::LevelCategoryCount(as<engine::Level>(owner));
}
Cursor findInLevel(Ref<Object> owner, std::string_view code) {
    const Ref<engine::Level> level = as<engine::Level>(owner);
    const Ref<Category> found = engine::DimensionFindCategoryByCatCode(level->dimension, code);
    // The search covers the dimension, so a category with this code on another level counts as not
    // found.
    return found && found->level == level ? found.number : 0;
}

Ref<Object> inSet(Cursor place) {
    return engine::ItmObjObject(Ref<engine::CategorySetMember>(place)->category);
}

Cursor nextUser(Ref<Object> owner, Cursor place) {
    return engine::CubyNextUserRef(as<engine::CubeDefinition>(owner), Ref<engine::UserReference>(place)).number;
}
Ref<Object> user(Cursor place) {
    return Ref<engine::UserReference>(place)->user;
}

// The views of the dimensions that a class doesn't see whole.
Cursor nextUserView(Ref<Object> owner, Cursor place) {
    // Walks the entries of the class's scope and stops at the first whose view isn't
    // AllCategories. When the entries run out, `entry` is empty and its number is the 0 that ends
    // the list. Places are numbers of entries, which userView() turns into views.
    const Ref<engine::Subset> scope = as<engine::UserClass>(owner)->scope;
    Ref<engine::SubsetDimension> entry(place);
    while ((entry = engine::SubsetNextDimension(scope, entry)))
        if (engine::ViewType(entry->view) != ViewKind::AllCategories) break;
    return entry.number;
}
Ref<Object> userView(Cursor place) {
    return Ref<engine::SubsetDimension>(place)->view;
}

// ---- The table

constexpr ListRow Lists[] = {
    ofModel<engine::modelDimensions, Dimension>(ObjectType::Dimension),
    ofModel<engine::modelMeasures, engine::Measure>(ObjectType::Measure),
    ofModel<engine::modelSources, engine::Source>(ObjectType::Source),
    ofModel<engine::modelCubes, engine::CubeDefinition>(ObjectType::Cube),
    ofModel<engine::modelSignOns, engine::SignOn>(ObjectType::SignOn),
    ofModel<engine::modelCurrencyTables, engine::CurrencyTable>(ObjectType::CurrencyTable),
    ofModel<engine::modelCurrencies, engine::Currency>(ObjectType::Currency),
    ofModel<engine::modelUserClasses, engine::UserClass>(ObjectType::UserClass),

    walked<nextDrillPath, Dimension, Category>(EngineType::Dimension, ObjectType::DrillDown),
    walked<engine::DimensionNextLevel, Dimension, engine::Level>(EngineType::Dimension, ObjectType::Level),
    walked<nextOwnView, Dimension, engine::View>(EngineType::Dimension, ObjectType::View),
    walked<engine::DimensionNextSpecial, Dimension, Category>(EngineType::Dimension, ObjectType::Category),
    walked<engine::DimensionNextCalcDef, Dimension, engine::CalculationDefinition>(EngineType::Dimension,
                                                                                   ObjectType::CalculationDefinition),
    associations(EngineType::Dimension),

    walked<engine::DrillNextLevel, Category, engine::Level>(EngineType::Category, ObjectType::Level),
    {EngineType::Category, ObjectType::Category, Which::Children, nextChild, child, childCount, findChild},
    {EngineType::Category, ObjectType::Category, Which::Parents, nextParent, parent},

    {EngineType::Level, ObjectType::Category, Which::Own, nextInList<engine::categoriesOf, engine::Level, Category>,
     itself, levelCount, findInLevel},
    walked<engine::LevelNextDrill, engine::Level, Category>(EngineType::Level, ObjectType::DrillDown),
    associations(EngineType::Level),

    plain<engine::setsOf, engine::CalculationDefinition, engine::CategorySet>(EngineType::CalculationDefinition,
                                                                              ObjectType::CategorySet),
    {EngineType::CategorySet, ObjectType::Category, Which::Own,
     nextInList<engine::membersOf, engine::CategorySet, engine::CategorySetMember>, inSet},

    walked<nextInFolder, engine::Measure, engine::Measure>(EngineType::Measure, ObjectType::Measure),
    associations(EngineType::Measure),

    plain<engine::columnsOf, engine::Query, engine::Column>(EngineType::Query, ObjectType::Column),
    plain<engine::filtersOf, engine::Query, engine::Filter>(EngineType::Query, ObjectType::Filter),
    plain<engine::packageQueries, engine::PackageSource, engine::Source>(EngineType::Query, ObjectType::PackageQuery),

    plain<engine::cubesOf, engine::CubeGroup, engine::Cube>(EngineType::CubeDefinition, ObjectType::Cube),
    {EngineType::CubeDefinition, ObjectType::UserClass, Which::Own, nextUser, user},
    plain<engine::subClassesOf, engine::UserClass, engine::UserClass>(EngineType::UserClass, ObjectType::UserClass),

    {EngineType::UserClass, ObjectType::View, Which::Own, nextUserView, userView},

    plain<engine::ratesOf, engine::Currency, engine::ConversionRate>(EngineType::Currency, ObjectType::CurrencyRate),
    associations(EngineType::CurrencyTable),
};

// Lists are asked for by any kind that their members can have.
ObjectType listedAs(ObjectType kind) {
    // The table has one row for all these variants, and nothing is filtered by them: who asks a
    // dimension for DateLevel gets the list of all its levels.
    switch (kind) {
        case ObjectType::DateDimension:
            return ObjectType::Dimension;
        case ObjectType::DateLevel:
            return ObjectType::Level;
        case ObjectType::DateDrillDown:
            return ObjectType::DrillDown;
        case ObjectType::SpecialCategory:
        case ObjectType::RelativeTimeCategory:
            return ObjectType::Category;
        case ObjectType::CalculatedMeasure:
            return ObjectType::Measure;
        case ObjectType::CalculatedColumn:
        case ObjectType::Attribute:
        case ObjectType::Element:
            return ObjectType::Column;
        default:
            return kind;
    }
}

}  // namespace

const ListRow* listOf(Ref<Object> owner, ObjectType member, Which which) {
    // The application is recognised by its id, not by its type. `which` is then brought to the
    // form that the rows have: for a level and its categories, even Parents becomes Own, as the
    // table has only that row. Without a fitting row the result is null, which callers take as an
    // empty list.
    const bool model = owner == Ref<Object>(engine::ApplicationId());
    const EngineType type = model ? EngineType::None : owner->type;
    member = listedAs(member);
    // Only categories tell children from parents; without a word children are meant.
    if (type != EngineType::Category || member != ObjectType::Category)
        which = Which::Own;
    else if (which == Which::Own)
        which = Which::Children;
    for (const ListRow& row : Lists)
        if (row.owner == type && row.member == member && row.which == which) return &row;
    return nullptr;
}

// ---- Places

OpenList openList(const ListState& state) {
    const Ref<Object> owner = Record::of(state.owner);
    return {owner, listOf(owner, state.member, state.which)};
}

// places[i] holds the place of position i * Interval. Only the next multiple is added, so the
// vector has neither gaps nor doubles: with places for 0 and 64, the next one taken is 128, and a
// second pass over 64 adds nothing.
void ListState::passed(std::size_t position, Cursor place) {
    if (changes != access().changes) {
        places.clear();
        changes = access().changes;
    }
    if (position == places.size() * Interval) places.push_back(place);
}

Cursor ListState::seek(std::size_t position) {
    const auto [owner, row] = openList(*this);
    if (!row) return 0;
    // The counter itself is brought up to date by passed(), at the first place of the new walk.
    if (changes != access().changes) places.clear();
    std::size_t at = 0;
    Cursor place = 0;
    if (places.empty()) {
        place = row->next(owner, 0);
    } else {
        // The nearest remembered place at or before the position, first as an index, then as a
        // position. With places for 0, 64 and 128, position 200 gives min(3, 2) = 2, so the walk
        // starts at 128 and takes 72 steps. Position 70 starts at 64 and takes 6.
        at = std::min(position / Interval, places.size() - 1);
        place = places[at];
        at *= Interval;
    }
    for (; place != 0; place = row->next(owner, place), ++at) {
        passed(at, place);
        if (at == position) return place;
    }
    // The list ended before the position was reached.
    return 0;
}

// Callers ask for the same list again and again, often for one member at a time: it keeps its places.
MemberList::MemberList(const LwObject& owner, ObjectType kind, Which which) {
    constexpr std::size_t Kept = 8;
    auto& lists = access().lists;
    // Kinds are compared as they were asked for, so Level and DateLevel have separate states
    // although they share a row.
    const auto known = std::ranges::find_if(lists, [&](const std::shared_ptr<ListState>& list) {
        return list->owner == owner && list->member == kind && list->which == which;
    });
    if (known != lists.end()) {
        state_ = *known;
        return;
    }
    state_ = std::make_shared<ListState>(ListState{owner, kind, which});
    // The list that was added first goes; being used again doesn't move one back. A MemberList
    // that still holds the state keeps it alive.
    if (lists.size() == Kept) lists.erase(lists.begin());
    lists.push_back(state_);
}

std::size_t MemberList::count() const {
    const auto [owner, row] = openList(*state_);
    if (!row) return 0;
    // Where the engine can count by itself, no walk is needed.
    if (row->count) return row->count(owner);
    std::size_t count = 0;
    for (Cursor place = 0; (place = row->next(owner, place)) != 0;) ++count;
    return count;
}

std::optional<std::size_t> MemberList::position(const LwObject& object) const {
    const auto [owner, row] = openList(*state_);
    const Ref<Object> wanted = Record::of(object);
    // Objects are compared, not places, since a place may be the number of a link. An object that
    // occurs twice is given at its first position.
    std::size_t position = 0;
    if (row)
        for (Cursor place = 0; (place = row->next(owner, place)) != 0; ++position)
            if (row->object(place) == wanted) return position;
    return {};
}

Cursor MemberList::next(Cursor place) const {
    const auto [owner, row] = openList(*state_);
    return row ? readOrRaise([&] { return row->next(owner, place); }) : 0;
}
Cursor MemberList::seek(std::size_t position) const {
    return state_->seek(position);
}

Cursor MemberList::search(std::string_view name) const {
    const auto [owner, row] = openList(*state_);
    if (!row) return 0;
    // A find of the row's own replaces the walk, which compares one member after another.
    // Categories are compared by their `name`, which is their code, so that both ways answer to
    // the same word.
    if (row->find) return row->find(owner, name);
    for (Cursor place = 0; (place = row->next(owner, place)) != 0;) {
        const Ref<Object> object = row->object(place);
        const Ref<Category> category = as<Category>(object);
        if (category ? category->name.view() == name : nameOf(object) == name) return place;
    }
    return 0;
}

LwObject MemberList::member(Cursor place) const {
    // Place 0 gives an empty object. On this rest empty(), operator[] past the end and find()
    // without a match.
    if (place == 0) return {};
    const auto [owner, row] = openList(*state_);
    return row ? readOrRaise([&] { return Record::handle(row->object(place)); }) : LwObject();
}

}  // namespace modelaccess
