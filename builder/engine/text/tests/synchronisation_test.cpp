// Random changes, sent to a copy of the model as the build server has one: afterwards both must be equal. Other rows:
// --gtest_random_seed=<number>.
#include "builder/engine/text/synchronisation.h"

#include <gtest/gtest.h>

#include <map>
#include <sstream>

#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/tests/randompicks.h"
#include "builder/engine/dimension/tests/testdimension.h"
#include "builder/engine/model/changenotice.h"
#include "builder/engine/testhost/modelcheck.h"
#include "builder/engine/text/tests/modeltext.h"
#include "builder/engine/text/textmodel.h"

namespace engine {
namespace {

// Keeps what it is given as one text, with a line end after each line, so that
// ApplicationImportModelBuffer can read the whole list at once.
struct Lines : LineSink {
    std::string text;
    Outcome line(std::string_view line) override {
        text.append(line) += '\n';
        return MessageId::None;
    }
    Outcome flush() override { return MessageId::None; }
};

// The operations draw their arguments through RandomPicks from what the open model holds at that
// moment, so earlier changes bear on later picks.
class Synchronisation : public testing::Test, protected RandomPicks {
  protected:
    Synchronisation() {
        const Outcome error = ApplicationImportModelBuffer(R"(DimAdd "Places"
LevelAdd "Region" Association "Region" LevelAdd "City" Association "City"
LevelAdd "Shop" UniqueCategories True Association "Shop"
CatAdd "East" CatAdd "Boston" Parent "East" CatAdd "B1" Parent "Boston" CatAdd "B2" Parent "Boston"
CatAdd "Albany" Parent "East" CatAdd "A1" Parent "Albany" CatAdd "West" CatAdd "Dallas" Parent "West"
CatAdd "D1" Parent "Dallas" CatAdd "D2" Parent "Dallas" CatAdd "D3" Parent "Dallas"
DimAdd "Products" LevelAdd "Line" Association "Line" LevelAdd "Product" Association "Product" Order "Rank"
CatAdd "Notebooks" CatAdd "Lined" Parent "Notebooks" CatAdd "Sketchbook" Parent "Notebooks" CatAdd "Pens")");
        EXPECT_EQ(error, MessageId::None) << error.text();
        const Ref<Dimension> places = DimensionFindByName("Places");
        // A second way down in Places, from the root to Shop. DrillDelete below spares the last
        // drill of a root, so without this one it would have nothing to remove until another
        // operation had made a drill.
        EXPECT_TRUE(DrillCreate(0, places->root, level(places, "Shop")));
    }
    // The sink is a local of a test. Its address must not stay registered for later tests, also
    // when a failed ASSERT leaves the test early.
    ~Synchronisation() override { setBuildServer(nullptr); }

    // The name goes into failure messages. A plain function pointer takes only lambdas without
    // captures, so an operation gets its state from the fixture.
    struct Operation {
        const char* name;
        void (*run)(Synchronisation&);
    };
    // Both tests pick by index, so adding, removing or reordering an entry changes what a given
    // seed does.
    static const std::vector<Operation> Operations;

    // The open model with all that it says, but what it knows of the build server.
    static std::string everything() {
        Application& fields = edit(session().application);
        // These can differ between equal models: the sender has a stamp and an advanced cycle,
        // while the copy was read from the file. The zeros are written to the open model itself,
        // so call this only after SyncUpdateList has run.
        fields.serverStamp = fields.synchronizedCycle = fields.updateCycle = 0;
        // With ids, so a new object must have the same id on both sides, not just the same name.
        return modelText(true);
    }

