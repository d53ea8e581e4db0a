// The changes that a build server and incremental cubes have yet to take over, and the question before a change that
// would put such cubes out of step.
#include <algorithm>
#include <tuple>
#include <vector>

#include "builder/engine/model/change.h"
#include "builder/engine/model/fields.h"
#include "builder/engine/session/message.h"
#include "builder/language/preferences.h"

namespace engine {
namespace {

// Numbers that order the list before it is written.
std::uint8_t updateKind(Ref<Object> object) {
    constexpr std::uint8_t OfModel = 1;
    // Indexed by the number of the kind, so the entries must stay in the order of CategoryKind. A
    // new kind needs an entry here, or the lookup reads past the end.
    constexpr std::uint8_t ByCategory[] = {OfModel, 11, 9, 10, 7, 6};  // by CategoryKind
    if (!object) return OfModel;
    // The numbers are ranks: a sign-on (2) comes before a query (3), and that before its columns
    // (4). Changing one moves those objects in the sorted list.
    switch (object->type) {
        case ObjectType::CalculationDefinition:
            return 17;
        case ObjectType::Category:
            return ByCategory[static_cast<int>(as<Category>(object)->kind)];
        case ObjectType::CubeDefinition:
            // A group is a cube definition too, so it has to be told apart here; groups come
            // before cubes.
            return as<CubeGroup>(object) ? 15 : 16;
        case ObjectType::CurrencyTable:
            return 18;
        case ObjectType::Currency:
            return 19;
        case ObjectType::Query:
            return 3;
        case ObjectType::SignOn:
            return 2;
        case ObjectType::Dimension:
            return 5;
        case ObjectType::Column:
            return 4;
        case ObjectType::Filter:
            return 20;
        case ObjectType::Level:
            return 8;
        case ObjectType::Measure:
            return 13;
        case ObjectType::UserClass:
            return 12;
        case ObjectType::View:
            return 14;
        default:
            return OfModel;
    }
}

// Steps below the root: what is above is made first. All others go by their ids.
std::uint32_t distanceOf(Ref<Object> object) {
    if (const auto level = as<Level>(object)) return level->distance;
    auto category = as<Category>(object);
    if (!category) return 0;
    std::uint32_t distance = 0;
    // Climbs by the first parent until a category has none. The root gives 0, a child of a child
    // of the root 2.
    for (; category->parents; category = parentsOf.first(category)->parent) ++distance;
    return distance;
}

bool isIncremental(Ref<CubeDefinition> cube) {
    return cube->incrementalUpdate;
}

// Calls visit(cube) for all cubes, groups and members of groups.
template <class Visit>
void forEachCube(Visit visit) {
    for (Ref<CubeDefinition> cube : modelCubes.of(root())) {
        // The group itself comes first, then its members.
        visit(cube);
        if (const Ref<CubeGroup> group = as<CubeGroup>(cube))
            for (Ref<Cube> member : cubesOf.of(group)) visit(Ref<CubeDefinition>(member));
    }
}

Outcome refused() {
    // Back to None, so that the next change asks again. Left at Asking, later changes would pass
    // without a question.
    session().incrementalWarning = IncrementalWarning::None;
    return fail(MessageId::Cancelled);
}

}  // namespace

void ObjectNoteUpdate(Ref<Object> object, UpdateAction action) {
    const bool stays =
        action == UpdateAction::Make || action == UpdateAction::CategoryKind || action == UpdateAction::ChildrenSorted;
    // Comes before the returns below, so that the notice goes out even when no update is recorded.
    // A delete sends none from here.
    if (action != UpdateAction::Delete) ChangeNotice::note(object, stays ? ObjectFate::Changed : ObjectFate::Moved);
    if (!root() || session().suppressUpdates) return;
    // Without incremental cubes and without a server stamp nobody has to take the change over, so
    // the list does not grow.
    if (!(root()->incrementalState & IncrementalCubes) && root()->serverStamp == 0) return;
    // No object means the model as a whole: id 0 and the kind of the model.
    ApplicationCreateUpdate(object ? object->id : 0, root()->updateCycle, updateKind(object), action);
}

void noteChanged(Ref<Object> object) {
    ObjectNoteUpdate(object, UpdateAction::Make);
}

void ApplicationCreateUpdate(ObjectId object, std::uint32_t cycle, std::uint8_t kind, UpdateAction action) {
    if (!root() || action == UpdateAction::None) return;
    const Ref<Update> last = modelUpdates.last(root());
    // Compared with the last entry alone. Changes to A, B and A again give three entries, and an
    // entry from an earlier cycle does not count.
    if (last && last->object == object && last->cycle == cycle) {
        // After a delete only a Make for the same id is still news.
        if (last->action == UpdateAction::Delete && action != UpdateAction::Make) return;
        // Repeated changes in a row need one entry. A Make followed by a Delete keeps both.
        if (last->action == UpdateAction::Make && action == UpdateAction::Make) return;
    }
    const Ref<Update> update = make<Update>();
    Update& fields = edit(update);
    fields.object = object;
    fields.cycle = cycle;
    fields.kind = kind;
    fields.action = action;
    modelUpdates.addLast(root(), update);
    // The entry itself still has the old cycle. Those noted from now on get the next one and are
    // not merged with entries from before it.
    if (action == UpdateAction::WholeModel) ++edit(root()).updateCycle;
}

void ApplicationSortUpdates() {
    struct Entry {
        // Compared from left to right: kind, action, depth, then id. The depth puts a parent
        // before its children within the same kind and action.
        std::tuple<std::uint8_t, UpdateAction, std::uint32_t, ObjectId> order;
        Ref<Update> update;
    };
    std::vector<Entry> entries;
    // Collected first, because the list is rearranged below and cannot be walked at the same time.
    for (Ref<Update> update : modelUpdates.of(root())) {
        const std::uint32_t distance = distanceOf(UniqueObject(update->object));
        entries.push_back({{update->kind, update->action, distance, update->object}, update});
    }
    // Stable, so entries with equal keys stay in the order in which they were noted.
    std::ranges::stable_sort(entries, {}, &Entry::order);
    for (const Entry& entry : entries) {
        // Taking out each entry and adding it at the end leaves the list sorted. From C, A, B it
        // becomes C, B, A, then C, A, B, then A, B, C.
        modelUpdates.remove(root(), entry.update);
        modelUpdates.addLast(root(), entry.update);
    }
}

void ApplicationUpdateIncrementalState() {
    if (!root()) return;
    // Worked out anew from the cubes, so flags that no longer apply drop out.
    std::uint32_t state = ApplicationHasVirtualCube() ? TimePartitionedGroups : 0;
    forEachCube([&state](Ref<CubeDefinition> definition) {
        const Ref<Cube> cube = as<Cube>(definition);
        // Groups are skipped, but their members are visited too and count. A cube that is still
        // New does not.
        if (cube && isIncremental(cube) && cube->status != CubeStatus::New) state |= IncrementalCubes;
    });
    // Written only when different, so an unchanged state causes no edit.
    if (state != root()->incrementalState) edit(root()).incrementalState = state;
}

Outcome ApplicationCheckIncrementalEx(MessageId message, bool incremental, bool partitioned) {
    if (!root() || session().batchSpecifications || session().suppressUpdates) return MessageId::None;
    // The caller says which cubes the change could harm; it matters only if the model has such
    // cubes.
    incremental = incremental && (root()->incrementalState & IncrementalCubes);
    partitioned = partitioned && (root()->incrementalState & TimePartitionedGroups);
    if (!incremental && !partitioned) return MessageId::None;

    // With the messages turned off, or after they were shown once, the questions are skipped, but
    // the marking of groups further down still takes place.
    if (language::GetPrefStructPtr()->incrementalMessages != 0 &&
        session().incrementalWarning == IncrementalWarning::None) {
        // Set before the first message, so that a check made while it is open does not ask again.
        session().incrementalWarning = IncrementalWarning::Asking;
        const Message question(message, MessageId::ModelIsIncremental, MessageId::WantToContinue);
        if (Message_PutMessage(question, {}, Answer::Yes) != Answer::Yes) return refused();
        if (incremental) {
            // Without a user nothing changes: a cube that is built anew loses the rows of all builds before, and one
            // that is out of step holds wrong figures.
            const Answer answer = Message_PutMessage(MessageId::MakeCubesNonIncremental, {}, Answer::Cancel);
            if (answer == Answer::Cancel) return refused();
            // Yes makes the cubes non-incremental and goes on. An answer other than Yes or Cancel
            // goes on and leaves them incremental.
            if (answer == Answer::Yes) {
                forEachCube([](Ref<CubeDefinition> cube) {
                    if (isIncremental(cube)) change(cube, &CubeDefinition::incrementalUpdate, false);
                });
                // The flag is cleared along with the cubes, so that later checks see it at once
                // and need not wait for the state to be worked out again.
                edit(root()).incrementalState &= ~IncrementalCubes;
            }
        }
        if (partitioned && Message_PutMessage(MessageId::PartitionedCubesOutOfStep) != Answer::Ok) return refused();
        // Stays in the session, so further changes are let through without the same questions
        // until it is set back to None.
        session().incrementalWarning = IncrementalWarning::Shown;
    }
    // Reached with or without questions, since the groups are out of step either way.
    if (partitioned) {
        // The files of earlier periods stay as they are.
        for (Ref<CubeGroup> group; (group = BorgNextBorg(group));) markOutOfStep(group);
    }
    return MessageId::None;
}

Outcome ApplicationCheckIncremental(MessageId message) {
    return ApplicationCheckIncrementalEx(message, true, true);
}

}  // namespace engine
