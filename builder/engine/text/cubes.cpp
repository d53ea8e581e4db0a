// Cubes, cube groups and their members, with what each holds of the model and who may open it.
#include "builder/engine/dimension/view.h"
#include "builder/engine/model/change.h"
#include "builder/engine/model/subset.h"
#include "builder/engine/model/userclass.h"
#include "builder/engine/text/objects.h"
#include "builder/engine/text/scope.h"

namespace engine {
namespace {

// One keyword for each StatementForm. cubeStatements registers the readers under these words and
// writeCube picks the head from them, so reading and writing stay in step.
constexpr FormKeywords CubeKeywords{Keyword::Cube, Keyword::CubeMake, Keyword::CubeUpdate, Keyword::CubeAdd};
constexpr FormKeywords GroupKeywords{Keyword::CubeGroup, Keyword::CubeGroupMake, Keyword::CubeGroupUpdate,
                                     Keyword::CubeGroupAdd};
constexpr FormKeywords MemberKeywords{Keyword::CubeGroupCube, Keyword::CubeGroupCubeMake, Keyword::CubeGroupCubeUpdate,
                                      Keyword::CubeGroupCubeAdd};

// What a cube uses in place of the usual source of one query. The writer takes `query.object`, so
// only a text that came from load can be written; one that was just read may have no more than a
// name or an id there.
struct AlternateText {
    Reference query{};
    std::string clientPath{}, serverPath{};
    DatabaseText database{};
};

// The stage between a statement and the model: filled by load or freshCube, overwritten by what
// the statement says, then taken over by the apply functions. It derives from CubySettings so that
// the settings common to cubes and groups can be copied to and from CubeSettings and
// CubeGroupSettings in one assignment.
struct CubeText : CubySettings {
    CubeKind kind = CubeKind::Cube;
    std::string secret, description;  // the password as it is enciphered
    std::vector<AlternateText> sources;
    Reference database;
    ReportTexts reports;
    std::vector<Reference> users;
    // Tells a statement with an empty list of users, which removes them all, from one with no
    // list, which in an update leaves them alone.
    bool usersTold = false;
    bool useAuthenticator = false;
    // Of cubes
    CubeStatus status = CubeStatus::New;
    std::uint8_t updateLock = 1;
    std::uint32_t creationStamp = 0, takenCycle = 0;
    // Of groups
    bool timePartitioned = false;
    // Kept as names, since the levels can be looked up only once the dimension is settled;
    // applyGroup does both in that order.
    std::string dimension, groupLevel, summaryLevel, detailLevel;
};

using Row = Rows<CubeText>;

bool isCube(const CubeText& cube) {
    return cube.kind == CubeKind::Cube;
}
bool isGroup(const CubeText& cube) {
    return cube.kind == CubeKind::Group;
}

// DataSource "Sales" AlternateSource "sales-east.csv" ...
Property<CubeText> alternateSources() {
    return {Keyword::DataSource,
            [](Reader& reader, CubeText& cube) {
                AlternateText source{.query = reader.singleReference()};
                reader.expect(Keyword::AlternateSource);
                source.clientPath = reader.exactText();
                if (reader.take(Keyword::SourceServerPath)) source.serverPath = reader.exactText();
                databaseProperties().read(reader, source.database);
                // Each clause adds one source. In an update the list already holds the loaded
                // ones, so those of the statement come after them and are applied last.
                cube.sources.push_back(std::move(source));
            },
            [](Writer& writer, Keyword word, const CubeText& cube) {
                for (const AlternateText& source : cube.sources) {
                    writer.word(word);
                    writer.reference(source.query.object);
                    writer.word(Keyword::AlternateSource);
                    writer.exactText(source.clientPath);
                    // The server path and the database are optional for the reader, too, so they
                    // are written only when there is something to say.
                    if (!source.serverPath.empty()) {
                        writer.word(Keyword::SourceServerPath);
                        writer.exactText(source.serverPath);
                    }
                    if (isGiven(source.database))
                        databaseProperties().write(writer, StatementForm::Plain, source.database, {});
                }
            }};
}

const PropertyTable<CubeText>& properties() {
    // Built at the first call and kept; readSettings and writeCube share this one table.
    static const PropertyTable<CubeText> table = [] {
        PropertyTable<CubeText> rows{
            Row::exactText(Keyword::MdcFile, &CubeText::specifiedFileName),
            alternateSources(),
            Row::text(Keyword::MeasureName, &CubeText::measureName),
            Row::longText(Keyword::EncryptedPW, &CubeText::secret),
            when(isCube, Row::choice(Keyword::Status, &CubeText::status, MessageId::KeywordsCubeStatuses)),
            {Keyword::Consolidate,
             [](Reader& reader, CubeText& cube) {
                 // Two spellings are read: one of the listed words, or a plain flag that stands
                 // for Yes or No. The word is only peeked at, so that it is still there for flag()
                 // when it is not in the list. The writer uses the listed words alone.
                 if (const auto code = codeOf(MessageId::KeywordsConsolidations, reader.peekKeyword())) {
                     reader.take();
                     cube.consolidate = static_cast<Consolidate>(*code);
                 } else {
                     cube.consolidate = reader.flag() ? Consolidate::Yes : Consolidate::No;
                 }
             },
             [](Writer& writer, Keyword word, const CubeText& cube) {
                 writer.word(word);
                 writer.item(MessageId::KeywordsConsolidations, static_cast<unsigned>(cube.consolidate));
             },
             [](const CubeText& cube, const CubeText& fresh) { return cube.consolidate == fresh.consolidate; }},
            Row::choice(Keyword::CubeCreation, &CubeText::makeCube, MessageId::KeywordsMakeCubes),
            Row::choice(Keyword::Optimize, &CubeText::optimize, MessageId::KeywordsOptimizations),
            Row::number(Keyword::ConsolidatedRecords, &CubeText::estimatedRows),
            Row::number(Keyword::PartitionSize, &CubeText::desiredPartitionSize),
            Row::number(Keyword::PassesNumber, &CubeText::maximumPartitionLevels),
            Row::flag(Keyword::Compress, &CubeText::compress),
            Row::reference(Keyword::Database, &CubeText::database),
            Row::text(Keyword::DatabaseInfo, &CubeText::container),
            Row::flag(Keyword::IncrementalUpdate, &CubeText::incrementalUpdate),
            Row::flag(Keyword::ServerCube, &CubeText::onServer),
            when(isCube, Row::number(Keyword::CubeStamp, &CubeText::creationStamp)),
            when(isCube, Row::number(Keyword::CubeCycle, &CubeText::takenCycle)),
            Row::flag(Keyword::BlockParentTotals, &CubeText::filtered),
            Row::flag(Keyword::Caching, &CubeText::cacheCrosstabs),
            Row::flag(Keyword::EnableMultiProcess, &CubeText::multiProcess),
            Row::flag(Keyword::UseAlternateFileName, &CubeText::useAlternateFileName),
            Row::exactText(Keyword::AlternateFileName, &CubeText::alternateFileName),
            Row::longText(Keyword::Information, &CubeText::description),
            when(isCube, Row::choice(Keyword::CubeUpdateLock, &CubeText::updateLock, MessageId::KeywordsUpdateLocks)),
            when<CubeText>([](const CubeText& cube) { return cube.useAuthenticator; },
                           Row::flag(Keyword::Wardhold, &CubeText::useAuthenticator)),
            reports<CubeText>(),
            when(isGroup, Row::flag(Keyword::TimeBasedPartitionedCube, &CubeText::timePartitioned)),
            when(isGroup, Row::text(Keyword::SegmenterDimension, &CubeText::dimension)),
            when(isGroup, Row::text(Keyword::SegmenterLevel, &CubeText::groupLevel)),
            when(isGroup, Row::text(Keyword::SummaryLevel, &CubeText::summaryLevel)),
            when(isGroup, Row::text(Keyword::DetailLevel, &CubeText::detailLevel)),
            {Keyword::Password, [](Reader& reader, CubeText& cube) { cube.password = ClearText(reader.text()); }},
            Row::ignored(Keyword::Output, {Keyword::Default, Keyword::Database, Keyword::Standard, Keyword::Mirvane,
                                           Keyword::Sybase, Keyword::Oracle}),
        };
        for (const Keyword keyword : {Keyword::Source, Keyword::MaxTransactions}) rows.add(Row::ignored(keyword));
        return rows;
    }();
    return table;
}

// ---- Loading

void loadCommon(CubeText& text, Ref<CubeDefinition> cube) {
    text.kind = cube->kind;
    // Copied in its enciphered form. applyCommon compares the same form, so a loaded text that is
    // applied unchanged does not touch the password.
    text.secret = cube->password.str();
    text.description = descriptionOf(cube);
    text.useAuthenticator = CubyUseAuthenticator(cube);
    text.database = CubyDbId(cube);
    text.reports = reportsOf(cube, CubyDrillThrough(cube));
    for (Ref<AlternateSource> source : alternateSourcesOf.of(cube))
        text.sources.push_back(
            {source->source, source->clientPath.str(), source->serverPath.str(), databaseText(source->database)});
    for (Ref<UserReference> user; (user = CubyNextUserRef(cube, user));) text.users.push_back(user->user);
}

// Reads a cube or group back into the form that statements use: first what is peculiar to its
// kind, then in loadCommon what both have. An update overlays its statement on the result, and
// writeCube writes it out.
CubeText load(Ref<CubeDefinition> definition) {
    CubeText text;
    if (const Ref<Cube> cube = as<Cube>(definition)) {
        const CubeSettings settings = cubeSettings(cube);
        // Assigns only the CubySettings part; the fields that CubeText adds are left alone and
        // have to be copied one by one.
        static_cast<CubySettings&>(text) = settings;
        text.status = settings.status;
        text.updateLock = settings.updateLock;
        text.creationStamp = cube->creationStamp;
        text.takenCycle = cube->takenCycle;
    } else if (const Ref<CubeGroup> group = as<CubeGroup>(definition)) {
        const CubeGroupSettings settings = cubeGroupSettings(group);
        static_cast<CubySettings&>(text) = settings;
        text.timePartitioned = settings.timePartitioned;
        // Names, not objects, because an update may replace any of them by another name. The
        // qualified level names can be found again, as findLevel tries them right after the
        // effective ones.
        text.dimension = DimensionGetName(settings.mainDimension);
        text.groupLevel = LevelGetQualifiedName(settings.groupLevel);
        text.summaryLevel = LevelGetQualifiedName(settings.summaryLevel);
        text.detailLevel = LevelGetQualifiedName(settings.detailLevel);
    }
    loadCommon(text, definition);
    return text;
}

// A new cube on its own or group is made by default; a member leaves that to its group.
CubeText freshCube(CubeKind kind, bool member) {
    // Also the baseline for writeCube. A default changed here changes both what a statement
    // without the property means and what the written properties are compared with.
    CubeText text;
    text.kind = kind;
    text.container = language::LoadStringT(MessageId::DefaultContainer);
    if (!member) {
        text.makeCube = MakeCube::On;
        text.optimize = Optimize::Categories;
    }
    return text;
}

// ---- Taking settings over

Ref<Level> levelNamed(Reader& reader, const std::string& name) {
    // An empty name means that no level is set and gives null without a search; any other name has
    // to be found.
    Reference reference;
    reference.name = name;
    return name.empty() ? Ref<Level>() : reader.need<Level>(reference, Target::Level);
}

// Resolves the names of a group's text and hands the settings over. The dimension has to come
// first, because the three level names are looked up in it.
void applyGroup(Reader& reader, Ref<CubeGroup> group, const CubeText& text, StatementForm form) {
    CubeGroupSettings settings;
    static_cast<CubySettings&>(settings) = text;
    Reference dimension;
    dimension.name = text.dimension;
    if (dimension) settings.mainDimension = reader.need<Dimension>(dimension, Target::Dimension);
    // The levels are searched for in the context, so it has to point to the group's own dimension
    // by now. A drill path left from an earlier statement would hide the levels that are not on
    // it. Without a main dimension, the levels of all dimensions are searched.
    reader.context.dimension = settings.mainDimension;
    reader.context.drillPath = {};
    settings.timePartitioned = text.timePartitioned;
    settings.groupLevel = levelNamed(reader, text.groupLevel);
    settings.summaryLevel = levelNamed(reader, text.summaryLevel);
    settings.detailLevel = levelNamed(reader, text.detailLevel);
    // A whole model tells itself which drill paths are the primary ones.
    if (form == StatementForm::Plain) change(group, &CubeGroup::groupLevel, settings.groupLevel);
    reader.check(BorgOk(group, settings));
}

void applyCube(Reader& reader, Ref<Cube> cube, const CubeText& text, Ref<Category> category) {
    CubeSettings settings;
    static_cast<CubySettings&>(settings) = text;
    // The category comes from the caller, as a CubeText has no field for it: the one named by a
    // member's statement, or the one the cube has already.
    settings.category = category;
    settings.status = text.status;
    settings.updateLock = text.updateLock;
    reader.check(CubeOk(cube, settings));
    // The stamp and the cycle are not among the settings and are set separately. For the cycle,
    // edit() is called only when the value differs, so applying the same text again is no change.
    change(cube, &Cube::creationStamp, text.creationStamp);
    if (cube->takenCycle != text.takenCycle) edit(cube).takenCycle = text.takenCycle;
}

// Takes over what cubes and groups have in common, after the settings of their kind. An empty
// password in the text leaves the one the cube has.
void applyCommon(Reader& reader, Ref<CubeDefinition> cube, const CubeText& text, StatementForm form) {
    // The built file has the password, too: nothing has changed for it.
    if (!text.secret.empty() && cube->password.view() != text.secret) setText(edit(cube).password, text.secret);
    setDescription(cube, text.description);
    CubySetUseAuthenticator(cube, text.useAuthenticator);
    // The lambda holds its own copy of the cube's reference and nothing else of this call, so it
    // does not depend on when bind runs it.
    reader.bind(text.database, Target::SignOn, [cube](Ref<Object> signOn) {
        CubySetDbId(cube, as<SignOn>(signOn));
        return MessageId::None;
    });
    // An update that says nothing of reports leaves them as they are. The other forms always apply
    // them, so a statement without reports clears those of a cube that exists already.
    if (text.reports.given || form != StatementForm::Update) {
        applyReports(reader, cube, text.reports);
        CubySetDrillThrough(cube, text.reports.on);
    }
    for (const AlternateText& source : text.sources) {
        const Ref<Query> query = reader.need<Query>(source.query, Target::Query);
        const Ref<AlternateSource> alternate = CubySetSource(cube, query, source.clientPath, source.serverPath, true);
        // A source with no properties for its database needs no definition of one.
        if (!alternate || !isGiven(source.database)) continue;
        // The definition is made when the first properties for it turn up; a later statement finds
        // it and only changes it.
        if (!alternate->database) edit(alternate).database = makeDatabaseDefinition(query);
        applyDatabase(reader, alternate->database, source.database);
    }
}

// Replaces the whole list. The loop asks for the first reference every time, as the one it had
// before is gone by then. An empty `users` therefore leaves the cube with none.
void applyUsers(Reader& reader, Ref<CubeDefinition> cube, const std::vector<Reference>& users) {
    while (const Ref<UserReference> old = CubyNextUserRef(cube, {})) reader.check(CubyRemoveUser(cube, old->user));
    reader.bindAll(users, Target::UserClass, [cube](const std::vector<Ref<Object>>& found) {
        // An entry may be null; it is passed over, and the others are still added.
        for (const Ref<Object> user : found)
            if (user) CubyAddUser(cube, as<UserClass>(user));
        return MessageId::None;
    });
}

// ---- Statements

// All that follows the head: the cube's properties, what it holds and who may see it.
ScopeText readSettings(Reader& reader, CubeText& text) {
    // The parts are read in a fixed order: properties, then the scope, then the users. The callers
    // create or change a cube only after this has returned, when the whole statement has been
    // read.
    properties().read(reader, text);
    ScopeText scope;
    readScope(reader, scope);
    // Where several lists follow each other, the last one counts, since each replaces the one
    // before.
    while (reader.take(Keyword::DimvaultUserList)) {
        text.users = reader.references();
        text.usersTold = true;
    }
    reader.complete();
    return scope;
}

// The last step for cubes, members and groups alike, once the object exists and is linked. It
// leaves the cube in the context for the statements that follow.
void finish(Reader& reader, Ref<CubeDefinition> cube, CubeText& text, const ScopeText& scope, StatementForm form) {
    reader.context.cube = cube;
    applyCommon(reader, cube, text, form);
    applyScope(reader, cube->scope, scope, form);
    if (text.usersTold || form != StatementForm::Update) applyUsers(reader, cube, text.users);
}

// Reads all statements for groups and for cubes on their own. The text is completed first; then
// the object is taken or created, gets the settings of its kind and, if it is new, is linked;
// finish does the rest.
template <StatementForm Form, CubeKind Kind>
void readCube(Reader& reader) {
    const Subject subject = readSubject(reader, Form, Kind == CubeKind::Group ? Target::CubeGroup : Target::Cube);
    Ref<CubeDefinition> cube = subject.as<CubeDefinition>();
    // An update starts from what the cube has now, so whatever the statement leaves out stays. The
    // other forms start from the defaults, even when the cube exists already.
    CubeText text = Form == StatementForm::Update ? load(cube) : freshCube(Kind, false);
    if (!subject.head.name.empty()) text.name = subject.head.name;
    // Loading has filled the reports; with the mark cleared, it tells only whether the statement
    // itself gives any.
    if (Form == StatementForm::Update) text.reports.given = false;
    const ScopeText scope = readSettings(reader, text);
    // Noted now, because `cube` is set in both branches below.
    const bool isNew = !cube;
    if constexpr (Kind == CubeKind::Group) {
        const Ref<CubeGroup> group = isNew ? reader.made(BorgCreate(reader.newId(subject.head))) : as<CubeGroup>(cube);
        // The members that follow a group may leave it out: readMember takes it from here.
        reader.context.cubeGroup = group;
        applyGroup(reader, group, text, Form);
        // A new group joins the list only after its settings have been applied; the same holds for
        // a new cube below.
        if (isNew) BorgListLink(group);
        cube = group;
    } else {
        const Ref<Cube> one = isNew ? reader.made(CubeCreate(reader.newId(subject.head))) : as<Cube>(cube);
        // Target::Cube finds groups as well, since its row asks for no more than a CubeDefinition.
        // The cast turns a group into null, and a cube statement that names one is refused.
        if (!one) reader.refuse();
        // A cube on its own ends the run of members: a later member statement has to name its
        // group again.
        reader.context.cubeGroup = {};
        applyCube(reader, one, text, CubeCategory(one));
        if (isNew) CubeListLink(one);
        cube = one;
    }
    finish(reader, cube, text, scope, Form);
}

// One cube of a group, for a category.
template <StatementForm Form>
void readMember(Reader& reader) {
    const Reference head = reader.reference();
    if (reader.take(Keyword::CubeGroup))
        reader.context.cubeGroup = reader.need<CubeGroup>(reader.singleReference(), Target::CubeGroup);
    // Copied after the group has been set and before the dimension is read. Restoring it below
    // keeps the group for the next members but drops the dimension, which serves only to find this
    // statement's category.
    const TextContext before = reader.context;
    reader.readDimension();
    Ref<Category> category;
    const Ref<CubeGroup> group = reader.context.cubeGroup;
    // A category code given without a dimension is looked for in the main dimension of the group.
    if (group && !reader.context.dimension) reader.context.dimension = group->mainDimension;
    if (reader.take(Keyword::Code)) category = reader.need<Category>(reader.reference(), Target::Category);
    reader.context = before;

    // Add does not look for a cube by its head. It can still meet an existing one in the next
    // step, by group and category.
    Ref<Cube> cube = Form == StatementForm::Add ? Ref<Cube>() : reader.find<Cube>(head, Target::Cube);
    // Within a group the category identifies a member, so a cube whose name or id is not found is
    // still recognised by it.
    if (!cube && category && group) cube = cubesByCategory.find({group, category.number});
    // Without a cube, an update has nothing to change, and the other forms need both group and
    // category to make one. A make with an unknown name and a group, but no code, is refused.
    if (!cube && (Form == StatementForm::Update || !group || !category)) reader.refuse();
    CubeText text = Form == StatementForm::Update ? load(cube) : freshCube(CubeKind::Cube, true);
    if (Form == StatementForm::Update) text.reports.given = false;
    if (!head.name.empty()) text.name = head.name;
    const ScopeText scope = readSettings(reader, text);
    const bool isNew = !cube;
    if (isNew) cube = reader.made(CubeCreate(reader.newId(head), group));
    // A statement that gives no category leaves the cube with the one it has.
    applyCube(reader, cube, text, category ? category : CubeCategory(cube));
    if (isNew) {
        // The indexes are handed nothing but the cube, so it is entered only after applyCube has
        // passed on its category and name.
        cubesOf.addLast(group, cube);
        cubesByCategory.add(cube);
        cubesByName.add(cube);
    }
    finish(reader, cube, text, scope, Form);
}

// DimvaultUserListUpdate Cube 601 StartList 701 EndList
void readUserList(Reader& reader) {
    // Replaces the users of a cube or group and nothing else. In the example, cube 601 ends up
    // with user class 701 alone, whoever was listed before.
    reader.expect(Keyword::Cube);
    const auto cube = reader.need<CubeDefinition>(reader.reference(), Target::Cube);
    const std::vector<Reference> users = reader.references();
    reader.complete();
    applyUsers(reader, cube, users);
}

// Writes the head of a member and whatever readMember needs to find it again or to create it.
void writeMember(Writer& writer, StatementForm form, Ref<Cube> cube) {
    writer.word(MemberKeywords.of(form));
    writer.head(cube->id, cube->name.view());
    // In the plain form the members directly follow their group, which is still in the reader's
    // context; the other forms stand alone and have to name it.
    if (form != StatementForm::Plain) {
        writer.word(Keyword::CubeGroup);
        writer.reference(cube->group);
    }
    // An update finds the cube by its head and keeps its category, so none is written.
    if (form == StatementForm::Update) return;
    // A code by itself is looked up in a dimension, which therefore has to be named; with ids, the
    // reference finds the category directly.
    if (cube->category && !writer.withIds) {
        writer.word(Keyword::Dimension);
        writer.reference(cube->category->dimension);
    }
    writer.word(Keyword::Code);
    writer.reference(cube->category);
}

}  // namespace

// Connects each keyword with the reader for its form and kind. Only the plain forms, Extract among
// them, belong to a section of a whole model.
std::span<const Statement> cubeStatements() {
    using enum StatementForm;
    constexpr auto Cube = CubeKind::Cube, Group = CubeKind::Group;
    // Static, because the returned span points into this array after the function has ended.
    static constexpr Statement Statements[] = {
        {CubeKeywords.plain, readCube<Plain, Cube>, Section::Cubes},
        {CubeKeywords.make, readCube<Make, Cube>},
        {CubeKeywords.update, readCube<Update, Cube>},
        {CubeKeywords.add, readCube<Add, Cube>},
        {Keyword::Extract, readCube<Plain, Cube>, Section::Cubes},
        {GroupKeywords.plain, readCube<Plain, Group>, Section::Cubes},
        {GroupKeywords.make, readCube<Make, Group>},
        {GroupKeywords.update, readCube<Update, Group>},
        {GroupKeywords.add, readCube<Add, Group>},
        {MemberKeywords.plain, readMember<Plain>, Section::Cubes},
        {MemberKeywords.make, readMember<Make>},
        {MemberKeywords.update, readMember<Update>},
        {MemberKeywords.add, readMember<Add>},
        {Keyword::DimvaultUserListUpdate, readUserList},
    };
    return Statements;
}

// Writes a cube or a group; for a group, the function calls itself for each member, which goes no
// deeper as a member is a single cube.
void writeCube(Writer& writer, StatementForm form, Ref<CubeDefinition> cube) {
    const Ref<CubeGroup> group = as<CubeGroup>(cube);
    const Ref<Cube> single = as<Cube>(cube);
    const bool member = single && single->group;
    if (member) {
        writeMember(writer, form, single);
    } else {
        writer.word((group ? GroupKeywords : CubeKeywords).of(form));
        writer.head(cube->id, cube->name.view());
    }
    const CubeText text = load(cube);
    // The baseline has to be the one the reader will start from: a cube on its own begins with
    // MakeCube::On, a member without it. With the wrong one, a value left out as a default would
    // be read back as another.
    properties().write(writer, form, text, freshCube(cube->kind, member));
    writeScope(writer, cube->scope);
    // No list is written when there are no users; in forms other than an update, the reader takes
    // a missing list as an empty one.
    if (!text.users.empty()) {
        writer.word(Keyword::DimvaultUserList);
        for (const Reference& user : text.users) writer.reference(user.object);
        writer.word(Keyword::EndList);
    }
    writer.endStatement();
    // The members come after the end of the group's own statement, in the group's order. The plain
    // form relies on this, as its members do not name their group.
    if (group)
        for (Ref<Cube> one : cubesOf.of(group)) writeCube(writer, form, one);
}

}  // namespace engine
