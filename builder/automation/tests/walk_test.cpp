// Everything that introspection tells works as told, for each class and member. Nothing here knows a single member but
// the tables of what differs.
#include <gmock/gmock.h>

#include <fstream>
#include <sstream>

#include "builder/automation/classes.h"
#include "builder/automation/tests/walk.h"
#include "builder/modelaccess/testhost/scriptedpackages.h"
#include "builder/modelaccess/testhost/testmodel.h"

namespace loomauto {
namespace {

using automation::Error;
using automation::Refusal;
using automation::Value;
using automation::Values;

constexpr char Application[] = "/Application";

// What differs from the rule, told for each member.
struct Differs {
    Values values{};               // to try in place of any others
    bool actsAtOnce = false;       // without an Update
    bool alone = true;             // false: the model refuses it, or drops it, until another setting fits
    std::set<std::string> with{};  // other properties that follow from it
};
const std::map<std::string, Differs> Told{
    {"lwMeasure.IsFolder", {.actsAtOnce = true, .with = {"ChildMeasures"}}},
    {"lwMeasure.ExpressionText", {.values = {R"("Cost" * 2)"}, .actsAtOnce = true, .with = {"MeasureType"}}},
    {"lwMeasure.RegularWeight", {.alone = false, .with = {"ActivityMeasure"}}},
    {"lwMeasure.ActivityMeasure", {.alone = false, .with = {"RegularWeight"}}},
    {"lwMeasure.RollupTiming", {.alone = false}},
    {"lwMeasure.TimeStateWeight", {.values = {"Revenue"}}},
    {"lwMeasure.DuplicateWeight", {.values = {"Revenue"}}},
};
const std::set<std::string> TakesAnyObject{"Application.OpenSuspendedModel", "Application.RemoveSuspendedModel"};
// What a closed model still does.
const std::set<std::string> Closed{"Application", "Parent", "Type", "Close"};
// Objects whose settings can all be changed.
const std::vector<std::string> Preferred{"/511"};

Value sample(const std::string& type) {
    return type == "b" ? Value(true) : type == "s" ? Value("text") : type == "o" ? Value(Object()) : Value(1);
}

// The lines that only one of them has.
std::vector<std::string> difference(std::vector<std::string> a, std::vector<std::string> b) {
    std::ranges::sort(a);
    std::ranges::sort(b);
    std::vector<std::string> lines;
    std::ranges::set_symmetric_difference(a, b, std::back_inserter(lines));
    return lines;
}

struct Walk : testing::Test {
    Walk() { open(); }
    void open() {
        std::ofstream(folder.file("model.mdl"), std::ios::binary) << everything();
        model = caller.call(Application, "OpenModel", {folder.file("model.mdl")}).as<Object>()->path;
        things = reach(caller, Application, Preferred);
    }
    // The model's text, but for what each saving writes anew.
    std::vector<std::string> text() {
        const std::string path = folder.file("text.mdl");
        caller.call(model, "SaveAs", {path});
        std::vector<std::string> lines;
        std::ifstream file(path, std::ios::binary);
        for (std::string line; std::getline(file, line);)
            if (line.find("ModelStamp") == line.npos && line.find("Encrypted") == line.npos) lines.push_back(line);
        return lines;
    }

    void change(const Thing thing, const loomauto::Told member) {
        SCOPED_TRACE(thing.type + "." + member.name);
        const auto told = Told.find(thing.type + "." + member.name);
        const Differs differs = told == Told.end() ? Differs() : told->second;
        const std::vector<std::string> unchanged = text();
        const std::map<std::string, Value> before = plainValues(caller, thing);
        const Value old = before.at(member.name);
        std::string refusals;
        for (const Value& value :
             differs.values.empty() ? otherValues(member.arguments.front(), old, things) : differs.values) {
            try {
                caller.write(thing.path, member.name, value);
                EXPECT_EQ(caller.read(thing.path, member.name), value);
                if (!differs.actsAtOnce) {
                    EXPECT_THAT(difference(text(), unchanged), testing::IsEmpty());
                }
                for (const auto& [name, now] : plainValues(caller, thing)) {
                    const bool follows = name == member.name || name == "Time" || differs.with.contains(name);
                    EXPECT_TRUE(follows || now == before.at(name)) << "changed " << name;
                }
                if (!differs.actsAtOnce) caller.call(thing.path, "Update", {});
                EXPECT_EQ(caller.read(thing.path, member.name) == value, differs.alone);
                EXPECT_EQ(difference(text(), unchanged).empty(), !differs.alone);
                return;
            } catch (const Error& error) {
                refusals += error.text + "\n";
            }
            try {
                caller.write(thing.path, member.name, old);
            } catch (const Error&) {  // it can't be none again
                return open();
            }
        }
        EXPECT_FALSE(differs.alone) << refusals;
    }

