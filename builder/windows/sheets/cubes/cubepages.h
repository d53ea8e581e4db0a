// The pages of a Dimvault's sheet.
#pragma once

#include "builder/windows/sheets/cubes/cubesheet.h"
#include "builder/windows/sheets/cubes/partitionsize.h"
#include "desktop/lists/tree.h"

class QComboBox;
class QLabel;
class QLineEdit;
class QPushButton;

namespace windows {

class CubePage : public ObjectPage<LwCube> {
  protected:
    void build() override;
    // For controls whose value decides what others can be.
    std::function<void()> settles();

    LwModel model_;
    CubeFacts facts_;
    CubeChoices can_;  // whenever controls follow
};

// Where it is written.
class CubeOutputPage : public CubePage {
    void build() override;
    bool leave() override;
    void offerNames();
    void buildPassword(desktop::Form& form);
    void addFile(desktop::Form& form, const char* label, std::string& file, std::function<bool()> usable);
    void buildDatabase(desktop::Form& form);
    void browse(QLineEdit& field, std::string& file);
    ClearText confirmed_;  // the password as it was typed twice, or as it was before
};

class CubeGeneralPage : public CubePage {
    void build() override;
    void buildSources(desktop::Form& form);
    void browse();
    AlternatePath* path(const LwDataSource& source);

    std::vector<LwDataSource> sources_;
    int source_ = 0;
    std::string file_;
};

class CubeProcessingPage : public CubePage {
    void build() override;
    bool apply() override;
    void adopt();
    int server_ = false;
};

class CubePartitionPage : public CubePage {
    void build() override;
    double rows_ = 0, size_ = 0;
    std::unique_ptr<PartitionSize> partition_;
};

// What it shows of each dimension.
class CubeDimensionPage : public CubePage, private desktop::RowSource {
    using CubePage::edit;
    void build() override;
    std::vector<desktop::RowId> children(desktop::RowId) override;
    std::vector<std::string> headings() override;
    desktop::Look look(desktop::RowId row, int column) override;

    const Subset::Part* part(const LwDimension& dimension) const;  // null: all of it
    void showViews();
    void choose();

    std::vector<LwDimension> dimensions_;
    std::vector<LwView> views_;  // of the selected dimension's own
    int view_ = -1;
    desktop::Tree* tree_ = nullptr;
    QComboBox* list_ = nullptr;
};

// What makes it a group.
class CubeGroupPage : public CubePage {
    void build() override;

    // A level of the chosen dimension, by its place in a list.
    struct LevelChoice {
        LwLevel CubeGrouping::*level;
        QComboBox* list = nullptr;
        std::vector<LwLevel> levels{};
        int place = 0;
    };
    void addLevel(desktop::Form& form, const char* label, LevelChoice& choice, std::function<bool()> usable);
    void showLevels(LevelChoice& choice);
    void showDimensions();

    QComboBox* list_ = nullptr;
    std::vector<LwDimension> dimensions_;
    int dimension_ = 0;
    LevelChoice group_{&CubeGrouping::level}, detail_{&CubeGrouping::detailLevel},
        summary_{&CubeGrouping::summaryLevel};
};

}  // namespace windows
