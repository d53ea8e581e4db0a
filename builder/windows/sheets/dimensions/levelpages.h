// The pages of a level's sheet.
#pragma once

#include "builder/windows/sheets/dimensions/levelsheet.h"

namespace windows {

class AssociationList;

class LevelPage : public ObjectPage<LwLevel> {
  public:
    const LevelCopy* level = nullptr;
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

template <class PageType>
PageMaker levelPage(std::string title, int help, std::function<bool(EditedObject&)> usable = {}) {
    PageMaker maker = page<PageType>(std::move(title), help, std::move(usable));
    maker.make = [make = maker.make](EditedObject& edited) {
        desktop::Page* made = make(edited);
        static_cast<PageType*>(made)->level = &dynamic_cast<LevelCopy&>(edited);
        return made;
    };
    return maker;
}

}  // namespace windows
