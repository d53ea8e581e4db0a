// "Styles": named looks, which exceptions and headings are given. A style sets what is ticked; the rest stays as it is
// where the style is used.
#pragma once

#include <array>
#include <string>

#include "client/formats/formateditor.h"
#include "client/page/actions/action.h"
#include "desktop/dialogs/dialog.h"

class QComboBox;

namespace windows {

class Sample;

class StyleDialog : public desktop::Dialog {
  public:
    // New styles begin with the looks of what is selected.
    StyleDialog(const actions::Scene& scene, formats::Defaults looks, QWidget* parent = nullptr);

  protected:
    bool agreed() override;

  private:
    enum Part { Number, Font, Alignment, Pattern, Parts };

    void showNames();
    void followName();
    void followParts();
    int known() const;  // the number of the style with this name, in capitals or not; 0 for none
    formats::StyleDefinition definition() const;
    void save();
    void modify();
    void remove();

    formats::FormatEditor editor() const;
    const formats::FormatList& formats() const;

    const actions::Scene scene_;
    const formats::Defaults ofSelection_;
    std::string name_;
    formats::Defaults looks_, shown_;  // shown_: the default one in place of what isn't ticked
    std::array<bool, Parts> isSet_{};
    bool isShared_ = false;
    QComboBox* names_ = nullptr;
    Sample* sample_ = nullptr;
    QPushButton *modify_ = nullptr, *add_ = nullptr, *remove_ = nullptr;
};

}  // namespace windows
