// Making, checking, changing and deleting measures.
#include <algorithm>
#include <optional>
#include <tuple>

#include "builder/engine/expr/calculation.h"
#include "builder/engine/model/association.h"
#include "builder/engine/model/change.h"
#include "builder/engine/model/fields.h"
#include "builder/engine/model/measureedit.h"
#include "builder/engine/session/family.h"
#include "builder/engine/session/message.h"
#include "platform/result.h"

namespace engine {
namespace {

// Both limits are inclusive. They also keep the values small enough for the 8-bit fields of a
// measure, into which update() casts the 32-bit settings.
constexpr std::uint32_t LargestDecimals = 9, LargestScale = 16;
constexpr std::uint16_t AverageCompanion = 9;

using Measures = Ref<Measure> Measure::*;
// The three fields whose targets are counted in `weighs`. Code that releases weights or looks for
// their users loops over this table, while update() and keepTwin() set the fields one by one.
constexpr Measures Weights[] = {&Measure::weight, &Measure::timeWeight, &Measure::duplicatesWeight};

// The first other measure for which a test holds.
template <class Matches>
Ref<Measure> findOther(Ref<Measure> measure, Matches matches) {
    // Walks the model's list, so hidden companions and twins, which stand in no list, are never
    // found. The first match in list order is the one that error messages name. A null `measure`
    // leaves no listed measure out.
    for (Ref<Measure> other : modelMeasures.of(session().application))
        if (other != measure && matches(other)) return other;
    return {};
}

// No calculation names a measure without an item.
bool isNamed(Ref<Measure> measure) {
    // A null measure counts as unnamed, so callers can pass one that isn't made yet.
    return measure && itemObjects.find({0, measure->id});
}

// ---- The rules for the settings of a measure, in the order in which they are checked

struct Check {
    // What the rules share: the settings as given, and two values worked out once. `weight` is
    // null both when no weight is named and when the name finds no measure, so a rule that must
    // tell these apart looks at `to.weight` as well.
    Ref<Measure> measure;  // null for one that isn't made yet
    const MeasureSettings& to;
    std::string name;
    Ref<Measure> weight;
};
using Rule = Outcome (*)(const Check&);

// Works on the cleaned name, so one that cleaning leaves empty is refused too. Finding the measure
// itself under the name is no clash. The question about built cubes is put only if an existing
// name changes: a measure that has no name yet gets its first one without it.
Outcome nameIsGoodAndFree(const Check& check) {
    if (check.name.empty()) return MessageId::MeasureNameNeeded;
    if (check.name.find('@') != std::string::npos) return Outcome(MessageId::MeasureNameHasCharacter, check.name, "@");
    const Ref<Measure> other = MeasureFindByRpName(check.name);
    if (other && other != check.measure) return MessageId::MeasureNameTaken;
    const bool renamed = check.measure && check.measure->name && check.measure->name.view() != check.name;
    return renamed ? ApplicationCheckIncremental(MessageId::MayInvalidateRenameMeasure) : MessageId::None;
}

// With an external rollup, time may only pick a value (first, last, current) or be left at the
// default. Any other time rollup is refused.
Outcome externalHasSimpleTimeRollup(const Check& check) {
    const TimeRollup time = check.to.timeRollup;
    const bool simple = time == TimeRollup::Default || time == TimeRollup::First || time == TimeRollup::Last ||
                        time == TimeRollup::Current;
    return check.to.rollup == Rollup::External && !simple ? MessageId::ExternalTimeRollupInvalid : MessageId::None;
}

// Two weights at once are refused whatever the rollups are. After that a single weight must not
// sit beside an average of the other kind: rollup Average with only a time weight fails, and so
// does time rollup Average with only a plain weight. Just the presence of the names counts here,
// not whether they are found.
Outcome oneWeightedAverage(const Check& check) {
    const MeasureSettings& to = check.to;
    if (!to.weight.empty() && !to.timeWeight.empty()) return MessageId::TwoWeightedAverages;
    const bool mixed = (to.rollup == Rollup::Average && !to.timeWeight.empty()) ||
                       (to.timeRollup == TimeRollup::Average && !to.weight.empty());
    return mixed ? MessageId::TwoAveragesWithWeight : MessageId::None;
}

Outcome missingValuesAreIgnorable(const Check& check) {
    const bool allowed = !check.to.ignoreMissing || MeasureIgnoreMissingValueAllowed(check.to.timeRollup);
    return allowed ? MessageId::None : Outcome(MessageId::IgnoreMissingNeedsRollup, check.name);
}

// 9 decimals and a scale of 16 pass, 10 and 17 don't. Without this check the casts in update()
// would cut large values: 256 decimals would be stored as 0.
Outcome numbersAreInRange(const Check& check) {
    if (check.to.decimals > LargestDecimals) return MessageId::DecimalsOutOfRange;
    if (check.to.scale > LargestScale)
        return Outcome(MessageId::ScaleOutOfRange, 0, static_cast<std::int64_t>(LargestScale));
    return MessageId::None;
}

bool addsUp(Rollup rollup) {
    return rollup == Rollup::Default || rollup == Rollup::Sum;
}

// Refuses in turn a weight that can't be found, the measure itself, and a weight that doesn't add
// up. A category count takes a weight with any rollup. The null test comes before the comparison
// with `check.measure`, which is itself null for a new measure.
Outcome weightIsASum(const Check& check) {
    if (check.to.weight.empty()) return MessageId::None;
    if (!check.weight) return MessageId::MeasureWeightNotFound;
    if (check.weight == check.measure) return MessageId::MeasureWeighsItself;
    if (check.to.rollup == Rollup::CategoryCount || addsUp(check.weight->rollup)) return MessageId::None;
    return Outcome(MessageId::WeightRollupInvalid, check.weight->name.str(), check.name);
}

// A calculation done before rollup can't use one that is done after it. The rule looks both ways:
// at what this calculation uses, and at which other calculations use this measure.
Outcome timingsFit(const Check& check) {
    if (!check.to.calculation) return MessageId::None;
    if (check.to.timing == Timing::BeforeRollup) {
        const bool usesLater = anyOperand(check.to.calculation, [&check](Ref<Object> operand) {
            const Ref<Measure> other = as<Measure>(operand);
            // Operands without a calculation pass whatever their timing says, and so does the
            // measure itself, whose stored timing may be the one about to change.
            return other && other != check.measure && other->calculation && other->timing != Timing::BeforeRollup;
        });
        return usesLater ? MessageId::BeforeRollupUsesAfterRollup : MessageId::None;
    }
    // This measure is to be calculated later, so any before-rollup calculation that refers to it
    // would break. One without an item can't be referred to, which spares the search.
    if (!isNamed(check.measure)) return MessageId::None;
    const Ref<Measure> user = findOther(check.measure, [&check](Ref<Measure> other) {
        return other->calculation && other->timing == Timing::BeforeRollup &&
               refersTo(other->calculation, check.measure);
    });
    return user ? Outcome(MessageId::AfterRollupUsesBeforeRollup, user->name.str()) : MessageId::None;
}

// Skipped while a text model is read, when what the calculation names may not be there yet.
Outcome calculationEnds(const Check& check) {
    const bool circle = !check.to.relaxed && refersTo(check.to.calculation, check.measure);
    return circle ? MessageId::MeasureRefersToItself : MessageId::None;
}

Outcome timeRollupHasOneTime(const Check& check) {
    // A second time dimension may have come after the measure: what was saved can be opened again.
    if (check.to.timeRollup == TimeRollup::Default || check.to.stored) return MessageId::None;
    const auto dimensions = modelDimensions.of(session().application);
    // None or one time dimension passes; from two on, an explicit time rollup is refused.
    const auto times = std::ranges::count_if(dimensions, [](Ref<Dimension> dimension) { return dimension->time; });
    return times > 1 ? MessageId::TimeRollupNeedsOneTimeDimension : MessageId::None;
}

// Checks both ends of a weight: that this measure may have one, and that its new rollup still
// suits the measures it weighs. The second half mirrors weightIsASum, so that a sum used as a
// weight can't be turned into, say, an average afterwards.
Outcome weightIsOfAnAverage(const Check& check) {
    const Rollup rollup = check.to.rollup;
    if (!check.to.weight.empty() && rollup != Rollup::Average && rollup != Rollup::CategoryCount)
        return MessageId::WeightNotAllowed;
    if (addsUp(rollup) || !check.measure || check.measure->weighs == 0) return MessageId::None;
    // `weighs` also counts time and duplicates weights, so a count above 0 need not lead to a user
    // here. Those with a counted level are passed over, as a category count takes a weight with
    // any rollup.
    const Ref<Measure> user = findOther(
        check.measure, [&check](Ref<Measure> other) { return other->weight == check.measure && !other->countedLevel; });
    return user ? Outcome(MessageId::WeightRollupInvalid, check.name, user->name.str()) : MessageId::None;
}

// The package would have to work out what it can't: a warning only.
Outcome preaggregateKnowsRollup(const Check& check) {
    const Rollup rollup = check.to.rollup;
    const bool unknown = rollup == Rollup::CountAll || rollup == Rollup::External || rollup == Rollup::CategoryCount;
    if (!unknown || !MeasureIsFlarelMeasure(check.measure)) return MessageId::None;
    for (Ref<Query> query : queriesOf(check.measure)) {
        // One message is enough, however many pre-aggregated queries give the measure its values.
        // The rule then returns None, so the settings are still accepted.
        if (!query->preAggregate) continue;
        Message_PutMessage({MessageId::PreaggregateRollupNotSupported, query->name.str(), check.name}, check.measure);
        break;
    }
    return MessageId::None;
}

// Puts a question for each changed setting that can make built cubes invalid, in the order of the
// table, and ends at the first refusal. A new measure is in no built cube, so nothing is asked.
// weightIsASum has run before, so a null `check.weight` means here that no weight is wanted.
Outcome builtCubesMayChange(const Check& check) {
    const Ref<Measure> measure = check.measure;
    if (!measure) return MessageId::None;
    const struct {
        bool changes;
        MessageId question;
    } Changes[] = {
        {measure->decimals != check.to.decimals, MessageId::MayInvalidateMeasureDecimals},
        {measure->rollup != check.to.rollup, MessageId::MayInvalidateMeasureRollup},
        {measure->weight != check.weight, MessageId::MayInvalidateMeasureWeight},
        {check.to.calculation && measure->timing != check.to.timing, MessageId::MayInvalidateMeasureTiming},
        {measure->countedLevel != check.to.countedLevel, MessageId::MayInvalidateMeasureCountLevel},
        {measure->timeRollup != check.to.timeRollup, MessageId::MayInvalidateMeasureTimeRollup},
        {check.to.folder && !measure->calculation != !check.to.calculation, MessageId::MayInvalidateChangeProperty},
    };
    for (const auto& change : Changes)
        if (change.changes) TRY(ApplicationCheckIncremental(change.question));
    // Calculations are compared by their source text: another object with the same text is no
    // change. The optional keeps "no calculation" apart from a calculation whose text is empty.
    const auto text = [](Ref<Calculation> calculation) {
        return calculation ? std::optional(calculation->source.str()) : std::nullopt;
    };
    const bool recalculated = text(measure->calculation) != text(check.to.calculation);
    const bool stops = recalculated && ApplicationHasVirtualCube() &&
                       !userAgrees(MessageId::CalculatedInvalidatesPartitioned, measure);
    return stops ? MessageId::Cancelled : MessageId::None;
}

// A counted level and the rollup CategoryCount need each other: either one alone is refused. The
// level must also be unique and in the primary drill, and a calculation can't go with it.
Outcome countsOneLevel(const Check& check) {
    const Ref<Level> level = check.to.countedLevel;
    const bool counts = check.to.rollup == Rollup::CategoryCount;
    if (!level) return counts ? MessageId::CountLevelNeeded : MessageId::None;
    if (!LevelUnique(level)) return MessageId::CountLevelNotUnique;
    if (!LevelInPrimaryDrill(level)) return MessageId::CountLevelNotInPrimaryPath;
    if (check.to.calculation) return MessageId::CountMeasureWithCalculation;
    return counts ? MessageId::None : MessageId::CountMeasureRollupInvalid;
}

// MeasureVerify runs these in order and stops at the first error. The name comes first because
// later messages quote it, and weightIsASum stands before the rules that rely on the weight having
// been found.
constexpr Rule Rules[] = {
    nameIsGoodAndFree,
    externalHasSimpleTimeRollup,
    oneWeightedAverage,
    missingValuesAreIgnorable,
    numbersAreInRange,
    weightIsASum,
    timingsFit,
    calculationEnds,
    timeRollupHasOneTime,
    weightIsOfAnAverage,
    preaggregateKnowsRollup,
    builtCubesMayChange,
    countsOneLevel,
};

// ---- Changing

void setWeight(Ref<Measure> measure, Measures field, Ref<Measure> weight) {
    // Keeps `weighs` equal to the number of weight fields that point at a measure, so the three
    // fields must not be assigned directly. If one measure uses W as both weight and time weight,
    // W counts 2. Setting the same weight again returns early and leaves the count alone.
    const Ref<Measure> before = (*measure).*field;
    if (before == weight) return;
    if (before) --edit(before).weighs;
    if (weight) ++edit(weight).weighs;
    change(measure, field, weight);
}

// Tests again that the name is free, since MeasureUpdate can be called without MeasureVerify. This
// comes before the first change, so a name that is taken leaves the measure as it was.
Outcome rename(Ref<Measure> measure, const std::string& name) {
    const std::string before = measure->name.str();
    if (before == name) return MessageId::None;
    if (const Ref<Measure> other = MeasureFindByRpName(name); other && other != measure)
        return MessageId::MeasureNameTaken;
    // Associations in these queries hold the measure's name as text and must follow it. The old
    // name was copied above because the field is about to change. A measure that had no name can't
    // be referred to, so the walk is skipped.
    for (Ref<Query> query; !before.empty() && (query = QueryNextQuery(query));)
        for (Ref<Association> a; QueryIsFlarelQuery(query) && (a = UniqueNextAssociationFiltered(query->id, a));)
            if (a->reference.view() == before) AssociationSetObjectReferenceName(a, name);
    // The index finds an entry by the current name, so the measure is taken out under the old one
    // and put back under the new one.
    measuresByName.remove(measure);
    changeName(measure, &Measure::name, name,
               {VisualKind::CubeSheet, VisualKind::LevelSheet, VisualKind::MeasureList, VisualKind::MeasureSheet,
                VisualKind::UserClassSheet});
    measuresByName.add(measure);
    // The item is what calculations name the measure by, so it gets the new name too. Not every
    // measure has one.
    if (const Ref<ItemObject> item = itemObjects.find({0, measure->id})) ItemSetIdent(item, name);
    return MessageId::None;
}

// 0 decimals give an empty format; 2 give the prefix followed by "2". measureSettings() compares
// with this to tell a derived format from one that was set.
std::string standardFormat(std::uint32_t decimals) {
    return decimals == 0 ? std::string() : language::LoadStringT(MessageId::FormatPrefix) + std::to_string(decimals);
}

// A hidden measure that belongs to another; it stands in no list.
void dropHidden(Ref<Measure> measure, Measures field) {
    const Ref<Measure> hidden = (*measure).*field;
    if (!hidden) return;
    // The owner lets go first, so it never points at a deleted measure. Then the hidden measure
    // gives its weights back, which lowers their `weighs` again.
    edit(measure).*field = nullptr;
    for (const Measures weight : Weights) setWeight(hidden, weight, {});
    ObjectNoteUpdate(hidden, UpdateAction::Delete);
    deleteObject(hidden);
}

// On failure the owner's field is untouched and the error is the one the session holds. The new
// measure is not put in the model's list.
Outcome makeHidden(Ref<Measure> measure, Measures field, ObjectId id) {
    const Ref<Measure> hidden = createObject<Measure>(ObjectType::Measure, id);
    if (!hidden) return session().error;
    edit(measure).*field = hidden;
    return MessageId::None;
}

// An average needs to know how many values it stands for, if no weight tells it.
Outcome keepAverageCompanion(Ref<Measure> measure, const MeasureSettings& settings) {
    // Either average is enough. With rollup Average and a weight, but time rollup Average and no
    // time weight, the companion is still needed for time. The measure's own fields are read, not
    // the settings, so update() must have stored rollups and weights before.
    const bool average = (measure->timeRollup == TimeRollup::Average && !measure->timeWeight) ||
                         (measure->rollup == Rollup::Average && !measure->weight);
    if (measure->calculation || !average || !settings.averageCompanion)
        return dropHidden(measure, &Measure::averageCompanion), MessageId::None;
    // An existing companion stays as it is, and `companionId` matters just when one is made.
    if (measure->averageCompanion) return MessageId::None;
    TRY(makeHidden(measure, &Measure::averageCompanion, settings.companionId));
    Measure& companion = edit(measure->averageCompanion);
    companion.companionKind = AverageCompanion;
    // Counts of values add up, also across duplicates, even though the measure they belong to is
    // averaged.
    companion.rollup = Rollup::Sum;
    companion.storage = MeasureStorage::Float64;
    companion.missingValue = MissingValue::NotAvailable;
    companion.timeRollup = TimeRollup::Summary;
    companion.duplicatesRollup = DuplicatesRollup::Sum;
    companion.timing = Timing::AfterRollup;
    return MessageId::None;
}

// A twin is first made when the settings give an id for it. Once there, it is refreshed by each
// update, also with `twinId` 0, until the measure gets a calculation or is no longer an average.
Outcome keepTwin(Ref<Measure> measure, const MeasureSettings& settings) {
    if (measure->calculation || measure->rollup != Rollup::Average || (!measure->twin && settings.twinId == 0))
        return dropHidden(measure, &Measure::twin), MessageId::None;
    if (!measure->twin) TRY(makeHidden(measure, &Measure::twin, settings.twinId));
    Measure& twin = edit(measure->twin);
    setTag(twin.name, measure->name);
    setTag(twin.label, measure->label);
    setTag(twin.format, measure->format);
    twin.rollup = measure->rollup;
    twin.storage = measure->storage;
    twin.missingValue = measure->missingValue;
    twin.timeRollup = measure->timeRollup;
    twin.decimals = measure->decimals;
    twin.isCurrency = measure->isCurrency;
    // Twin and measure share one companion. That is why update() settles the companion first: the
    // twin would otherwise keep a reference to one that was just dropped.
    twin.averageCompanion = measure->averageCompanion;
    twin.duplicatesRollup = DuplicatesRollup::Sum;
    twin.timing = Timing::AfterRollup;
    // Through setWeight, so that the twin counts as a user of its own: an average weighted by W
    // adds 2 to W's `weighs` once it has a twin.
    setWeight(measure->twin, &Measure::weight, measure->weight);
    setWeight(measure->twin, &Measure::timeWeight, measure->timeWeight);
    return MessageId::None;
}

// What a folder holds comes to lie in the one above.
void liftMembers(Ref<Measure> folder) {
    // For a folder at the top, `parent` is null and its members come to lie at the top too. Only
    // direct members move; what lies in a folder inside this one stays there.
    for (Ref<Measure> member : modelMeasures.of(session().application))
        if (member->parent == folder) change(member, &Measure::parent, folder->parent);
}

// A source column goes with neither a calculation nor a count, and all sources must agree.
Outcome checkAssociations(Ref<Measure> measure, const MeasureSettings& settings) {
    const bool associated = MeasureIsRegular(measure);
    if (settings.calculation && associated) return MessageId::MeasureColumnAndCalculation;
    if (settings.countedLevel && associated) return MessageId::CountMeasureWithColumn;
    // Calculated measures and folders need no columns, and without associations there is nothing
    // to compare.
    if (settings.calculation || settings.folder || !associated) return MessageId::None;
    for (Ref<Association> a; (a = MeasureNextAssociation(measure, a, {}, AssociationRole::Source));) {
        // An interactive session accepts a package item whose column isn't there. With batch
        // specifications a missing column is passed over altogether.
        const bool found = hasColumn(a) || (session().interactive && a->kind == AssociationType::PackageItem);
        // On the first update the measure has no name yet, as rename() runs later, so the message
        // takes the one from the settings.
        if (!found && !session().batchSpecifications)
            return missingColumn(MessageId::MeasureColumnNotFound, measure->name ? measure->name.str() : settings.name,
                                 a);
    }
    const Outcome error = checkSources(measure);
    // While a text model is read, sources may still differ in levels, because the rest of the
    // model may come later. Other errors count as usual.
    return settings.relaxed && error == MessageId::MeasureSourcesDifferInLevels ? MessageId::None : error;
}

// Stores the settings. The checks that can refuse them come first, then the plain fields, then
// what is derived from those: leaf levels, companion and twin. Rules that only MeasureVerify knows
// are not repeated here.
Outcome update(Ref<Measure> measure, const MeasureSettings& settings) {
    TRY(checkAssociations(measure, settings));
    TRY(rename(measure, cleanName(settings.name)));
    // Remembered to see at the end whether the measure refers to others than before;
    // referencedMeasuresChanged() is called only then.
    const auto before = std::tuple(measure->parent, measure->weight, measure->timeWeight, measure->duplicatesWeight);
    const bool wasFolder = measure->folder;
    MeasureSetIsFolder(measure, settings.folder);
    MeasureSetParentId(measure, settings.parent);
    // Runs after the new parent is set, so members move to where the former folder now lies. If it
    // moves from A to B in the same update, they land in B.
    if (wasFolder && !measure->folder) liftMembers(measure);
    change(measure, &Measure::reverseSign, settings.reverseSign);
    change(measure, &Measure::isCurrency, settings.isCurrency);
    // The short name is set by object id and not through a field of the measure, so the change has
    // to be noted separately.
    if (UniqueSetTag(measure->id, settings.shortName)) noteChanged(measure);
    changeName(measure, &Measure::format,
               settings.format.empty() ? standardFormat(settings.decimals) : settings.format);
    changeName(measure, &Measure::label, settings.label);
    change(measure, &Measure::missingValue, settings.missingValue);
    change(measure, &Measure::rollup, settings.rollup);
    // Timing means something for a calculation only; without one the setting is ignored and the
    // default stored.
    change(measure, &Measure::timing, settings.calculation ? settings.timing : Timing::Default);
    change(measure, &Measure::duplicatesRollup, settings.duplicatesRollup);
    change(measure, &Measure::timeRollup, settings.timeRollup);
    // Settings name weights by text. They are looked up after the rename, and a name that finds no
    // measure leaves the weight null.
    setWeight(measure, &Measure::weight, MeasureFindByRpName(cleanName(settings.weight)));
    setWeight(measure, &Measure::timeWeight, MeasureFindByRpName(cleanName(settings.timeWeight)));
    setWeight(measure, &Measure::duplicatesWeight, MeasureFindByRpName(cleanName(settings.duplicatesWeight)));
    // Relies on Float64 being the last known storage type in the enum; values beyond it fall back
    // to the default.
    const bool known = settings.storage <= MeasureStorage::Float64;
    change(measure, &Measure::storage, known ? settings.storage : MeasureStorage::Default);
    change(measure, &Measure::decimals, static_cast<std::uint8_t>(settings.decimals));
    change(measure, &Measure::scale, static_cast<std::uint8_t>(settings.scale));
    change(measure, &Measure::ignoreMissing, settings.ignoreMissing);
    bool references =
        before != std::tuple(measure->parent, measure->weight, measure->timeWeight, measure->duplicatesWeight);
    // The settings may carry the very calculation the measure already has, as those from
    // measureSettings() do. It must not be removed then. Otherwise the field changes first and the
    // old one goes afterwards.
    if (const Ref<Calculation> old = measure->calculation; old != settings.calculation) {
        change(measure, &Measure::calculation, settings.calculation);
        CalcRemove(old);
        references = true;
    }
    if (!settings.calculation && MeasureIsRegular(measure)) {
        leafLevelsChanged(measure);
        refreshPackageQueries(measure);
    }
    // Both read the fields stored above, and the twin copies the reference to the companion, so
    // this order matters.
    TRY(keepAverageCompanion(measure, settings));
    TRY(keepTwin(measure, settings));
    MeasureSetCategoryCountLevel(measure, settings.countedLevel);
    if (references) referencedMeasuresChanged();
    repaint({VisualKind::DimensionMap, VisualKind::MeasureList, VisualKind::MeasureSheet});
    return MessageId::None;
}

// ---- Deletion

Outcome checkUses(Ref<Measure> measure, bool checkCalculations) {
    // The count is a quick test; the search finds the name for the message. Since the search
    // leaves out the measure itself, its own use of itself as a weight doesn't stop the deletion.
    if (measure->weighs != 0) {
        const Ref<Measure> user = findOther(measure, [measure](Ref<Measure> other) {
            return std::ranges::any_of(Weights, [=](Measures weight) { return (*other).*weight == measure; });
        });
        if (user) return Outcome(MessageId::MeasureUsedAsWeight, user->name.str());
    }
    // `checkCalculations` lifts this test alone. A measure used as a weight is refused either way.
    if (!checkCalculations || !isNamed(measure)) return MessageId::None;
    const Ref<Measure> user =
        findOther(measure, [measure](Ref<Measure> other) { return refersTo(other->calculation, measure); });
    return user ? Outcome(MessageId::MeasureUsedInCalculation, user->name.str()) : MessageId::None;
}

Outcome removeAllocations(Ref<Measure> measure) {
    // Collected first and removed later: nothing may change before the user agrees, and the lists
    // aren't altered while they are walked. An allocation is affected whether it allocates this
    // measure or allocates by it.
    std::vector<std::pair<Ref<AllocationBlock>, Ref<Allocation>>> found;
    recordstore::forEach<AllocationBlock>([&](Ref<AllocationBlock> block) {
        for (Ref<Allocation> allocation : allocationsOf.of(block))
            if (allocation->measure == measure->id || allocation->by == measure->id)
                found.emplace_back(block, allocation);
    });
    const bool allocates = bool(findOther(measure, [=](Ref<Measure> other) { return other->allocateBy == measure; }));
    if (found.empty() && !allocates) return MessageId::None;
    if (!userAgrees(MessageId::RemoveInvalidAllocations, measure)) return MessageId::Cancelled;
    for (const auto& [block, allocation] : found) {
        allocationsOf.remove(block, allocation);
        drop(allocation);
        // The block goes with its last allocation. If two of its two allocations are found, the
        // first removal leaves one and the second drops the block.
        if (allocationsOf.empty(block)) dropSideRecord<AllocationBlock>(block->object);
    }
    for (Ref<Measure> other : modelMeasures.of(session().application))
        if (other->allocateBy == measure) change(other, &Measure::allocateBy, Ref<Measure>());
    return MessageId::None;
}

// Takes the measure apart once nothing can refuse any more. Whatever needs its parent, sources,
// name or place in the list comes before the step that clears it.
Outcome erase(Ref<Measure> measure) {
    const Ref<Application> model = session().application;
    liftMembers(measure);
    repaint({VisualKind::CubeSheet, VisualKind::DimensionMap, VisualKind::LevelSheet, VisualKind::MeasureList,
             VisualKind::MeasureSheet, VisualKind::UserClassSheet});
    tellLeaves(measure);
    refreshPackageQueries(measure);
    // Starts from the front each time, because the association just deleted can't serve as the
    // previous one.
    while (const Ref<Association> association = MeasureNextAssociation(measure, {}))
        AssociationDelete(association, false);
    // The twin goes before the companion, to which it also refers.
    dropHidden(measure, &Measure::twin);
    dropHidden(measure, &Measure::averageCompanion);
    for (const Measures weight : Weights) setWeight(measure, weight, {});
    while (const Ref<LeafLevel> leaf = leafLevelsOf.first(measure)) dropLeafLevel(leaf);
    // Noted now, as the field is cleared two lines below but the answer is needed after the
    // measure is gone.
    const bool calculated = bool(measure->calculation);
    CalcRemove(measure->calculation);
    edit(measure).calculation = nullptr;
    // Must come before the measure leaves the list: its key is made from the name only while
    // `links.next` is set, so afterwards the entry couldn't be found under it.
    measuresByName.remove(measure);
    modelMeasures.remove(model, measure);
    --edit(model).measureCount;
    ObjectNoteUpdate(measure, UpdateAction::Delete);
    deleteObject(measure);
    if (calculated) referencedMeasuresChanged();
    return MessageId::None;
}

}  // namespace

// Asks before it creates, so a refusal leaves nothing behind. The model's count goes up here
// although the measure is linked into the list later; erase() takes it down again.
Ref<Measure> MeasureCreate(ObjectId id) {
    return madeOrNothing<Measure>([id](Ref<Measure>& made) -> Outcome {
        TRY(ApplicationCheckIncremental(MessageId::MayInvalidateAddMeasure));
        made = createObject<Measure>(ObjectType::Measure, id);
        if (!made) {
            session().backOut = true;
            return session().error;
        }
        ++edit(session().application).measureCount;
        noteChanged(made);
        return MessageId::None;
    });
}

MeasureSettings measureSettings(Ref<Measure> measure) {
    // A format that comes from the decimals follows them.
    const std::string format = MeasureGetFormat(measure);
    // With 2 decimals and the standard format for 2, `format` is left empty. If the caller then
    // sets 3 decimals, update() makes the format for 3; a format of the user's own is handed over
    // and stays. `twinId` 0 doesn't lose an existing twin, see keepTwin().
    return {.name = MeasureGetName(measure),
            .label = MeasureGetLabel(measure),
            .format = format == standardFormat(MeasureDecimals(measure)) ? std::string() : format,
            .shortName = MeasureGetTag(measure),
            .calculation = MeasureExpVal(measure),
            .rollup = MeasureRollup(measure),
            .timeRollup = MeasureTimeRollup(measure),
            .duplicatesRollup = MeasureDuplicateConsolidation(measure),
            .weight = MeasureGetWeight(measure),
            .timeWeight = MeasureGetTimeWeight(measure),
            .duplicatesWeight = MeasureGetDupWeight(measure),
            .timing = MeasureTiming(measure),
            .storage = MeasureStoreType(measure),
            .decimals = MeasureDecimals(measure),
            .scale = MeasureScale(measure),
            .missingValue = MeasureMissingValue(measure),
            .ignoreMissing = MeasureIgnoreMissingValue(measure),
            .folder = MeasureIsFolder(measure),
            .parent = MeasureGetParentId(measure),
            .reverseSign = MeasureSign(measure),
            .isCurrency = MeasureIsCurrency(measure),
            .countedLevel = MeasureCategoryCountLevel(measure),
            .averageCompanion = true,
            .companionId = 0,
            .twinId = 0,
            .relaxed = false};
}

// Stores no settings, but may ask the user and put out a warning. A null measure is checked as a
// new one.
Outcome MeasureVerify(Ref<Measure> measure, const MeasureSettings& settings) {
    return guarded([&]() -> Outcome {
        const Check check{measure, settings, cleanName(settings.name), MeasureFindByRpName(cleanName(settings.weight))};
        for (const Rule rule : Rules) TRY(rule(check));
        return MessageId::None;
    });
}

// Doesn't run the rules: a caller that hasn't verified the settings gets just the checks made in
// update().
Outcome MeasureUpdate(Ref<Measure> measure, const MeasureSettings& settings) {
    return storeSettings([&] { return update(measure, settings); });
}

Outcome MeasureOk(Ref<Measure> measure, const MeasureSettings& settings) {
    const Outcome error = MeasureVerify(measure, settings);
    return error == MessageId::None ? MeasureUpdate(measure, settings) : error;
}

// Tests for uses come before the allocations, since removing those is the first real change. A
// refusal at any of the three steps ends the deletion before erase() starts.
Outcome MeasureDelete(Ref<Measure> measure, bool checkCalculations) {
    return allOrNothing([=] {
        TRY(ApplicationCheckIncremental(MessageId::MayInvalidateDeleteMeasure));
        TRY(checkUses(measure, checkCalculations));
        TRY(removeAllocations(measure));
        return erase(measure);
    });
}

}  // namespace engine
