/*
 * Tells the host which objects were made, changed, moved or deleted while a ChangeNotice was open.
 * The outermost notice sets a savepoint; when it ends, a ChangeList compares the changed records
 * with their state at that point. A record that is no object is charged to the object it belongs
 * to, and what was passed to note is added. Nested notices share one pending state and leave the
 * telling to the outermost. When the model is gone or there are too many entries, the host gets a
 * list that stands for everything.
 */
#include "builder/engine/model/changenotice.h"

#include <algorithm>
#include <cstring>
#include <unordered_map>
#include <utility>
#include <vector>

#include "builder/engine/dimension/categoryset.h"
#include "builder/engine/dimension/diagram.h"
#include "builder/engine/dimension/drillpath.h"
#include "builder/engine/dimension/special.h"
#include "builder/engine/expr/expression.h"
#include "builder/engine/model/application.h"
#include "builder/engine/session/session.h"

namespace engine {
namespace {

using recordstore::ChangedRecord;
using recordstore::Field;
using recordstore::TypeId;

// With so many notes a list of single objects is of no use to anybody.
constexpr std::size_t MostNotes = 10 * ObjectChanges::Most;

// One for all notices: the depth counts those that are open, and the notes of inner ones wait here
// for the outermost to end.
struct Pending {
    int depth = 0;
    std::vector<std::pair<ObjectId, ObjectFate>> notes;  // since the outermost notice began
};
Pending pending;

// ---- What users see of a record

// The heads of lists, whose members tell themselves, and passing marks of operations.
constexpr std::string_view Overlooked[] = {
    "allocations",   "categoryCount",  "childCount", "columnCount", "associations",
    "calculations",  "categories",     "children",   "columns",     "deletionAgreed",
    "drillPaths",    "filters",        "flags",      "inSubsets",   "items",
    "lastUse",       "leafLevels",     "mark",       "nodes",       "orderingPending",
    "parents",       "queries",        "rates",      "references",  "refreshPending",
    "relativeTimes", "reorderPending", "roots",      "sets",        "subClasses",
    "usedByCube",    "uses",           "views",      "weighs",
};

// The model's own settings stand before its counters and lists.
constexpr std::string_view FirstCounterOfModel = "highestId";

// Works on a copy, so clearing these bits leaves the category itself as it was.
CategoryFlags lastingFlags(CategoryFlags flags) {
    flags.generation = flags.cubeInclusion = flags.marked = flags.hasSideData = flags.apex = 0;
    return flags;
}

// The field "flags" is overlooked as a whole, so the flags of a category that do matter are
// compared here.
bool differ(const Category& a, const Category& b) {
    const CategoryFlags first = lastingFlags(a.flags), second = lastingFlags(b.flags);
    return std::memcmp(&first, &second, sizeof first) != 0;
}

// ---- The object that a record lies beside

template <class T>
const T& recordAs(const std::byte* record) {
    // Nothing checks the type here; the caller must have asked record.is<T>() before.
    return *reinterpret_cast<const T*>(record);
}
// The reference may come from an old state of a record and its target may be gone, so the type is
// tested before the id is read.
ObjectId idOf(Ref<Object> object) {
    return isA<Object>(object.number) ? object->id : 0;
}

// Members of lists that don't know their owner. The map is made when the first of them has changed.
class ListOwners {
  public:
    // Walks the lists of all heads once and then answers from the map, so many changed members
    // cost one walk. If member 40 is in the list of a head with id 7, owners_[40] is 7; a member
    // in no list gives 0. An instance must stay with one kind of list, since later calls don't
    // look at the list they are given.
    template <class Head, class Member, class Id>
    ObjectId find(Number member, const List<Head, Member>& list, Id id) {
        if (!made_)
            recordstore::forEach<Head>([&](Ref<Head> head) {
                for (Ref<Member> each : list.of(head)) owners_[each.number] = id(head);
            });
        made_ = true;
        const auto owner = owners_.find(member);
        return owner == owners_.end() ? 0 : owner->second;
    }

