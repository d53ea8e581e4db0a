// The one open model, with all that can be done to it as a whole. Batch runs and windows call the same functions.
//
//     Document document(host);
//     document.open("shop.mdl");
//     document.createCubes();
//     document.save();
//
// Each function either does what it says or throws an LwError with the reason. Objects of the model are changed through
// model() by whoever edits them.
#pragma once

#include <filesystem>
#include <optional>

#include "builder/document/commandline.h"
#include "builder/document/facts.h"
#include "builder/modelaccess/application.h"
#include "builder/modelaccess/runs.h"

namespace document {

using namespace modelaccess;

class Document {
  public:
    // The host must live longer, and so must the service for metadata packages.
    explicit Document(LwHost& host, PackageService* packages = nullptr) : application_(host, packages) {}

    LwApplication& application() { return application_; }
    LwModel model() const { return application_.model(); }  // empty when none is open
    bool isOpen() const { return bool(model()); }

    // ---- Its life as a file. What opens a model closes the one before, unsaved.

    void startNew();
    // Where a file is that was named without a folder: here, or in the folder of the preferences. Throws when there is
    // none, so that nothing closes for it.
    static std::string locate(const std::string& path);
    // Whoever is sure to save a text model keeps others from opening it to do the same.
    void open(const std::string& path, WorkCopy workCopy = WorkCopy::Leave, const LogOn& logOn = {},
              bool keepsText = false);
    // What a killed program left of this model, if it did.
    std::optional<SuspendedModel> suspended(const std::string& path) const;
    // Goes on with a model whose program died, as it was at its last checkpoint.
    void resume(const SuspendedModel& suspended, bool keepsFile = false);
    void forget(const SuspendedModel& suspended);  // deletes its work copy
    bool hasSuspended();                           // when the last model was opened
    void close();

    // What stands over windows and in questions: the file's name. A model that was never saved has its own, which is
    // "New Model" until the user gives it one.
    std::string title() const;
    // Where save() puts it; empty for a new model, and for one that was resumed until its user has said where.
    std::string path() const;
    bool isChanged() const;
    // Asks before it writes over what another program has saved in the model's file meanwhile.
    void save(const std::string& path = {});

    void undo();               // back to the last checkpoint
    void updatePreferences();  // after the user changed them

    // ---- From sources to cubes, and what else is done to the whole model

    void generateCategories();
    BuildResult createCubes(const BuildOptions& options = {});  // some may be incomplete
    void updateCubes(const UpdateOptions& options = {});        // what can go into built cubes without their data
    UpdateOptions lastUpdate{};                                 // what its user chose last, for the next time
    SourceType lastSource = SourceType::None;                   // the kind of the source that was made last
    void resetPartitions();                                     // asks before
    // From a data file to a cube.
    LwCube demonstrate(const std::string& path);

    // "name=user/password" for a database of the model; a message names only what stands before "=".
    void signOn(std::string_view entry);
    // The category of this code, in every time dimension whose period is set by hand.
    void setCurrentPeriod(std::string_view code);

    // What commands depend on; all false without a model. Whoever hears of changes calls changed().
    const Facts& facts();
    void changed() { facts_.reset(); }

  private:
    // The model's file, as it was last read or written here.
    struct FileVersion {
        std::filesystem::path place{};
        std::filesystem::file_time_type changed{};
        std::uintmax_t size = 0;
        friend bool operator==(const FileVersion&, const FileVersion&) = default;
    };
    static FileVersion versionOf(const std::string& file);
    void keepChangesOfOthers(const std::string& file);

    LwApplication application_;
    FileVersion known_;
    std::optional<Facts> facts_;
    std::optional<bool> hasSuspended_;
    bool resumed_ = false;
    // In which the model lay: a step back may name files as they were named there.
    std::vector<std::string> leftFolders_;
};

}  // namespace document
