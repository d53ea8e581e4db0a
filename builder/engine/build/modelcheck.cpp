/*
 * Looks through the model for what keeps a build from working: sources without the columns they
 * need, settings that don't hold, functions that cubes can't compute. Findings go through a
 * FirstError, which ends the check at the first one in a build, but in a report writes a line and
 * goes on, so both modes share the same walks. The lines count towards a CheckCount that is handed
 * from check to check. Advice on left out levels and partitioning is added to the structure check
 * only in a report and never changes its outcome.
 */
#include "builder/engine/build/modelcheck.h"

#include <algorithm>

#include "builder/engine/build/cubeplan.h"
#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/drillpath.h"
#include "builder/engine/dimension/level.h"
#include "builder/engine/dimension/tree.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/expr/calculation.h"
#include "builder/engine/model/application.h"
#include "builder/engine/model/columnname.h"
#include "builder/engine/model/measure.h"
#include "builder/engine/model/measureedit.h"
#include "builder/engine/model/subset.h"
#include "builder/engine/session/message.h"
#include "builder/engine/sources/sourcecolumns.h"
#include "platform/result.h"

namespace engine {
namespace {

bool hasMeasure(Ref<Query> query) {
    // One measure with a column from this query is enough; the default states in useInBuild turn
    // on it.
    for (Ref<Measure> measure; (measure = MeasureNextMeasure(measure));)
        if (columnOf(measure, query)) return true;
    return false;
}

bool reportLine(MessageId prefix, const Outcome& message, std::uint32_t& count) {
    // Errors and warnings come with counters of their own, so 100 of each can be told: the 100th
    // line still goes out, the 101st returns false without a message.
    if (count >= CheckCount::Most) return false;
    ++count;
    const Message line(prefix, message);
    if (host().addModelCheckLine)
        host().addModelCheckLine(line, Answer::Ok);
    else
        Message_PutMessage(line);
    return true;
}

// The message of an error with its parameters kept for whoever shows it last.
class FirstError {
  public:
    FirstError(CheckMode mode, CheckCount& count) : mode_(mode), count_(count) {}

    // False when the check ends here.
    bool take(Outcome error) {
        if (error == MessageId::None) return true;
        if (first_ == MessageId::None) first_ = error;
        if (mode_ == CheckMode::Build) return false;
        // A false from here, once the limit is reached, doesn't end the check; further errors are
        // just not told.
        CheckReportError(error, count_);
        return true;
    }
    // Checks that ran after the first error may have cleared or replaced the one in the session,
    // so it goes through fail again before it is returned.
    Outcome first() const { return first_ == MessageId::None ? first_ : fail(first_); }

