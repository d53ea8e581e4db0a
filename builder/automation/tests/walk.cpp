/*
 * Tests an automation interface by what it says of itself: it follows object properties and list
 * items from the application, keeps one thing of each class, and then writes, calls, misuses,
 * deletes or reopens through these things. open() must come first, since it sets model_ and fills
 * `things`, on which the other walks rest. A newly opened model may have another path, so follow()
 * rewrites the things, and collect() gathers them afresh if that fails. What is found is put into
 * words and compared with the expectations of told.cpp; text(), the saved model without its
 * changing lines, shows whether anything was altered.
 */
#include "builder/automation/tests/walk.h"

#include <QXmlStreamReader>
#include <algorithm>
#include <deque>
#include <fstream>
#include <set>
#include <sstream>

#include "builder/automation/tests/told.h"
#include "builder/modelaccess/testhost/testmodel.h"

namespace loomauto {
namespace {

using automation::Error;
using automation::Refusal;
using automation::Value;
using automation::Values;

constexpr char Application[] = "/Application";

// An absent value gives an empty text. Doubles are written with the stream's six significant
// digits, and reopen() compares them in this form.
std::string textOf(const Value& value) {
    std::ostringstream text;
    if (const bool* truth = value.as<bool>()) text << (*truth ? "true" : "false");
    if (const std::int64_t* whole = value.as<std::int64_t>()) text << *whole;
    if (const double* real = value.as<double>()) text << *real;
    if (const std::string* words = value.as<std::string>()) text << *words;
    if (const Object* object = value.as<Object>()) text << object->path;
    return text.str();
}

std::string join(const std::vector<std::string>& words) {
    std::string text;
    for (const std::string& word : words) text += (text.empty() ? "" : ", ") + word;
    return text;
}

Value sample(const std::string& type) {
    return type == "b" ? Value(true) : type == "s" ? Value("text") : type == "o" ? Value(Object()) : Value(1);
}
Values samples(const Told& member) {
    Values arguments;
    for (const std::string& type : member.arguments) arguments.push_back(sample(type));
    return arguments;
}

// Values to try for a property, the best first. None of them is the one that it has.
Values otherValues(const Told& member, const Value& now) {
    const std::string& type = member.arguments.front();
    if (type == "b") return {!*now.as<bool>()};
    if (type == "d") return {*now.as<double>() + 1.5};
    if (type == "s") return {member.name + " größer 製品 '<&>"};
    // With 1 as the present value this gives 2, 2 and 3; with 5 it gives 6, 1, 2 and 3. Types such
    // as o and v get an empty list, which changeAll() reports as "no value".
    Values values;
    if (type == "i")
        for (const std::int64_t other :
             {*now.as<std::int64_t>() + 1, std::int64_t{1}, std::int64_t{2}, std::int64_t{3}})
            if (!(Value(other) == now)) values.push_back(other);
    return values;
}

// Something of every kind, which the model of everything has but for one.
std::string modelText() {
    std::string text = everything();
    // The mark must occur in the text: insert() throws when find() gave npos. The new source is
    // placed right before it.
    return text.insert(text.find("Dimension 301"),
                       "DataSource 243 \"Cross\" SourceType ExcelCrosstab Source \"cross.xls\"\n");
}

// Whether the id stands in the model's text.
bool hasOwnId(const std::string& path) {
    constexpr std::size_t Longest = 3;
    // The search starts at the second slash, so digits in the path's first part don't count. In
    // "/m7/405" the three digits 405 pass, while "/m7/1234" has four and doesn't. A path without
    // digits there passes too.
    const std::size_t begin = path.find_first_of("0123456789", path.find('/', 1));
    const std::size_t end = path.find_first_not_of("0123456789", begin);
    return begin == path.npos || (path.find("Own") == path.npos && path.find("Reports/") == path.npos &&
                                  std::min(end, path.size()) - begin <= Longest);
}

// Runs one member, whatever it is.
void use(Caller& caller, const Thing& thing, const Told& member, const Values& arguments) {
    if (member.isMethod)
        caller.call(thing.path, member.name, arguments);
    else if (member.canRead)
        caller.read(thing.path, member.name);
    else
        caller.write(thing.path, member.name, arguments.front());
}

}  // namespace

bool Thing::has(const std::string& member) const {
    return std::ranges::any_of(members, [&](const Told& each) { return each.name == member; });
}

// ---- Finding things

void Walk::open() {
    // The stream is a temporary, closed at the end of this statement, so the file is complete
    // before OpenModel reads it.
    std::ofstream(folder_ + "/model.mdl", std::ios::binary) << modelText();
    std::ofstream(folder_ + "/other.csv") << "Day,Product,Price\n20240102,Lined,1\n";
    const std::string before = model_;
    model_ = caller_.call(Application, "OpenModel", {folder_ + "/model.mdl"}).as<Object>()->path;
    if (things.empty() || !follow(before)) collect();
}

void Walk::collect() {
    things = reach(Application);
    for (const std::string& type : OfPackages) things.erase(type);
    for (const std::string& id : PreferredIds) {
        // These replace whatever the search found for their class. describe() sets no owner and no
        // property, so follow() moves their path but never looks for them again.
        const Thing thing = describe(model_ + id);
        things[thing.type] = thing;
    }
}

// The same model has the same ids, but for those that it gave while it was read.
bool Walk::follow(const std::string& before) {
    // The slash after `before` keeps longer names apart: with "/m/1" before, "/m/1/405" is moved
    // and "/m/12/405" isn't.
    const auto moved = [&](const std::string& path) {
        return path.starts_with(before + "/") || path == before ? model_ + path.substr(before.size()) : path;
    };
    try {
        for (auto& [type, thing] : things) {
            thing.owner = moved(thing.owner);
            thing.path = moved(thing.path);
            // Ids from the model's text are the same in the new model, so a moved path is enough
            // for them. The others are looked up again from their owner, unless something still
            // answers at the moved path.
            if (thing.property.empty() || hasOwnId(thing.path) || isThere(thing)) continue;
            const Value again = thing.property == "Item" ? caller_.call(thing.owner, "Item", {1})
                                                         : caller_.read(thing.owner, thing.property);
            thing.path = again.as<Object>()->path;
        }
        return true;
    } catch (const Error&) {  // where it was found isn't there, either
        // Some things may have been moved by now and others not; the callers answer false with
        // collect(), which replaces them all.
        return false;
    }
}

bool Walk::isThere(const Thing& thing) {
    try {
        if (thing.has("Type")) caller_.read(thing.path, "Type");
        return !caller_.introspect(thing.path).isEmpty();
    } catch (const std::exception&) {
        return false;
    }
}

Thing Walk::describe(const std::string& path) {
    Thing thing{.path = path};
    // XML allows a single root, so the elements that introspect() gives are wrapped in one. On
    // malformed text atEnd() becomes true, and the thing keeps what was read up to there.
    QXmlStreamReader xml("<node>" + caller_.introspect(path) + "</node>");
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
        } else if (attribute("name") == "Mirvane.Class") {
            thing.type = attribute("value");
        }
    }
    return thing;
}

