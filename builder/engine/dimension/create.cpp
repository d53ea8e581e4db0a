// Making categories one by one, as a user or a program does.
#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/diagram.h"
#include "builder/engine/dimension/timedimension.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/dimension/view.h"
#include "platform/result.h"

namespace engine {
namespace {

// What stands in a new date category until its date is typed.
std::string_view dateTemplate(DateFunction function) {
    if (function == DateFunction::None) return {};
    if (slotOf(function) == YearSlot) return DateTemplates[0];
    return DateTemplates[function == DateFunction::Month ? 1 : 2];
}

// The level of a new category for which none was named: the lowest on its parent's drill path.
Outcome lowestLevel(Ref<Category> parent, Ref<Level>& level) {
    const Ref<Category> drillPath = drillPathBelow(parent);
    level = DrillLastLevel(drillPath);
    const std::uint32_t paths = parent->level ? LevelDrillCount(parent->level) : 1;
    if (level && paths != LevelDrillCount(level)) return MessageId::ParentAboveConvergence;
    if (!level || level == parent->level) level = LevelCreateAfterInDrill(0, drillPath);
    return level ? MessageId::None : session().error;
}

// The level of a new category, which has to lie below its parent's on a path that both are on.
Outcome findLevel(const NewCategory& wanted, Ref<Level>& level) {
    level = wanted.level;
    if (!level) return lowestLevel(wanted.parent, level);
    if (level->dimension != wanted.parent->dimension) return MessageId::OnlyWithinDimension;
    return isFrom(levelBelow(wanted.parent), level) ? MessageId::None : MessageId::CannotConnectWithinLevel;
}

Outcome create(const NewCategory& wanted, Ref<Category>& made) {
    const Ref<Category> parent = wanted.parent;
    if (!parent) return MessageId::CannotCreateObject;
    if (parent->flags.calculated) return MessageId::CalculatedWithRegularDescendants;
    if (parent->kind == CategoryKind::Root) {
        // Where nothing else is said, the new path meets the last one at its lowest level.
        Ref<Category> other = wanted.drillPath;
        for (Ref<CategoryLink> link; !wanted.drillPath && (link = RootNextDrillRef(parent, link));) other = link->child;
        const Ref<Level> meeting = wanted.level ? wanted.level : DrillLastLevel(other);
        made = DrillCreate(wanted.id, parent, meeting, wanted.sibling);
        if (!made) return session().error;
        return wanted.code.empty() ? MessageId::None : CategorySetCode(made, wanted.code);
    }
    if (parent->kind == CategoryKind::Special) return ProgramError(301);
    if (parent->kind == CategoryKind::Leaf) {
        TRY(changeKind(parent, CategoryKind::Parent));
    }

    Ref<Level> level;
    TRY(findLevel(wanted, level));
    const std::string_view date = dateTemplate(level->dateFunction);
    const std::string code = NormalizeName(wanted.code);
    made = makeCategory({parent, level, wanted.sibling}, date, code, wanted.id);
    if (!made) return session().error;
    if (level->unique && date.empty()) TRY(setSourceValue(made, made->name.view()));
    TRY(inheritShare(made));

    const Ref<Category> below = drillPathBelow(parent);
    for (Ref<DrillMembership> place : membershipsOf.of(level)) {
        const Ref<Category> drillPath = place->drillPath;
        const bool there = drillPath == below || (parent->level && LevelOnDrill(parent->level, drillPath));
        if (there) continue;
        const Ref<Category> above = orphanageFor(level, drillPath);
        TRY(ParentLinkCategory(above, made));
        if (above->statuses || made->statuses) inheritViews(made);
    }
    const Ref<CategoryLink> first = parentsOf.first(made);
    keepSorted(first);
    DiagramObserver::categoryAdded(first);
    noteChanged(made);
    repaintCategories();
    return periodsChanged(made->dimension);
}

}  // namespace

Ref<Category> CategoryCreate(const NewCategory& settings) {
    return madeOrNothing<Category>([&settings](Ref<Category>& made) { return create(settings, made); });
}

}  // namespace engine
