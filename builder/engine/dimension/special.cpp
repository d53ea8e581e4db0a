#include "builder/engine/dimension/special.h"

#include "builder/engine/dimension/diagram.h"
#include "builder/engine/dimension/treeedit.h"

namespace engine {
namespace {

Ref<RelativeTime> timeOf(Ref<Category> special) {
    return special ? relativeTimes.find({0, special->id}) : Ref<RelativeTime>();
}

}  // namespace

Ref<Category> TimeCategory(Ref<RelativeTime> time) {
    return time ? as<Category>(UniqueObject(time->special)) : Ref<Category>();
}

void TimeDelete(Ref<RelativeTime> time) {
    const Ref<Category> special = TimeCategory(time);
    relativeTimes.remove(time);
    relativeTimesOf.remove(special->dimension, time);
    drop(time);
}

bool isBelowRelativeTime(Ref<Category> category) {
    for (; category && category->kind == CategoryKind::Special; category = CategoryParent(category))
        if (timeOf(category)) return true;
    return false;
}

MessageId SpecialLinkSpecial(Ref<Category> child, Ref<Category> parent, Ref<Category> position) {
    if (!child || !parent) return MessageId::None;
    if (CategoryPrimary(child) || CategoryPrimary(parent)) return ProgramError(302);
    if (CategoryIsDescendentOf(parent, child)) return fail(MessageId::ConnectOnlyToAncestor);
    if (timeOf(parent)) return fail(MessageId::RelativeTimeParentOfSpecial);
    return ParentLinkCategory(parent, child, position);
}

MessageId SpecialLinkPrimary(Ref<Category> special, Ref<Category> member, Ref<Category> position) {
    if (!special || CategoryPrimary(special) || !CategoryPrimaryParent(member)) return MessageId::None;
    if (!special->parents) return fail(MessageId::RegularBelowSpecialRoot);
    SpecialRemovePrimary(special, member);
    return ParentLinkCategory(special, member, position);
}

void SpecialRemovePrimary(Ref<Category> special, Ref<Category> member) {
    if (special && !CategoryPrimary(special) && CategoryPrimary(member)) CategoryUnlinkParent(member, special);
}

}  // namespace engine
