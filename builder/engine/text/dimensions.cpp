// Dimensions with their levels and views.
#include <algorithm>

#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/expr/calculationdefinition.h"
#include "builder/engine/text/objects.h"
#include "builder/engine/text/trees.h"
#include "platform/result.h"

namespace engine {
namespace {

// ---- Dimensions

constexpr FormKeywords DimensionKeywords{Keyword::Dimension, Keyword::DimMake, Keyword::DimUpdate, Keyword::DimAdd};

// What DimensionSettings does not hold is kept beside it and applied on its own. timeGiven records
// whether the statement told the type; if not, readDimension derives it from the associations.
struct DimensionText : DimensionSettings {
    bool timeGiven = false;
    std::uint32_t workDays = 0x7F;
    Reference defaultObject;
    std::string description;
    AssociationTexts associations;
};

using DimensionRow = Rows<DimensionText>;

// DimType and Time set the same two fields, so the last one read counts. DimType alone has a
// writer, and Time is just understood.
const PropertyTable<DimensionText>& dimensionProperties() {
    static const PropertyTable<DimensionText> table{
        {Keyword::DimType,
         [](Reader& reader, DimensionText& dimension) {
             const Keyword kind = reader.peekKeyword();
             // The word is checked before it is taken, so the reader still stands at the wrong
             // word when the error is raised.
             if (kind != Keyword::Date && kind != Keyword::Regular && kind != Keyword::NonStandard)
                 reader.syntaxError();
             reader.take();
             // Regular and NonStandard both end as false; a dimension read as NonStandard is
             // therefore written as Regular.
             dimension.time = kind == Keyword::Date;
             dimension.timeGiven = true;
         },
         [](Writer& writer, Keyword word, const DimensionText& dimension) {
             writer.word(word);
             writer.word(dimension.time ? Keyword::Date : Keyword::Regular);
         }},
        {Keyword::Time,
         [](Reader& reader, DimensionText& dimension) {
             dimension.time = reader.flag();
             dimension.timeGiven = true;
         }},
        DimensionRow::number(Keyword::EarliestDate, &DimensionText::earliestDate),
        DimensionRow::number(Keyword::LatestDate, &DimensionText::latestDate),
        DimensionRow::flag(Keyword::ManualPeriods, &DimensionText::manualPeriods),
        DimensionRow::number(Keyword::DaysInWeek, &DimensionText::workDays),
        DimensionRow::flag(Keyword::NewCatsLock, &DimensionText::newCategoriesLocked),
        DimensionRow::flag(Keyword::ExcludeAutoPartitioning, &DimensionText::excludeAutoPartition),
        DimensionRow::reference(Keyword::DimDefaultCategory, &DimensionText::defaultObject),
        description<DimensionText>(Keyword::DimInfo),
        DimensionRow::ignored(Keyword::YearEnd),
        columnOf<DimensionText>(Keyword::Association, AssociationRole::Source),
    };
    return table;
}

// Associations are not loaded: the writer gets them from the dimension itself, and a statement
// brings just those it names.
DimensionText load(Ref<Dimension> dimension) {
    DimensionText text;
    static_cast<DimensionSettings&>(text) = dimensionSettings(dimension);
    text.workDays = DimWeekDays(dimension);
    text.defaultObject = DimensionDefaultCategory(dimension);
    text.description = descriptionOf(dimension);
    // The type of a present dimension is known, so an update that does not mention it must not
    // derive it anew.
    text.timeGiven = true;
    return text;
}

// A new dimension is made and linked first, because associations, settings and description all
// need the object. The order of the steps behind that matters, as the type can depend on the
// associations.
void readDimension(Reader& reader, StatementForm form) {
    const Subject subject = readSubject(reader, form, Target::Dimension);
    Ref<Dimension> dimension = subject.as<Dimension>();
    DimensionText text;
    if (form == StatementForm::Update) text = load(dimension);
    if (!subject.head.name.empty()) text.name = subject.head.name;
    dimensionProperties().read(reader, text);
    readAssociations(reader, text.associations);
    reader.complete();
    if (!dimension) {
        dimension = reader.made(DimensionCreate(reader.newId(subject.head)));
        // Root, drill paths and views come with statements of their own; what is missing is made at the end.
        reader.check(DimensionListLink(dimension, LastPosition, false));
        reader.later([dimension] { return completeDimension(dimension); });
    }
    // Level and drill path of the dimension before are dropped, so that the statements that follow
    // are looked up in this one. The version stays.
    reader.context = {.dimension = dimension, .version = reader.context.version};
    applyAssociations(reader, dimension, text.associations, form);
    // Must come after applyAssociations, since it asks the dimension for its first association.
    // With one, and without a pre-summarized query in the application, an untold type becomes
    // time; otherwise it does not.
    if (!text.timeGiven)
        text.time = bool(DimensionNextAssociation(dimension, {})) && !ApplicationHasPreSummarizedQuery();
    // The default category is set through the reference bound below, so the settings must not
    // bring one of their own.
    text.defaultCategory.clear();
    reader.check(DimensionOk(dimension, text));
    DimSetWeekDays(dimension, text.workDays);
    setDescription(dimension, text.description);
    reader.bind(text.defaultObject, Target::Category, [dimension](Ref<Object> category) {
        const ObjectId id = ObjectUniqueId(category);
        // The dimension may be gone when the reference is resolved. The comparison spares an edit
        // that would change nothing.
        if (isA<Dimension>(dimension.number) && dimension->defaultCategory != id) edit(dimension).defaultCategory = id;
        return MessageId::None;
    });
}

// ---- Levels

constexpr FormKeywords LevelKeywords{Keyword::Levels, Keyword::LevelMake, Keyword::LevelUpdate, Keyword::LevelAdd};

// Shared level and drill paths stay references here and are bound after the level exists. The
// status is kept apart because it is not set through LevelOk.
struct LevelText : LevelSettings {
    Reference shared;
    LevelStatus status = LevelStatus::Shown;
    std::string description;
    std::vector<Reference> drillPaths;
    AssociationTexts associations;
};

using LevelRow = Rows<LevelText>;

// Two flags of the file share one field. A flag that is on sets its status; one that is off resets
// only its own. Filtered on and Suppressed off thus gives Clipped in either order, and with both
// on the last one counts.
Property<LevelText> levelStatus(Keyword keyword, LevelStatus status) {
    return {keyword,
            [status](Reader& reader, LevelText& level) {
                if (reader.flag())
                    level.status = status;
                else if (level.status == status)
                    level.status = LevelStatus::Shown;
            },
            [status](Writer& writer, Keyword word, const LevelText& level) {
                writer.word(word);
                writer.flag(level.status == status);
            }};
}

// Columns that give an order: the one for the drill path in hand, or for a named one.
Property<LevelText> levelOrder() {
    return {Keyword::OrderBy, [](Reader& reader, LevelText& level) {
                AssociationText order{.role = AssociationRole::OrderBy};
                // The drill path is optional, and without it the order has no context of its own.
                // The word Column must follow in both cases.
                if (reader.take(Keyword::Drill)) order.context = reader.reference();
                reader.expect(Keyword::Column);
                // Only the name is kept, as an association names its column by text.
                order.column = reader.reference().name;
                readAssociation(reader, order);
                level.associations.push_back(std::move(order));
            }};
}

// Rows without a write function are other spellings or columns. Name is such a row because the
// name stands in the head, and the columns are written by writeAssociations.
const PropertyTable<LevelText>& levelProperties() {
    static const PropertyTable<LevelText> table = [] {
        PropertyTable<LevelText> rows{
            LevelRow::text(Keyword::Blanks, &LevelText::blankSubstitute),
            LevelRow::text(Keyword::Format, &LevelText::text),
            LevelRow::optionalReference(Keyword::Share, &LevelText::shared),
            LevelRow::choice(Keyword::Inclusion, &LevelText::retention, MessageId::KeywordsInclusions),
            LevelRow::choice(Keyword::DateFunction, &LevelText::dateFunction, MessageId::KeywordsDateFunctions),
            LevelRow::choice(Keyword::Generate, &LevelText::dateGeneration, MessageId::KeywordsDateGenerations),
            LevelRow::flag(Keyword::RefreshLabel, &LevelText::refreshLabels),
            LevelRow::flag(Keyword::RefreshDescription, &LevelText::refreshDescriptions),
            LevelRow::flag(Keyword::RefreshShortName, &LevelText::refreshShortNames),
            LevelRow::flag(Keyword::NewCatsLock, &LevelText::newCategoriesLocked),
            levelStatus(Keyword::Filtered, LevelStatus::Clipped),
            levelStatus(Keyword::Suppressed, LevelStatus::Suppressed),
            LevelRow::text(Keyword::CatLabFormat, &LevelText::dateFormat),
            LevelRow::number(Keyword::TimeRank, &LevelText::timeRank),
            LevelRow::number(Keyword::Partition, &LevelText::partition),
            LevelRow::flag(Keyword::UniqueCategories, &LevelText::unique),
            LevelRow::flag(Keyword::UniqueMove, &LevelText::uniqueMove),
            LevelRow::longText(Keyword::LevelInfo, &LevelText::description),
            {Keyword::DrillList, [](Reader& reader, LevelText& level) { level.drillPaths = reader.references(); },
             [](Writer& writer, Keyword word, const LevelText& level) {
                 // A single path needs no list, as the statement puts the level on the path in
                 // hand. From two paths on the list is needed, also for their order.
                 if (level.drillPaths.size() < 2) return;
                 writer.word(word);
                 for (const Reference& drillPath : level.drillPaths) writer.reference(drillPath.object);
                 writer.word(Keyword::EndList);
             }},
            {Keyword::Name, [](Reader& reader, LevelText& level) { level.name = reader.text(); }},
            levelOrder(),
            {Keyword::Order,
             [](Reader& reader, LevelText& level) {
                 // The short form of OrderBy: a column alone, with neither a drill path nor
                 // further details.
                 level.associations.push_back({.role = AssociationRole::OrderBy, .column = reader.reference().name});
             }},
            columnOf<LevelText>(Keyword::Association, AssociationRole::Source),
            columnOf<LevelText>(Keyword::Source, AssociationRole::Source),
            columnOf<LevelText>(Keyword::Label, AssociationRole::Label),
            columnOf<LevelText>(Keyword::ShortName, AssociationRole::Tag),
            columnOf<LevelText>(Keyword::Description, AssociationRole::Description),
            columnOf<LevelText>(Keyword::CategoryCode, AssociationRole::CategoryCode),
        };
        auto limit = LevelRow::choice(Keyword::Limit, &LevelText::dateGeneration, MessageId::KeywordsDateGenerations);
        // Limit is read into the same field as Generate. Without this the field would have two
        // rows that write it.
        limit.write = {};
        rows.add(std::move(limit));
        return rows;
    }();
    return table;
}

// Starting values for an update and contents for the writer. The result can differ from the stored
// level, as values that mean nothing for it are left out.
LevelText load(Ref<Level> level) {
    LevelText text;
    static_cast<LevelSettings&>(text) = levelSettings(level);
    text.shared = UniqueObject(LevelShareUniqueId(level));
    text.status = level->status;
    // What levels without dates still have of earlier times says nothing.
    if (!level->dimension->time) text.timeRank = 0;
    if (level->dateFunction == DateFunction::None) text.dateFormat.clear();
    text.description = descriptionOf(level);
    // Follows the order of the memberships, which layOnDrillPaths restores when the list is read
    // again.
    for (Ref<DrillMembership> place : membershipsOf.of(level)) text.drillPaths.push_back(place->drillPath);
    return text;
}
// The substitute for blanks comes from the language resources, so a static default could not stand
// for it. Reading and writing both start from this text and so agree on what a fresh level has.
LevelText freshLevel() {
    LevelText text;
    text.blankSubstitute = language::LoadStringT(MessageId::BlankSubstitute);
    return text;
}

// Below the level named as parent, and first for `Parent 0`; else before the level at which the drill path meets
// others, else last.
struct LevelPlace {
    Ref<Level> parent;
    // pathTold says that the statement named its drill path; makeLevel then must not choose the
    // parent's path instead.
    bool first = false, pathTold = false;
};
LevelPlace readPlace(Reader& reader, StatementForm form) {
    LevelPlace place;
    // In a plain model these words begin the next statement.
    if (form != StatementForm::Plain) {
        reader.readDimension();
        // Asked before readDrillPath, which takes the word away.
        place.pathTold = reader.peekKeyword() == Keyword::Drill;
        reader.readDrillPath();
    }
    if (!reader.take(Keyword::Parent)) return place;
    // Also asked in time, as place() takes the number. `Parent 0` is a number that gives no level,
    // so first becomes true; an empty name gives no level either but leaves first false.
    const bool byId = reader.atNumber();
    place.parent = reader.place<Level>(Target::Level);
    place.first = byId && !place.parent;
    return place;
}

// Chooses among four places: below the parent, first, before a joining level, or last. The drill
// path must be settled before that, since each place is one within a path.
Ref<Level> makeLevel(Reader& reader, ObjectId id, const LevelPlace& place) {
    const auto& [parent, first, pathTold] = place;
    // The path in the context may be left from an earlier statement. If the parent is not on it
    // and none was named, the parent's own path is taken, and it stays in the context for the
    // statements that follow.
    if (parent && !pathTold && !LevelOnDrill(parent, reader.context.drillPath))
        reader.context.drillPath = LevelDrill(parent);
    const Ref<Category> path = drillPathInHand(reader);
    // Still possible when the statement named a path that the parent is not on.
    if (parent && !LevelOnDrill(parent, path)) reader.refuse();
    if (parent) return LevelCreateAfterInDrill(id, path, parent);
    if (first) return LevelCreateBeforeInDrill(id, path);
    const Ref<Level> joining = DrillJoiningLevel(path);
    // A joining level counts only if LevelDrill gives another path for it. If a second path meets
    // the first at Day, a new level of the second goes before Day; on the first path itself it
    // goes last.
    const bool meets = joining && LevelDrill(joining) != path;
    return meets ? LevelCreateBeforeInDrill(id, path, joining) : LevelCreateAfterInDrill(id, path);
}

// The first path is the one whose order and name count where none is given, so their order stays, too.
Outcome layOnDrillPaths(Ref<Level> level, const std::vector<Ref<Object>>& paths) {
    // Runs when the paths are resolved, and the level may have been removed by then. That is no
    // error.
    if (!isA<Level>(level.number)) return MessageId::None;
    std::vector<Ref<DrillMembership>> order;
    for (const Ref<Object> one : paths) {
        const Ref<Category> path = as<Category>(one);
        if (!path) continue;
        // Paths of another dimension cannot hold this level.
        if (path->dimension != level->dimension) return MessageId::SilentCancel;
        if (!LevelOnDrill(level, path)) TRY(LevelAddToDrill(level, path));
        const Ref<DrillMembership> place = membershipOf(level, path);
        // A path named twice counts once, at its first place.
        if (std::ranges::find(order, place) == order.end()) order.push_back(place);
    }
    // Memberships that were not named keep their order behind the named ones, so that arrange gets
    // the complete set. A level on A, B and C with the list C, A ends with C, A, B.
    for (Ref<DrillMembership> place : membershipsOf.of(level))
        if (std::ranges::find(order, place) == order.end()) order.push_back(place);
    membershipsOf.arrange(level, order);
    return MessageId::None;
}

void applyLevel(Reader& reader, Ref<Level> level, LevelText& text, StatementForm form) {
    // A level with a weekly last rank was written as one of days.
    constexpr std::uint16_t WeekRank = 40, DayRank = 50;
    // Only this pair is changed: a Day level with rank 40 gets 50, and any other function keeps
    // its rank.
    if (text.dateFunction == DateFunction::Day && text.timeRank == WeekRank) text.timeRank = DayRank;
    const Reference shared = text.shared;
    // An update that names no shared level keeps the present one. In the other cases the level
    // starts without one, and the bind below sets it if it was told.
    text.share = form == StatementForm::Update && !shared.id && shared.name.empty() ? LevelShareUniqueId(level) : 0;
    // Only levels of a primary path are partitioned. A path can have lost that since, or tells it later.
    if (form == StatementForm::Plain && text.partition != 0 && !LevelInPrimaryDrill(level)) {
        reader.later([level, partition = text.partition]() -> Outcome {
            if (!isA<Level>(level.number) || !LevelInPrimaryDrill(level)) return MessageId::None;
            // The settings are fetched when the step runs, so changes made to the level since then
            // are not overwritten; only the partition is replaced.
            LevelSettings settings = levelSettings(level);
            settings.partition = partition;
            return LevelOk(level, settings);
        });
        // LevelOk below must not see a partition that the level cannot have yet.
        text.partition = 0;
    }
    reader.check(LevelOk(level, text));
    setDescription(level, text.description);
    if (shared.id || !shared.name.empty())
        reader.bind(shared, Target::Shared, [level](Ref<Object> target) {
            // Fetched afresh for the same reason as with the partition: the shared level may be
            // resolved much later than this statement.
            LevelSettings settings = levelSettings(level);
            settings.share = ObjectUniqueId(target);
            return LevelOk(level, settings);
        });
    if (level->status != text.status) edit(level).status = text.status;  // its categories come later
    reader.bindAll(text.drillPaths, Target::DrillPath,
                   [level](const std::vector<Ref<Object>>& paths) { return layOnDrillPaths(level, paths); });
}

void readLevel(Reader& reader, StatementForm form) {
    // The subject is put together by hand, because whether a name may be looked up depends on the
    // drill path, and that is read behind the head.
    Subject subject{form, {}, {}};
    if (reader.atText() || reader.atNumber()) subject.head = reader.reference();
    // Must come before the lookup, as it puts dimension and drill path into the context that find
    // uses.
    const LevelPlace place = readPlace(reader, form);
    // A name is good for one level of a drill path; a new path has none yet.
    const bool known = form == StatementForm::Update || subject.head.id != 0 ||
                       (reader.context.drillPath && !subject.head.name.empty() && form == StatementForm::Make);
    // An update looks in any case, an added level not at all. A plain statement looks only by id:
    // with just a name it makes a new level, even if another path has one so named.
    if (known && form != StatementForm::Add) subject.known = reader.find(subject.head, Target::Level);
    Ref<Level> level = subject.as<Level>();
    if (form == StatementForm::Update && !level) reader.refuse();
    LevelText text = form == StatementForm::Update ? load(level) : freshLevel();
    if (!subject.head.name.empty()) text.name = subject.head.name;
    levelProperties().read(reader, text);
    readAssociations(reader, text.associations);
    reader.complete();
    // Made only after the statement is complete, but before associations and settings, which need
    // the level.
    if (!level) level = reader.made(makeLevel(reader, reader.newId(subject.head), place));
    reader.context.level = level;
    applyAssociations(reader, level, text.associations, form);
    applyLevel(reader, level, text, form);
}

// ---- The order of drill paths

void readMapDrills(Reader& reader) {
    // The list has no closing word; it ends at the first word that is not MapDrill.
    std::vector<Reference> paths;
    while (reader.take(Keyword::MapDrill)) paths.push_back(reader.reference());
    reader.complete();
    std::vector<Ref<DrillPart>> order;
    for (const Reference& path : paths) {
        const Ref<DrillPart> part = drillPart(reader.need<Category>(path, Target::DrillPath));
        // A path named twice keeps its first place.
        if (std::ranges::find(order, part) == order.end()) order.push_back(part);
    }
    if (order.empty()) return;
    // The first path tells the root, and the others are measured against it.
    const Ref<Category> root = CategoryParent(order.front()->category);
    // Paths that were not named follow in their present order. Under a root with A, B and C,
    // naming C alone gives C, A, B.
    for (Ref<DrillPart> part : drillPathsOf.of(rootPart(root)))
        if (std::ranges::find(order, part) == order.end()) order.push_back(part);
    // Checked before arrange, so a list with paths of different roots changes nothing.
    for (Ref<DrillPart> part : order)
        if (CategoryParent(part->category) != root) reader.refuse();
    drillPathsOf.arrange(rootPart(root), order);
}

void writeMapDrills(Writer& writer, Ref<Category> root) {
    writer.word(Keyword::MapDrills);
    // Starts with an empty path and takes the next one until none is left. Every path is written,
    // so reading the list restores the full order.
    for (Ref<Category> path; (path = RootNextMapDrill(root, path));) {
        writer.word(Keyword::MapDrill);
        writer.reference(path);
    }
    writer.endStatement();
}

// Statements take a function without a form; this wrapper binds the form and passes it on as an
// ordinary argument.
template <StatementForm Form>
void dimension(Reader& reader) {
    readDimension(reader, Form);
}
template <StatementForm Form>
void level(Reader& reader) {
    readLevel(reader, Form);
}

}  // namespace

// The order of drill paths has one statement for the whole list and no variants for making or
// updating.
std::span<const Statement> dimensionStatements() {
    using enum StatementForm;
    static constexpr Statement Statements[] = {
        {DimensionKeywords.plain, dimension<Plain>, Section::Dimensions},
        {DimensionKeywords.make, dimension<Make>},
        {DimensionKeywords.update, dimension<Update>},
        {DimensionKeywords.add, dimension<Add>},
        {LevelKeywords.plain, level<Plain>, Section::Dimensions},
        {LevelKeywords.make, level<Make>},
        {LevelKeywords.update, level<Update>},
        {LevelKeywords.add, level<Add>},
        {Keyword::MapDrills, readMapDrills, Section::Dimensions},
    };
    return Statements;
}

void writeDimension(Writer& writer, StatementForm form, Ref<Dimension> dimension) {
    static const DimensionText Fresh;
    writer.word(DimensionKeywords.of(form));
    writer.head(dimension->id, dimension->name.view());
    dimensionProperties().write(writer, form, load(dimension), Fresh);
    writeAssociations(writer, dimension);
    writer.endStatement();
}

void writeLevel(Writer& writer, StatementForm form, Ref<Level> level, Ref<Category> drillPath) {
    writer.word(LevelKeywords.of(form));
    writer.head(level->id, level->name.view());
    // Dimension, drill path and parent are written in the order in which readPlace takes them. The
    // plain form leaves them out, because readPlace does not look for the first two there.
    if (form != StatementForm::Plain) {
        writer.word(Keyword::Dimension);
        writer.reference(level->dimension);
        writer.word(Keyword::Drill);
        writer.reference(drillPath);
        // Without ids the levels come in their order.
        if (const Ref<Level> above = LevelPreviousLevel(level, drillPath); above || writer.withIds) {
            writer.word(Keyword::Parent);
            writer.reference(above);
        }
    }
    levelProperties().write(writer, form, load(level), freshLevel());
    writeAssociations(writer, level);
    writer.endStatement();
}

// The tree comes first, since readMapDrills needs the drill paths to exist when it is read. Their
// order has no other form than the plain one and is written only there.
void writeDimensionParts(Writer& writer, StatementForm form, Ref<Dimension> dimension) {
    writeTree(writer, form, dimension);
    if (form == StatementForm::Plain) writeMapDrills(writer, dimension->root);
    for (Ref<View> view : viewsOf.of(dimension)) writeView(writer, form, view);
    for (Ref<CalculationDefinition> definition : definitionsOf.of(dimension)) writeDefinition(writer, form, definition);
}

}  // namespace engine
