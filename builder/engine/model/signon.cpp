// The model's sign-ons.
#include "builder/engine/model/signon.h"

#include "builder/engine/model/change.h"
#include "builder/engine/model/fields.h"
#include "builder/engine/session/family.h"
#include "platform/result.h"

namespace engine {
namespace {

constexpr std::initializer_list<VisualKind> ShownIn = {VisualKind::CubeSheet, VisualKind::DataSourceList,
                                                       VisualKind::DataSourceSheet, VisualKind::QuerySheet};

void setSecretOf(Ref<SignOn> signOn, Text SignOn::*field, const ClearText& secret) {
    if (openSecret((*signOn).*field) == secret) return;
    setSecret(edit(signOn).*field, secret);
    noteChanged(signOn);
}

bool uses(Ref<DatabaseDefinition> definition, Ref<SignOn> signOn) {
    if (definition)
        for (Ref<SignOnReference> reference : signOnsOf.of(definition))
            if (reference->signOn == signOn->id) return true;
    return false;
}

// Whether others rely on the sign-on, or on its name.
Outcome checkUses(Ref<SignOn> signOn, bool asAlias) {
    for (Ref<Query> query; (query = QueryNextQuery(query));)
        if (uses(query->database, signOn)) return MessageId::SignOnUsedBySource;
    for (Ref<CubeDefinition> cube : modelCubes.of(session().application))
        for (Ref<AlternateSource> source : alternateSourcesOf.of(cube))
            if (uses(source->database, signOn)) return MessageId::SignOnUsedBySource;
    if (asAlias)
        for (Ref<SignOn> other : modelSignOns.of(session().application))
            if (other->alias == signOn) return MessageId::SignOnUsedAsAlias;
    for (Ref<CubeDefinition> cube : modelCubes.of(session().application))
        if (cube->database == signOn) return MessageId::SignOnUsedByCube;
    return MessageId::None;
}

const FamilyRow signOns{{
    .types = {ObjectType::SignOn},
    .setName =
        [](Ref<Object> object, std::string_view name) {
            SignOnSettings settings = signOnSettings(as<SignOn>(object));
            settings.name = name;
            DatabaseOk(as<SignOn>(object), settings);
        },
    .checkName = [](Ref<Object>, Ref<Object> object,
                    std::string_view name) { return DatabaseEditName(as<SignOn>(object), name); },
    .modelClosed = DBPassErase,
    .stop = DBPassErase,
}};

}  // namespace

Ref<SignOn> DatabaseNextDatabase(Ref<SignOn> previous) {
    return nextIn(modelSignOns, session().application, previous);
}
Ref<SignOn> FindDBByName(std::string_view name) {
    for (Ref<SignOn> signOn; (signOn = DatabaseNextDatabase(signOn));)
        if (signOn->name.view() == name) return signOn;
    return {};
}

// ---- Settings

std::string DatabaseGetName(Ref<SignOn> signOn) {
    return textOf(signOn, &SignOn::name);
}
std::string DatabaseGetType(Ref<SignOn> signOn) {
    return textOf(signOn, &SignOn::databaseTypeName);
}
void DatabaseSetType(Ref<SignOn> signOn, std::string_view type) {
    changeName(signOn, &SignOn::databaseTypeName, type);
}
std::string DatabaseGetUserId(Ref<SignOn> signOn) {
    return textOf(signOn, &SignOn::userId);
}
ClearText DatabaseGetPassword(Ref<SignOn> signOn) {
    return signOn ? openSecret(signOn->password) : ClearText();
}
std::string DatabaseGetQualifiedDatabaseName(Ref<SignOn> signOn) {
    return signOn ? signOn->connection.str() : std::string();
}
void DatabaseSetQualifiedDatabaseNameEncrypt(Ref<SignOn> signOn, const ClearText& connection) {
    setSecretOf(signOn, &SignOn::connection, connection);
}
ClearText DatabaseGetQualifiedDatabaseNameDecrypt(Ref<SignOn> signOn) {
    return signOn ? openSecret(signOn->connection) : ClearText();
}
bool DatabaseManual(Ref<SignOn> signOn) {
    return fieldOf(signOn, &SignOn::manual);
}
void DatabaseSetManual(Ref<SignOn> signOn, bool manual) {
    change(signOn, &SignOn::manual, manual);
}
std::uint8_t DatabaseDatabaseType(Ref<SignOn> signOn) {
    return fieldOf(signOn, &SignOn::databaseType, SignOn().databaseType);
}
void DatabaseSetDatabaseType(Ref<SignOn> signOn, std::uint8_t type) {
    change(signOn, &SignOn::databaseType, type);
}
bool DatabaseUseAuthenticator(Ref<SignOn> signOn) {
    return fieldOf(signOn, &SignOn::useAuthenticator);
}
void DatabaseSetUseAuthenticator(Ref<SignOn> signOn, bool use) {
    change(signOn, &SignOn::useAuthenticator, use);
}
bool DatabasePromptForPassword(Ref<SignOn> signOn) {
    return fieldOf(signOn, &SignOn::promptForPassword, true);
}
std::uint32_t DatabaseWdDatabaseId(Ref<SignOn> signOn) {
    return fieldOf(signOn, &SignOn::directoryDatabase);
}
void DatabaseSetWdDatabaseId(Ref<SignOn> signOn, std::uint32_t id) {
    change(signOn, &SignOn::directoryDatabase, id);
}

Ref<SignOn> DatabaseAliasId(Ref<SignOn> signOn) {
    return fieldOf(signOn, &SignOn::alias);
}
Ref<SignOn> effectiveSignOn(Ref<SignOn> signOn) {
    for (int steps = 0; signOn && signOn->alias && steps < LongestAliasChain; ++steps) signOn = signOn->alias;
    return signOn;
}
Outcome DatabaseEditAliasId(Ref<SignOn> signOn, Ref<SignOn> alias) {
    int steps = 0;
    for (; alias && alias != signOn && steps < LongestAliasChain; ++steps) alias = alias->alias;
    if (!alias) return MessageId::None;
    return fail(MessageId::SignOnAliasCircular, DatabaseGetName(signOn));
}
Outcome DatabaseSetAliasId(Ref<SignOn> signOn, Ref<SignOn> alias) {
    const Outcome error = DatabaseEditAliasId(signOn, alias);
    if (error == MessageId::None) change(signOn, &SignOn::alias, alias);
    return error;
}

SignOnSettings signOnSettings(Ref<SignOn> signOn) {
    return {.name = DatabaseGetName(signOn),
            .userId = DatabaseGetUserId(signOn),
            .password = DatabaseGetPassword(signOn),
            .promptForPassword = DatabasePromptForPassword(signOn),
            .alias = DatabaseAliasId(signOn)};
}

Outcome DatabaseEditName(Ref<SignOn> signOn, std::string_view text) {
    const std::string name = cleanName(text);
    if (name.empty()) return fail(MessageId::SignOnNameNeeded);
    if (const Ref<SignOn> other = FindDBByName(name); other && other != signOn) return fail(MessageId::SignOnNameTaken);
    if (!signOn || !signOn->name || signOn->name.view() == name) return MessageId::None;
    const Outcome error = checkUses(signOn, false);
    return error == MessageId::None ? error : fail(error);
}

Outcome DatabaseOk(Ref<SignOn> signOn, const SignOnSettings& settings) {
    return storeSettings([&]() -> Outcome {
        TRY(DatabaseEditAliasId(signOn, settings.alias));
        TRY(DatabaseEditName(signOn, settings.name));
        changeName(signOn, &SignOn::name, cleanName(settings.name), ShownIn);
        changeName(signOn, &SignOn::userId, settings.userId);
        setSecretOf(signOn, &SignOn::password, settings.password);
        change(signOn, &SignOn::promptForPassword, settings.promptForPassword);
        change(signOn, &SignOn::alias, settings.alias);
        return MessageId::None;
    });
}

// ---- Life cycle

Ref<SignOn> DatabaseCreate(ObjectId id) {
    const Ref<SignOn> signOn = createObject<SignOn>(ObjectType::SignOn, id);
    if (signOn)
        noteChanged(signOn);
    else
        session().backOut = true;
    return signOn;
}

void DatabaseListLink(Ref<SignOn> signOn, unsigned position) {
    addAt(modelSignOns, session().application, signOn, position);
    repaint(ShownIn);
}

void DatabaseListMove(Ref<SignOn> signOn, unsigned position) {
    moveTo(modelSignOns, session().application, signOn, position);
    repaint({VisualKind::DataSourceList});
    ObjectNoteUpdate(signOn, UpdateAction::SignOnList);
}

Outcome DatabaseDelete(Ref<SignOn> signOn) {
    return allOrNothing([signOn]() -> Outcome {
        TRY(checkUses(signOn, true));
        repaint(ShownIn);
        if (modelSignOns.contains(signOn)) modelSignOns.remove(session().application, signOn);
        ObjectNoteUpdate(signOn, UpdateAction::Delete);
        deleteObject(signOn);
        return MessageId::None;
    });
}

Ref<Visual> DatabasePSCreate() {
    return windowOf(VisualKind::DataSourceSheet);
}
Ref<Visual> DatabaseLWCreate() {
    return addWindow(VisualKind::DataSourceList);
}

}  // namespace engine
