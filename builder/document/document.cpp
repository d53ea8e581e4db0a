/*
 * Keeps one model open and ties its life as a file to the folders, work copies and file versions
 * around it. Opening, resuming and saving point the engine's shared directories at the model's
 * folder, unless preferences name others. known_ holds the file's state when it was last read or
 * written here, and save() compares it with the disk before writing. leftFolders_ remembers where
 * the model lay, so that undo() can complete file names again. The steps from sources to cubes are
 * passed on to modelaccess.
 */
#include "builder/document/document.h"

#include <algorithm>
#include <filesystem>

#include "builder/language/preferences.h"
#include "builder/modelaccess/calendar.h"
#include "builder/modelaccess/edit.h"
#include "builder/modelaccess/savepoint.h"
#include "platform/paths/paths.h"

namespace document {
namespace {

bool isFile(const std::string& path) {
    // With an error code, a path that can't be reached counts as no file instead of throwing.
    std::error_code none;
    return std::filesystem::is_regular_file(path, none);
}

bool isSet(MessageId directory) {
    return !language::GetMainPreferences()[directory].text().empty();
}
// The slash at the end lets a file name be appended directly, and lets save() compare the result
// with the engine's source directory.
std::string folderOf(const std::string& file) {
    return platform::splitPath(file).folder + '/';
}

// Sources and cubes that the model names without a folder lie beside it, unless the preferences name one.
void lookBeside(const std::string& file) {
    // This writes into the engine's shared preferences, so it has to be repeated whenever the
    // model's folder changes.
    const std::string folder = folderOf(file);
    language::PrefStruct& engine = *language::GetPrefStructPtr();
    if (!isSet(MessageId::KeyDataSourceDirectory)) engine.dataSourceDirectory = folder;
    if (!isSet(MessageId::KeyCubeSaveDirectory) && !isSet(MessageId::KeyModelSaveDirectory))
        engine.dataOutputDirectory = folder;
}

// Names in full the files of sources that lie in this folder and were named without it.
void nameFiles(const LwModel& model, const std::string& folder) {
    const auto completed = [&](const std::string& path) {
        // With the folder "/data/", "sales.csv" becomes "/data/sales.csv" if that file exists.
        // Empty and absolute names, and files that aren't there, stay as they are, so a second
        // call with another folder touches only what is still incomplete.
        const bool isNamedHere = !path.empty() && path.front() != '/' && isFile(folder + path);
        return isNamedHere ? std::filesystem::absolute(folder + path).string() : path;
    };
    const ChangeGuard toldOnce;
    for (const LwDataSource& source : model.sources()) {
        const std::string path = Edit<LwDataSource>(source)->path, full = completed(path);
        if (full != path) source.nameFile(full);
    }
    for (const LwCube& cube : model.cubes()) {
        Edit<LwCube> edit(cube);
        bool changed = false;
        for (AlternatePath& file : edit->alternatePaths) {
            // The exchange puts the completed name in place and returns the old one for the
            // comparison. The cube is updated only if at least one of its names changed.
            const std::string path = std::exchange(file.path, completed(file.path));
            changed |= file.path != path;
        }
        if (changed) edit.update();
    }
}

// Why a model wasn't saved, and what to do: the engine's messages don't tell it.
std::string whyNotSaved(const std::string& file) {
    // In bytes: 100 << 20 is 104,857,600, or 100 MB.
    constexpr std::uintmax_t Little = 100 << 20;
    const std::string folder = platform::splitPath(file).folder;
    std::error_code failed;
    // Asked first, since free space can't be found for a folder that doesn't exist.
    if (!std::filesystem::is_directory(folder, failed))
        return "There is no folder “" + folder + "”. Save the model in another one.";
    const std::uintmax_t room = std::filesystem::space(folder, failed).available;
    // The room counts only if it could be read, because a failed space() reports the largest
    // number. Shifting by 10 turns bytes into KB: 52,428,800 are shown as 51200.
    if (!failed && room < Little)
        return "Only " + std::to_string(room >> 10) + " KB are free in “" + folder +
               "”. Make room there, or save the model in another folder.";
    return "Nothing was written to “" + file + "”. Save the model in another folder.";
}

// However the path is written: over "..", or through a link.
std::filesystem::path placeOf(const std::string& path) {
    std::error_code unreachable;
    // The weak form also accepts a path whose last parts don't exist. If even that fails, the path
    // is compared as it was written.
    const std::filesystem::path place = std::filesystem::weakly_canonical(path, unreachable);
    return unreachable ? std::filesystem::path(path) : place;
}

// What killed programs left of this model, the latest first.
std::vector<SuspendedModel> leftOf(const std::string& path, const modelaccess::LwApplication& application) {
    const std::filesystem::path file = placeOf(path);
    std::vector<SuspendedModel> left = application.suspendedModels();
    // Work copies without a path belong to no file and drop out here. erase_if keeps the order of
    // the rest, on which taking the first as the latest depends.
    std::erase_if(left, [&](const SuspendedModel& model) { return model.path.empty() || placeOf(model.path) != file; });
    return left;
}

}  // namespace

// ---- Its life as a file

void Document::startNew() {
    leftFolders_.clear();
    application_.newModel();
    application_.updatePreferences();  // the folder of the model before isn't this one's
    known_ = {};
    resumed_ = false;
}

std::string Document::locate(const std::string& path) {
    // The path as given goes before the folder of the preferences, which is tried only for a bare
    // name.
    if (isFile(path)) return std::filesystem::absolute(path);
    if (platform::splitPath(path).folder.empty()) {
        const std::string folder = language::GetMainPreferences()[MessageId::KeyModelSaveDirectory].text();
        const std::string there = platform::joinPath(folder, path);
        if (!folder.empty() && isFile(there)) return std::filesystem::absolute(there);
    }
    Message message = messageOf({MessageId::ModelNotOpened});
    message.text += " There is no file “" + path + "”.";
    throw LwError(std::move(message));
}

std::optional<SuspendedModel> Document::suspended(const std::string& path) const {
    const std::vector<SuspendedModel> left = leftOf(path, application_);
    return left.empty() ? std::optional<SuspendedModel>() : left.front();
}

void Document::open(const std::string& path, WorkCopy workCopy, const LogOn& logOn, bool keepsText) {
    // Throws before anything has changed if there is no such file, so the model that is open stays
    // open.
    const std::string file = locate(path);
    const std::vector<SuspendedModel> left =
        workCopy == WorkCopy::Leave ? std::vector<SuspendedModel>() : leftOf(file, application_);
    // Without a work copy, Resume goes on below and opens the file itself.
    if (!left.empty() && workCopy == WorkCopy::Resume) return resume(left.front(), keepsText);
    lookBeside(file);
    hasSuspended_.reset();
    // Noted before the file is read: if another program writes it during the opening, save() sees
    // a difference and asks.
    known_ = versionOf(file);
    leftFolders_.clear();
    application_.openModel(file, logOn, keepsText);
    resumed_ = false;
    // Work copies go only after the file was opened, so a failure leaves them for another try.
    // Only Discard has any here: Leave never looked for them, and Resume has returned.
    for (const SuspendedModel& each : left) forget(each);
}

void Document::resume(const SuspendedModel& suspended, bool keepsFile) {
    if (!suspended.path.empty()) lookBeside(suspended.path);
    hasSuspended_.reset();
    leftFolders_.clear();
    application_.openSuspended(suspended, keepsFile);
    // The state comes from the work copy and not from the model's file, so there is no version of
    // that to compare with.
    known_ = {};
    resumed_ = true;
}

void Document::forget(const SuspendedModel& suspended) {
    hasSuspended_.reset();
    application_.removeSuspended(suspended);
}

bool Document::hasSuspended() {
    // Asked once and then remembered; open(), resume() and forget() drop the answer.
    if (!hasSuspended_) hasSuspended_ = !application_.suspendedModels().empty();
    return *hasSuspended_;
}

void Document::close() {
    if (isOpen()) application_.closeModel();
    resumed_ = false;
}

std::string Document::title() const {
    const std::string file = isOpen() ? model().path() : std::string();
    if (file.empty()) {
        const std::string name = isOpen() ? model().name() : std::string();
        return name.empty() ? language::LoadStringT(MessageId::NewModel) : name;
    }
    const platform::PathParts parts = platform::splitPath(file);
    return parts.name + parts.extension;
}

std::string Document::path() const {
    return isOpen() && !resumed_ ? model().path() : std::string();
}

bool Document::isChanged() const {
    return isOpen() && model().isChanged();
}

Document::FileVersion Document::versionOf(const std::string& file) {
    std::error_code none;
    const auto changed = std::filesystem::last_write_time(file, none);
    // Either failure, of the time or of the size, gives an empty version, whose empty place tells
    // keepChangesOfOthers() that there is nothing to protect.
    const std::uintmax_t size = none ? 0 : std::filesystem::file_size(file, none);
    return none ? FileVersion() : FileVersion{placeOf(file), changed, size};
}

void Document::keepChangesOfOthers(const std::string& file) {
    const FileVersion now = versionOf(file);
    // Nobody is asked if the file can't be read, if it isn't the one known here, or if it is
    // unchanged. If 4000 bytes were read and the same place now holds 4100, the question comes.
    // Cancel throws, which ends save() before it writes.
    if (now.place.empty() || now.place != known_.place || now == known_) return;
    if (application_.show(messageOf({MessageId::ModelFileChanged, file}, Answer::Cancel)) == Answer::Cancel)
        throw LwError(messageOf(MessageId::Cancelled));
}

// In another folder the model still reads the files that it reads now.
void Document::save(const std::string& path) {
    const std::string file = path.empty() ? model().path() : path;
    keepChangesOfOthers(file);
    // A copy, because lookBeside() replaces the directory at the end.
    const std::string sources = language::GetPrefStructPtr()->dataSourceDirectory;
    const bool moves = !path.empty() && folderOf(std::filesystem::absolute(path)) != sources;
    // Must happen before the save, so that the full names get into the file. From "/a/" to
    // "/b/shop.mdl", a source "sales.csv" that lies in "/a/" is saved as "/a/sales.csv". If the
    // preferences name a source directory, moving the model changes nothing for its sources.
    if (moves && !isSet(MessageId::KeyDataSourceDirectory)) {
        nameFiles(model(), sources);
        leftFolders_.push_back(sources);
    }
    try {
        model().save(path);
    } catch (LwError& error) {
        const auto vague = {MessageId::SaveFailed, MessageId::CannotWriteFile, MessageId::CannotWriteToFile};
        // Only these messages get a reason added. The error is caught by reference, so the bare
        // throw passes it on with the longer text.
        if (std::ranges::find(vague, error.number) != vague.end())
            error.text += " " + whyNotSaved(std::filesystem::absolute(path.empty() ? model().path() : path));
        throw;
    }
    resumed_ = false;
    // Our own write becomes the known version, or the next save would take it for someone else's.
    known_ = versionOf(file);
    lookBeside(model().path());
}

void Document::updatePreferences() {
    application_.updatePreferences();
    // Comes second, so that the model's folder fills in where the new preferences name none.
    if (isOpen() && !model().path().empty()) lookBeside(model().path());
}

void Document::undo() {
    model().backOut();
    // The step back can restore names without a folder. The oldest folder is tried first, and a
    // name completed from it is absolute and skipped for the later ones.
    for (const std::string& folder : leftFolders_) nameFiles(model(), folder);
}

// ---- From sources to cubes

void Document::generateCategories() {
    modelaccess::generateCategories(model());
}

BuildResult Document::createCubes(const BuildOptions& options) {
    return buildCubes(model(), options);
}

void Document::updateCubes(const UpdateOptions& options) {
    modelaccess::updateCubes(model(), options);
}

void Document::resetPartitions() {
    const Answer answer = application_.show(messageOf({MessageId::ResetPartitions}, Answer::Yes));
    if (answer == Answer::Yes) modelaccess::resetPartitions(model());
}

LwCube Document::demonstrate(const std::string& path) {
    const int characters = language::GetMainPreferences()[MessageId::KeySourceCharacterSet].number();
    const std::string file = std::filesystem::absolute(path);
    lookBeside(file);
    // Zero means that no character set is chosen, which gives Ansi.
    return modelaccess::demonstrate(model(), file,
                                    characters ? static_cast<CharacterType>(characters) : CharacterType::Ansi);
}

void Document::signOn(std::string_view entry) {
    // The slash is sought behind "=", so a name may contain one. In "Sales=ann/secret" they are at
    // 5 and 9: the name is the first 5 characters, the user the 3 from 6, the password all from
    // 10. A password may contain further slashes, a user can't.
    const std::size_t equals = entry.find('='), slash = entry.find('/', equals);
    const std::string_view name = entry.substr(0, equals);
    // Name, user and password must each have at least one character.
    const bool whole =
        equals != entry.npos && slash != entry.npos && !name.empty() && slash > equals + 1 && slash + 1 < entry.size();
    const LwSignOn found = whole ? model().signOns().find(name) : LwSignOn();
    if (!found) throw LwError(messageOf({MessageId::SignOnInvalid, name}));
    Edit<LwSignOn> edit(found);
    edit->userId = entry.substr(equals + 1, slash - equals - 1);
    edit->password = entry.substr(slash + 1);
    edit->promptForPassword = false;
    edit.update();
}

void Document::setCurrentPeriod(std::string_view code) {
    for (const LwDimension& dimension : model().dimensions()) {
        if (dimension.kind() != ObjectType::DateDimension || !Edit<LwDimension>(dimension)->calendar.manualPeriod)
            continue;
        const LwCategory period = dimension.findCategory(code);
        // The first such dimension without this code ends the loop; those before it have been set
        // by then. If no dimension has a manual period, nothing happens and nothing is thrown.
        if (!period) throw LwError(messageOf({MessageId::ObjectNotFound}));
        modelaccess::setCurrentPeriod(dimension, period);
    }
}

const Facts& Document::facts() {
    // Kept until changed() is called, so an error in reading is shown once for each working out
    // and not at every question.
    if (!facts_)
        facts_ = isOpen() ? factsOf(model(), [this](const LwError& error) { application_.show(error); }) : Facts();
    return *facts_;
}

}  // namespace document
