// Two ways to the same objects: in this process, and over the bus.
#pragma once

#include <QDBusConnection>

#include <QDBusArgument>
#include <QDBusVariant>
#include <map>

#include "automation/bus/introspection.h"
#include "builder/automation/session.h"
#include "builder/automation/tests/bus.h"

namespace loomauto {

// Objects are given and taken by their paths alone. Failures come as automation::Error and Refusal.
class Caller {
  public:
    virtual ~Caller() = default;
    virtual QString introspect(const std::string& path) = 0;
    virtual automation::Value call(const std::string& path, const std::string& method,
                                   automation::Values arguments) = 0;
    virtual automation::Value read(const std::string& path, const std::string& property) = 0;
    virtual std::map<std::string, automation::Value> readAll(const std::string& path) = 0;  // but objects
    virtual void write(const std::string& path, const std::string& property, automation::Value value) = 0;
};

// Calls the automation functions directly on a session, without a bus. Objects in arguments are
// first exchanged for the session's own, since callers give nothing but paths.
class LocalCaller : public Caller {
  public:
    explicit LocalCaller(Session& session) : session_(session) {}
    QString introspect(const std::string& path) override {
        return automation::describe(*session_.find(path).type, "Loomwright");
    }
    automation::Value call(const std::string& path, const std::string& method, automation::Values arguments) override {
        for (automation::Value& argument : arguments) resolve(argument);
        return automation::call(session_.find(path), method, arguments);
    }
    automation::Value read(const std::string& path, const std::string& property) override {
        return automation::read(session_.find(path), property);
    }
    std::map<std::string, automation::Value> readAll(const std::string& path) override {
        const Object object = session_.find(path);
        std::map<std::string, automation::Value> values;
        for (const automation::Member& member : object.type->members()) {
            // Passes over what can only be written, and objects, which the interface leaves out.
            if (!member.read || member.results.front() == automation::Type::Object) continue;
            // One property without a value at present must not cost the others, so it is simply
            // missing from the map.
            try {
                values[member.name] = automation::read(object, member.name);
            } catch (const automation::Error&) {  // it has none now
            }
        }
        return values;
    }
    void write(const std::string& path, const std::string& property, automation::Value value) override {
        resolve(value);
        automation::write(session_.find(path), property, value);
    }

  private:
    // An object with the path of a default Object stands for none and stays as it is. Any other is
    // looked up, which adds the program and type that a bare path lacks.
    void resolve(automation::Value& value) {
        if (const Object* object = value.as<Object>(); object && object->path != Object().path)
            value = session_.find(object->path);
    }
    Session& session_;
};

// Sends the same requests as D-Bus messages and turns the replies back into values and exceptions,
// so that a test can use either caller alike.
class BusCaller : public Caller {
  public:
    explicit BusCaller(const Client& client) : client_(client) {}
    QString introspect(const std::string& path) override {
        // A reply without arguments gives an empty text here, and so an empty result below.
        const QString xml = client_.connection
                                .call(client_.message(QString::fromStdString(path), "Introspect", {},
                                                      "org.freedesktop.DBus.Introspectable"))
                                .arguments()
                                .value(0)
                                .toString();
        // Qt tells of the bus's own interfaces, too.
        const QString end = "</interface>";
        // Cuts from the opening tag through the first closing tag after it. With the one at 100
        // and the other at 500, this takes 500 + 12 - 100 = 412 characters.
        const auto begin = xml.indexOf(QString("<interface name=\"%1\"").arg(Loomwright));
        return begin < 0 ? QString() : xml.mid(begin, xml.indexOf(end, begin) + end.size() - begin);
    }
    automation::Value call(const std::string& path, const std::string& method, automation::Values arguments) override {
        QVariantList sent;
        for (const automation::Value& argument : arguments) sent << toBus(argument);
        return result(client_.call(QString::fromStdString(path), QString::fromStdString(method), sent));
    }
    automation::Value read(const std::string& path, const std::string& property) override {
        return result(
            client_.property(QString::fromStdString(path), "Get", {Loomwright, QString::fromStdString(property)}));
    }
    std::map<std::string, automation::Value> readAll(const std::string& path) override {
        const QDBusMessage reply = client_.property(QString::fromStdString(path), "GetAll", {Loomwright});
        std::map<std::string, automation::Value> values;
        // The map arrives still packed as a D-Bus argument, so it needs qdbus_cast rather than a
        // plain conversion.
        const auto all = qdbus_cast<QVariantMap>(reply.arguments().value(0));
        for (auto each = all.begin(); each != all.end(); ++each) values[each.key().toStdString()] = fromBus(*each);
        return values;
    }
    void write(const std::string& path, const std::string& property, automation::Value value) override {
        // Set expects a variant, hence the wrapping. The result is of no use, but result() throws
        // if the reply is an error.
        result(client_.property(
            QString::fromStdString(path), "Set",
            {Loomwright, QString::fromStdString(property), QVariant::fromValue(QDBusVariant(toBus(value)))}));
    }

