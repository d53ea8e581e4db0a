// The batch log: one line for each message, with time, level and object.
#pragma once

#include <cstdio>
#include <string>
#include <string_view>

#include "builder/engine/session/session.h"

namespace engine {

// Writes a line when the log is open and its level is at least the line's. What is no printable character becomes a
// blank, so a message is always one line.
void BatchLogFile_LogMessage(std::string_view text, int level, Ref<Object> about = {}, Answer answer = Answer::None);

void SetBatchLogFilePtr(std::FILE* file);
std::FILE* GetBatchLogFilePtr();
void SetBatchLogFileName(std::string name);
const std::string& GetBatchLogFileName();
void SetBatchLogDetailLevel(int level);
int GetBatchLogDetailLevel();
void CloseBatchLogFile();

// Opens the log that the preferences name, or one named like the model, and writes its head. A log that another product
// wrote is continued, one of our own is begun anew unless the preferences say to append.
void openBatchLog(const std::string& modelPath);

}  // namespace engine