std::map<std::string, Thing> Walk::reach(const std::string& path) {
    struct Waiting {
        std::string path, owner, property;
    };
    std::map<std::string, Thing> found;
    std::deque<Waiting> waiting{{path, {}, {}}};
    const auto look = [&](const Value& value, const std::string& owner, const std::string& property) {
        const Object* object = value.as<Object>();
        if (object && object->path != Object().path) waiting.push_back({object->path, owner, property});
    };
    // Lists are looked through even when one of their class was seen: their members may be of other classes.
    std::map<std::string, int> seen;
    // Objects can lead back to each other and visited paths aren't kept, so this limit is what
    // ends the search: the thirteenth thing of a class is still described, but not looked through.
    // It also caps the items taken from one list.
    constexpr int Enough = 12;
    for (; !waiting.empty(); waiting.pop_front()) {
        Thing thing = describe(waiting.front().path);
        thing.owner = waiting.front().owner;
        thing.property = waiting.front().property;
        if (thing.has("Count")) thing.count = *caller_.read(thing.path, "Count").as<std::int64_t>();
        // A list with items takes the place of an empty one found earlier, so that Item has
        // something to give. For classes that aren't lists both counts are 0 and the first one
        // stays.
        if (!found.contains(thing.type) || (found[thing.type].count == 0 && thing.count != 0))
            found[thing.type] = thing;
        if (++seen[thing.type] > Enough) continue;
        for (const Told& member : thing.members) {
            if (member.isMethod || !member.canRead || member.arguments.front() != "o") continue;
            try {
                look(caller_.read(thing.path, member.name), thing.path, member.name);
            } catch (const Error&) {  // it has none
            }
        }
        for (int i = 1; i <= std::min<std::int64_t>(thing.count, Enough); ++i)
            look(caller_.call(thing.path, "Item", {i}), thing.path, "Item");
    }
    return found;
}

