// Categories: their fields, which calculated and special ones share, and how they are made.
#include "builder/modelaccess/category.h"

#include <algorithm>

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/relativetime.h"
#include "builder/engine/session/message.h"
#include "builder/modelaccess/categories.h"
#include "builder/modelaccess/editing.h"
#include "builder/modelaccess/expressions.h"
#include "builder/modelaccess/valueformat.h"

namespace modelaccess {

// What an edit of a category works on between reading and writing: the general settings, and the
// rollup and relative time that matter to special categories only. readStored() fills it, the rows
// of the field table below move values between it and the public CategorySettings, and
// writeStored() gives it back to the engine. Expression, format, orders and view statuses aren't
// in it; their rows go to the category directly.
struct StoredCategory {
    engine::CategorySettings category{};
    bool rollup = true;
    engine::RelativeTimeSettings time{};
};

// Reads all three parts whatever the kind of the category; writeStored() sorts out which of them
// apply.
static StoredCategory readStored(engine::Ref<engine::Category> category) {
    return {.category = engine::categorySettings(category),
            .rollup = engine::SpecialRollup(category),
            .time = engine::relativeTimeSettings(category)};
}
// A special category is written twice, first through SpecialOk and then, like the others, through
// CategoryOk. If SpecialOk refuses, CategoryOk isn't reached. For other kinds, rollup and relative
// time are dropped.
static Outcome writeStored(engine::Ref<engine::Category> category, const StoredCategory& settings) {
    if (CategoryType(category) == CategoryKind::Special) {
        // Starts from the current settings, so that whatever isn't overwritten below keeps its
        // value.
        engine::SpecialSettings special = engine::specialSettings(category);
        special.code = settings.category.code;
        special.label = settings.category.label;
        special.share = settings.category.share;
        special.inclusion = settings.category.inclusion;
        special.reverseSign = settings.category.reverseSign;
        special.rollup = settings.rollup;
        special.time = settings.time;
        TRY(engine::SpecialOk(category, special));
    }
    return engine::CategoryOk(category, settings.category);
}

template <>
struct EditedKind<LwCategory> : StoredWith<readStored, writeStored, Touches::Categories> {
    static const Fields<CategorySettings> fields;
    static constexpr bool keepsDefaults = true;
};

namespace {

using engine::Category;
using engine::Ref;
using Kind = EditedKind<LwCategory>;
using Stored = Kind::Stored;
using S = CategorySettings;
using T = RelativeTime;
using Maker = FieldMaker<S, Category, Stored>;
using Row = Maker::Row;

// Leads from Stored through its general settings to one of their members, so that rows can name a
// nested place as a single one.
constexpr auto category(auto engine::CategorySettings::*place) {
    return at(&Stored::category, place);
}

// ---- Texts

Row label() {
    Row row = Maker::field("Label", &S::label, category(&engine::CategorySettings::label));
    // Only storing differs from a plain field: a placeholder shown in place of a missing label
    // must not become the real label.
    row.store = [](Stored& to, Ref<Category>, const S& settings) {
        to.category.label = labelToStore(settings.label);
        return MessageId::None;
    };
    return row;
}

Row shares() {
    Row row = Maker::bare("", &S::shares);
    // The engine keeps the shared category as a unique id, the public settings as a handle. Read
    // and store translate between the two, and an empty handle is stored as the id of an empty
    // reference.
    row.read = [](S& settings, Ref<Category>, const Stored& from) {
        settings.shares = LwCategory(Record::handle(engine::UniqueObject(from.category.share)));
    };
    row.store = [](Stored& to, Ref<Category>, const S& settings) {
        to.category.share = engine::ObjectUniqueId(recordOrNone<Category>(settings.shares));
        return MessageId::None;
    };
    return row;
}

// ---- Calculations

// Without a format of its own a calculated category gets the one that fits its calculation.
Outcome setFormat(Ref<Category> category, const S& settings) {
    // An empty text with 0 decimals counts as no choice, and the calculation supplies the format.
    // An empty text with 2 decimals is a choice and is stored as given. Without a calculation
    // there is nothing to derive a format from, so the settings are stored even when they are
    // empty.
    const Ref<engine::Calculation> calculation = engine::CategoryExpVal(category);
    const bool chosen = !settings.format.empty() || settings.formatDecimals != 0 || !calculation;
    engine::CategoryCalculatedSetFormat(category, chosen ? storedFormat({settings.format, settings.formatDecimals})
                                                         : engine::CalculationGetDefaultFormat(calculation));
    return MessageId::None;
}

// Builds the calculation from the text and puts it into the category's container. A text that
// yields no calculation is refused if the category has one, so an expression can be replaced this
// way but not removed.
Outcome setExpression(Ref<Category> category, const S& settings) {
    Ref<engine::Calculation> calculation;
    TRY(makeCalculation(category, settings.expression, calculation));
    if (!calculation && engine::CategoryExpVal(category)) {
        return Outcome(MessageId::CalculationDefinitionInvalid, engine::CategoryGetLabelOrCode(category));
    }
    // Only a message: the expression is set even if it names a suppressed category.
    warnOfSuppressed(calculation, category);
    const Outcome error = engine::CategorySetExpVal(category, engine::CategoryContainer(category), calculation);
    // The format comes last, because setFormat() looks up the category's calculation and has to
    // find the new one.
    return error == MessageId::None ? setFormat(category, settings) : error;
}

Row expression() {
    Row row = Maker::bare("ExpressionText", &S::expression);
    row.read = [](S& settings, Ref<Category> category, const Stored&) {
        settings.expression = expressionText(category);
    };
    // Set as writeAfter instead of store, since the expression has no place in Stored and is
    // written to the category itself.
    row.writeAfter = setExpression;
    return row;
}

// Makes the row for one half of the format, its text or its decimals. Both rows write with
// setFormat(), which takes both halves from the settings, so writing twice gives the same result.
template <class Place>
Row format(std::string_view name, Place place, auto ValueFormat::*part) {
    Row row = Maker::bare(name, place);
    row.read = [=](S& settings, Ref<Category> category, const Stored&) {
        settings.*place = readFormat(engine::CategoryCalculatedGetFormat(category)).*part;
    };
    row.writeAfter = setFormat;
    return row;
}

// ---- Its places: on each drill path, and in the views

std::vector<CategoryOrder> ordersOf(Ref<Category> category) {
    // One entry for each drill path of the category's level, with the order value that the
    // category has there. A category without a level has none.
    std::vector<CategoryOrder> orders;
    if (!category->level) return orders;
    for (Ref<Category> path; (path = engine::LevelNextDrill(category->level, path));)
        orders.push_back({handleOf<LwDrillDown>(path), engine::CategoryGetOrderValue(category, path)});
    return orders;
}

// Changes only the paths named in `wanted`; the others keep their values. With 5 on path A and 7
// on path B, a list with just B at 9 leads to a single write. A path that doesn't run through the
// category's level gives ObjectNotFound.
Outcome setOrders(Ref<Category> category, const std::vector<CategoryOrder>& wanted) {
    const std::vector<CategoryOrder> before = ordersOf(category);
    for (const CategoryOrder& order : wanted) {
        const auto old = std::ranges::find(before, order.drillDown, &CategoryOrder::drillDown);
        if (old == before.end()) return MessageId::ObjectNotFound;
        if (old->value != order.value)
            engine::CategorySetOrderValue(category, recordOf<Category>(order.drillDown), order.value);
    }
    return MessageId::None;
}

// Sets the statuses one by one and stops at the first refusal. The field always reads as an empty
// list, so `wanted` holds what the caller put there, and views that it doesn't name stay
// untouched.
Outcome setStatuses(Ref<Category> category, const std::vector<CategoryStatus>& wanted) {
    for (const CategoryStatus& status : wanted)
        TRY(setViewStatus(recordOf<engine::View>(status.view), category, status.status));
    return MessageId::None;
}

// ---- Relative times. The engine takes the names of levels.

std::string nameOf(const LwLevel& level) {
    return level ? engine::LevelGetQualifiedName(recordOf<engine::Level>(level)) : std::string();
}

// Shared by all rows of relative time. It replaces the whole of to.time from the settings, so it
// doesn't matter which row calls it or how often.
Outcome storeTime(Stored& to, Ref<Category>, const S& settings) {
    const RelativeTime& time = settings.relativeTime;
    // Depends on the order of the enumerators: only aggregates after ToDateGroup keep their number
    // of running periods, for the others 0 is stored.
    const bool runs = time.aggregate > TimeAggregate::ToDateGroup;
    using Offset = decltype(to.time.targetOffset);
    // The casts below would cut off larger values without notice: an offset of 40000 would turn
    // into -25536 in 16 bits. Running periods are checked even where 0 will be stored.
    if (!std::in_range<Offset>(time.targetOffset) || !std::in_range<Offset>(time.contextOffset) ||
        !std::in_range<decltype(to.time.runningPeriods)>(time.runningPeriods))
        return MessageId::OperationNotAllowed;
    // A to-date aggregate without a level covers all time. The engine learns this from the AllTime
    // text in place of a level name; with other aggregates a missing level is stored as an empty
    // name.
    const bool allTime = time.aggregate == TimeAggregate::ToDate && !time.toDateLevel;
    to.time = {.aggregate = time.aggregate,
               .runningPeriods = static_cast<std::uint16_t>(runs ? time.runningPeriods : 0),
               .targetOffset = static_cast<std::int16_t>(time.targetOffset),
               .contextOffset = static_cast<std::int16_t>(time.contextOffset),
               .targetLevel = nameOf(time.targetLevel),
               .toDateLevel = allTime ? language::LoadStringT(MessageId::AllTime) : nameOf(time.toDateLevel),
               .contextLevel = nameOf(time.contextLevel),
               .drillPath = recordOrNone<Category>(time.drillDown)};
    return MessageId::None;
}

// A row for one part of the relative time. It reads its part with an engine function of its own,
// but stores through storeTime(), which writes all parts together.
template <class Part, class Read>
Row time(std::string_view name, Part T::*part, Read read) {
    Row row = Maker::bare(name, at(&S::relativeTime, part));
    row.read = [=](S& settings, Ref<Category> category, const Stored&) {
        convert(settings.relativeTime.*part, read(category));
    };
    row.store = storeTime;
    return row;
}

// Scripts know the levels by their names, and what stands for no level by a text.
Row timeLevel(std::string_view name, LwLevel T::*part, Ref<engine::Level> (*read)(Ref<Category>), MessageId none) {
    Row row = time(name, part, read);
    // Without an aggregate the text is empty. With one, a missing level shows as the word passed
    // in `none`, so ToDateLevel gives the AllTime text where TargetLevel gives the
    // BlankSubstituteShown one.
    row.get = [=](const S& settings) -> Value {
        const RelativeTime& time = settings.relativeTime;
        if (time.aggregate == TimeAggregate::None) return std::string();
        return time.*part ? nameOf(time.*part) : language::LoadStringT(none);
    };
    // The way back from text to level. Empty text and each of the three words mean no level,
    // whichever of these fields is being set.
    row.named = [](const std::string& text, const LwObject& near) -> Value {
        for (const MessageId word : {MessageId::BlankSubstituteShown, MessageId::AllTime, MessageId::Life})
            if (text.empty() || text == language::LoadStringT(word)) return {};
        // `near` may be a category or the dimension itself; either way the name is looked up in
        // that one dimension.
        const Ref<engine::Object> owner = Record::of(near);
        const Ref<Category> category = engine::as<Category>(owner);
        const Ref<engine::Dimension> dimension = category ? category->dimension : engine::as<engine::Dimension>(owner);
        const Ref<engine::Level> level = engine::DimensionFindLevelByName(dimension, text);
        // An unknown name must raise, since an empty result would pass for no level.
        if (!level) raise(MessageId::ObjectNotFound);
        return Record::handle(level);
    };
    return row;
}

}  // namespace

// Connects each public setting with its place in Stored or with functions of its own. A new part
// of relative time needs a row here and also a member in storeTime(), which builds the settings
// anew and would otherwise reset it. A new field of special categories has to be copied in
// writeStored() too.
const std::vector<Row> Kind::fields{
    label(),
    Maker::description(&S::description),
    Maker::field("Code", &S::code, category(&engine::CategorySettings::code)),
    Maker::field("KeyName", &S::sourceValue, category(&engine::CategorySettings::sourceValue)),
    Maker::field("ShortName", &S::shortName, category(&engine::CategorySettings::shortName)),
    Maker::field("Inclusion", &S::inclusion, category(&engine::CategorySettings::inclusion)),
    Maker::field("Partition", &S::partition, category(&engine::CategorySettings::partition)),
    Maker::field("Orphanage", &S::orphanage, category(&engine::CategorySettings::orphanage)),
    Maker::field("ReverseSign", &S::reverseSign, category(&engine::CategorySettings::reverseSign)),
    Maker::field("HideValue", &S::hideValue, category(&engine::CategorySettings::hideValue)),
    shares(),
    Maker::field("Rollup", &S::rollup, &Stored::rollup),
    time("Aggregate", &T::aggregate, engine::SpecialAggregate),
    time("RunningPeriods", &T::runningPeriods, engine::SpecialRunningPeriods),
    time("TargetOffset", &T::targetOffset, engine::SpecialTargetOffset),
    time("ContextOffset", &T::contextOffset, engine::SpecialContextOffset),
    timeLevel("ToDateLevel", &T::toDateLevel, engine::SpecialToDateLevel, MessageId::AllTime),
    timeLevel("TargetLevel", &T::targetLevel, engine::SpecialTargetLevel, MessageId::BlankSubstituteShown),
    timeLevel("ContextLevel", &T::contextLevel, engine::SpecialContextLevel, MessageId::BlankSubstituteShown),
    time("", &T::drillDown, engine::SpecialTimeDrill),
    expression(),
    format("Format", &S::format, &ValueFormat::text),
    format("FormatDecimals", &S::formatDecimals, &ValueFormat::decimals),
    Maker::own("", &S::orders, ordersOf, setOrders),
    Maker::own(
        "", &S::statuses, [](Ref<Category>) { return std::vector<CategoryStatus>(); }, setStatuses),
};

template class Edit<LwCategory>;

void warnOfSuppressed(Ref<engine::Calculation> calculation, Ref<engine::Object> owner) {
    // The engine names one suppressed category at most, and the message goes out for that one,
    // attached to `owner`.
    const Ref<Category> suppressed = engine::CategoryRefCalcCatSuppressed(calculation);
    if (!suppressed) return;
    engine::Message_PutMessage({MessageId::CalculationNamesSuppressed, engine::CategoryGetLabelOrCode(suppressed)},
                               owner);
}

std::string labelToStore(const std::string& label) {
    // Only an exact match with a text as currently loaded counts. A label that merely contains a
    // placeholder is stored unchanged.
    for (const MessageId placeholder :
         {MessageId::CategoryCodePlaceholder, MessageId::PlaceholderSourceValue, MessageId::PlaceholderFromDimension})
        if (label == language::LoadStringT(placeholder)) return {};
    return label;
}

// ---- Making categories

namespace {

// The sibling before which a new category comes.
Ref<Category> siblingBelow(const LwObject& parent, const LwCategory& before) {
    // No `before` gives an empty reference. Only the dimension is compared here, not whether the
    // sibling really lies below this parent.
    const Ref<Category> sibling = recordOrNone<Category>(before);
    if (sibling && sibling->dimension != recordOf<Category>(parent)->dimension) raise(MessageId::OnlyWithinDimension);
    return sibling;
}

// `parent` is a category, or a dimension for what lies below its root.
Edit<LwCategory> beginCategory(const LwObject& parent, const LwLevel& level, const LwCategory& before) {
    Record::of(parent);
    // The lambda holds copies of the handles and looks up the records when it runs, so a sibling
    // from another dimension raises at that point.
    return EditState::begin<LwCategory>(
        [=]() -> Ref<engine::Object> {
            return engine::CategoryCreate({.parent = recordOf<Category>(parent),
                                           .level = recordOrNone<engine::Level>(level),
                                           .sibling = siblingBelow(parent, before)});
        },
        {}, parent);
}

Edit<LwCategory> beginSpecial(const LwCategory& parent, const LwCategory& before) {
    Record::of(parent);
    return EditState::begin<LwCategory>(
        [=]() -> Ref<engine::Object> {
            // Unlike CategoryCreate above, this takes no level: special categories are placed by
            // parent and sibling alone.
            return engine::SpecialCreate(0, recordOf<Category>(parent), siblingBelow(parent, before));
        },
        {}, parent);
}

}  // namespace

Edit<LwCategory> LwCategory::newCategory() const {
    return beginCategory(*this, {}, {});
}
Edit<LwCategory> LwCategory::newCategory(const LwLevel& level, const LwCategory& before) const {
    return beginCategory(*this, level, before);
}
Edit<LwCategory> LwDrillDown::newCategory(const LwLevel& level, const LwCategory& before) const {
    // A drill path can be the parent as it is, because its record is a category.
    return beginCategory(*this, level, before);
}
Edit<LwCategory> LwCategory::newSpecial(const LwCategory& before) const {
    return beginSpecial(*this, before);
}
Edit<LwCategory> LwDimension::newSpecial(const LwCategory& before) const {
    // The dimension's root serves as the parent, so the new special category starts directly below
    // it.
    return beginSpecial(root(), before);
}

}  // namespace modelaccess
