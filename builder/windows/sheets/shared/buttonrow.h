// The buttons below a list, at its right end.
//
//     auto* buttons = new ButtonRow(this);
//     modify_ = buttons->add("&Modify...", [this] { modify(); });
//     form.add(buttons);
#pragma once

#include <functional>
#include <string_view>

#include <QWidget>

class QPushButton;

namespace windows {

class ButtonRow : public QWidget {
  public:
    explicit ButtonRow(QWidget* parent);
    QPushButton* add(std::string_view caption, std::function<void()> pressed);
};

}  // namespace windows
