// The builder for other programs. The session bus starts it with -Embedding for each client; any other start registers
// it there for the user.
#include <strings.h>

#include <QCoreApplication>
#include <QDBusConnectionInterface>
#include <QDir>
#include <QSaveFile>
#include <QStandardPaths>
#include <cstdio>

#include "builder/automation/program/server.h"
#include "builder/language/preferences.h"

namespace {

int fail(const QString& reason) {
    std::fprintf(stderr, "loomauto: %s\n", qPrintable(reason));
    return 1;
}

bool isServing(const QStringList& arguments) {
    if (arguments.size() < 2) return false;
    const QString& first = arguments[1];
    if (!first.startsWith('-') && !first.startsWith('/')) return false;
    const QString name = first.mid(1).toLower();
    return name == "embedding" || name == "automation";
}

// A file from which the session bus knows what to start.
int registerService(const QDBusConnection& bus) {
    const QString folder = QStandardPaths::writableLocation(QStandardPaths::GenericDataLocation) + "/dbus-1/services";
    const QString path = folder + "/" + loomauto::WellKnownName + ".service";
    QSaveFile file(path);
    const QString text = QStringLiteral("[D-BUS Service]\nName=%1\nExec=\"%2\" -Embedding\n")
                             .arg(loomauto::WellKnownName, QCoreApplication::applicationFilePath());
    if (!QDir().mkpath(folder) || !file.open(QIODevice::WriteOnly) || file.write(text.toUtf8()) < 0 || !file.commit())
        return fail(path + " can't be written: " + file.errorString());
    const QDBusMessage reload = QDBusMessage::createMethodCall("org.freedesktop.DBus", "/org/freedesktop/DBus",
                                                               "org.freedesktop.DBus", "ReloadConfig");
    const QDBusMessage answer = bus.call(reload);
    if (answer.type() == QDBusMessage::ErrorMessage)
        return fail("The session bus doesn't read its services again: " + answer.errorMessage());
    const QStringList known = bus.interface()->activatableServiceNames();
    if (!known.contains(loomauto::WellKnownName))
        return fail("The session bus doesn't look for services in " + folder +
                    ". It does when HOME, or XDG_DATA_HOME, is the same for both.");
    return 0;
}

// While the program ends, Qt's thread for the bus wouldn't get to clean up behind itself.
struct Connection {
    ~Connection() { QDBusConnection::disconnectFromBus(bus.name()); }
    const QDBusConnection bus = QDBusConnection::sessionBus();
};

}  // namespace

int main(int count, char** arguments) {
    QCoreApplication application(count, arguments);
    const Connection connection;
    const QDBusConnection& bus = connection.bus;
    if (!bus.isConnected())
        return fail("There is no session bus (" + bus.lastError().message() + "). dbus-run-session brings one along.");
    if (!isServing(application.arguments())) return registerService(bus);
    try {
        loomauto::Session session;
        // Where the bus started it means nothing to anybody: names without a folder lie in the one for models.
        QDir::setCurrent(QString::fromStdString(language::GetPrefStructPtr()->modelSaveDirectory));
        loomauto::Server server(session, bus);
        if (!server.open())
            return fail(QString("The name ") + loomauto::WellKnownName + " is taken on the session bus.");
        return QCoreApplication::exec();
    } catch (const std::exception& error) {
        return fail(error.what());
    }
}
