// Statements that change objects which are there: deletions, orders, moves, and what views show.
#include <algorithm>

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/expr/calculationdefinition.h"
#include "builder/engine/model/userclass.h"
#include "builder/engine/text/trees.h"

namespace engine {
namespace {

// ---- Deletions. What has an id that is gone already was deleted by somebody else.

// Reads where an object lies, into the context.
void readPlaces(Reader& reader) {
    // Each place is optional, but they are read in this fixed order: dimension, drill path, data
    // source, cube group. One that is absent leaves the context as it was.
    reader.readDimension();
    reader.readDrillPath();
    // The word may stand without a reference. It is then consumed all the same, and the query of
    // the context stays.
    if (reader.take(Keyword::DataSource) && (reader.atText() || reader.atNumber()))
        reader.context.query = reader.find<Query>(reader.reference(), Target::Query);
    if (reader.take(Keyword::FramewellDataSource) && (reader.atText() || reader.atNumber()))
        reader.context.query = reader.find<Query>(reader.reference(), Target::Query);
    if (reader.take(Keyword::CubeGroup))
        reader.context.cubeGroup = reader.find<CubeGroup>(reader.singleReference(), Target::CubeGroup);
}

// Shared body of the delete statements: Of says where to look, T what is expected, Erase what
// deletes it. The reference comes first in the text and the places after it, so the lookup has to
// wait until readPlaces has filled the context. An object named without an id that isn't found is
// refused; one with an id that isn't found is passed over silently.
template <Target Of, class T, auto Erase>
void remove(Reader& reader) {
    const Reference reference = reader.reference();
    // The places count for this statement's lookup alone, so the context is saved here and put
    // back right after find.
    const TextContext before = reader.context;
    readPlaces(reader);
    reader.complete();
    const Ref<T> object = reader.find<T>(reference, Of);
    reader.context = before;
    if (object)
        reader.check(Erase(object));
    else if (reference.id == 0)
        reader.refuse();
    // The remembered context may still point to the deleted object or to something that lay below
    // it, so it is dropped before the next statement.
    reader.context.forget();
}

// AssociationDelete takes a second argument, while remove calls Erase with the object alone, hence
// this wrapper.
Outcome deleteAssociation(Ref<Association> association) {
    return AssociationDelete(association, true);
}
Outcome deleteMeasure(Ref<Measure> measure) {
    return MeasureDelete(measure);
}
Outcome deleteColumn(Ref<Column> column) {
    return ColumnDelete(column);
}
// remove hands the result of Erase to reader.check, so an Outcome has to be returned here. It is
// None whatever FilterDelete did.
Outcome deleteFilter(Ref<Filter> filter) {
    FilterDelete(filter);
    return MessageId::None;
}
// CatDelete statements also name drill paths, which are categories of kind Drill and have a delete
// function of their own. Special categories deleted with SpecialCatDelete don't come through here.
Outcome deleteCategory(Ref<Category> category) {
    return category->kind == CategoryKind::Drill ? DrillDelete(category) : CategoryDelete(category);
}

// Entries for the build server: what was deleted since it last heard of the model. The kinds are the update list's; of
// several with the same word the first is the one that is read.
struct DeletedKind {
    Keyword keyword;
    // Compared with Update::kind when writing, and passed to ApplicationCreateUpdate when reading.
    std::uint8_t kind;
};
// Reading searches by keyword and writing by number, so the order of rows with the same word
// matters. An update of kind 6 is written as Category and comes back as 11, the first row with
// that word; likewise 15 is written as Cube and comes back as 16. Moving rows changes what is
// read.
constexpr DeletedKind Kinds[] = {
    {Keyword::CalcDef, 17},
    {Keyword::View, 14},
    {Keyword::UserClass, 12},
    {Keyword::DataSource, 3},
    {Keyword::Measure, 13},
    {Keyword::Levels, 8},
    {Keyword::Dimension, 5},
    {Keyword::Signon, 2},
    {Keyword::Cube, 16},
    {Keyword::Cube, 15},
    {Keyword::Column, 4},
    {Keyword::Category, 11},
    {Keyword::Category, 6},
    {Keyword::Category, 7},
    {Keyword::Category, 9},
    {Keyword::Category, 10},
    {Keyword::AssociationDelete, 1},
};

// Reads pairs of a kind word and an object id up to EndList; a list without pairs is fine. No
// object is looked up or deleted here, as the ids belong to objects that are gone: each pair just
// becomes a Delete entry in the update list, stamped with the current cycle.
void readDeletions(Reader& reader) {
    while (!reader.take(Keyword::EndList)) {
        const auto* const kind = std::ranges::find(Kinds, reader.peekKeyword(), &DeletedKind::keyword);
        // The row is used further down without another test, so this relies on syntaxError not
        // returning.
        if (kind == std::end(Kinds)) reader.syntaxError();
        reader.take();
        ApplicationCreateUpdate(static_cast<ObjectId>(reader.number()), ApplicationCycle(), kind->kind,
                                UpdateAction::Delete);
    }
}

// ---- Orders: the named members first, the others behind them as they were

template <class Head, class Member>
void arrange(Reader& reader, const List<Head, Member>& list, Ref<std::type_identity_t<Head>> owner, Target target,
             UpdateAction action) {
    // With a list A B C D and the text naming C and A, order becomes C A after the first loop and
    // C A B D after the second. Members the text doesn't know of therefore survive, behind the
    // named ones in their old sequence.
    std::vector<Ref<Member>> order;
    for (const Reference& reference : reader.references()) {
        const Ref<Member> member = reader.need<Member>(reference, target);
        if (!list.contains(member)) reader.refuse();
        // A member named twice keeps its first place; a second entry would put it into the list
        // twice.
        if (std::ranges::find(order, member) == order.end()) order.push_back(member);
    }
    // The statement must be complete before the list is touched, so that a malformed one changes
    // nothing.
    reader.complete();
    // The old sequence has to be collected before list.arrange, which replaces it.
    for (Ref<Member> member : list.of(owner))
        if (std::ranges::find(order, member) == order.end()) order.push_back(member);
    list.arrange(owner, order);
    // One entry stands for the whole list, and its first member serves as the object. An empty
    // list has no member to name, so nothing is noted.
    if (!order.empty()) ObjectNoteUpdate(order.front(), action);
}

// This function and the next four differ just in list, target and update action; the owner is the
// application each time.
void orderMeasures(Reader& reader) {
    arrange(reader, modelMeasures, session().application, Target::Measure, UpdateAction::MeasureList);
}
void orderDimensions(Reader& reader) {
    arrange(reader, modelDimensions, session().application, Target::Dimension, UpdateAction::DimensionList);
}
void orderSources(Reader& reader) {
    arrange(reader, modelSources, session().application, Target::Query, UpdateAction::SourceList);
}
void orderSignOns(Reader& reader) {
    arrange(reader, modelSignOns, session().application, Target::SignOn, UpdateAction::SignOnList);
}
void orderCubes(Reader& reader) {
    arrange(reader, modelCubes, session().application, Target::Cube, UpdateAction::CubeList);
}
// The group may be given here or come from the context of an earlier statement. One given here
// stays in the context afterwards, as it isn't restored.
void orderMembers(Reader& reader) {
    if (reader.take(Keyword::CubeGroup))
        reader.context.cubeGroup = reader.need<CubeGroup>(reader.singleReference(), Target::CubeGroup);
    if (!reader.context.cubeGroup) reader.refuse();
    arrange(reader, cubesOf, reader.context.cubeGroup, Target::Cube, UpdateAction::CubeGroupCubeList);
}
// Works like orderMembers, with the data source as owner: given here or taken from the context,
// and refused if there is neither.
void orderColumns(Reader& reader) {
    if (reader.take(Keyword::DataSource)) reader.context.query = reader.need<Query>(reader.reference(), Target::Query);
    if (!reader.context.query) reader.refuse();
    arrange(reader, columnsOf, reader.context.query, Target::Column, UpdateAction::ColumnList);
}
// The predefined views come first.
void orderViews(Reader& reader) {
    reader.readDimension();
    const Ref<Dimension> dimension = reader.context.dimension;
    if (!dimension) reader.refuse();
    // This puts the views in the order of the text and checks them; the sort below then corrects
    // that order by kind.
    arrange(reader, viewsOf, dimension, Target::View, UpdateAction::ViewList);
    std::vector<Ref<View>> order;
    for (Ref<View> view : viewsOf.of(dimension)) order.push_back(view);
    // The sort must be stable, since it keeps the order just read among views of one kind. Views
    // X, Y, Z with kinds 2, 1, 2 become Y, X, Z.
    std::ranges::stable_sort(order, {}, [](Ref<View> view) { return view->kind; });
    viewsOf.arrange(dimension, order);
}

// ---- Moves in the tree

Ref<Category> readCategory(Reader& reader) {
    // The category's name stands before its dimension in the text, so the reference is kept and
    // resolved only once readDimension has set the context.
    const Reference reference = reader.reference();
    reader.readDimension();
    return reader.need<Category>(reference, Target::Category);
}
template <class T>
Ref<T> readOptional(Reader& reader, Keyword keyword, Target target) {
    // The result is empty both when the word is missing and when an empty reference follows it. A
    // reference that does name something must be found, as need is used for it.
    if (!reader.take(keyword)) return {};
    const Reference reference = reader.singleReference();
    return reference ? reader.need<T>(reference, target) : Ref<T>();
}

// Asks the store by number, because a Ref that was read earlier can outlast its category.
bool isThere(Ref<Category> category) {
    return isA<Category>(category.number);
}
// What was deleted meanwhile needs no place.
Outcome moveBelow(Ref<Category> category, Ref<Category> parent, Ref<Category> sibling) {
    // A category that has a level, or isn't linked below the parent yet, goes through
    // ParentMoveKid. One without a level that already hangs below the parent just changes its
    // place there. So a category without a level below P takes the second way when P is given, and
    // the first when Q is.
    if (!isThere(category)) return MessageId::None;
    // Without a usable parent the category stays below the one it has, and only its place among
    // the children is decided.
    if (!parent || !isThere(parent)) parent = CategoryParent(category);
    // A sibling that is gone counts as none given, so the move itself still takes place.
    if (!isThere(sibling)) sibling = {};
    // A level's order decides first, the place that is given among equals.
    return category->level || !findLink(parent, category) ? ParentMoveKid(parent, category, sibling, true)
                                                          : CategoryMoveWithinLevel(category, parent, sibling);
}
// Its place on the map stays.
Outcome moveAmongSiblings(Ref<Category> drillPath, Ref<Category> sibling) {
    const Ref<Category> root = CategoryParent(drillPath);
    // A drill path can't be placed relative to itself; relinking it that way would use its own
    // link as the mark.
    if (sibling == drillPath) return MessageId::None;
    relink(findLink(root, drillPath), root, isThere(sibling) ? sibling : Ref<Category>());
    // The link was moved directly rather than through one of the category functions, so the change
    // is noted here.
    noteChanged(drillPath);
    return MessageId::None;
}

void moveVertical(Reader& reader) {
    const Ref<Category> category = readCategory(reader);
    const Ref<Category> parent = readOptional<Category>(reader, Keyword::Parent, Target::Category);
    const Ref<Category> sibling = readOptional<Category>(reader, Keyword::Sibling, Target::Category);
    reader.complete();
    // A parent from another dimension would tie two trees together, and one that descends from the
    // category would close a loop. Both are refused before anything is handed on.
    if (parent && (parent->dimension != category->dimension || CategoryIsDescendentOf(parent, category)))
        reader.refuse();
    // The lambda holds copies, not references to the locals, and moveBelow tests again which of
    // the objects are still there when it runs.
    reader.inTurn([=] { return moveBelow(category, parent, sibling); });
}
void moveInLevel(Reader& reader) {
    const Ref<Category> category = readCategory(reader);
    const Ref<Category> sibling = readOptional<Category>(reader, Keyword::Sibling, Target::Category);
    // The drill path is emptied first, so that one left by an earlier statement isn't taken for
    // one given here. The second exchange fetches what was read and puts the earlier one back in
    // one step.
    const Ref<Category> before = std::exchange(reader.context.drillPath, {});
    reader.readDrillPath();
    const Ref<Category> drillPath = std::exchange(reader.context.drillPath, before);
    reader.complete();
    reader.inTurn([=] {
        // Drill paths are moved by their link below the root. For other categories the parent is
        // the one that CategoryMom finds in the given drill path, since a category may have
        // several. If the category is gone, the parent stays empty and moveBelow returns before it
        // uses it.
        if (isThere(category) && category->kind == CategoryKind::Drill) return moveAmongSiblings(category, sibling);
        const Ref<Category> parent = isThere(category) ? CategoryMom(category, drillPath) : Ref<Category>();
        return moveBelow(category, parent, sibling);
    });
}
void morph(Reader& reader) {
    const Ref<Category> category = readCategory(reader);
    reader.expect(Keyword::CatType);
    // The position of the word in the list is cast to CategoryKind below, so the list and the
    // enumeration must keep the same order.
    const auto kind = codeOf(MessageId::KeywordsCategoryKinds, reader.peekKeyword());
    if (!kind) reader.syntaxError();
    reader.take();
    reader.complete();
    const auto wanted = static_cast<CategoryKind>(*kind);
    // Only a category without children can be a leaf, and only kinds of the same tree pass into each other.
    const auto inLevel = [](CategoryKind one) { return one != CategoryKind::Special && one != CategoryKind::Drill; };
    // Asking for the kind the category already has is accepted. Otherwise both kinds must be
    // neither Special nor Drill, and the category must lie on a level. A category with three
    // children can't become a Leaf, for example, but one that is a Leaf already passes by the
    // first test.
    const bool fits = wanted == category->kind || (inLevel(wanted) && inLevel(category->kind) && category->level &&
                                                   (wanted != CategoryKind::Leaf || CategoryKidCount(category) == 0));
    if (!fits) reader.refuse();
    // Passing into or out of Root has functions of its own, whose result goes to reader.made.
    // Other changes go to changeKind, and so does Root to Root.
    if (wanted == CategoryKind::Root && category->kind != wanted)
        reader.made(CategoryChangeToRoot(category));
    else if (category->kind == CategoryKind::Root && category->kind != wanted)
        reader.made(RootChangeToCategory(category));
    else
        reader.check(changeKind(category, wanted));
}
void join(Reader& reader) {
    const Ref<Category> category = readCategory(reader);
    const Ref<Category> parent = readOptional<Category>(reader, Keyword::Parent, Target::Category);
    reader.complete();
    // readOptional allows the parent to be missing, but there is nothing to join with then.
    if (!parent) reader.refuse();
    reader.check(joinCategory(category, parent));
}

// ---- Moves of levels

struct LevelMove {
    // The target is what follows the word Child. It may be empty, and each caller decides whether
    // it needs one.
    Ref<Level> level, target;
    // Empty if the statement named none; the callers choose a different level function then.
    Ref<Category> drillPath;
};
LevelMove readLevelMove(Reader& reader) {
    const Reference head = reader.reference();
    reader.readDimension();
    LevelMove move;
    // Saved after readDimension, so the dimension read here outlives the statement while the
    // changes to the drill path below don't.
    const TextContext before = reader.context;
    reader.context.drillPath = {};
    while (reader.peekKeyword() == Keyword::Drill) {
        reader.readDrillPath();
        // Several drill paths may be listed, and all must be read to get past them, but the first
        // that is found counts: of A and B, A is kept.
        if (!move.drillPath) move.drillPath = reader.context.drillPath;
    }
    reader.context = before;
    // Levels are looked up in the whole dimension, so neither a drill path just read nor an
    // earlier one may narrow the search.
    reader.context.drillPath = {};
    move.level = reader.need<Level>(head, Target::Level);
    move.target = readOptional<Level>(reader, Keyword::Child, Target::Level);
    // A level can't be placed relative to itself or to a level of another dimension. The drill
    // path must belong to the same dimension, too.
    if (move.target && (move.target == move.level || move.target->dimension != move.level->dimension)) reader.refuse();
    if (move.drillPath && move.drillPath->dimension != move.level->dimension) reader.refuse();
    reader.context = before;
    reader.complete();
    return move;
}
void moveLevelBefore(Reader& reader) {
    const auto [level, target, drillPath] = readLevelMove(reader);
    // Here and in moveLevelAfter the target is the only mark for the new place, so it is required.
    // With a drill path the move is made in that path by the InDrill function.
    if (!target) reader.refuse();
    reader.check(drillPath ? LevelMoveBeforeInDrill(level, target, drillPath) : LevelMoveBefore(level, target));
}
void moveLevelAfter(Reader& reader) {
    const auto [level, target, drillPath] = readLevelMove(reader);
    if (!target) reader.refuse();
    reader.check(drillPath ? LevelMoveAfterInDrill(level, target, drillPath) : LevelMoveAfter(level, target));
}
// A drill path that is given was made before.
void moveLevelToNewDrill(Reader& reader) {
    // Unlike the two moves above, this one works without a target. If the drill path is given and
    // the level already lies on it, nothing is left to do and the statement passes without a
    // change. Otherwise the level goes before the target, or is inserted into the path if there is
    // none.
    const auto [level, target, drillPath] = readLevelMove(reader);
    if (!drillPath)
        reader.made(LevelMovetoNewDrill(level, target));
    else if (!LevelOnDrill(level, drillPath))
        reader.check(target ? LevelMoveBeforeInDrill(level, target, drillPath) : LevelInsert(level, drillPath));
}

// ---- What views show

template <Outcome (*Change)(Ref<View>, Ref<Category>)>
void changeCategory(Reader& reader) {
    // Both references are kept until the statement is complete and then resolved in the dimension
    // read between them. Change is a template argument, so that each keyword of the table gets a
    // plain function.
    const Reference head = reader.reference();
    reader.readDimension();
    reader.expect(Keyword::Category);
    const Reference category = reader.reference();
    reader.complete();
    const Ref<View> view = reader.need<View>(head, Target::View);
    const Ref<Category> changed = reader.need<Category>(category, Target::Category);
    // A view can only show categories of its own dimension; changeLevel keeps the same rule for
    // levels.
    if (changed->dimension != view->dimension) reader.refuse();
    reader.check(Change(view, changed));
}
template <Outcome (*Change)(Ref<View>, Ref<Level>)>
void changeLevel(Reader& reader) {
    const Reference head = reader.reference();
    reader.readDimension();
    reader.readDrillPath();
    // The level in the context serves unless the word Levels names another. If there is neither,
    // the statement is refused.
    Ref<Level> level = reader.context.level;
    if (reader.take(Keyword::Levels)) level = reader.need<Level>(reader.singleReference(), Target::Level);
    reader.complete();
    if (!level) reader.refuse();
    const Ref<View> view = reader.need<View>(head, Target::View);
    if (level->dimension != view->dimension) reader.refuse();
    reader.check(Change(view, level));
}

// ---- Allocations of measures

void readAllocation(Reader& reader) {
    // The place is optional: a category, a level, or neither, when the allocation belongs to the
    // measure itself. It is resolved at once, while the measures are bound and may come later in
    // the text.
    const TextContext before = reader.context;
    reader.readDimension();
    reader.readDrillPath();
    Ref<Category> category;
    Ref<Level> level;
    if (reader.take(Keyword::Category))
        category = reader.need<Category>(reader.reference(), Target::Category);
    else if (reader.take(Keyword::Levels))
        level = reader.need<Level>(reader.reference(), Target::Level);
    // The place was only needed to find the category or level. It must not become the context of
    // the statements that follow.
    reader.context = before;
    reader.expect(Keyword::Measure);
    const Reference measure = reader.reference();
    reader.expect(Keyword::Type);
    const auto code = codeOf(MessageId::KeywordsAllocations, reader.peekKeyword());
    if (!code) reader.syntaxError();
    reader.take();
    Reference by;
    // Without this word the reference stays empty, as for the types for which writeAllocation
    // writes no measure.
    if (reader.take(Keyword::AllocationMeasure)) by = reader.singleReference();
    reader.complete();
    // The second bind is nested in the first, so that the allocation is set when both measures are
    // known. The reader is captured by reference and must live until then; the rest is copied.
    reader.bind(measure, Target::Measure, [&reader, by, category, level, code](Ref<Object> found) {
        const Ref<Measure> allocated = as<Measure>(found);
        // A category goes before a level. With neither, only allocateBy of the measure is set and
        // the type isn't stored, which is why writeAllocations writes Allocate for such measures.
        reader.bind(by, Target::Measure, [=](Ref<Object> other) -> Outcome {
            const auto type = static_cast<AllocationType>(*code);
            const Ref<Measure> basis = as<Measure>(other);
            if (category) return CategorySetAllocation(category, allocated, basis, type);
            if (level) return LevelSetAllocation(level, allocated, basis, type);
            if (allocated) change(allocated, &Measure::allocateBy, basis);
            return MessageId::None;
        });
        // The outer step has no result of its own; the inner one reports what setting the
        // allocation gave.
        return MessageId::None;
    });
}

}  // namespace

// Maps each keyword to its reader. The four cube deletions share CubyDelete and differ at most in
// the target, while CatDelete and SpecialCatDelete share the target and differ in what deletes.
std::span<const Statement> changeStatements() {
    static constexpr Statement Statements[] = {
        {Keyword::AssociationMake, readAssociationStatement<StatementForm::Make>},
        {Keyword::AssociationUpdate, readAssociationStatement<StatementForm::Update>},
        {Keyword::AssociationAdd, readAssociationStatement<StatementForm::Add>},
        {Keyword::AssociationDelete, remove<Target::Association, Association, deleteAssociation>},
        {Keyword::CatDelete, remove<Target::Category, Category, deleteCategory>},
        {Keyword::SpecialCatDelete, remove<Target::Category, Category, SpecialDelete>},
        {Keyword::ColumnDelete, remove<Target::Column, Column, deleteColumn>},
        {Keyword::CubeDelete, remove<Target::Cube, CubeDefinition, CubyDelete>},
        {Keyword::DimvaultDelete, remove<Target::Cube, CubeDefinition, CubyDelete>},
        {Keyword::CubeGroupDelete, remove<Target::CubeGroup, CubeDefinition, CubyDelete>},
        {Keyword::CubeGroupCubeDelete, remove<Target::Cube, CubeDefinition, CubyDelete>},
        {Keyword::DataSourceDelete, remove<Target::Query, Query, QueryDelete>},
        {Keyword::DimDelete, remove<Target::Dimension, Dimension, DimensionDelete>},
        {Keyword::DimCalcDefDelete,
         remove<Target::CalculationDefinition, CalculationDefinition, DimensionRemoveCalcDef>},
        {Keyword::FilterDelete, remove<Target::Filter, Filter, deleteFilter>},
        {Keyword::LevelDelete, remove<Target::Level, Level, LevelDelete>},
        {Keyword::MeasureDelete, remove<Target::Measure, Measure, deleteMeasure>},
        {Keyword::SignonDelete, remove<Target::SignOn, SignOn, DatabaseDelete>},
        {Keyword::UserClassDelete, remove<Target::UserClass, UserClass, UserDelete>},
        {Keyword::ViewDelete, remove<Target::View, View, ViewDelete>},
        {Keyword::CurrencyDelete, remove<Target::Currency, Currency, CurrencyRemoveCurrency>},
        {Keyword::CurrencyTableDelete, remove<Target::CurrencyTable, CurrencyTable, ApplicationRemoveCurrencyTable>},
        {Keyword::DeletionList, readDeletions, Section::Deletions},
        {Keyword::DeletionListUpdate, readDeletions},
        {Keyword::MeasureListUpdate, orderMeasures},
        {Keyword::DimensionListUpdate, orderDimensions},
        {Keyword::SourceListUpdate, orderSources},
        {Keyword::SignonListUpdate, orderSignOns},
        {Keyword::DimvaultListUpdate, orderCubes},
        {Keyword::CubeGroupCubeListUpdate, orderMembers},
        {Keyword::ColumnListUpdate, orderColumns},
        {Keyword::ViewListUpdate, orderViews},
        {Keyword::CatMoveVertical, moveVertical},
        {Keyword::CatMoveLevel, moveInLevel},
        {Keyword::CatMorph, morph},
        {Keyword::CatJoin, join},
        {Keyword::LevelMoveBefore, moveLevelBefore},
        {Keyword::LevelMoveAfter, moveLevelAfter},
        {Keyword::LevelNewDrill, moveLevelToNewDrill},
        {Keyword::ApexCat, changeCategory<ViewSetApex>},
        {Keyword::FilterCat, changeCategory<ViewClipCategory>},
        {Keyword::SummarizeCat, changeCategory<ViewSummarizeCategory>},
        {Keyword::FilterLevel, changeLevel<ViewClipLevel>},
        {Keyword::SummarizeLevel, changeLevel<ViewSummarizeLevel>},
        {Keyword::AllocationAdd, readAllocation},
    };
    // The span points into the table, which must be static to outlive the call.
    return Statements;
}

// ---- Writing

void writeDeletions(Writer& writer, StatementForm form) {
    // The list is for the build server, so it is written only if the model has a server link, is
    // marked as linked or carries a stamp other than zero.
    const Ref<Application> model = session().application;
    std::vector<std::pair<Keyword, ObjectId>> deleted;
    if (model->serverLink || model->serverLinked || model->serverStamp != 0)
        for (Ref<Update> update : modelUpdates.of(model)) {
            // Here the table is searched by number. Updates with other actions, or with a kind
            // that has no row, are left out.
            const auto* const kind = std::ranges::find(Kinds, update->kind, &DeletedKind::kind);
            if (update->action == UpdateAction::Delete && kind != std::end(Kinds))
                deleted.emplace_back(kind->keyword, update->object);
        }
    // With nothing to tell, the statement is left out altogether rather than written as an empty
    // list.
    if (deleted.empty()) return;
    // Both words lead to readDeletions, which expects the pairs and the closing EndList exactly as
    // written below.
    writer.word(form == StatementForm::Plain ? Keyword::DeletionList : Keyword::DeletionListUpdate);
    for (const auto& [keyword, id] : deleted) {
        writer.word(keyword);
        writer.number(id);
    }
    writer.word(Keyword::EndList);
    writer.endStatement();
}

namespace {

// The sequence of words must match readAllocation: place, measure, type, and the measure to
// allocate by. If of is empty, no place is written and the statement concerns the measure itself.
void writeAllocation(Writer& writer, Ref<Object> of, Ref<Measure> measure, Ref<Measure> by, AllocationType type) {
    writer.word(Keyword::AllocationAdd);
    if (const Ref<Category> category = as<Category>(of)) {
        writer.word(Keyword::Dimension);
        writer.reference(category->dimension);
        writer.word(Keyword::Category);
        writer.reference(category);
    } else if (const Ref<Level> level = as<Level>(of)) {
        writeLevel(writer, level);
    }
    writer.word(Keyword::Measure);
    writer.reference(measure);
    writer.word(Keyword::Type);
    writer.item(MessageId::KeywordsAllocations, static_cast<unsigned>(type));
    // Only this type is written with a second measure; for the others readAllocation gets an empty
    // reference.
    if (type == AllocationType::Allocate) {
        writer.word(Keyword::AllocationMeasure);
        writer.reference(by);
    }
    writer.endStatement();
}

}  // namespace

void writeAllocations(Writer& writer) {
    for (Ref<Measure> measure : modelMeasures.of(session().application))
        if (measure->allocateBy) writeAllocation(writer, {}, measure, measure->allocateBy, AllocationType::Allocate);
    // Allocations of categories and levels are gathered from every block first, so that they can
    // be sorted across blocks.
    std::vector<Ref<Allocation>> all;
    recordstore::forEach<AllocationBlock>([&all](Ref<AllocationBlock> block) {
        for (Ref<Allocation> allocation : allocationsOf.of(block)) all.push_back(allocation);
    });
    // Sorting by object and then by measure makes the text independent of where the blocks lie in
    // the store. The pairs (7,3), (5,9), (7,1) are written as (5,9), (7,1), (7,3).
    std::ranges::stable_sort(all, {}, [](Ref<Allocation> one) { return std::pair(one->object, one->measure); });
    // An allocation holds numbers for its object and its measures, so UniqueObject turns them back
    // into objects before they are written.
    for (const Ref<Allocation> one : all)
        writeAllocation(writer, UniqueObject(one->object), as<Measure>(UniqueObject(one->measure)),
                        as<Measure>(UniqueObject(one->by)), static_cast<AllocationType>(one->kind));
}

}  // namespace engine
