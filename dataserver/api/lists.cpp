// Lists of objects, the links between categories, and what a cube tells about itself.
#include <cstring>

#include "dataserver/api/call.h"
#include "dataserver/api/qmds.h"

namespace {

using namespace qmds;
using namespace qmds::api;

// Notes the list that a call gave, when the trace wants details.
QmdsStatus listed(Connection& connection, QmdsStatus status, const QmdsId* ids, std::uint16_t capacity,
                  const std::uint16_t* count) {
    if (status == StatusOk && connection.process.trace.details() && ids != nullptr && count != nullptr)
        connection.process.trace.note("#" + describeIds({ids, std::min(capacity, *count)}));
    return status;
}

// Capabilities in the two words of QmdsCubeInfo that say how the connection answers further queries.
enum : std::uint32_t { KindA = 0x20, KindB = 0x400, KindC = 0x40, KindD = 0x80, KnownTargets = 0x800000 };

std::uint32_t kindFlags(std::uint32_t format) {
    std::uint32_t flags = (format & KindA) != 0 ? 0x4 : (format & KindB) != 0 ? 0x40 : 0x2;
    flags |= (format & KindC) != 0 ? 0x10 : (format & KindD) != 0 ? 0x20 : 0;
    return flags;
}

bool hasDrillTargets(const std::string& pointerFile) {
    std::uint16_t length = 0;
    return !pointerFile.empty() && qmdsGetDrillTargets(pointerFile.c_str(), nullptr, &length) == StatusOk && length > 1;
}

}  // namespace

