// The model as text: reading and writing .mdl files, and running statements on the open model.
#pragma once

#include <cstdio>
#include <string>
#include <string_view>

#include "builder/engine/session/session.h"

namespace engine {

struct Calculation;

// ---- Reading. All give what stopped them, with its parameters; statements before it stay.

// A whole model or a list of statements; `path` stands for the file in messages.
MessageId ApplicationImportModel(std::FILE* file, const std::string& path);
// The older formats of definitions and generations, which are no longer read.
MessageId ApplicationImportDef(std::FILE* file, const std::string& path);
MessageId ApplicationImportGen(std::FILE* file, const std::string& path);
// Statements from memory.
MessageId ApplicationImportModelBuffer(std::string_view text);

// ---- Writing

// The whole model, in the forms that were chosen. The caller replaces the old file only after success.
MessageId ApplicationExportModel(std::FILE* file);

// What an export writes: the plain model (at the start); with 1 the statements that make it, with anything else all
// three: plain, and made without and with ids.
void TurnMdlVerbOutputOn(int level);
void TurnServerVerbOutputOn();
void TurnUniqueIdOutputOff();

}  // namespace engine