  private:
    CheckMode mode_;
    CheckCount& count_;
    Outcome first_ = MessageId::None;
};

// Refuses a function that cubes can't compute, by its name and that of the measure or category.
Outcome checkFunctions(Ref<Calculation> calculation, Ref<Object> owner) {
    // An owner without a calculation passes. Only the first unknown function is named, so a
    // calculation with two of them gives one error.
    const Ref<ExpressionToken> unknown = calculation ? firstUnknownToCubes(calculation) : Ref<ExpressionToken>();
    if (!unknown) return MessageId::None;
    return Outcome(MessageId::FunctionNotValid,
                   " (" + std::string(calc::textOf(unknown->code, true)) + ", " + ObjectGetNameEx(owner) + ")");
}

// Columns that no source has would leave a measure without values, or a level without categories.
Outcome checkColumns(Ref<Measure> measure) {
    // Every source column of a measure must exist: one that is missing is refused even if others
    // are there. Package items are passed over without a look.
    for (Ref<Association> column; (column = MeasureNextAssociation(measure, column, {}, AssociationRole::Source));)
        if (column->kind != AssociationType::PackageItem && !hasColumn(column))
            return missingColumn(MessageId::MeasureColumnNotFound, MeasureGetName(measure), column);
    return MessageId::None;
}
Outcome checkColumns(Ref<Level> level) {
    // Unlike a measure, a level is content with one column that exists, or with a package item. An
    // error comes only when it has source columns and none is found; it names the last of them.
    Ref<Association> missing;
    for (Ref<Association> column; (column = LevelNextAssociation(level, column, {}, AssociationRole::Source));) {
        if (column->kind == AssociationType::PackageItem || hasColumn(column)) return MessageId::None;
        missing = column;
    }
    if (!missing) return MessageId::None;
    return missingColumn(MessageId::LevelColumnNotFound, LevelGetEffectiveName(level), missing);
}

// Text files without names are only known by the number of their fields.
Ref<Column> columnBeyond(Ref<Query> query, std::size_t fields) {
    // Offsets count from 0: with 5 fields, offsets 0 to 4 are there and 5 is the first beyond.
    // Columns with an expression are passed over.
    for (Ref<Column> column; (column = QueryNextColumn(query, column));)
        if (!ColumnExpVal(column) && ColumnOffset(column) >= fields) return column;
    return {};
}
bool readsBeyondFields(Ref<Query> query, const std::string& path) {
    std::vector<FieldDescription> fields;
    if (QuerySourceType(query) != SourceType::Delimited) return false;
    // A file that can't be described counts as a mismatch too, so that checkColumns gets to the
    // session's error and returns that in place of a message about columns.
    if (const Outcome error = describeSource(path, query, fields); error != MessageId::None) return fail(error), true;
    return bool(columnBeyond(query, fields.size()));
}

bool isPrimaryPathCloaked(Ref<CubeDefinition> cube) {
    for (Ref<Dimension> dimension; (dimension = DimensionNextDimension(dimension));) {
        // One cloaked dimension suffices. Those without a view in the cube's scope, or without a
        // primary drill path, are passed over.
        const Ref<View> view = SubsetView(CubyScope(cube), dimension);
        const Ref<Category> path = RootPrimaryDrill(DimensionRoot(dimension));
        if (view && path && ViewCategoryStatus(view, path) == ViewStatus::Cloaked) return true;
    }
    return false;
}

Outcome blockerOf(Ref<CubeDefinition> cube) {
    // The first reason wins, so a cube with several faces only one of them at a time. Incremental
    // update counts only when the cube's status is Ok.
    if (CubyConsolidate(cube) == Consolidate::No) return MessageId::AdviceConsolidate;
    const Optimize optimize = CubyOptimize(cube);
    // Values up to Default pass by their order in the enum, so a new value in Optimize can change
    // what is refused here.
    if (optimize != Optimize::AutoPartition && optimize > Optimize::Default) return MessageId::AdviceAutoPartition;
    if (CubyStatus(cube) == CubeStatus::Ok && CubyIncrUpdate(cube)) return MessageId::AdviceIncrementalUpdate;
    return isPrimaryPathCloaked(cube) ? MessageId::AdvicePrimaryPathCloaked : MessageId::None;
}

// What is read for a query: its own source, which is "", and the files that cubes read in its place.
std::vector<std::string> pathsOf(Ref<Query> query) {
    // The empty path stands first, so a cube whose path for this query is empty adds nothing, and
    // a file that several cubes share is checked once.
    std::vector<std::string> paths = {""};
    if (useInBuild(query) != SourceUse::Cubes) return paths;
    for (Ref<CubeDefinition> cube; (cube = CubyNextCuby(cube));) {
        const std::string path = CubyGetClientSourcePath(cube, query);
        if (CubyMakeCube(cube) != MakeCube::Off && std::ranges::find(paths, path) == paths.end()) paths.push_back(path);
    }
    return paths;
}

// Names the first column for which the source has no field, and who uses it.
Outcome refuseMissingField(Ref<Query> query) {
    std::vector<FieldDescription> fields;
    TRY(describeSource({}, query, fields));
    const std::vector<Ref<Column>> lost = columnsWithoutField(query, fields);
    const bool hasNames = QuerySourceType(query) != SourceType::Delimited;
    // With names, the first column lost by name is taken; in a delimited file the position
    // decides, as in readsBeyondFields. When neither finds one, the message shows "-".
    const Ref<Column> missing = !hasNames      ? columnBeyond(query, fields.size())
                                : lost.empty() ? Ref<Column>()
                                               : lost.front();
    std::string user = QueryGetName(query);
    if (missing && missing->boundTo)
        if (const Ref<Association> association = associationsNaming.first(missing->boundTo))
            user = ObjectGetNameEx(AssociationOwner(association));
    constexpr std::size_t LongestShown = 200;
    std::string names;
    // The length is tested before a name is added: at 195 characters the next name still goes in
    // whole, so the text can pass 200, after which nothing is added.
    for (const FieldDescription& field : fields)
        if (names.size() < LongestShown) names += (names.empty() ? "" : ", ") + field.name;
    return {MessageId::ColumnExpected, missing ? ColumnGetName(missing) : "-", QueryGetName(query), user,
            hasNames ? names : std::to_string(fields.size())};
}

bool isFilledBy(Ref<Query> query, Ref<Level> level) {
    // An association alone isn't enough: the source must also have the element that it stands for.
    const Ref<Association> column = LevelGetAssociationforDataSource(level, query, AssociationRole::Source);
    return column && SourceFindElementByAssociation(query, column);
}
bool isFilled(Ref<Level> level) {
    for (Ref<Query> query; (query = QueryNextQuery(query));)
        if (isFilledBy(query, level)) return true;
    return false;
}

// In a unique level values are found wherever they stand.
Outcome levelLeftOut(Ref<Query> query, Ref<Category> drillPath) {
    // Say the query fills Year and Month, and another one fills Quarter between them. At Quarter
    // leftOut is set; at Month, if that isn't unique, both levels are reported. A unique Month
    // clears leftOut and the walk goes on. A level that no query fills isn't noted, and one left
    // out with nothing filled below it gives no message.
    Ref<Level> leftOut;
    for (Ref<Level> level; (level = DrillNextLevel(drillPath, level));) {
        if (!isFilledBy(query, level)) {
            if (isFilled(level)) leftOut = level;
        } else if (leftOut && !LevelUnique(level)) {
            return {MessageId::LevelLeftOut, QueryGetName(query), LevelGetEffectiveName(leftOut),
                    LevelGetEffectiveName(level)};
        } else {
            leftOut = {};
        }
    }
    return MessageId::None;
}

// Why the columns of a query don't fit what it reads.
Outcome checkColumns(Ref<Query> query, const std::string& path) {
    // The looks below can leave an error in the session. It is cleared first, as an older one
    // would be taken for the result of this check.
    session().error = MessageId::None;
    if (!IsAnySourceColumnMismatched(query, path) && !readsBeyondFields(query, path)) return MessageId::None;
    if (session().error != MessageId::None) return session().error;
    return path.empty() ? refuseMissingField(query) : columnsDiffer(query, path);
}

}  // namespace

SourceUse useInBuild(Ref<Query> query) {
    // The two default states depend on the query's measures: with a column for one it feeds cubes,
    // else only categories. States not listed, such as PopulateOnly, have no part in a build.
    switch (QueryStatus(query)) {
        case SourceStatus::CreateOnly:
        case SourceStatus::PopulateCreate:
            return SourceUse::Cubes;
        case SourceStatus::CreateDefault:
        case SourceStatus::PopulateCreateDefault:
            return hasMeasure(query) ? SourceUse::Cubes : SourceUse::Categories;
        case SourceStatus::CreateWhenPopulating:
        case SourceStatus::PopulateCreateWhenPopulating:
            return SourceUse::Categories;
        default:
            return SourceUse::None;
    }
}

bool isPopulated(Ref<Query> query) {
    const SourceStatus status = QueryStatus(query);
    return status == SourceStatus::PopulateOnly || status == SourceStatus::PopulateCreateDefault ||
           status == SourceStatus::PopulateCreateWhenPopulating || status == SourceStatus::PopulateCreate;
}

bool CheckReportWarning(const Outcome& warning, CheckCount& count) {
    return reportLine(MessageId::WarningPrefix, warning, count.warnings);
}
bool CheckReportError(const Outcome& error, CheckCount& count) {
    return reportLine(MessageId::ErrorPrefix, error, count.errors);
}

Outcome CheckModelSources(CheckMode mode, CheckCount& count) {
    FirstError errors(mode, count);
    for (Ref<Query> query; (query = QueryNextQuery(query));) {
        // A report also checks sources that the build itself leaves alone but a run for categories
        // reads, such as those with PopulateOnly.
        if (useInBuild(query) == SourceUse::None && (mode == CheckMode::Build || !isPopulated(query))) continue;
        for (const std::string& path : pathsOf(query))
            if (!errors.take(checkColumns(query, path))) return errors.first();
    }
    return errors.first();
}

Outcome CheckModelStructure(CheckMode mode, CheckCount& count) {
    FirstError errors(mode, count);
    for (Ref<Dimension> dimension; (dimension = DimensionNextDimension(dimension));) {
        DimensionSettings settings = dimensionSettings(dimension);
        // In a report take returns true, so every check in the chains below runs. In a build the
        // first failure returns at once, and the checks after it are skipped.
        if (!errors.take(DimensionVerify(dimension, settings))) return errors.first();
        for (Ref<Level> level; (level = DimensionNextLevel(dimension, level));) {
            LevelSettings ofLevel = levelSettings(level);
            if (!errors.take(LevelVerify(level, dimension, ofLevel)) || !errors.take(checkColumns(level)))
                return errors.first();
        }
        for (TreeWalk walk(DimensionRoot(dimension)); const Ref<Category> category = walk.next();)
            if (category->flags.calculated && !errors.take(checkFunctions(CategoryExpVal(category), category)))
                return errors.first();
    }
    for (Ref<Measure> measure; (measure = MeasureNextMeasure(measure));)
        if (!errors.take(MeasureVerify(measure, measureSettings(measure))) || !errors.take(checkColumns(measure)) ||
            !errors.take(checkFunctions(MeasureExpVal(measure), measure)))
            return errors.first();
    if (mode == CheckMode::Report) {
        for (Ref<Query> query; (query = QueryNextQuery(query));)
            if (const Outcome leftOut = LevelLeftOut(query); leftOut != MessageId::None)
                CheckReportWarning(leftOut, count);
        AutoPartitionBlocker(&count);
    }
    return errors.first();
}

Outcome LevelLeftOut(Ref<Query> query) {
    // Queries that the build doesn't read and those already summarized are passed over. The first
    // drill path with a finding ends the search, so a query gives one warning at most.
    if (useInBuild(query) == SourceUse::None || QueryPreSummarized(query)) return MessageId::None;
    for (Ref<Dimension> dimension; (dimension = DimensionNextDimension(dimension));)
        for (Ref<Category> path; (path = RootNextMapDrill(DimensionRoot(dimension), path));)
            TRY(levelLeftOut(query, path));
    return MessageId::None;
}

Outcome ActCheckModel() {
    return guarded([] {
        CheckCount count;
        // Both checks run whatever the first one finds, and they share one count, so the limit of
        // lines holds over the two together. An error of the sources takes precedence.
        const Outcome sources = CheckModelSources(CheckMode::Report, count);
        const Outcome structure = CheckModelStructure(CheckMode::Report, count);
        return sources != MessageId::None ? sources : structure;
    });
}

Outcome AutoPartitionBlocker(CheckCount* count) {
    Outcome first = MessageId::None;
    // Whether to look for more reasons.
    const auto found = [&](Outcome reason) {
        // True means to go on. Without `count` the first reason gives false and so ends the
        // search; with it, false comes only when the limit of warnings is reached.
        if (reason == MessageId::None) return true;
        if (first == MessageId::None) first = reason;
        return count && CheckReportWarning(reason, *count);
    };
    for (Ref<Measure> measure; (measure = MeasureNextMeasure(measure));) {
        if (MeasureTiming(measure) != Timing::BeforeRollup || !MeasureIsCalculated(measure)) continue;
        if (!found(MessageId::AdviceBeforeRollup)) return first;
        // One such measure stands for all, which keeps this to a single warning; the loops over
        // cubes and queries stop at their first finding in the same way.
        break;
    }
    for (Ref<CubeDefinition> cube; (cube = CubyNextCuby(cube));) {
        const Outcome reason = blockerOf(cube);
        if (!found(reason)) return first;
        if (reason != MessageId::None) break;
    }
    for (Ref<Query> query; (query = QueryNextQuery(query));) {
        if (!QueryPreSummarized(query)) continue;
        found(MessageId::AdviceExternalRollup);
        break;
    }
    return first;
}

}  // namespace engine
