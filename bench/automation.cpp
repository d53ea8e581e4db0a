// Scripts against the builder over the bus: what a property costs beside a ping, and a category of a long list beside a
// call for each. The number of categories can be given.
#include <unistd.h>

#include <QCoreApplication>
#include <cstdlib>
#include <fstream>

#include "bench/measure.h"
#include "builder/automation/tests/bus.h"
#include "platform/tests/settingsfolder.h"

namespace {

constexpr int Calls = 200;

std::string modelWith(int categories, const std::string& path) {
    std::ofstream model(path);
    model << "Name \"Many\"\nDimension 101 \"Items\"\nCategories Root 103 \"All\"\nDrill 105 \"By item\" PrimaryDrill "
             "True\nLevels 107 \"Item\"\n";
    for (int i = 0; i < categories; ++i) model << "Category " << 201 + 2 * i << " \"c" << i << "\" Levels 107\n";
    return path;
}

double megabytes(pid_t process) {
    std::ifstream file("/proc/" + std::to_string(process) + "/statm");
    double total = 0, resident = 0;
    file >> total >> resident;
    return resident * static_cast<double>(::sysconf(_SC_PAGESIZE)) / 1e6;
}

QString pathIn(const QDBusMessage& reply) {
    const QVariant value = reply.arguments().value(0);
    if (value.canConvert<QDBusObjectPath>()) return value.value<QDBusObjectPath>().path();
    std::fprintf(stderr, "%s\n", qPrintable(reply.errorMessage()));
    std::exit(1);
}

}  // namespace

int main(int count, char** arguments) {
    const int categories = count > 1 ? std::atoi(arguments[1]) : 1'000'000;
    QCoreApplication application(count, arguments);
    const platform::SettingsFolder folder;
    const loomauto::TestBus bus(folder.path());
    const loomauto::Client client(bus, "bench");
    const pid_t server = client.process();
    const QString path = QString::fromStdString(modelWith(categories, folder.file("many.mdl")));
    const QString model = pathIn(client.call("/Application", "OpenModel", {path}));
    const QString level = model + "/107", list = level + "/LevelCategories";

    const auto times = [&](auto call) {
        return bench::medianSeconds([&] {
                   for (int i = 0; i < Calls; ++i) call(i);
               }) /
               Calls;
    };
    const double ping = times(
        [&](int) { client.connection.call(client.message("/Application", "Ping", {}, "org.freedesktop.DBus.Peer")); });
    const double property = times([&](int) {
        client.property(level, "Get", {loomauto::Loomwright, "BlankSubstitute"});
    });
    const double item = times([&](int i) { client.call(list, "Item", {1 + i * (categories / Calls)}); });
    std::printf("ping %.1f us, property %.1f us, item %.1f us\n", ping * 1e6, property * 1e6, item * 1e6);
    std::printf("property / ping: %.2f (allowed: 2)\n", property / ping);

    const double before = megabytes(server);
    int found = 0;
    const double all = bench::seconds([&] {
        const QDBusMessage made = client.property(list, "Get", {loomauto::Loomwright, "_NewEnum"});
        const QString enumerator = made.arguments()[0].value<QDBusVariant>().variant().value<QDBusObjectPath>().path();
        for (int last = 1; last != 0; found += last)
            last = static_cast<int>(
                qdbus_cast<QList<QDBusObjectPath>>(client.call(enumerator, "Next", {1000}).arguments()[0]).size());
        client.call(enumerator, "Release");
    });
    std::printf("%d categories by Next(1000): %.2f s, each / item: %.4f (allowed: 0.02)\n", found, all,
                all / found / item);
    std::printf("memory of the server: %.1f MB more\n", megabytes(server) - before);
    return found == categories ? 0 : 1;
}
