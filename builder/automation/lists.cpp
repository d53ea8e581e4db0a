/*
 * Answers the rows of lists: counting, finding by name, place or type, enumerating, adding and
 * removing. The rows hold a function that opens the list and call it when they need members, so
 * the list object itself stores none. What they get is a Listing that reads from the model, or an
 * empty one while the owner is new. An enumerator lasts longer: it is kept in the session with the
 * list and a place, and opens the list again for its steps. Callers count places from 1 and
 * listings from 0; member() makes the shift.
 */
#include "builder/automation/lists.h"

#include <algorithm>

namespace loomauto {
namespace {

using automation::integerIn;

class ModelListing : public Listing {
  public:
    ModelListing(Session& session, const LwObject& owner, ObjectType member, Which which)
        : session_(session), list_(owner, member, which) {}
    std::size_t count() const override { return list_.count(); }
    std::vector<Object> part(std::size_t from, std::size_t count) const override {
        std::vector<Object> objects;
        // Fewer members than asked for end the loop at the first empty handle. With 5 members,
        // from 3 and count 4 give the two at 3 and 4.
        for (const std::size_t end = from + count; from < end; ++from) {
            const LwObject member = list_[from];
            if (!member) break;
            objects.push_back(session_.object(member));
        }
        return objects;
    }
    Object find(const std::string& name) const override { return session_.object(list_.find(name)); }
    // Asks the model for the position instead of making objects of all members, as the inherited
    // version would. An object without a handle is in no such list.
    bool contains(const Object& object) const override {
        const auto handle = session_.record(object);
        return handle && *handle && list_.position(*handle);
    }

  private:
    Session& session_;
    ObjectList<LwObject> list_;
};

// Of what isn't in the model yet.
class EmptyListing : public Listing {
    std::size_t count() const override { return 0; }
    std::vector<Object> part(std::size_t, std::size_t) const override { return {}; }
    Object find(const std::string&) const override { return {}; }
};

// `place` counts from 0 here. Key 0 arrives as -1 and gives none, where the cast would have made a
// huge index of it.
Object at(const Listing& listing, std::int64_t place) {
    if (place < 0) return {};
    const std::vector<Object> found = listing.part(static_cast<std::size_t>(place), 1);
    return found.empty() ? Object() : found.front();
}

// The nth among those that are of the first kind that a class stands for.
Object atOfType(const Object& list, const Listing& listing, std::int64_t place, int type) {
    constexpr std::size_t Block = 1000;
    // A place beyond the whole list gives none, which callers turn into NotFound; too few of the
    // wanted type throw OutOfRange below. With 5 members, 2 of them of the type, Item(6, type)
    // takes the first way and Item(3, type) the second.
    if (place < 0 || static_cast<std::size_t>(place) >= listing.count()) return {};
    const ObjectType kind = kindOf(type);
    // A type that stands for no kind of object skips the loop and throws.
    for (std::size_t from = 0; kind != ObjectType::None; from += Block) {
        const std::vector<Object> block = listing.part(from, Block);
        for (const Object& each : block)
            if (sessionOf(list).handle(each).kind() == kind && place-- == 0) return each;
        // A short block is the end of the list. With exactly 1000 members, a second and empty
        // block is read before this stops.
        if (block.size() < Block) break;
    }
    throw Trouble(Problem::OutOfRange);
}

// By name, or by a place counted from 1.
Object member(const Object& list, const Listing& listing, const AutomationValue& key, const Optional& type,
              const std::string& caller) {
    // Text is taken as a name even if it is made of digits, and `type` plays no part then.
    if (const std::string* name = key.as<std::string>()) return listing.find(*name);
    const std::optional<std::int64_t> place = integerIn(key);
    if (!place) throw Trouble(Problem::WrongType, caller + "(Key)");
    return type.isAbsent() ? at(listing, *place - 1) : atOfType(list, listing, *place - 1, typeIn(type, "Item(Type)"));
}

Object required(Object found, const char* detail) {
    if (!found) throw Trouble(Problem::NotFound, detail);
    return found;
}

// ---- One member after the other

class Enumerator {
  public:
    // reset() runs in the body because it needs both the list and its opener in place.
    Enumerator(Object list, OpenListing open) : list_(std::move(list)), open_(open) { reset(); }

    bool reset() {
        const bool any = open_(list_)->count() != 0;
        place_ = any ? 0 : End;
        return any;
    }
    std::vector<Object> next(int count) {
        // A count of 0 passes, gives nothing and leaves the place as it is.
        if (count < 0 || count > Most) throw Trouble(Problem::WrongValue, "Next");
        if (place_ == End) return {};
        std::vector<Object> found =
            open_(list_)->part(static_cast<std::size_t>(place_), static_cast<std::size_t>(count));
        // Only an empty answer ends it, not a short one. With 5 members, Next(3) gives three and
        // stands at 3, the second gives two and stands at 5, and the third gives none and moves to
        // End. From there on it takes Reset to start again.
        place_ = found.empty() && count > 0 ? End : place_ + static_cast<std::int64_t>(found.size());
        return found;
    }
    // False: there are fewer, and it stands on the last one.
    bool skip(int count) {
        if (count < 0) throw Trouble(Problem::Negative, "Skip");
        if (place_ == End) return true;
        const auto members = static_cast<std::int64_t>(open_(list_)->count());
        // With 5 members and place 2, Skip(2) gets to 4 and is true; Skip(3) gets to 5, steps back
        // to 4 and is false, so Next gives the last member. If the list has become empty
        // meanwhile, members - 1 is -1, which is End.
        place_ += count;
        if (place_ < members) return true;
        place_ = members - 1;
        return false;
    }

