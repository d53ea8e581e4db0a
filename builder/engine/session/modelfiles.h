// Model files. A model is edited in a work copy: a store of its own in the directory for temporary models. Opening
// copies the model file onto a new work copy, or reads a text into it; saving writes the work copy beside the model
// file and puts it in its place, so that the old file stays whole until the new one is. A work copy that a dead process
// left behind is a suspended model, which can be resumed.
//
// The model file is locked while its model is open, the work copy by a lock file beside it.
#pragma once

#include <string>
#include <string_view>

#include "builder/engine/session/session.h"

namespace engine {

// Who opens a model that uses the security directory.
struct ModelLogin {
    std::string login, password, userClass;
};

// ---- Opening

// A new, empty model.
Outcome CreateWorkRP();
// Whether a text that was read is locked like a model file, or stays free for others.
enum class TextUse : std::uint8_t { Read, Kept };
// By the extension: a model file, or a text in one of the registered formats.
Outcome ModelFileOpenIL(const std::string& path, const ModelLogin& login = {}, TextUse use = TextUse::Read);
// A model file; an empty path makes a new model.
Outcome CreateQMDIL(const std::string& path, const ModelLogin& login = {});
Outcome LoadApplication(const std::string& path, const ModelLogin& login = {});

// ---- Saving

Outcome SaveDocument(const std::string& path);
// Saves and closes the model.
Outcome BatchSaveDocument(const std::string& path);
// As a model file, or in the text format of the path's extension.
Outcome PromptForSavedQMDIL(const std::string& path);

// ---- Closing

void CleanWorkRP();  // the work copy, with its model
void CloseModelIL();
Outcome ShutDownApp();

// ---- Checkpoints

// Commits the work copy, for a back-out or a resume to return to.
Outcome Checkpoint();
// What followed the last checkpoint was given up: a back-out returns to the one before it, as long as that is possible.
void ForgetCheckpoint();
Outcome DoBackout();
// The same for an action that failed: what was done before it can then be taken back, too.
Outcome backOutFailed();
// Through the host when it wants to, else itself.
void AppDoModelBackout();

// ---- Suspended models

Outcome LoadBackupModel(const std::string& workCopy, bool& processPending);
Outcome CheckResume(const std::string& workCopy);
bool IsModelFileSuspended(const std::string& workCopy);
// Full paths one by one; "" at the end.
std::string FindFirstSuspendedModel();
std::string FindNextSuspendedModel();
// Refuses a work copy that another process is at work with.
bool DeleteSuspendedModelFile(const std::string& workCopy);
// The model file that a work copy was opened from; "" when it can't be read.
std::string GetModelPathFromQYFile(const std::string& workCopy);
bool testLeftOverModel(const std::string& workCopy, std::string& modelPath);

// ---- Around them

// Whether the model may be changed. Asks when an unfinished job could then no longer be restarted.
bool CanChangeModel();
bool IsModelChangedIL();
bool ModelFileExists(const std::string& path);
bool RemoveLmhFile(const std::string& path);
struct DocumentStatus {
    std::string date;
    std::uint64_t size = 0;
    bool suspended = false, locked = false;
};
DocumentStatus GetDocumentStatus(const std::string& path);
// Copies in blocks, with the error bar. An existing target is replaced at the end, when all is there.
Outcome CopyModelFile(const std::string& target, const std::string& source, bool overwrite);
// Shortens a path to some 40 characters for a message.
std::string HandleLongPathName(const std::string& path);
// The path below the directory for models, unless it names one itself.
std::string MakeFullyQualifiedName(std::string_view path);
// A new stamp for a model: the time in seconds.
std::uint32_t GetNewId();

bool LockModelFile();
void UnlockModelFile();
bool storeFromNewerVersion();

}  // namespace engine
