// What categories are, and where they go.
#include "builder/modelaccess/categories.h"

#include <algorithm>

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/drillpath.h"
#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/tree.h"
#include "builder/engine/expr/calculationdefinition.h"
#include "builder/engine/model/cube.h"
#include "builder/modelaccess/dimension.h"
#include "builder/modelaccess/operation.h"

namespace modelaccess {

using engine::Category;
using engine::Ref;

// ---- What a category is

LwDimension LwCategory::dimension() const {
    return handleOf<LwDimension>(recordOf<Category>(*this)->dimension);
}
LwLevel LwCategory::level() const {
    return handleOf<LwLevel>(recordOf<Category>(*this)->level);
}
LwCalcDef LwCategory::calculation() const {
    // The calculation handle stands for the category's container, not for the category itself.
    // setExpression() in category.cpp passes the same container to the engine with a new
    // calculation.
    return handleOf<LwCalcDef>(engine::CategoryContainer(recordOf<Category>(*this)));
}
CategoryKind LwCategory::categoryKind() const {
    return recordOf<Category>(*this)->kind;
}
bool LwCategory::isCalculated() const {
    return engine::CategoryIsCalculated(recordOf<Category>(*this));
}
bool LwCategory::canChangeCalculation() const {
    return engine::CategoryCanChangeCalculation(recordOf<Category>(*this));
}
bool LwCategory::isSpecial() const {
    // Asks whether the category is not primary, without looking at its kind. move() below decides
    // with the same engine test how a category gets linked.
    return !engine::CategoryPrimary(recordOf<Category>(*this));
}
bool LwCategory::isRelativeTime() const {
    // Compares by the order of the enumerators: whatever comes after None counts as relative time,
    // so None has to stay below the real aggregates.
    return engine::SpecialAggregate(recordOf<Category>(*this)) > TimeAggregate::None;
}
Outcome LwCategory::canCalculate() const {
    return engine::CategoryCanChangeCalculated(recordOf<Category>(*this));
}
unsigned LwCategory::depth() const {
    return engine::CategoryDistance(recordOf<Category>(*this));
}
unsigned LwCategory::depth(const LwDrillDown& drillDown) const {
    // A drill path is a category record in the engine too, so both handles resolve to the same
    // record type.
    return engine::CategoryDepth(recordOf<Category>(*this), recordOf<Category>(drillDown));
}
bool LwCategory::isSuppressed() const {
    return engine::CategorySuppressed(recordOf<Category>(*this));
}
bool LwCategory::isFiltered() const {
    return engine::CategoryClipped(recordOf<Category>(*this));
}
std::uint32_t LwCategory::lastUse() const {
    return engine::CategoryLastUsedDate(recordOf<Category>(*this));
}

// ---- Places

void LwCategory::moveToLevel(const LwLevel& level) const {
    const Ref<Category> category = recordOf<Category>(*this);
    const Ref<engine::Level> target = recordOf<engine::Level>(level);
    operate(
        [&] {
            // This engine call reports through its last parameter, while operate() expects the
            // result as the return value of the lambda.
            Outcome error{};
            engine::CategoryChangeLevel(category, target, error);
            return error;
        },
        Touches::Categories);
}

namespace {

// Handles a category that isn't primary and gets a new parent. Below a root, RootLinkSpecial does
// the whole move; below a special category, the new link and the end of the old one are two steps;
// any other kind of parent is refused. The old parent is read first, because after linking it
// could no longer be told from the new one.
Outcome moveSpecial(Ref<Category> special, Ref<Category> parent, Ref<Category> before) {
    const Ref<Category> old = engine::CategoryParent(special);
    Outcome error = MessageId::None;
    if (parent->kind == CategoryKind::Root) {
        engine::RootLinkSpecial(parent, special, before, error);
        return error;
    }
    if (parent->kind != CategoryKind::Special) return MessageId::OperationNotAllowed;
    error = engine::SpecialLinkSpecial(special, parent, before);
    // The old link goes only once the new one stands. If linking is refused, the category keeps
    // its former parent.
    if (error == MessageId::None) engine::CategoryUnlinkParent(special, old);
    return error;
}

// Picks the engine call from two questions: is `parent` already a parent of the category, and are
// the two primary? A special category under a new parent goes to moveSpecial(). A primary one
// under a new special parent becomes its member through SpecialLinkPrimary. What remains, a new
// position under the same parent or a primary category under another primary one, goes to
// CategoryMoveWithinLevel.
Outcome move(Ref<Category> category, Ref<Category> parent, Ref<Category> before) {
    // `before` may be empty, and is compared only when it is given.
    if (parent->dimension != category->dimension || (before && before->dimension != category->dimension))
        return MessageId::OnlyWithinDimension;
    // An existing link to this parent means that only the position changes, so neither of the
    // linking branches may run.
    const bool stays = engine::CategoryFindMomRef(category, parent) != Ref<engine::CategoryLink>();
    if (!stays && !engine::CategoryPrimary(category)) return moveSpecial(category, parent, before);
    if (!stays && !engine::CategoryPrimary(parent)) return engine::SpecialLinkPrimary(parent, category, before);
    return engine::CategoryMoveWithinLevel(category, parent, before);
}

}  // namespace

void LwCategory::moveBelow(const LwCategory& parent, const LwCategory& before) const {
    // Only `before` may be an empty handle, which recordOrNone turns into an empty reference.
    const Ref<Category> category = recordOf<Category>(*this), target = recordOf<Category>(parent),
                        next = recordOrNone<Category>(before);
    operate([&] { return move(category, target, next); }, Touches::Categories);
}
Outcome LwCategory::canMoveBelow(const LwCategory& parent) const {
    return engine::CategoryCanMove(recordOf<Category>(*this), recordOf<Category>(parent));
}

void LwCategory::connect(const LwCategory& other) const {
    connect(other, {});
}
void LwCategory::connect(const LwCategory& other, const LwDrillDown& drillDown) const {
    const Ref<Category> category = recordOf<Category>(*this), target = recordOf<Category>(other),
                        path = recordOrNone<Category>(drillDown);
    operate([&] { return engine::CategoryConnectCategory(category, target, path); }, Touches::Categories);
}

void LwCategory::removeMember(const LwCategory& member) const {
    const Ref<Category> special = recordOf<Category>(*this), category = recordOf<Category>(member);
    // The comma makes None the result of the lambda, so operate() gets a success as soon as the
    // call returns.
    operate([&] { return engine::SpecialRemovePrimary(special, category), MessageId::None; }, Touches::Categories);
}
void LwCategory::moveMember(const LwCategory& member, const LwCategory& to, const LwCategory& before) const {
    const Ref<Category> special = recordOf<Category>(*this), category = recordOf<Category>(member),
                        target = recordOf<Category>(to), next = recordOrNone<Category>(before);
    // The engine wants the target ahead of the moved category, the reverse of this method's
    // parameters. All are category references, so the compiler wouldn't notice a swap.
    operate([&] { return engine::SpecialMovePrimary(special, target, category, next); }, Touches::Categories);
}

// ---- States

namespace {

// Runs a change of state, after a check with `question` if `asks` is set. The check is part of the
// operation, and its refusal becomes the operation's outcome without `change` having run.
void setState(bool asks, MessageId question, const std::function<Outcome()>& change) {
    const auto whole = [&] {
        const Outcome refused = asks ? engine::ApplicationCheckIncremental(question) : MessageId::None;
        return refused == MessageId::None ? change() : refused;
    };
    operate(whole, Touches::Categories);
}

}  // namespace

void LwCategory::setSuppressed(bool on) const {
    const Ref<Category> category = recordOf<Category>(*this);
    // The check is made only for a real switch to suppressed. Switching off, or switching on what
    // is already on, goes straight to the engine; setFiltered() follows the same rule.
    setState(on && !isSuppressed(), MessageId::MayInvalidateSuppressCategory,
             [&] { return engine::CategorySetSuppressed(category, on); });
}
void LwCategory::setFiltered(bool on) const {
    const Ref<Category> category = recordOf<Category>(*this);
    setState(on && !isFiltered(), MessageId::MayInvalidateFilterCategory,
             [&] { return engine::CategorySetClipped(category, on); });
}

namespace {

template <auto change>
void changeKind(const LwCategory& handle) {
    const Ref<Category> category = recordOf<Category>(handle);
    // These engine functions only say whether they succeeded. The reason for a failure is in the
    // session, and is read right after the call.
    operate([&] { return change(category) ? MessageId::None : engine::session().error; }, Touches::Categories);
}

}  // namespace

// Levels that a cube group uses, and those where drill paths meet, have to stay in the dimension itself.
bool LwCategory::canChangeSubdimension() const {
    const Ref<Category> category = recordOf<Category>(*this);
    // A root other than the dimension's own is a subdimension that can be turned back; the
    // dimension's own root has to stay one.
    if (category->kind == CategoryKind::Root) return category != engine::DimensionRoot(category->dimension);
    if (!category->level || category->flags.calculated || !engine::CategoryIsKeyKid(category)) return false;
    std::vector<Ref<engine::Level>> below;
    // Collects the levels beneath the category's own, which is left out. With Year, Month and Day
    // in a row, a category of Month yields just Day: a cube group with Day as its detail level
    // prevents the change, one that uses only Month doesn't. The loop ends at the empty reference,
    // so a group's unset level never matches.
    for (Ref<engine::Level> level = category->level->next; level; level = level->next) below.push_back(level);
    const auto isBelow = [&](Ref<engine::Level> level) { return std::ranges::find(below, level) != below.end(); };
    if (std::ranges::any_of(below, engine::LevelJoiningLevel)) return false;
    // An empty reference asks for the first group, and an empty result ends the loop. A group's
    // groupLevel counts only if the group is partitioned by time.
    for (Ref<engine::CubeGroup> group; (group = engine::BorgNextBorg(group));)
        if (group->mainDimension == category->dimension &&
            (isBelow(group->summaryLevel) || isBelow(group->detailLevel) ||
             (group->timePartitioned && isBelow(group->groupLevel))))
            return false;
    return true;
}
void LwCategory::makeSubdimension() const {
    changeKind<engine::CategoryChangeToRoot>(*this);
}
void LwCategory::endSubdimension() const {
    changeKind<engine::RootChangeToCategory>(*this);
}

}  // namespace modelaccess
