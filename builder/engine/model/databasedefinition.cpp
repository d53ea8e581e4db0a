// The database definition of a query: the file that it was read from, its SQL and the sign-ons that it uses.
#include "builder/engine/model/change.h"
#include "builder/engine/model/fields.h"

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

}  // namespace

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
