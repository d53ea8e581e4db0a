// Rows of lists. Each list is an object whose path is its owner's with its name behind, so it keeps nothing.
//
//     const Class levels{"lwLevels", 46, {
//         collection(membersOf<ObjectType::Level>, level),             // Application, Parent, Count, Item, _NewEnum
//         removes(membersOf<ObjectType::Level>),
//         adds([](const Object& owner) { return ...; }),               // what it makes
//     }};
#pragma once

#include "builder/automation/classes.h"
#include "builder/automation/rows.h"

namespace loomauto {

// How a list finds its members. Made for one call.
class Listing {
  public:
    virtual ~Listing() = default;
    virtual std::size_t count() const = 0;
    // As many as there are from this place on, counted from 0.
    virtual std::vector<Object> part(std::size_t from, std::size_t count) const = 0;
    virtual Object find(const std::string& name) const = 0;  // none when nothing is called so
    virtual bool contains(const Object& object) const;
};
using OpenListing = std::unique_ptr<Listing> (*)(const Object& list);

std::unique_ptr<Listing> openMembers(const Object& list, ObjectType member, Which which);
// Of the owner in the model.
template <ObjectType member, Which which = Which::Own>
std::unique_ptr<Listing> membersOf(const Object& list) {
    return openMembers(list, member, which);
}

// `member` is the class of its members where these have no id in the model: their paths then lie below the list's.
Members collection(OpenListing open, ClassOf member = nullptr);
Members collectionByType(OpenListing open);  // Item also takes the type of objects that are counted

using RemoveMember = void (*)(const Object& list, const Object& member);
void deleteMember(const Object& list, const Object& member);
Members removes(OpenListing open, RemoveMember remove = deleteMember);

Object ownerOf(const Object& list);  // throws when it is gone
// The number of a class, by number or name.
int typeIn(const AutomationValue& type, const char* detail);

// `make` gives the new object. It gets the list's owner, and in the second form the number of the class that is wanted.
Members adds(Object (*make)(const Object& owner));
Members addsByType(Object (*make)(const Object& owner, std::optional<int> type));

}  // namespace loomauto
