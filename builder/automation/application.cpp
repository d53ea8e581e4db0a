// The application: the open model, the builder's preferences, and the models that were suspended.
#include "builder/automation/suspended.h"
#include "builder/language/installation.h"
#include "builder/language/preferences.h"
#include "builder/modelaccess/filedialogs.h"

namespace loomauto {
namespace {

// ---- Preferences. Scripts know some codes with an offset.

template <class T>
void store(const Object& self, MessageId key, const T& value) {
    // The new value is in place before the document is told, so updatePreferences already runs
    // with it.
    language::GetMainPreferences()[key] = value;
    sessionOf(self).document().updatePreferences();
}

// As the files and the environment have it.
Members text(const char* name, MessageId key) {
    return property(
        name,
        [key](const Object&) {
            std::string value;
            // The entry is fetched by the text of its key, not through operator[] as number() and
            // truth() do. If LoadEntry leaves the string alone, the script gets an empty text.
            language::GetMainPreferences().LoadEntry(language::LoadStringT(key), value);
            return value;
        },
        [key](const Object& self, std::string_view value) { store(self, key, value); });
}

// The offset is added on reading and taken off on writing: with 20, a stored 1 reads as 21, and a
// script's 21 is stored as 1. Both directions have to use the same one.
Members number(const char* name, MessageId key, int offset = 0) {
    return property(
        name, [=](const Object&) { return language::GetMainPreferences()[key].number() + offset; },
        [=](const Object& self, int value) { store(self, key, value - offset); });
}

// The row of number() with a check put before its write; reading stays as it is.
Members count(const char* name, MessageId key) {
    Members rows = number(name, key);
    // The capture copies the write of number() before the assignment replaces it, so the new
    // function calls the old one and not itself.
    rows.front().write = [write = rows.front().write](const Object& self, const Values& values) {
        // A value that integerIn can't read counts as 0 here, passes, and is left to the write of
        // number(). So -1 is refused, while 0 goes through.
        if (automation::integerIn(values.front()).value_or(0) < 0)
            throw automation::Error(static_cast<int>(Problem::Failed), language::LoadStringT(MessageId::NegativeValue));
        return write(self, values);
    };
    return rows;
}

// Just a stored 1 reads as true, any other number as false. Writing stores 1 or 0.
Members truth(const char* name, MessageId key) {
    return property(
        name, [key](const Object&) { return language::GetMainPreferences()[key].number() == 1; },
        [key](const Object& self, bool value) { store(self, key, value ? 1 : 0); });
}

// ---- Models

std::string textOr(const Optional& value, const char* detail) {
    // An absent argument gives an empty text. One that is there but isn't text is an error that
    // carries `detail`, the argument's name.
    if (value.isAbsent()) return {};
    if (const std::string* text = value.as<std::string>()) return *text;
    throw Trouble(Problem::WrongType, detail);
}

Object openModel(const Object& self, const std::string& file, const Optional& login, const Optional& password,
                 const Optional& userClass) {
    // The three texts are read before the session is asked to open anything, so an argument of a
    // wrong type ends the call with nothing opened.
    const LogOn logOn{textOr(login, "Login"), textOr(userClass, "UserClass"), ClearText(textOr(password, "Password"))};
    // The function holds `file` and `logOn` by reference, so the session must not keep it beyond
    // this call.
    return sessionOf(self).open(
        [&](document::Document& document) { document.open(file, document::WorkCopy::Leave, logOn); });
}

Object newModel(const Object& self) {
    return sessionOf(self).open([](document::Document& document) { document.startNew(); });
}

Object openSuspended(const Object& self, const Object& item) {
    // An object of another class opens nothing, and the script gets an empty object instead of an
    // error.
    if (item.type != &classes::suspendedModel()) return {};
    return sessionOf(self).open([&](document::Document& document) { document.resume(suspendedAt(item)); });
}

// False means that the item was no suspended model and nothing was forgotten. Classes are told
// apart by address here, as in openSuspended.
bool removeSuspended(const Object& self, const Object& item) {
    if (item.type != &classes::suspendedModel()) return false;
    sessionOf(self).document().forget(suspendedAt(item));
    return true;
}

// ---- The file dialogs of a builder with windows

template <FileDialog dialog>
bool setFileName(const Object&, const std::string& file, const std::string& text) {
    return choose(dialog, {file, text});
}
// Scripts get three values: whether there is a chosen file, its name, and the text that goes with
// it. Without one these are false and two empty strings.
template <FileDialog dialog>
std::tuple<bool, std::string, std::string> fileName(const Object&) {
    const std::optional<ChosenFile> file = chosen(dialog);
    return file ? std::tuple{true, file->file, file->text} : std::tuple{false, std::string(), std::string()};
}

Members models() {
    Members rows = list("SuspendedModels", classes::suspendedModels);
    // Wraps the read of the list's row, keeping the former one in the capture. With no model open
    // a new one is started first, so merely reading SuspendedModels can change the session.
    rows.front().read = [read = rows.front().read](const Object& self, const Values& none) {
        if (!sessionOf(self).model()) newModel(self);
        return read(self, none);
    };
    join(rows, reads("CurrentModel", [](const Object& self) { return sessionOf(self).currentModel(); }));
    join(rows, calls("NewModel", newModel));
    join(rows, calls("OpenModel", openModel));
    join(rows, calls("OpenSuspendedModel", openSuspended));
    join(rows, calls("RemoveSuspendedModel", removeSuspended));
    return rows;
}

}  // namespace

const Class& classes::application() {
    using Id = MessageId;
    // Made at the first call and kept from then on. Checks such as the one in openSuspended
    // compare addresses of classes, so a class has to be one object and can't be returned by
    // value.
    static const Class made{
        "Application",
        0,
        {models()},
        {
            reads("Name", [](const Object&) { return std::string("Veltor Mirvane Loomwright"); }),
            reads("Type", [](const Object&) { return 0; }),
            reads("Version", [](const Object&) { return language::GetBldProductVersion(); }),
            reads("ServicesVersionText",
                  [](const Object& self) { return sessionOf(self).document().application().version(); }),
            reads("ServicesBuildNumber",
                  [](const Object& self) { return sessionOf(self).document().application().buildNumber(); }),

            text("ModelsPath", Id::KeyModelSaveDirectory),
            text("DataSourcePath", Id::KeyDataSourceDirectory),
            text("DimvaultsPath", Id::KeyCubeSaveDirectory),
            text("DataTemporaryFilesPath", Id::KeyDataWorkDirectory),
            text("ModelTemporaryFilesPath", Id::KeyModelWorkDirectory),
            text("LogFilesPath", Id::KeyLogFileDirectory),
            text("LogFileName", Id::KeyLogFileName),
            number("DataCharacterSet", Id::KeySourceCharacterSet),
            number("SortComparisonRule", Id::KeyWindowsSortRule, 10),
            number("DefaultDateFormat", Id::KeyWindowsDateFormat, 20),
            number("LogErrorLevel", Id::KeyLogDetailLevel, 29),
            count("RowsChecked", Id::KeyRowCheckMax),
            count("RowsAsSample", Id::KeySampleMax),
            count("MaxTransactionNumber", Id::KeyMaxTransactionNum),
            truth("DetachDataSource", Id::KeyDetachDataSource),
            truth("LogFileAppend", Id::KeyLogFileAppend),
            truth("EnableMessageLogging", Id::KeyLogDetailLevel),

            calls("SetOpenFileName", setFileName<FileDialog::Open>),
            calls("GetOpenFileName", fileName<FileDialog::Open>),
            calls("SetSaveFileName", setFileName<FileDialog::Save>),
            calls("GetSaveFileName", fileName<FileDialog::Save>),
            calls("Quit",
                  [](const Object& self) {
                      // A session need not have a function for quitting; without one Quit does
                      // nothing.
                      if (const auto& quit = sessionOf(self).quit) quit();
                  }),
        }};
    return made;
}

}  // namespace loomauto
