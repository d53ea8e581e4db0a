// Everything that introspection tells works as told, for each class and member. Nothing here knows a single member but
// the tables of what differs.
#include <gmock/gmock.h>

#include <fstream>
#include <sstream>

#include "builder/automation/classes.h"
#include "builder/automation/packages.h"
#include "builder/automation/tests/told.h"
#include "builder/modelaccess/testhost/scriptedpackages.h"
#include "builder/modelaccess/testhost/testmodel.h"
#include "builder/modelaccess/tests/directory.h"

namespace loomauto {
namespace {

using automation::Error;
using automation::Refusal;
using automation::Value;
using automation::Values;

constexpr char Application[] = "/Application";

const std::set<std::string> TakesAnyObject{
    "Application.OpenSuspendedModel", "Application.RemoveSuspendedModel", "lwCubeUsers.Add",
    "lwCubeGroup.GroupDimension",     "lwCubeGroup.GroupLevel",           "lwCubeGroup.SummaryLevel",
    "lwCubeGroup.DetailLevel"};
// What a closed model still does.
const std::set<std::string> Closed{"Application", "Parent", "Type", "Close"};
constexpr const char* OfPackages[] = {"lwAttribute",        "lwAttributes", "lwBIFramewellQuery", "lwBIFramewellSource",
                                      "lwFramewellQueries", "lwFilter",     "lwFilters"};
// Objects whose settings can all be changed.
const std::vector<std::string> Preferred{"/235", "/321", "/359", "/363", "/425", "/445", "/511", "/803"};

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

// Something of every kind, which the model of everything has but for one.
std::string modelText() {
    std::string text = everything();
    return text.insert(text.find("Dimension 301"),
                       "DataSource 243 \"Cross\" SourceType ExcelCrosstab Source \"cross.xls\"\n");
}

struct Walk : testing::Test, InMemory {
    void SetUp() override { open(); }
    virtual void open() {
        std::ofstream(folder.file("model.mdl"), std::ios::binary) << modelText();
        std::ofstream(folder.file("other.csv")) << "Day,Product,Price\n20240102,Dome,1\n";
        model = caller.call(Application, "OpenModel", {folder.file("model.mdl")}).as<Object>()->path;
        things = reach(caller, Application);
        // Without its database a package loses its queries as soon as the model is saved.
        for (const char* type : OfPackages) things.erase(type);
        for (const std::string& id : Preferred) {
            const Thing thing = describe(caller, model + id);
            things[thing.type] = thing;
        }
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

    void changeAll() {
        const std::map<std::string, Thing> all = things;
        for (const auto& [type, thing] : all) {
            if (std::ranges::none_of(thing.members, [](const auto& member) { return member.name == "Update"; }))
                continue;
            for (const auto& member : thing.members) {
                if (!member.canRead || !member.canWrite) continue;
                const auto told = differences().find(type + "." + member.name);
                const Differs expected = told == differences().end() ? Differs() : told->second;
                std::string found = "no value";
                for (const Value& value : valuesFor(expected, member, things.at(type))) {
                    found = change(things.at(type), member, value);
                    if (found.find("refused") == found.npos) break;
                    open();
                }
                EXPECT_EQ(found.substr(0, found.find(": ")), expected.how)
                    << type << "." << member.name << ": " << found;
            }
        }
    }

    platform::SettingsFolder folder;
    ScriptedPackages packages;
    Session session{&packages};
    LocalCaller caller{session};
    std::string model;
    std::map<std::string, Thing> things;
};

// A package that works, with a query and a filter.
struct PackageWalk : Walk {
    void SetUp() override {
        makeDirectory();
        packages.useDatabase(folder.file("shop.db"));
        open();
    }
    void open() override {
        model = caller.call(Application, "NewModel", {}).as<Object>()->path;
        caller.call(model, "Login", {"ann", UserPassword, ""});
        Edit<LwDataSource> edit = session.model().newSource(SourceType::Package);
        edit->name = "Package";
        edit->packageModel = "Shop";
        edit->package = "Sales";
        const LwDataSource package = edit.update();
        PackageBrowser browser(package);
        browser.design();
        for (MeasureCandidate& measure : browser.measures()) toggle(measure);
        choose(browser.dimensions()[0], Choice::Included);
        browser.apply();
        things.clear();
        for (const auto& [type, thing] : reach(caller, Application))
            if (std::ranges::find(OfPackages, type) != std::end(OfPackages)) things[type] = thing;
        const std::string filters = things.at("lwBIFramewellQuery").path + "/Filters";
        const std::string filter = caller.call(filters, "Add", {}).as<Object>()->path;
        caller.write(filter, "Name", "Tents");
        caller.write(filter, "ExpressionText", "line = 'Tents'");
        caller.call(filter, "Update", {});
        things["lwFilter"] = describe(caller, filter);
        const std::string folder =
            caller.call(things.at("lwBIFramewellSource").path, "RootFolder", {0}).as<Object>()->path;
        things["lwFolder"] = describe(caller, folder);
    }
};

TEST_F(PackageWalk, PropertiesWaitForUpdate) {
    changeAll();
}

TEST_F(Walk, ReachesEachClass) {
    const std::set<std::string> apart{"lwSuspendedModel", "lwName", "lwNames", "lwFolder", "lwFolders"};
    for (const ClassOf type : allClasses()) {
        const std::string& name = type().name();
        if (apart.contains(name) || std::ranges::find(OfPackages, name) != std::end(OfPackages)) continue;
        EXPECT_TRUE(things.contains(name)) << name;
    }
}

TEST_F(Walk, PropertiesWaitForUpdate) {
    changeAll();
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
                    EXPECT_THAT(error.number, testing::AnyOf(300, 306, 314)) << error.text;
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
