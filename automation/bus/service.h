// Puts a program's objects on a bus, for scripts and other programs.
//
//     Service service(program, {.interface = "Shop.Till", .errors = "Shop.Error"});
//     bus.registerVirtualObject("/", &service, QDBusConnection::SubPath);
//
// All objects have one interface. Members are methods and properties as their class says, and errors are called like
// "Shop.Error.E305". Arguments can stand bare or as variants, and an empty array for one that is left out. Calls are
// handled one after the other, in the thread of the service.
#pragma once

#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVirtualObject>
#include <QString>
#include <map>

#include "automation/class.h"

namespace automation {

class Service : public QDBusVirtualObject {
  public:
    struct Names {
        QString interface, errors;
    };
    // The program must live longer.
    Service(Program& program, Names names) : program_(program), names_(std::move(names)) {}

    QString introspect(const QString& path) const override;
    bool handleMessage(const QDBusMessage& message, const QDBusConnection& bus) override;

  protected:
    const Names& names() const { return names_; }

  private:
    QVariantList answer(const QDBusMessage& message);
    QVariantList answerProperties(const Object& object, const QDBusMessage& message);
    Value valueOf(const QVariant& value);

    Program& program_;
    Names names_;
    mutable std::map<const Class*, QString> introspected_;
};

}  // namespace automation
