// The open model: its settings, its file, and the runs from rows to cubes.
#include "builder/automation/calendars.h"
#include "builder/automation/items.h"
#include "builder/automation/names.h"
#include "builder/language/messages.h"
#include "builder/language/preferences.h"
#include "builder/modelaccess/directoryclasses.h"
#include "builder/modelaccess/runs.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace loomauto {
namespace {

// ---- Its file. Nothing is told of one that isn't there yet.

Members fileFact(const char* name, std::string (*fact)(const ModelFile&)) {
    // The file is asked for at each read, so the answers follow a save under another name. Without
    // a path the answer is empty text for all facts, even for Size, which would otherwise read
    // "0".
    return reads(name, [fact](const LwModel& model) {
        const ModelFile file = model.file();
        return file.path.empty() ? std::string() : fact(file);
    });
}

Members file() {
    Members rows;
    join(rows, fileFact("FullName", [](const ModelFile& file) { return file.path; }));
    join(rows, fileFact("Path", [](const ModelFile& file) { return platform::splitPath(file.path).folder; }));
    join(rows, fileFact("FileName", [](const ModelFile& file) {
             const platform::PathParts parts = platform::splitPath(file.path);
             return parts.name + parts.extension;
         }));
    join(rows, fileFact("Time", [](const ModelFile& file) { return file.modified; }));
    join(rows, fileFact("Size", [](const ModelFile& file) { return std::to_string(file.size); }));
    join(rows, fileFact("ModelType", [](const ModelFile& file) { return file.format; }));
    return rows;
}

LwModel modelOf(const Object& self) {
    return handleOf<LwModel>(self);
}
document::Document& documentOf(const Object& self) {
    (void)modelOf(self);  // it must be open
    return sessionOf(self).document();
}

void save(const Object& self) {
    document::Document& document = documentOf(self);
    // A model that was never given a file has no path to save to, and callers must use SaveAs
    // first.
    if (document.path().empty()) throw Trouble(Problem::NoFileName, "Save");
    document.save();
}

// Without a folder from the root on, it lies below that for models.
void saveAs(const Object& self, const std::string& name) {
    // A name such as "/models/sales" is used as it stands. With "/data" as the folder in the
    // preferences, "sales" becomes "/data/sales"; only here are blanks trimmed from both parts.
    std::string path = name;
    if (!path.starts_with('/')) {
        std::string folder;
        // The key of the entry is itself looked up as a text by its message id. `folder` starts
        // empty and is filled by this call.
        language::GetMainPreferences().LoadEntry(language::LoadStringT(MessageId::KeyModelSaveDirectory), folder);
        path = platform::joinPath(platform::trim(folder), platform::trim(name));
    }
    documentOf(self).save(path);
}

void close(const Object& self) {
    Session& session = sessionOf(self);
    // An object that stands for a model other than the current one closes nothing, and no failure
    // is told.
    if (self == session.currentModel()) session.close();
}

// ---- Runs

void createCubes(const Object& self) {
    // Taken before the build begins, so a model that is gone fails here and not inside the run.
    // The lambda holds it by reference and therefore has to run before this function returns.
    const LwModel model = modelOf(self);
    sessionOf(self).build([&] { return buildCubes(model); });
}

// `rows` goes along on both ways. Only the way with cubes runs inside the session's build(); the
// other generates categories directly and makes no cubes.
void testBuild(const Object& self, std::uint32_t rows, bool cubes) {
    const LwModel model = modelOf(self);
    if (cubes)
        sessionOf(self).build([&] { return buildCubes(model, {.rows = rows}); });
    else
        generateCategories(model, {.rows = rows});
}

// The check runs once, in this call. Its texts are copied into the lambda, which so doesn't depend
// on anything local here, and reading the list again doesn't repeat the check.
Object checkModel(const Object& self) {
    std::vector<std::string> found;
    for (const CheckLine& line : modelaccess::checkModel(modelOf(self))) found.push_back(line.text);
    return namesOf(
        self, [found] { return found; }, false);
}

// Functions that need the session, such as createCubes, take the object itself; those that work on
// the model alone take its handle. calls() accepts both, so a run that has to go through build()
// must be of the first form.
Members runs() {
    Members rows;
    join(rows, calls("CreateMDCFiles", createCubes));
    join(rows, calls("GenerateCategories", [](const LwModel& model) { generateCategories(model); }));
    join(rows, calls("TestBuild", testBuild));
    join(rows, calls("DoAutoDesign", designModel));
    join(rows, calls("LoadCurrencyTable", loadCurrencyRates));
    join(rows, calls("ResetPartitions", resetPartitions));
    join(rows, calls("CheckLocalDimvaults", checkCubeFiles));
    join(rows, calls("CheckModel", checkModel));
    join(rows,
         calls("CleanHouse", [](const LwModel& model, std::uint32_t date) { cleanHouse(model, {.date = date}); }));
    return rows;
}

// ---- The security directory

void logIn(const LwModel& model, const std::string& login, const std::string& password, const std::string& userClass) {
    // The order changes on the way: the user class comes second in what logOn gets, and the
    // password last. Login and class are both plain strings, so swapping them would still compile.
    logOn(model, {login, userClass, ClearText(password)});
}

Object namespaces(const Object& self) {
    // Holds a reference to the application and asks it for the namespaces when the lambda is
    // called, unlike checkModel, which hands over finished texts. documentOf() makes this fail at
    // once if the model isn't open.
    return namesOf(self, [&application = documentOf(self).application()] { return application.namespaces(); });
}

}  // namespace

const Class& classes::model() {
    // item() brings a Parent that asks the handle for what lies above it. The model has its own in
    // the second group, which gives the session's root object instead.
    static const Class made{
        "lwModel",
        1,
        {item(), file(), runs()},
        {
            reads("Parent", [](const Object& self) { return sessionOf(self).root(); }),
            fields<LwModel>({"Name", "Description", "ServerConnect", "SynchOnConnect", "ServerModelPath",
                             "UseAutoAccess", "UseUserClasses", "WardholdConfiguration", "DefaultCategoryOrderBy"}),
            list("DataSources", sources),
            list("Signons", signOns),
            list("CurrencyTables", currencyTables),
            list("CurrencyRecords", currencies),
            list("Cubes", cubes),
            list("Dimensions", dimensions),
            list("Measures", measures),
            reads("RootUserClass", &LwModel::rootUserClass),
            calls("Save", save),
            calls("SaveAs", saveAs),
            calls("Close", close),
            calls("Login", logIn),
            calls("UpdateUserClasses", updateFromDirectory),
            reads("WardholdNameSpaces", namespaces),
            reads("DateWizard", loomauto::dateWizard),
        }};
    return made;
}

}  // namespace loomauto
