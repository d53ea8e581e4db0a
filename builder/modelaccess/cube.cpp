// Cubes, cube groups and the members of groups: their fields, and how they are made.
#include "builder/modelaccess/cube.h"

#include <algorithm>

#include "builder/engine/model/cubeedit.h"
#include "builder/modelaccess/editing.h"
#include "builder/modelaccess/model.h"
#include "builder/modelaccess/ownedlists.h"
#include "builder/modelaccess/subsets.h"

namespace modelaccess {

// What the engine keeps of a group and of a single cube, in one.
struct StoredCube : engine::CubeGroupSettings {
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
    for (const LwUserClass& user : usersOf(cube))
        if (std::ranges::find(wanted, user) == wanted.end())
            if (const Outcome error = engine::CubyRemoveUser(cube, recordOf<engine::UserClass>(user));
                error != MessageId::None)
                return error;
    for (const LwUserClass& user : wanted) engine::CubyAddUser(cube, recordOf<engine::UserClass>(user));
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
    for (const AlternatePath& old : before)
        if (std::ranges::find(wanted, old.source, &AlternatePath::source) == wanted.end())
            engine::CubySetSource(cube, recordOf<engine::Source>(old.source), {}, {});
    for (const AlternatePath& path : wanted) {
        if (std::ranges::find(before, path) != before.end()) continue;
        const Ref<engine::AlternateSource> made =
            engine::CubySetSource(cube, recordOf<engine::Source>(path.source), path.path, path.serverPath);
        if (!made && !(path.path.empty() && path.serverPath.empty())) return engine::session().error;
    }
    return MessageId::None;
}

// A cube that only gets new rows keeps its dimensions and measures; one that was never made has none yet.
Outcome canChangeSubset(Ref<CubeDefinition> cube, const S& settings) {
    if (!cube->name) return MessageId::None;
    if (settings.incrementalUpdate) return engine::fail(MessageId::IncrementalCubeScopeFixed);
    return engine::CubyIncrUpdate(cube) ? MessageId::None : engine::CubyCanModifySubset(cube);
}

Row subset() {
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
    const bool local = engine::isLocalContainer(cube->container.view());
    engine::CubySetDbId(cube, local ? Ref<engine::SignOn>() : recordOrNone<engine::SignOn>(signOn));
    return MessageId::None;
}

// When all else is as it shall be: a group gets its members.
Row members() {
    Row row;
    row.same = [](const S& a, const S& b) {
        return a.group.level == b.group.level && a.subset == b.subset && a.users == b.users;
    };
    row.read = [](S&, Ref<CubeDefinition>, const Stored&) {};
    row.writeAfter = [](Ref<CubeDefinition> cube, const S&) {
        if (const Ref<CubeGroup> group = as<CubeGroup>(cube)) {
            if (const Outcome error = engine::BorgCheckView(group); error != MessageId::None) return error;
            if (const Outcome error = engine::BorgCheckUserView(group); error != MessageId::None) return error;
            if (const Outcome error = engine::BorgUpdateCubes(group, group->groupLevel); error != MessageId::None)
                return error;
        }
        return engine::CubyCheckCountMeasureDimension(cube, false);
    };
    return row;
}

}  // namespace

Stored Kind::stored(Ref<CubeDefinition> cube) {
    Stored stored;
    if (const Ref<CubeGroup> group = as<CubeGroup>(cube)) {
        static_cast<engine::CubeGroupSettings&>(stored) = engine::cubeGroupSettings(group);
        return stored;
    }
    const engine::CubeSettings single = engine::cubeSettings(as<engine::Cube>(cube));
    static_cast<engine::CubySettings&>(stored) = single;
    stored.category = single.category;
    stored.status = single.status;
    stored.updateLock = single.updateLock;
    return stored;
}

