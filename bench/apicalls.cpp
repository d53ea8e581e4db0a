// What the data-server API adds to a driver's call, and to a look into the object cache. It runs on the driver of the
// API's tests, which answers from memory.
#include "bench/measure.h"
#include "dataserver/api/qmds.h"
#include "dataserver/util/objectcache.h"
#include "platform/loader/loader.h"
#include "platform/paths/paths.h"
#include "platform/settings/settings.h"
#include "platform/tests/settingsfolder.h"

namespace {

constexpr int Calls = 1'000'000;

template <class Call>
double secondsPerCall(Call&& call) {
    return bench::medianSeconds([&] {
               for (int i = 0; i < Calls; ++i) call(i);
           }) /
           Calls;
}

int measure() {
    const platform::SettingsFolder settings;
    const auto driver = platform::joinPath(platform::programDirectory(), "libtestdriver_mv.so");
    if (!platform::IniFile("mirvane.ini").set("Quellmark Server - Dimvault", "Library", driver)) return 1;
    if (qmdsProcessInitialize("bench") != qmds::StatusOk) return 1;
    const auto cube = qmdsOpenBasic(qmdsInitial(), "Dimvault;demo", nullptr, nullptr, nullptr, nullptr, nullptr);
    const auto library = platform::Library::open(driver);
    if (cube == 0 || !library) return 1;

    QmdsConnection number = 0;
    void* context = qmdsGetServerContext(cube, &number);
    const auto flush = library->symbol<QmdsStatus(void*, QmdsConnection)>("qmdsmvFlushQueries");
    const double direct = secondsPerCall([&](int) { flush(context, number); });
    const double forwarded = secondsPerCall([&](int) { qmdsFlushQueries(cube); });
    std::printf("a forwarded call adds %.1f ns to the driver's %.1f ns\n", (forwarded - direct) * 1e9, direct * 1e9);

    constexpr QmdsId tea = 12;
    QmdsCategory category{};
    qmdsGetCategory(cube, tea, &category);
    const auto cache = qmds::ObjectCache::forDataServer();
    const qmds::ObjectCache::Bytes record(reinterpret_cast<const std::uint8_t*>(&category), sizeof category);
    cache->insert(qmds::ObjectCache::Category, 1, record, sizeof category.id);
    const double hit = secondsPerCall([&](int) {
        auto* entry = cache->find(qmds::ObjectCache::Category, 1, record.first(sizeof category.id));
        category = *reinterpret_cast<const QmdsCategory*>(entry->record());
    });
    const double cached = secondsPerCall([&](int) { qmdsGetCategory(cube, tea, &category); });
    bench::printRatio("cached category", cached, "hit in the object cache", hit);
    return qmdsProcessTerminate("bench");
}

}  // namespace

int main() {
    return measure();
}
