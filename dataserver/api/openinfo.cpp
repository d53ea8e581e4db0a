#include "dataserver/api/openinfo.h"

#include <algorithm>
#include <cstring>

#include "dataserver/api/allocated.h"
#include "dataserver/api/cached.h"
#include "dataserver/api/call.h"
#include "dataserver/api/opening.h"
#include "dataserver/api/qmds.h"
#include "dataserver/util/opcodes.h"
#include "dataserver/util/value.h"
#include "platform/stream/stream.h"

namespace qmds::api {

namespace {

// How many measures have their category among the open information.
constexpr std::size_t ShownMeasures = 2;

using ListFunction = QmdsStatus (*)(QmdsConnection, QmdsId*, std::uint16_t, std::uint16_t*);

QmdsStatus readList(ListFunction list, QmdsConnection connection, std::vector<QmdsId>& ids) {
    std::uint16_t count = 0;
    if (const auto status = list(connection, nullptr, 0, &count)) return status;
    ids.resize(count);
    if (const auto status = list(connection, ids.data(), count, &count)) return status;
    ids.resize(std::min<std::size_t>(ids.size(), count));
    return StatusOk;
}

// The records of all ids, in their order.
template <class Record>
QmdsStatus readAll(QmdsStatus (*read)(QmdsConnection, QmdsId, Record*), QmdsConnection connection,
                   const std::vector<QmdsId>& ids, Record* records) {
    for (const auto id : ids)
        if (const auto status = read(connection, id, records++)) return status;
    return StatusOk;
}

}  // namespace

QmdsStatus OpenInfoBuilder::build(QmdsCubeInfo& cube, QmdsOpenInfo& info) {
    info = {};
    try {
        const auto status = fill(cube, info);
        if (status != StatusOk) releaseContents(info);
        return status;
    } catch (const std::bad_alloc&) {
        releaseContents(info);
        throw;
    }
}

QmdsStatus OpenInfoBuilder::fill(QmdsCubeInfo& cube, QmdsOpenInfo& info) {
    std::vector<QmdsId> dimensions, levels, measures;
    if (const auto status = qmdsGetInfo(number_, &cube)) return status;
    if (const auto status = readList(qmdsGetDimensionList, number_, dimensions)) return status;
    if (connection_.driver->query.GetLevelList != nullptr)
        if (const auto status = readList(qmdsGetLevelList, number_, levels)) return status;
    if (const auto status = readList(qmdsGetMeasureList, number_, measures)) return status;
    // The counts are those of the arrays, also when a user class sees less than the cube holds.
    cube.dimensions = static_cast<std::uint16_t>(dimensions.size());
    cube.levels = static_cast<std::uint16_t>(levels.size());
    cube.measures = static_cast<std::uint16_t>(measures.size());

    info.dimensions = allocate<QmdsDimension>(dimensions.size());
    info.levels = allocate<QmdsLevel>(levels.size());
    info.measures = allocate<QmdsMeasure>(measures.size());
    if (const auto status = readAll(qmdsGetDimension, number_, dimensions, info.dimensions)) return status;
    if (const auto status = readAll(qmdsGetLevel, number_, levels, info.levels)) return status;
    if (const auto status = readAll(qmdsGetMeasure, number_, measures, info.measures)) return status;

    std::vector<QmdsId> roots;
    for (std::size_t i = 0; i < dimensions.size(); ++i) roots.push_back(info.dimensions[i].rootCategory);
    const std::vector<QmdsId> shown(measures.begin(),
                                    measures.begin() + std::min<std::ptrdiff_t>(ShownMeasures, std::ssize(measures)));
    info.categories = allocate<QmdsCategory>(roots.size() + ShownMeasures);
    if (const auto status = readAll(qmdsGetCategory, number_, roots, info.categories)) return status;
    if (const auto status = readAll(qmdsGetCategory, number_, shown, info.categories + roots.size())) return status;

    enum : unsigned { Code = 0, Label = 2, Alias = 3 };
    info.texts = allocate<QmdsTextEntry>(5 * dimensions.size() + measures.size() + 2 * ShownMeasures + 1);
    auto* entry = info.texts;
    const auto addTexts = [&](const std::vector<QmdsId>& ids, std::initializer_list<unsigned> kinds) {
        for (const auto id : ids)
            for (const auto kind : kinds) addText(entry, id, kind);
    };
    addTexts(dimensions, {Code, Label});
    addTexts(roots, {Code, Label, Alias});
    addTexts(measures, {Label});
    addTexts(shown, {Code, Label});

    info.header = headerBlock(cube);
    info.status = allocate<QmdsCubeStatus>(1);
    if (const auto status = qmdsGetStatus(number_, info.status)) return status;
    return readCurrencies(info);
}

void OpenInfoBuilder::addText(QmdsTextEntry*& entry, QmdsId object, unsigned kind) const {
    const auto textKind = static_cast<std::uint16_t>(kind);
    std::uint16_t length = 0;
    entry->id = object;
    entry->kind = textKind;
    auto& target = *entry++;
    if (qmdsGetTextLength(number_, object, textKind, &length) != StatusOk || length == 0 || length == UINT16_MAX)
        return;
    target.text = allocate<char>(length + 1u);
    if (qmdsGetText(number_, object, textKind, target.text, static_cast<std::uint16_t>(length + 1)) == StatusOk)
        target.length = length;
    else
        release(target.text);
}

std::uint8_t* OpenInfoBuilder::headerBlock(const QmdsCubeInfo& cube) const {
    constexpr std::uint8_t grammar = 2;
    constexpr unsigned keyFollows = 1, valueFollows = 2, entryEnds = 3;
    platform::StreamWriter stream(grammar, 2);
    const auto entry = [&](const char* key, auto&& putValue) {
        stream.putToken(keyFollows);
        stream.putString(key);
        stream.putToken(valueFollows);
        putValue();
        stream.putToken(entryEnds);
    };
    std::uint32_t version[4];
    qmdsGetVersionInfo(version);
    entry("SaveasMDC", [&] { stream.putUnsigned((cube.format & CapabilitySubcube) != 0); });
    entry("DrillThruAllowed", [&] { stream.putUnsigned((cube.format & CapabilityDrillThrough) != 0); });
    entry("DrillThruMachineName", [&] { stream.putString(""); });
    entry("AuthenticatorConfigName", [&] { stream.putString(connection_.process.signOn.configuration); });
    entry("APIMajorVersion", [&] { stream.putUnsigned(version[0]); });
    entry("APIMinorVersion", [&] { stream.putUnsigned(version[1]); });
    entry("ReportConversionRequired", [&] { stream.putBool(false); });
    stream.close();
    return stream.release();
}

QmdsStatus OpenInfoBuilder::readCurrencies(QmdsOpenInfo& info) const {
    if (connection_.driver->query.GetCurrencyList == nullptr) return StatusOk;
    std::uint16_t count = 0;
    if (const auto status = qmdsGetCurrencyList(number_, nullptr, 0, &count)) return status;
    info.currencies = allocate<QmdsCurrency>(count);
    if (const auto status = qmdsGetCurrencyList(number_, info.currencies, count, &count)) return status;
    info.currencyCount = count;
    return StatusOk;
}

void keepOpenInfo(Connection& connection, const QmdsCubeInfo& cube, const QmdsOpenInfo& info) {
    keepRecords(connection, std::span<const QmdsMeasure>(info.measures, cube.measures));
    keepRecords(connection, std::span<const QmdsDimension>(info.dimensions, cube.dimensions));
    keepRecords(connection, std::span<const QmdsLevel>(info.levels, cube.levels));
    keepRecords(connection,
                std::span<const QmdsCategory>(info.categories,
                                              cube.dimensions + std::min<std::size_t>(ShownMeasures, cube.measures)));
    for (const auto* entry = info.texts; entry != nullptr && entry->id != 0; ++entry)
        if (entry->length > 0) keepText(connection, entry->id, entry->kind, {entry->text, entry->length});
}

}  // namespace qmds::api