Outcome Kind::store(Ref<CubeDefinition> cube, const Stored& given) {
    Stored settings = given;
    const Ref<CubeGroup> group = as<CubeGroup>(cube);
    if (!group || settings.timePartitioned) {
        settings.specifiedFileName = fullFileName(settings.specifiedFileName, settings.name);
        settings.alternateFileName = fullFileName(settings.alternateFileName, {});
    }
    if (group) {
        if (group->name && settings.timePartitioned != group->timePartitioned) return MessageId::OperationNotAllowed;
        return engine::BorgOk(group, settings);
    }
    engine::CubeSettings single;
    static_cast<engine::CubySettings&>(single) = settings;
    single.category = settings.category;
    single.status = settings.status;
    single.updateLock = settings.updateLock;
    return engine::CubeOk(as<engine::Cube>(cube), single);
}

const std::vector<Row> Kind::fields{
    Maker::field("Name", &S::name, &Stored::name),
    Maker::description(&S::description),
    Maker::field("MeasureName", &S::measureName, &Stored::measureName),
    Maker::field("MDCFile", &S::file, &Stored::specifiedFileName),
    Maker::field("AltMDCFile", &S::alternateFile, &Stored::alternateFileName),
    Maker::field("UseAltMDCFile", &S::useAlternateFile, &Stored::useAlternateFileName),
    Maker::secret("Password", &S::password, &Stored::password),
    Maker::field("CubeCreation", &S::makeCube, &Stored::makeCube),
    Maker::field("Optimize", &S::optimize, &Stored::optimize),
    Maker::field("Consolidate", &S::consolidate, &Stored::consolidate),
    Maker::field("IncrementalUpdate", &S::incrementalUpdate, &Stored::incrementalUpdate),
    Maker::field("CompressMDC", &S::compress, &Stored::compress),
    Maker::field("CacheCrossTabs", &S::cacheCrosstabs, &Stored::cacheCrosstabs),
    Maker::field("", &S::multiProcess, &Stored::multiProcess),
    Maker::field("BlockParentTotals", &S::blockParentTotals, &Stored::filtered),
    Maker::field("Server", &S::onServer, &Stored::onServer),
    Maker::field("Container", &S::container, &Stored::container),
    Maker::field("EstimatedRows", &S::estimatedRows, &Stored::estimatedRows),
    Maker::field("DesiredPartitionSize", &S::desiredPartitionSize, &Stored::desiredPartitionSize),
    Maker::field("MaxNumPartLevels", &S::maximumPartitionLevels, &Stored::maximumPartitionLevels),
    Maker::field("GroupDimension", at(&S::group, &G::dimension), &Stored::mainDimension),
    Maker::field("GroupLevel", at(&S::group, &G::level), &Stored::groupLevel),
    Maker::field("SummaryLevel", at(&S::group, &G::summaryLevel), &Stored::summaryLevel),
    Maker::field("DetailLevel", at(&S::group, &G::detailLevel), &Stored::detailLevel),
    Maker::field("IsTimeBasedPartitionedCube", at(&S::group, &G::timePartitioned), &Stored::timePartitioned),
    Maker::own("AllowDrillThrough", &S::drillThrough, engine::CubyDrillThrough, engine::CubySetDrillThrough),
    Maker::own("UseAutoAccess", &S::useDirectory, engine::CubyUseAuthenticator, engine::CubySetUseAuthenticator),
    Maker::own(
        "Signon", &S::signOn, [](Ref<CubeDefinition> cube) { return handleOf<LwSignOn>(cube->database); }, setSignOn),
    reportField<Maker>(&S::reports),
    subset(),
    Maker::own("", &S::users, usersOf, setUsers),
    Maker::own("", &S::alternatePaths, alternatePathsOf, setAlternatePaths),
    members(),
};

template class Edit<LwCube>;

Edit<LwCube> LwModel::newCube() const {
    Record::of(*this);
    return EditState::begin<LwCube>(
        [](const S& settings) -> Ref<engine::Object> {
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
