// Puts labels and fields of a page or dialog below each other, so that all of them stand in line.
//
//     Form form(*this);
//     bind(form.edit("Level &name:"), edit->name).atMost(255);
//     bind(form.list("&Date function:", {{"Year", 1}, {"Quarter", 2}}), edit->function);
//     form.group("Refresh");
//     bind(form.check("&Label"), edit->refreshLabel);
//
// Each control has its label, without "&" and ":", as its objectName.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

class QAbstractButton;
class QButtonGroup;
class QComboBox;
class QGridLayout;
class QLabel;
class QLineEdit;
class QPlainTextEdit;
class QPushButton;
class QWidget;

namespace desktop {

// An entry of a list, with the value that it stands for.
struct Option {
    std::string text;
    std::int64_t value = 0;
};

class Form {
  public:
    explicit Form(QWidget& place);

    QLineEdit* edit(std::string_view label);
    QLineEdit* number(std::string_view label);  // shorter
    QPlainTextEdit* text(std::string_view label, int lines = 4);
    QComboBox* list(std::string_view label, const std::vector<Option>& options = {});
    QComboBox* editableList(std::string_view label, const std::vector<Option>& options = {});
    QButtonGroup* choice(std::string_view label, const std::vector<Option>& options);  // one below the other
    QAbstractButton* check(std::string_view caption);
    QLabel* value(std::string_view label, std::string_view text = {});  // can be selected, not changed
    QLabel* note(std::string_view text);                                // a sentence over the whole width
    // To the right of the last row's field.
    QPushButton* button(std::string_view caption);
    void group(std::string_view title);

    // A control of another kind, with a label, or over the whole width.
    QWidget* add(std::string_view label, QWidget* field);
    QWidget* add(QWidget* wide);
    // The same for one that takes the height that is left, such as a table.
    QWidget* fill(QWidget* wide);

  private:
    QLabel* label(std::string_view text, QWidget* buddy);
    void next();

    QWidget& place_;
    QGridLayout* grid_;
    int row_ = -1;
    bool filled_ = false;
};

// The name of a control with this label or caption.
std::string nameOf(std::string_view label);

}  // namespace desktop