// The model's text, but for what each saving writes anew.
std::vector<std::string> Walk::text() {
    const std::string path = folder_ + "/text.mdl";
    caller_.call(model_, "SaveAs", {path});
    std::vector<std::string> lines;
    std::ifstream file(path, std::ios::binary);
    for (std::string line; std::getline(file, line);)
        if (line.find("ModelStamp") == line.npos && line.find("Encrypted") == line.npos) lines.push_back(line);
    return lines;
}

// What all properties say, but objects that can't be written: reading these may make something.
std::map<std::string, Value> Walk::plainValues(const Thing& thing) {
    std::map<std::string, Value> values = caller_.readAll(thing.path);
    for (const Told& member : thing.members)
        if (member.canRead && member.canWrite && member.arguments.front() == "o")
            values[member.name] = caller_.read(thing.path, member.name);
    return values;
}

// ---- Properties

Values Walk::valuesFor(const Thing& thing, const Told& member, const Value& told) {
    if (told.isAbsent()) return otherValues(member, caller_.read(thing.path, member.name));
    Values values(1, told);
    // An id such as "/409" becomes a path in the model that is open now; model_ can change with
    // every open().
    if (const Object* object = told.as<Object>()) values.front() = Object{.path = model_ + object->path};
    return values;
}

// How the member differs from the rule, in the words of told.h.
std::string Walk::change(const Thing& thing, const Told& member, const Value& value) {
    std::vector<std::string> words;
    const std::vector<std::string> unchanged = text();
    const std::map<std::string, Value> before = plainValues(thing);
    try {
        caller_.write(thing.path, member.name, value);
        if (!(caller_.read(thing.path, member.name) == value)) words.push_back("ignored");
        if (text() != unchanged) words.push_back("at once");
        for (const auto& [name, now] : plainValues(thing))
            if (name != member.name && name != "Time" && before.contains(name) && !(now == before.at(name)))
                words.push_back("with " + name);
        caller_.call(thing.path, "Update", {});
        // Dropped and refused are the only words with a colon, and nothing that can fail follows a
        // drop, so at most one of them occurs, and it comes last. changeAll() relies on this when
        // it cuts at the first colon.
        if (const Value now = caller_.read(thing.path, member.name); !(now == value))
            words.push_back("dropped: now " + textOf(now));
        else if (text() == unchanged)
            words.push_back("not in text");
    } catch (const Error& error) {
        // Words gathered before the error stay: a write that changed RegularWeight and then failed
        // in Update gives "with RegularWeight, refused".
        words.push_back("refused: " + error.text);
    }
    return join(words);
}

