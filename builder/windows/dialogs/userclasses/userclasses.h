// Chooses the user classes that a model takes from the security directory.
#pragma once

namespace windows {

class BuilderWindow;

// False: cancelled.
bool browseUserClasses(BuilderWindow& window);

}  // namespace windows