  private:
    static constexpr int Most = 10'000;
    static constexpr std::int64_t End = -1;
    Object list_;
    OpenListing open_;
    std::int64_t place_ = End;
};

}  // namespace

namespace classes {

const Class& enumerator() {
    static const Class made{"lwEnumerator",
                            0,
                            {
                                calls("Next", &Enumerator::next),
                                calls("Skip", &Enumerator::skip),
                                calls("Reset", &Enumerator::reset),
                                calls("Clone",
                                      [](const Object& self) {
                                          // The copy takes over list and place, and from then on
                                          // the two advance apart from each other.
                                          Session& session = sessionOf(self);
                                          return session.keep(enumerator(),
                                                              Enumerator(*session.state<Enumerator>(self)));
                                      }),
                                releases(),
                            }};
    return made;
}

}  // namespace classes

bool Listing::contains(const Object& object) const {
    // Reads the whole list to compare. A listing that can ask for one object directly should
    // override this.
    const std::vector<Object> all = part(0, count());
    return std::ranges::find(all, object) != all.end();
}

// A name is looked up among the classes and must be known. A number is passed on as it is, so
// callers have to test whether it suits them.
int typeIn(const AutomationValue& type, const char* detail) {
    if (const std::string* name = type.as<std::string>()) {
        const std::optional<int> number = numberOf(*name);
        if (!number) throw Trouble(Problem::UnknownType, "Type=" + *name);
        return *number;
    }
    const std::optional<int> number = integerIn(type);
    if (!number) throw Trouble(Problem::WrongType, detail);
    return *number;
}

Object ownerOf(const Object& list) {
    Session& session = sessionOf(list);
    Object owner = session.owner(list);
    (void)session.record(owner);  // it must be there
    return owner;
}

// A new owner has no handle yet, so this is tested before one is asked for.
std::unique_ptr<Listing> openMembers(const Object& list, ObjectType member, Which which) {
    Session& session = sessionOf(list);
    const Object owner = Session::above(list);
    if (session.isNew(owner)) return std::make_unique<EmptyListing>();
    return std::make_unique<ModelListing>(session, session.handle(owner), member, which);
}

Members collection(OpenListing open, ClassOf member) {
    Members rows;
    join(rows, reads("Application", [](const Object& self) { return sessionOf(self).root(); }));
    join(rows, reads("Count", [open](const Object& self) {
             try {
                 return open(self)->count();
             } catch (const Trouble&) {  // told as a failure of the model
                 throw LwError(messageOf(MessageId::ObjectNotFound));
             }
         }));
    join(rows, reads("Parent", ownerOf));
    join(rows, calls("Item", [open](const Object& self, const AutomationValue& key) {
             return required(loomauto::member(self, *open(self), key, {}, "Item"), "Item");
         }));
    // Belongs to Item, as the row joined last. Another row joined in between would get the class
    // instead.
    rows.back().below = member;
    // Each read makes an enumerator of its own, so two loops over one list don't disturb each
    // other.
    join(rows, reads("_NewEnum", [open](const Object& self) {
             return sessionOf(self).keep(classes::enumerator(), Enumerator(self, open));
         }));
    return rows;
}

// Puts another Item in the place of the one from collection(), which has to be there for the
// search to succeed. The whole row is replaced, so anything set on the old one would be lost.
Members collectionByType(OpenListing open) {
    Members rows = collection(open);
    *std::ranges::find(rows, "Item", &Member::name) =
        calls("Item", [open](const Object& self, const AutomationValue& key, const Optional& type) {
            return required(member(self, *open(self), key, type, "Item"), "Item");
        }).front();
    return rows;
}

// Goes through the member's own Delete row, so whatever its class does on deletion happens here,
// too.
void deleteMember(const Object&, const Object& member) {
    automation::call(member, "Delete");
}

Members removes(OpenListing open, RemoveMember remove) {
    return calls("Remove",
                 [open, remove](const Object& self, const AutomationValue& key) {
                     const std::unique_ptr<Listing> listing = open(self);
                     const Object* given = key.as<Object>();
                     // Without this test, Remove would delete an object that lies in some other
                     // list. An empty object passes it and is caught by required() below.
                     if (given && *given && !listing->contains(*given)) throw Trouble(Problem::NotFound, "Remove");
                     remove(self, required(given ? *given : member(self, *listing, key, {}, "Remove"), "Remove"));
                 },
                 {.failure = "Delete"});
}

Members adds(Object (*make)(const Object& owner)) {
    return calls("Add", [make](const Object& self) { return make(ownerOf(self)); });
}

Members addsByType(Object (*make)(const Object& owner, std::optional<int> type)) {
    return calls("Add", [make](const Object& self, const Optional& type) {
        // Comes first, so that a list whose owner is gone throws whatever the type is.
        const Object owner = ownerOf(self);
        // An object in place of a type makes nothing and gives none back.
        if (type.as<Object>()) return Object();
        return make(owner, type.isAbsent() ? std::nullopt : std::optional(typeIn(type, "Add(Type)")));
    });
}

}  // namespace loomauto
