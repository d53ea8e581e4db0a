#include "builder/automation/program/server.h"

#include <QCoreApplication>
#include <QDBusConnectionInterface>
#include <QDBusObjectPath>
#include <QTimer>
#include <chrono>

namespace loomauto {
namespace {

constexpr int NoLimit = 0x7FFFFFFF;

// What a process that has a client already asks of the next one, for somebody who was late.
constexpr char CreateFor[] = "CreateFor";

// The bus drops the call of a client that died while the server was started for it.
constexpr std::chrono::minutes WaitForClient(1);

}  // namespace

Server::Server(Session& session, QDBusConnection bus)
    : Service(session, {.interface = WellKnownName, .errors = "MirvaneLoomwright.Error"}), bus_(std::move(bus)) {
    client_.setConnection(bus_);
    client_.setWatchMode(QDBusServiceWatcher::WatchForUnregistration);
    QObject::connect(&client_, &QDBusServiceWatcher::serviceUnregistered, [] { QCoreApplication::quit(); });
    bus_.connect({}, "/org/freedesktop/DBus/Local", "org.freedesktop.DBus.Local", "Disconnected",
                 QCoreApplication::instance(), SLOT(quit()));
    session.quit = [] { QCoreApplication::quit(); };
}

bool Server::open() {
    if (!bus_.registerVirtualObject("/", this, QDBusConnection::SubPath) || !bus_.registerService(WellKnownName))
        return false;
    QTimer::singleShot(WaitForClient, this, [this] {
        if (!hasClient()) leave();
    });
    return true;
}

// Without the name nobody new comes. Whose call is here already is still served.
void Server::leave() {
    bus_.unregisterService(WellKnownName);
    QTimer::singleShot(0, this, [this] {
        if (!hasClient()) QCoreApplication::quit();
    });
}

QString Server::introspect(const QString& path) const {
    if (path != "/") return Service::introspect(path);
    return QStringLiteral(
               "<interface name=\"%1\"><method name=\"Create\"><arg name=\"server\" type=\"s\" direction=\"out\"/>"
               "<arg name=\"application\" type=\"o\" direction=\"out\"/></method></interface>\n")
        .arg(WellKnownName);
}

bool Server::handleMessage(const QDBusMessage& message, const QDBusConnection& bus) {
    if (message.path() != "/" || (message.member() != "Create" && message.member() != CreateFor))
        return Service::handleMessage(message, bus);
    const QString client = message.member() == CreateFor ? message.arguments().value(0).toString() : message.service();
    bus_.send(create(message, client));
    return true;
}

// A call that was under way when the first client came is passed on. It waits here for the answer: later it would wait
// for all that the first client does.
QDBusMessage Server::create(const QDBusMessage& message, const QString& client) {
    if (!hasClient()) {
        client_.addWatchedService(client);
        if (!bus_.interface()->isServiceRegistered(client)) {  // it died before anybody watched it
            client_.removeWatchedService(client);
            leave();
            return message.createErrorReply(QDBusError::NoReply, "The client is gone.");
        }
        bus_.unregisterService(WellKnownName);
        return message.createReply({bus_.baseService(), QVariant::fromValue(QDBusObjectPath("/Application"))});
    }
    QDBusMessage next = QDBusMessage::createMethodCall(WellKnownName, "/", WellKnownName, CreateFor);
    next << client;
    const QDBusMessage answer = bus_.call(next, QDBus::Block, NoLimit);
    return answer.type() == QDBusMessage::ErrorMessage
               ? message.createErrorReply(answer.errorName(), answer.errorMessage())
               : message.createReply(answer.arguments());
}

}  // namespace loomauto
