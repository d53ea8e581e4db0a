// What the engine asks of the program around it: to show messages and progress, to ask the user, to say whether to
// stop. Every callback may be missing; the engine then does what stands beside it.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "builder/engine/model/object.h"
#include "builder/language/outcome.h"

namespace engine {

using language::Message;
using language::MessageId;
using language::Outcome;

struct CubeDefinition;
class ObjectChanges;

enum class ErrorBarEvent { Open = 1, Set, Step, Close };
enum class ProgressEvent { Close = 1, State, Gauge, Open, Phase4 = 18, Phase5, Phase6, OtherPhase };
enum class AnimationEvent {
    Value1 = 1,
    Value2,
    Value3,
    Value4,
    ClearLabel1 = 6,
    ClearLabel2,
    Counter1Value,
    Counter1Data,
    Counter2Value,
    Counter2Data,
    Gauge,
    Redraw,
    AbortQuery,
};
// What the engine sends to the host's main window.
enum class HostWindowMessage { StartFailed = 1047, ImportFailed = 32869 };

// Export, member, signature, and what a missing one means.
#define ENGINE_HOST_CALLBACKS(X)                                                                                     \
    X(SetCallBackHourglassOn, hourglassOn, void())                                                                   \
    X(SetCallBackHourglassOff, hourglassOff, void(int flag))                                                         \
    X(SetCallBackLoadSourceList, loadSourceList,                                                                     \
      void(int list, std::string_view first, std::string_view second, int a, int b))                                 \
    /* the message goes to the batch log, the default is the answer */                                               \
    X(SetCallBackMessage_PutMessage, putMessage, Answer(const Message& message, Ref<Object> about, Answer standard)) \
    /* the cube keeps its file name */                                                                               \
    X(SetCallBackCubeAltName, cubeAlternateName, std::string(Ref<CubeDefinition> cube))                              \
    /* 0: a sign-on was given. Missing: none is asked for */                                                         \
    X(SetCallBackDBPassGet, askSignOn, int(std::string_view database, std::string & user, std::string & password))   \
    /* a plain look at the file */                                                                                   \
    X(SetCallBackFileExists, fileExists, bool(std::string_view path))                                                \
    /* the line is shown as a message */                                                                             \
    X(SetCallBackAddStringToCheckModelDlg, addModelCheckLine, void(const Message& message, Answer standard))         \
    X(SetCallBackAddStringToCheckKMDlg, addPackageCheckLine, void(const Message& message))                           \
    X(SetCallBackClearCheckKMDlgCollection, clearPackageCheck, int())                                                \
    X(SetCallBackCloseDialogBoxes, closeDialogs, void())                                                             \
    /* the log-on counts as cancelled */                                                                             \
    X(SetCallBackDoStartupCSLoginDialog, logOn,                                                                      \
      int(std::string & login, std::string & password, std::string & userClass))                                     \
    /* at the end of each change, see model/changenotice.h */                                                        \
    X(SetCallBackRefreshILObject, objectsChanged, void(const ObjectChanges& changes))                                \
    /* the id of a calculation definition's set by its name, 0 for none. Missing: the engine's own sets count */     \
    X(SetCallBackGetILCategorySet, categorySet, ObjectId(ObjectId definition, std::string_view name))                \
    /* the engine backs out itself */                                                                                \
    X(SetCallBackModelDoBackout, backOut, void())                                                                    \
    X(SetCallBackCleanObjectCache, cleanObjectCache, int())                                                          \
    /* true: stop */                                                                                                 \
    X(SetCallBackLoomDllAbort, abortRequested, bool(int& polls, int& step))                                          \
    X(SetCallBackEBar, errorBar, void(ErrorBarEvent event))                                                          \
    /* Open: true when the box is there */                                                                           \
    X(SetCallBackPrGrss, progress, bool(ProgressEvent event))                                                        \
    X(SetCallBackPGrssCategoryCounter, categoryCounter, void(std::string_view count))                                \
    X(SetCallBackPGrssRecordCounter, recordCounter, void(std::string_view count))                                    \
    X(SetCallBackPGrssSourceFileCounter, sourceFileCounter, void(std::string_view count))                            \
    X(SetCallBackPGrssStepCounter, stepCounter, void(std::string_view count))                                        \
    X(SetCallBackPGrssQueryCounter, queryCounter, void(std::string_view count))                                      \
    X(SetCallBackPGrssGaugeCounter, gauge, void(std::uint32_t position))                                             \
    X(SetCallBackProgressBoxAbort, progressAborted, bool())                                                          \
    X(SetCallBackProgressBoxSetCubeName, cubeName, void(std::string_view name))                                      \
    X(SetCallBackProgressBoxSetQueryName, queryName, void(std::string_view name))                                    \
    X(SetCallBackProgressBoxSetSourceFileName, sourceFileName, void(std::string_view name))                          \
    X(SetCallBackProgressBoxSetStepName, stepName, void(std::string_view name))                                      \
    /* AbortQuery: true when the user asked to stop */                                                               \
    X(SetCallBackAnimation, animation, bool(AnimationEvent event))                                                   \
    X(SetCallBackWindowMessage, windowMessage, void(HostWindowMessage message, const Outcome& error))                \
    X(SetCallBackShutdownFlarel, shutDownPackages, void())

struct Host {
#define ENGINE_HOST_MEMBER(Export, member, ...) std::function<__VA_ARGS__> member;
    ENGINE_HOST_CALLBACKS(ENGINE_HOST_MEMBER)
#undef ENGINE_HOST_MEMBER
};

// The host of the process. Callbacks may be set at any time and stay until they are replaced.
Host& host();

#define ENGINE_HOST_EXPORT(Export, member, ...) void Export(std::function<__VA_ARGS__> callback);
ENGINE_HOST_CALLBACKS(ENGINE_HOST_EXPORT)
#undef ENGINE_HOST_EXPORT

// Calls a callback when it is there, else gives `otherwise`.
template <class Result, class... Parameters, class... Arguments>
Result callHost(const std::function<Result(Parameters...)>& callback, Result otherwise, Arguments&&... arguments) {
    return callback ? callback(std::forward<Arguments>(arguments)...) : otherwise;
}
template <class... Parameters, class... Arguments>
void tellHost(const std::function<void(Parameters...)>& callback, Arguments&&... arguments) {
    if (callback) callback(std::forward<Arguments>(arguments)...);
}

// Keeps the host's hourglass up while it lives.
class Hourglass {
  public:
    Hourglass() { tellHost(host().hourglassOn); }
    ~Hourglass() { tellHost(host().hourglassOff, 0); }
    Hourglass(const Hourglass&) = delete;
    Hourglass& operator=(const Hourglass&) = delete;
};

}  // namespace engine
