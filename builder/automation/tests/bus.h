// A session bus of one's own, on which the server is registered.
#pragma once

#ifdef __SANITIZE_ADDRESS__
#include <sanitizer/lsan_interface.h>
#endif

#include <QDBusConnection>
#include <QDBusConnectionInterface>
#include <QDBusMessage>
#include <QDBusObjectPath>
#include <QProcess>
#include <stdexcept>

#include "platform/paths/paths.h"

namespace loomauto {

inline constexpr char Loomwright[] = "MirvaneLoomwright.Application.mrs6";
inline constexpr int Patience = 600'000;  // milliseconds, on the busiest machine

// Starts the bus first and registers the server on it second, as registration needs the bus's
// address. If registration fails, the constructor throws, and the daemon ends with its QProcess.
class TestBus {
  public:
    // The server keeps its settings, registration and cubes in this folder.
    explicit TestBus(const std::string& folder) {
        QProcessEnvironment environment = QProcessEnvironment::systemEnvironment();
        for (const char* name : {"XDG_DATA_HOME", "MIRVANE_SETTINGS", "CubeSaveDirectory", "ModelSaveDirectory"})
            environment.insert(name, QString::fromStdString(folder));
        // Must be set before the start: programs that the daemon launches inherit its environment,
        // and it looks for registered services below XDG_DATA_HOME.
        daemon_.setProcessEnvironment(environment);
        // Without forking, the daemon stays our child, which the destructor can kill. Its address
        // is the first line on its standard output.
        daemon_.start("dbus-daemon", {"--session", "--nofork", "--print-address=1"});
        daemon_.waitForReadyRead(Patience);
        address_ = QString::fromUtf8(daemon_.readLine()).trimmed();
        // Only known now, so the daemon itself runs without it.
        environment.insert("DBUS_SESSION_BUS_ADDRESS", address_);
        QProcess registration;
        registration.setProcessEnvironment(environment);
        registration.start(QString::fromStdString(platform::joinPath(platform::programDirectory(), "loomauto")), {});
        registration.waitForFinished(Patience);
        if (registration.exitCode() != 0) throw std::runtime_error(registration.readAllStandardError().toStdString());
    }
    ~TestBus() {
        daemon_.kill();
        // Waits until the process is gone, so that no bus is left when the destructor returns.
        daemon_.waitForFinished();
    }
    // Qt keeps connections by name, so clients that live at the same time need different names.
    QDBusConnection connect(const QString& name) const {
#ifdef __SANITIZE_ADDRESS__
        // The first connection starts Qt's thread for all buses, which now and then outlives the search for leaks.
        const __lsan::ScopedDisabler passedOver;
#endif
        return QDBusConnection::connectToBus(address_, name);
    }
    const QString& address() const {
        return address_;
    }

  private:
    QProcess daemon_;
    QString address_;
};

// Goes to the well-known name, for which the bus starts a program if nobody owns it. The reply's
// first argument is the name of the client's own server.
inline QDBusMessage createServer() {
    return QDBusMessage::createMethodCall(Loomwright, "/", Loomwright, "Create");
}

// A client with its server.
struct Client {
    Client(const TestBus& bus, const QString& name) : name(name), connection(bus.connect(name)) {
        const QDBusMessage reply = connection.call(createServer(), QDBus::Block, Patience);
        if (reply.type() != QDBusMessage::ReplyMessage) throw std::runtime_error(reply.errorMessage().toStdString());
        server = reply.arguments()[0].toString();
    }
    // Gives up only the name in Qt's list; the connection closes when its last handle goes, here
    // the member destroyed right after.
    ~Client() { QDBusConnection::disconnectFromBus(name); }

    // Addresses this client's own server by the name that Create returned, not the well-known one.
    QDBusMessage message(const QString& path, const QString& member, const QVariantList& arguments = {},
                         const QString& interface = Loomwright) const {
        QDBusMessage message = QDBusMessage::createMethodCall(server, path, interface, member);
        message.setArguments(arguments);
        return message;
    }
    // Failures come back as an error message and are not thrown, so callers must look at the
    // reply.
    QDBusMessage call(const QString& path, const QString& member, const QVariantList& arguments = {}) const {
        return connection.call(message(path, member, arguments), QDBus::Block, Patience);
    }
    QDBusMessage property(const QString& path, const QString& member, const QVariantList& arguments) const {
        return connection.call(message(path, member, arguments, "org.freedesktop.DBus.Properties"), QDBus::Block,
                               Patience);
    }

    // Asks the bus, so it has to be called while the server is still connected.
    pid_t process() const { return static_cast<pid_t>(connection.interface()->servicePid(server).value()); }

    QString name;
    QDBusConnection connection;
    QString server;
};

}  // namespace loomauto
