// Whether there is a region whose settings localeValue() gives.
#pragma once

namespace platform {

// False where programs run without a user, as cron starts them; then all settings are those of the United States.
bool hasRegion();

}  // namespace platform
