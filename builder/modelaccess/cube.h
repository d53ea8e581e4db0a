// Cubes, the user classes that may open them, and currencies. Their settings stand in settings.h.
#pragma once

#include "builder/modelaccess/list.h"

namespace modelaccess {

class LwAssociation;
class LwCurrencyRate;
class LwUserClass;
struct CubeSettings;
struct CurrencyRateSettings;
struct CurrencySettings;
struct CurrencyTableSettings;
struct UserClassSettings;

// A cube, a cube group, or a member that the group has for one category.
class LwCube : public HandleOf<ObjectType::Cube> {
  public:
    using Settings = CubeSettings;
    using HandleOf::HandleOf;

    ObjectList<LwCube> cubes() const { return {*this, ObjectType::Cube}; }  // the members of a group
    ObjectList<LwUserClass> users() const { return {*this, ObjectType::UserClass}; }
};

class LwUserClass : public HandleOf<ObjectType::UserClass> {
  public:
    using Settings = UserClassSettings;
    using HandleOf::HandleOf;

    ObjectList<LwUserClass> userClasses() const { return {*this, ObjectType::UserClass}; }  // right below this one
};

class LwCurrencyTable : public HandleOf<ObjectType::CurrencyTable> {
  public:
    using Settings = CurrencyTableSettings;
    using HandleOf::HandleOf;

    ObjectList<LwAssociation> associations() const { return {*this, ObjectType::Association}; }
};

class LwCurrencyRecord : public HandleOf<ObjectType::Currency> {
  public:
    using Settings = CurrencySettings;
    using HandleOf::HandleOf;

    ObjectList<LwCurrencyRate> rates() const { return {*this, ObjectType::CurrencyRate}; }
};

class LwCurrencyRate : public HandleOf<ObjectType::CurrencyRate> {
  public:
    using Settings = CurrencyRateSettings;
    using HandleOf::HandleOf;
};

}  // namespace modelaccess
