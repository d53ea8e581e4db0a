// Sign-ons: named logins of databases. And the database definition that a query has: its sign-ons and how it reads.
#pragma once

#include "builder/engine/model/object.h"

namespace engine {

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
    Text sql;
    std::uint32_t isolationLevel = 0;
    bool userEditable = false;
    bool sqlInStep = true;  // with the query's columns
    ROOT_RECORD(DatabaseDefinition, fileStamp, query, signOns, definitionFile, sql, isolationLevel, userEditable,
                sqlInStep)
};
inline constexpr List signOnsOf{&DatabaseDefinition::signOns, &SignOnReference::links};

}  // namespace engine
