/*
 * Starts and stops the engine together with the data server, and keeps a queue of service
 * messages. qmdInitialize() registers the record types, then starts the server and after it the
 * families; qmdTerminate() stops the families while the server still runs. `started` notes how far
 * the start came, so that stopDataServer() ends just that much, after a partial start too.
 */
#include "builder/engine/session/engine.h"

#include <cstdio>

#include "builder/engine/model/recordtypes.h"
#include "builder/engine/session/batchlog.h"
#include "builder/engine/session/family.h"
#include "builder/engine/session/modelfiles.h"
#include "builder/language/codepages.h"
#include "builder/language/installation.h"
#include "builder/language/preferences.h"
#include "platform/result.h"

namespace engine {
namespace {

constexpr const char* ProcessName = "Quellmark Loomwright";
constexpr std::uint32_t NeededMajor = 27, NeededMinor = 50;
constexpr int NothingToExplain = 5;
constexpr int FullTrace = 1960;

struct Started {
    bool engine = false, process = false;
    QmdsClient client = 0;
};
Started started;

Outcome startDataServer() {
    std::uint32_t version[4] = {};
    if (dataServer().processInitialize(ProcessName) != 0) return fail(MessageId::DataServerNotStarted);
    // Noted at once, so that stopDataServer() ends the process part even when a later step fails.
    started.process = true;
    if (dataServer().versionInfo(version) != 0) return fail(MessageId::DataServerNotStarted);
    // The major version must match, the minor may be newer: 27.51 passes, 27.49 and 28.0 don't.
    // Only the text for the message cuts the numbers to three digits.
    if (version[0] != NeededMajor || version[1] < NeededMinor) {
        const auto text = [](std::uint32_t major, std::uint32_t minor) {
            return std::to_string(major % 1000) + "." + std::to_string(minor % 1000);
        };
        return fail(MessageId::DataServerWrongVersion, text(NeededMajor, NeededMinor), text(version[0], version[1]));
    }
    started.client = dataServer().initial();
    // Client 0 means that the start failed. The server is then asked why; when it has nothing to
    // explain, the general message is given.
    if (started.client != 0) return MessageId::None;
    char text[257] = "";
    if (dataServer().explain(0, text, sizeof text) == NothingToExplain) return fail(MessageId::DataServerFailed);
    return fail(MessageId::DataServerNotStartedBecause, std::string(text));
}

void stopDataServer() {
    // The client ends before the process part it was opened under. Clearing `started` makes a
    // second call do nothing and lets qmdInitialize() start anew.
    if (started.client != 0) dataServer().final(started.client);
    if (started.process) dataServer().processTerminate(ProcessName);
    started = {};
}

}  // namespace

DataServer& dataServer() {
    // Built at the first call and shared by all callers.
    static DataServer functions;
    return functions;
}
QmdsClient dataServerClient() {
    return started.client;
}

namespace {
std::deque<std::string> serviceMessages;
}
void AddServiceMessage(std::string text) {
    serviceMessages.push_back(std::move(text));
}
std::size_t CountServiceMessages() {
    return serviceMessages.size();
}
std::string PopServiceMessage() {
    if (serviceMessages.empty()) return {};
    std::string text = std::move(serviceMessages.front());
    serviceMessages.pop_front();
    return text;
}
void ResetServiceMessages() {
    serviceMessages.clear();
}

// Takes the oldest message out of the queue, so a second call gives the next one, or an empty text
// when none is left.
std::string GetMirErrorMessage() {
    return PopServiceMessage();
}
std::string GetVodErrorMessage() {
    return GetMirErrorMessage();
}

Outcome qmdInitialize() {
    if (started.engine) return MessageId::None;
    const Outcome error = guarded([]() -> Outcome {
        registerRecordTypes();
        ResetServiceMessages();
        TRY(startDataServer());
        // A family without a start function counts as started; the first failure ends the loop.
        for (const Family& family : families()) TRY(family.start ? family.start() : MessageId::None);
        return MessageId::None;
    });
    if (error != MessageId::None) {
        stopDataServer();
        return error;
    }
    started.engine = true;
    language::keepCodePages();
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    localtime_r(&now, &local);
    // The local day of the start. A further qmdInitialize() returns early and doesn't renew it.
    session().today = dayNumber(local);
    return MessageId::None;
}

Outcome qmdTerminate() {
    const Outcome error = guarded([] {
        CleanWorkRP();
        if (started.engine)
            for (const Family& family : families())
                if (family.stop) family.stop();
        return MessageId::None;
    });
    stopDataServer();
    ResetServiceMessages();
    return error;
}

std::string GetServicesVersionText() {
    return language::GetBldFullVersion();
}
int GetServicesBuildNumber() {
    return language::GetBldFileBuildMajor();
}

std::string timeDif(long seconds) {
    char text[32];
    // 3,725 seconds give 01:02:05. Hours aren't turned into days: 360,000 seconds give 100:00:00.
    std::snprintf(text, sizeof text, "%2.2ld:%2.2ld:%2.2ld", seconds / 3600, seconds / 60 % 60, seconds % 60);
    return text;
}

void UpdatePreferences() {
    const language::PrefStruct& preferences = *language::GetPrefStructPtr();
    SetBatchLogDetailLevel(preferences.logDetailLevel);
    // Other warning levels leave this variable as it is.
    if (preferences.warningLevel == FullTrace) SetGMsgDetailLevelVar(2);
    for (const Family& family : families())
        if (family.preferencesChanged) family.preferencesChanged();
}

}  // namespace engine
