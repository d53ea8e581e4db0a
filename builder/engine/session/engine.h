// Starting and stopping the engine.
//
//     if (Outcome error = qmdInitialize(); error != MessageId::None) ...
//     ModelFileOpenIL("sales.lmi");
//     ...
//     ShutDownApp();
#pragma once

#include <cstdint>
#include <deque>
#include <string>

#include "builder/engine/session/session.h"
#include "dataserver/api/qmds.h"

namespace engine {

// 0 or a message. Started once; after a failure the next call tries again.
Outcome qmdInitialize();
Outcome qmdTerminate();

std::string GetServicesVersionText();
int GetServicesBuildNumber();
// "02:14:09"
std::string timeDif(long seconds);

// Sets log and traces as the preferences say.
void UpdatePreferences();

// Messages of services below the engine, in the order in which they came.
void AddServiceMessage(std::string text);
std::size_t CountServiceMessages();
std::string PopServiceMessage();  // takes the oldest one; "" when there is none
void ResetServiceMessages();
std::string GetMirErrorMessage();  // the same for programs around the engine
std::string GetVodErrorMessage();

// The functions of the data-server API that the start needs; tests put others in their place.
struct DataServer {
    decltype(&qmdsProcessInitialize) processInitialize = qmdsProcessInitialize;
    decltype(&qmdsProcessTerminate) processTerminate = qmdsProcessTerminate;
    decltype(&qmdsGetVersionInfo) versionInfo = qmdsGetVersionInfo;
    decltype(&qmdsInitial) initial = qmdsInitial;
    decltype(&qmdsExplain) explain = qmdsExplain;
    decltype(&qmdsFinal) final = qmdsFinal;
};
DataServer& dataServer();
QmdsClient dataServerClient();  // 0 while the engine isn't started

}  // namespace engine
