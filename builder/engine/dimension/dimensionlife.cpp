// Making, checking, changing and deleting dimensions.
#include <algorithm>

#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/timedimension.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/expr/calc/values.h"
#include "builder/engine/expr/expression.h"
#include "builder/engine/model/measure.h"
#include "builder/engine/session/family.h"
#include "platform/result.h"

namespace engine {
namespace {

// Dates are numbers of the form yyyymmdd, so comparing them as integers puts them in calendar
// order: 20240131 is less than 20240201.
constexpr std::uint32_t LastDate = 99991231;

// The upper bound is tested first, so a number above LastDate is refused before
// calc::IsInvalidDate sees it.
bool isDate(std::uint32_t date) {
    return date <= LastDate && !calc::IsInvalidDate(date);
}

// DimensionVerify, DimensionUpdate and DimensionDelete all test this, so the question to the user
// and the deletion of the currency tables hang on the same condition.
bool hasCurrencyTable() {
    return !modelCurrencyTables.empty(session().application);
}

// One level with a date function is enough. DimensionVerify asks for consent to make a time
// dimension regular only when this holds.
bool hasDateLevel(Ref<Dimension> dimension) {
    for (Ref<Level> level; (level = DimensionNextLevel(dimension, level));)
        if (level->dateFunction != DateFunction::None) return true;
    return false;
}

// Only an explicit Yes is consent; every other answer counts as a refusal.
bool answersYes(MessageId question, Ref<Dimension> dimension) {
    return Message_PutMessage(question, dimension, Answer::Yes) == Answer::Yes;
}
// Takes Ok as well as Yes for consent; every other answer counts as a refusal.
bool answersOk(MessageId question, Ref<Dimension> dimension) {
    const Answer answer = Message_PutMessage(question, dimension);
    return answer == Answer::Ok || answer == Answer::Yes;
}

// Builds the hierarchy of a dimension that has none. The root is stored in the dimension before
// the path is made. DrillCreate gets no level here and the new root has no primary path yet, so
// this first path becomes the primary one. The error of any step goes back to the caller's
// allOrNothing block.
Outcome makeRoot(Ref<Dimension> dimension) {
    const Ref<Category> root = RootCreate({}, dimension, dimension->name.view());
    if (!root) return session().error;
    edit(dimension).root = root;
    const Ref<Category> path = DrillCreate(0, root);
    if (!path) return session().error;
    edit(path).flags.inclusion = static_cast<std::uint32_t>(Inclusion::Suppress);
    for (const auto& [kind, name] : {std::pair(ViewKind::AllCategories, MessageId::AllCategoriesView),
                                     std::pair(ViewKind::OmitDimension, MessageId::OmitDimensionView)}) {
        const Ref<View> view = ViewCreate(0, dimension, kind);
        if (!view) return session().error;
        TRY(ViewSetName(view, language::LoadStringT(name)));
        TRY(ViewListLink(view));
    }
    return MessageId::None;
}

void repaintLists() {
    for (const VisualKind kind : {VisualKind::CubeSheet, VisualKind::DimensionList, VisualKind::DimensionMap})
        ChangeScope::repaint(kind, Paint::StructureChanged);
}

// A negative `by` relies on unsigned wraparound: -1 becomes 0xFFFFFFFF, and 5 + 0xFFFFFFFF gives 4
// in 32 bits. Call it only together with a real change of the list, as a wrong count isn't noticed
// here.
void changeCount(int by) {
    const Ref<Application> model = session().application;
    edit(model).dimensionCount += static_cast<std::uint32_t>(by);
}

}  // namespace

Ref<Dimension> DimensionCreate(ObjectId id) {
    return madeOrNothing<Dimension>([id](Ref<Dimension>& made) -> Outcome {
        // Asked before the object exists, so a refusal has nothing to take back.
        TRY(ApplicationCheckIncremental(MessageId::MayInvalidateAddDimension));
        made = createObject<Dimension>(ObjectType::Dimension, id);
        if (!made) return session().error;
        noteChanged(made);
        return MessageId::None;
    });
}

// Puts a made dimension in the model's list and raises the model's count. With `withRoot` the
// hierarchy is built first, so a failure there comes before the list, the count and the subsets
// are touched. A null dimension is no error.
Outcome DimensionListLink(Ref<Dimension> dimension, unsigned position, bool withRoot) {
    if (!dimension) return MessageId::None;
    return allOrNothing([=]() -> Outcome {
        if (withRoot) TRY(makeRoot(dimension));
        addAt(modelDimensions, session().application, dimension, position);
        changeCount(1);
        // Only subsets owned by a cube definition take the new dimension. Those that have it
        // already are skipped, so it doesn't get in twice.
        for (Ref<Subset> subset : modelSubsets.of(session().application))
            if (as<CubeDefinition>(UniqueObject(subset->owner)) && !SubsetFindDimension(subset, dimension))
                SubsetAddDimension(subset, dimension);
        repaintLists();
        return MessageId::None;
    });
}

// Takes the dimension out and puts it back, so `position` applies to the list without it. The
// model's count stays as it is, because the number of dimensions doesn't change.
Outcome DimensionListMove(Ref<Dimension> dimension, unsigned position) {
    if (!dimension) return MessageId::None;
    return allOrNothing([=] {
        modelDimensions.remove(session().application, dimension);
        addAt(modelDimensions, session().application, dimension, position);
        repaintLists();
        ObjectNoteUpdate(dimension, UpdateAction::DimensionList);
        return MessageId::None;
    });
}

// ---- Settings

DimensionSettings dimensionSettings(Ref<Dimension> dimension) {
    // The default category is given as its code, which DimensionUpdate turns into an id again.
    // deleteDates keeps its initial false until DimensionVerify sets it.
    return {.name = DimensionGetName(dimension),
            .time = DimensionTime(dimension),
            .manualPeriods = DimensionManualPeriod(dimension),
            .newCategoriesLocked = DimensionNewCategoriesLocked(dimension),
            .excludeAutoPartition = DimensionExcludeAutoPartition(dimension),
            .earliestDate = DimensionLowValue(dimension),
            .latestDate = DimensionHighValue(dimension),
            .defaultCategory = CategoryGetCode(DimensionDefaultCategory(dimension))};
}

// Checks a name without storing it. The normalised text is compared, so texts that differ only in
// what NormalizeName evens out clash. A null dimension may be passed: the name is then checked
// against all dimensions. Only a change of an existing name asks about incremental updates; a
// first name or the same name passes without it.
Outcome DimensionEditName(Ref<Dimension> dimension, std::string_view text) {
    const std::string name = NormalizeName(text);
    if (name.empty()) return fail(MessageId::DimensionNameNeeded);
    for (Ref<Dimension> other : modelDimensions.of(session().application))
        if (other != dimension && other->name.view() == name) return fail(MessageId::DimensionNameTaken);
    const bool renamed = dimension && dimension->name && dimension->name.view() != name;
    return renamed ? ApplicationCheckIncremental(MessageId::MayInvalidateRenameDimension) : MessageId::None;
}

// Checks the settings and asks the user for consent, but sets no field of the dimension; its one
// result besides the outcome is settings.deleteDates. A refused question gives SilentCancel.
// DimensionUpdate doesn't repeat these checks, so settings should pass through here first.
Outcome DimensionVerify(Ref<Dimension> dimension, DimensionSettings& settings) {
    if (!dimension) return MessageId::None;
    return guarded([&]() -> Outcome {
        // Consent from an earlier check must not carry over when the caller passes the same
        // settings again.
        settings.deleteDates = false;
        TRY(DimensionEditName(dimension, settings.name));
        if (!isDate(settings.earliestDate)) return MessageId::EarliestDateInvalid;
        if (!isDate(settings.latestDate)) return MessageId::LatestDateInvalid;
        // Equal dates pass and make a range of one day.
        if (settings.latestDate < settings.earliestDate) return MessageId::DatesReversed;
        const bool was = dimension->time;
        // Asked only when a regular dimension becomes a time dimension. DimensionUpdate deletes
        // the currency tables under the same condition.
        if (settings.time && !was && hasCurrencyTable() &&
            !answersYes(MessageId::DeleteCurrencyWithSecondTime, dimension))
            return MessageId::SilentCancel;
        // Applies in both directions: with a virtual cube a dimension can neither become a time
        // dimension nor stop being one.
        if (settings.time != was && ApplicationHasVirtualCube()) return MessageId::PartitionedNeedsOneTimeDimension;
        if (!settings.time && was && hasDateLevel(dimension)) {
            if (!answersOk(MessageId::MakeTimeDimensionRegular, dimension)) return MessageId::SilentCancel;
            settings.deleteDates = true;
        }
        // The range matters only to a dimension that is and stays a time dimension and has
        // categories. Moving the latest date from 99991231 to 20301231 then asks first, while an
        // empty dimension takes the new range without a question.
        const bool newRange =
            settings.earliestDate != dimension->earliestDate || settings.latestDate != dimension->latestDate;
        if (was && settings.time && newRange && DimensionHasCategories(dimension)) {
            if (!answersOk(MessageId::DateRangeRemovesCategories, dimension)) return MessageId::SilentCancel;
            settings.deleteDates = true;
        }
        // An empty code means no default category and passes; any other must belong to an existing
        // category.
        if (!settings.defaultCategory.empty() && !DimensionFindCategoryByCatCode(dimension, settings.defaultCategory)) {
            return Outcome(MessageId::DefaultCategoryNotFound, DimensionGetName(dimension));
        }
        return MessageId::None;
    });
}

namespace {

// Only warns, once for each association without its column; the answer is ignored and the update
// goes on. The name comes from the settings because the dimension still has its old one at this
// point.
void warnOfMissingColumns(Ref<Dimension> dimension, const std::string& name) {
    for (Ref<Association> column; (column = DimensionNextAssociation(dimension, column));) {
        if (columnExists(column)) continue;
        Message_PutMessage({MessageId::LevelLabelColumnNotFound, name}, dimension);
    }
}

Outcome deleteDates(Ref<Dimension> dimension) {
    for (Ref<Level> level; (level = DimensionNextLevel(dimension, level));) TRY(LevelDeleteDates(level));
    return MessageId::None;
}

// Works in two passes. The first gives each level that has neither a rank nor a date function the
// rank of the level before it plus 10: ranks 0, 0 become 10, 20, and 30, 0 become 30, 40. The
// second checks all ranks, including those just given.
Outcome rankLevels(Ref<Dimension> dimension) {
    std::uint16_t before = 0;
    for (Ref<Level> level; (level = DimensionNextLevel(dimension, level)); before = level->timeRank)
        if (level->timeRank == 0 && level->dateFunction == DateFunction::None)
            edit(level).timeRank = static_cast<std::uint16_t>(before + 10);
    for (Ref<Level> level; (level = DimensionNextLevel(dimension, level));) {
        // The check gets a local copy, and nothing here writes it back to the level. A rank that
        // fails is shown to the user, and only Cancel stops the update; any other answer keeps the
        // rank.
        std::uint16_t rank = level->timeRank;
        const Outcome error = LevelCheckTimeRank(level, rank, level->dateFunction, {});
        if (error != MessageId::None && Message_PutMessage(error, level) == Answer::Cancel)
            return MessageId::SilentCancel;
    }
    return MessageId::None;
}

// Takes from the levels what makes them date levels, then removes the relative times.
// DimensionUpdate clears the time flag and the current period afterwards.
Outcome makeRegular(Ref<Dimension> dimension) {
    for (Ref<Level> level; (level = DimensionNextLevel(dimension, level));) {
        // The dates are deleted while the level still has its date function.
        TRY(LevelDeleteDates(level));
        if (level->dateFunction != DateFunction::None) change(level, &Level::dateFunction, DateFunction::None);
    }
    // Takes the first relative time anew on each turn, so the loop ends only because either
    // deletion also takes it off the list. One with a category goes by way of erasing that
    // category.
    while (const Ref<RelativeTime> time = relativeTimesOf.first(dimension)) {
        const Ref<Category> special = TimeCategory(time);
        TRY(special ? erase(special) : (TimeDelete(time), MessageId::None));
    }
    return MessageId::None;
}

// The first thing about the date levels that the user should look at.
void warnOfDateLevels(Ref<Dimension> dimension) {
    // Looks for a source level without a date function directly above a level that has one and
    // generates dates. The first found is reported and ends the function, so the user gets at most
    // one message.
    for (Ref<Category> path; (path = RootNextMapDrill(dimension->root, path));)
        for (Ref<Level> level; (level = DrillNextLevel(path, level));) {
            const Ref<Level> next = level->next;
            if (!level->fromSource || level->dateFunction != DateFunction::None || !next ||
                next->dateFunction == DateFunction::None || next->dateGeneration == DateGeneration::None)
                continue;
            Message_PutMessage({MessageId::LevelWithoutDateFunction, LevelGetQualifiedName(level)}, level);
            return;
        }
    // Down each path the date functions must strictly increase in the order of their enumerators;
    // levels without one are skipped. With values 1, 3, 3 the second 3 gives the warning. `last`
    // starts anew on each path, as paths are judged separately.
    for (Ref<Category> path; (path = RootNextMapDrill(dimension->root, path));) {
        DateFunction last = DateFunction::None;
        for (Ref<Level> level; (level = DrillNextLevel(path, level));) {
            if (level->dateFunction == DateFunction::None) continue;
            if (level->dateFunction <= last) {
                Message_PutMessage(MessageId::DateLevelsOutOfOrder, dimension);
                return;
            }
            last = level->dateFunction;
        }
    }
}

// No cube can be built until these measures roll up along time as they do elsewhere.
void warnOfTimeRollups() {
    const auto dimensions = modelDimensions.of(session().application);
    const auto measures = modelMeasures.of(session().application);
    // The new time dimension counts too, because DimensionUpdate sets its flag before calling
    // this.
    if (std::ranges::count_if(dimensions, [](Ref<Dimension> each) { return each->time; }) < 2) return;
    Message message(MessageId::TimeRollupNeedsOneTimeDimension);
    Ref<Measure> first;
    for (Ref<Measure> measure : measures) {
        if (measure->timeRollup == TimeRollup::Default) continue;
        // The names follow the message text on a new line, parted by commas, such as "Sales,
        // Stock". The first measure listed is also the object the message is attached to; when all
        // use the default rollup there is no message.
        message.text += (first ? ", " : "\n") + measure->name.str();
        if (!first) first = measure;
    }
    if (first) Message_PutMessage(message, first);
}

}  // namespace

// Carries out settings that DimensionVerify has passed. Levels and dates are dealt with while the
// dimension still has its old flag and range, then the fields are set, and the warnings that read
// the new state come last. An error or a Cancel on the way fails the whole block.
Outcome DimensionUpdate(Ref<Dimension> dimension, const DimensionSettings& settings) {
    if (!dimension) return MessageId::None;
    return allOrNothing([&]() -> Outcome {
        // Kept because the flag is overwritten below and later steps still need to know what it
        // was.
        const bool was = dimension->time;
        warnOfMissingColumns(dimension, settings.name);
        if (settings.time) {
            TRY(rankLevels(dimension));
        } else if (was) {
            TRY(makeRegular(dimension));
        }
        // After a change of range the dates go here, before the new limits are stored.
        if (settings.deleteDates) TRY(deleteDates(dimension));
        if (settings.time && !was && hasCurrencyTable()) TRY(CurrencyDeleteAll());

        DimensionSetName(dimension, settings.name);
        if (settings.time != was) {
            // The flag must be set before warnOfTimeRollups counts the time dimensions. A regular
            // dimension has no current period, so that is cleared with the flag.
            edit(dimension).time = settings.time;
            if (!settings.time) edit(dimension).currentPeriod = {};
            if (settings.time) warnOfTimeRollups();
            ChangeScope::repaint(VisualKind::CategorySheet, Paint::NameChanged);
        }
        Dimension& fields = edit(dimension);
        fields.earliestDate = settings.earliestDate;
        fields.latestDate = settings.latestDate;
        fields.manualPeriods = settings.manualPeriods;
        fields.excludeAutoPartition = settings.excludeAutoPartition;
        // The code is looked up after the deletions above, so a date category they removed is no
        // longer found.
        fields.defaultCategory = ObjectUniqueId(DimensionFindCategoryByCatCode(dimension, settings.defaultCategory));
        levelsChanged(dimension);
        if (settings.time) warnOfDateLevels(dimension);
        // The lock is passed down only when the dimension's own setting changes. Otherwise levels
        // that were locked or unlocked one by one keep their state.
        if (dimension->newCategoriesLocked != settings.newCategoriesLocked) {
            edit(dimension).newCategoriesLocked = settings.newCategoriesLocked;
            for (Ref<Level> level; (level = DimensionNextLevel(dimension, level));)
                change(level, &Level::newCategoriesLocked, settings.newCategoriesLocked);
        }
        noteChanged(dimension);
        ChangeScope::repaint(VisualKind::DimensionMap, Paint::StructureChanged);
        ChangeScope::repaint(VisualKind::LevelSheet, Paint::NameChanged);
        return MessageId::None;
    });
}

// The settings are taken by value because DimensionVerify notes the user's consent in them for
// DimensionUpdate; the caller's copy stays as it was.
Outcome DimensionOk(Ref<Dimension> dimension, DimensionSettings settings) {
    if (!dimension) return MessageId::None;
    const Outcome error = DimensionVerify(dimension, settings);
    return error == MessageId::None ? DimensionUpdate(dimension, settings) : error;
}

// A null period clears the current one, and setting the same period again does nothing. A period
// must be a primary category of this very dimension.
Outcome DimensionSetCurrentPeriod(Ref<Dimension> dimension, Ref<Category> period) {
    if (!dimension || dimension->currentPeriod == period) return MessageId::None;
    if (period && !CategoryPrimary(period)) return fail(MessageId::CurrentPeriodIsSpecial);
    if (period && period->dimension != dimension) return fail(MessageId::OnlyWithinDimension);
    return allOrNothing([=] {
        const Ref<Category> before = dimension->currentPeriod;
        edit(dimension).currentPeriod = period;
        ChangeScope::repaint(VisualKind::DimensionSheet, Paint::NameChanged);
        // The period before or the new one may be null, when there was none or it is being
        // cleared.
        for (const Ref<Object> object : {Ref<Object>(before), Ref<Object>(period), Ref<Object>(dimension)})
            if (object) noteChanged(object);
        return setRelativeTimesLater(dimension);
    });
}

// Moves childless categories that ended up above the last level of the first path down to that
// level. With levels Country and Region, a country without children becomes a member of Region. A
// path without levels is left alone and is no error.
Outcome DimensionAlignLeaves(Ref<Dimension> dimension, std::string_view column) {
    return allOrNothing([&]() -> Outcome {
        const Ref<Category> path = RootFirstDrill(DimensionRoot(dimension));
        const Ref<Level> last = DrillLastLevel(path);
        if (!last) return MessageId::None;
        // The categories are collected first, so the walk is over before their levels and kinds
        // change. Those without a level are left out.
        std::vector<Ref<Category>> leaves;
        TreeWalk walk(path);
        while (const Ref<Category> category = walk.next())
            if (category->level != last && CategoryKidCount(category) == 0 && category->level)
                leaves.push_back(category);
        // The keys are set aside before a category leaves its level and put back once all have
        // moved, so this order must stay.
        KeysAside keys;
        for (const Ref<Category> leaf : leaves) {
            keys.takeParents(leaf);
            leaveLevel(leaf);
            TRY(enterLevel(leaf, last));
            if (leaf->kind == CategoryKind::Parent) TRY(changeKind(leaf, CategoryKind::Leaf));
        }
        TRY(keys.restore());
        const Ref<Association> source = AssociationCreate(0, last, AssociationType::Column, AssociationRole::Source);
        if (!source) return session().error;
        AssociationSetObjectReferenceName(source, column);
        return MessageId::None;
    });
}

// ---- Deleting

Outcome DimensionDelete(Ref<Dimension> dimension) {
    if (!dimension) return MessageId::None;
    // A cube group that has this as its main dimension blocks the deletion; other cube definitions
    // don't. This and both questions come before the first change, so a refusal leaves the model
    // untouched.
    for (Ref<CubeDefinition> cube : modelCubes.of(session().application)) {
        const Ref<CubeGroup> group = as<CubeGroup>(cube);
        if (!group || group->mainDimension != dimension) continue;
        return fail(MessageId::DimensionUsedByCube, DimensionGetName(dimension), group->name.str());
    }
    // Worked out now because the dimension no longer exists when the result is used at the end.
    const bool endsCurrency = dimension->time && hasCurrencyTable();
    if (endsCurrency && !answersYes(MessageId::DeleteCurrencyWithTimeDimension, dimension))
        return fail(MessageId::SilentCancel);
    if (DimensionHasCategories(dimension) && !answersYes(MessageId::RemoveDimensionWithCategories, dimension))
        return fail(MessageId::SilentCancel);
    return allOrNothing([=] {
        // For a time dimension the user is asked once more, also after an earlier warning.
        if (dimension->time) session().incrementalWarning = IncrementalWarning::None;
        TRY(ApplicationCheckIncremental(MessageId::MayInvalidateDeleteDimension));
        tellLeaves(dimension);
        // The contents go before the dimension itself: calculation definitions, views, roots,
        // remaining levels, then associations. Each loop fetches an item afresh instead of
        // stepping on from a deleted one, and ends only because the call in it removes that item.
        TRY(DimensionRemoveCalcDefAll(dimension));
        while (const Ref<View> view = viewsOf.last(dimension)) dropView(view);
        while (const Ref<RootPart> root = rootsOf.last(dimension)) TRY(RootDelete(root->category));
        while (const Ref<Level> level = DimensionNextLevel(dimension, {})) TRY(eraseLevel(level));
        while (const Ref<Association> column = DimensionNextAssociation(dimension, {})) {
            UniqueRemoveAssociation(dimension->id, column);
            deleteObject(column);
        }
        ApplicationRemovePartitionDimension(dimension);
        // A dimension that was created but not linked is in no list and was not counted, so the
        // count must not go down for it.
        if (modelDimensions.contains(dimension)) {
            modelDimensions.remove(session().application, dimension);
            changeCount(-1);
        }
        // Noted while the object still exists; it must not be used after deleteObject.
        noteDeleted(dimension);
        deleteObject(dimension);
        repaintLists();
        return endsCurrency ? CurrencyDeleteAll() : MessageId::None;
    });
}

}  // namespace engine
