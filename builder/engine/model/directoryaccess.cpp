// Sign-ons and cubes that the directory keeps, and what the user may open by himself.
#include <algorithm>

#include "builder/engine/model/directorysession.h"
#include "builder/engine/model/fields.h"
#include "builder/engine/session/engine.h"
#include "builder/engine/session/message.h"
#include "platform/cipher/cipher.h"
#include "platform/result.h"

namespace engine {
namespace {

using platform::DirectoryCube;
using platform::DirectoryDatabase;
using platform::DirectorySignOn;
using platform::SecurityDirectory;

struct AutoAccess {
    std::vector<DirectoryCubeInfo> cubes;
    std::vector<DirectorySignOnInfo> databases;    // with the sign-on that is used for each
    std::vector<DirectorySignOnInfo> hostSignOns;  // all that the user has
    std::vector<DataServerList> dataServers;
};
AutoAccess access;

ClearText taken(std::string& secret) {
    const ClearText clear{std::string_view(secret)};
    platform::wipe(secret);
    return clear;
}

// Runs a step with the directory, when there is a log-on; without one nothing is to be done.
Outcome withDirectory(Outcome (*step)(const SecurityDirectory&)) {
    TRY(ApplicationTurnOnSecurity(false, true));
    const SecurityDirectory* directory = GetAppSecurityKnob();
    return directory ? step(*directory) : MessageId::None;
}

// ---- The model's sign-ons

Outcome release(Ref<SignOn> signOn) {
    DatabaseSetUseAuthenticator(signOn, false);
    DatabaseSetWdDatabaseId(signOn, 0);
    return MessageId::None;
}

Outcome refresh(const SecurityDirectory& directory, Ref<SignOn> signOn) {
    const auto database = signOn->directoryDatabase != 0 ? directory.database(signOn->directoryDatabase)
                                                         : directory.database(signOn->name.view());
    if (!database) return isUnknown(database.error()) ? release(signOn) : directoryError(database);
    auto key = directory.signOnFor(database->id);
    if (!key) return isUnknown(key.error()) ? release(signOn) : directoryError(key);

    SignOnSettings settings = signOnSettings(signOn);
    // A sign-on in use keeps the name by which it is known.
    if (DatabaseEditName(signOn, database->name) == MessageId::None) settings.name = database->name;
    settings.userId = key->userId;
    settings.password = taken(key->password);
    settings.promptForPassword = key->prompt;
    TRY(DatabaseOk(signOn, settings));
    UniqueSetDescription(signOn->id, database->description);
    DatabaseSetUseAuthenticator(signOn, true);
    DatabaseSetWdDatabaseId(signOn, database->id);
    DBPassDeleteEntry(settings.name);
    return MessageId::None;
}

Outcome refreshSignOns(const SecurityDirectory& directory) {
    for (Ref<SignOn> signOn; (signOn = DatabaseNextDatabase(signOn));)
        if (signOn->useAuthenticator || (ApplicationUseAuthenticator() && directory.database(signOn->name.view())))
            TRY(refresh(directory, signOn));
    return MessageId::None;
}

// ---- Its cubes and cube groups

template <class Settings, class Kind>
Outcome store(Ref<Kind> cube, Settings settings, const DirectoryCube& from, const ClearText& password,
              Outcome (*ok)(Ref<Kind>, Settings)) {
    const std::string name = settings.name;
    settings.name = from.name;
    settings.password = password;
    settings.container = from.container.empty() ? language::LoadStringT(MessageId::DefaultContainer) : from.container;
    const Outcome error = ok(cube, settings);
    if (error == MessageId::None || name == from.name) return error;
    // Another cube has the name already.
    settings.name = name;
    return ok(cube, settings);
}

Outcome take(Ref<CubeDefinition> cube, DirectoryCube& from) {
    const ClearText password = taken(from.password);
    const Ref<Cube> single = as<Cube>(cube);
    const Ref<CubeGroup> group = as<CubeGroup>(cube);
    TRY(single ? store(single, cubeSettings(single), from, password, CubeOk)
               : store(group, cubeGroupSettings(group), from, password, BorgOk));
    UniqueSetDescription(cube->id, from.description);
    CubySetUseAuthenticator(cube, true);
    CubySetWdCubeId(cube, from.id);
    return MessageId::None;
}

Outcome refresh(const SecurityDirectory& directory, Ref<CubeDefinition> cube) {
    auto from = cube->useAuthenticator && cube->directoryCube != 0 ? directory.cube(cube->directoryCube)
                                                                   : directory.cube(cube->name.view());
    if (!from) {
        if (!isUnknown(from.error())) return directoryError(from);
        CubySetUseAuthenticator(cube, false);
        CubySetWdCubeId(cube, 0);
        return MessageId::None;
    }
    return take(cube, *from);
}

Outcome refreshCubes(const SecurityDirectory& directory) {
    for (Ref<CubeDefinition> cube : modelCubes.of(session().application))
        if (cube->useAuthenticator || (ApplicationUseAuthenticator() && directory.cube(cube->name.view())))
            TRY(refresh(directory, cube));
    return MessageId::None;
}

// ---- What the user may open by himself

Outcome loadCubes(const SecurityDirectory& directory) {
    auto cubes = directory.cubes();
    if (!cubes) return directoryError(cubes);
    for (DirectoryCube& cube : *cubes)
        access.cubes.push_back({.id = cube.id,
                                .name = cube.name,
                                .userClass = directory.user()->userClassName,
                                .container = cube.container,
                                .description = cube.description,
                                .password = taken(cube.password)});
    return MessageId::None;
}

DirectorySignOnInfo infoOf(const DirectoryDatabase& database, DirectorySignOn& key) {
    return {.database = database.id,
            .name = database.name,
            .userId = key.userId,
            .description = database.description,
            .password = taken(key.password),
            .prompt = key.prompt};
}

Outcome loadDatabases(const SecurityDirectory& directory) {
    const auto databases = directory.databases();
    if (!databases) return directoryError(databases);
    auto keys = directory.signOns();
    if (!keys) return directoryError(keys);
    for (const DirectoryDatabase& database : *databases) {
        if (auto key = directory.signOnFor(database.id)) access.databases.push_back(infoOf(database, *key));
        for (DirectorySignOn& key : *keys)
            if (key.database == database.id) access.hostSignOns.push_back(infoOf(database, key));
    }
    return MessageId::None;
}

// A text that the data server writes into a buffer of any size.
template <class Ask>
std::string listFrom(Ask ask) {
    constexpr std::size_t First = 5'120, Largest = 65'535, Margin = 4'098;
    std::string text;
    for (std::size_t size = First; size <= Largest; size += First) {
        text.assign(size, '\0');
        if (ask(text.data(), static_cast<std::uint16_t>(size)) != qmds::StatusOk) return {};
        text.resize(text.find('\0'));
        if (text.size() + Margin < size) break;
    }
    return text;
}

template <class Visit>
void forEachEntry(std::string_view list, Visit visit) {
    while (!list.empty()) {
        const std::size_t end = std::min(list.find('\t'), list.size());
        if (end != 0) visit(std::string(list.substr(0, end)));
        list.remove_prefix(std::min(end + 1, list.size()));
    }
}

void loadDataServers() {
    const std::string drivers = listFrom([](char* buffer, std::uint16_t size) {
        return qmdsGetUpdateDLLList(nullptr, dataServerClient(), buffer, size);
    });
    forEachEntry(drivers, [](const std::string& driver) {
        const std::string servers = listFrom(
            [&](char* buffer, std::uint16_t size) { return qmdsGetServerList(nullptr, driver.c_str(), buffer, size); });
        access.dataServers.push_back({driver, {}, servers});
        forEachEntry(servers, [&](const std::string& server) {
            access.dataServers.push_back({driver, server, listFrom([&](char* buffer, std::uint16_t size) {
                                              return qmdsGetDBMSList(nullptr, driver.c_str(), server.c_str(), buffer,
                                                                     size);
                                          })});
        });
    });
}

Outcome loadAccess(const SecurityDirectory& directory) {
    Outcome error = loadCubes(directory);
    if (error == MessageId::None) error = loadDatabases(directory);
    if (error == MessageId::None)
        loadDataServers();
    else
        FreeWDAutoAccessInformation();
    return error;
}

// Gives the names of a list one after the other.
class Cursor {
  public:
    void begin(std::vector<std::string> names) {
        names_ = std::move(names);
        next_ = 0;
    }
    std::optional<std::string> next() {
        if (next_ < names_.size()) return names_[next_++];
        begin({});
        return std::nullopt;
    }

