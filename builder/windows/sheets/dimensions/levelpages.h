// The pages of a level's sheet.
#pragma once

#include "builder/windows/sheets/dimensions/levelsheet.h"

namespace windows {

class AssociationList;

class LevelPage : public ObjectPage<LwLevel> {
  protected:
    LevelPlace place_;
    void build() override { place_ = placeOf(edit.copy()); }
};

class LevelSourcePage : public LevelPage {
    void build() override;
    void askUnique();
};

class LevelGeneralPage : public LevelPage {
    void build() override;
};

class LevelTimePage : public LevelPage {
    void build() override;
    bool generatesAll_ = false;
};

// One order for each drill path that the level lies on.
class LevelOrderPage : public LevelPage {
    void build() override;
    void showPath();
    void store();

    int path_ = 0;
    int numeric_ = false, descending_ = false;
    AssociationList* columns_ = nullptr;
};

}  // namespace windows
