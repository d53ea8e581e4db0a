// Calculation definitions and their sets.
#include "builder/engine/expr/calculationdefinition.h"

#include <algorithm>

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/session/message.h"
#include "builder/modelaccess/categories.h"
#include "builder/modelaccess/dimension.h"
#include "builder/modelaccess/editing.h"
#include "builder/modelaccess/expressions.h"

namespace modelaccess {

using engine::CalculationDefinition;
using engine::Category;
using engine::CategorySet;
using engine::Ref;

// ---- Definitions

template <>
struct EditedKind<LwCalcDef> : StoredOneByOne<CalculationDefinition, Touches::Categories> {
    static const Fields<CalculationSettings> fields;
};

namespace {

using Definitions = FieldMaker<CalculationSettings, CalculationDefinition, NoSettings>;

// Refuses first, builds second: a category set without categories ends the call before the text is
// turned into a calculation. The new calculation is then stored in the definition, and only after
// that applied to the dimension, because the last call gets nothing but the definition and has to
// find the calculation there.
Outcome setExpression(Ref<CalculationDefinition> definition, const std::string& text) {
    // Asked with an empty category, the engine gives the first one of the set, so a null answer
    // means that the set has none.
    for (Ref<CategorySet> set : engine::setsOf.of(definition))
        if (!engine::CategorySetNextCategory(set, {})) return MessageId::CategorySetEmpty;
    Ref<engine::Calculation> calculation;
    TRY(makeCalculation(definition, text, calculation));
    warnOfSuppressed(calculation, definition);
    TRY(engine::CalcDefSetExpVal(definition, calculation));
    return engine::DimensionApplyCalcDef(definition->dimension, definition);
}

}  // namespace

// Each row pairs a field of the settings with the functions that read and store it. The engine
// takes name and group in one call, CalcDefOk, so the setter of either reads the other back from
// the definition and passes it along unchanged. Renaming a grouped definition thus hands over the
// new name and the group flag it already has.
const std::vector<Definitions::Row> EditedKind<LwCalcDef>::fields{
    Definitions::own("Name", &CalculationSettings::name, engine::CalcDefGetName,
                     [](Ref<CalculationDefinition> definition, const std::string& name) {
                         return engine::CalcDefOk(definition, name, engine::CalcDefGroup(definition));
                     }),
    Definitions::description(&CalculationSettings::description),
    Definitions::own("Group", &CalculationSettings::group, engine::CalcDefGroup,
                     [](Ref<CalculationDefinition> definition, bool group) {
                         return engine::CalcDefOk(definition, engine::CalcDefGetName(definition), group);
                     }),
    Definitions::own(
        "ExpressionText", &CalculationSettings::expression,
        [](Ref<CalculationDefinition> definition) { return expressionText(definition); }, setExpression),
};

// Instantiates the members of Edit here, where the specialization of EditedKind above is visible.
// The specialization has to stay ahead of this line.
template class Edit<LwCalcDef>;

// A new calculation starts out as a group; the "Group" field can change that later.
LwCalcDef LwDimension::addCalculation(std::string_view name) const {
    const Ref<engine::Dimension> dimension = recordOf<engine::Dimension>(*this);
    Ref<CalculationDefinition> made;
    operate(
        [&] {
            made = engine::DimensionAddCalcDef(0, dimension);
            // A null from the engine says only that it failed; the reason is in the session's
            // error and has to be returned from there.
            return made ? engine::CalcDefOk(made, name, true) : engine::session().error;
        },
        Touches::Categories);
    return handleOf<LwCalcDef>(made);
}

LwDimension LwCalcDef::dimension() const {
    return handleOf<LwDimension>(recordOf<CalculationDefinition>(*this)->dimension);
}
bool LwCalcDef::canGroup() const {
    return engine::CalcDefCanGroup(recordOf<CalculationDefinition>(*this));
}

LwCategorySet LwCalcDef::addSet(std::string_view label) const {
    const Ref<CalculationDefinition> definition = recordOf<CalculationDefinition>(*this);
    Ref<CategorySet> made;
    operate(
        [&] {
            // The definition is looked up before the operation starts, and the set gets out
            // through the captured reference, since the lambda can return only an outcome.
            made = engine::CalcDefAddCategorySet(definition, label);
            return made ? MessageId::None : engine::session().error;
        },
        Touches::Categories);
    return handleOf<LwCategorySet>(made);
}

// A set counts as unreferenced when the calculation now stored in the definition does not refer to
// it. An expression has to be stored before this call for its sets to be kept.
void LwCalcDef::removeUnreferencedSets() const {
    const Ref<CalculationDefinition> definition = recordOf<CalculationDefinition>(*this);
    const auto removeThem = [&] {
        // Gathered first and removed in a second loop, so that the list of sets does not change
        // while it is being walked.
        std::vector<Ref<CategorySet>> unused;
        for (Ref<CategorySet> set : engine::setsOf.of(definition))
            if (!engine::refersTo(definition->calculation, set)) unused.push_back(set);
        for (const Ref<CategorySet> set : unused) engine::CalcDefRemoveCategorySet(definition, set);
        return MessageId::None;
    };
    operate(removeThem, Touches::Categories);
}

void LwCalcDef::purge() const {
    const Ref<CalculationDefinition> definition = recordOf<CalculationDefinition>(*this);
    operate([&] { return engine::CalcDefPurgeCalculations(definition); }, Touches::Categories);
}

// ---- Sets

template <>
struct EditedKind<LwCategorySet> : StoredOneByOne<CategorySet, Touches::Categories> {
    static const Fields<CategorySetSettings> fields;
};

namespace {

using Sets = FieldMaker<CategorySetSettings, CategorySet, NoSettings>;

// Gives the categories in the order of the set. The vector is a snapshot, which setCategories()
// relies on to remove members while it loops.
std::vector<LwCategory> categoriesOf(Ref<CategorySet> set) {
    std::vector<LwCategory> categories;
    // The walk starts from an empty reference, takes each category as the start for the next, and
    // ends at null.
    for (Ref<Category> category; (category = engine::CategorySetNextCategory(set, category));)
        categories.push_back(handleOf<LwCategory>(category));
    return categories;
}

// A set takes categories only from the dimension that its calculation definition belongs to.
bool canHave(Ref<CategorySet> set, Ref<Category> category) {
    return engine::CategorySetCalcDef(set)->dimension == category->dimension;
}

// Makes the set hold the wanted categories in the wanted order. What is no longer wanted goes
// first, then each wanted one is added and put in its place. From A, B, C to C, A: B is removed, C
// goes to place 0 and A to place 1. An empty list is refused, the same rule that setExpression()
// checks.
Outcome setCategories(Ref<CategorySet> set, const std::vector<LwCategory>& wanted) {
    if (wanted.empty()) return MessageId::CategorySetEmpty;
    for (const LwCategory& old : categoriesOf(set))
        if (std::ranges::find(wanted, old) == wanted.end())
            engine::CategorySetRemoveCategory(set, recordOf<Category>(old));
    unsigned place = 0;
    for (const LwCategory& each : wanted) {
        const Ref<Category> category = recordOf<Category>(each);
        if (!canHave(set, category)) return MessageId::OnlyWithinDimension;
        engine::CategorySetAddCategory(set, category);
        // Places are given from the front, so a later category does not push away those already
        // placed.
        engine::CategorySetMoveCategory(set, category, place++);
    }
    return MessageId::None;
}

}  // namespace

const std::vector<Sets::Row> EditedKind<LwCategorySet>::fields{
    Sets::own("Label", &CategorySetSettings::label, engine::CategorySetGetLabel,
              [](Ref<CategorySet> set, const std::string& label) { engine::CategorySetSetLabel(set, label); }),
    Sets::description(&CategorySetSettings::description),
    Sets::own("", &CategorySetSettings::categories, categoriesOf, setCategories),
};

template class Edit<LwCategorySet>;

LwCalcDef LwCategorySet::calculation() const {
    return handleOf<LwCalcDef>(engine::CategorySetCalcDef(recordOf<CategorySet>(*this)));
}

namespace {

// The shared path of the three edits below. The dimension is checked before the operation begins,
// so a foreign category raises without anything having been changed.
void withMember(const LwCategorySet& set, const LwCategory& member,
                const std::function<void(Ref<CategorySet>, Ref<Category>)>& change) {
    const Ref<CategorySet> record = recordOf<CategorySet>(set);
    const Ref<Category> category = recordOf<Category>(member);
    if (!canHave(record, category)) raise(MessageId::OnlyWithinDimension);
    // The function type returns void, which drops whatever the engine's function gives back; the
    // operation itself reports no error.
    operate([&] { return change(record, category), MessageId::None; }, Touches::Categories);
}

}  // namespace

void LwCategorySet::addCategory(const LwCategory& category) const {
    withMember(*this, category, engine::CategorySetAddCategory);
}
void LwCategorySet::removeCategory(const LwCategory& category) const {
    withMember(*this, category, engine::CategorySetRemoveCategory);
}
void LwCategorySet::moveCategory(const LwCategory& category, std::size_t place) const {
    // The change takes only set and member, so the place travels in the capture.
    withMember(*this, category, [place](Ref<CategorySet> set, Ref<Category> member) {
        engine::CategorySetMoveCategory(set, member, static_cast<unsigned>(place));
    });
}

}  // namespace modelaccess
