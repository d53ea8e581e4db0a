// Long rows of random operations. After each one the model must agree with itself, and one that was refused or taken
// back must have changed nothing. Other rows: --gtest_random_seed=<number>.
#include <gtest/gtest.h>

#include "builder/engine/dimension/diagram.h"
#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/tests/randompicks.h"
#include "builder/engine/dimension/tests/testdimension.h"
#include "builder/engine/dimension/timedimension.h"
#include "builder/engine/session/changescope.h"
#include "builder/engine/testhost/modelcheck.h"

namespace engine {
namespace {

// Sets up a model, a table of operations and the helpers they use to pick their arguments. The
// picks are often unfitting, and that is wanted: refusals are tested as much as successes.
class RandomChanges : public testing::Test, protected RandomPicks {
  protected:
    RandomChanges() {
        makeDimension("Places", {"Region", "City", "Shop"});
        makeDimension("Products", {"Line", "Product"});
        // This one has no levels yet. Being a time dimension, it can get them from
        // DimensionDateLevels.
        edit(makeDimension("Years")).time = true;
        for (const char* name : {"Parent", "Child"}) {
            const Ref<UserClass> user = UserCreate();
            UserSetUserName(user, name);
            UserListLink(user);
        }
        // With one user below the other, UserRevertToParentUser has a parent to revert to.
        UserAddSubUser(UserFindByUserName("Parent"), UserFindByUserName("Child"));
    }

    // With just twelve different texts, codes and source values soon meet their like, which leads
    // to refusals and look-ups among near doubles.
    std::string value() { return std::to_string(below(12)); }

    // Where a new category may go.
    Ref<Category> place() {
        // A leaf or a root can't take a category from a row, so a drill path is used in its place.
        // The result can be null, which the caller checks.
        const Ref<Category> parent = any<Category>();
        return parent->kind == CategoryKind::Leaf || parent->kind == CategoryKind::Root ? anyOf(CategoryKind::Drill)
                                                                                        : parent;
    }
    // Turns the result of a function that returns an object or null into an outcome. The reason
    // for a null is in the session's error, so it has to be read before another call is made.
    Outcome done(bool made) { return made ? MessageId::None : session().error; }

    // The name goes into the report of a failed step. A run that found nothing to do returns None,
    // like one that succeeded.
    struct Operation {
        const char* name;
        std::function<Outcome(RandomChanges&)> run;
    };
    // Defined after the class, because its functions need the whole class. As it is a member, they
    // can use the protected helpers.
    static const std::vector<Operation> Operations;