    platform::SettingsFolder folder;
    ScriptedPackages packages;
    Session session{&packages};
    LocalCaller caller{session};
    std::string model;
    std::map<std::string, Thing> things;
};

TEST_F(Walk, ReachesEachClass) {
    const std::set<std::string> apart{"lwSuspendedModel", "lwName", "lwNames"};
    for (const ClassOf type : allClasses())
        if (!apart.contains(type().name())) {
            EXPECT_TRUE(things.contains(type().name())) << type().name();
        }
}

// What is written reads back at once and changes nothing else. It is in the model after Update, and not before.
TEST_F(Walk, PropertiesWaitForUpdate) {
    const std::map<std::string, Thing> all = things;
    for (const auto& [type, thing] : all) {
        if (std::ranges::none_of(thing.members, [](const auto& member) { return member.name == "Update"; })) continue;
        for (const auto& member : thing.members)
            if (member.canRead && member.canWrite) change(things.at(type), member);
    }
}

// Whatever a member gets that it doesn't take, it says so and changes nothing.
TEST_F(Walk, WrongArgumentsChangeNothing) {
    const Value noObjectOfIts = Object{.path = Application};
    for (const auto& [type, thing] : things) {
        const std::vector<std::string> unchanged = text();
        for (const auto& member : thing.members) {
            SCOPED_TRACE(type + "." + member.name);
            for (std::size_t wrong = 0; wrong < member.arguments.size(); ++wrong) {
                const std::string& told = member.arguments[wrong];
                if (told == "v" || (!member.isMethod && !member.canWrite)) continue;
                Values arguments;
                for (const std::string& each : member.arguments) arguments.push_back(sample(each));
                arguments[wrong] = told == "o" ? noObjectOfIts : told == "s" ? Value(1) : Value("one");
                try {
                    if (member.isMethod)
                        caller.call(thing.path, member.name, arguments);
                    else
                        caller.write(thing.path, member.name, arguments.front());
                    EXPECT_TRUE(TakesAnyObject.contains(type + "." + member.name));
                } catch (const Refusal& refusal) {
                    EXPECT_EQ(refusal.fault, automation::Fault::WrongArguments) << refusal.text;
                } catch (const Error& error) {
                    EXPECT_THAT(error.number, testing::AnyOf(300, 306)) << error.text;
                }
            }
        }
        EXPECT_THAT(difference(text(), unchanged), testing::IsEmpty()) << type;
    }
}

// Objects that are no more say so, whatever is asked of them.
TEST_F(Walk, DeletedObjectsAreGone) {
    std::map<std::string, Thing> all = things;
    const auto expectGone = [&](const Thing& thing, const auto& lives) {
        for (const auto& member : thing.members) {
            SCOPED_TRACE(thing.type + "." + member.name);
            Values arguments;
            for (const std::string& each : member.arguments) arguments.push_back(sample(each));
            try {
                if (member.isMethod)
                    caller.call(thing.path, member.name, arguments);
                else if (member.canRead)
                    caller.read(thing.path, member.name);
                else
                    caller.write(thing.path, member.name, arguments.front());
                EXPECT_TRUE(lives(member.name));
            } catch (const Error& error) {
                const bool counts = member.name == "Count" && thing.path.find("Own") == thing.path.npos;
                EXPECT_EQ(error.number, counts ? 299 : 300) << error.text;
            }
        }
    };
    for (const auto& [type, thing] : all) {
        if (std::ranges::none_of(thing.members, [](const auto& member) { return member.name == "Delete"; })) continue;
        open();
        const Thing deleted = things.at(type);
        caller.call(deleted.path, "Delete", {});
        expectGone(deleted, [](const std::string&) { return false; });
    }
    all = things;
    caller.call(model, "Close", {});
    for (const auto& [type, thing] : all) {
        if (thing.path.starts_with(Application)) continue;
        const bool isList =
            std::ranges::any_of(thing.members, [](const auto& member) { return member.name == "Count"; });
        expectGone(thing, [&](const std::string& name) {
            return type == "lwModel" ? Closed.contains(name) : isList && name == "Application";
        });
    }
}

}  // namespace
}  // namespace loomauto
