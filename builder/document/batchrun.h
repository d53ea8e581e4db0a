// A model's build without a window, for servers and scripts: what the command line asks for, step by step.
//
// Messages go to standard error and the log. The result is the program's exit code, 0 only when every step that was
// asked for succeeded; the report on partitions doesn't count.
#pragma once

#include "builder/document/commandline.h"

namespace document {

int runBatch(const CommandLine& line);

}  // namespace document
