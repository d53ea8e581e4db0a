// Random work on a model that has everything: whatever is refused leaves no trace, and neither does all of it once its
// savepoint isn't kept.
#include <map>
#include <set>

#include "builder/modelaccess/tests/randomwork.h"

namespace modelaccess {
namespace {

// What a window shows of the model: facts of each object, and the lists that it lies in. It reads anew only what it is
// told to have changed.
class Window {
  public:
    explicit Window(const LwModel& model) : model_(model) { readAll(); }

    // Brings the picture up to date after one set of changes. When everything has changed, the
    // single lists aren't looked at, as all is read anew.
    void hear(const Changes& changes) {
        if (changes.everything) return readAll();
        for (const auto list : {&Changes::made, &Changes::changed, &Changes::moved})
            for (const LwObject& object : changes.*list) {
                // An object may have left one list and entered another. The first call reads the
                // lists of the owners known so far, then read finds the present owners, and the
                // second call reads theirs. For a move from owner 7 to owner 9, the first call
                // corrects 7 and the second 9.
                refreshOwners(object.id());
                read(object);
                refreshOwners(object.id());
            }
        for (const LwObject& object : changes.deleted) {
            // A deleted object can't be asked for its owners any more, so the remembered ones are
            // used, and they must be used before they are erased.
            refreshOwners(object.id());
            facts_.erase(object.id());
            owners_.erase(object.id());
        }
        // Lists are keyed by their owner. An owner without facts is gone, and its lists go with
        // it.
        std::erase_if(lists_, [this](const auto& list) { return !facts_.contains(list.first.first); });
    }

    // The first thing that differs; empty when there is none.
    std::string differenceTo(const Window& other) const {
        // The other window is the measure: whatever it shows is looked up here.
        for (const auto& [id, fact] : other.facts_)
            if (const auto own = facts_.find(id); own == facts_.end() || own->second != fact)
                return "object " + fact + " is shown as " + (own == facts_.end() ? "nothing" : own->second);
        for (const auto& [place, list] : other.lists_)
            if (const auto own = lists_.find(place); own == lists_.end() || own->second != list)
                return "list of kind " + std::to_string(static_cast<int>(place.second)) + " below " +
                       other.facts_.at(place.first);
        return {};
    }

  private:
    // The kinds of members that are asked for below each object. What isn't of one of these kinds
    // is found by no walk and appears in no list.
    static constexpr ObjectType Kinds[] = {
        ObjectType::Dimension, ObjectType::Measure,   ObjectType::Source,   ObjectType::Cube,
        ObjectType::SignOn,    ObjectType::UserClass, ObjectType::Currency, ObjectType::CurrencyTable,
        ObjectType::DrillDown, ObjectType::Level,     ObjectType::View,     ObjectType::CalculationDefinition,
        ObjectType::Category,  ObjectType::Column,    ObjectType::Filter,   ObjectType::CategorySet};

    // The facts have to be cleared before the walk, because readBelow takes an object that has
    // facts for one already read.
    void readAll() {
        facts_.clear();
        lists_.clear();
        owners_.clear();
        readBelow(model_);
    }
    void readBelow(const LwObject& object) {
        // An object can lie below several owners, such as a category below two parents. It is read
        // at the first meeting, and this also ends the recursion if the walk comes round to it
        // again.
        if (facts_.contains(object.id())) return;
        read(object);
        for (const ObjectType kind : Kinds)
            for (const LwObject& member : object.members(kind)) readBelow(member);
    }
    void read(const LwObject& object) {
        facts_[object.id()] = std::to_string(object.id()) + " " + std::to_string(static_cast<int>(object.kind())) +
                              " '" + object.name() + "' " + object.description();
        readLists(object);
        // A set, because the same owner may turn up twice, as when the parent of a level is also
        // its dimension.
        std::set<std::uint32_t> owners{object.parent().id()};
        if (const auto category = object.as<LwCategory>()) {
            for (const LwCategory& parent : category.parents()) owners.insert(parent.id());
            owners.insert(category.level().id());
            owners.insert(category.dimension().id());
        }
        // The parent measure is a field of the edit, which is dropped without an update and so
        // changes nothing.
        if (const auto measure = object.as<LwMeasure>()) owners.insert(Edit<LwMeasure>(measure)->parent.id());
        // Paths and levels list each other, so a change to either concerns the lists of the other.
        if (const auto path = object.as<LwDrillDown>())
            for (const LwLevel& level : path.levels()) owners.insert(level.id());
        if (const auto level = object.as<LwLevel>()) {
            for (const LwDrillDown& path : level.drillDowns()) owners.insert(path.id());
            owners.insert(level.dimension().id());
        }
        owners_[object.id()] = owners;
    }
    // Keeps the members in their order, so a mere change of place counts as a difference. An empty
    // list is erased instead of stored: a list that has lost its last member then equals one that
    // never had any.
    void readLists(const LwObject& owner) {
        for (const ObjectType kind : Kinds) {
            std::vector<std::uint32_t> ids;
            for (const LwObject& member : owner.members(kind)) ids.push_back(member.id());
            if (ids.empty())
                lists_.erase({owner.id(), kind});
            else
                lists_[{owner.id(), kind}] = ids;
        }
    }
    void refreshOwners(std::uint32_t object) {
        // For an object not yet read this makes an empty set, and nothing happens. Id 0 means no
        // owner, and an owner that the model doesn't find is passed over. Reading lists leaves
        // owners_ alone, so its set can be walked meanwhile.
        for (const std::uint32_t id : owners_[object])
            if (const LwObject owner = id == 0 ? LwObject() : model_.find(id)) readLists(owner);
    }

