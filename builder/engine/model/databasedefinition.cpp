// The database definition of a query: the file that it was read from, its SQL and the sign-ons that it uses.
#include "builder/engine/model/change.h"
#include "builder/engine/model/fields.h"
#include "builder/engine/model/services.h"
#include "builder/engine/session/paths.h"
#include "platform/result.h"

namespace engine {
namespace {

Ref<SignOnReference> referenceTo(Ref<DatabaseDefinition> definition, Ref<SignOn> signOn) {
    for (Ref<SignOnReference> reference : signOnsOf.of(definition))
        if (signOn && reference->signOn == signOn->id) return reference;
    return {};
}

template <class Value>
void set(Ref<DatabaseDefinition> definition, Value DatabaseDefinition::*field, Value value) {
    if ((*definition).*field == value) return;
    edit(definition).*field = value;
    noteChanged(definition->query);
}

Outcome fullPath(std::string_view path, std::string& full) {
    return path.empty() ? MessageId::None : expandPath(SetFullSourcePathName(path), full);
}

Ref<AlternateSource> alternateWith(Ref<Query> query, const std::string& path) {
    for (Ref<Cube> cube; (cube = CubeNextCube(cube));)
        for (Ref<AlternateSource> source : alternateSourcesOf.of(cube)) {
            std::string own;
            if (source->source == Ref<Source>(query) && fullPath(source->clientPath.view(), own) == MessageId::None &&
                own == path)
                return source;
        }
    return {};
}

// The definition that belongs to a path, made when nothing was read from there yet.
Outcome definitionAt(Ref<Query> query, const std::string& path, const std::string& ownPath,
                     Ref<DatabaseDefinition>& definition) {
    if (path == ownPath) {
        if (!query->database && QueryIsFlarelQuery(query)) return MessageId::NoQueryDefinition;
        if (!query->database) edit(query).database = makeDatabaseDefinition(query);
        definition = query->database;
        return MessageId::None;
    }
    const Ref<AlternateSource> source = alternateWith(query, path);
    definition = source ? source->database : Ref<DatabaseDefinition>();
    if (definition) return MessageId::None;
    definition = makeDatabaseDefinition(source ? query : Ref<Query>());
    if (source) edit(source).database = definition;
    return MessageId::None;
}

}  // namespace

Outcome currentDefinition(Ref<Query> query, const std::string& from, Ref<DatabaseDefinition>& definition) {
    return allOrNothing([&]() -> Outcome {
        std::string path, ownPath, dataPath;
        for (const auto& [text, full] : {std::pair(from, &path), std::pair(QueryGetClientPath(query), &ownPath),
                                         std::pair(QueryGetServerPath(query), &dataPath)})
            TRY(fullPath(text, *full));
        TRY(definitionAt(query, path, ownPath, definition));

        const std::int64_t stamp = getFileTimestamp(path);
        const bool read = definition->fileStamp != NoTimestamp || !definition->sql.view().empty();
        const bool current = query->sourceType == SourceType::KelvaneQuery || definition->fileStamp == stamp;
        if (read && current) return MessageId::None;
        if (!sourceServices().readDefinition) return MessageId::NoQueryDefinition;
        const Outcome error =
            sourceServices().readDefinition(query, definition, path, dataPath, QueryGetDataRange(query));
        if (error == MessageId::None) edit(definition).fileStamp = stamp;
        return error;
    });
}

Ref<DatabaseDefinition> makeDatabaseDefinition(Ref<Query> query) {
    const Ref<DatabaseDefinition> definition = make<DatabaseDefinition>();
    edit(definition).query = query;
    return definition;
}

void deleteDatabaseDefinition(Ref<DatabaseDefinition> definition) {
    while (const Ref<SignOnReference> reference = signOnsOf.first(definition)) {
        signOnsOf.remove(definition, reference);
        drop(reference);
    }
    drop(definition);
}

Ref<Query> DmsOwner(Ref<DatabaseDefinition> definition) {
    return fieldOf(definition, &DatabaseDefinition::query);
}
std::string DmsGetRvrName(Ref<DatabaseDefinition> definition) {
    return textOf(definition, &DatabaseDefinition::definitionFile);
}
void DmsSetRvrName(Ref<DatabaseDefinition> definition, std::string_view file) {
    if (definition->definitionFile.view() == file) return;
    setTag(edit(definition).definitionFile, file);
    noteChanged(definition->query);
}
std::uint32_t DmsIsolationLevel(Ref<DatabaseDefinition> definition) {
    return fieldOf(definition, &DatabaseDefinition::isolationLevel);
}
void DmsSetIsolationLevel(Ref<DatabaseDefinition> definition, std::uint32_t level) {
    set(definition, &DatabaseDefinition::isolationLevel, level);
}
bool DmsUserEditable(Ref<DatabaseDefinition> definition) {
    return fieldOf(definition, &DatabaseDefinition::userEditable);
}
void DmsSetUserEditable(Ref<DatabaseDefinition> definition, bool editable) {
    const bool handedBack = definition->userEditable && !editable;
    set(definition, &DatabaseDefinition::userEditable, editable);
    const Ref<Query> query = definition->query;
    if (!handedBack || !query) return;
    if (QueryIsFlarelQuery(query))
        QuerySetSQLneedsSynch(query, true);
    else
        QueryKelvaneSyncDms(query, true);
}

Ref<SignOn> DmsNextDb(Ref<DatabaseDefinition> definition, Ref<SignOn> previous) {
    if (!definition) return {};
    const Ref<SignOnReference> after = referenceTo(definition, previous);
    if (previous && !after) return {};
    const Ref<SignOnReference> next = signOnsOf.next(definition, after);
    return next ? as<SignOn>(UniqueObject(next->signOn)) : Ref<SignOn>();
}
void addSignOn(Ref<DatabaseDefinition> definition, Ref<SignOn> signOn) {
    if (referenceTo(definition, signOn)) return;
    const Ref<SignOnReference> reference = make<SignOnReference>();
    edit(reference).signOn = signOn->id;
    signOnsOf.addLast(definition, reference);
}
void removeSignOn(Ref<DatabaseDefinition> definition, Ref<SignOn> signOn) {
    if (const Ref<SignOnReference> reference = referenceTo(definition, signOn)) {
        signOnsOf.remove(definition, reference);
        drop(reference);
    }
}

}  // namespace engine
