// Before a build, and for dialogs: the sign-ons that databases need, and what a source file has to offer.
#pragma once

#include "builder/engine/model/cube.h"
#include "builder/engine/model/source.h"

namespace engine {

// Asks for every user and password that a build needs, so that nothing interrupts it later. The first refusal ends it.
// Null: all cubes.
Outcome LoadPasswordsForCreate(Ref<CubeDefinition> cube = {});
// Those of the queries that make categories, or that give data to cubes. Null: all queries.
enum class PasswordsFor : bool { Categories, Cubes };
Outcome LoadQueryPasswords(Ref<Query> query = {}, PasswordsFor use = PasswordsFor::Categories);

// Whether the modeller may edit the columns that a source of this type has.
bool ModifyColumnsPermitted(SourceType type);

// Gives the tables or named ranges of a source file to the host's list.
Outcome LoadDataRangeCombobox(int list, std::string_view path, SourceType type);
// One after the other: the name at a position, which moves on. Empty behind the last.
Outcome LoadDataRangeIL(std::string_view path, SourceType type, std::size_t& position, std::string& name);

}  // namespace engine