std::vector<std::string> Walk::changeAll() {
    std::vector<std::string> wrong;
    // Goes over a copy, since open() may replace `things` through collect(). Paths are taken from
    // things.at(type), because those in the copy may belong to an older model.
    for (const auto& [type, first] : std::map(things)) {
        if (!first.has("Update")) continue;
        for (const Told& member : first.members) {
            if (!member.canRead || !member.canWrite) continue;
            const auto told = differences().find(type + "." + member.name);
            const Differs expected = told == differences().end() ? Differs() : told->second;
            std::string found = "no value";
            // This list is made once, with the model_ of that moment. A told object is alone in
            // its list, so its path isn't used again after open().
            for (const Value& value : valuesFor(things.at(type), member, expected.value)) {
                found = change(things.at(type), member, value);
                if (found.find("refused") == found.npos) break;
                // After a refusal the model may be half changed, so the next value or member
                // starts from a new one. An accepted change stays in the model for the members
                // after it.
                open();
            }
            if (found.substr(0, found.find(": ")) != expected.how)
                wrong.push_back(type + "." + member.name + ": " + found);
        }
    }
    return wrong;
}

std::vector<std::string> Walk::reopen() {
    std::map<std::string, std::map<std::string, Value>> before;
    const std::string path = folder_ + "/text.mdl", old = model_;
    caller_.call(model_, "SaveAs", {path});
    for (const auto& [type, thing] : things)
        if (thing.path.find("/Own") == thing.path.npos) before[type] = plainValues(thing);
    model_ = caller_.call(Application, "OpenModel", {path}).as<Object>()->path;
    if (!follow(old)) collect();
    // Only the last part of an object's path is compared, as the two models may have different
    // paths: "/m/1/409" and "/m/2/409" both become "/409".
    const auto id = [](const Value& value) {
        const std::string text = textOf(value);
        return value.as<Object>() ? text.substr(text.rfind('/')) : text;
    };
    std::vector<std::string> wrong;
    // Not const, because values[name] adds an absent value for a property that wasn't seen before;
    // it is then reported if it now says something.
    for (auto& [type, values] : before)
        for (const auto& [name, now] : plainValues(things.at(type)))
            if (id(now) != id(values[name]) && !notInText(type + "." + name))
                wrong.push_back(type + "." + name + ": " + textOf(values[name]) + " became " + textOf(now));
    return wrong;
}

// ---- Methods

// Calls a method with objects until it takes them. Gives why it never did.
std::string Walk::callWith(const Thing& thing, const Told& member, Values& arguments, std::size_t place) {
    while (place < arguments.size() && member.arguments[place] != "o") ++place;
    try {
        if (place == arguments.size()) return caller_.call(thing.path, member.name, arguments), std::string();
    } catch (const Error& error) {
        return "E" + std::to_string(error.number) + " " + error.text;
    } catch (const Refusal& refusal) {
        return refusal.text;
    }
    std::string fault;
    std::vector<std::string> types{"lwMeasure", "lwDimension", "lwLevel", "lwColumn", "lwUserClass"};  // most methods
    for (const auto& [type, other] : things) types.push_back(type);
    for (const std::string& type : types) {
        if (!things.contains(type)) continue;
        arguments[place] = Object{.path = things.at(type).path};
        // Each object place is tried anew for every choice of the places before it, until one
        // combination is taken. `arguments` is shared by all levels, and a deeper call overwrites
        // only places after this one.
        const std::string found = callWith(thing, member, arguments, place + 1);
        if (found.empty()) return found;
        // The first fault is kept until one comes that doesn't begin with E3: E300 gives way to
        // E299, but E299 not to a later E306. So an expected 299 isn't hidden by the objects that
        // are tried after it.
        if (fault.empty() || !found.starts_with("E3")) fault = found;
    }
    return fault;
}

std::string Walk::callOne(const Thing& thing, const Told& member) {
    auto told = calledMethods().find(thing.type + "." + member.name);
    if (told == calledMethods().end()) told = calledMethods().find(member.name);
    const Called called = told == calledMethods().end() ? Called() : told->second;
    Values arguments = called.arguments.empty() ? samples(member) : called.arguments;
    for (Value& argument : arguments)
        if (const Object* object = argument.as<Object>(); object && object->path != Object().path)
            argument = Object{.path = model_ + object->path};
    // Starting at the end skips the search for objects, so told arguments are tried exactly once.
    std::string fault = callWith(thing, member, arguments, called.arguments.empty() ? 0 : arguments.size());
    if (called.error == 0) return fault;
    // A call that succeeded has an empty fault and is reported here, since an error was expected.
    return fault.starts_with("E" + std::to_string(called.error)) ? std::string() : "not refused: " + fault;
}

