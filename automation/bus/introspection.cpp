/*
 * Writes the D-Bus introspection XML of a class from its member table. describe opens the
 * interface, adds two annotations, then passes the members in table order to describeMethod or
 * describeProperty, which take their type codes from signatureOf. Nothing is kept between calls,
 * so the text depends only on the class and the interface name.
 */
#include "automation/bus/introspection.h"

namespace automation {
namespace {

QString argument(Type type, const char* direction) {
    return QStringLiteral("<arg type=\"%1\" direction=\"%2\"/>").arg(signatureOf(type), direction);
}

// Clients hold what is announced to be required, so optional arguments stand in an annotation.
QString describeMethod(const Member& member) {
    QString text = QStringLiteral("<method name=\"%1\">").arg(QString::fromStdString(member.name));
    QString optional;
    // An integer followed by an optional value of any type gives one "in" argument, i, and an
    // annotation with the value v.
    for (const Parameter& parameter : member.parameters)
        if (parameter.optional)
            optional += signatureOf(parameter.type);
        else
            text += argument(parameter.type, "in");
    for (const Type result : member.results) text += argument(result, "out");
    if (!optional.isEmpty())
        text += QStringLiteral("<annotation name=\"Mirvane.OptionalArguments\" value=\"%1\"/>").arg(optional);
    return text + "</method>\n";
}

QString describeProperty(const Member& member) {
    const char* access = !member.write ? "read" : member.read ? "readwrite" : "write";
    // A property that can only be written may have no results, and one that can only be read no
    // parameters, so front is called on the list that is filled.
    const Type type = member.write ? member.parameters.front().type : member.results.front();
    return QStringLiteral("<property name=\"%1\" type=\"%2\" access=\"%3\"/>\n")
        .arg(QString::fromStdString(member.name), signatureOf(type), access);
}

}  // namespace

// These codes must agree with what toBus in service.cpp sends: i is a signed 32-bit integer, ao an
// array of object paths, v a variant.
const char* signatureOf(Type type) {
    switch (type) {
        case Type::Boolean:
            return "b";
        case Type::Integer:
            return "i";
        case Type::Number:
            return "d";
        case Type::Text:
            return "s";
        case Type::Object:
            return "o";
        case Type::Objects:
            return "ao";
        case Type::Any:
            return "v";
    }
    return "v";
}

QString describe(const Class& type, const QString& interface) {
    QString text = QStringLiteral("<interface name=\"%1\">\n").arg(interface);
    text +=
        QStringLiteral("<annotation name=\"Mirvane.Class\" value=\"%1\"/>\n").arg(QString::fromStdString(type.name()));
    // So clients don't keep values that may have changed.
    text += "<annotation name=\"org.freedesktop.DBus.Property.EmitsChangedSignal\" value=\"false\"/>\n";
    for (const Member& member : type.members())
        text += member.isMethod() ? describeMethod(member) : describeProperty(member);
    return text + "</interface>\n";
}

}  // namespace automation
