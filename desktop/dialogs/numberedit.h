// A field for a number that is shown with thousands, decimals, and texts round it: "€ 1,234,567.89".
//
// While it is edited it stands there plainly, with "." before its decimals whatever the separators are; only what can
// become a number can be typed or pasted. Leaving the field takes the value.
#pragma once

#include <string>

#include <QLineEdit>

namespace desktop {

struct NumberFormat {
    int decimals = 3;
    bool grouping = true;
    std::string thousands = ",", decimal = ".";
    std::string prefix = {}, suffix = {};
};

class NumberEdit : public QLineEdit {
    Q_OBJECT
  public:
    explicit NumberEdit(QWidget* parent = nullptr);

    void setFormat(NumberFormat format);
    void setValue(double value);
    double value() const;  // 0 without one
    bool hasValue() const;

  protected:
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

  private:
    void show();
    void refused();

    NumberFormat format_;
    double value_ = 0;
    bool has_ = false;
    bool editing_ = false;  // has the focus in its window, even while another window is active
    bool typing_ = false;
};

// With the format's texts and separators.
std::string formatted(double value, const NumberFormat& format);

}  // namespace desktop