std::vector<std::string> Walk::callAll() {
    std::vector<std::string> wrong;
    for (const auto& [type, first] : std::map(things))
        for (const Told& member : first.members) {
            if (!member.isMethod) continue;
            if (const std::string fault = callOne(things.at(type), member); !fault.empty())
                wrong.push_back(type + "." + member.name + ": " + fault);
            // The method may have changed or deleted anything, so the next one starts anew, unless
            // a derived class does otherwise.
            refresh();
        }
    return wrong;
}

std::vector<std::string> Walk::refuseAll() {
    std::vector<std::string> wrong;
    for (const auto& [type, thing] : things) {
        const std::vector<std::string> unchanged = text();
        for (const Told& member : thing.members)
            for (std::size_t place = 0; place < member.arguments.size(); ++place) {
                const std::string& told = member.arguments[place];
                if (told == "v" || (!member.isMethod && !member.canWrite)) continue;
                Values arguments = samples(member);
                // One place at a time is wrong, the rest hold samples. An object place gets the
                // application, a text place a number, and any other place a text.
                arguments[place] = told == "o"   ? Value(Object{.path = Application})
                                   : told == "s" ? Value(1)
                                                 : Value("one");
                const std::string name = type + "." + member.name;
                try {
                    if (member.isMethod)
                        caller_.call(thing.path, member.name, arguments);
                    else
                        caller_.write(thing.path, member.name, arguments.front());
                    if (!takesAnyObject(name)) wrong.push_back(name + " takes " + textOf(arguments[place]));
                } catch (const Refusal& refusal) {
                    if (refusal.fault != automation::Fault::WrongArguments) wrong.push_back(name + ": " + refusal.text);
                } catch (const Error& error) {
                    if (error.number != 300 && error.number != 306 && error.number != 314)
                        wrong.push_back(name + ": " + error.text);
                }
            }
        if (text() != unchanged) wrong.push_back(type + " changed");
    }
    return wrong;
}

// ---- What is gone

void Walk::expectGone(const Thing& thing, std::vector<std::string>& wrong) {
    static const std::set<std::string> closed{"Application", "Parent", "Type", "Close"};
    for (const Told& member : thing.members) {
        const bool ofList = thing.has("Count") && thing.path.find("/Own") == thing.path.npos;
        const bool lives =
            thing.type == "lwModel" ? closed.contains(member.name) : ofList && member.name == "Application";
        int number = 0;
        try {
            use(caller_, thing, member, samples(member));
        } catch (const Error& error) {
            number = error.number;
        }
        // For a list outside "/Own", Application must still answer, which counts as 0, while Count
        // gives 299 and Item 300. Of a closed lwModel the four names above answer, and its other
        // members give 300.
        const int expected = lives ? 0 : ofList && member.name == "Count" ? 299 : 300;
        if (number != expected)
            wrong.push_back(thing.type + "." + member.name + " of what is gone: " + std::to_string(number));
    }
}

std::vector<std::string> Walk::deleteAll() {
    std::vector<std::string> wrong;
    for (const auto& [type, first] : std::map(things)) {
        if (!first.has("Delete")) continue;
        const Thing thing = things.at(type);
        try {
            caller_.call(thing.path, "Delete", {});
            expectGone(thing, wrong);
            // Brings the deleted thing back, so the next class is deleted from a whole model.
            open();
        } catch (const Error& error) {
            if (type != "lwDateDrillDown") wrong.push_back(type + ": " + error.text);  // the only one
        }
    }
    // This has to come last: the model is closed from here on, and another walk needs open()
    // first.
    caller_.call(model_, "Close", {});
    for (const auto& [type, thing] : things)
        if (!thing.path.starts_with(Application)) expectGone(thing, wrong);
    return wrong;
}

}  // namespace loomauto
