// The security directory: who the user is, and the user classes, sign-ons and cube settings that come from it. Nothing
// here is needed for a model to work: without a directory, or after a refused log-on, the session goes on without it.
#pragma once

#include <optional>
#include <vector>

#include "builder/engine/model/secret.h"

namespace platform {
class SecurityDirectory;
}

namespace engine {

struct CubeDefinition;
struct UserClass;

// ---- Log-on. Whoever isn't interactive works on without a directory that isn't there.

// `keepRoot`: the model's root class may differ from the directory's.
Outcome ApplicationTurnOnSecurity(bool interactive, bool keepRoot = false);
void ApplicationTurnOffSecurity();  // not for a session that the host gave
void ResetSecurity();
void TerminateSecurity();
// Works with the log-on of the host from now on.
Outcome InheritSecurity(const platform::SecurityDirectory& session);
// Null while nobody is logged on.
const platform::SecurityDirectory* GetAppSecurityKnob();
bool GetLogOnUserClass(std::uint32_t& directoryClass);
std::string GetAuthDefaultNameSpace();
std::string logOnUserName();
std::vector<std::string> logOnUserClasses();

// ---- User classes

// Brings the model's tree of user classes in line with the directory's, when that has changed.
Outcome UILoadUserClasses(bool interactive);
// Around a choice of classes by the user: log on and load; take over what he changed.
Outcome PreprocessingForLoadingUserClasses(bool interactive);
Outcome PostprocessingForLoadingUserClasses(bool changed);
Outcome AddUserClassToModel(std::uint32_t directoryClass, Ref<UserClass> parent, Ref<UserClass>& user);
Outcome DeleteUserClassFromModel(std::uint32_t directoryClass);
Outcome DeleteAllUserClasses();
// The animation while classes load.
void StartAniminationForUCB(std::uint32_t total);
void SetAnimateGasGaugeValueForUCB(std::uint32_t value);
void EndAniminationForUCB();

// ---- Sign-ons and cubes that the directory keeps

Outcome UpdateAthenticatorInfo(bool interactive);  // all that the model takes from the directory
Outcome UpdateDbFromWD();
Outcome UpdateCubeFromWD();
Outcome TakeCubeFromWD(Ref<CubeDefinition> cube);  // what it has for a cube of this name, if anything
void ClearUseAuthenticatorFlags();

// ---- What the user may open by himself, for the host's lists. Cursors begin with `first`; nothing after the last.

Outcome LoadWDAutoAccessInformation();
void FreeWDAutoAccessInformation();

struct DirectoryCubeInfo {
    std::uint32_t id = 0;
    std::string name, userClass, container, description;
    ClearText password;
};
std::optional<std::string> LoadWDCubesComboIL(bool first, std::uint32_t& cube);
bool GetWDAutoCubeInfo(std::uint32_t cube, DirectoryCubeInfo& info);

struct DirectorySignOnInfo {
    std::uint32_t database = 0;
    std::string name, userId, description;  // the database's name
    ClearText password;
    bool prompt = false;
};
bool FindWDDatabaseByName(std::string_view name, std::uint32_t& database);
Outcome GetWDDatabaseInfoByName(std::string_view name, DirectorySignOnInfo& info);
// The sign-on with this user id, else the first one for the database.
bool GetHostSignon(std::string_view database, std::string_view userId, std::uint32_t& id, ClearText& password);

// Where databases with cubes can be reached: the servers of each driver, and the databases of each server, in lists
// with tabs between their entries.
struct DataServerList {
    std::string driver, server;  // no server: the list has the driver's servers
    std::string list;
};
const std::vector<DataServerList>& directoryDataServers();

std::optional<std::string> LoadWDNameSpaceIL(bool first);
Outcome LoadWDMetaDataObjectsIL(bool first, std::optional<std::string>& name);
Outcome GetMetaDataObjectIdIL(std::string_view name, std::uint32_t& id);

}  // namespace engine
