// The lists that several kinds of objects have among their settings: associations and reports. Only this library
// includes it.
#pragma once

#include "builder/modelaccess/fields.h"

namespace engine {
struct Association;
}

namespace modelaccess {

Association readAssociation(engine::Ref<engine::Association> record);
Outcome writeAssociation(engine::Ref<engine::Association> record, const Association& wanted);
Outcome makeAssociation(engine::Ref<engine::Object> owner, const Association& wanted,
                        engine::Ref<engine::Association>& made);

std::vector<Association> associationsOf(engine::Ref<engine::Object> owner);
// What isn't in `wanted` goes; what names no object of the model is made.
Outcome setAssociations(engine::Ref<engine::Object> owner, const std::vector<Association>& wanted);

std::vector<Report> reportsOf(engine::Ref<engine::Object> owner);
Outcome setReports(engine::Ref<engine::Object> owner, const std::vector<Report>& wanted);

// Their fields. Associations come first: what the engine checks rests on them.
template <class Maker, class Settings>
auto associationField(std::vector<Association> Settings::*place) {
    auto field = Maker::own(
        "", place, [](auto record) { return associationsOf(record); },
        [](auto record, const auto& wanted) { return setAssociations(record, wanted); });
    field.writeBefore = std::exchange(field.writeAfter, {});
    return field;
}
template <class Maker, class Settings>
auto reportField(std::vector<Report> Settings::*place) {
    return Maker::own(
        "", place, [](auto record) { return reportsOf(record); },
        [](auto record, const auto& wanted) { return setReports(record, wanted); });
}

}  // namespace modelaccess
