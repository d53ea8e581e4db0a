/*
 * Passes files from one copy of the program to another over the session bus. Each copy exports its
 * slots, and the one that called becomeFirst last owns the service name, so handOver in a new
 * process reaches that one. The receiving slot only queues the files and lets the reply go out
 * first.
 */
#include "client/windows/program/runningcopy.h"

#include <filesystem>

#include <QDBusConnection>
#include <QDBusConnectionInterface>
#include <QDBusInterface>
#include <QDBusReply>
#include <QTimer>

#include "desktop/guard.h"
#include "desktop/text.h"

namespace windows {
namespace {

// Also serves as the interface name in handOver, so it must equal the D-Bus class info in the
// header.
const QString Service = QStringLiteral("MirvaneQuellmark.Application");
const QString Path = QStringLiteral("/Application");
constexpr int Patience = 5000;  // milliseconds

// The other copy runs in a folder of its own. "/E=" and "/R=" stay before the cube.
std::string fromAnywhere(const std::string& argument) {
    // In /data, "/E=sales.mdc" becomes "/E=/data/sales.mdc" if that file exists. Any argument that
    // names nothing there goes over unchanged.
    const std::size_t prefix = argument.starts_with("/E=") || argument.starts_with("/R=") ? 3 : 0;
    std::error_code error;
    const std::string path = argument.substr(prefix);
    if (!std::filesystem::exists(path, error)) return argument;
    return argument.substr(0, prefix) + std::filesystem::absolute(path, error).string();
}

}  // namespace

RunningCopy::RunningCopy(Open open, QObject* parent) : QObject(parent), open_(std::move(open)) {
    QDBusConnection bus = QDBusConnection::sessionBus();
    // The object comes before the name: whoever finds the name can then call it at once.
    if (bus.isConnected()) bus.registerObject(Path, this, QDBusConnection::ExportAllSlots);
    becomeFirst();
}

void RunningCopy::becomeFirst() {
    const QDBusConnection bus = QDBusConnection::sessionBus();
    if (bus.isConnected())
        bus.interface()->registerService(Service, QDBusConnectionInterface::ReplaceExistingService,
                                         QDBusConnectionInterface::AllowReplacement);
}

bool RunningCopy::handOver(const std::vector<std::string>& files) {
    const QDBusConnection bus = QDBusConnection::sessionBus();
    if (!bus.isConnected() || !bus.interface()->isServiceRegistered(Service)) return false;
    QDBusInterface other(Service, Path, Service, bus);
    other.setTimeout(Patience);
    QStringList names;
    for (const std::string& file : files) names.append(desktop::qt(fromAnywhere(file)));
    // The call blocks for at most Patience. An error or no reply in that time counts as false,
    // like a missing copy.
    return QDBusReply<void>(other.call(QStringLiteral("open"), names)).isValid();
}

// The other program needn't wait until they are open.
void RunningCopy::open(const QStringList& files) {
    // One timer for each file, tied to this object, so none fires after it is gone.
    for (const QString& file : files)
        QTimer::singleShot(0, this, desktop::guard([this, file] { open_(desktop::utf8(file)); }));
}

}  // namespace windows
