/*
 * Turns a data-source string into an open login, and calls the storage library behind it to open,
 * close, create and destroy cube files. openSession splits the string, gets the library from
 * openLibrary, and signs on only when no open login can be shared. The context holds libraries and
 * sessions by weak pointers, so they last as long as somebody uses them; a session holds its
 * library. Outcomes of library calls become a Result through the session, which also remembers the
 * cube selected last.
 */
#include "dataserver/local/session/storage.h"

#include <algorithm>

#include "dataserver/util/sourcetype.h"
#include "platform/text/text.h"

namespace local {

using cubestore::Need;
using cubestore::StorageOps;

namespace {

// The linked library serves this type; a session whose source names no type gets it too.
constexpr std::uint16_t LocalType = 3;

const qmds::SourceType* typeOf(std::string_view name) {
    static qmds::SourceTypes types;
    return types.find(name);
}

// Unloading this type's client software ends the process.
bool staysLoaded(std::string_view type) {
    // Only the first eight characters count, in either case: "TARNBASE 7" matches, "Tarn" doesn't.
    constexpr std::string_view name = "Tarnbase";
    return platform::equalIgnoringCase(type.substr(0, name.size()), name);
}

// Drops the entries whose owners have gone, then returns the first that fits. The lock keeps an
// entry alive while `fits` looks at it.
template <class T>
std::shared_ptr<T> findShared(std::vector<std::weak_ptr<T>>& all, const auto& fits) {
    std::erase_if(all, [](const auto& one) { return one.expired(); });
    for (const auto& one : all)
        if (auto shared = one.lock(); shared && fits(*shared)) return shared;
    return nullptr;
}

}  // namespace

// Only the first semicolon splits: "Local;/a;b.mdc" gives the type "Local" and the path
// "/a;b.mdc".
Source Source::of(std::string_view text) {
    const auto end = text.find(';');
    if (end != text.npos) return {std::string(text.substr(0, end)), std::string(text.substr(end + 1))};
    if (qmds::findBuiltinType(text)) return {std::string(text), {}};
    return {{}, std::string(text)};
}

std::optional<StorageOps> bindStorage(const std::string& prefix, const std::function<void*(const std::string&)>& find) {
    StorageOps operations;
    bool complete = true;
    const auto bind = [&](auto*& operation, Need need, const char* name) {
        // Not looked up and not counted as missing; the pointer stays as StorageOps made it.
        if (need == Need::LinkedOnly) return;
        operation = reinterpret_cast<std::remove_reference_t<decltype(operation)>>(find(prefix + name));
        // One missing required operation settles the result, whatever is found after it. A missing
        // optional one stays null, so callers have to test for it.
        complete &= operation || need == Need::Optional;
    };
// The name is both the member and the end of the symbol: with the prefix "qmdbme", Initial is
// looked up as "qmdbmeInitial".
#define BIND(name, need, type) bind(operations.name, Need::need, #name);
    CUBESTORE_OPERATIONS(BIND)
#undef BIND
    if (!complete) return std::nullopt;
    return operations;
}

Result<std::shared_ptr<StorageLibrary>> openLibrary(DriverContext& context, std::string_view name) {
    const auto* type = name.empty() ? nullptr : typeOf(name);
    const bool isLinked = !type || type->id == LocalType;
    // All linked types share the empty key and so one library. Others go by the name in the type
    // table, not by the caller's spelling.
    const std::string key = isLinked ? std::string() : type->name;
    if (auto open = findShared(context.libraries, [&](const auto& library) { return library.type == key; }))
        return open;

    auto library = std::make_shared<StorageLibrary>();
    library->type = key;
    if (isLinked) {
        library->operations = cubestore::linkedStorage;
    } else {
        auto file = platform::Library::open(type->libraryName(true));
        if (!file)
            return fail(qmds::isRelational(name) ? Error::DatabaseClientMissing : Error::LibraryNotLoadable,
                        Location::General, 0, file.error().text);
        // The second handle stays in a static list, so the library remains loaded when its
        // StorageLibrary goes.
        static std::vector<platform::Library> kept;
        if (staysLoaded(name)) kept.push_back(*platform::Library::open(type->libraryName(true)));
        library->library = std::move(*file);
        const auto operations = bindStorage("qmdb" + platform::toLower(type->symbols),
                                            [&](const auto& symbol) { return library->library.address(symbol); });
        if (!operations) return fail(Error::DriverUnusable, Location::General);
        library->operations = *operations;
    }
    library->instance = library->operations.Initial(key.c_str());
    if (!library->instance) {
        library->operations.Final(nullptr);
        return fail(Error::DriverUnusable, Location::General);
    }
    // Listed only once it has started, so a failed start is never shared and the next call tries
    // again.
    context.libraries.push_back(library);
    return library;
}

Result<std::shared_ptr<StorageSession>> openSession(DriverContext& context, const Login& login) {
    const auto source = Source::of(login.source);
    auto library = TRY(openLibrary(context, source.type));
    const auto& operations = library->operations;
    auto* const instance = library->instance;

    // Another client's login is never shared: its end would close this client's cubes.
    const auto serves = [&](const StorageSession& open) {
        // The library is compared first, so ShareOpenDBMS gets only database handles of its own
        // instance. It also judges user, password and path.
        return open.library == library && open.client == login.client &&
               operations.ShareOpenDBMS(instance, open.database, login.user.c_str(), login.password.c_str(),
                                        source.path.c_str()) != 0;
    };
    if (auto open = findShared(context.sessions, serves)) return open;

    auto session = std::make_shared<StorageSession>();
    session->id = context.nextSession();
    session->client = login.client;
    session->typeName = source.type;
    const auto* type = source.type.empty() ? nullptr : typeOf(source.type);
    session->sourceType = type ? type->id : LocalType;
    session->user = login.user;
    session->password = login.password;
    session->path = source.path;
    session->library = library;
    session->database = operations.OpenDBMS(instance, login.user.c_str(), login.password.c_str(), source.path.c_str());
    // A handle alone doesn't prove success, as an error may be pending with it. OpenDBMS returns
    // no status, hence the fixed Failed.
    if (!session->database || operations.IsErrorPending(instance, session->database) != 0)
        TRY(session->outcome(cubestore::Failed, Location::OpenSession));
    context.sessions.push_back(session);
    return session;
}

Result<StorageFile> openFile(const std::shared_ptr<StorageSession>& session, std::uint16_t id, CubeMode mode) {
    TRY(callStorage(*session, Location::OpenCube, &StorageOps::OpenCDB, session->path.c_str(), static_cast<int>(mode),
                    id, 0, 0, 0, 0, 0));
    session->selectedCube = id;
    return StorageFile(session, id);
}

Result<> closeFile(StorageFile& file) {
    if (!file) return {};
    // A copy, because the session is still needed after the file has let go of it. When closing
    // fails, `file` stays as it was.
    const auto session = file.session();
    TRY(callStorage(*session, Location::CloseCube, &StorageOps::CloseCDB, file.id()));
    if (session->selectedCube == file.id()) session->selectedCube = 0;
    file = {};
    return {};
}

Result<> createFile(const StorageSession& session) {
    const auto& library = *session.library;
    const int created = library.operations.CreateCDB(library.instance, session.database, session.path.c_str(), 0);
    // Told apart from other failures, so that callers can recognise a cube that is there already.
    if (created == cubestore::CubeExists) return fail(Error::CubeExists, Location::CreateCube);
    return session.outcome(created, Location::CreateCube);
}

Result<> destroyFile(const StorageSession& session) {
    return callStorage(session, Location::DestroyCube, &StorageOps::DestroyCDB, session.path.c_str());
}

Result<std::shared_ptr<StorageSession>> openLocalSession(DriverContext& context, const std::string& path) {
    // With "Local;" in front, a semicolon in the path can't be taken for the end of a type name.
    return openSession(context, {0, "Local;" + path, {}, {}});
}

}  // namespace local
