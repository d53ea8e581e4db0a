#include "builder/automation/tests/walk.h"

#include <QXmlStreamReader>
#include <deque>

namespace automation {

void PrintTo(const Value& value, std::ostream* out) {
    if (const bool* truth = value.as<bool>()) *out << (*truth ? "true" : "false");
    if (const std::int64_t* whole = value.as<std::int64_t>()) *out << *whole;
    if (const double* real = value.as<double>()) *out << *real;
    if (const std::string* text = value.as<std::string>()) *out << '"' << *text << '"';
    if (const Object* object = value.as<Object>()) *out << object->path;
}

}  // namespace automation

namespace loomauto {

using automation::Value;
using automation::Values;

Thing describe(Caller& caller, const std::string& path) {
    Thing thing{.path = path};
    QXmlStreamReader xml("<node>" + caller.introspect(path) + "</node>");
    const auto attribute = [&](const char* name) {
        return xml.attributes().value(QLatin1String(name)).toString().toStdString();
    };
    while (!xml.atEnd()) {
        if (xml.readNext() != QXmlStreamReader::StartElement) continue;
        if (xml.name() == QLatin1String("method")) {
            thing.members.push_back({.name = attribute("name"), .isMethod = true});
        } else if (xml.name() == QLatin1String("property")) {
            const std::string access = attribute("access");
            thing.members.push_back({.name = attribute("name"),
                                     .canRead = access.starts_with("read"),
                                     .canWrite = access.ends_with("write"),
                                     .arguments = {attribute("type")}});
        } else if (xml.name() == QLatin1String("arg") && attribute("direction") == "in") {
            thing.members.back().arguments.push_back(attribute("type"));
        } else if (attribute("name") == "Mirvane.OptionalArguments") {
            thing.members.back().optional = attribute("value").size();
        } else if (attribute("name") == "Mirvane.Class") {
            thing.type = attribute("value");
        }
    }
    return thing;
}

std::map<std::string, Thing> reach(Caller& caller, const std::string& path) {
    std::map<std::string, Thing> found;
    std::deque<std::string> waiting{path};
    const auto look = [&](const Value& value) {
        const Object* object = value.as<Object>();
        if (object && object->path != Object().path) waiting.push_back(object->path);
    };
    // Lists are looked through even when one of their class was seen: their members may be of other classes.
    std::map<std::string, int> seen;
    constexpr int Enough = 12;
    for (; !waiting.empty(); waiting.pop_front()) {
        const Thing thing = describe(caller, waiting.front());
        found.emplace(thing.type, thing);
        if (++seen[thing.type] > Enough) continue;
        for (const Told& member : thing.members) {
            if (member.isMethod || !member.canRead || member.arguments.front() != "o") continue;
            try {
                look(caller.read(thing.path, member.name));
            } catch (const automation::Error&) {  // it has none
            }
        }
        const auto isList = [](const Told& member) { return member.name == "Count"; };
        if (std::ranges::none_of(thing.members, isList)) continue;
        const std::int64_t count = *caller.read(thing.path, "Count").as<std::int64_t>();
        for (int i = 1; i <= std::min<std::int64_t>(count, Enough); ++i) look(caller.call(thing.path, "Item", {i}));
    }
    return found;
}

std::map<std::string, Value> plainValues(Caller& caller, const Thing& thing) {
    std::map<std::string, Value> values;
    for (const Told& member : thing.members) {
        // Reading other objects may make them.
        if (!member.canRead || (member.arguments.front() == "o" && !member.canWrite)) continue;
        try {
            values[member.name] = caller.read(thing.path, member.name);
        } catch (const automation::Error& error) {
            values[member.name] = "E" + std::to_string(error.number);
        }
    }
    return values;
}

Values otherValues(const Told& member, const Value& now) {
    const std::string& type = member.arguments.front();
    if (type == "b") return {!*now.as<bool>()};
    if (type == "d") return {*now.as<double>() + 1.5};
    if (type == "s") return {member.name + " größer 製品 '<&>"};
    Values values;
    if (type == "i")
        for (const std::int64_t other :
             {*now.as<std::int64_t>() + 1, std::int64_t{1}, std::int64_t{2}, std::int64_t{3}})
            if (!(Value(other) == now)) values.push_back(other);
    return values;
}

}  // namespace loomauto
