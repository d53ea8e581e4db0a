// "Custom Exceptions": rules by which figures stand out, each with up to five ranges of values and their styles. The
// report shows each rule as soon as it is applied, while the dialog stays open.
#pragma once

#include <array>
#include <optional>
#include <string>

#include "client/formats/formateditor.h"
#include "client/page/actions/action.h"
#include "client/windows/dialogs/placefield.h"
#include "desktop/dialogs/dialog.h"

class QComboBox;

namespace windows {

class ExceptionDialog : public desktop::Dialog {
  public:
    ExceptionDialog(const actions::Scene& scene, QWidget* parent = nullptr);

  private:
    struct Range {
        std::string low, high, style;
        QComboBox *lowField = nullptr, *highField = nullptr, *styleField = nullptr;
    };

    void addRanges(desktop::Form& form);
    void addDriver(desktop::Form& form);
    void showNames();
    void showStyles();
    void load();
    void followName();
    // Where the category stands whose values can decide; nothing where none can.
    std::optional<grid::AxisId> driverAxis() const;
    void showDriver(grid::PoolNumber driver);
    // What stands in the fields; nothing when one is refused, and the user knows why.
    std::optional<formats::ExceptionRule> read();
    std::optional<formats::ExceptionRange> read(Range& range);

    void apply();
    void add();
    void share(const formats::ExceptionRule& rule);
    void follow(const std::string& name);
    void editStyles();
    void clear();
    void remove();

    formats::FormatEditor editor() const;
    const formats::FormatList& formats() const;

    const actions::Scene scene_;
    std::string name_;
    formats::ExceptionRule rule_;
    std::array<Range, formats::ExceptionRule::MostRanges> ranges_;
    bool isKnown_ = true;  // whether the fields show a rule of the report
    bool isDriven_ = false, isShared_ = false;
    QComboBox* names_ = nullptr;
    std::optional<PlaceField> driver_;
    std::array<QPushButton*, 4> buttons_{};  // that need a name, the last two one that is known
};

}  // namespace windows
