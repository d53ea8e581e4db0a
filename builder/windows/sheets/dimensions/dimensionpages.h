// The pages of a dimension's sheet.
#pragma once

#include <array>

#include "builder/windows/sheets/dimensions/dimensionsheet.h"

class QListWidget;
class QPushButton;

namespace windows {

class DimensionGeneralPage : public ObjectPage<LwDimension> {
    void build() override;
    bool leave() override;
    int time_ = false;
};

// Its calculation definitions. They are made and changed in the model; the sheet takes that back when it is cancelled.
class DimensionCalculationPage : public ObjectPage<LwDimension> {
    void build() override;
    void fill(int selected);
    void add();
    void modify();
    void remove();

    std::vector<LwCalcDef> definitions_;
    QListWidget* list_ = nullptr;
    QPushButton *modify_ = nullptr, *remove_ = nullptr;
};

class DimensionTimePage : public ObjectPage<LwDimension> {
    void build() override;
    static constexpr std::size_t DaysOfWeek = 7;
    std::array<bool, DaysOfWeek> workDays_{};
    bool automatic_ = false;
};

}  // namespace windows