extern "C" {

QmdsStatus qmdsGetInfo(QmdsConnection number, QmdsCubeInfo* info) {
    return call(Operation::GetInfo, number, [&](Connection& connection) {
        if (info == nullptr) return connection.fail(Error::InvalidArgument);
        std::memset(info, 0, sizeof *info);
        if (const auto status = connection.forward(&QmdsDriverOps::GetInfo, info)) return status;
        if ((info->content & KnownTargets) == 0 && hasDrillTargets(connection.pointerFile)) {
            info->content |= KnownTargets;
            info->format |= CapabilityDrillThrough;
        }
        connection.kindFlags = kindFlags(info->format);
        return QmdsStatus{StatusOk};
    });
}

QmdsStatus qmdsGetStatus(QmdsConnection number, QmdsCubeStatus* status) {
    return call(Operation::GetStatus, number, [&](Connection& connection) {
        if (status == nullptr) return connection.fail(Error::InvalidArgument);
        std::memset(status, 0, sizeof *status);
        QmdsCubeInfo info{};
        if (const auto failed = connection.forward(&QmdsDriverOps::GetInfo, &info)) return failed;
        if ((info.format & CapabilityStatus) == 0) return QmdsStatus{StatusOk};
        return connection.forward(&QmdsDriverOps::GetStatus, status);
    });
}

QmdsStatus qmdsGetDriverAPIVersion(QmdsConnection number, std::uint32_t* version) {
    return call(Operation::GetDriverAPIVersion, number, [&](Connection& connection) {
        const auto& driver = *connection.driver;
        const auto status = driver.query.GetDriverAPIVersion(driver.context, version);
        return status == StatusOk ? status : connection.fail(Error::DriverFailed);
    });
}

QmdsStatus qmdsGetDimensionList(QmdsConnection number, QmdsId* ids, std::uint16_t capacity, std::uint16_t* count) {
    return call(
        Operation::GetDimensionList, number,
        [&](Connection& connection) {
            const auto status = connection.forward(&QmdsDriverOps::GetDimensionList, ids, capacity, count);
            return listed(connection, status, ids, capacity, count);
        },
        capacity);
}

QmdsStatus qmdsGetMeasureList(QmdsConnection number, QmdsId* ids, std::uint16_t capacity, std::uint16_t* count) {
    return call(
        Operation::GetMeasureList, number,
        [&](Connection& connection) {
            const auto status = connection.forward(&QmdsDriverOps::GetMeasureList, ids, capacity, count);
            return listed(connection, status, ids, capacity, count);
        },
        capacity);
}

QmdsStatus qmdsGetMeasureDimensionList(QmdsConnection number, QmdsId measure, QmdsId* ids, std::uint16_t capacity,
                                       std::uint16_t* count) {
    return call(
        Operation::GetMeasureDimensionList, number,
        [&](Connection& connection) {
            const auto offered =
                connection.offer(&QmdsDriverOps::GetMeasureDimensionList, measure, ids, capacity, count);
            return offered ? *offered : connection.forward(&QmdsDriverOps::GetDimensionList, ids, capacity, count);
        },
        measure, capacity);
}

QmdsStatus qmdsGetClassList(QmdsConnection number, QmdsId* ids, std::uint16_t capacity, std::uint16_t* count) {
    return call(
        Operation::GetClassList, number,
        [&](Connection& connection) -> QmdsStatus {
            if (const auto offered = connection.offer(&QmdsDriverOps::GetClassList, ids, capacity, count))
                return *offered;
            if (count != nullptr) *count = 0;
            if (ids != nullptr && capacity > 0) *ids = 0;
            return StatusOk;
        },
        capacity);
}

QmdsStatus qmdsGetChildren(QmdsConnection number, QmdsId category, QmdsId* ids, std::uint16_t capacity,
                           std::uint8_t mainLinks, std::uint16_t* count) {
    return call(
        Operation::GetChildren, number,
        [&](Connection& connection) {
            if (count == nullptr) return connection.fail(Error::InvalidArgument);
            if (connection.extension)
                if (const auto answer =
                        connection.extension->getChildren(category, ids, capacity, linkOfRead(mainLinks), *count))
                    return *answer;
            return connection.forward(&QmdsDriverOps::GetChildren, category, ids, capacity, mainLinks, count);
        },
        category, capacity, mainLinks);
}

QmdsStatus qmdsGetParents(QmdsConnection number, QmdsId category, QmdsId* ids, std::uint16_t capacity,
                          std::uint8_t mainLinks, std::uint16_t* count) {
    return call(
        Operation::GetParents, number,
        [&](Connection& connection) {
            if (count == nullptr) return connection.fail(Error::InvalidArgument);
            if (connection.extension)
                if (const auto answer =
                        connection.extension->getParents(category, ids, capacity, linkOfRead(mainLinks), *count))
                    return *answer;
            return connection.forward(&QmdsDriverOps::GetParents, category, ids, capacity, mainLinks, count);
        },
        category, capacity, mainLinks);
}

QmdsStatus qmdsGetCategoryClass(QmdsConnection number, QmdsId category, QmdsId stop, std::uint32_t* classBits) {
    return call(
        Operation::GetCategoryClass, number,
        [&](Connection& connection) -> QmdsStatus {
            if (classBits == nullptr) return connection.fail(Error::InvalidArgument);
            if (connection.extension)
                if (const auto answer = connection.extension->getCategoryClass(category, *classBits)) return *answer;
            if (const auto offered = connection.offer(&QmdsDriverOps::GetCategoryClass, category, stop, classBits))
                return *offered;
            constexpr std::uint32_t allClasses = 7;
            *classBits = allClasses;
            return StatusOk;
        },
        category, stop);
}

QmdsStatus qmdsGetCurrency(QmdsConnection number, const char* code, QmdsCurrency* record) {
    return call(
        Operation::GetCurrency, number,
        [&](Connection& connection) {
            if (code == nullptr || record == nullptr) return connection.fail(Error::InvalidArgument);
            if (std::strlen(code) >= sizeof record->code) return connection.fail(Error::CurrencyCodeTooLong);
            return connection.forward(&QmdsDriverOps::GetCurrency, code, record);
        },
        code);
}

}  // extern "C"
