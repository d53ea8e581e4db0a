// The settings of a level: checked as a whole, then applied to the level and all of its categories.
#include <algorithm>

#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/dategeneration.h"
#include "builder/engine/dimension/timedimension.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/expr/calc/dates.h"
#include "builder/engine/model/measureedit.h"
#include "platform/result.h"

namespace engine {
namespace {

// Partition numbers run from 0 to 15.
constexpr std::uint16_t Partitions = 16;
// Serves as the upper limit where no level below has a rank. Ranks have to stay under it.
constexpr std::uint16_t HighestRank = 30000;

// 10 for years to 50 for days.
std::uint16_t standardRank(DateFunction function) {
    // These two have no standard rank, which 0 stands for. The others follow from their slot, so
    // slot 2 gives 30.
    const bool any = function == DateFunction::None || function == DateFunction::LunarYear;
    return any ? std::uint16_t{0} : static_cast<std::uint16_t>(10 * (slotOf(function) + 1));
}

Outcome checkShare(Ref<Level> level, Ref<Dimension> dimension, ObjectId share) {
    // A value that doesn't change passes without a look at the object behind it.
    if (share == 0 || share == LevelShareUniqueId(level)) return MessageId::None;
    const Ref<Object> object = UniqueObject(share);
    if (const Ref<Category> category = as<Category>(object))
        return category->dimension == dimension ? MessageId::None : MessageId::ShareObjectInvalid;
    const Ref<Level> other = as<Level>(object);
    if (!other || other->dimension != dimension) return MessageId::ShareObjectInvalid;
    // The other level must lie somewhere above this one. A level that is yet to be made has no
    // place, so this can't be checked for it.
    return level && !isFrom(other->next, level) ? MessageId::ShareLevelNotAncestor : MessageId::None;
}

Outcome checkPartition(Ref<Level> level, std::uint16_t partition) {
    // Leaving the partition as it is raises no question and passes even where a new choice of the
    // same number would not.
    if (partition == LevelPartition(level)) return MessageId::None;
    TRY(ApplicationCheckIncremental(MessageId::MayInvalidatePartitionLevel));
    // Partition 0 is accepted on any path, and a level that is yet to be made isn't checked for
    // its path.
    if (partition != 0 && level && !LevelInPrimaryDrill(level)) return MessageId::PartitionLevelNotInPrimaryPath;
    return partition >= Partitions ? MessageId::PartitionOutOfRange : MessageId::None;
}

// Years above quarters, quarters above months and so on, also past levels without dates.
Outcome checkOrder(Ref<Level> level, DateFunction function) {
    if (function == DateFunction::None || function == level->dateFunction) return MessageId::None;
    // Every path through the level is checked, since the levels above can differ from one to the
    // other.
    for (Ref<DrillMembership> place : membershipsOf.of(level)) {
        // Tells whether a level met on the way lies above or below this one. Those above need a
        // smaller function and those below a greater one, and equal ones fail on either side.
        // Between a quarter and a day level month is accepted, but quarter is not. The level
        // itself is skipped, as it still has its old function.
        bool passed = false;
        for (Ref<Level> other; (other = DrillNextLevel(place->drillPath, other));) {
            if (other == level)
                passed = true;
            else if (other->dateFunction != DateFunction::None &&
                     (passed ? other->dateFunction <= function : other->dateFunction >= function))
                return MessageId::DateLevelsOutOfOrder;
        }
    }
    return MessageId::None;
}

}  // namespace

// A rank has to lie strictly between those of the levels above and below, on every path. A rank of
// 0 asks for one to be chosen, which is handed back through the parameter.
Outcome LevelCheckTimeRank(Ref<Level> level, std::uint16_t& rank, DateFunction function, std::string_view name) {
    if (!level || session().batchSpecifications) return MessageId::None;
    for (Ref<DrillMembership> place : membershipsOf.of(level)) {
        // The level below is the same on all paths, while the one above depends on the path.
        const Ref<Level> below = level->next;
        const std::uint16_t lower = LevelTimeRank(LevelHigherLevel(level, place->drillPath));
        const std::uint16_t upper = below && below->timeRank != 0 ? below->timeRank : HighestRank;
        const auto fits = [&](int candidate) { return candidate > lower && candidate < upper; };
        // Happens on the first path at most, unless the choice comes out as 0 again. The rank
        // chosen there is then tested against the levels above on the other paths.
        if (rank == 0) {
            const int standard = standardRank(function);
            // Without a standard rank that fits, 10 more than above is taken if there is room, or
            // else the middle. Above 10 with no ranked level below gives 20, between 10 and 20
            // gives 15. Between 10 and 11 nothing fits: the middle is 10, and the test that
            // follows fails.
            const int free = upper - lower > 20 ? lower + 10 : (lower + upper) / 2;
            rank = static_cast<std::uint16_t>(standard != 0 && fits(standard) ? standard : free);
        }
        if (fits(rank)) continue;
        // Which message is used depends on whether a level below sets the upper limit.
        return fail(upper == HighestRank ? MessageId::TimeRankWrong : MessageId::TimeRankOutOfRange,
                    name.empty() ? LevelGetQualifiedName(level) : std::string(name), rank, lower, upper);
    }
    return MessageId::None;
}

// Gives the present state in the form that LevelOk and LevelUpdate take, so a caller can change a
// few fields and hand the rest back. Whether package queries are kept is not part of the level and
// stays at its default.
LevelSettings levelSettings(Ref<Level> level) {
    return {.name = LevelGetName(level),
            .dateFunction = LevelSpecialFunction(level),
            .dateGeneration = LevelDateValueOption(level),
            .dateFormat = LevelGetCatLabFormat(level),
            .timeRank = LevelTimeRank(level),
            .partition = LevelPartition(level),
            .share = LevelShareUniqueId(level),
            .retention = LevelRetention(level),
            .blankSubstitute = LevelGetBlankSubstitute(level),
            .text = LevelGetFormat(level),
            .unique = LevelUnique(level),
            .uniqueMove = LevelUniqueMove(level),
            .newCategoriesLocked = LevelNewCategoriesLocked(level),
            .refreshLabels = LevelRefreshLabels(level),
            .refreshShortNames = LevelRefreshTags(level),
            .refreshDescriptions = LevelRefreshDescriptions(level)};
}

// Checks without applying anything to the level, but can fill in the time rank in the settings. An
// empty level stands for one that is yet to be made, and then the dimension has to be given.
Outcome LevelVerify(Ref<Level> level, Ref<Dimension> dimension, LevelSettings& settings) {
    return guarded([&]() -> Outcome {
        if (!dimension) dimension = LevelDimension(level);
        TRY(checkPartition(level, settings.partition));
        TRY(checkShare(level, dimension, settings.share));
        if (dimension->time) {
            TRY(LevelCheckTimeRank(level, settings.timeRank, settings.dateFunction, settings.name));
        } else if (settings.dateFunction != DateFunction::None) {
            return MessageId::DateFunctionInRegularDimension;
        }
        // A new level has no old name and no neighbours on a path, so the remaining checks don't
        // apply to it.
        if (!level) return ApplicationCheckIncremental(MessageId::MayInvalidateAddLevel);
        // Compared in normalized form, so a different spelling of the same name doesn't count as
        // renaming.
        if (NormalizeName(settings.name) != level->name.view())
            TRY(ApplicationCheckIncremental(MessageId::MayInvalidateRenameLevel));
        return checkOrder(level, settings.dateFunction);
    });
}

Ref<Measure> countingMeasure(Ref<Level> level) {
    // Gives the first such measure. The level must not be empty, or the first measure that counts
    // no level at all would be found.
    for (Ref<Measure> measure : modelMeasures.of(session().application))
        if (measure->countedLevel == level) return measure;
    return {};
}

// Marks the queries made from packages whose content may depend on this dimension. With a column
// given, a query that contains it is marked even if no level is fed by it.
void packageQueriesChanged(Ref<Dimension> dimension, Ref<Association> column) {
    if (!ApplicationUsesFlarel()) return;
    const auto feeds = [=](Ref<Query> query) {
        if (column && SourceFindElementByAssociation(query, column)) return true;
        Ref<Level> level;
        // Ends at the first level that the query feeds, directly or through a lower one, or with
        // an empty level after the last. The result says which of the two it was.
        while ((level = DimensionNextLevel(dimension, level)) && LevelInSource(level, query) == 0) {
        }
        return bool(level);
    };
    for (Ref<Source> source : modelSources.of(session().application)) {
        const Ref<PackageSource> package = as<PackageSource>(source);
        if (!package) continue;
        for (Ref<Source> made : packageQueries.of(package))
            if (feeds(as<Query>(made))) QuerySetSQLneedsSynch(as<Query>(made), false);
    }
}

// ---- Applying them

bool columnExists(Ref<Association> column) {
    // One source that has the column is enough, whichever it is. A package is searched through its
    // queries as well as by itself.
    for (Ref<Source> source : modelSources.of(session().application)) {
        if (SourceFindElementByAssociation(source, column)) return true;
        if (const Ref<PackageSource> package = as<PackageSource>(source)) {
            // Its items are known by the queries made from it, and only then.
            if (column->kind == AssociationType::PackageItem && !package->queries) return true;
            for (Ref<Source> query : packageQueries.of(package))
                if (SourceFindElementByAssociation(query, column)) return true;
        }
    }
    return false;
}

namespace {

// Gives messages but no error, so LevelUpdate goes on after it.
void reportMissingColumns(Ref<Level> level) {
    for (Ref<Association> column;
         (column = LevelNextAssociation(level, column, AssociationType::None, AssociationRole::None));) {
        // Columns for drill-through are not looked for.
        if (column->role == AssociationRole::DrillThrough || columnExists(column)) continue;
        // Stays in place for labels and for any role that has no message of its own below.
        MessageId message = MessageId::LevelLabelColumnNotFound;
        switch (column->role) {
            case AssociationRole::Source:
                message = MessageId::LevelColumnNotFound;
                break;
            case AssociationRole::Description:
                message = MessageId::LevelDescriptionColumnNotFound;
                break;
            case AssociationRole::Tag:
                message = MessageId::LevelShortNameColumnNotFound;
                break;
            case AssociationRole::CategoryCode:
                message = MessageId::LevelCodeColumnNotFound;
                break;
            case AssociationRole::OrderBy:
                message = MessageId::LevelOrderColumnNotFound;
                break;
            default:
                break;
        }
        Message_PutMessage(missingColumn(message, LevelGetEffectiveName(level), column), level);
    }
}

// A saved model may have lost the column since, and must open all the same.
Outcome checkWithoutSource(Ref<Level> level, const LevelSettings& settings) {
    if (level->fromSource || session().batchSpecifications) return MessageId::None;
    if (settings.dateFunction != DateFunction::None) return MessageId::DateLevelNeedsDateColumn;
    if (LevelHasSubdimension(level)) return MessageId::LevelColumnHasSubdimensions;
    if (LevelJoiningLevel(level)) return MessageId::ConvergenceNeedsSourceLevel;
    // Labels need a source column beside them, so a label column alone is refused.
    return LevelNextAssociation(level, {}, AssociationType::None, AssociationRole::Label)
               ? MessageId::LabelColumnWithoutSource
               : MessageId::None;
}

Outcome checkNotUnique(Ref<Level> level) {
    // Measures that count a level and currencies that take their dates from it both rely on unique
    // categories. The name of the measure goes into the message.
    if (const Ref<Measure> measure = countingMeasure(level)) {
        return Outcome(MessageId::LevelMustStayUnique, measure->name.str());
    }
    for (Ref<Currency> currency : modelCurrencies.of(session().application))
        if (currency->dateLevel == level) return MessageId::CurrencyLevelNotUnique;
    return MessageId::None;
}

// Labels come with the data, but where their column is also that of the source values or of the order.
void takeKnownLabels(Ref<Level> level, Tag column) {
    const Ref<Category> drillPath = LevelDrill(level);
    const Ref<Association> source = LevelNextAssociation(level, {}, AssociationType::None, AssociationRole::Source);
    const bool isSource = source && source->reference == column;
    // For a label column that is neither of the two, no category holds its values yet, and they
    // stay as they are until data is read.
    if (!column || (!isSource && LevelOrderByColumnName(level, drillPath) != column)) return;
    for (Ref<Category> category : categoriesOf.of(level)) {
        const Ref<CategoryLink> link = linkOn(category, drillPath);
        // Source values are preferred if the column serves both purposes. The order is kept with
        // the link on the level's own drill path, and a category without such a link gives
        // nothing.
        const Tag label = isSource ? category->sourceValue : link ? link->order : Tag();
        // An empty value leaves the old label alone.
        if (label) setTag(edit(category).label, label);
    }
}

// What follows from columns that were given since the last time.
void refreshTexts(Ref<Level> level) {
    // Tells whether a column of this role was given since the last time and clears the mark, so
    // each one takes effect once.
    const auto pending = [level](AssociationRole role) {
        const auto index = static_cast<std::size_t>(role);
        if (!level->refreshPending[index]) return false;
        edit(level).refreshPending[index] = false;
        return true;
    };
    const Ref<Association> label = LevelNextAssociation(level, {}, AssociationType::None, AssociationRole::Label);
    // Fetched up front because the mark must be cleared in any case. Within the condition for the
    // order it could be skipped, and would still be set next time.
    const bool sourceChanged = pending(AssociationRole::Source);
    // The mark is tested first, so that it is cleared even when there is no label column.
    if (pending(AssociationRole::Label) && label) takeKnownLabels(level, label->reference);
    if (pending(AssociationRole::OrderBy) || sourceChanged) refreshOrdering(level);
    // These are read with the data.
    for (const AssociationRole role :
         {AssociationRole::Tag, AssociationRole::Description, AssociationRole::CategoryCode})
        pending(role);
}

// Categories without a parent on a drill path hang on the path itself. They move to its orphanage, if it has one by
// now.
Outcome reattachBelowPaths(Ref<Level> level) {
    const DateCounting progress(level->categoryCount);
    for (Ref<DrillMembership> place : membershipsOf.of(level)) {
        const Ref<Category> orphanage = ParentOrphanage(place->drillPath);
        // The orphanage has to lie on a level nearer the root. With the orphanage at distance 2,
        // categories of a level at 3 can move there, but those of a level at 2 can't.
        if (!orphanage || !orphanage->level || orphanage->level->distance >= level->distance) continue;
        // A link from the path to the category shows that it hangs there directly. Those with a
        // parent on this path stay where they are.
        for (Ref<Category> category : categoriesOf.of(level))
            if (findLink(place->drillPath, category)) TRY(CategoryMoveWithinLevel(category, orphanage));
    }
    return MessageId::None;
}

// Those that are taken as they are.
void store(Ref<Level> level, const LevelSettings& settings) {
    // Overwrites the old date function and generation, so LevelUpdate has to compare them with the
    // new ones before it comes here. Name, uniqueness, retention, share, time rank and date format
    // have effects of their own and are set there.
    Level& fields = edit(level);
    fields.uniqueMove = settings.uniqueMove;
    fields.newCategoriesLocked = settings.newCategoriesLocked;
    fields.dateFunction = settings.dateFunction;
    fields.dateGeneration = settings.dateGeneration;
    fields.partition = settings.partition;
    fields.refreshLabels = settings.refreshLabels;
    fields.refreshShortNames = settings.refreshShortNames;
    fields.refreshDescriptions = settings.refreshDescriptions;
    // An empty text is replaced by the standard one, so a level can't be left without it.
    TagUpdate(fields.blankSubstitute, settings.blankSubstitute.empty()
                                          ? language::LoadStringT(MessageId::BlankSubstitute)
                                          : settings.blankSubstitute);
    TagUpdate(fields.text, settings.text);
}

}  // namespace

// Applies the settings without checking them as LevelVerify does, so a caller other than LevelOk
// has to verify them first. A failure at any step ends the whole.
Outcome LevelUpdate(Ref<Level> level, const LevelSettings& settings) {
    if (!level) return MessageId::None;
    return allOrNothing([&] {
        const Ref<Dimension> dimension = level->dimension;
        reportMissingColumns(level);
        TRY(checkWithoutSource(level, settings));
        if (dimension->time) LevelSetTimeRank(level, settings.timeRank);
        // True for a change to another date function, not for giving dates up: categories then
        // stay.
        const bool newDates =
            settings.dateFunction != DateFunction::None && settings.dateFunction != level->dateFunction;
        // The existing categories don't belong to the new function. They go together with what is
        // below them, since keeping children is not asked for.
        if (newDates && level->categories) TRY(LevelPurge(level, false));
        if (level->unique != settings.unique) TRY(LevelSetUnique(level, settings.unique));

        LevelSetRetention(level, settings.retention);
        if (settings.share != LevelShareUniqueId(level)) TRY(setShare(level, settings.share));
        if (NormalizeName(settings.name) != level->name.view()) LevelSetName(level, settings.name);
        // Found out before store replaces the old value. Only the step to generating all matters,
        // not having done so before.
        const bool generatesAll =
            settings.dateGeneration == DateGeneration::All && level->dateGeneration != DateGeneration::All;
        store(level, settings);
        refreshTexts(level);
        if (settings.dateFunction != DateFunction::None) {
            // An empty format means the usual one for the date function.
            const std::string format = settings.dateFormat.empty()
                                           ? calc::GetDefaultDateFrmtString(settings.dateFunction)
                                           : settings.dateFormat;
            // Categories get new labels only if the format is really a different one.
            if (TagUpdate(edit(level).dateFormat, format)) relabelDates(level);
        } else if (generatesAll) {
            // Reached by levels without dates alone, as the other branch has taken the rest.
            TRY(reattachBelowPaths(level));
        }
        levelsChanged(dimension);
        if (!settings.keepPackageQueries) packageQueriesChanged(dimension);
        noteChanged(level);
        ChangeScope::repaint(VisualKind::DimensionMap, Paint::NameChanged);
        ChangeScope::repaint(VisualKind::LevelSheet, Paint::NameChanged);
        return ApplicationFinishUserAct();
    });
}

// Takes the settings by value because LevelVerify may choose a time rank, which LevelUpdate then
// has to receive.
Outcome LevelOk(Ref<Level> level, LevelSettings settings) {
    if (!level) return MessageId::None;
    const Outcome error = LevelVerify(level, LevelDimension(level), settings);
    return error == MessageId::None ? LevelUpdate(level, settings) : error;
}

// Making a level unique is left to makeUnique, which may refuse it. Giving uniqueness up is
// refused where paths meet, where a measure counts the level and where a currency takes its dates
// from it.
Outcome LevelSetUnique(Ref<Level> level, bool unique) {
    if (!level) return MessageId::None;
    if (level->unique == unique) return MessageId::None;
    if (!unique && LevelJoiningLevel(level)) return fail(MessageId::ConvergenceLevelNotUnique);
    if (!unique)
        if (const Outcome error = checkNotUnique(level); error != MessageId::None) return fail(error);
    TRY(makeUnique(level, unique));
    // A unique level can feed those above it, so a change can alter which queries feed the
    // dimension.
    packageQueriesChanged(level->dimension);
    noteChanged(level);
    ChangeScope::repaint(VisualKind::DimensionMap, Paint::NameChanged);
    ChangeScope::repaint(VisualKind::LevelSheet, Paint::NameChanged);
    return MessageId::None;
}

void LevelSetRetention(Ref<Level> level, Inclusion retention) {
    if (!level) return;
    if (level->retention == retention) return;
    const bool suppress = retention == Inclusion::Suppress;
    // Stored for every value, but categories are touched for suppression alone. Going back to
    // another value doesn't bring back those that were suppressed.
    change(level, &Level::retention, retention);
    constexpr unsigned LastUsedState = 2;
    // Applies to categories whose generation is 3 or more. Those already suppressed or clipped,
    // and those with a partition of their own, are left out.
    if (suppress)
        for (Ref<Category> category : categoriesOf.of(level))
            // The level's own partition doesn't need those without data.
            if (category->flags.generation > LastUsedState && !CategorySuppressed(category) &&
                !CategoryClipped(category) && UniquePartition(category->id) == 0)
                suppressCategory(category);
}

Outcome LevelSetCategoryStatus(Ref<Level> level, LevelStatus status) {
    if (!level) return MessageId::None;
    // Categories are changed one after the other, and an error in the middle relies on
    // allOrNothing to take back the earlier ones.
    return allOrNothing([=]() -> Outcome {
        bool asked = false;
        const auto ask = [&asked](MessageId message) {
            // The exchange gives the old value, so the first call asks and all later ones pass,
            // even with the other message. However many categories there are, the user sees one
            // question.
            return std::exchange(asked, true) ? MessageId::None : ApplicationCheckIncremental(message);
        };
        for (Ref<Category> category : categoriesOf.of(level)) {
            // Which question comes up depends on the category. Suppressing one that isn't clipped
            // asks about suppression, while clipping one, or changing one that is suppressed now,
            // asks about filtering. Showing one that isn't suppressed asks nothing.
            Outcome error = MessageId::None;
            if (status != LevelStatus::Clipped && !CategoryClipped(category) && status == LevelStatus::Suppressed)
                error = ask(MessageId::MayInvalidateSuppressLevel);
            else if (status == LevelStatus::Clipped || CategorySuppressed(category))
                error = ask(MessageId::MayInvalidateFilterLevel);
            // Whatever the reason, a refusal is passed on as cancelled.
            if (error != MessageId::None) return MessageId::Cancelled;
            if (status == LevelStatus::Shown) {
                // Showing means lifting both states, and the second is tried only if the first
                // could be lifted.
                error = CategorySetSuppressed(category, false);
                if (error == MessageId::None) error = CategorySetClipped(category, false);
            } else {
                error = status == LevelStatus::Clipped ? CategorySetClipped(category, true)
                                                       : CategorySetSuppressed(category, true);
            }
            if (error != MessageId::None) return error;
        }
        // The level takes the status after all its categories have it, including when it has none.
        change(level, &Level::status, status);
        return MessageId::None;
    });
}

// ---- Which sources feed it

Ref<Association> LevelGetAssociationforDataSource(Ref<Level> level, Ref<Source> source, AssociationRole role) {
    const Ref<Query> query = as<Query>(source);
    // Queries made from a package have a parent and use package items like the package itself.
    // Other sources use columns.
    const bool package = source && (source->kind == SourceKind::Package || (query && query->parent));
    // For the package itself the first item of that role is given without looking for it in the
    // source. For its queries, the search below has to find the item.
    if (package && source->sourceType == SourceType::Package)
        return LevelNextAssociation(level, {}, AssociationType::PackageItem, role);
    const AssociationType type = package ? AssociationType::PackageItem : AssociationType::Column;
    for (Ref<Association> column; (column = LevelNextAssociation(level, column, type, role));)
        if (SourceFindElementByAssociation(source, column)) return column;
    return {};
}

namespace {

// A column with only years can feed years, one with quarters also quarters, and so on.
bool detailSuffices(DateDetail detail, DateFunction function) {
    // Relies on the order of the date functions, with coarse ones first. Week and day suffice for
    // themselves alone, so a column with weeks can't feed months here. A detail not listed is let
    // through.
    switch (detail) {
        case DateDetail::Year:
            return function <= DateFunction::LunarYear;
        case DateDetail::Quarter:
            return function <= DateFunction::LunarQuarter;
        case DateDetail::Month:
            return function <= DateFunction::LunarMonth544;
        case DateDetail::Week:
            return function == DateFunction::Week;
        case DateDetail::Day:
            return function == DateFunction::Day;
        default:
            return true;
    }
}

}  // namespace

// Gives 2 if the query has the level's own source column, 1 if a lower level tells the category,
// and 0 if neither holds.
int LevelInSource(Ref<Level> level, Ref<Query> query) {
    constexpr int Directly = 2, ThroughLowerLevel = 1, No = 0;
    if (!level || !level->fromSource || !query) return No;
    const auto columnFor = [query](Ref<Level> fed) {
        return LevelGetAssociationforDataSource(fed, query, AssociationRole::Source);
    };
    if (const Ref<Association> column = columnFor(level)) {
        // In summarized data the rows are already combined by date, so the column must be detailed
        // enough for the level. Other queries aren't tested for this.
        const bool dates = query->preSummarized && level->dateFunction != DateFunction::None;
        const bool enough =
            !dates || detailSuffices(SourceFindElementByAssociation(query, column)->dateDetail, level->dateFunction);
        return enough ? Directly : No;
    }
    // With summarized data, lower levels are not used to find the parent.
    if (query->preSummarized) return No;
    // A unique category below tells its parent.
    for (Ref<Level> below = level->next; below; below = below->next)
        if (columnFor(below)) return below->unique ? ThroughLowerLevel : No;
    return No;
}

}  // namespace engine
