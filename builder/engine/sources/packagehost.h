// What the engine asks of the service that keeps metadata packages. The engine knows no such service: the host
// registers these functions. Without them packages can't be opened, and all else works.
//
// Objects of a package are known by a reference text, collections by a handle (0: none).
#pragma once

#include <functional>
#include <string>

#include "builder/engine/model/signon.h"

namespace engine {

using SignOnRoutine = std::function<Outcome(std::string_view database, std::string& user, ClearText& password)>;

// Name, signature.
#define ENGINE_PACKAGE_CALLBACKS(X)                                                                           \
    X(IsFlarelOnLine, bool())                                                                                 \
    X(IsFlarelAlive, bool())                                                                                  \
    X(InitializeFlarel, void())                                                                               \
    X(endTransaction, void())                                                                                 \
    X(FlarelSetGetRuntimeAccessKeys, void(SignOnRoutine))                                                     \
    X(ModelOpen, bool(std::string_view repository, std::uint32_t id, bool security, std::string_view locale)) \
    X(selectPackage, bool(std::string_view package))                                                          \
    X(getFlarelError, std::string())                                                                          \
    X(getRepositoryCount, int())                                                                              \
    X(getRepositoryName, std::string(int index))                                                              \
    X(getPackageCount, int())                                                                                 \
    X(getPackageName, std::string(int index))                                                                 \
    /* Objects: what isn't there to ask counts as valid */                                                    \
    X(PackageGetRootFolder, std::string())                                                                    \
    X(IsObjectValid, bool(std::string_view object))                                                           \
    X(getObjectName, std::string(std::string_view object))                                                    \
    X(getObjectType, int(std::string_view object))                                                            \
    X(getItemCollection, std::uintptr_t(std::string_view folder))                                             \
    X(getSubFolderCollection, std::uintptr_t(std::string_view folder))                                        \
    X(getCollectionCount, int(std::uintptr_t collection))                                                     \
    X(getCollectionItem, std::string(std::uintptr_t collection, int index))                                   \
    X(ReleaseCollection, void(std::uintptr_t collection))                                                     \
    X(isMeasureInScope, bool(std::string_view measure, std::string_view item))                                \
    X(isMeasureScopeIdentical, bool(std::string_view measure, std::string_view other))                        \
    /* One query specification at a time */                                                                   \
    X(initializeQuerySpecification, void())                                                                   \
    X(releaseQuerySpecification, void())                                                                      \
    X(addLeveltoQuerySpecification, bool(std::string_view level))                                             \
    X(addMeasuretoQuerySpecification, bool(std::string_view measure))                                         \
    X(addPropertytoQuerySpecification, bool(std::string_view property, std::string_view owner))               \
    X(addCalculationtoQuerySpecification, bool(std::string_view reference, std::string_view expression))      \
    X(addFiltertoQuerySpecification, void(std::string_view filter))                                           \
    X(addFilterExpressiontoQuerySpecification, void(std::string_view condition))                              \
    X(isQuerySpecificationValid, bool())                                                                      \
    X(generateQuerySpecificationSQL, bool())                                                                  \
    X(getQuerySpecificationSQL, std::string())                                                                \
    X(getQuerySpecificationConnectionCount, int())                                                            \
    X(getQuerySpecificationConnectionLogicalName, std::string(int index))                                     \
    X(getQuerySpecificationConnectionString, ClearText(int index))                                            \
    X(getQuerySpecificationConnectionDatabaseType, std::string(int index))                                    \
    X(getQuerySpecificationConnectionUserId, std::string(int index))                                          \
    X(getQuerySpecificationConnectionPassword, ClearText(int index))                                          \
    X(getQuerySpecificationColumnCount, int())                                                                \
    X(getQuerySpecificationColumnName, std::string(int index))                                                \
    X(getQuerySpecificationColumnRefName, std::string(int index))                                             \
    /* Who may see what */                                                                                    \
    X(initializeSecurity, void())                                                                             \
    X(addItemtoSecurity, void(std::string_view object))                                                       \
    X(refreshSecurity, void())                                                                                \
    X(SecurityhasAccess, bool(std::uint32_t directoryClass, std::string_view object))                         \
    X(releaseSecurity, void())

// Holds one std::function for each entry of the list above, under the entry's own name. All of
// them start empty, and calling an empty std::function throws, so the engine reaches them through
// ask and tell. A host may register only some: each call then falls back by itself. The calls
// aren't independent, though: what is asked of a query specification refers to the one begun last,
// and what SecurityhasAccess answers rests on the items added before.
struct PackageHost {
// The first argument becomes the member's name and the rest its signature; commas inside the
// signature's parentheses don't split it. X(selectPackage, bool(std::string_view package)) gives a
// member selectPackage of type std::function<bool(std::string_view package)>.
#define ENGINE_PACKAGE_MEMBER(name, ...) std::function<__VA_ARGS__> name;
    // A new entry in the list gives both a member here and a setter below, so the two can't drift
    // apart. The members stand in the order of the list.
    ENGINE_PACKAGE_CALLBACKS(ENGINE_PACKAGE_MEMBER)
#undef ENGINE_PACKAGE_MEMBER
};
// Returns a reference that can be written to, so a callback put there is seen by whoever asks
// next. Code that keeps this reference for a while, as storeConnections does, still sees later
// changes.
PackageHost& packageHost();

// Declares a setter for each entry, such as SetCallBack_getPackageCount(std::function<int()>
// callback). The entry's name is part of the setter's name: renaming an entry renames a function
// that the host calls, and changing its signature changes what the host must pass.
#define ENGINE_PACKAGE_EXPORT(name, ...) void SetCallBack_##name(std::function<__VA_ARGS__> callback);
// These are declarations only. Each needs a definition elsewhere, which can be made from the same
// list.
ENGINE_PACKAGE_CALLBACKS(ENGINE_PACKAGE_EXPORT)
#undef ENGINE_PACKAGE_EXPORT

// The answer of a callback, or `otherwise` when nobody registered it.
template <class Result, class... Parameters, class... Arguments>
Result ask(const std::function<Result(Parameters...)>& callback, std::type_identity_t<Result> otherwise,
           Arguments&&... arguments) {
    // Result is deduced from the callback alone, because type_identity_t takes `otherwise` out of
    // the deduction; that is why callers can write {} or false there. The fallback is computed
    // before the call, even when a callback is registered. Its value is a decision at each place:
    // IsObjectValid and SecurityhasAccess are asked with true, so nothing is dropped or denied
    // without a host, while the steps of a query specification are asked with false and so count
    // as failed.
    return callback ? callback(std::forward<Arguments>(arguments)...) : otherwise;
}
// The partner of ask for callbacks that return nothing. They need a function of their own, since a
// parameter `otherwise` of type void can't exist.
template <class... Parameters, class... Arguments>
void tell(const std::function<void(Parameters...)>& callback, Arguments&&... arguments) {
    // Without a callback nothing happens, and the caller doesn't learn of it. Texts are passed as
    // std::string_view, often of a temporary string that ends with the calling statement, so a
    // host that wants to keep one must copy it.
    if (callback) callback(std::forward<Arguments>(arguments)...);
}

}  // namespace engine
