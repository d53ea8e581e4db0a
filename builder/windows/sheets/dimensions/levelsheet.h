// The sheet of a level: where its categories come from, what they are in time, and in which order they stand.
#pragma once

#include "builder/windows/shell/objectkind.h"

namespace windows {

// Where a level lies, or will lie.
struct LevelPlace {
    LwDimension dimension{};
    std::vector<LwDrillDown> drillDowns{};
    bool isFirst = false;  // on its first drill path
};
LevelPlace placeOf(const Edit<LwLevel>& level);

class LevelKind : public EditedKind<LwLevel> {
  public:
    std::string name(const LwObject&) const override;
    const char* icon(const LwObject&) const override { return "level"; }
    std::span<const ObjectHandler> commands() const override;
    std::string emptyName(const LwObject&) const override;
    std::string titleText(const LwObject& level, TitleText text) const override;
    std::vector<PageMaker> pages(const LwObject& level) const override;
    std::unique_ptr<EditedObject> copy(Edit<LwLevel> edit) const override;
};

// Makes a level stand for periods, or for none. It brings along all that such a level needs: every period comes from
// one date only, and exists whether or not there is data for it.
void chooseDateFunction(LevelSettings& level, DateFunction function, bool isFirst);

}  // namespace windows
