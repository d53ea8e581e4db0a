/*
 * Connects Dimvaults with the sheets of the builder: their name, icon, commands and pages, and the
 * texts for their status and creation. CubeKind is registered once for the object type and gives
 * out a CubeCopy for each Dimvault that is edited or newly inserted. When that copy is written
 * back, reports removed from a group are also taken from its members.
 */
#include "builder/windows/sheets/cubes/cubesheet.h"

#include "builder/windows/kinds.h"
#include "builder/windows/sheets/cubes/cubepages.h"
#include "builder/windows/sheets/shared/measurespage.h"
#include "builder/windows/sheets/shared/reportspage.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/shell/builderwindow.h"

namespace windows {

void CubeCopy::update() {
    const LwCube cube = edit.object();
    // Must be read before EditCopy::update(), which writes the edited list over it. For a new
    // Dimvault or one that isn't a group it stays empty, and the members are left alone.
    const std::vector<Report> before = cube && cube.isGroup() ? Edit<LwCube>(cube)->reports : std::vector<Report>();
    EditCopy::update();
    if (!before.empty()) removeFromMembers(cube, before, edit->reports);
}

std::unique_ptr<EditedObject> CubeKind::copy(Edit<LwCube> edit) const {
    return std::make_unique<CubeCopy>(std::move(edit));
}
std::string CubeKind::name(const LwObject&) const {
    return textOf(MessageId::KindDimvaultObject);
}
// A member is off with its group, too.
const char* CubeKind::icon(const LwObject& object) const {
    const LwCube cube(object);
    if (!cube) return "cube";
    const LwCube group = cube.group();
    const MakeCube own = Edit<LwCube>(cube)->makeCube;
    // Default in a member means the setting of its group: off if the group is off. A setting of
    // its own other than Default decides by itself.
    const bool isOff = (group && own == MakeCube::Default ? Edit<LwCube>(group)->makeCube : own) == MakeCube::Off;
    if (group) return isOff ? "cube-member-off" : "cube-member";
    if (cube.isGroup()) return isOff ? "cube-group-off" : "cube-group";
    return isOff ? "cube-off" : "cube";
}
std::string CubeKind::nameLabel(const LwObject&) const {
    return textOf(MessageId::DimvaultNameLabel);
}
std::span<const ObjectHandler> CubeKind::commands() const {
    return cubeCommands();
}

std::vector<PageMaker> CubeKind::pages(const LwObject& cube) const {
    const bool isMember = cube && LwCube(cube).group(), isNew = !cube;
    // This and the next condition look at the copy being edited, so choices not yet applied count.
    // The cast to a reference throws if the object edited isn't a Dimvault.
    const auto dividesItself = [](EditedObject& edited) {
        const Optimize optimize = dynamic_cast<EditCopy<LwCube>&>(edited).edit->optimize;
        return optimize == Optimize::AutoPartition || optimize == Optimize::Default;
    };
    // Takes isNew by value, since the function is kept in the page list beyond this call.
    const auto canBeGroup = [isNew](EditedObject& edited) {
        return isNew || dynamic_cast<EditCopy<LwCube>&>(edited).edit->group.dimension;
    };
    std::vector<PageMaker> pages{page<CubeOutputPage>("Output", 176), page<CubeGeneralPage>("General", 177),
                                 page<CubeProcessingPage>("Processing", 175), reportsPage<LwCube>()};
    // Members get neither dimensions, partitions nor measures of their own.
    if (!isMember) {
        pages.push_back(page<CubeDimensionPage>("Dimensions", 182));
        pages.push_back(page<CubePartitionPage>("Auto-Partition", 183, dividesItself));
        pages.push_back(includedMeasuresPage<LwCube>());
    }
    pages.push_back(page<CubeGroupPage>("Cube Group", 180, canBeGroup));
    return pages;
}

std::unique_ptr<EditedObject> CubeKind::insert(const LwObject&, BuilderWindow& window) const {
    return copy(window.document().model().newCube());
}

std::string statusText(const LwCube& cube) {
    // Such a group gets no status text; one partitioned by time does.
    if (cube.isGroup() && !cube.isPartitionedByTime()) return {};
    // The status is the place in the list of texts, so both must keep the same order.
    return entries(MessageId::ListCubeStatus).at(static_cast<std::size_t>(cube.status()));
}

std::string creationText(const LwCube& cube) {
    const std::vector<std::string> names = entries(MessageId::ListMakeCube);
    // Codes count from 1, places from 0: code 1 takes the first name. A code without a name makes
    // at() throw.
    const auto nameOf = [&](MakeCube code) { return names.at(static_cast<std::size_t>(code) - 1); };
    const MakeCube own = Edit<LwCube>(cube)->makeCube;
    const LwCube group = cube.group();
    if (own == MakeCube::Off) return nameOf(own);
    // Outside a group Default amounts to On.
    if (!group || own != MakeCube::Default) return nameOf(MakeCube::On);
    // Shows both settings: a member on Default in a group that is off gets the name of Default
    // followed by that of Off in brackets.
    return nameOf(own) + "(" + nameOf(Edit<LwCube>(group)->makeCube) + ")";
}

void addCubeSheets(Registry& registry) {
    // Static, so that it lasts beyond this call for the registry.
    static const CubeKind cube;
    registry.add(ObjectType::Cube, cube);
}

}  // namespace windows
