// The sheet of a Dimvault, of a group of them, and of a group's member.
#pragma once

#include "builder/windows/sheets/cubes/cubechoices.h"
#include "builder/windows/shell/objectkind.h"

namespace windows {

// What a group no longer has goes from its members, too.
class CubeCopy : public EditCopy<LwCube> {
  public:
    using EditCopy::EditCopy;
    void update() override;
};

class CubeKind : public EditedKind<LwCube> {
  public:
    std::unique_ptr<EditedObject> copy(Edit<LwCube> edit) const override;
    std::string name(const LwObject&) const override;
    const char* icon(const LwObject& cube) const override;
    std::string nameLabel(const LwObject&) const override;
    std::span<const ObjectHandler> commands() const override;
    std::vector<PageMaker> pages(const LwObject& cube) const override;
    bool canInsert(const LwObject&) const override { return true; }
    std::unique_ptr<EditedObject> insert(const LwObject& selected, BuilderWindow& window) const override;
};

// "New", "OK"; of a group that isn't partitioned by time nothing.
std::string statusText(const LwCube& cube);
// "Enabled"; of a member "Default(Enabled)" when its group says it.
std::string creationText(const LwCube& cube);

std::span<const ObjectHandler> cubeCommands();

}  // namespace windows
