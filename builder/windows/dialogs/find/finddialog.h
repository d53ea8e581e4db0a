// Looks for categories by one of their texts, step by step, and has each hit shown.
//
// It stays open beside the model. While a search runs it counts the categories and can be stopped; everything else
// waits. Closed and opened again it still knows what was looked for.
#pragma once

#include <functional>
#include <optional>

#include "builder/modelaccess/model.h"
#include "builder/modelaccess/search.h"
#include "builder/windows/shell/windowhost.h"
#include "desktop/dialogs/dialog.h"

class QComboBox;
class QLabel;

namespace windows {

struct FindSettings {
    std::string text{};
    CategorySearch::Match pattern = CategorySearch::Match::Anywhere;
    bool matchCase = false, matchWhole = false, wildcards = false;
    SearchField field = SearchField::LabelOrCode;
    std::uint32_t dimension = 0, level = 0;  // by their ids; 0: all
    bool operator==(const FindSettings&) const = default;
};

// Where it looks, and who shows what it found.
struct FindPlace {
    std::function<std::vector<LwDimension>()> dimensions;
    std::function<void(const LwCategory&)> show;
};

class FindDialog : public desktop::Dialog {
  public:
    FindDialog(const LwModel& model, WindowHost& host, FindPlace place, QWidget* parent);

    void reject() override;

  protected:
    void keyPressEvent(QKeyEvent* event) override;
    void changeEvent(QEvent* event) override;

  private:
    enum Direction : int { Previous, Next };
    class Running;
    void addUpper();
    void addLower();
    void loadDimensions();
    void loadLevels();
    void fold(bool folded);
    void showSummary();
    void press(Direction direction);
    void find();
    void step(bool changed);
    void remember();
    CategorySearch::Settings criteria() const;

    const LwModel model_;
    WindowHost& host_;
    const FindPlace place_;
    FindSettings settings_, begun_;  // as they are here, and as the search began
    Direction direction_ = Next;
    std::vector<std::string> history_;
    std::optional<CategorySearch> search_;
    Running* running_ = nullptr;
    bool closing_ = false;  // as soon as the search has ended
    bool folded_ = true;

    QComboBox *text_ = nullptr, *dimensions_ = nullptr, *levels_ = nullptr;
    QWidget* lower_ = nullptr;
    QLabel* summary_ = nullptr;
    QPushButton *find_ = nullptr, *options_ = nullptr;
};

}  // namespace windows
