// What categories are, and where they go.
#include "builder/modelaccess/categories.h"

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/drillpath.h"
#include "builder/engine/dimension/special.h"
#include "builder/engine/expr/calculationdefinition.h"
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
    return !engine::CategoryPrimary(recordOf<Category>(*this));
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
            MessageId error{};
            engine::CategoryChangeLevel(category, target, error);
            return error;
        },
        Touches::Categories);
}
void LwCategory::moveBelow(const LwCategory& parent, const LwCategory& before) const {
    const Ref<Category> category = recordOf<Category>(*this), target = recordOf<Category>(parent),
                        next = recordOrNone<Category>(before);
    operate([&] { return engine::CategoryMoveWithinLevel(category, target, next); }, Touches::Categories);
}
MessageId LwCategory::canMoveBelow(const LwCategory& parent) const {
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
    operate([&] { return engine::SpecialRemovePrimary(special, category), MessageId::None; }, Touches::Categories);
}
void LwCategory::moveMember(const LwCategory& member, const LwCategory& to, const LwCategory& before) const {
    const Ref<Category> special = recordOf<Category>(*this), category = recordOf<Category>(member),
                        target = recordOf<Category>(to), next = recordOrNone<Category>(before);
    operate([&] { return engine::SpecialMovePrimary(special, target, category, next); }, Touches::Categories);
}

// ---- States

void LwCategory::setSuppressed(bool on) const {
    const Ref<Category> category = recordOf<Category>(*this);
    operate([&] { return engine::CategorySetSuppressed(category, on); }, Touches::Categories);
}
void LwCategory::setFiltered(bool on) const {
    const Ref<Category> category = recordOf<Category>(*this);
    operate([&] { return engine::CategorySetClipped(category, on); }, Touches::Categories);
}

namespace {

template <auto change>
void changeKind(const LwCategory& handle) {
    const Ref<Category> category = recordOf<Category>(handle);
    operate([&] { return change(category) ? MessageId::None : engine::session().error; }, Touches::Categories);
}

}  // namespace

void LwCategory::makeSubdimension() const {
    changeKind<engine::CategoryChangeToRoot>(*this);
}
void LwCategory::endSubdimension() const {
    changeKind<engine::RootChangeToCategory>(*this);
}

}  // namespace modelaccess
