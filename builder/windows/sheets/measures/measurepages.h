// The pages of a measure's sheet.
#pragma once

#include "builder/windows/sheets/measures/measuresheet.h"

class QComboBox;

namespace windows {

class MeasurePage : public ObjectPage<LwMeasure> {
  protected:
    void build() override;
    MeasureType& type() const { return dynamic_cast<MeasureCopy&>(*edited).type; }
    // For controls whose value decides what others can be.
    std::function<void()> settles();

    LwModel model_;
    MeasureFacts facts_;
    MeasureChoices can_;  // whenever controls follow
};

class MeasureGeneralPage : public MeasurePage {
    void build() override;
    void buildStorage(desktop::Form& form);
};

class MeasureTypePage : public MeasurePage {
    void build() override;
    void buildLevels(desktop::Form& form);
    void takeStorage();
    void chooseType();
    void showLevels();
    void chooseLevel();

    std::vector<LwDimension> dimensions_;  // those with levels that can be counted
    std::vector<LwLevel> levels_;
    int dimension_ = 0, level_ = 0;
    QComboBox* levelList_ = nullptr;
    std::size_t columns_ = 0;
};

class MeasureRollupPage : public MeasurePage {
    void build() override;

    // The measure that weighs an average, chosen by its place among all that could.
    struct Weight {
        std::string MeasureSettings::*name;
        QComboBox* list = nullptr;
        int choice = 0;
    };
    void addWeight(desktop::Form& form, const char* label, Weight& weight, Choice MeasureChoices::*choice);
    void showWeight(Weight& weight, const Choice& choice);

    struct Candidate {
        std::string name;
        bool addsUp;
    };
    std::vector<Candidate> candidates_;
    Weight weight_{&MeasureSettings::weight}, timeWeight_{&MeasureSettings::timeWeight},
        duplicatesWeight_{&MeasureSettings::duplicatesWeight};
};

}  // namespace windows