  private:
    std::vector<std::string> names_;
    std::size_t next_ = 0;
};
Cursor nameSpaces, packageModels;

Outcome findPackageModels(std::vector<platform::DirectoryObject>& models) {
    constexpr std::string_view PackageModel = "Framewell Model";
    TRY(ApplicationTurnOnSecurity(session().interactive, true));
    const SecurityDirectory* directory = GetAppSecurityKnob();
    if (!directory) return MessageId::None;
    auto objects = directory->metadataObjects();
    if (!objects) return directoryError(objects);
    std::erase_if(*objects, [&](const platform::DirectoryObject& object) { return object.type != PackageModel; });
    models = std::move(*objects);
    return MessageId::None;
}

}  // namespace

Outcome UpdateDbFromWD() {
    return withDirectory(refreshSignOns);
}
Outcome UpdateCubeFromWD() {
    return withDirectory(refreshCubes);
}
Outcome TakeCubeFromWD(Ref<CubeDefinition> cube) {
    const SecurityDirectory* directory = ApplicationUseAuthenticator() ? GetAppSecurityKnob() : nullptr;
    if (!directory) return MessageId::None;
    auto from = directory->cube(cube->name.view());
    return from ? take(cube, *from) : MessageId::None;
}
void ClearUseAuthenticatorFlags() {
    for (Ref<SignOn> signOn; (signOn = DatabaseNextDatabase(signOn));) release(signOn);
    for (Ref<CubeDefinition> cube : modelCubes.of(session().application)) {
        CubySetUseAuthenticator(cube, false);
        CubySetWdCubeId(cube, 0);
    }
}

Outcome LoadWDAutoAccessInformation() {
    FreeWDAutoAccessInformation();
    return withDirectory(loadAccess);
}
void FreeWDAutoAccessInformation() {
    access = {};
}

std::optional<std::string> LoadWDCubesComboIL(bool first, std::uint32_t& cube) {
    static std::size_t next = 0;
    if (first) next = 0;
    if (!ApplicationUseAuthenticator() || next >= access.cubes.size()) return std::nullopt;
    cube = access.cubes[next].id;
    return access.cubes[next++].name;
}
bool GetWDAutoCubeInfo(std::uint32_t cube, DirectoryCubeInfo& info) {
    const auto found = std::ranges::find(access.cubes, cube, &DirectoryCubeInfo::id);
    if (found != access.cubes.end()) info = *found;
    return found != access.cubes.end();
}

bool FindWDDatabaseByName(std::string_view name, std::uint32_t& database) {
    const auto found = std::ranges::find(access.databases, name, &DirectorySignOnInfo::name);
    if (found != access.databases.end()) database = found->database;
    return found != access.databases.end();
}
Outcome GetWDDatabaseInfoByName(std::string_view name, DirectorySignOnInfo& info) {
    const auto found = std::ranges::find(access.databases, name, &DirectorySignOnInfo::name);
    if (found == access.databases.end()) return fail(MessageId::SignOnExpected);
    info = *found;
    return MessageId::None;
}
bool GetHostSignon(std::string_view database, std::string_view userId, std::uint32_t& id, ClearText& password) {
    const DirectorySignOnInfo* best = nullptr;
    for (const DirectorySignOnInfo& info : access.hostSignOns) {
        if (info.name != database) continue;
        if (!best || info.userId == userId) best = &info;
        if (info.userId == userId) break;
    }
    if (!best) return false;
    id = best->database;
    password = best->password;
    return true;
}
const std::vector<DataServerList>& directoryDataServers() {
    return access.dataServers;
}

std::optional<std::string> LoadWDNameSpaceIL(bool first) {
    if (first) nameSpaces.begin(platform::SecurityDirectory().namespaces().value_or(std::vector<std::string>()));
    return nameSpaces.next();
}
Outcome LoadWDMetaDataObjectsIL(bool first, std::optional<std::string>& name) {
    name.reset();
    if (first) {
        std::vector<platform::DirectoryObject> models;
        TRY(findPackageModels(models));
        std::vector<std::string> names;
        for (const platform::DirectoryObject& model : models) names.push_back(model.name);
        packageModels.begin(std::move(names));
    }
    name = packageModels.next();
    return MessageId::None;
}
Outcome GetMetaDataObjectIdIL(std::string_view name, std::uint32_t& id) {
    std::vector<platform::DirectoryObject> models;
    TRY(findPackageModels(models));
    const auto found = std::ranges::find(models, name, &platform::DirectoryObject::name);
    id = found == models.end() ? 0 : found->id;
    return MessageId::None;
}

}  // namespace engine
