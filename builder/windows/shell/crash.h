// A program that crashes writes a last line into its trace, so that it can be told where it happened. The system's own
// handling follows.
#pragma once

namespace windows {

void traceCrashes();

}  // namespace windows
