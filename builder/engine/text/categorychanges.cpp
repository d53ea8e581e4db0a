// Takes over what the text of a model says of a category.
#include <algorithm>

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/expr/calculationdefinition.h"
#include "builder/engine/text/categorytext.h"
#include "platform/result.h"

namespace engine {
namespace {

// What no function of the categories sets; nothing follows from it.
void applyMarks(Ref<Category> category, const CategoryText& text) {
    // A day of 0 means that none was told, both here and for the date below, and leaves the
    // present one as it is.
    const std::uint16_t lastUse = text.lastUse == 0 ? category->lastUse : dayNumber(text.lastUse);
    // Compares everything first, so that a category to which the text brings nothing new isn't
    // opened for editing.
    const CategoryFlags& flags = category->flags;
    if (category->lastUse == lastUse && flags.splitWeek == text.splitWeek && flags.truncated == text.truncated &&
        flags.blanks == text.blanks && (text.date == 0 || category->date == text.date))
        return;
    Category& fields = edit(category);
    fields.lastUse = lastUse;
    fields.flags.splitWeek = text.splitWeek;
    fields.flags.truncated = text.truncated;
    fields.flags.blanks = text.blanks;
    if (text.date != 0) fields.date = text.date;
}

// Whose values a category shows: a special one, or one above it.
bool canShare(Ref<Category> category, Ref<Category> with) {
    // An empty target or one of another dimension fails at once. A category above this one is good
    // without asking further; for others CategoryEditShareCategory decides.
    return with && with->dimension == category->dimension &&
           (CategoryIsDescendentOf(category, with) ||
            CategoryEditShareCategory(category, category->dimension, with) == MessageId::None);
}

// The user decides whether the model can do without one that isn't there.
void shareLater(Reader& reader, Ref<Category> category, const Reference& with) {
    // The target may be told further on in the text, so it is looked up only when the postponed
    // steps run. Category and reference are captured by value because the text they came from is
    // gone by then.
    reader.later([&reader, category, with]() -> Outcome {
        // The category may have been removed since, in which case there is nothing left to share.
        if (!isA<Category>(category.number)) return MessageId::None;
        // By now the context may stand in another dimension, while the reference is meant within
        // that of the category.
        reader.context.dimension = category->dimension;
        const Ref<Category> target = reader.find<Category>(with, Target::Category);
        if (canShare(category, target)) return setShare(category, target->id);
        // A reference without a name is shown by its id, for example as 107.
        const std::string name = with.name.empty() ? std::to_string(with.id) : with.name;
        // With Yes the category goes without its share and the rest carries on; any other answer
        // returns the message as an error.
        if (Message_PutMessage({MessageId::ShareNotInDimension, name}, category, Answer::No) == Answer::Yes)
            return MessageId::None;
        return Outcome(MessageId::ShareNotInDimension, name);
    });
}

void applyShare(Reader& reader, Ref<Category> category, const CategoryText& text) {
    // No reference told means nothing to do. A share the category already has isn't taken away
    // here.
    if (!text.shared.id && text.shared.name.empty()) return;
    shareLater(reader, category, text.shared);
}

void applyOrders(Reader& reader, Ref<Category> category, const CategoryText& text) {
    // The value is copied into the callback, since the drill path may be bound only after the text
    // is gone.
    for (const OrderValue& order : text.orders)
        reader.bind(order.drillPath, Target::DrillPath, [category, value = order.value](Ref<Object> drillPath) {
            CategorySetOrderValue(category, as<Category>(drillPath), value);
            return MessageId::None;
        });
}

// What it is worked out from, and the definition that made it, may come later.
void applyCalculation(Reader& reader, Ref<Category> category, CategoryText& text) {
    // Takes two steps: binding finds the definition, and the postponed part then builds the
    // calculation, when the categories it refers to have been read as well. Expression and format
    // are copied for that reason.
    if (!text.expression.given) return;
    text.expression.owner = ObjectType::Category;
    reader.bind(text.definition, Target::CalculationDefinition,
                [&reader, category, expression = text.expression, format = text.format](Ref<Object> found) {
                    reader.later([&reader, category, expression, format, found]() -> Outcome {
                        // The calculation is built and checked within the dimension of the
                        // category. The context is put back before the result is set, so that this
                        // detour doesn't show in the steps that follow.
                        const TextContext before = reader.context;
                        reader.context.dimension = category->dimension;
                        const Ref<CalculationDefinition> definition = as<CalculationDefinition>(found);
                        const Ref<Calculation> calculation = makeCalculation(reader, expression);
                        checkCalculation(reader, calculation, ObjectType::Category, CategoryGetCode(category));
                        reader.context = before;
                        // Asked before CategorySetExpVal is handed the new definition, so that the
                        // comparison below is with the former container. The category is added
                        // only to a definition it didn't belong to.
                        const Ref<CalculationDefinition> owner = CategoryContainer(category);
                        TRY(CategorySetExpVal(category, definition, calculation, false));
                        // A format is of use only to a category that has a calculation.
                        if (calculation) CategoryCalculatedSetFormat(category, format);
                        if (definition && definition != owner) CalcDefAddCategory(definition, category);
                        return MessageId::None;
                    });
                    return MessageId::None;
                });
}

// One that is given again keeps no members but these and those that relative time finds.
void applyMembers(Reader& reader, Ref<Category> special, const CategoryText& text, StatementForm form) {
    // Only Make takes members away, and not from a category of relative time, whose members aren't
    // all told by the text. The other forms just add.
    const bool onlyThese = form == StatementForm::Make && !relativeTimeOf(special);
    reader.bindAll(text.members, Target::Category,
                   [special, onlyThese](const std::vector<Ref<Object>>& members) -> Outcome {
                       // The ones to remove are collected first, because removing them changes the
                       // list of children. Children that CategoryPrimary turns down stay where
                       // they are.
                       std::vector<Ref<Category>> left;
                       for (Ref<CategoryLink> link : childrenOf.of(special->part))
                           if (onlyThese && CategoryPrimary(link->child) &&
                               std::ranges::find(members, link->child) == members.end())
                               left.push_back(link->child);
                       for (const Ref<Category> category : left) SpecialRemovePrimary(special, category);
                       for (const Ref<Object> member : members) {
                           const Ref<Category> category = as<Category>(member);
                           // A member that is missing or lies in another dimension ends the
                           // linking; members linked before it stay.
                           if (!category || category->dimension != special->dimension) return MessageId::SilentCancel;
                           // A member told twice, or one that was there before, gets no second
                           // link.
                           if (findLink(special, category)) continue;
                           TRY(SpecialLinkPrimary(special, category));
                       }
                       return MessageId::None;
                   });
}

void applyDrillPath(Reader& reader, Ref<Category> path, const CategoryText& text) {
    // Nobody filters a path alone, but the root of its sub-dimension, or a special that it is a member of. That one
    // may have left what lies below the path since, which tells itself how it is.
    if (text.inclusion == Inclusion::Filtered)
        reader.later([path] {
            if (isA<Category>(path.number))
                edit(path).flags.inclusion = static_cast<std::uint32_t>(Inclusion::Filtered);
            return MessageId::None;
        });
    DrillSetWeekSpan(path, text.partialWeek);
    DrillSetWeekAdd(path, text.extraWeek);
    // The text counts the weekdays from 1 and the path from 0, so a 1 is stored as 0.
    // categoryTextOf adds the 1 again.
    DrillSetWeekStart(path, static_cast<std::uint8_t>(text.weekBegins - 1));
    // A 0 means that no day was told and leaves the start of the year alone.
    if (text.yearBegins != 0) DrillSetYearStartDay(path, text.yearBegins);
    // This only makes a path the primary one. A text that says nothing, or no, changes nothing
    // here.
    if (text.primaryDrill) reader.check(DrillSetPrimary(path));
    // The user may show the value of a further path although something below it is hidden.
    if (text.valueShown)
        reader.later([path] {
            if (isA<Category>(path.number) && path->flags.hideValue && !DrillPrimary(path))
                edit(path).flags.hideValue = 0;
            return MessageId::None;
        });
}

// The same period of the one before: so many periods back, or in the last period of a higher level.
void renewPeriods(CategoryText& text) {
    // Turns the two older properties into today's offsets. One period back in the level "Year"
    // gives a target offset of -1 within the same year; the level without a number gives a target
    // offset of 0 and a context offset of -1, the year before. With only a number, 3 periods back
    // gives -3. With neither, the time settings stay as read.
    if (!text.priorLevel.empty()) {
        const std::int16_t back = text.periodsBack.value_or(0);
        text.time.targetOffset = static_cast<std::int16_t>(-back);
        text.time.contextOffset = back == 0 ? -1 : 0;
        text.time.contextLevel = text.priorLevel;
    } else if (text.periodsBack) {
        text.time.targetOffset = static_cast<std::int16_t>(-*text.periodsBack);
    }
}

void applySpecial(Reader& reader, Ref<Category> category, CategoryText& text, StatementForm form) {
    // Has to run before the time settings are copied below, or the older properties would be lost.
    renewPeriods(text);
    // Starts from the present settings and replaces what the text carries, so that the others pass
    // through unchanged.
    SpecialSettings special = specialSettings(category);
    special.code = text.code;
    special.label = text.label;
    special.description = text.description;
    special.inclusion = text.inclusion;
    special.rollup = text.rollup;
    special.reverseSign = text.reverseSign;
    special.time = text.time;
    // The drill path is needed at once, unlike members and shares, because SpecialOk takes all the
    // settings together.
    if (text.dateDrill.id || !text.dateDrill.name.empty())
        special.time.drillPath = reader.need<Category>(text.dateDrill, Target::DrillPath);
    reader.check(SpecialOk(category, special));
    CategorySetTag(category, text.shortName);
    CategorySetHideValue(category, text.hideValue);
    // Members come last, as they are linked to a category whose settings already stand.
    applyMembers(reader, category, text, form);
}

}  // namespace

void applyCategoryText(Reader& reader, Ref<Category> category, CategoryText& text, StatementForm form) {
    // Sets what belongs to the category alone first, and then what points to others, most of which
    // is bound or postponed. The share in the text is the present one on Update and none
    // otherwise; a share that the text tells travels in text.shared and is set by shareLater.
    text.share = ObjectUniqueId(CategoryShare(category));
    if (form != StatementForm::Update) text.share = 0;
    // A text without a code keeps the name the category already has, instead of emptying it.
    if (text.code.empty()) text.code = category->name.str();
    if (category->kind == CategoryKind::Special) {
        applySpecial(reader, category, text, form);
    } else {
        if (text.kind == CategoryKind::Drill && text.label.empty() && !text.labelGiven)
            text.label = category->label.str();
        reader.check(CategoryUpdate(category, text));
        // An empty description is passed on only if the category has side data, where an old
        // description may have to be cleared.
        if (!text.description.empty() || category->flags.hasSideData) setDescription(category, text.description);
    }
    applyMarks(category, text);
    applyShare(reader, category, text);
    if (category->kind == CategoryKind::Drill) applyDrillPath(reader, category, text);
    if (!text.orders.empty()) applyOrders(reader, category, text);
    applyCalculation(reader, category, text);
    // Marks the category as the one under its parent that takes the orphans by key. The mark is
    // only set here: a text without it doesn't take it away, and a category without a parent is
    // passed over.
    if (const Ref<Category> parent = CategoryParent(category);
        parent && text.keyOrphanage && !category->flags.keyOrphanage) {
        ParentSetKeyOrphanage(parent, category);
        edit(category).flags.keyOrphanage = 1;
    }
    // Makes the category the current period of its dimension if it isn't yet. A text without the
    // mark leaves the current period alone, even if it is this category.
    if (text.current && category->dimension->currentPeriod != category)
        reader.check(DimensionSetCurrentPeriod(category->dimension, category));
}

}  // namespace engine