  private:
    bool made_ = false;
    std::unordered_map<Number, ObjectId> owners_;
};

// ---- The list for the host

class ChangeList {
  public:
    explicit ChangeList(const Savepoint& begin) {
        // Once the list stands for everything, further records add nothing, so the callback
        // answers false. A walk that didn't complete has missed records, and its partial list is
        // replaced.
        const bool complete = begin.changes([this](const ChangedRecord& record) {
            take(record);
            return !changes_.everything();
        });
        if (!complete) changes_ = ObjectChanges::ofEverything();
    }

    void add(ObjectId id, ObjectFate fate) {
        // Drops id 0 and objects that no longer exist. Deletions don't depend on this way:
        // takeObject adds them with the type from the old state.
        if (const Ref<Object> object = UniqueObject(id)) changes_.add(id, {fate, object->type});
    }
    const ObjectChanges& changes() const { return changes_; }

  private:
    void take(const ChangedRecord& record) {
        if (record.is<Object>()) return takeObject(record);
        if (record.is<CategoryLink>()) return takeLink(record);
        add(ownerOf(record), ObjectFate::Changed);
    }

    // An object lives from getting its id to losing it.
    void takeObject(const ChangedRecord& record) {
        // A missing state reads as a default Object, whose id counts as 0. So 0 to 12 is Made, 12
        // to 0 is Deleted, and 12 to 15, a record used again, is both: 12 Deleted and 15 Made.
        // With 12 on both sides the fields decide.
        const auto read = [](const std::byte* state) { return state ? recordAs<Object>(state) : Object(); };
        const Object before = read(record.before), now = read(record.now);
        if (before.id == now.id) {
            if (now.id != 0 && differs(record)) changes_.add(now.id, {ObjectFate::Changed, now.type});
            return;
        }
        if (before.id != 0) changes_.add(before.id, {ObjectFate::Deleted, before.type});
        if (now.id != 0) changes_.add(now.id, {ObjectFate::Made, now.type});
    }

    // A category moves when it gets or loses a parent.
    void takeLink(const ChangedRecord& record) {
        const auto read = [](const std::byte* state) { return state ? recordAs<CategoryLink>(state) : CategoryLink(); };
        const CategoryLink before = read(record.before), now = read(record.now);
        // A link whose parent stayed the same reports nothing. For a link that is gone the child
        // comes from the old state.
        if (before.parent != now.parent) add(idOf(record.now ? now.child : before.child), ObjectFate::Moved);
    }

    // Reads both states, so the record must have existed before and must still exist.
    bool differs(const ChangedRecord& record) {
        if (record.is<Category>() && differ(recordAs<Category>(record.before), recordAs<Category>(record.now)))
            return true;
        return std::ranges::any_of(seenFields(record), [&record](const Field& field) {
            return std::memcmp(record.before + field.offset, record.now + field.offset, field.size * field.count) != 0;
        });
    }
    const std::vector<Field>& seenFields(const ChangedRecord& record) {
        // Worked out once for a type. The reference returned stays good while other types are
        // added, as an unordered_map doesn't move its elements.
        const auto [known, isNew] = seenFields_.try_emplace(record.type);
        if (isNew)
            for (const Field& field : recordstore::recordType(record.type)->fields) {
                // Leaves out this field and all after it, so of the model's record only changes in
                // defaultOrdered up to registerName can count.
                if (field.name == FirstCounterOfModel) break;
                if (!field.isPlace && std::ranges::find(Overlooked, field.name) == std::end(Overlooked))
                    known->second.push_back(field);
            }
        return known->second;
    }