namespace {

using namespace qmds;
using namespace qmds::api;

// The request may ask for more categories than the open information holds: true when it does.
platform::Result<bool, Error> asksForMore(const std::uint8_t* request) {
    if (request == nullptr) return false;
    constexpr std::uint8_t grammar = 13;
    enum : unsigned { GroupBegins = 1, GroupEnds = 2, Lists = 3, End = 201 };
    auto stream = platform::StreamReader::fromPointer(request);
    switch (stream.checkHeader(grammar, 1)) {
        case platform::StreamStatus::Ok:
        case platform::StreamStatus::VersionTooLow:
            break;
        case platform::StreamStatus::WrongGrammar:
            return platform::fail(Error::OpenRequestGrammar);
        case platform::StreamStatus::VersionTooHigh:
            return platform::fail(Error::OpenRequestVersion);
        default:
            return platform::fail(Error::OpenRequestDamaged);
    }
    bool more = false;
    for (bool inGroup = false;;) {
        const unsigned token = stream.getToken();
        if (token == End && !inGroup) return more;
        if (token == (inGroup ? GroupEnds : GroupBegins))
            inGroup = !inGroup;
        else if (token == Lists && inGroup)
            more = true;
        else
            return platform::fail(Error::OpenRequestItem);
    }
}

// The records of the children of a category.
QmdsStatus readChildren(QmdsConnection number, QmdsId category, QmdsCategory*& records, std::uint32_t& count) {
    std::uint8_t program[] = {static_cast<std::uint8_t>(Opcode::Children), 0, 0, 0, 0,
                              static_cast<std::uint8_t>(Opcode::End)};
    std::memcpy(program + 1, &category, sizeof category);
    QmdsQueryExResult result;
    if (const auto status = qmdsQueryEx(number, nullptr, program, QueryReturnCategories, nullptr, &result))
        return status;
    records = static_cast<QmdsCategory*>(std::exchange(result.extras[0], nullptr));
    count = result.count;
    releaseContents(result);
    return StatusOk;
}

// What hangs below the first two categories of the information.
QmdsStatus addChildren(const Connection& connection, QmdsOpenInfoEx& info) {
    const std::size_t categories = info.cube.dimensions + std::min<std::size_t>(ShownMeasures, info.cube.measures);
    if (categories > 0)
        if (const auto status =
                readChildren(connection.number, info.info.categories[0].id, info.first, info.firstCount))
            return status;
    if (categories < 2) return StatusOk;
    return readChildren(connection.number, info.info.categories[1].id, info.second, info.secondCount);
}

}  // namespace

