// Associations bind a dimension, level, measure or currency table to a source column by the column's name.
#pragma once

#include "builder/engine/model/object.h"

namespace engine {

enum class AssociationRole : std::uint8_t {
    None,
    Source,
    Label,
    Description,
    Tag,  // short name
    CategoryCode,
    OrderBy,  // its context is the drill path that it orders
    Rate,
    CountryCode,
    CurrencyDate,
    DrillThrough,
};
enum class AssociationType : std::uint8_t { None, Column, PackageItem };

struct Association : Object {
    AssociationRole role = AssociationRole::None;
    AssociationType kind = AssociationType::None;
    Tag label;
    ObjectId owner = 0;
    ObjectId context = 0;
    Tag reference;             // the name of the column
    Links<Association> links;  // the owner's associations
    RECORD(Association, Object, role, kind, label, owner, context, reference, links)
};
inline constexpr List associationsOf{&AssociationBlock::associations, &Association::links};

}  // namespace engine
