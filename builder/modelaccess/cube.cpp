// Cubes, cube groups and the members of groups: their fields, and how they are made.
#include "builder/modelaccess/cube.h"

#include <algorithm>

#include "builder/engine/model/cubeedit.h"
#include "builder/engine/model/directory.h"
#include "builder/modelaccess/editing.h"
#include "builder/modelaccess/model.h"
#include "builder/modelaccess/ownedlists.h"
#include "builder/modelaccess/subsets.h"

namespace modelaccess {

// What the engine keeps of a group and of a single cube, in one.
struct StoredCube : engine::CubeGroupSettings {
    // These three belong to single cubes. For a group they keep the defaults given here, and
    // store() doesn't pass them on.
    engine::Ref<engine::Category> category{};
    CubeStatus status = CubeStatus::New;
    std::uint8_t updateLock = 1;
};

template <>
struct EditedKind<LwCube> {
    using Record = engine::CubeDefinition;
    using Stored = StoredCube;
    static const std::vector<Field<CubeSettings, Record, Stored>> fields;
    static Stored stored(engine::Ref<Record> cube);
    static Outcome store(engine::Ref<Record> cube, const Stored& settings);
    static constexpr Touches touches = Touches::Others;
};

namespace {

using engine::as;
using engine::CubeDefinition;
using engine::CubeGroup;
using engine::Ref;
using Kind = EditedKind<LwCube>;
using Stored = Kind::Stored;
using S = CubeSettings;
using G = CubeGrouping;
using Maker = FieldMaker<S, CubeDefinition, Stored>;
using Row = Maker::Row;

// ---- Files

bool endsFolder(char character) {
    return character == '/' || character == '\\';
}

// The file's name as it is kept: with the extension of cubes, and in a folder with the name of its cube.
std::string fullFileName(std::string name, std::string_view cubeName) {
    // With the cube name "Sales", "out/" becomes "out/Sales" plus the extension; without a cube
    // name it stays a folder. "sales." loses its dot before the extension is added, and a name
    // that already has the extension stays. The test for an empty name must come first, since
    // back() needs a character.
    const std::string extension = language::LoadStringT(MessageId::ExtensionCube);
    if (name.empty()) return name;
    if (endsFolder(name.back())) return cubeName.empty() ? name : name + std::string(cubeName) + extension;
    if (name.ends_with(extension)) return name;
    if (name.back() == '.') name.pop_back();
    return name + extension;
}

// ---- What stands beside the settings

std::vector<LwUserClass> usersOf(Ref<CubeDefinition> cube) {
    return ObjectList<LwUserClass>(Record::handle(cube), ObjectType::UserClass).all();
}

Outcome setUsers(Ref<CubeDefinition> cube, const std::vector<LwUserClass>& wanted) {
    Ref<engine::UserClass> lost;
    // usersOf returns a list of its own, so removing users from the cube doesn't disturb the loop.
    // If a removal fails, those before it stay removed and nothing is added.
    for (const LwUserClass& user : usersOf(cube)) {
        if (std::ranges::find(wanted, user) != wanted.end()) continue;
        lost = recordOf<engine::UserClass>(user);
        TRY(engine::CubyRemoveUser(cube, lost));
    }
    for (const LwUserClass& user : wanted) engine::CubyAddUser(cube, recordOf<engine::UserClass>(user));
    // Called once, when the new users are in, with the last class that was removed; not at all if
    // none was.
    if (lost) engine::CubyKeepClosed(cube, lost);
    return MessageId::None;
}

std::vector<AlternatePath> alternatePathsOf(Ref<CubeDefinition> cube) {
    std::vector<AlternatePath> paths;
    for (Ref<engine::AlternateSource> source : engine::alternateSourcesOf.of(cube))
        paths.push_back({.source = handleOf<LwDataSource>(source->source),
                         .path = source->clientPath.str(),
                         .serverPath = source->serverPath.str()});
    return paths;
}

Outcome setAlternatePaths(Ref<CubeDefinition> cube, const std::vector<AlternatePath>& wanted) {
    const std::vector<AlternatePath> before = alternatePathsOf(cube);
    // Two empty paths take the entry of a source away. From A and B to an unchanged A and a new C,
    // this loop clears B, and the next one skips A and sets C.
    for (const AlternatePath& old : before)
        if (std::ranges::find(wanted, old.source, &AlternatePath::source) == wanted.end())
            engine::CubySetSource(cube, recordOf<engine::Source>(old.source), {}, {});
    for (const AlternatePath& path : wanted) {
        // Compares source and both paths, so an entry with only one path changed is written again.
        if (std::ranges::find(before, path) != before.end()) continue;
        const Ref<engine::AlternateSource> made =
            engine::CubySetSource(cube, recordOf<engine::Source>(path.source), path.path, path.serverPath);
        // No entry comes back when both paths are empty, which is no failure. With a path given, a
        // missing entry is one, and the session holds the reason.
        if (!made && !(path.path.empty() && path.serverPath.empty())) return engine::session().error;
    }
    return MessageId::None;
}

// A cube that only gets new rows keeps its dimensions and measures; one that was never made has none yet.
Outcome canChangeSubset(Ref<CubeDefinition> cube, const S& settings) {
    // A cube without a name isn't in use yet, so its subset is free. This has to be asked before
    // the cube's own state is looked at.
    if (!cube->name) return MessageId::None;
    // The settings tell what the cube shall be after the edit, CubyIncrUpdate what it still is. If
    // one edit turns incremental updates off and changes the subset, the first test lets it pass,
    // and the second allows it without asking CubyCanModifySubset.
    if (settings.incrementalUpdate) return engine::fail(MessageId::IncrementalCubeScopeFixed);
    return engine::CubyIncrUpdate(cube) ? MessageId::None : engine::CubyCanModifySubset(cube);
}

Row subset() {
    // The row has no name, so has() doesn't find it. A cube without a scope reads as readSubset
    // answers for null, and writing to it does nothing.
    Row row = Maker::own(
        "", &S::subset, [](Ref<CubeDefinition> cube) { return readSubset(cube->scope); },
        [](Ref<CubeDefinition> cube, const Subset& wanted) {
            return cube->scope ? writeSubset(cube->scope, wanted) : MessageId::None;
        });
    row.writeBefore = canChangeSubset;
    return row;
}

// The database that a container names; cubes in files have none.
Outcome setSignOn(Ref<CubeDefinition> cube, const LwSignOn& signOn) {
    // Goes by the container that the cube holds at this moment, not by the settings, so a new
    // container must have been stored before. For a local container the sign-on is cleared,
    // whatever was given.
    const bool local = engine::isLocalContainer(cube->container.view());
    engine::CubySetDbId(cube, local ? Ref<engine::SignOn>() : recordOrNone<engine::SignOn>(signOn));
    return MessageId::None;
}

// The members of a group call the measure dimension as the group does.
Row measureName() {
    Row row = Maker::field("MeasureName", &S::measureName, &Stored::measureName);
    // A single cube has no members to tell, so for it this step does nothing. The loop begins with
    // a null member, which asks for the first.
    row.writeAfter = [](Ref<CubeDefinition> cube, const S& settings) {
        if (const Ref<CubeGroup> group = as<CubeGroup>(cube))
            for (Ref<engine::Cube> member; (member = engine::BorgNextCube(group, member));)
                engine::CubySetMeasureName(member, settings.measureName);
        return MessageId::None;
    };
    return row;
}

// What the security directory has for a cube of this name replaces what was given.
Row directoryEntry() {
    // A row without a field of its own: it reads nothing and has no name. `same` compares the four
    // settings that the entry depends on.
    Row row;
    row.same = [](const S& a, const S& b) {
        return a.name == b.name && a.description == b.description && a.password == b.password &&
               a.container == b.container;
    };
    row.read = [](S&, Ref<CubeDefinition>, const Stored&) {};
    row.writeAfter = [](Ref<CubeDefinition> cube, const S&) -> Outcome {
        const Ref<engine::Cube> single = as<engine::Cube>(cube);
        // Members of a group are left out; only single cubes and groups take their entry from the
        // directory.
        return single && single->group ? MessageId::None : engine::TakeCubeFromWD(cube);
    };
    return row;
}

// When all else is as it shall be: a group gets its members.
Row members() {
    // Like directoryEntry(), this has only an effect and no field. `same` names what the members
    // depend on: the group's level, the subset and the users.
    Row row;
    row.same = [](const S& a, const S& b) {
        return a.group.level == b.group.level && a.subset == b.subset && a.users == b.users;
    };
    row.read = [](S&, Ref<CubeDefinition>, const Stored&) {};
    row.writeAfter = [](Ref<CubeDefinition> cube, const S&) {
        if (const Ref<CubeGroup> group = as<CubeGroup>(cube)) {
            // The two checks come before BorgUpdateCubes, so that members are not updated for a
            // group that fails one of them. Each failure ends the step with its own Outcome.
            TRY(engine::BorgCheckView(group));
            TRY(engine::BorgCheckUserView(group));
            TRY(engine::BorgUpdateCubes(group, group->groupLevel));
        }
        // Reached by cubes of each form, for a group only after its members were updated.
        return engine::CubyCheckCountMeasureDimension(cube, false);
    };
    return row;
}

}  // namespace

Stored Kind::stored(Ref<CubeDefinition> cube) {
    Stored stored;
    if (const Ref<CubeGroup> group = as<CubeGroup>(cube)) {
        // The cast assigns just the engine's part of StoredCube. For a group that part is
        // complete, so the function ends here.
        static_cast<engine::CubeGroupSettings&>(stored) = engine::cubeGroupSettings(group);
        return stored;
    }
    const engine::CubeSettings single = engine::cubeSettings(as<engine::Cube>(cube));
    // A single cube shares only the CubySettings with a group. The group's own settings, such as
    // its levels, keep their defaults.
    static_cast<engine::CubySettings&>(stored) = single;
    stored.category = single.category;
    stored.status = single.status;
    stored.updateLock = single.updateLock;
    return stored;
}

Outcome Kind::store(Ref<CubeDefinition> cube, const Stored& given) {
    // A copy, because the file names are completed before the engine gets them.
    Stored settings = given;
    const Ref<CubeGroup> group = as<CubeGroup>(cube);
    // A group has its file names completed only when it is partitioned by time; otherwise they go
    // to the engine as given. The alternate name gets no cube name, so a folder stays a folder
    // there.
    if (!group || settings.timePartitioned) {
        settings.specifiedFileName = fullFileName(settings.specifiedFileName, settings.name);
        settings.alternateFileName = fullFileName(settings.alternateFileName, {});
    }
    if (group) {
        // Whether a group is partitioned by time is settled when it is made. A group that has a
        // name already refuses a change; a new one has none yet and takes either.
        if (group->name && settings.timePartitioned != group->timePartitioned) return MessageId::OperationNotAllowed;
        return engine::BorgOk(group, settings);
    }
    // The reverse of stored(): the shared part and the three settings of single cubes are put
    // together again, and the group's settings are dropped.
    engine::CubeSettings single;
    static_cast<engine::CubySettings&>(single) = settings;
    single.category = settings.category;
    single.status = settings.status;
    single.updateLock = settings.updateLock;
    return engine::CubeOk(as<engine::Cube>(cube), single);
}

// ---- The table: which cubes have a field. Members leave the others to their group.

namespace {

// One bit for each form, so that a row can name several: Own is 3 and All is 7. A member, 4, has
// nothing in common with Own, as 3 & 4 is 0.
enum Form : std::uint8_t { Single = 1, Group = 2, Member = 4, Own = Single | Group, All = Own | Member };

// What isn't a single cube is a group; a cube that points to a group is its member.
Form formOf(Ref<CubeDefinition> cube) {
    const Ref<engine::Cube> single = as<engine::Cube>(cube);
    return !single ? Group : single->group ? Member : Single;
}

struct CubeRow {
    std::uint8_t forms;
    Row row;
};
// guardedRows() copies from this table, so it must be defined before Kind::fields: within one
// source file such objects are initialized in the order of their definitions. Keep members() at
// the end, since its step builds on what the other rows have written.
const std::vector<CubeRow> table{
    {All, Maker::field("Name", &S::name, &Stored::name)},
    {All, Maker::description(&S::description)},
    {All, measureName()},
    {All, Maker::field("MDCFile", &S::file, &Stored::specifiedFileName)},
    {All, Maker::field("AltMDCFile", &S::alternateFile, &Stored::alternateFileName)},
    {Own, Maker::field("UseAltMDCFile", &S::useAlternateFile, &Stored::useAlternateFileName)},
    {All, Maker::secret("Password", &S::password, &Stored::password)},
    {All, Maker::field("CubeCreation", &S::makeCube, &Stored::makeCube)},
    {All, Maker::field("Optimize", &S::optimize, &Stored::optimize)},
    {All, Maker::field("Consolidate", &S::consolidate, &Stored::consolidate)},
    {Own, Maker::field("IncrementalUpdate", &S::incrementalUpdate, &Stored::incrementalUpdate)},
    {Own, Maker::field("CompressMDC", &S::compress, &Stored::compress)},
    {Own, Maker::field("CacheCrossTabs", &S::cacheCrosstabs, &Stored::cacheCrosstabs)},
    {Own, Maker::field("MultiProcess", &S::multiProcess, &Stored::multiProcess)},
    {Own, Maker::field("BlockParentTotals", &S::blockParentTotals, &Stored::filtered)},
    {Own, Maker::field("Server", &S::onServer, &Stored::onServer)},
    {All, Maker::field("Container", &S::container, &Stored::container)},
    {Own, Maker::field("EstimatedRows", &S::estimatedRows, &Stored::estimatedRows)},
    {Own, Maker::field("DesiredPartitionSize", &S::desiredPartitionSize, &Stored::desiredPartitionSize)},
    {Own, Maker::field("MaxNumPartLevels", &S::maximumPartitionLevels, &Stored::maximumPartitionLevels)},
    {Group, Maker::field("GroupDimension", at(&S::group, &G::dimension), &Stored::mainDimension)},
    {Group, Maker::field("GroupLevel", at(&S::group, &G::level), &Stored::groupLevel)},
    {Group, Maker::field("SummaryLevel", at(&S::group, &G::summaryLevel), &Stored::summaryLevel)},
    {Group, Maker::field("DetailLevel", at(&S::group, &G::detailLevel), &Stored::detailLevel)},
    {Group, Maker::field("IsTimeBasedPartitionedCube", at(&S::group, &G::timePartitioned), &Stored::timePartitioned)},
    {All, Maker::own("AllowDrillThrough", &S::drillThrough, engine::CubyDrillThrough, engine::CubySetDrillThrough)},
    {Own, Maker::own("UseAutoAccess", &S::useDirectory, engine::CubyUseAuthenticator, engine::CubySetUseAuthenticator)},
    {Own,
     Maker::own(
         "Signon", &S::signOn, [](Ref<CubeDefinition> cube) { return handleOf<LwSignOn>(cube->database); }, setSignOn)},
    {All, reportField<Maker>(&S::reports)},
    {Own, subset()},
    {All, Maker::own("", &S::users, usersOf, setUsers)},
    {All, Maker::own("", &S::alternatePaths, alternatePathsOf, setAlternatePaths)},
    {All, directoryEntry()},
    {All, members()},
};

// A cube refuses what it doesn't have. A new one gets all fields, which may then hold nothing but the defaults.
template <class Step>
void guard(Step& step, const CubeRow& from) {
    // A row needn't have every step. An empty one must stay empty, as a wrapper around it would
    // call nothing and throw.
    if (!step) return;
    // The steps have different parameters, so one generic wrapper finds the cube and the settings
    // among them by type. It holds a copy of the old step, which it is about to replace.
    step = [step, forms = from.forms, same = from.row.same](auto&&... arguments) -> Outcome {
        const auto all = std::forward_as_tuple(arguments...);
        // `all` holds references, and std::get needs the exact type. The second tuple holds plain
        // values, so the cube is found there however it was passed.
        const Ref<CubeDefinition> cube = std::get<Ref<CubeDefinition>>(std::tuple(arguments...));
        if (formOf(cube) & forms) return std::apply(step, all);
        const S& settings = std::get<const S&>(all);
        // A member, for instance, that is to get another "CompressMDC" is refused, since that row
        // is Own. In a new cube the row passes if its settings equal the defaults, and then its
        // step isn't run.
        return !cube->name && same(settings, {}) ? MessageId::None : MessageId::OperationNotAllowed;
    };
}

std::vector<Row> guardedRows() {
    std::vector<Row> rows;
    for (const CubeRow& from : table) {
        // Works on a copy, so the table keeps its steps without guards. Only writing is guarded;
        // reading stays open to each form.
        Row& row = rows.emplace_back(from.row);
        if (from.forms == All) continue;
        guard(row.store, from);
        guard(row.writeBefore, from);
        guard(row.writeAfter, from);
    }
    return rows;
}

}  // namespace

const std::vector<Row> Kind::fields = guardedRows();

bool LwCube::has(std::string_view setting) const {
    const Form form = formOf(recordOf<CubeDefinition>(*this));
    // Rows without a name are no settings for the caller, so an empty name matches none. A name
    // that the table doesn't have gives false too.
    return std::ranges::any_of(
        table, [&](const CubeRow& row) { return !setting.empty() && row.row.name == setting && row.forms & form; });
}

template class Edit<LwCube>;

Edit<LwCube> LwModel::newCube() const {
    Record::of(*this);
    return EditState::begin<LwCube>(
        [](const S& settings) -> Ref<engine::Object> {
            // A dimension or a level to group by makes it a group. The choice falls here, when the
            // record is made, from the settings given by then.
            if (!settings.group.dimension && !settings.group.level) {
                const Ref<engine::Cube> cube = engine::CubeCreate();
                if (cube) engine::CubeListLink(cube);
                return cube;
            }
            const Ref<CubeGroup> group = engine::BorgCreate();
            if (group) engine::BorgListLink(group);
            return group;
        },
        {.makeCube = MakeCube::On, .container = language::LoadStringT(MessageId::DefaultContainer)});
}

}  // namespace modelaccess