extern "C" {

QmdsStatus qmdsGetOpenInfo(QmdsConnection number, const char* context, QmdsCubeInfo* cube, QmdsOpenInfo* info) {
    return call(
        Operation::GetOpenInfo, number,
        [&](Connection& connection) {
            if (cube == nullptr || info == nullptr) return connection.fail(Error::InvalidArgument);
            if (const auto offered = connection.offer(&QmdsDriverOps::GetOpenInfo, context, cube, info))
                return *offered;
            return OpenInfoBuilder(connection).build(*cube, *info);
        },
        Labelled{"Context", context});
}

QmdsStatus qmdsGetOpenInfoEx(QmdsConnection number, const std::uint8_t* request, std::uint8_t** answer,
                             QmdsOpenInfoEx* info) {
    return call(Operation::GetOpenInfoEx, number, [&](Connection& connection) {
        if (info == nullptr) return connection.fail(Error::InvalidArgument);
        if (connection.process.trace.details()) connection.process.trace.note("#" + describeMessage(request));
        if (const auto offered = connection.offer(&QmdsDriverOps::GetOpenInfoEx, request, answer, info))
            return *offered;
        *info = {};
        if (answer != nullptr) *answer = nullptr;
        const auto more = asksForMore(request);
        if (!more) return connection.fail(more.error());
        auto status = OpenInfoBuilder(connection).build(info->cube, info->info);
        if (status == StatusOk && *more) status = addChildren(connection, *info);
        if (status != StatusOk) releaseContents(*info);
        return status;
    });
}

QmdsConnection qmdsOpenEx(QmdsClient client, const char* source, void* argument, const char* context, const char* user,
                          const char* password, const char* directoryUser, const char* directoryPassword,
                          const char* directoryClass, QmdsCubeInfo* cube, QmdsOpenInfo* info) {
    return callProcess(
        Operation::OpenEx, QmdsConnection{0},
        [&](Process& process) -> QmdsConnection {
            QmdsCubeInfo ownCube{};
            QmdsOpenInfo ownInfo{};
            auto& cubeOut = cube != nullptr ? *cube : ownCube;
            auto& infoOut = info != nullptr ? *info : ownInfo;
            infoOut = {};
            const auto open = [&] {
                return qmdsOpen(client, source, argument, user, password, directoryUser, directoryPassword,
                                directoryClass);
            };
            auto number = open();
            if (number == 0 && qmdsGetError(0) == static_cast<std::uint32_t>(Error::CubePacked)) {
                if (qmdsUnpackMDC(pathIn(source == nullptr ? "" : source).c_str()) != StatusOk)
                    process.fail(Error::UnpackFailed);
                else if (number = open(); number == 0)
                    process.fail(Error::UnpackedNotOpened);
            }
            if (number == 0) return 0;

            auto& connection = *process.connection(number);
            const auto status = qmdsGetOpenInfo(number, context, &cubeOut, &infoOut);
            if (status != StatusOk) {
                const auto failure = connection.failure();
                process.close(connection);
                process.fail(failure);
                return 0;
            }
            if (process.depth == 1 && !connection.exclusive) keepOpenInfo(connection, cubeOut, infoOut);
            releaseContents(ownInfo);
            return number;
        },
        Source{source}, context, Labelled{"USER", user}, Secret{"PASSWORD", password},
        Labelled{"OLE_USER", directoryUser}, Secret{"OLE_PASSWORD", directoryPassword},
        Labelled{"OLE_USERCLASS", directoryClass});
}

}  // extern "C"
