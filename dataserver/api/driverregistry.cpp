/*
 * Finds the driver for a data source, loading its library when no loaded driver serves it. Both
 * ways of loading end in bind(), which fills the function tables, asks for the API version and
 * starts the driver's context, in this order. Only a driver that passes these steps joins loaded_.
 * On a failure the local pointer destroys the driver and returns its error.
 */
#include "dataserver/api/driverregistry.h"

#include <cstring>
#include <span>

#include "platform/text/text.h"

namespace qmds::api {

namespace {

// Fills a table of function pointers in the order of its operations. False when a required one is missing; what was
// found stays, so that the caller can still ask the driver for its version.
bool bindTable(const platform::Library& library, const std::string& prefix, std::span<const DriverOperation> operations,
               void* table) {
    bool complete = true;
    auto* slot = static_cast<std::byte*>(table);
    for (const auto& operation : operations) {
        void* address = nullptr;
        if (operation.need != Need::Never) address = library.address(prefix + std::string(operation.name));
        if (address == nullptr && operation.need == Need::Required) complete = false;
        // The slots have different function pointer types, so the address is copied as bytes. This
        // needs a table of nothing but pointers, in the order of the operations. A missing
        // operation writes null and still moves on by one slot.
        std::memcpy(slot, &address, sizeof address);
        slot += sizeof address;
    }
    return complete;
}

}  // namespace

Driver::~Driver() {
    // The library is a member and goes only after this body, so Final still finds its code loaded.
    // The context is null when bind() failed early.
    if (context != nullptr) query.Final(context);
}

CallFailure CallFailure::of(const Driver& driver, QmdsConnection driverNumber) {
    char text[512] = "";
    CallFailure failure(Error::DriverFailed);
    failure.driverError = driver.query.GetError(driver.context, driverNumber);
    driver.query.Explain(driver.context, driverNumber, text, sizeof text - 1);
    failure.text = text;
    return failure;
}

platform::Result<Driver*, Error> DriverRegistry::bind(const SourceType& type, platform::Library library) {
    auto driver = std::make_unique<Driver>();
    driver->type = type.name;
    driver->writesCubes = type.isUpdatable();
    driver->library = std::move(library);

    auto& query = driver->query;
    const std::string prefix = "qmds" + type.symbols;
    const bool complete = bindTable(driver->library, prefix, queryOperations, &query);
    // The three search operations count only together: a driver with FindFirst and FindNext but no
    // FindPathOfLastMatch ends up with none of them.
    if (query.FindFirst == nullptr || query.FindNext == nullptr || query.FindPathOfLastMatch == nullptr) {
        query.FindFirst = nullptr;
        query.FindNext = nullptr;
        query.FindPathOfLastMatch = nullptr;
    }
    // The version is asked before completeness is judged, so a library without a version function
    // gives NotSupported and one that only lacks other required operations gives DriverUnusable.
    if (query.GetDriverAPIVersion == nullptr) return platform::fail(Error::NotSupported);
    std::uint32_t version[4] = {};
    if (query.GetDriverAPIVersion(nullptr, version) != StatusOk) return platform::fail(Error::DriverFailed);
    if (!complete) return platform::fail(Error::DriverUnusable);
    if (driver->writesCubes && !bindTable(driver->library, prefix, updateOperations, &driver->update))
        return platform::fail(Error::DriverUnusable);
    if (driver->writesCubes) bindTable(driver->library, prefix, manyOperations, &driver->many);

    driver->context = query.Initial(driver->type.c_str());
    if (driver->context == nullptr) return platform::fail(Error::DriverUnusable);
    return loaded_.emplace_back(std::move(driver)).get();
}

platform::Result<Driver*, Error> DriverRegistry::loadDefault() {
    for (const auto& [name, kind] :
         {std::pair{"Dimvault", DefaultDriver::Local}, {"QMDSRemote", DefaultDriver::Remote}}) {
        const auto& type = *findBuiltinType(name);
        auto library = platform::Library::open(type.libraryName());
        // Only a library that can't be opened leads on to the remote driver. If the local one
        // opens but doesn't bind, its error is the result.
        if (!library) continue;
        auto driver = bind(type, std::move(*library));
        if (driver) default_ = kind;
        return driver;
    }
    return platform::fail(Error::NoDefaultDriver);
}

platform::Result<Driver*, Error> DriverRegistry::load(std::string_view source) {
    const auto* type = types_.find(source);
    if (type == nullptr) return platform::fail(Error::OutOfMemory);
    // One loaded driver that writes cubes serves every updatable type, whatever its name. Other
    // drivers must match by type name.
    for (const auto& driver : loaded_)
        if (driver->writesCubes ? type->isUpdatable() : platform::equalIgnoringCase(driver->type, type->name))
            return driver.get();
    auto library = platform::Library::open(type->libraryName());
    if (!library)
        return platform::fail(isRelational(source) ? Error::DatabaseClientMissing : Error::LibraryNotLoadable);
    return bind(*type, std::move(*library));
}

}  // namespace qmds::api
