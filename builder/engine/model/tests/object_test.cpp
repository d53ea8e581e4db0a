/*
 * Checks what the model's objects have in common: ids, tidied names, descriptions, partitions,
 * reports, associations and expression items, together with the list of noted updates, the
 * questions asked before incremental cubes are put at risk, and the paint state of windows. The
 * objects hang in lists under the application that session() gives, and deleting one also takes
 * away or empties what refers to it. Several tests compare exact ids, so an object made earlier in
 * a test shifts the numbers that follow.
 */
#include "builder/engine/model/object.h"

#include <gtest/gtest.h>

#include "builder/engine/expr/expression.h"
#include "builder/engine/model/association.h"
#include "builder/engine/model/change.h"
#include "builder/engine/testhost/testmodel.h"

namespace engine {
namespace {

class ObjectTest : public testing::Test {
  protected:
    Ref<Measure> measure(std::string_view name, ObjectId id = 0) {
        const Ref<Measure> made = createObject<Measure>(ObjectType::Measure, id, name);
        // An id that is already taken gives an empty reference, and this must not be linked into
        // the model's list.
        if (made) modelMeasures.addLast(session().application, made);
        return made;
    }
    TestModel model;
};

TEST_F(ObjectTest, IdsAreGivenOnce) {
    EXPECT_EQ(measure("first")->id, 103u);
    // An id that is given moves the counter on, and drawn ids go up in steps of 2: after 1001
    // comes 1003. The even 5000 is accepted but leaves the counter alone, so the next one drawn is
    // 1005.
    EXPECT_EQ(measure("read", 1001)->id, 1001u);
    EXPECT_EQ(measure("drawn")->id, 1003u);
    EXPECT_EQ(measure("even", 5000)->id, 5000u);
    EXPECT_EQ(measure("next")->id, 1005u);
    EXPECT_FALSE(measure("taken", 1001));
    EXPECT_EQ(session().error, MessageId::IdNotAllocated);
    const Ref<Object> read = UniqueObject(1001);
    // The change of id fails because 103 belongs to the first measure, and the object must still
    // be found by its old id.
    EXPECT_EQ(ObjectSetUniqueId(read, 103), MessageId::IdNotAllocated);
    EXPECT_EQ(UniqueObject(1001), read);  // it kept its own
    EXPECT_EQ(UniqueObject(1), Ref<Object>(session().application));
    EXPECT_EQ(ObjectUniqueId({}), 0u);
    deleteObject(read);
    EXPECT_FALSE(UniqueObject(1001));
    // The counter would go from 4294967293 to 4294967295, the largest 32-bit number. It must stop
    // there with an empty reference instead of wrapping round to ids in use.
    EXPECT_FALSE(measure("last", 4'294'967'293u) && measure("none left"));
}

TEST_F(ObjectTest, NamesAreTidiedSharedAndUnique) {
    const Tag plain = TagStore("Revenue"), blanks = TagStore("Revenue   ");
    EXPECT_EQ(plain, blanks);
    // Both tags are the same one, stored twice. Giving back one use must leave the text alive for
    // the other.
    TagRemove(blanks);
    EXPECT_EQ(TagGetValue(plain), "Revenue");
    EXPECT_FALSE(TagStore("    "));
    EXPECT_EQ(TagMakeUniqueName("Cost"), "Cost");
    // The name is taken, so a number is added. The number goes on counting from call to call, and
    // also from one name to another: the long name below gets ~2.
    EXPECT_EQ(TagMakeUniqueName("Revenue"), "Revenue~0");
    EXPECT_EQ(TagMakeUniqueName("Revenue"), "Revenue~1");
    const std::string longName = std::string(254, 'x') + "üx";
    // The ü takes two bytes in UTF-8. It is dropped whole and not cut in the middle, which leaves
    // just the 254 x's.
    EXPECT_EQ(NormalizeName(longName).size(), 254u);
    TagStore(longName);
    // One more x has to go to make room for the suffix: 253 and 2 give 255 bytes.
    EXPECT_EQ(TagMakeUniqueName(longName), std::string(253, 'x') + "~2");
    EXPECT_EQ(ReplaceDoublequotes("5\" pipe"), "5\" pipe");
    // A double quote is replaced only when the text also has a single one. The pipe above has none
    // and keeps its mark.
    EXPECT_EQ(ReplaceDoublequotes("5\" of John's"), "5' of John's");
}

TEST_F(ObjectTest, DescriptionsHaveOneKindOfLineEnd) {
    const ObjectId id = measure("m")->id;
    EXPECT_TRUE(UniqueSetDescription(id, "a\rb\nc\r\nd"));
    EXPECT_EQ(UniqueDescription(id), "a\r\nb\r\nc\r\nd");
    // Once its line ends are tidied this is the text already stored, so the call reports no
    // change.
    EXPECT_FALSE(UniqueSetDescription(id, "a\nb\nc\nd"));
    EXPECT_TRUE(UniqueSetDescription(id, std::string(5000, 'x')));
    EXPECT_EQ(UniqueDescription(id).size(), 3999u);
    EXPECT_TRUE(UniqueSetDescription(id, ""));
    // An empty description removes the record instead of keeping an empty one.
    EXPECT_FALSE(sideRecordOf<Description>(id));
}

TEST_F(ObjectTest, PartitionsAndReportsGoWithTheirObjects) {
    const Ref<Measure> a = measure("a"), b = measure("b"), c = measure("c");
    UniqueSetPartition(a->id, 5);
    UniqueSetPartition(b->id, 2);
    UniqueSetPartition(c->id, 5);
    // A second call for the same object moves its entry and adds none. The list stays sorted by
    // number: 2, 5, 5 becomes 5, 5, 7.
    UniqueSetPartition(b->id, 7);
    std::vector<int> numbers;
    for (Ref<Partition> partition : modelPartitions.of(session().application)) numbers.push_back(partition->number);
    EXPECT_EQ(numbers, (std::vector<int>{5, 5, 7}));

    const Ref<Report> report = ObjectAddReport(a, "Details", "all rows");
    EXPECT_FALSE(ObjectAddReport(a, "Details", "again"));
    EXPECT_TRUE(ObjectAddReport(b, "Details", "another object's"));
    const Ref<Dimension> limit = createObject<Dimension>(ObjectType::Dimension, 0, "Time");
    ObjectReportCreateDrillThruLimit(report, limit);
    ObjectReportCreateDrillThruLimit(report, limit);
    ObjectReportCreateDrillThruLimit(report, b);  // no level or dimension
    // First and last are the same entry, so neither the repeated limit nor the one for a measure
    // was added.
    EXPECT_EQ(modelDrillThroughLimits.first(session().application),
              modelDrillThroughLimits.last(session().application));
    // With the measure go its report and the limit on that report. The report of the same name on
    // b and the partition of c stay.
    deleteObject(a);
    EXPECT_TRUE(modelDrillThroughLimits.empty(session().application));
    EXPECT_EQ(modelReports.first(session().application)->object, b->id);
    EXPECT_EQ(UniquePartition(c->id), 5);
}

TEST_F(ObjectTest, AssociationsBelongToTheirOwner) {
    EXPECT_EQ(AssociationGetRole(ObjectType::Level), 575u);
    EXPECT_EQ(AssociationGetRole(ObjectType::CurrencyTable), 450u);
    EXPECT_EQ(AssociationRoleOf({}), AssociationRole::Source);
    const Ref<Measure> owner = measure("owner");
    const Ref<Association> column = AssociationCreate(0, owner, AssociationType::Column, AssociationRole::Source);
    const Ref<Association> item = AssociationCreate(0, owner, AssociationType::PackageItem, AssociationRole::Source);
    AssociationUpdate(column, {{}, "AMOUNT", ""}, false);
    AssociationUpdate(item, {{}, "[Sales].[Amount]", ""}, false);
    // A column without a label of its own falls back on its column name only in the effective
    // label. A package item gives its reference as the label straight away.
    EXPECT_EQ(AssociationGetLabel(column), "");
    EXPECT_EQ(AssociationGetEffectiveLabel(column), "AMOUNT");
    EXPECT_EQ(AssociationGetLabel(item), "[Sales].[Amount]");
    EXPECT_EQ(UniqueNextAssociationFiltered(owner->id, {}, AssociationRole::Source, AssociationType::PackageItem),
              item);
    EXPECT_EQ(ApplicationNextAssociation(column), item);
    EXPECT_FALSE(ApplicationNextAssociation(item));
    // The two differ in type and in what they refer to, so the result holds just the bits for
    // owner, context and role.
    EXPECT_EQ(AssociationCompare(column, item), std::uint32_t{OwnerMatches | ContextMatches | RoleMatches});
    EXPECT_EQ(ObjectNextParent(item), Ref<Object>(owner));
    AssociationDelete(column, false);
    EXPECT_EQ(ApplicationNextAssociation({}), item);
}

TEST_F(ObjectTest, ExpressionsNameObjectsByItems) {
    const Ref<Measure> m = measure("Revenue");
    const Ref<ItemObject> item = itemOf(m);
    // One item serves all expressions that name the measure, so a second request gives the same
    // object.
    EXPECT_EQ(itemOf(m), item);
    EXPECT_FALSE(itemOf(session().application));
    const Ref<ItemReference> reference = ItmRefCreate(0, item);
    // Ids go up by 2, so the reference got the very next one: the item made in between used up
    // none.
    EXPECT_EQ(reference->id, m->id + 2);
    EXPECT_EQ(ItemType(reference), ItemKind::Reference);
    EXPECT_EQ(ItemGetIdent(reference), "Revenue");
    EXPECT_EQ(ItmObjObject(item), Ref<Object>(m));
    // The reference outlives the measure and must then give an empty name instead of reading a
    // deleted object.
    deleteObject(m);
    EXPECT_EQ(ItemGetIdent(reference), "");
}

TEST_F(ObjectTest, UpdatesAreNotedForThoseWhoWait) {
    const Ref<Application> root = session().application;
    const auto updates = [root] {
        std::vector<std::pair<ObjectId, int>> list;
        for (Ref<Update> update : modelUpdates.of(root)) list.emplace_back(update->object, int(update->action));
        return list;
    };
    const Ref<Measure> m = measure("m");
    change(m, &Measure::decimals, std::uint8_t{2});
    // Nothing is noted until the model has a server stamp, since nobody is waiting for the
    // updates.
    EXPECT_TRUE(updates().empty());
    ApplicationSetServerStamp(1);
    change(m, &Measure::decimals, std::uint8_t{3});
    // The value is already 3, so this is no change. The change of scale after it joins the entry
    // that the measure already has.
    change(m, &Measure::decimals, std::uint8_t{3});
    change(m, &Measure::scale, std::uint8_t{1});
    EXPECT_EQ(updates(), (std::vector<std::pair<ObjectId, int>>{{m->id, 3}}));
    ObjectNoteUpdate(m, UpdateAction::Delete);
    // This action leaves no entry. The Make after it gets one of its own, because a Delete now
    // stands behind the first.
    ObjectNoteUpdate(m, UpdateAction::MeasureList);
    ObjectNoteUpdate(m, UpdateAction::Make);
    EXPECT_EQ(updates(), (std::vector<std::pair<ObjectId, int>>{{m->id, 3}, {m->id, 2}, {m->id, 3}}));
    ObjectNoteUpdate(createObject<Dimension>(ObjectType::Dimension, 0), UpdateAction::Make);
    ApplicationSortUpdates();
    // Sorting isn't by id alone: the dimension comes first although its id is higher, and the
    // measure's Delete comes before its other entries.
    EXPECT_EQ(updates(), (std::vector<std::pair<ObjectId, int>>{{m->id + 2, 3}, {m->id, 2}, {m->id, 3}, {m->id, 3}}));
    ApplicationDivorceServer();
    EXPECT_TRUE(updates().empty());
}

TEST_F(ObjectTest, IncrementalCubesAreAskedAbout) {
    const Ref<Cube> cube = createObject<Cube>(ObjectType::CubeDefinition, 0, "sales");
    modelCubes.addLast(session().application, cube);
    edit(cube).incrementalUpdate = true;
    edit(cube).status = CubeStatus::Ok;
    // The fields were set directly, so the state that ApplicationOk goes by has to be worked out
    // before the settings are offered.
    ApplicationUpdateIncrementalState();
    ApplicationSettings settings = applicationSettings();
    settings.name = "renamed";
    model.host.answer(MessageId::MayInvalidateRenameModel, {Answer::No, Answer::Yes});
    EXPECT_EQ(ApplicationOk(settings), MessageId::Cancelled);
    EXPECT_EQ(ApplicationGetName(), "New Model");
    EXPECT_EQ(model.host.textOf(MessageId::MayInvalidateRenameModel),
              "(LW1200) The model contains a Dimvault marked for Incremental Update or a Dimvault Group marked as a "
              "Time-based partitioned Dimvault. Updating the Application name may invalidate the Dimvault. Do you want "
              "to continue?");
    // Nobody's silence gives up the rows of earlier builds.
    EXPECT_EQ(ApplicationOk(settings), MessageId::Cancelled);
    // The first question was answered with Yes this time, but the second, MakeCubesNonIncremental,
    // has no answer yet. The rename is cancelled and the cube keeps its mark.
    EXPECT_TRUE(cube->incrementalUpdate);
    model.host.answer(MessageId::MakeCubesNonIncremental, {Answer::Yes});
    EXPECT_EQ(ApplicationOk(settings), MessageId::None);
    EXPECT_EQ(ApplicationGetName(), "renamed");
    EXPECT_FALSE(cube->incrementalUpdate);
    EXPECT_EQ(session().application->incrementalState, 0u);
    settings.name = " ";
    EXPECT_EQ(ApplicationOk(settings), MessageId::ModelNameNeeded);
}

TEST_F(ObjectTest, WindowsAreRepaintedByKind) {
    const Ref<Visual> sheet = ApplicationPSCreate();
    EXPECT_EQ(ApplicationPSCreate(), sheet);
    EXPECT_EQ(VisualPaint(sheet), Paint::StructureChanged);
    VisualSetPaint(sheet, Paint::NameChanged);
    // A weaker mark doesn't replace a stronger one that still waits to be painted. Only Unchanged
    // resets it.
    EXPECT_EQ(VisualPaint(sheet), Paint::StructureChanged);
    VisualSetPaint(sheet, Paint::Unchanged);
    const Ref<Visual> list = windowOf(VisualKind::MeasureList);
    // The change names the kinds of window it concerns, and here that is the model sheet.
    change(measure("m"), &Measure::decimals, std::uint8_t{1}, {VisualKind::ModelSheet});
    EXPECT_EQ(VisualPaint(sheet), Paint::NameChanged);
    VisualSetFirst(list);
    EXPECT_EQ(VisualNextVisual({}), list);
    EXPECT_FALSE(VisualNextVisual(sheet));
}

}  // namespace
}  // namespace engine
