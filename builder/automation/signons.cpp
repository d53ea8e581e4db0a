// How databases are signed on to. Passwords can be written, and are told nowhere.
#include "builder/automation/items.h"
#include "builder/automation/lists.h"

namespace loomauto {
namespace {

Object add(const Object& owner) {
    return sessionOf(owner).add(classes::signOn(), sessionOf(owner).model().newSignOn(), owner);
}

}  // namespace

const Class& classes::signOns() {
    static const Class made{"lwSignons",
                            65,
                            {
                                collection(membersOf<ObjectType::SignOn>),
                                removes(membersOf<ObjectType::SignOn>),
                                adds(add),
                            }};
    return made;
}

const Class& classes::signOn() {
    static const Class made{"lwSignon",
                            34,
                            {item(), deletes()},
                            {
                                fields<LwSignOn>({"Name", "Description", "UserID", "Password", "PromptForPassword"}),
                                narrow<LwSignOn, std::uint8_t>({"DatabaseType"}),
                                readOnly(fields<LwSignOn>({"ManualDatabase"})),
                                field<LwSignOn>("Alias", {.detail = "Signon"}),
                            }};
    return made;
}

}  // namespace loomauto
