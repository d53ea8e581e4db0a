// Cubes, the user classes that may open them, and currencies. Their settings stand in settings.h.
#pragma once

#include "builder/modelaccess/dimension.h"
#include "platform/cipher/cleartext.h"

namespace modelaccess {

class LwCurrencyRate;
class LwCurrencyRecord;
class LwUserClass;
struct CubeSettings;
struct CurrencyRateSettings;
struct CurrencySettings;
struct CurrencyTableSettings;
struct UserClassSettings;

// A part of a built cube's rows.
struct Partition {
    unsigned level = 0;
    LwDimension dimension{};  // both are empty for rows that belong to no category
    LwCategory category{};
    std::uint32_t rows = 0;
};

// A cube that the security directory lists for the user.
struct DirectoryCube {
    std::uint32_t id = 0;
    std::string name{}, container{}, description{}, userClass{};
    platform::ClearText password{};
};

// A cube, a cube group, or a member that the group has for one category. Groups get their members at their update().
class LwCube : public HandleOf<ObjectType::Cube> {
  public:
    using Settings = CubeSettings;
    using HandleOf::HandleOf;

    ObjectList<LwCube> cubes() const { return {*this, ObjectType::Cube}; }  // the members of a group
    ObjectList<LwUserClass> users() const { return {*this, ObjectType::UserClass}; }
    bool isGroup() const;
    LwCube group() const;              // that it is a member of; empty for others
    LwCategory category() const;       // whose rows a member has
    bool isPartitionedByTime() const;  // or a member of a group that is
    // Whether it has this setting, by the name that scripts use. Members leave most to their group, and only groups
    // have a dimension and levels. What a cube doesn't have can't be changed.
    bool has(std::string_view setting) const;
    // Whether people of this class may open it: the class is among its users, or below one of them.
    bool isFor(const LwUserClass& user) const;

    // ---- The built file

    CubeStatus status() const;  // of a group that is partitioned by time: that of its members together
    std::string file() const;   // that a build writes; of other groups their members' folder
    std::uint32_t creationStamp() const;
    bool isInUse() const;  // another program has it open
    // Throws when the file is missing, damaged, or can't be opened.
    std::vector<Partition> partitions() const;
    bool canCompress() const;  // it isn't packed yet
    void compress() const;
    void adopt() const;  // takes the file that is there for the cube's own
};

// A class of the people who open cubes. What it sees of a dimension never is more than the class above it sees.
class LwUserClass : public HandleOf<ObjectType::UserClass> {
  public:
    using Settings = UserClassSettings;
    using HandleOf::HandleOf;

    ObjectList<LwUserClass> userClasses() const { return {*this, ObjectType::UserClass}; }  // right below this one
    ObjectList<LwView> views() const { return {*this, ObjectType::View}; }  // of dimensions that it doesn't see whole
    std::string directoryDescription() const;                               // that the security directory gives it
    std::uint32_t directoryClass() const;                                   // its number there; 0 for none
    // What it sees of a dimension; empty when that is all.
    LwView view(const LwDimension& dimension) const;
    // It sees again what the class above sees, and so do all below it.
    void resetView(const LwDimension& dimension) const;
};

class LwCurrencyTable : public HandleOf<ObjectType::CurrencyTable> {
  public:
    using Settings = CurrencyTableSettings;
    using HandleOf::HandleOf;

    ObjectList<LwAssociation> associations() const { return {*this, ObjectType::Association}; }
    LwCurrencyRecord defaultCurrency() const;
};

class LwCurrencyRecord : public HandleOf<ObjectType::Currency> {
  public:
    using Settings = CurrencySettings;
    using HandleOf::HandleOf;

    ObjectList<LwCurrencyRate> rates() const { return {*this, ObjectType::CurrencyRate}; }
    bool isDefault() const;  // of the base table
    bool isEuro() const;     // the default of the euro table
    // Makes its rates anew, with those that its table has for all dates.
    void resetRates() const;
};

class LwCurrencyRate : public HandleOf<ObjectType::CurrencyRate> {
  public:
    using Settings = CurrencyRateSettings;
    using HandleOf::HandleOf;
};

}  // namespace modelaccess
