// The model as text: reading and writing .mdl files, and running statements on the open model.
#pragma once

#include <cstdio>
#include <string>
#include <string_view>

#include "builder/engine/session/session.h"

namespace engine {

// ---- Reading. All give what stopped them, with its parameters; statements before it stay.

// A whole model or a list of statements; `path` stands for the file in messages.
Outcome ApplicationImportModel(std::FILE* file, const std::string& path);
// The older formats of definitions and generations, which are no longer read.
Outcome ApplicationImportDef(std::FILE* file, const std::string& path);
Outcome ApplicationImportGen(std::FILE* file, const std::string& path);
// Statements from memory.
Outcome ApplicationImportModelBuffer(std::string_view text);

// ---- Writing

// The whole model, in the forms that were chosen. The caller replaces the old file only after success.
Outcome ApplicationExportModel(std::FILE* file);

// What an export writes: the plain model (at the start); with 1 the statements that make it, with anything else all
// three: plain, and made without and with ids.
int TurnMdlVerbOutputOn(int level);  // gives the level less 1
void TurnServerVerbOutputOn();
void TurnUniqueIdOutputOff();
bool serverEcho();  // what goes to a build server is also kept in files

// The parts of an export: the model as plain statements, or as those that make it, with or without the one that begins
// a new model. They throw WriteFailure.
class Writer;
void MdlWritePlainModel(Writer& writer);
void MdlWriteMakeModel(Writer& writer);
void MdlWriteVerbModel(Writer& writer);

}  // namespace engine