    LwModel model_;
    std::map<std::uint32_t, std::string> facts_;
    // By the owner's id and the kind of the members.
    std::map<std::pair<std::uint32_t, ObjectType>, std::vector<std::uint32_t>> lists_;
    // The owners of each object as of its last reading. After a move or a deletion the model no
    // longer tells the old ones.
    std::map<std::uint32_t, std::set<std::uint32_t>> owners_;
};

TEST(RandomWork, LeavesNoTraceWhenItIsRefusedOrTakenBack) {
    constexpr int Rounds = 2, Steps = 60;
    for (unsigned seed = 1; seed <= Rounds; ++seed) {
        TestModel test;
        const std::string before = test.text();
        int done = 0;
        {
            // Lives in a block of its own, so that it ends before the last comparison.
            const Savepoint savepoint(test.model);
            RandomWork work(test, seed);
            std::string now = before;
            for (int i = 0; i < Steps; ++i) {
                try {
                    work.step();
                    ++done;
                    // Follows only the steps that succeed. A refused step is thus compared with
                    // the state right before it, not with the start.
                    now = test.text();
                } catch (const LwError& error) {
                    EXPECT_FALSE(error.text.empty()) << work.doing;
                    ASSERT_EQ(test.text(), now)
                        << "seed " << seed << ", step " << i << ": " << work.doing << ": " << error.text;
                }
            }
        }
        // More than 15 of the 60 steps must succeed; with nearly everything refused, the test
        // would show little.
        EXPECT_GT(done, Steps / 4);
        ASSERT_EQ(test.text(), before) << "seed " << seed;
    }
}

TEST(RandomWork, IsToldSoThatAWindowIsNeverWrong) {
    constexpr int Rounds = 2, Steps = 60;
    for (unsigned seed = 1; seed <= Rounds; ++seed) {
        TestModel test;
        Window window(test.model);
        // Held by a pointer, so that it can be ended inside the loop like one more step.
        auto savepoint = std::make_unique<Savepoint>(test.model);
        RandomWork work(test, seed);
        // Runs once more than there are steps: at 60 the savepoint ends, and taking everything
        // back must be told as well.
        for (int i = 0; i <= Steps; ++i) {
            test.host.changes.clear();
            bool done = true;
            try {
                if (i == Steps)
                    savepoint.reset();
                else
                    work.step();
            } catch (const LwError&) {
                done = false;
            }
            // A step that succeeds is told in one piece or not at all, and one that is refused
            // isn't told.
            EXPECT_LE(test.host.changes.size(), done ? 1u : 0u);
            for (const Changes& changes : test.host.changes) window.hear(changes);
            // The window that only listened must show the same as one that has just read the whole
            // model.
            ASSERT_EQ(window.differenceTo(Window(test.model)), "")
                << "seed " << seed << ", step " << i << ": " << work.doing;
        }
    }
}

}  // namespace
}  // namespace modelaccess
