/*
 * Answers D-Bus calls on a program's objects. handleMessage leaves the bus's own interfaces,
 * except Properties, to Qt; for the rest, answer finds the object and runs the member, and
 * exceptions become error replies. Arguments come in through valueOf, results go out through
 * toBus, which follows the type declared in the class so that replies match the introspection.
 */
#include "automation/bus/service.h"

#include <QDBusArgument>
#include <QDBusError>
#include <QDBusObjectPath>
#include <QDBusVariant>

#include "automation/bus/introspection.h"
#include "automation/error.h"

namespace automation {
namespace {

constexpr char Properties[] = "org.freedesktop.DBus.Properties";
constexpr char OfBus[] = "org.freedesktop.DBus.";

// toBus and plain call each other. This ends because plain passes on only Objects or Integer, and
// neither case comes back here.
QVariant plain(const Value& value);

QVariant toBus(Type type, const Value& value) {
    switch (type) {
        case Type::Integer:
            // The bus type i has 32 bits, so the value is narrowed to int; without an integer in
            // it, 0 is sent.
            return static_cast<int>(integerIn(value).value_or(0));
        case Type::Objects: {
            // Stays an empty list when the value holds no Values, so the reply still has the
            // announced type ao.
            QList<QDBusObjectPath> paths;
            if (const Values* objects = value.as<Values>())
                for (const Value& each : *objects)
                    paths << QDBusObjectPath(QString::fromStdString(each.as<Object>()->path));
            return QVariant::fromValue(paths);
        }
        case Type::Any:
            // Wrapped, so that the reply has the announced type v and not the type of its content.
            return QVariant::fromValue(QDBusVariant(plain(value)));
        default:
            return plain(value);
    }
}

// By what it is.
QVariant plain(const Value& value) {
    if (const bool* truth = value.as<bool>()) return *truth;
    if (const double* number = value.as<double>()) return *number;
    if (const std::string* text = value.as<std::string>()) return QString::fromStdString(*text);
    if (const Object* object = value.as<Object>())
        return QVariant::fromValue(QDBusObjectPath(QString::fromStdString(object->path)));
    return toBus(value.as<Values>() ? Type::Objects : Type::Integer, value);
}

// Qt hands over some arrays as a QDBusArgument still to be read, but byte arrays, string lists and
// lists of variants already converted, so both forms are looked at.
bool isEmptyArray(const QVariant& value) {
    if (value.canConvert<QDBusArgument>()) {
        const auto argument = value.value<QDBusArgument>();
        if (argument.currentType() != QDBusArgument::ArrayType) return false;
        argument.beginArray();
        return argument.atEnd();
    }
    return value.toList().isEmpty() && value.toByteArray().isEmpty();
}

QDBusError::ErrorType errorOf(Fault fault) {
    switch (fault) {
        case Fault::UnknownObject:
            return QDBusError::UnknownObject;
        case Fault::UnknownMethod:
            return QDBusError::UnknownMethod;
        case Fault::UnknownProperty:
            return QDBusError::UnknownProperty;
        case Fault::ReadOnly:
            return QDBusError::PropertyReadOnly;
        case Fault::WriteOnly:
            return QDBusError::AccessDenied;
        case Fault::WrongArguments:
            return QDBusError::InvalidArgs;
    }
    return QDBusError::Failed;
}

// Gives an empty text when there is no argument at that place, as for GetAll, which has only the
// interface at 0.
std::string textAt(const QDBusMessage& message, int place) {
    return message.arguments().value(place).toString().toStdString();
}

}  // namespace

// Goes by the type that arrived, not by what the member asks for; check in class.cpp compares the
// two later. A missing argument is an invalid QVariant and ends as Value() in the last line.
Value Service::valueOf(const QVariant& value) {
    switch (value.userType()) {
        case QMetaType::Bool:
            return value.toBool();
        case QMetaType::Double:
            return value.toDouble();
        case QMetaType::QString:
            return value.toString().toStdString();
        case QMetaType::UChar:
        case QMetaType::Short:
        case QMetaType::UShort:
        case QMetaType::Int:
        case QMetaType::UInt:
        case QMetaType::LongLong:
        case QMetaType::ULongLong:
            return std::int64_t{value.toLongLong()};
    }
    // Unwraps variants within variants, too, so an integer counts the same bare or wrapped.
    if (value.canConvert<QDBusVariant>()) return valueOf(value.value<QDBusVariant>().variant());
    if (value.canConvert<QDBusObjectPath>()) {
        const std::string path = value.value<QDBusObjectPath>().path().toStdString();
        // The path of a default Object stands for no object and isn't looked up. For other paths
        // find throws when nothing is there, so the member never runs.
        return path == Object().path ? Object() : program_.find(path);
    }
    return isEmptyArray(value) ? Value() : Value(Values());
}

QVariantList Service::answerProperties(const Object& object, const QDBusMessage& message) {
    // Place 0 holds the interface, 1 the property and, for Set, 2 the new value.
    const std::string property = textAt(message, 1);
    const auto get = [&](const std::string& name) {
        // Must come before the next line: read throws for names that are unknown, methods or
        // write-only, so find can't give null there.
        const Value value = read(object, name);
        return toBus(object.type->find(name)->results.front(), value);
    };
    if (message.member() == "Get") return {QVariant::fromValue(QDBusVariant(get(property)))};
    if (message.member() == "Set") {
        write(object, property, valueOf(message.arguments().value(2)));
        return {};
    }
    if (message.member() != "GetAll") throw Refusal(Fault::UnknownMethod, "Properties know Get, Set and GetAll");
    // Objects are left out: reading one may make something.
    QVariantMap values;
    for (const Member& member : object.type->members()) {
        if (!member.read || member.results.front() == Type::Object) continue;
        // Caught for each member, so a failing one is missing from the map and the others still
        // arrive.
        try {
            values[QString::fromStdString(member.name)] = get(member.name);
        } catch (const Error&) {  // it has no value now
        }
    }
    return {values};
}

QVariantList Service::answer(const QDBusMessage& message) {
    const Object object = program_.find(message.path().toStdString());
    if (message.interface() == Properties) return answerProperties(object, message);
    // D-Bus lets callers leave out the interface of a method call, so an empty one is accepted.
    if (!message.interface().isEmpty() && message.interface() != names_.interface)
        throw Refusal(Fault::UnknownMethod, "The interface here is " + names_.interface.toStdString());
    const std::string name = message.member().toStdString();
    Values arguments;
    for (const QVariant& argument : message.arguments()) arguments.push_back(valueOf(argument));
    const Value result = call(object, name, arguments);

    // call has thrown if the name is no method, so find isn't null. Several results become
    // separate output arguments, taken from the list by place; with none, the loop never touches
    // the result.
    const std::vector<Type>& types = object.type->find(name)->results;
    if (types.size() == 1) return {toBus(types.front(), result)};
    QVariantList results;
    for (std::size_t i = 0; i < types.size(); ++i) results << toBus(types[i], result.as<Values>()->at(i));
    return results;
}

bool Service::handleMessage(const QDBusMessage& message, const QDBusConnection& bus) {
    // Qt itself introspects and answers pings.
    if (message.interface().startsWith(OfBus) && message.interface() != Properties) return false;
    QDBusMessage reply;
    // Error and Refusal derive from std::exception, so they must be caught before it, or their
    // numbers and faults would be lost.
    try {
        reply = message.createReply(answer(message));
    } catch (const Error& error) {
        reply = message.createErrorReply(names_.errors + ".E" + QString::number(error.number),
                                         QString::fromStdString(error.text));
    } catch (const Refusal& refusal) {
        reply = message.createErrorReply(errorOf(refusal.fault), QString::fromStdString(refusal.text));
    } catch (const std::exception& failure) {
        reply = message.createErrorReply(QDBusError::Failed, failure.what());
    }
    // The member has run even if the caller wants no reply; only the answer is dropped, errors
    // included.
    if (message.isReplyRequired()) bus.send(reply);
    return true;
}

QString Service::introspect(const QString& path) const {
    try {
        const Object object = program_.find(path.toStdString());
        // Objects of one class share the text, as the interface name is the same for all. A new
        // entry starts empty, which shows that its text must still be made.
        QString& text = introspected_[object.type];
        if (text.isEmpty()) text = describe(*object.type, names_.interface);
        return text;
    } catch (const std::exception&) {  // nothing is there
        return {};
    }
}

}  // namespace automation
