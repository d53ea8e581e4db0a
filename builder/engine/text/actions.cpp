// Statements that start something: builds, populations, saves, and the making of dates.
#include <algorithm>

#include "builder/engine/build/actions.h"
#include "builder/engine/build/metadatawriter.h"
#include "builder/engine/dimension/timedimension.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/model/services.h"
#include "builder/engine/session/modelfiles.h"
#include "builder/engine/sources/autodesign.h"
#include "builder/engine/sources/datasource.h"
#include "builder/engine/sources/sourcecolumns.h"
#include "builder/engine/text/synchronisation.h"
#include "builder/engine/text/trees.h"
#include "platform/result.h"

namespace engine {
namespace {

// Nobody but a build server does what a statement says it should do.
void readPlace(Reader& reader) {
    // OnServer refuses the statement here, while it is still being read, so no work has begun by
    // then. OnClient may be given or left out; the work is done here in both cases.
    if (reader.take(Keyword::OnServer)) reader.refuse(Outcome(MessageId::ServerConnectionFailed, ""));
    reader.take(Keyword::OnClient);
}

// Collects references up to the first word that is neither text nor a number. Each one is resolved
// as it is read, through need. An empty list is no error at this point: callers take it to mean
// that the statement named nothing, and most often go on to work on everything.
template <class T>
std::vector<Ref<T>> readObjects(Reader& reader, Target target) {
    std::vector<Ref<T>> objects;
    while (reader.atText() || reader.atNumber()) objects.push_back(reader.need<T>(reader.singleReference(), target));
    return objects;
}

// ---- Builds

void populateModel(Reader& reader) {
    readPlace(reader);
    reader.complete();
    reader.check(ActPopulateAll());
}
// Shared by the two statements that populate from queries. It calls complete() itself, so a caller
// must have read all its own words, such as the place, before it comes here.
void populate(Reader& reader) {
    const std::vector<Ref<Query>> queries = readObjects<Query>(reader, Target::Query);
    reader.complete();
    if (queries.empty()) reader.check(ActPopulateAll());
    // With an empty list this loop does nothing, so either the single call for the whole model
    // runs or one call for each named query, in the order of the statement.
    for (const Ref<Query> query : queries) reader.check(ActPopulateFromQuery(query));
}
void populateFromQueries(Reader& reader) {
    readPlace(reader);
    populate(reader);
}
void createFiles(Reader& reader) {
    readPlace(reader);
    reader.complete();
    reader.check(ActBuildCubes());
}
void createFromQueries(Reader& reader) {
    readPlace(reader);
    populate(reader);
    // The cubes come last because they are built from what populate has brought in. The statement
    // was already completed inside populate, so no more words can be read here.
    reader.check(ActBuildCubes());
}
void createFromCubes(Reader& reader) {
    readPlace(reader);
    const auto cubes = readObjects<CubeDefinition>(reader, Target::Cube);
    reader.complete();
    if (cubes.empty()) reader.check(ActBuildCubes());
    // Named cubes are built one at a time, each with its own call, where an empty list took the
    // one call that builds them all.
    for (const Ref<CubeDefinition> cube : cubes) reader.check(ActBuildCubes({}, BuildPlace::Here, cube));
}

// Holds the row limit of a test build for as long as the object lives. The limit itself is kept
// outside the object, so it has to be lifted on every way out of the scope, which the destructor
// sees to.
class TestRows {
  public:
    explicit TestRows(std::uint32_t rows) { SetTestBuildRecNumber(rows); }
    ~TestRows() { UnSetTestBuildRecNumber(); }
    // A copy would lift the limit when it died, while the first object still counted on it.
    TestRows(const TestRows&) = delete;
    TestRows& operator=(const TestRows&) = delete;
};

void testBuild(Reader& reader) {
    constexpr std::uint64_t StandardRows = 100;
    // "RecordToProcess 500" gives 500 rows; without the keyword the test takes 100.
    const std::uint64_t rows = reader.take(Keyword::RecordToProcess) ? reader.number() : StandardRows;
    bool onlyCategories = false;
    // TestType must be followed by one of two words: GenerateCategoryOnly stops after populating,
    // and CreateDimvaults asks for the cubes. Leaving out TestType means the cubes as well.
    if (reader.take(Keyword::TestType)) {
        onlyCategories = reader.take(Keyword::GenerateCategoryOnly);
        if (!onlyCategories) reader.expect(Keyword::CreateDimvaults);
    }
    reader.complete();
    // The number is read with 64 bits and the limit takes 32, so larger values are cut to the
    // maximum: 5000000000 becomes 4294967295, where a bare cast would give 705032704. The object
    // needs its name, since a temporary would lift the limit before the build on the next line.
    const TestRows limit(static_cast<std::uint32_t>(std::min<std::uint64_t>(rows, ~std::uint32_t{0})));
    reader.check(onlyCategories ? ActPopulateAll() : ActBuildCubes());
}

// Reads an optional cube and then switches for the parts of the metadata, in any order. A switch
// that is repeated keeps its last value, and one that is left out keeps what MetadataParts starts
// with.
void updateCubes(Reader& reader) {
    Reference cube;
    if (reader.atText() || reader.atNumber()) cube = reader.reference();
    MetadataParts parts;
    for (;;) {
        if (reader.take(Keyword::Objects))
            parts.texts = reader.flag();
        else if (reader.take(Keyword::DrillThrough))
            parts.drillThrough = reader.flag();
        else if (reader.take(Keyword::CurrencyConversion))
            parts.currencies = reader.flag();
        else if (reader.take(Keyword::UserClasses))
            parts.structure = reader.flag();
        else
            break;
    }
    reader.complete();
    // The reference was only read above; it is resolved here, once the statement is complete. With
    // a cube given, the walk over all cubes is not reached.
    if (cube) return reader.check(UpdateSingleCube(reader.need<CubeDefinition>(cube, Target::Cube), parts, false));
    for (Ref<CubeDefinition> each; (each = CubyNextCuby(each));) reader.check(UpdateSingleCube(each, parts, false));
}

void cleanHouse(Reader& reader) {
    // The context is emptied so that a dimension found in it after readDimension can only come
    // from this statement. One left over from an earlier statement would otherwise pass for the
    // one to clean, and the run over all dimensions would not take place.
    const TextContext before = std::exchange(reader.context, {});
    reader.readDimension();
    const Ref<Dimension> dimension = reader.context.dimension;
    reader.context = before;
    const auto date = static_cast<std::uint32_t>(reader.number());
    reader.complete();
    if (dimension) return reader.check(ActHouseClean(dimension, date));
    for (Ref<Dimension> each : modelDimensions.of(session().application)) reader.check(ActHouseClean(each, date));
}

void startEvent(Reader& reader) {
    const std::string name = reader.text();
    readPlace(reader);
    reader.complete();
    // A result that counts as true means failure here, unlike the outcomes that go through check;
    // the same holds for ActEndEvent.
    if (ActStartEvent(name)) reader.refuse(MessageId::Cancelled);
}
void endEvent(Reader& reader) {
    readPlace(reader);
    reader.complete();
    if (ActEndEvent()) reader.refuse(MessageId::Cancelled);
}
void reportPartitions(Reader& reader) {
    const auto cube = reader.need<CubeDefinition>(reader.reference(), Target::Cube);
    reader.complete();
    reader.check(ReportCubePartitionStatus(cube->name.view()));
}
void clearCube(Reader& reader) {
    reader.need<CubeDefinition>(reader.reference(), Target::Cube);
    reader.complete();
    reader.check(ActMDCClean());
}
void checkServer(Reader& reader) {
    reader.complete();
    reader.check(ActMDCCheck());
}

// ---- Sources and dates

void createColumns(Reader& reader) {
    const std::vector<Ref<Query>> queries = readObjects<Query>(reader, Target::Query);
    reader.complete();
    // A query that the statement names is loaded without asking whether its columns are there
    // already. The walk over all queries below passes over those that have them.
    if (!queries.empty()) return reader.check(DoLoadColumns(queries.front()));
    for (Ref<Query> query; (query = QueryNextQuery(query));)
        if (!QueryColumnsLoaded(query)) reader.check(DoLoadColumns(query));
}

void synchronisePackages(Reader& reader) {
    Reference package;
    if (reader.atText() || reader.atNumber()) package = reader.reference();
    reader.complete();
    // A null reference here stands for every package source.
    const auto only = package ? reader.need<PackageSource>(package, Target::PackageSource) : Ref<PackageSource>();
    for (Ref<Source> source : modelSources.of(session().application))
        if (const Ref<PackageSource> one = as<PackageSource>(source); one && (!only || one == only))
            if (sourceServices().generateQueries) reader.check(sourceServices().generateQueries(one));
}

void autoDesign(Reader& reader) {
    reader.complete();
    reader.check(ILAutoDesign());
}

// Ties each keyword to its slot in a date pattern and to its date function. readDates goes from
// keyword to slot, adjustDateLevels from the function of a level to the slot. The functions differ
// from row to row, so a level matches one row at most.
constexpr struct {
    Keyword keyword;
    DateSlot slot;
    DateFunction function;
} DateLevels[] = {{Keyword::LevelYear, YearSlot, DateFunction::Year},
                  {Keyword::LevelQuarter, QuarterSlot, DateFunction::Quarter},
                  {Keyword::LevelMonth, MonthSlot, DateFunction::Month},
                  {Keyword::LevelWeek, WeekSlot, DateFunction::Week},
                  {Keyword::LevelDay, DaySlot, DateFunction::Day}};

// The flags are kept beside the pattern because a generation of None is ambiguous there: it may
// have been asked for, or the level may not have been named at all.
struct GivenDates {
    DatePattern pattern;
    std::array<bool, DateSlots> given{};  // by the statement
};

GivenDates readDates(Reader& reader) {
    GivenDates dates;
    dates.pattern.generation.fill(DateGeneration::None);
    // The levels may come in any order, so the table is gone through until a whole pass takes
    // nothing. For "levelmonth All levelyear" the first pass takes the month, the second the year,
    // and the third ends the loop.
    for (bool any = true; any;) {
        any = false;
        for (const auto& [keyword, slot, function] : DateLevels) {
            if (!reader.take(keyword)) continue;
            any = dates.given[slot] = true;
            // A level without a setting behind it gets Need. The next word is taken only if it is
            // a generation keyword; in "levelyear levelmonth" the second word stays for the loop.
            DateGeneration generation = DateGeneration::Need;
            if (const auto code = codeOf(MessageId::KeywordsDateGenerations, reader.peekKeyword())) {
                generation = static_cast<DateGeneration>(*code);
                reader.take();
            }
            dates.pattern.generation[slot] = generation;
            // With None the function stays unset, so no new level is made, while the flag in given
            // still lets an existing level take the setting.
            if (generation != DateGeneration::None) dates.pattern.functions[slot] = function;
        }
    }
    return dates;
}

// Levels that are there already take the new setting, so that a script can make its dates again and again. What is left
// of the pattern is to be made.
Outcome adjustDateLevels(Ref<Category> drillPath, GivenDates& dates) {
    for (Ref<Level> level; (level = DrillNextLevel(drillPath, level));)
        for (const auto& [keyword, slot, function] : DateLevels) {
            if (!dates.given[slot] || level->dateFunction != function) continue;
            // Starts from the present settings of the level, so that LevelOk changes nothing but
            // the date generation.
            LevelSettings settings = levelSettings(level);
            settings.dateGeneration = std::exchange(dates.pattern.generation[slot], DateGeneration::None);
            dates.pattern.functions[slot] = {};
            TRY(LevelOk(level, settings));
        }
    return MessageId::None;
}

// generatedatedimension "Dates" levelyear Need levelmonth All
void generateDates(Reader& reader) {
    const auto dimension = reader.need<Dimension>(reader.reference(), Target::Dimension);
    GivenDates dates = readDates(reader);
    reader.complete();
    // The order matters: the dimension is completed before its primary drill path is asked for,
    // and existing levels are adjusted before the pattern is used, since that clears the slots
    // that need no new level.
    reader.check(allOrNothing([&] {
        TRY(completeDimension(dimension));
        const Ref<Category> path = RootPrimaryDrill(dimension->root);
        TRY(adjustDateLevels(path, dates));
        const auto isNew = [](DateFunction function) { return function != DateFunction{}; };
        // If the path already has a year and a month level, "levelyear Need levelmonth All" leaves
        // no function in the pattern and only the dates are generated. If the month is missing,
        // its slot is still filled and the levels are made below.
        if (std::ranges::none_of(dates.pattern.functions, isNew)) return DimensionGenerateDates(dimension, 0, 0);
        return DimensionDateLevels(dimension, DimensionNextAssociation(dimension, {}), dimension->earliestDate,
                                   dimension->latestDate, dates.pattern, path, true);
    }));
}

void generateRelativeTime(Reader& reader) {
    const auto dimension = reader.need<Dimension>(reader.reference(), Target::Dimension);
    // Put into the context before the drill path and the level are looked up, so that both lookups
    // have the dimension in hand.
    reader.context.dimension = dimension;
    reader.expect(Keyword::Drill);
    const auto drillPath = reader.need<Category>(reader.reference(), Target::DrillPath);
    reader.expect(Keyword::StartLevel);
    const auto level = reader.need<Level>(reader.reference(), Target::Level);
    reader.complete();
    bool completed = false;
    reader.check(allOrNothing([&] { return DimensionGenerateTimeSpecials(dimension, drillPath, level, completed); }));
}

// ---- Files

void openModel(Reader& reader) {
    const std::string path = reader.text();
    reader.complete();
    reader.check(ModelFileOpenIL(path));
    // What the context had in hand was set before this model was opened, so the statements that
    // follow start without it.
    reader.context = {};
}
void saveModel(Reader& reader) {
    const std::string path = reader.text();
    reader.complete();
    reader.check(SaveDocument(MakeFullyQualifiedName(path)));
}
void saveText(Reader& reader) {
    const std::string path = reader.text();
    reader.complete();
    reader.check(PromptForSavedQMDIL(path));
}

// ---- The build server

void sendUpdates(Reader& reader) {
    reader.complete();
    reader.check(SyncUpdateList());
}
void sendModel(Reader& reader) {
    reader.complete();
    reader.check(RemoteNewModel());
}
void endSynchronisation(Reader& reader) {
    reader.complete();
    MdlAdvanceCycle();
}
// What waits was bound before this statement, and what follows from it is worked out.
void nothingMore(Reader& reader) {
    reader.complete();
}

}  // namespace

std::span<const Statement> actionStatements() {
    constexpr auto Any = Section::Statements;
    // Static, because the span that is returned points into this table. Several keywords may share
    // one function, as OpenLm and OpenDef do.
    static constexpr Statement Statements[] = {
        {Keyword::PopulateModel, populateModel, Any, true},
        {Keyword::PopulateFromQueries, populateFromQueries, Any, true},
        {Keyword::CreateFiles, createFiles, Any, true},
        {Keyword::CreateFromQueries, createFromQueries, Any, true},
        {Keyword::CreateFromCubes, createFromCubes, Any, true},
        {Keyword::TestBuild, testBuild, Any, true},
        {Keyword::UpdateDimvaults, updateCubes, Any, true},
        {Keyword::CleanHouse, cleanHouse, Any, true},
        {Keyword::EventStart, startEvent, Any, true},
        {Keyword::EventEnd, endEvent, Any, true},
        {Keyword::ReportPartitions, reportPartitions, Any, true},
        {Keyword::MDCClear, clearCube, Any, true},
        {Keyword::MDCCheckServer, checkServer, Any, true},
        {Keyword::CreateColumns, createColumns, Any, true},
        {Keyword::SyncFramewellSource, synchronisePackages, Any, true},
        {Keyword::AutoDesign, autoDesign, Any, true},
        {Keyword::GenerateDateDimension, generateDates, Any, true},
        {Keyword::GenerateRelativeTime, generateRelativeTime, Any, true},
        {Keyword::OpenLm, openModel, Any, true},
        {Keyword::OpenDef, openModel, Any, true},
        {Keyword::SaveLm, saveModel, Any, true},
        {Keyword::SaveMdl, saveText, Any, true},
        {Keyword::SyncUpdateList, sendUpdates, Any, true},
        {Keyword::SendServerModel, sendModel, Any, true},
        {Keyword::SyncEnd, endSynchronisation, Any, true},
        {Keyword::ServerOpEnd, nothingMore, Any, true},
        {Keyword::CatUpdateAll, nothingMore, Any, true},
        {Keyword::ModelEnsureCompleteness, nothingMore, Any, true},
        {Keyword::UpdateForwardReference, nothingMore, Any, true},
    };
    return Statements;
}

}  // namespace engine