    TestModel model;
};

// As part of a static member's initializer, the lambdas may reach the fixture's protected members.
// The arguments drawn need not suit each other, and no operation checks whether its change was
// accepted.
const std::vector<Synchronisation::Operation> Synchronisation::Operations{
    {"CategoryCreate",
     [](Synchronisation& t) {
         const Ref<Category> parent = t.any<Category>();
         const std::string code = "New " + std::to_string(t.random());
         CategoryCreate({.code = code, .parent = parent, .level = {}, .sibling = t.sibling(parent)});
     }},
    {"CategoryDelete", [](Synchronisation& t) { CategoryDelete(t.any<Category>()); }},
    {"CategorySetCode",
     [](Synchronisation& t) { CategorySetCode(t.any<Category>(), "Code " + std::to_string(t.random())); }},
    {"CategoryMoveWithinLevel",
     [](Synchronisation& t) {
         const Ref<Category> parent = t.any<Category>();
         CategoryMoveWithinLevel(t.any<Category>(), parent, t.sibling(parent));
     }},
    {"ParentMoveKid",
     [](Synchronisation& t) {
         const Ref<Category> parent = t.any<Category>();
         ParentMoveKid(parent, t.any<Category>(), t.sibling(parent), false);
     }},
    {"CategoryChangeLevel",
     [](Synchronisation& t) {
         Outcome error{};
         CategoryChangeLevel(t.any<Category>(), t.any<Level>(), error);
     }},
    {"SpecialCreate", [](Synchronisation& t) { SpecialCreate(0, t.any<Category>()); }},
    {"SpecialLinkPrimary",
     [](Synchronisation& t) { SpecialLinkPrimary(t.anyOf(CategoryKind::Special), t.any<Category>()); }},
    {"DrillCreate",
     [](Synchronisation& t) {
         const Ref<Level> level = t.any<Level>();
         // Found by way of the level's own drill, so that root and level belong to the same
         // dimension.
         const Ref<Category> root = CategoryRoot(LevelDrill(level));
         DrillCreate(0, root, level, t.sibling(root));
     }},
    {"DrillDelete",
     [](Synchronisation& t) {
         const Ref<Category> path = t.anyOf(CategoryKind::Drill);
         // The last drill of a root stays. In Places the count starts at 2, so one may go; then it
         // is 1 and the pick does nothing.
         if (RootDrillCount(CategoryParent(path)) > 1) DrillDelete(path);
     }},
    {"DrillSetPrimary", [](Synchronisation& t) { DrillSetPrimary(t.anyOf(CategoryKind::Drill)); }},
    {"LevelCreateBefore", [](Synchronisation& t) { LevelCreateBefore(0, t.any<Level>()); }},
    {"LevelCreateAfter", [](Synchronisation& t) { LevelCreateAfter(0, t.any<Level>()); }},
    {"LevelCreateBeforeInDrill", [](Synchronisation& t) { LevelCreateBeforeInDrill(0, t.anyOf(CategoryKind::Drill)); }},
    {"LevelDelete", [](Synchronisation& t) { LevelDelete(t.any<Level>()); }},
    {"LevelMoveBefore", [](Synchronisation& t) { LevelMoveBefore(t.any<Level>(), t.any<Level>()); }},
    {"LevelMoveAfter", [](Synchronisation& t) { LevelMoveAfter(t.any<Level>(), t.any<Level>()); }},
    {"LevelMovetoNewDrill", [](Synchronisation& t) { LevelMovetoNewDrill(t.any<Level>(), t.any<Level>()); }},
    {"CategorySetClipped", [](Synchronisation& t) { CategorySetClipped(t.any<Category>(), t.below(2) == 0); }},
    {"CategoryChangeToRoot",
     [](Synchronisation& t) {
         // Goes through for about one pick in four. The failure message lists the name even when
         // nothing was done.
         if (t.below(4) == 0) CategoryChangeToRoot(t.any<Category>());
     }},
    {"ParentRemoveKid",
     [](Synchronisation& t) {
         const Ref<CategoryLink> link = t.any<CategoryLink>();
         // Links to drills are left out: removing one here would get round the check in
         // DrillDelete that keeps a root's last drill.
         if (link->child->kind != CategoryKind::Drill) ParentRemoveKid(link->parent, link);
     }},
    {"ParentSortKids", [](Synchronisation& t) { ParentSortKids(t.any<Category>()); }},
    {"SpecialDelete",
     [](Synchronisation& t) {
         if (const Ref<Category> special = t.anyOf(CategoryKind::Special)) SpecialDelete(special);
     }},
    {"ParentDeleteParent", [](Synchronisation& t) { ParentDeleteParent(t.any<Category>()); }},
    {"LevelSetSortFlag",
     [](Synchronisation& t) {
         const Ref<Level> level = t.any<Level>();
         LevelSetSortFlag(level, LevelDrill(level), static_cast<SortDirection>(t.below(3)));
     }},
    {"ViewCreate",
     [](Synchronisation& t) {
         // Made, named and put in the list by three calls, which count as one operation and so
         // must reach the host as a single list of changes.
         const Ref<View> view = ViewCreate(0, t.any<Dimension>(), ViewKind::Custom);
         ViewSetName(view, "View " + std::to_string(t.random()));
         ViewListLink(view);
     }},
    {"ViewSummarizeCategory", [](Synchronisation& t) { ViewSummarizeCategory(t.any<View>(), t.any<Category>()); }},
    {"ViewClipCategory", [](Synchronisation& t) { ViewClipCategory(t.any<View>(), t.any<Category>()); }},
    {"ViewDelete", [](Synchronisation& t) { ViewDelete(t.any<View>()); }},
    {"CategoryOk",
     [](Synchronisation& t) {
         const Ref<Category> category = t.any<Category>(), share = t.anyOf(CategoryKind::Special);
         // Starts from the present settings, so the fields not set below go back unchanged.
         CategorySettings settings = categorySettings(category);
         settings.sourceValue = "Value " + std::to_string(t.random());
         settings.label = t.below(2) ? "Label " + std::to_string(t.random()) : "";
         settings.inclusion = static_cast<Inclusion>(1 + t.below(5));
         settings.reverseSign = t.below(2) == 0;
         settings.hideValue = t.below(2) == 0;
         // Two times in three the share stays as it was. Otherwise it becomes the picked special
         // category, or 0 when the model has none.
         if (t.below(3) == 0) settings.share = share ? share->id : 0;
         CategoryOk(category, settings);
     }},
    {"LevelOk",
     [](Synchronisation& t) {
         const Ref<Level> level = t.any<Level>();
         LevelSettings settings = levelSettings(level);
         settings.name = "Level " + std::to_string(t.random());
         settings.retention = t.below(4) ? Inclusion::Default : Inclusion::Suppress;
         settings.unique = t.below(2) == 0;
         LevelOk(level, settings);
     }},
    {"LevelSetCategoryStatus",
     [](Synchronisation& t) { LevelSetCategoryStatus(t.any<Level>(), static_cast<LevelStatus>(1 + t.below(3))); }},
    {"DimensionOk",
     [](Synchronisation& t) {
         const Ref<Dimension> dimension = t.any<Dimension>();
         DimensionSettings settings = dimensionSettings(dimension);
         settings.name = "Dimension " + std::to_string(t.random());
         settings.newCategoriesLocked = t.below(2) == 0;
         DimensionOk(dimension, settings);
     }},
    {"ViewSuppressCategory", [](Synchronisation& t) { ViewSuppressCategory(t.any<View>(), t.any<Category>()); }},
    {"ViewSuppressLevel", [](Synchronisation& t) { ViewSuppressLevel(t.any<View>(), t.any<Level>()); }},
    {"ViewSetApex", [](Synchronisation& t) { ViewSetApex(t.any<View>(), t.any<Category>()); }},
    {"UserSetEffectiveView",
     [](Synchronisation& t) {
         UserSetEffectiveView(t.any<Dimension>(), {}, t.any<UserClass>(), ViewKind::Custom, t.below(2) == 0);
     }},
    {"UserCreate",
     [](Synchronisation& t) {
         const Ref<UserClass> user = UserCreate();
         UserSetUserName(user, "User " + std::to_string(t.random()));
         UserListLink(user);
         if (t.below(2)) UserAddSubUser(t.any<UserClass>(), user);
     }},
    {"LevelSetUnique", [](Synchronisation& t) { LevelSetUnique(t.any<Level>(), t.below(2) == 0); }},
};

// The saved file stands for what the build server has. Each round opens it, changes the model,
// records the list that is sent, opens the file again as the server's copy and reads the list into
// it.
TEST_F(Synchronisation, GivesTheBuildServerAnEqualModel) {
    // Googletest's seed flag is 0 unless given, so a plain run repeats the same lists.
    random.seed(static_cast<unsigned>(GTEST_FLAG_GET(random_seed)));
    const std::string before = model.file("before.mdl");
    ASSERT_EQ(PromptForSavedQMDIL(before), MessageId::None);
    for (int list = 0; list < 100; ++list) {
        ASSERT_EQ(ModelFileOpenIL(before), MessageId::None);
        edit(session().application).serverStamp = 5;
        std::string row;
        for (unsigned changes = 1 + below(6); changes > 0; --changes) {
            const Operation& operation = Operations[below(static_cast<unsigned>(Operations.size()))];
            operation.run(*this);
            row += std::string(operation.name) + '\n';
        }
        MdlAdvanceCycle();
        Lines sent;
        setBuildServer(&sent);
        ASSERT_EQ(SyncUpdateList(), MessageId::None);
        // Taken between sending and reopening: it alters fields of the open model, and the next
        // open replaces that model.
        const std::string expected = everything();

        ASSERT_EQ(ModelFileOpenIL(before), MessageId::None);
        const Outcome error = ApplicationImportModelBuffer(sent.text);
        ASSERT_EQ(error, MessageId::None) << error.text() << row << sent.text;
        ASSERT_EQ(everything(), expected) << "after list " << list << ":\n" << row << sent.text;
        // The next list changes what this one left.
        ASSERT_EQ(PromptForSavedQMDIL(before), MessageId::None);
    }
}

// What users see of an object itself, in its sheet or its row of a list.
std::string describe(Ref<Object> object) {
    std::ostringstream text;
    // Whatever goes into this text must be reported to the host when it changes, so a field added
    // here makes the test stricter.
    text << object->name.view() << ' ' << UniqueDescription(object->id) << ' ' << UniqueGetTag(object->id);
    if (const auto category = as<Category>(object)) {
        const CategorySettings settings = categorySettings(category);
        text << static_cast<int>(category->kind) << settings.label << ' ' << settings.sourceValue << ' '
             << static_cast<int>(settings.inclusion) << settings.reverseSign << settings.hideValue << settings.share
             << ' ' << ObjectUniqueId(category->level) << " in";
        // Lists each parent, so a category that gains or loses one of several counts as changed.
        // Its place among its siblings isn't part of the text, so mere reordering needn't be
        // reported.
        for (Ref<CategoryLink> link : parentsOf.of(category)) text << ' ' << link->parent->id;
    } else if (const auto level = as<Level>(object)) {
        const LevelSettings settings = levelSettings(level);
        text << settings.unique << static_cast<int>(settings.retention) << ' ' << settings.partition << " on";
        for (Ref<DrillMembership> place : membershipsOf.of(level))
            text << ' ' << place->drillPath->id << static_cast<int>(place->direction);
    } else if (const auto dimension = as<Dimension>(object)) {
        text << dimensionSettings(dimension).newCategoriesLocked << dimension->time;
    } else if (const auto view = as<View>(object)) {
        text << (view->apex ? view->apex->id : 0);
    }
    return text.str();
}

std::map<ObjectId, std::string> describeAll() {
    std::map<ObjectId, std::string> all;
    recordstore::forEach<Object>([&all](Ref<Object> object) {
        // Ids are the keys, so objects with id 0 would overwrite each other.
        if (object->id != 0 && object != session().application) all[object->id] = describe(object);
    });
    return all;
}

// Unlike the test above, nothing is reloaded: up to 1000 changes pile up in one model, and the
// loop stops after the first step that fails.
TEST_F(Synchronisation, ItsHostHearsEachChangedObject) {
    random.seed(static_cast<unsigned>(GTEST_FLAG_GET(random_seed)));
    std::vector<ObjectChanges>& lists = model.host.changes;
    for (int step = 0; step < 1000 && !HasFailure(); ++step) {
        const Operation& operation = Operations[below(static_cast<unsigned>(Operations.size()))];
        SCOPED_TRACE(operation.name);
        const std::map<ObjectId, std::string> before = describeAll();
        lists.clear();
        {
            // Works by its lifetime alone: it covers the whole operation, and the host's lists are
            // read after the brace that ends it.
            const ChangeNotice notice;
            operation.run(*this);
        }
        ASSERT_LE(lists.size(), 1u);
        const auto given = lists.empty() ? std::unordered_map<ObjectId, ObjectChange>() : lists[0].objects();
        // True if the reported fate fits: Made exactly when the object is new, Deleted exactly
        // when it is gone. A changed object that was there before but is reported as Made compares
        // true with false, so it doesn't count as heard.
        const auto heard = [&given](ObjectId id, bool wasThere, bool isThere) {
            const auto found = given.find(id);
            return found != given.end() && (found->second.fate == ObjectFate::Made) == !wasThere &&
                   (found->second.fate == ObjectFate::Deleted) == !isThere;
        };
        const std::map<ObjectId, std::string> now = describeAll();
        for (const auto& [id, text] : now) {
            const auto old = before.find(id);
            // Unchanged text passes whether or not the object was reported, so extra reports are
            // allowed.
            EXPECT_TRUE((old != before.end() && old->second == text) || heard(id, old != before.end(), true)) << text;
        }
        // An object made and deleted within one operation is in neither map, so no report is asked
        // for.
        for (const auto& [id, text] : before) EXPECT_TRUE(now.contains(id) || heard(id, true, false)) << text;
    }
}

}  // namespace
}  // namespace engine
