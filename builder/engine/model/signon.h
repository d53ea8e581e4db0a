// Sign-ons: named logins of databases. And the database definition that a query has: its sign-ons and how it reads.
#pragma once

#include "builder/engine/model/secret.h"

namespace engine {

struct Visual;

struct SignOn : Object {
    bool manual = false;
    bool useAuthenticator = false;
    bool promptForPassword = true;
    std::uint8_t databaseType = 255;
    Tag databaseTypeName;
    Text connection;  // enciphered
    Tag userId;
    Text password;                        // enciphered
    std::uint32_t directoryDatabase = 0;  // the directory entry that this sign-on stands for
    Ref<SignOn> alias;                    // another sign-on whose values this one takes
    Links<SignOn> links;
    RECORD(SignOn, Object, manual, useAuthenticator, promptForPassword, databaseType, databaseTypeName, connection,
           userId, password, directoryDatabase, alias, links)
};

struct SignOnReference {
    ObjectId signOn = 0;
    Links<SignOnReference> links;
    ROOT_RECORD(SignOnReference, signOn, links)
};

struct Query;
struct DatabaseDefinition {
    std::int64_t fileStamp = -1;  // of the definition file when it was last read
    Ref<Query> query;
    Ref<SignOnReference> signOns;
    Tag definitionFile;
    Tag reportName;  // the report that the definition gives drill-through
    Text sql;
    std::uint32_t isolationLevel = 0;
    bool userEditable = false;
    bool sqlInStep = true;  // with the query's columns
    ROOT_RECORD(DatabaseDefinition, fileStamp, query, signOns, definitionFile, reportName, sql, isolationLevel,
                userEditable, sqlInStep)
};
inline constexpr List signOnsOf{&DatabaseDefinition::signOns, &SignOnReference::links};

// ---- Sign-ons. Null gives the first, the last gives null.

Ref<SignOn> DatabaseNextDatabase(Ref<SignOn> previous);
Ref<SignOn> FindDBByName(std::string_view name);

std::string DatabaseGetName(Ref<SignOn> signOn);
std::string DatabaseGetType(Ref<SignOn> signOn);
void DatabaseSetType(Ref<SignOn> signOn, std::string_view type);
std::string DatabaseGetUserId(Ref<SignOn> signOn);
ClearText DatabaseGetPassword(Ref<SignOn> signOn);
std::string DatabaseGetQualifiedDatabaseName(Ref<SignOn> signOn);  // the connection text, enciphered
void DatabaseSetQualifiedDatabaseNameEncrypt(Ref<SignOn> signOn, const ClearText& connection);
ClearText DatabaseGetQualifiedDatabaseNameDecrypt(Ref<SignOn> signOn);
bool DatabaseManual(Ref<SignOn> signOn);
void DatabaseSetManual(Ref<SignOn> signOn, bool manual);
std::uint8_t DatabaseDatabaseType(Ref<SignOn> signOn);
void DatabaseSetDatabaseType(Ref<SignOn> signOn, std::uint8_t type);
bool DatabaseUseAuthenticator(Ref<SignOn> signOn);
void DatabaseSetUseAuthenticator(Ref<SignOn> signOn, bool use);
bool DatabasePromptForPassword(Ref<SignOn> signOn);
std::uint32_t DatabaseWdDatabaseId(Ref<SignOn> signOn);
void DatabaseSetWdDatabaseId(Ref<SignOn> signOn, std::uint32_t id);
Ref<SignOn> DatabaseAliasId(Ref<SignOn> signOn);
// The end of the chain of aliases: from there a sign-on takes user, password and prompt when a database is opened.
Ref<SignOn> effectiveSignOn(Ref<SignOn> signOn);
inline constexpr int LongestAliasChain = 100'000;
Outcome DatabaseSetAliasId(Ref<SignOn> signOn, Ref<SignOn> alias);
Outcome DatabaseEditAliasId(Ref<SignOn> signOn, Ref<SignOn> alias);

// The new sign-on is in no list yet. `id` is the one to give, 0 draws one. Null with the session's error.
Ref<SignOn> DatabaseCreate(ObjectId id = 0);
void DatabaseListLink(Ref<SignOn> signOn, unsigned position = LastPosition);
void DatabaseListMove(Ref<SignOn> signOn, unsigned position);
Outcome DatabaseDelete(Ref<SignOn> signOn);

struct SignOnSettings {
    std::string name{}, userId{};
    ClearText password{};
    bool promptForPassword = true;
    Ref<SignOn> alias{};
};
SignOnSettings signOnSettings(Ref<SignOn> signOn);
Outcome DatabaseEditName(Ref<SignOn> signOn, std::string_view name);
Outcome DatabaseOk(Ref<SignOn> signOn, const SignOnSettings& settings);

Ref<Visual> DatabasePSCreate();
Ref<Visual> DatabaseLWCreate();

// ---- Database definitions of queries

Ref<DatabaseDefinition> makeDatabaseDefinition(Ref<Query> query);
void deleteDatabaseDefinition(Ref<DatabaseDefinition> definition);
Ref<Query> DmsOwner(Ref<DatabaseDefinition> definition);
std::string DmsGetRvrName(Ref<DatabaseDefinition> definition);  // its definition file
void DmsSetRvrName(Ref<DatabaseDefinition> definition, std::string_view file);
std::uint32_t DmsIsolationLevel(Ref<DatabaseDefinition> definition);
void DmsSetIsolationLevel(Ref<DatabaseDefinition> definition, std::uint32_t level);
bool DmsUserEditable(Ref<DatabaseDefinition> definition);
void DmsSetUserEditable(Ref<DatabaseDefinition> definition, bool editable);
Ref<SignOn> DmsNextDb(Ref<DatabaseDefinition> definition, Ref<SignOn> previous);
void addSignOn(Ref<DatabaseDefinition> definition, Ref<SignOn> signOn);
void removeSignOn(Ref<DatabaseDefinition> definition, Ref<SignOn> signOn);
// The definition with which a query is read from this path: its own or that of a cube with files of its own, read anew
// when its file has changed. One that belongs to no query is the caller's to delete.
Outcome currentDefinition(Ref<Query> query, const std::string& path, Ref<DatabaseDefinition>& definition);

// ---- Sign-ons that the user typed in, so that each database is asked for once in a session

Outcome DBPassMakeEntry(std::string_view name, std::string_view user, const ClearText& password);
void DBPassDeleteEntry(std::string_view name);
void DBPassErase();
// The user and password for a database: known ones, the model's, or what the user types in.
Outcome GetRuntimeAccessKeys(std::string_view name, std::string& user, ClearText& password);
// What a driver that couldn't connect asks for. `retry`: what it had is wrong.
Outcome AccessKeysCallBack(std::string_view name, std::string& user, ClearText& password, bool retry);
// Tells that the database refused the sign-on, and asks for another. `refused` when the user wants none.
Outcome signOnAgain(std::string_view name, std::string& user, ClearText& password, Outcome refused);

}  // namespace engine
