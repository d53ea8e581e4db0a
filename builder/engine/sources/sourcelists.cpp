/*
 * Asks for the sign-ons that a build will need, by walking queries and cubes, and lists the tables
 * or ranges of a source file for the host. LoadPasswordsForCreate takes the queries that give data
 * to cubes first, then the cubes' alternate sources and the databases that cubes are written to.
 * TRY hands the first failure up through these walks, so nothing behind it is asked for.
 */
#include "builder/engine/sources/sourcelists.h"

#include "builder/engine/model/signon.h"
#include "builder/engine/session/paths.h"
#include "builder/engine/sources/desktopreader.h"
#include "platform/result.h"

namespace engine {
namespace {

// A source that both populates and creates is needed for either use. The ones that only create
// count for cubes alone, PopulateOnly for categories alone, and a status not named here asks for
// nothing.
bool takesPart(SourceStatus status, PasswordsFor use) {
    switch (status) {
        case SourceStatus::PopulateCreateDefault:
        case SourceStatus::PopulateCreateWhenPopulating:
        case SourceStatus::PopulateCreate:
            return true;
        case SourceStatus::CreateDefault:
        case SourceStatus::CreateWhenPopulating:
        case SourceStatus::CreateOnly:
            return use == PasswordsFor::Cubes;
        case SourceStatus::PopulateOnly:
            return use == PasswordsFor::Categories;
        default:
            return false;
    }
}

Outcome askFor(Ref<SignOn> signOn) {
    std::string user;
    ClearText password;
    return GetRuntimeAccessKeys(DatabaseGetName(signOn), user, password);
}

Outcome askForAll(Ref<DatabaseDefinition> definition) {
    for (Ref<SignOn> signOn; (signOn = DmsNextDb(definition, signOn));) TRY(askFor(signOn));
    return MessageId::None;
}

// Whether the cube is made at all: a member of a group may leave that to the group.
bool isMade(Ref<CubeDefinition> cube) {
    const Ref<Cube> single = as<Cube>(cube);
    const Ref<CubeDefinition> group = single ? CubeMom(single) : Ref<CubeDefinition>();
    const MakeCube own = CubyMakeCube(cube);
    // Default gives way to the group's setting; without a group it counts as made, since Off alone
    // prevents a cube.
    return (own == MakeCube::Default && group ? CubyMakeCube(group) : own) != MakeCube::Off;
}

Outcome askForCube(Ref<CubeDefinition> cube) {
    if (CubyType(cube) == CubeKind::Group || CubyServer(cube) || !isMade(cube)) return MessageId::None;
    for (Ref<AlternateSource> source; (source = CubyNextSource(cube, source));) {
        const Ref<Query> query = as<Query>(CubySourceQuery(source));
        // An alternate source without a database of its own is read through that of its query.
        const Ref<DatabaseDefinition> definition = source->database ? source->database : QueryDms(query);
        TRY(askForAll(definition));
    }
    const Ref<Cube> single = as<Cube>(cube);
    const bool isInDatabase = single && !IsCubeLocal(single) && CubyDbId(cube);
    return isInDatabase ? askFor(CubyDbId(cube)) : MessageId::None;
}

}  // namespace

Outcome LoadQueryPasswords(Ref<Query> query, PasswordsFor use) {
    if (query) return takesPart(QueryStatus(query), use) ? askForAll(QueryDms(query)) : MessageId::None;
    // Each call in this loop has a query, so the recursion is one level deep.
    for (Ref<Query> next; (next = QueryNextQuery(next));) TRY(LoadQueryPasswords(next, use));
    return MessageId::None;
}

Outcome LoadPasswordsForCreate(Ref<CubeDefinition> cube) {
    TRY(LoadQueryPasswords({}, PasswordsFor::Cubes));
    if (cube) return askForCube(cube);
    for (Ref<CubeDefinition> next; (next = CubyNextCuby(next));) TRY(askForCube(next));
    return MessageId::None;
}

bool ModifyColumnsPermitted(SourceType type) {
    // The comparison relies on the order of SourceType: a type put between DataSource and Clipper
    // becomes editable too.
    return type == SourceType::DelimitedWithNames || type == SourceType::Delimited ||
           (type >= SourceType::DataSource && type <= SourceType::Clipper);
}

Outcome LoadDataRangeCombobox(int list, std::string_view path, SourceType type) {
    std::vector<std::string> names;
    TRY(dataRanges(SetFullSourcePathName(path), type, names));
    for (std::size_t i = 0; i < names.size(); ++i)
        tellHost(host().loadSourceList, list, names[i], std::string(), static_cast<int>(i), 0);
    return MessageId::None;
}

Outcome LoadDataRangeIL(std::string_view path, SourceType type, std::size_t& position, std::string& name) {
    std::vector<std::string> names;
    // Cleared before the reading, so that a failure leaves no old name either.
    name.clear();
    TRY(dataRanges(SetFullSourcePathName(path), type, names));
    // With two names, positions 0 and 1 give a name and move on; 2 gives none and stays 2.
    if (position < names.size()) name = names[position++];
    return MessageId::None;
}

}  // namespace engine
