// The security directory: who the user is, and the user classes, sign-ons and cube settings that come from it. Nothing
// here is needed for a model to work: without a directory, or after a refused log-on, the session goes on without it.
#pragma once

#include "builder/engine/model/secret.h"

namespace engine {

// ---- Log-on. `keepRoot`: the model's root class may differ from the directory's.

MessageId ApplicationTurnOnSecurity(bool interactive, bool keepRoot = false);
void ApplicationTurnOffSecurity();
void ResetSecurity();
void TerminateSecurity();
MessageId InheritSecurity(std::int64_t session);
std::int64_t GetAppSecurityKnob();  // the session; -1 without one
bool GetLogOnUserClass(std::uint32_t& directoryClass);
std::string GetAuthDefaultNameSpace();

// ---- Taking over what the directory has

MessageId UILoadUserClasses(bool interactive);
MessageId PreprocessingForLoadingUserClasses(bool interactive);
MessageId PostprocessingForLoadingUserClasses(bool changed);
MessageId UpdateAthenticatorInfo(bool interactive);
MessageId UpdateDbFromWD();
MessageId UpdateCubeFromWD();
void ClearUseAuthenticatorFlags();
MessageId LoadWDAutoAccessInformation();
void FreeWDAutoAccessInformation();

}  // namespace engine
