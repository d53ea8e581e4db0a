// The pages of categories and drill paths.
#pragma once

#include "builder/modelaccess/calendar.h"
#include "builder/windows/sheets/categories/categorysheet.h"

class QComboBox;

namespace windows {

class CategoryGeneralPage : public ObjectPage<LwCategory> {
    void build() override;
};

class RootGeneralPage : public ObjectPage<LwCategory> {
    void build() override;
};

class SpecialGeneralPage : public ObjectPage<LwCategory> {
    void build() override;
};

class CalculatedGeneralPage : public ObjectPage<LwCategory> {
    void build() override;
};

// The value that sorts it among its siblings, for each drill path on which it lies.
class CategoryOrderPage : public ObjectPage<LwCategory> {
    void build() override;
    int path_ = 0;
    std::string value_;
};

// The period that a special category of a time dimension stands for: one of the usual ones, or any other by its parts.
class RelativeTimePage : public ObjectPage<LwCategory> {
    void build() override;
    void offer();
    void choose();
    // One of the levels, or none, which comes last.
    struct LevelList {
        LwLevel RelativeTime::*part;
        MessageId none;
        QComboBox* list;
        int choice;
    };
    void follow();

    LwDimension dimension_;
    std::vector<PredefinedTime> times_;
    std::vector<LwLevel> levels_;
    std::vector<LwDrillDown> paths_;
    QComboBox* list_ = nullptr;
    int choice_ = 0, path_ = 0;
    bool custom_ = false;  // chosen, though its parts may be those of a usual one
    LevelList toDate_{&RelativeTime::toDateLevel, MessageId::AllTime, nullptr, 0};
    LevelList target_{&RelativeTime::targetLevel, MessageId::BlankSubstituteShown, nullptr, 0};
    LevelList context_{&RelativeTime::contextLevel, MessageId::BlankSubstituteShown, nullptr, 0};
};
bool isInTime(EditedObject& category);

class DrillGeneralPage : public ObjectPage<LwDrillDown> {
    void build() override;
    bool wasPrimary_ = false;
};

class DrillTimePage : public ObjectPage<LwDrillDown> {
    void build() override;
};

}  // namespace windows
