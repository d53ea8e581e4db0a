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

// The rule: what is written reads back at once and changes no other property. It enters the model with Update, and not
// before. This is how members differ from it; those without a value take any.
struct Differs {
    const char* how = "";
    Value value{};
};
Value object(const char* id) {
    return Object{.path = id};  // the model's path is put before
}
const std::map<std::string, Differs> Told{
    {"lwAssociation.Name", {"ignored, dropped"}},  // it is the column's
    {"lwAssociation.Context", {"", object("/405")}},
    {"lwCalculationDefinition.Description", {"not in text"}},
    {"lwCalculationDefinition.ExpressionText", {"", R"(max ( Catset ( "Some" ) ))"}},
    {"lwCategory.Code", {"with Name"}},
    {"lwCategory.Label", {"with Name"}},
    {"lwCategory.Name", {"with Label"}},
    {"lwCategory.Format", {"dropped"}},  // only calculated ones use it
    {"lwCategory.FormatDecimals", {"dropped"}},
    {"lwCategory.ExpressionText", {"", R"("Works" * 2)"}},
    {"lwCategory.Partition", {"refused"}},  // nothing lies below it
    {"lwCategorySet.Description", {"not in text"}},
    {"lwCategorySet.Label", {"with Name"}},
    {"lwCategorySet.Name", {"with Label"}},
    {"lwDateDimension.LatestDate", {"", 20251231}},
    {"lwDateDimension.CurrentPeriod", {"refused", object("/313")}},  // the data set it
    {"lwDateDrillDown.IsPrimary", {"refused"}},                      // one always is
    {"lwDateDrillDown.ConvergenceLevel", {"refused", object("/309")}},
    {"lwDateDrillDown.WeekAdd", {"dropped"}},  // its levels aren't lunar
    {"lwDateDrillDown.Lunar", {"dropped"}},
    {"lwDateDrillDown.WeekStart", {"", 4}},
    {"lwDateDrillDown.YearStartDay", {"", 20240201}},
    {"lwDateLevel.DateFormat", {"", "MM"}},
    {"lwDateLevel.HasSubdimension", {"refused"}},                   // it follows from its categories
    {"lwDrillDown.ConvergenceLevel", {"refused", object("/407")}},  // only below both paths
    {"lwLevel.HasSubdimension", {"refused"}},
    {"lwMeasure.IsFolder", {"at once"}},
    {"lwMeasure.ExpressionText", {"at once, with MeasureType", R"("Cost" * 2)"}},
    {"lwMeasure.RegularWeight", {"with ActivityMeasure, refused", "Cost"}},  // it has other weights
    {"lwMeasure.ActivityMeasure", {"with RegularWeight, refused", object("/505")}},
    {"lwMeasure.CategoryCountLevel", {"with ExpressionText, with MeasureType, with RegularRollup", object("/409")}},
    {"lwMeasure.RollupTiming", {"dropped"}},  // it isn't calculated
    {"lwMeasure.TimeStateWeight", {"", "Revenue"}},
    {"lwMeasure.DuplicateWeight", {"", "Revenue"}},
    {"lwSpecialCategory.Code", {"with Name"}},
    {"lwSpecialCategory.Label", {"with Name"}},
    {"lwSpecialCategory.Name", {"with Label"}},
    {"lwSpecialCategory.Format", {"dropped"}},
    {"lwSpecialCategory.ExpressionText", {"refused", R"("Jan" * 2)"}},  // it has members
    {"lwSpecialCategory.ToDateLevel", {"", "Year"}},
    {"lwSpecialCategory.TargetLevel", {"", "Year"}},
    {"lwSpecialCategory.ContextLevel", {"refused", "Year"}},
};
const std::set<std::string> TakesAnyObject{"Application.OpenSuspendedModel", "Application.RemoveSuspendedModel"};
// What a closed model still does.
const std::set<std::string> Closed{"Application", "Parent", "Type", "Close"};
// Objects whose settings can all be changed.
const std::vector<std::string> Preferred{"/511", "/321", "/359", "/363", "/425"};

std::string join(const std::vector<std::string>& words) {
    std::string text;
    for (const std::string& word : words) text += (text.empty() ? "" : ", ") + word;
    return text;
}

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

// Models are saved often here.
struct InMemory {
    InMemory() { ::setenv("TMPDIR", "/dev/shm", 0); }
};

struct Walk : testing::Test, InMemory {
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

    // How the member differs from the rule, in the words of the table.
    std::string change(const Thing& thing, const loomauto::Told& member, const Value& value) {
        std::vector<std::string> words;
        const std::vector<std::string> unchanged = text();
        const std::map<std::string, Value> before = plainValues(caller, thing);
        try {
            caller.write(thing.path, member.name, value);
            if (!(caller.read(thing.path, member.name) == value)) words.push_back("ignored");
            if (!difference(text(), unchanged).empty()) words.push_back("at once");
            for (const auto& [name, now] : plainValues(caller, thing))
                if (name != member.name && name != "Time" && !(now == before.at(name))) words.push_back("with " + name);
            caller.call(thing.path, "Update", {});
            if (const Value now = caller.read(thing.path, member.name); !(now == value))
                words.push_back("dropped: now " + testing::PrintToString(now));
            else if (difference(text(), unchanged).empty())
                words.push_back("not in text");
        } catch (const Error& error) {
            words.push_back("refused: " + error.text);
        }
        return join(words);
    }

    Values valuesFor(const Differs& expected, const loomauto::Told& member, const Thing& thing) {
        if (expected.value.isAbsent()) return otherValues(member, caller.read(thing.path, member.name));
        Values values(1, expected.value);
        if (const Object* object = expected.value.as<Object>()) values.front() = Object{.path = model + object->path};
        return values;
    }

    platform::SettingsFolder folder;
    ScriptedPackages packages;
    Session session{&packages};
    LocalCaller caller{session};
    std::string model;
    std::map<std::string, Thing> things;
};

TEST_F(Walk, ReachesEachClass) {
    const std::set<std::string> apart{"lwSuspendedModel", "lwName", "lwNames", "lwAttribute", "lwAttributes"};
    for (const ClassOf type : allClasses())
        if (!apart.contains(type().name())) {
            EXPECT_TRUE(things.contains(type().name())) << type().name();
        }
}

TEST_F(Walk, PropertiesWaitForUpdate) {
    const std::map<std::string, Thing> all = things;
    for (const auto& [type, thing] : all) {
        if (std::ranges::none_of(thing.members, [](const auto& member) { return member.name == "Update"; })) continue;
        for (const auto& member : thing.members) {
            if (!member.canRead || !member.canWrite) continue;
            const auto told = Told.find(type + "." + member.name);
            const Differs expected = told == Told.end() ? Differs() : told->second;
            std::string found = "no value";
            for (Value value : valuesFor(expected, member, things.at(type))) {
                found = change(things.at(type), member, value);
                if (found.find("refused") == found.npos) break;
                open();
            }
            EXPECT_EQ(found.substr(0, found.find(": ")), expected.how) << type << "." << member.name << ": " << found;
        }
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
        try {
            caller.call(deleted.path, "Delete", {});
        } catch (const Error& error) {
            EXPECT_EQ(type, "lwDateDrillDown") << error.text;  // the only one
            continue;
        }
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