    // 0: users see nothing of it.
    ObjectId ownerOf(const ChangedRecord& record) {
        const std::byte* const bytes = record.now ? record.now : record.before;
        // Who knows no owner is found through its list, whose other members change when one of them goes.
        if (record.now) {
            if (record.is<DrillMembership>())
                return memberships_.find(record.number, membershipsOf, [](Ref<Level> level) { return level->id; });
            if (record.is<UserReference>())
                return users_.find(record.number, usersOf, [](Ref<CubeDefinition> cube) { return cube->id; });
            if (record.is<AlternateSource>())
                return sources_.find(record.number, alternateSourcesOf,
                                     [](Ref<CubeDefinition> cube) { return cube->id; });
            if (record.is<SubsetDimension>())
                return views_.find(record.number, subsetDimensions, [](Ref<Subset> subset) { return subset->owner; });
            if (record.is<CategorySetMember>())
                return members_.find(record.number, membersOf, [](Ref<CategorySet> set) { return set->id; });
        }
        // Only a record with both states can be compared; one that was made or deleted always goes
        // on to the search for its owner.
        if (record.before && record.now && !differs(record)) return 0;
        // Stands before the tests below, so that none of them names an owner for it.
        if (record.is<CategoryNodes>()) return 0;
        if (record.is<SideRecord>()) return recordAs<SideRecord>(bytes).object;
        if (record.is<ParentPart>()) return idOf(recordAs<ParentPart>(bytes).category);
        if (record.is<Allocation>()) return recordAs<Allocation>(bytes).object;
        if (record.is<ObjectCalculation>()) return recordAs<ObjectCalculation>(bytes).object;
        if (record.is<Report>()) return recordAs<Report>(bytes).object;
        if (record.is<LeafLevel>()) return idOf(recordAs<LeafLevel>(bytes).measure);
        if (record.is<RelativeTime>()) return recordAs<RelativeTime>(bytes).special;
        if (record.is<Subset>()) return recordAs<Subset>(bytes).owner;
        if (record.is<DatabaseDefinition>()) return idOf(recordAs<DatabaseDefinition>(bytes).query);
        if (record.is<CategoryReference>()) return idOf(recordAs<CategoryReference>(bytes).definition);
        if (record.is<SubsetMeasure>()) {
            // The owner is two steps away, and the subset may itself be gone, so it is tested
            // before it is read. The report below is treated likewise.
            const Ref<Subset> subset = recordAs<SubsetMeasure>(bytes).subset;
            return isA<Subset>(subset.number) ? subset->owner : 0;
        }
        if (record.is<DrillThroughLimit>()) {
            const Ref<Report> report = recordAs<DrillThroughLimit>(bytes).report;
            return isA<Report>(report.number) ? report->object : 0;
        }
        return 0;
    }

    ObjectChanges changes_;
    std::unordered_map<TypeId, std::vector<Field>> seenFields_;
    ListOwners memberships_, users_, sources_, views_, members_;
};

void tell(const ObjectChanges& changes) {
    if (host().objectsChanged && !changes.empty()) host().objectsChanged(changes);
}

}  // namespace

// Remembers how many notes there were, for forget. The depth is counted even when nobody listens,
// but a savepoint is set only by the outermost notice, and only with a listening host and a model.
ChangeNotice::ChangeNotice() : notesBefore_(pending.notes.size()) {
    if (pending.depth++ == 0 && host().objectsChanged && session().application) begin_.emplace();
}

ChangeNotice::~ChangeNotice() {
    if (--pending.depth != 0) return;
    // Taken out before anything is told, so a notice that the host opens while being told starts
    // with an empty list.
    const auto notes = std::exchange(pending.notes, {});
    if (!begin_) return;
    // Stays like this when the model is gone or the notes have reached their limit.
    ObjectChanges changes = ObjectChanges::ofEverything();
    if (session().application && notes.size() < MostNotes) {
        ChangeList list(*begin_);
        for (const auto& [object, fate] : notes) list.add(object, fate);
        changes = list.changes();
    }
    begin_->keep();
    tell(changes);
}

// Without an open notice the host is told at once of this one object. Otherwise the note waits,
// and only a repeat of the last one is dropped: A, A, B, A is kept as A, B, A. At MostNotes the
// list stops growing, and its full size is the sign to report everything.
void ChangeNotice::note(Ref<Object> object, ObjectFate fate) {
    if (!host().objectsChanged || !object) return;
    if (pending.depth == 0) {
        ObjectChanges changes;
        changes.add(object->id, {fate, object->type});
        return tell(changes);
    }
    const std::pair note(object->id, fate);
    if (pending.notes.size() < MostNotes && (pending.notes.empty() || pending.notes.back() != note))
        pending.notes.push_back(note);
}

void ChangeNotice::forget() {
    // With 3 notes at the start and 8 now, the first 3 remain. A full list is left alone, because
    // shrinking it would lose the sign that notes were left out. Changes found by comparing
    // records are not affected.
    if (pending.notes.size() < MostNotes) pending.notes.resize(notesBefore_);
}

}  // namespace engine
