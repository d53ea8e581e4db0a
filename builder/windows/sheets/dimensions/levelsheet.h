// The sheet of a level: where its categories come from, what they are in time, and in which order they stand.
#pragma once

#include "builder/windows/shell/objectkind.h"

namespace windows {

// A level with what its pages ask of the place where it lies, or will lie.
class LevelCopy : public EditCopy<LwLevel> {
  public:
    explicit LevelCopy(const LwLevel& level);
    // One that isn't in the model yet.
    LevelCopy(Edit<LwLevel> copy, const LwDimension& dimension, std::vector<LwDrillDown> drillDowns, bool isFirst);

    const LwDimension dimension;
    const std::vector<LwDrillDown> drillDowns;  // that it lies on
    const bool isFirst;                         // on its first drill path
};

class LevelKind : public EditedKind<LwLevel> {
  public:
    std::string name(const LwObject&) const override;
    const char* icon(const LwObject&) const override { return "level"; }
    std::string emptyName(const LwObject&) const override;
    std::string titleText(const LwObject& level, TitleText text) const override;
    std::vector<PageMaker> pages(const LwObject& level) const override;
    std::unique_ptr<EditedObject> edit(const LwObject& level) const override;
};

// Makes a level stand for periods, or for none. It brings along all that such a level needs: every period comes from
// one date only, and exists whether or not there is data for it.
void chooseDateFunction(LevelSettings& level, DateFunction function, bool isFirst);

}  // namespace windows
