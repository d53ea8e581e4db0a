// The way in: the engine runs while an LwApplication lives. There is one at a time, and one open model; all is used
// from one thread.
//
//     LwApplication application(host);
//     LwModel model = application.openModel("shop.mdl");
//     for (const LwMeasure& measure : model.measures()) print(measure.name());
#pragma once

#include "builder/modelaccess/host.h"
#include "builder/modelaccess/model.h"
#include "platform/text/separators.h"

namespace modelaccess {

class PackageService;

// The work copy of a model whose program died. It can be opened again as it was at its last checkpoint.
struct SuspendedModel {
    std::string workCopy{};
    std::string path{};  // the file that it was opened from; none for a model that was never saved
    std::uint64_t size = 0;
    bool damaged = false;  // it can only be removed
};

class LwApplication {
  public:
    // Reads the user's preferences. The host must live longer, and so must the service for metadata packages; without
    // one they are off-line.
    explicit LwApplication(LwHost& host, PackageService* packages = nullptr);
    ~LwApplication();  // an open model is closed, unsaved
    LwApplication(const LwApplication&) = delete;
    LwApplication& operator=(const LwApplication&) = delete;

    // Both close the model that is open. A path without a folder lies in that of the preferences. A file that isn't
    // there is refused before anything closes.
    LwModel newModel();
    // Other programs can read a text model that is open, unless this one keeps it for itself.
    LwModel openModel(const std::string& path, const LogOn& logOn = {}, bool keepsText = false);
    LwModel model() const;  // empty when none is open
    void closeModel();      // with all changes that weren't saved

    std::vector<SuspendedModel> suspendedModels() const;
    // Refused where another program has the model's file, if this one must keep it.
    LwModel openSuspended(const SuspendedModel& suspended, bool keepsFile = false);
    void removeSuspended(const SuspendedModel& suspended);

    // Of the security directory.
    std::vector<std::string> namespaces() const;
    std::string defaultNamespace() const;  // empty when there is none
    std::uint32_t logOnClass() const;      // the user class under which somebody is logged on; 0: nobody is

    // Lets the user edit how a database is reached. False: it stays as it was. For what kinds of databases there are
    // see databaseKinds().
    bool editConnection(DatabaseConnection& connection);

    // Shows a message of the program itself and writes it into the log, as the engine does with its own.
    Answer show(const Message& message);

    void updatePreferences();  // after the user changed them
    // With which people type and read numbers and lists here: those of their region, or with "LocaleMode" 0 the
    // suite's.
    platform::Separators separators() const;
    std::string version() const;
    int buildNumber() const;

  private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace modelaccess
