// Cube definitions: their settings, and where they stand.
#include "builder/engine/model/cubeedit.h"
#include "builder/engine/model/services.h"
#include "builder/engine/model/subset.h"

namespace engine {
namespace {

// Names are compared after cleaning, so a text that cleans to the present name counts as no
// change. False means that another cube has the name, and then nothing has been touched.
bool setUniqueName(Ref<CubeDefinition> cube, std::string_view text) {
    const std::string name = cleanName(text);
    if (cube->name.view() == name) return true;
    const Ref<Cube> member = as<Cube>(cube);
    // A name is unique within its group, and 0 stands for no group. A cube of group 7 is looked up
    // under {7, name} and one outside under {0, name}, so the two may share a name.
    const Ref<CubeDefinition> other = cubesByName.find({member ? member->group.number : 0, findTag(name).number});
    if (other && other != cube) return false;
    // The index is searched by name, so the cube must leave it under the old one and come back
    // under the new one.
    cubesByName.remove(cube);
    changeName(cube, &CubeDefinition::name, name, {VisualKind::CubeList});
    cubesByName.add(cube);
    return true;
}

std::string ownOrGroups(Ref<Cube> cube, Tag CubeDefinition::*field) {
    const std::string own = textOf(cube, field);
    return own.empty() && cube ? textOf(cube->group, field) : own;
}

}  // namespace

Ref<CubeDefinition> CubyNextCuby(Ref<CubeDefinition> previous) {
    return nextIn(modelCubes, root(), previous);
}
void CubyListMove(Ref<CubeDefinition> cube, unsigned position) {
    // Members of a group stand in cubesOf and not in this list, so a call for one of them does
    // nothing.
    if (!modelCubes.contains(cube)) return;
    moveTo(modelCubes, root(), cube, position);
    ChangeScope::repaint(VisualKind::CubeList, Paint::NameChanged);
    ObjectNoteUpdate(cube, UpdateAction::CubeList);
}
CubeKind CubyType(Ref<CubeDefinition> cube) {
    return fieldOf(cube, &CubeDefinition::kind);
}
CubeStatus CubyStatus(Ref<CubeDefinition> cube) {
    // Only a Cube has a status; a group is handed on as no cube.
    return CubeStatusOf(as<Cube>(cube));
}
bool CubyPartOfVC(Ref<CubeDefinition> cube) {
    // A member is judged by its group, a group by itself.
    const Ref<Cube> member = as<Cube>(cube);
    return BorgVirtualCube(member ? member->group : as<CubeGroup>(cube));
}

// ---- Names

std::string CubyGetName(Ref<CubeDefinition> cube) {
    return textOf(cube, &CubeDefinition::name);
}
void CubySetName(Ref<CubeDefinition> cube, std::string_view name) {
    // A refused name leaves the cube with its old one.
    if (!setUniqueName(cube, name)) fail(MessageId::CubeNameTaken);
}
std::string CubyGetMeasureName(Ref<CubeDefinition> cube) {
    return textOf(cube, &CubeDefinition::measureName);
}
void CubySetMeasureName(Ref<CubeDefinition> cube, std::string_view name) {
    changeName(cube, &CubeDefinition::measureName, name, {VisualKind::CubeList});
}
std::string CubyGetSpecifiedFileName(Ref<CubeDefinition> cube) {
    return textOf(cube, &CubeDefinition::specifiedFileName);
}
std::string CubyGetResultFileName(Ref<CubeDefinition> cube) {
    return textOf(cube, &CubeDefinition::resultFileName);
}
std::string CubyAltFileName(Ref<CubeDefinition> cube) {
    return textOf(cube, &CubeDefinition::alternateFileName);
}
std::string CubyGetAltFileName(Ref<CubeDefinition> cube) {
    return CubyAltFileName(cube);
}
std::string CubyGetContainer(Ref<CubeDefinition> cube) {
    return textOf(cube, &CubeDefinition::container);
}
void CubySetContainer(Ref<CubeDefinition> cube, std::string_view container) {
    changeName(cube, &CubeDefinition::container, container, {VisualKind::CubeList});
}

// ---- Passwords

ClearText CubyGetPassword(Ref<CubeDefinition> cube) {
    return cube ? openSecret(cube->password) : ClearText();
}
void CubySetPassword(Ref<CubeDefinition> cube, const ClearText& password) {
    const ClearText before = CubyGetPassword(cube);
    if (before == password) return;
    // What opens the file that was built last. An empty password is one, too.
    if (!cube->passwordChanged) {
        edit(cube).passwordChanged = true;
        setSecret(edit(cube).previousPassword, before);
    }
    setSecret(edit(cube).password, password);
    noteChanged(cube);
}
// When it returns false, `password` is left as the caller had it.
bool previousPassword(Ref<CubeDefinition> cube, ClearText& password) {
    if (!cube->passwordChanged) return false;
    password = openSecret(cube->previousPassword);
    return true;
}
void forgetPreviousPassword(Ref<CubeDefinition> cube) {
    if (!cube->passwordChanged) return;
    // With the mark cleared, the next change remembers the password that is in force then.
    edit(cube).passwordChanged = false;
    setSecret(edit(cube).previousPassword, {});
}

// ---- Settings of the table

std::uint32_t CubyEstimatedRows(Ref<CubeDefinition> cube) {
    return own(cube, EstimatedRows);
}
std::uint32_t CubyDesiredPartitionSize(Ref<CubeDefinition> cube) {
    return own(cube, PartitionSize);
}
std::uint32_t CubyMaxNumPartLevels(Ref<CubeDefinition> cube) {
    return own(cube, PartitionLevels);
}
MakeCube CubyMakeCube(Ref<CubeDefinition> cube) {
    return own(cube, Make);
}
void CubySetMakeCube(Ref<CubeDefinition> cube, MakeCube make) {
    set(cube, Make, make);
}
Optimize CubyOptimize(Ref<CubeDefinition> cube) {
    return own(cube, Optimization);
}
Consolidate CubyConsolidate(Ref<CubeDefinition> cube) {
    return own(cube, Consolidation);
}
bool CubyIncrUpdate(Ref<CubeDefinition> cube) {
    return own(cube, Incremental);
}
bool CubyServer(Ref<CubeDefinition> cube) {
    return own(cube, Server);
}
bool CubyFilteredNA(Ref<CubeDefinition> cube) {
    return own(cube, Filtered);
}
bool CubyCompress(Ref<CubeDefinition> cube) {
    return own(cube, Compress);
}
bool CubyMultiProcess(Ref<CubeDefinition> cube) {
    return own(cube, MultiProcess);
}
bool CubyCacheCrossTabs(Ref<CubeDefinition> cube) {
    return own(cube, CacheCrosstabs);
}
bool CubyDrillThrough(Ref<CubeDefinition> cube) {
    return own(cube, DrillThrough);
}
void CubySetDrillThrough(Ref<CubeDefinition> cube, bool on) {
    set(cube, DrillThrough, on);
}
bool CubyUseAltFileName(Ref<CubeDefinition> cube) {
    // A group decides this for all its members, so a member's own setting doesn't count here.
    const Ref<Cube> member = as<Cube>(cube);
    return own(member && member->group ? Ref<CubeDefinition>(member->group) : cube, AlternateFile);
}
void CubySetUseAltFileName(Ref<CubeDefinition> cube, bool on) {
    const Ref<Cube> member = as<Cube>(cube);
    // For a member this does nothing, in keeping with CubyUseAltFileName, which would read the
    // group's setting anyway.
    if (!member || !member->group) set(cube, AlternateFile, on);
}
bool CubyUseAuthenticator(Ref<CubeDefinition> cube) {
    return own(cube, Authenticator);
}
void CubySetUseAuthenticator(Ref<CubeDefinition> cube, bool on) {
    set(cube, Authenticator, on);
}
Ref<SignOn> CubyDbId(Ref<CubeDefinition> cube) {
    return fieldOf(cube, &CubeDefinition::database);
}
void CubySetDbId(Ref<CubeDefinition> cube, Ref<SignOn> database) {
    change(cube, &CubeDefinition::database, database);
}
std::uint32_t CubyAsCubeId(Ref<CubeDefinition> cube) {
    return fieldOf(cube, &CubeDefinition::serverCube);
}
void CubySetAsCubeId(Ref<CubeDefinition> cube, std::uint32_t id) {
    change(cube, &CubeDefinition::serverCube, id);
}
void CubySetWdCubeId(Ref<CubeDefinition> cube, std::uint32_t id) {
    change(cube, &CubeDefinition::directoryCube, id);
}
Ref<Subset> CubyScope(Ref<CubeDefinition> cube) {
    return fieldOf(cube, &CubeDefinition::scope);
}

// ---- Cubes, with what members leave to their group

Ref<Cube> CubeNextCube(Ref<Cube> previous) {
    Ref<CubeDefinition> at = previous;
    if (previous && previous->group) {
        if (const Ref<Cube> next = cubesOf.next(previous->group, previous)) return next;
        // After the last member the walk goes on from the group, because the model's list knows
        // only that.
        at = previous->group;
    }
    while ((at = CubyNextCuby(at))) {
        const Ref<CubeGroup> group = as<CubeGroup>(at);
        // An empty group yields no cube, and the loop moves on to the next entry.
        if (const Ref<Cube> cube = group ? cubesOf.first(group) : as<Cube>(at)) return cube;
    }
    return {};
}
void CubeListLink(Ref<Cube> cube, unsigned position) {
    // The group must be cleared before the cube enters cubesByName, where names are looked up by
    // group and a cube of the model's list belongs under 0.
    if (cube->group) edit(cube).group = nullptr;
    addAt(modelCubes, root(), cube, position);
    cubesByName.add(cube);
    repaint({VisualKind::CubeList});
}
void CubeListMove(Ref<Cube> cube, unsigned position) {
    CubyListMove(cube, position);
}

CubeStatus CubeStatusOf(Ref<Cube> cube) {
    return fieldOf(cube, &Cube::status, CubeStatus::Ok);
}
void CubeSetStatus(Ref<Cube> cube, CubeStatus status) {
    // Without a real change there is nothing to repaint, and the incremental state needn't be
    // worked out again.
    if (!change(cube, &Cube::status, status)) return;
    repaint({VisualKind::CubeGroupSheet, VisualKind::CubeSheet, VisualKind::CubeList});
    ApplicationUpdateIncrementalState();
}
bool CubeGetIncrUpdate(Ref<Cube> cube) {
    // Either setting is enough: a member can't switch off what its group has switched on.
    return own(cube, Incremental) || (cube && cube->group && own(cube->group, Incremental));
}
Ref<Subset> CubeScope(Ref<Cube> cube) {
    const Ref<Subset> scope = CubyScope(cube);
    // The second test keeps a null cube from being asked for its group.
    return scope || !cube ? scope : CubyScope(cube->group);
}
std::uint32_t CubeDesiredPartitionSize(Ref<Cube> cube) {
    return inForce(cube, PartitionSize);
}
std::uint32_t CubeEstimatedRows(Ref<Cube> cube) {
    return inForce(cube, EstimatedRows);
}
std::uint32_t CubeMaxNumPartLevels(Ref<Cube> cube) {
    return inForce(cube, PartitionLevels);
}
bool CubeMultiProcess(Ref<Cube> cube) {
    return inForce(cube, MultiProcess);
}
bool CubeCanAutoPartition(Ref<Cube> cube) {
    // Only a group can forbid it; a cube on its own, or none at all, may.
    return !cube || !cube->group || BorgCanAutoPartition(cube->group);
}
bool CubeCompress(Ref<Cube> cube) {
    return CubyCompress(cube);
}

std::string CubeGetContainer(Ref<Cube> cube) {
    const std::string own = CubyGetContainer(cube);
    // A cube without a group keeps its text as it is, however many fields it has.
    if (!cube || !cube->group) return own;
    const std::string groups = CubyGetContainer(cube->group);
    // Cuts out one field between semicolons, counted from 0. A field beyond the end comes out
    // empty: "a" has "a" at 0 and nothing at 1.
    const auto field = [](std::string_view container, unsigned index) {
        for (; index > 0 && !container.empty(); --index) {
            const std::size_t end = container.find(';');
            container.remove_prefix(end == std::string_view::npos ? container.size() : end + 1);
        }
        return std::string(container.substr(0, container.find(';')));
    };
    // An empty field counts as not given, so a member can't blank out what its group says.
    const auto ownOr = [&](unsigned index) {
        const std::string value = field(own, index);
        return value.empty() ? field(groups, index) : value;
    };
    // The third field is never taken from the group. Own ";b;x" with the group's "s;a;y" gives
    // "s;b;x". Both semicolons are written even around empty fields, which keeps the positions
    // fixed.
    return ownOr(0) + ';' + ownOr(1) + ';' + field(own, 2);
}
bool IsCubeLocal(Ref<Cube> cube) {
    return isLocalContainer(CubeGetContainer(cube));
}

std::uint8_t CubeUpdateLock(Ref<Cube> cube) {
    // The lowest value that is handed out: a stored 0 becomes 1, while a stored 3 stays 3. Outside
    // a virtual cube the stored lock isn't considered.
    constexpr std::uint8_t None = 1;
    if (!cube || !BorgVirtualCube(cube->group)) return None;
    return std::max(cube->updateLock, None);
}
Ref<Category> CubeCategory(Ref<Cube> cube) {
    return fieldOf(cube, &Cube::category);
}
Ref<CubeGroup> CubeMom(Ref<Cube> cube) {
    return fieldOf(cube, &Cube::group);
}
std::uint32_t CubeCreationStamp(Ref<Cube> cube) {
    return fieldOf(cube, &Cube::creationStamp);
}
bool CubeDrillThrough(Ref<Cube> cube) {
    return CubyDrillThrough(cube);
}
void CubeSetDrillThrough(Ref<Cube> cube, bool on) {
    CubySetDrillThrough(cube, on);
}
std::string cubeEffectiveName(Ref<Cube> cube) {
    return ownOrGroups(cube, &CubeDefinition::name);
}
std::string cubeEffectiveMeasureName(Ref<Cube> cube) {
    return ownOrGroups(cube, &CubeDefinition::measureName);
}
ClearText cubeEffectivePassword(Ref<Cube> cube) {
    const ClearText own = CubyGetPassword(cube);
    // An empty password leaves the choice to the group, so a member can't do without one if its
    // group has one.
    return own.empty() && cube ? CubyGetPassword(cube->group) : own;
}
Ref<SignOn> cubeEffectiveDatabase(Ref<Cube> cube) {
    const Ref<SignOn> own = CubyDbId(cube);
    return own || !cube ? own : CubyDbId(cube->group);
}
Consolidate cubeEffectiveConsolidate(Ref<Cube> cube) {
    const Consolidate own = CubyConsolidate(cube);
    // Default is the value that defers to the group; any other setting of the cube stands.
    return own == Consolidate::Default && cube ? CubyConsolidate(cube->group) : own;
}

// ---- Reports

Ref<Report> CubyAddReport(Ref<CubeDefinition> cube, std::string_view name, std::string_view description) {
    return ObjectAddReport(cube, name, description);
}
void CubyRemoveReport(Ref<CubeDefinition>, Ref<Report> report) {
    ObjectRemoveReport(report);
}
Ref<Report> CubyNextReport(Ref<CubeDefinition> cube, Ref<Report> previous) {
    return ObjectNextReport(cube, previous);
}
std::string CubyReportGetReportName(Ref<Report> report) {
    return ObjectReportGetReportName(report);
}
std::string CubyReportGetDescription(Ref<Report> report) {
    return ObjectReportGetDescription(report);
}

Ref<Report> CubeNextEffectiveReport(Ref<Cube> cube, Ref<Report> previous) {
    // Group reports come first, then the cube's own. The report's owner tells which of the two
    // lists the walk is in; a start without `previous` begins with the group.
    const bool inGroup = cube->group && (!previous || previous->object == cube->group->id);
    if (inGroup)
        if (const Ref<Report> next = ObjectNextReport(cube->group, previous)) return next;
    // When the group's list has run out, the cube's own list starts from its beginning, as
    // `previous` has no place in it. With g1 and g2 in the group and c1 in the cube, the walk
    // yields g1, g2, c1.
    return ObjectNextReport(cube, inGroup ? Ref<Report>() : previous);
}
Ref<Report> CubeAddReport(Ref<Cube> cube, std::string_view name, std::string_view description) {
    return ObjectAddReport(cube, name, description);
}
Outcome CubeRemoveReport(Ref<Cube> cube, Ref<Report> report) {
    // A report met through CubeNextEffectiveReport may belong to the group, and removing it here
    // would take it from the other members too.
    if (report->object != cube->id) return fail(MessageId::ReportIsInherited);
    ObjectRemoveReport(report);
    return MessageId::None;
}
Ref<Report> CubeNextReport(Ref<Cube> cube, Ref<Report> previous) {
    return ObjectNextReport(cube, previous);
}
Ref<Report> CubeFindReportByName(Ref<Cube> cube, std::string_view name) {
    return ObjectFindReportByName(cube, name);
}
std::string CubeReportGetReportName(Ref<Report> report) {
    return ObjectReportGetReportName(report);
}
std::string CubeReportGetDescription(Ref<Report> report) {
    return ObjectReportGetDescription(report);
}

// ---- Windows

Ref<Visual> CubePSCreate() {
    return windowOf(VisualKind::CubeSheet);
}
// Windows added here are taken away again with CubyLWDelete.
Ref<Visual> CubyLWCreate() {
    return addWindow(VisualKind::CubeList);
}
void CubyLWDelete(Ref<Visual> list) {
    removeWindow(list);
}
Ref<Visual> BorgPSCreate() {
    return windowOf(VisualKind::CubeGroupSheet);
}

}  // namespace engine
