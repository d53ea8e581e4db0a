// How each setting of cube definitions works. `Cuby...`, `Cube...` and `Borg...` functions all read this table.
#pragma once

#include "builder/engine/model/change.h"
#include "builder/engine/model/cube.h"
#include "builder/engine/model/fields.h"

namespace engine {

// What the members of a group have of a setting.
enum class Members {
    Own,     // each its own
    Pushed,  // the group's, written into them when it changes
    Asked,   // the group's, whatever stands in them
};

template <class Value>
struct CubeSetting {
    Value CubeDefinition::*field;
    Value otherwise;  // without a cube
    Members members = Members::Own;
    bool listed = false;  // the list of cubes shows it
};

inline constexpr CubeSetting EstimatedRows{&CubeDefinition::estimatedRows, 10'000'000u, Members::Asked};
inline constexpr CubeSetting PartitionSize{&CubeDefinition::desiredPartitionSize, 500'000u, Members::Asked};
inline constexpr CubeSetting PartitionLevels{&CubeDefinition::maximumPartitionLevels, 5u, Members::Asked};
inline constexpr CubeSetting MultiProcess{&CubeDefinition::multiProcess, false, Members::Asked};
inline constexpr CubeSetting Server{&CubeDefinition::onServer, false, Members::Pushed};
inline constexpr CubeSetting Filtered{&CubeDefinition::filtered, false, Members::Pushed};
inline constexpr CubeSetting Compress{&CubeDefinition::compress, false, Members::Pushed};
inline constexpr CubeSetting CacheCrosstabs{&CubeDefinition::cacheCrosstabs, false, Members::Pushed};
inline constexpr CubeSetting DrillThrough{&CubeDefinition::drillThrough, false, Members::Pushed};
inline constexpr CubeSetting AlternateFile{&CubeDefinition::useAlternateFileName, false, Members::Pushed};
inline constexpr CubeSetting Make{&CubeDefinition::makeCube, MakeCube::Default, Members::Own, true};
inline constexpr CubeSetting Optimization{&CubeDefinition::optimize, Optimize::Default};
inline constexpr CubeSetting Consolidation{&CubeDefinition::consolidate, Consolidate::Default};
inline constexpr CubeSetting Incremental{&CubeDefinition::incrementalUpdate, false};
inline constexpr CubeSetting Authenticator{&CubeDefinition::useAuthenticator, false};

template <class Value>
Value own(Ref<CubeDefinition> cube, const CubeSetting<Value>& setting) {
    return fieldOf(cube, setting.field, setting.otherwise);
}
template <class Value>
Value inForce(Ref<Cube> cube, const CubeSetting<Value>& setting) {
    const bool groups = cube && cube->group && setting.members == Members::Asked;
    return groups ? own(cube->group, setting) : own(cube, setting);
}
template <class Value>
void set(Ref<CubeDefinition> cube, const CubeSetting<Value>& setting, std::type_identity_t<Value> value) {
    if (change(cube, setting.field, value) && setting.listed) repaint({VisualKind::CubeList});
    const Ref<CubeGroup> group = setting.members == Members::Pushed ? as<CubeGroup>(cube) : Ref<CubeGroup>();
    if (group)
        for (Ref<Cube> member : cubesOf.of(group)) change(Ref<CubeDefinition>(member), setting.field, value);
}

bool isLocalContainer(std::string_view container);  // one that names no kind is
std::string legalFileName(std::string_view name);
// Where a cube will be written that its user still edits. `cube` is null for a new one.
struct PlannedCube {
    std::string name, file;  // as they were typed
    bool group = false, timePartitioned = false;
};
std::string plannedOutputName(Ref<CubeDefinition> cube, const PlannedCube& planned);
// Stores the full name of the file; refused when another cube writes it.
Outcome setResultFile(Ref<CubeDefinition> cube, std::string_view name);
void fillCubySettings(CubySettings& settings, Ref<CubeDefinition> cube);
// Takes a cube or group out of the model.
void releaseCube(Ref<CubeDefinition> cube);

}  // namespace engine