    TestModel model;
};

// The test draws one entry per step, with equal chances. An entry that deletes or restructures a
// lot first rolls below(n) and often does nothing, so that the model isn't emptied faster than it
// fills. An entry must return the real outcome, because after a refusal the test compares the
// model with its earlier state. To add an operation, add an entry here; the test takes the size
// from the table.
const std::vector<RandomChanges::Operation> RandomChanges::Operations{
    {"add for a row",
     [](RandomChanges& t) -> Outcome {
         const Ref<Category> parent = t.place();
         // Rows are added on the primary path only; elsewhere the step does nothing.
         if (!parent || !CategoryPrimary(parent)) return MessageId::None;
         // The new category goes one level below its parent. A path has no level of its own, so
         // its first one is taken, and below the last level there is nothing to add.
         const Ref<Level> level = parent->level ? parent->level->next : DrillFirstLevel(parent);
         return level ? t.done(bool(makeCategory({parent, level}, t.value()))) : MessageId::None;
     }},
    {"CategoryCreate",
     [](RandomChanges& t) {
         const Ref<Category> parent = t.any<Category>();
         // In two of three cases no level is given, and CategoryCreate has to find one or refuse.
         // Otherwise the level may well not fit the parent.
         const Ref<Level> level = t.below(3) ? Ref<Level>() : t.any<Level>();
         return t.done(
             bool(CategoryCreate({.code = t.value(), .parent = parent, .level = level, .sibling = t.sibling(parent)})));
     }},
    {"CategoryDelete",
     [](RandomChanges& t) { return t.below(3) ? MessageId::None : CategoryDelete(t.any<Category>()); }},
    {"CategoryMoveWithinLevel",
     [](RandomChanges& t) {
         const Ref<Category> parent = t.any<Category>();
         return CategoryMoveWithinLevel(t.any<Category>(), parent, t.sibling(parent));
     }},
    {"ParentMoveKid",
     [](RandomChanges& t) {
         const Ref<Category> parent = t.any<Category>();
         return ParentMoveKid(parent, t.any<Category>(), t.sibling(parent), t.below(2) == 0);
     }},
    {"CategoryConnectCategory",
     [](RandomChanges& t) { return CategoryConnectCategory(t.any<Category>(), t.any<Category>()); }},
    {"CategoryChangeLevel",
     [](RandomChanges& t) {
         // This function reports through its last argument and not by its return value, so the
         // outcome is handed on from there.
         Outcome error{};
         CategoryChangeLevel(t.any<Category>(), t.any<Level>(), error);
         return error;
     }},
    {"CategoryChangeToRoot",
     [](RandomChanges& t) {
         return t.below(4) ? MessageId::None : t.done(bool(CategoryChangeToRoot(t.any<Category>())));
     }},
    {"RootChangeToCategory",
     [](RandomChanges& t) {
         // The counterpart of the entry above: it needs a root, and does nothing when none is
         // picked.
         const Ref<Category> root = t.anyOf(CategoryKind::Root);
         return root ? t.done(bool(RootChangeToCategory(root))) : MessageId::None;
     }},
    {"CategorySetKeyName", [](RandomChanges& t) { return CategorySetKeyName(t.any<Category>(), t.value()); }},
    {"CategorySetCode", [](RandomChanges& t) { return CategorySetCode(t.any<Category>(), t.value()); }},
    {"CategorySetSuppressed",
     [](RandomChanges& t) { return CategorySetSuppressed(t.any<Category>(), t.below(2) == 0); }},
    {"CategorySetClipped", [](RandomChanges& t) { return CategorySetClipped(t.any<Category>(), t.below(2) == 0); }},
    {"SpecialCreate", [](RandomChanges& t) { return t.done(bool(SpecialCreate(0, t.any<Category>()))); }},
    {"SpecialDelete",
     [](RandomChanges& t) {
         const Ref<Category> special = t.anyOf(CategoryKind::Special);
         return special ? SpecialDelete(special) : MessageId::None;
     }},

    {"CategoryOk",
     [](RandomChanges& t) {
         const Ref<Category> category = t.any<Category>(), share = t.anyOf(CategoryKind::Special);
         CategorySettings settings = categorySettings(category);
         if (t.below(2)) settings.code = t.value();
         // One change in three takes the source value away; the others set one of the twelve
         // values, which may already be in use.
         if (t.below(2)) settings.sourceValue = t.below(3) ? t.value() : std::string();
         settings.label = t.value();
         // The sum runs from 1 to 5, so the value 0 is left out.
         settings.inclusion = static_cast<Inclusion>(1 + t.below(5));
         settings.partition = static_cast<std::uint16_t>(t.below(3));
         settings.orphanage = t.below(3) == 0;
         settings.reverseSign = t.below(2) == 0;
         settings.hideValue = t.below(2) == 0;
         // The share is changed in one of three cases. Without a special to share with, it becomes
         // 0.
         if (t.below(3) == 0) settings.share = share ? share->id : 0;
         return CategoryOk(category, settings);
     }},
    {"SpecialOk",
     [](RandomChanges& t) -> Outcome {
         const Ref<Category> special = t.anyOf(CategoryKind::Special);
         if (!special) return MessageId::None;
         SpecialSettings settings = specialSettings(special);
         settings.rollup = t.below(4) != 0;
         settings.time.aggregate = static_cast<TimeAggregate>(1 + t.below(6));
         // The offsets run from -1 to 1 here and from -2 to 0 for the context. The cast comes
         // first, so that the subtraction is made on a signed number.
         settings.time.targetOffset = static_cast<std::int16_t>(t.below(3)) - 1;
         settings.time.contextOffset = static_cast<std::int16_t>(t.below(3)) - 2;
         // Settings name a level by text, and the qualified name also tells apart levels with the
         // same name on two paths. The text is empty when no level was picked, and otherwise in
         // about half of the cases.
         const auto name = [&t](Ref<Level> level) { return level && t.below(2) ? LevelGetQualifiedName(level) : ""; };
         settings.time.targetLevel = name(t.any<Level>());
         settings.time.contextLevel = name(t.any<Level>());
         settings.time.toDateLevel = name(t.any<Level>());
         settings.time.runningPeriods = static_cast<std::uint16_t>(t.below(3));
         return SpecialOk(special, settings);
     }},
    {"SpecialLinkPrimary",
     [](RandomChanges& t) { return SpecialLinkPrimary(t.anyOf(CategoryKind::Special), t.any<Category>()); }},
    {"SpecialLinkSpecial",
     [](RandomChanges& t) {
         return SpecialLinkSpecial(t.anyOf(CategoryKind::Special), t.anyOf(CategoryKind::Special));
     }},
    {"SpecialMovePrimary",
     [](RandomChanges& t) {
         return SpecialMovePrimary(t.anyOf(CategoryKind::Special), t.anyOf(CategoryKind::Special), t.any<Category>());
     }},
    {"ParentRemoveKid",
     [](RandomChanges& t) -> Outcome {
         const Ref<CategoryLink> link = t.any<CategoryLink>();
         if (!link) return MessageId::None;
         // The link to a drill path is left alone here; DrillDelete has its own entry, which
         // spares the last path of a root.
         return t.below(3) || CategoryType(link->child) == CategoryKind::Drill ? MessageId::None
                                                                               : ParentRemoveKid(link->parent, link);
     }},
    {"ParentReplaceKid",
     [](RandomChanges& t) -> Outcome {
         const Ref<CategoryLink> link = t.any<CategoryLink>(), other = t.any<CategoryLink>();
         if (!link) return MessageId::None;
         // Kids are exchanged only within one level. A child without a level is left where it is.
         return link->child->level && link->child->level == other->child->level
                    ? ParentReplaceKid(link->parent, link->child, other->child)
                    : MessageId::None;
     }},
    {"ParentDeleteParent",
     [](RandomChanges& t) { return t.below(4) ? MessageId::None : ParentDeleteParent(t.any<Category>()); }},
    {"ParentDeleteKids",
     [](RandomChanges& t) { return t.below(6) ? MessageId::None : ParentDeleteKids(t.any<Category>()); }},
    {"ParentSortKids",
     [](RandomChanges& t) {
         ParentSortKids(t.any<Category>());
         // Sorting reports no outcome, so the step counts as a success and just the model's
         // consistency is checked.
         return MessageId::None;
     }},

    {"DrillCreate",
     [](RandomChanges& t) {
         const Ref<Level> level = t.any<Level>();
         // The root is taken from the level that was picked, so that both belong to the same tree.
         const Ref<Category> root = level ? CategoryRoot(LevelDrill(level)) : t.anyOf(CategoryKind::Root);
         // One time in four the level is left out, and the new path is asked for without a level
         // to meet at.
         return t.done(bool(DrillCreate(0, root, t.below(4) ? level : Ref<Level>(), t.sibling(root))));
     }},
    {"DrillDelete",
     [](RandomChanges& t) {
         const Ref<Category> path = t.anyOf(CategoryKind::Drill);
         // A root has to keep at least one path, so a path is deleted only if there is another.
         return path && RootDrillCount(CategoryParent(path)) > 1 ? DrillDelete(path) : MessageId::None;
     }},
    {"DrillSetPrimary",
     [](RandomChanges& t) {
         const Ref<Category> path = t.anyOf(CategoryKind::Drill);
         return path ? DrillSetPrimary(path) : MessageId::None;
     }},

    {"LevelCreateBefore",
     [](RandomChanges& t) {
         const Ref<Level> level = t.any<Level>();
         return level && t.below(3) == 0 ? t.done(bool(LevelCreateBefore(0, level))) : MessageId::None;
     }},
    {"LevelCreateAfter",
     [](RandomChanges& t) {
         const Ref<Level> level = t.any<Level>();
         return level && t.below(3) == 0 ? t.done(bool(LevelCreateAfter(0, level))) : MessageId::None;
     }},
    {"LevelCreateBeforeInDrill",
     [](RandomChanges& t) {
         const Ref<Category> path = t.anyOf(CategoryKind::Drill);
         return path && t.below(3) == 0 ? t.done(bool(LevelCreateBeforeInDrill(0, path))) : MessageId::None;
     }},
    {"LevelDelete",
     [](RandomChanges& t) {
         const Ref<Level> level = t.any<Level>();
         return level && t.below(3) == 0 ? LevelDelete(level) : MessageId::None;
     }},
    {"LevelMoveBefore",
     [](RandomChanges& t) {
         const Ref<Level> level = t.any<Level>(), target = t.any<Level>();
         return level && target ? LevelMoveBefore(level, target) : MessageId::None;
     }},
    {"LevelMoveAfter",
     [](RandomChanges& t) {
         const Ref<Level> level = t.any<Level>(), target = t.any<Level>();
         return level && target ? LevelMoveAfter(level, target) : MessageId::None;
     }},
    {"LevelMovetoNewDrill",
     [](RandomChanges& t) {
         const Ref<Level> level = t.any<Level>(), target = t.any<Level>();
         // Success is told by the level that comes back; done fetches the reason if there is none.
         return level && target ? t.done(bool(LevelMovetoNewDrill(level, target))) : MessageId::None;
     }},
    {"LevelSetUnique",
     [](RandomChanges& t) {
         const Ref<Level> level = t.any<Level>();
         return level ? LevelSetUnique(level, t.below(2) == 0) : MessageId::None;
     }},
    {"LevelAddSourceAssociation",
     [](RandomChanges& t) -> Outcome {
         const Ref<Level> level = t.any<Level>();
         if (!level) return MessageId::None;
         // The column is made before the level can accept or refuse it. Without allOrNothing a
         // refusal would leave the column behind, and the comparison with the earlier state would
         // fail.
         return allOrNothing([&] {
             const Ref<Association> column =
                 AssociationCreate(0, level, AssociationType::Column, AssociationRole::Source);
             AssociationSetObjectReferenceName(column, t.value());
             return LevelAddSourceAssociation(level, column, AssociationType::Column, true);
         });
     }},
    {"AssociationDelete",
     [](RandomChanges& t) {
         const Ref<Association> column = t.any<Association>();
         // A column is deleted one time in three, so that levels keep their sources for a while.
         return column && t.below(3) == 0 ? AssociationDelete(column, false) : MessageId::None;
     }},

    {"UserSetEffectiveView",
     [](RandomChanges& t) {
         return UserSetEffectiveView(t.any<Dimension>(), {}, t.any<UserClass>(), ViewKind::Custom, t.below(2) == 0);
     }},
    {"ViewCreate",
     [](RandomChanges& t) {
         // The view exists before its name is accepted. If the name or the linking is refused,
         // allOrNothing takes the view away again.
         return allOrNothing([&t] {
             const Ref<View> view = ViewCreate(0, t.any<Dimension>(), ViewKind::Custom);
             const Outcome error = ViewSetName(view, "View " + t.value());
             return error == MessageId::None ? ViewListLink(view) : error;
         });
     }},
    {"ViewDelete", [](RandomChanges& t) { return t.below(4) ? MessageId::None : ViewDelete(t.any<View>()); }},
    {"ViewSetApex",
     [](RandomChanges& t) { return ViewSetApex(t.any<View>(), t.below(3) ? t.any<Category>() : Ref<Category>()); }},
    {"ViewClipCategory", [](RandomChanges& t) { return ViewClipCategory(t.any<View>(), t.any<Category>()); }},
    {"ViewCloakCategory", [](RandomChanges& t) { return ViewCloakCategory(t.any<View>(), t.any<Category>()); }},
    {"ViewSuppressCategory", [](RandomChanges& t) { return ViewSuppressCategory(t.any<View>(), t.any<Category>()); }},
    {"ViewSummarizeCategory", [](RandomChanges& t) { return ViewSummarizeCategory(t.any<View>(), t.any<Category>()); }},
    {"ViewClipLevel", [](RandomChanges& t) { return ViewClipLevel(t.any<View>(), t.any<Level>()); }},
    {"ViewCloakLevel", [](RandomChanges& t) { return ViewCloakLevel(t.any<View>(), t.any<Level>()); }},
    {"ViewSummarizeLevel", [](RandomChanges& t) { return ViewSummarizeLevel(t.any<View>(), t.any<Level>()); }},

    {"UserRevertToParentUser",
     [](RandomChanges& t) { return UserRevertToParentUser(t.any<UserClass>(), t.any<Dimension>(), t.below(2) == 0); }},

    {"DimensionOk",
     [](RandomChanges& t) {
         const Ref<Dimension> dimension = t.any<Dimension>();
         DimensionSettings settings = dimensionSettings(dimension);
         // Time is switched on in two of three cases, also for dimensions that hold ordinary
         // categories, which may then be refused.
         settings.time = t.below(3) != 0;
         settings.newCategoriesLocked = t.below(8) == 0;
         // Gives the last day of 2020, 2021 or 2022.
         settings.latestDate = 20201231 + 10000 * t.below(3);
         return DimensionOk(dimension, settings);
     }},
    {"DimensionDateLevels",
     [](RandomChanges& t) -> Outcome {
         const Ref<Dimension> dimension = t.any<Dimension>();
         Ref<Association> column = DimensionNextAssociation(dimension, {});
         if (!dimension->time) return MessageId::None;
         // A column that the dimension already has is used again, so that repeated steps don't
         // pile up new ones.
         if (!column) {
             column = AssociationCreate(0, dimension, AssociationType::Column, AssociationRole::Source);
             AssociationSetObjectReferenceName(column, "Date");
         }
         const DateGeneration all = DateGeneration::All, none = DateGeneration::None;
         // Years and months are made each time, quarters in half of the cases. A repeated step can
         // therefore meet a dimension that was built with the other pattern.
         const DatePattern pattern{{all, t.below(2) ? all : none, all, none, none},
                                   {DateFunction::Year, DateFunction::Quarter, DateFunction::Month}};
         return DimensionDateLevels(dimension, column, 20200101, 20201231, pattern, {}, true);
     }},
    {"DimensionGenerateDates",
     [](RandomChanges& t) {
         // With 2 drawn, year is 20200000, and adding 101 and 1231 gives 20200101 and 20201231.
         // The years run from 2018 to 2022, so the range can lie before, within or after the dates
         // that are already there.
         const std::uint32_t year = 20180000 + 10000 * t.below(5);
         return DimensionGenerateDates(t.any<Dimension>(), year + 101, year + 1231);
     }},
    {"DimensionSetCurrentPeriod",
     [](RandomChanges& t) { return DimensionSetCurrentPeriod(t.any<Dimension>(), t.any<Category>()); }},
    {"DrillDateOk",
     [](RandomChanges& t) -> Outcome {
         const Ref<Category> path = t.anyOf(CategoryKind::Drill);
         if (!path) return MessageId::None;
         DrillDateSettings settings = drillDateSettings(path);
         // Gives the first day of a month in 2020: a draw of 0 leads to 20200101 and one of 11 to
         // 20201201.
         settings.yearStart = 20200001 + 100 * (1 + t.below(12));
         return DrillDateOk(path, settings);
     }},
    {"LevelOk",
     [](RandomChanges& t) -> Outcome {
         const Ref<Level> level = t.any<Level>();
         if (!level) return MessageId::None;
         LevelSettings settings = levelSettings(level);
         settings.name = t.below(3) ? settings.name : t.value();
         settings.dateFunction = t.below(3) ? settings.dateFunction : DateFunction::Month;
         // Ranks run from 0 to 50 in tens, where 0 asks for the date function's own. Many of them
         // clash with the neighbouring levels and have to be refused.
         settings.timeRank = static_cast<std::uint16_t>(10 * t.below(6));
         settings.retention = t.below(4) ? Inclusion::Default : Inclusion::Suppress;
         settings.unique = t.below(2) == 0;
         return LevelOk(level, settings);
     }},
    {"LevelSetCategoryStatus",
     [](RandomChanges& t) {
         const Ref<Level> level = t.any<Level>();
         // The sum runs from 1 to 3, so the value 0 is left out.
         return level ? LevelSetCategoryStatus(level, static_cast<LevelStatus>(1 + t.below(3))) : MessageId::None;
     }},
    {"LevelSetSortFlag",
     [](RandomChanges& t) {
         const Ref<Level> level = t.any<Level>();
         return LevelSetSortFlag(level, LevelDrill(level), static_cast<SortDirection>(t.below(3)));
     }},
    {"ApplicationSetOrderDefault",
     [](RandomChanges& t) {
         // The setting belongs to the application and not to one dimension, so it affects the
         // steps that follow.
         ApplicationSetOrderDefault(t.below(2) ? OrderDefault::Yes : OrderDefault::No);
         return MessageId::None;
     }},

    {"DiagramCreate", [](RandomChanges& t) { return t.done(bool(DiagramCreate(t.any<Category>(), t.any<View>()))); }},
    {"DiagramDelete",
     [](RandomChanges& t) {
         // The check is needed: DiagramDelete with null would delete without naming a diagram.
         // Diagrams from DiagramCreate stay open until this step, so the operations in between
         // also have to keep their nodes up to date.
         if (const Ref<Diagram> diagram = t.any<Diagram>()) DiagramDelete(diagram);
         return MessageId::None;
     }},
};

TEST_F(RandomChanges, LeaveAModelThatAgreesWithItself) {
    // The whole row depends on this seed, so a failure can be repeated by giving the same number.
    random.seed(static_cast<unsigned>(GTEST_FLAG_GET(random_seed)));
    std::string row;  // the last operations
    for (int step = 0; step < 400; ++step) {
        const Operation& operation = Operations[below(static_cast<unsigned>(Operations.size()))];
        // Taken before each step, because it isn't known yet whether the step will be refused or
        // taken back.
        const std::string before = describeModel();
        // One step in four is undone even if it succeeded, which tests the way back for operations
        // that went through.
        const bool takenBack = below(4) == 0;
        Outcome error{};
        {
            // Unless keep is called, leaving the block takes back what was done in it. The block
            // therefore has to end before the model is checked.
            Savepoint savepoint;
            error = operation.run(*this);
            // Keep is also called after a refusal. A refused operation must have cleaned up after
            // itself, as the savepoint won't do it here.
            if (!takenBack) savepoint.keep();
        }
        // The number is the id of the outcome, which tells refused steps from successful ones in
        // the report.
        row += std::string("\n") + operation.name + (takenBack ? ", taken back: " : ": ") +
               std::to_string(static_cast<int>(error.id()));
        // Each entry starts with a line break, so the search from position 1 finds the start of
        // the second entry, and the oldest is cut off. At most one goes per step, which keeps the
        // text at about 500 characters.
        if (row.size() > 500) row.erase(0, row.find('\n', 1));
        const std::string faults = faultsOfModel();
        // An ASSERT ends the test at the first fault, so the last entry in the row is the step
        // that caused it.
        ASSERT_TRUE(faults.empty()) << faults << "after step " << step << row;
        // A step that succeeded and was kept may change the model, so there is nothing to compare
        // it with. Steps that found nothing to do also return None and end here.
        if (!takenBack && error == MessageId::None) continue;
        // What remains was refused, taken back or both, and the description has to be the same as
        // before, down to the last character.
        ASSERT_EQ(describeModel(), before) << "after step " << step << row;
    }
}

}  // namespace
}  // namespace engine
