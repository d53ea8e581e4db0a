// What each kind of data source has: one row for each that windows offer. No kind has a class of its own.
#pragma once

#include <span>
#include <vector>

#include "builder/modelaccess/codes.h"

namespace modelaccess {

// What else is to be said of a source beside its file.
enum class SourceOption : std::uint8_t { None, CharacterSet, DataRange, IsolationLevel, PackageModel };

struct SourceKind {
    SourceType type;
    MessageId name;        // "Delimited-field text"
    MessageId fileFilter;  // of file dialogs: "dBase tables (*.dbf)|*.dbf|"
    MessageId newName;     // of a source without a name: "<New dBase table>"
    bool separator;        // its fields are separated by a character that the user gives
    bool onServer;         // a build server can read it, at a path of its own
    SourceOption option;
    bool authentication = false;  // only users of the security directory can read it
};
std::span<const SourceKind> sourceKinds();
const SourceKind* sourceKind(SourceType type);  // null when no row has it

bool isKelvane(SourceType type);  // such models can't be read any more

// The rows that a list offers, in their order.
enum class KelvaneKinds : std::uint8_t { All, WithoutQueries, None };
std::vector<const SourceKind*> offeredKinds(KelvaneKinds kelvane = KelvaneKinds::None);

}  // namespace modelaccess