  private:
    // Tries the types one after the other; the D-Bus type sent follows from the type held, so a
    // whole number does not become a real one.
    static QVariant toBus(const automation::Value& value) {
        if (const bool* truth = value.as<bool>()) return *truth;
        if (const double* real = value.as<double>()) return *real;
        // Sent as a 32-bit D-Bus integer, so the number has to fit into an int.
        if (const std::int64_t* whole = value.as<std::int64_t>()) return static_cast<int>(*whole);
        if (const std::string* text = value.as<std::string>()) return QString::fromStdString(*text);
        if (const Object* object = value.as<Object>())
            return QVariant::fromValue(QDBusObjectPath(QString::fromStdString(object->path)));
        // D-Bus has no null, so an empty list of texts takes the place of an argument that is not
        // given.
        return QStringList();  // left out
    }
    // Numbered errors end in ".E" and the number: a name ending in ".E51" throws Error 51. In
    // "org.freedesktop.DBus.Error.InvalidArgs" the last ".E" leaves "rror.InvalidArgs", which
    // converts to 0 and so goes on to the refusals. A success has an empty name, which also gives
    // 0.
    static automation::Value result(const QDBusMessage& reply) {
        const std::string text = reply.errorMessage().toStdString();
        const QString error = reply.errorName();
        if (const int number = error.mid(error.lastIndexOf(".E") + 2).toInt(); number != 0)
            throw automation::Error(number, text);
        if (error == "org.freedesktop.DBus.Error.InvalidArgs")
            throw automation::Refusal(automation::Fault::WrongArguments, text);
        // Whatever else went wrong counts as an unknown object; the text begins with the D-Bus
        // name, which tells the cases apart.
        if (!error.isEmpty()) throw automation::Refusal(automation::Fault::UnknownObject, error.toStdString() + text);
        // A method without a result has no first argument; the invalid variant then becomes the
        // whole number 0.
        return fromBus(reply.arguments().value(0));
    }
    // Get wraps its answer in a variant, so that is opened first, to any depth.
    static automation::Value fromBus(const QVariant& value) {
        if (value.canConvert<QDBusVariant>()) return fromBus(value.value<QDBusVariant>().variant());
        // Only the path is known on this side; program and type stay empty.
        if (value.canConvert<QDBusObjectPath>())
            return Object{.path = value.value<QDBusObjectPath>().path().toStdString()};
        if (value.userType() == QMetaType::Bool) return value.toBool();
        if (value.userType() == QMetaType::Double) return value.toDouble();
        if (value.userType() == QMetaType::QString) return value.toString().toStdString();
        // Whole numbers of other widths all end here and become 64-bit, the one whole type that
        // Value is asked for.
        return std::int64_t{value.toLongLong()};
    }
    const Client& client_;
};

}  // namespace loomauto
