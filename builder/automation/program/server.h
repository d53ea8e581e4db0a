// One client's builder on the session bus.
//
// Clients call Create at "/" of the well-known name. The first call gives the name up, so the next one starts a process
// of its own. The server ends with its client's connection, with the bus, by Quit, or when no client comes.
#pragma once

#include <QDBusServiceWatcher>

#include "automation/bus/service.h"
#include "builder/automation/session.h"

namespace loomauto {

inline constexpr char WellKnownName[] = "MirvaneLoomwright.Application.mrs6";

class Server : public automation::Service {
  public:
    Server(Session& session, QDBusConnection bus);
    // Takes the well-known name. False: it has another owner.
    bool open();

    QString introspect(const QString& path) const override;
    bool handleMessage(const QDBusMessage& message, const QDBusConnection& bus) override;

  private:
    bool hasClient() const { return !client_.watchedServices().isEmpty(); }
    void leave();
    QDBusMessage create(const QDBusMessage& message, const QString& client);

    QDBusConnection bus_;
    QDBusServiceWatcher client_;
};

}  // namespace loomauto
