// What lives as long as the engine runs: the switches that the host sets, the last error, the current model and where
// its files are. One set for the process; the engine is used by one thread.
#pragma once

#include <cstdint>
#include <ctime>
#include <string>

#include "builder/engine/session/host.h"

namespace engine {

struct Application;

enum class IncrementalWarning : std::uint8_t { None, Shown, Asking };

// Type, member, first value, and the exports that set and read it.
#define ENGINE_SESSION_VALUES(X)                                                                                      \
    X(Outcome, error, {}, SetErrorNumberVar, GetErrorNumberVar)                                                       \
    X(Outcome, importError, {}, SetImportErrorVar, GetImportErrorVar)                                                 \
    X(bool, interactive, false, SetInteractiveVar, GetInteractiveVar) /* a user is there to answer */                 \
    X(bool, serverComponent, false, SetRunAsServerComponentVar, GetRunAsServerComponentVar)                           \
    X(bool, skipAuthentication, false, SetSkipAuthenticationVar, GetSkipAuthenticationVar)                            \
    X(bool, suppressUpdates, false, SetSuppressUpdate, GetSuppressUpdate)                                             \
    X(bool, datesFollow, true, DateSetGenerate, DateGenerates) /* relative times follow each change */                \
    X(bool, checkpointsOff, false, SetTurnCheckpointOffVar, GetTurnCheckpointOffVar)                                  \
    X(bool, backOut, false, SetBackoutVar, GetBackoutVar) /* the model must be backed out */                          \
    X(bool, backOutVisuals, false, SetBackoutVisualsVar, GetBackoutVisualsVar)                                        \
    X(bool, restart, false, SetRestart, GetRestart) /* an unfinished job can be restarted */                          \
    X(IncrementalWarning, incrementalWarning, IncrementalWarning::None, SetIncrementalWarning, GetIncrementalWarning) \
    X(bool, serverOperationEnded, false, SetGServerOpEndSeen, GetGServerOpEndSeen)                                    \
    X(bool, modified, false, SetModified, GetModified)                                                                \
    X(bool, modelFileExists, false, SetQMDFileExists, GetQMDFileExistsVar)                                            \
    X(bool, batchSpecifications, false, SetModelBatchSpecifications, GetModelBatchSpecifications) /* no prompts */    \
    X(std::uintptr_t, mainWindow, 0, SetMainWindowVar, GetMainWindowVar)                                              \
    X(std::uintptr_t, mainInstance, 0, SetMainInstVar, GetMainInstVar)                                                \
    X(Ref<Application>, application, {}, SetAppPtrVar, GetAppPtrVar)                                                  \
    X(std::string, workFile, {}, SetszWorkRPFileVar, GetszWorkRPFileVar)                                              \
    X(std::string, modelFile, {}, SetQMDFileNameVar, GetQMDFileNameVar)                                               \
    X(std::string, iniFile, {}, SetIniFileNameIL, GetIniFileNameIL)                                                   \
    X(std::string, dataDirectory, {}, SetdataCurrentDirVar, GetdataCurrentDirVar)                                     \
    X(std::uint32_t, applicationId, 0, SetApp_idVar, GetApp_idVar)                                                    \
    X(std::string, remoteMessage, {}, SetRpMessage, GetRpMessage)                                                     \
    X(std::string, serverAddress, {}, SetrpcaAdr, GetrpcaAdr)                                                         \
    X(std::uint32_t, lineNumber, 0, SetLineNo, GetLineNo) /* that the text model reader has reached */                \
    X(int, userDetailLevel, 0, SetGMsgDetailLevelVar, GetGMsgDetailLevelVar)                                          \
    X(ObjectId, currentMeasure, 0, SetCurrentMeasureId, GetCurrentMeasureId)

struct Session {
#define ENGINE_SESSION_MEMBER(Type, member, first, Setter, Getter) Type member = first;
    ENGINE_SESSION_VALUES(ENGINE_SESSION_MEMBER)
#undef ENGINE_SESSION_MEMBER
    std::uint16_t today = 0;  // see dayNumber
    std::string storeError;   // the store's last failure
};
Session& session();

#define ENGINE_SESSION_EXPORT(Type, member, first, Setter, Getter) \
    void Setter(Type value);                                       \
    const Type& Getter();
ENGINE_SESSION_VALUES(ENGINE_SESSION_EXPORT)
#undef ENGINE_SESSION_EXPORT

// Days as the last use of categories counts them: 372 for each year since 1990, 31 for each month, and the day.
std::uint16_t dayNumber(const std::tm& local);
std::uint16_t dayNumber(std::uint32_t date);  // such as 20241231
std::uint16_t GetCurrentDate();

// Leaves an outcome as the session's error, and returns it: functions that return an object say this way why there is
// none. With parameters: see Outcome.
Outcome fail(Outcome error);
template <class First, class... Rest>
Outcome fail(MessageId id, const First& first, const Rest&... rest) {
    return fail(Outcome(id, first, rest...));
}

// Runs an operation on the model. A failure of the store becomes message 34843 with the store's text in ^0, one of
// memory 34829, and a reader that gave up leaves its own error. Whatever it is, it is the session's error too.
Outcome guarded(const std::function<Outcome()>& operation);

// Sets a switch for a while.
template <class T>
class Switched {
  public:
    Switched(T& value, T during) : value_(value), before_(value) { value_ = std::move(during); }
    ~Switched() { value_ = std::move(before_); }
    Switched(const Switched&) = delete;
    Switched& operator=(const Switched&) = delete;

  private:
    T& value_;
    T before_;
};

}  // namespace engine
