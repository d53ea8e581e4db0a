// A number or a text in some looks, as it will stand in the report.
#pragma once

#include <string>

#include <QWidget>

#include "client/formats/formatlist.h"

namespace windows {

class Sample : public QWidget {
  public:
    // Follows the looks at each update().
    explicit Sample(const formats::Defaults& looks, QWidget* parent = nullptr, std::string text = {});

  protected:
    void paintEvent(QPaintEvent*) override;

  private:
    std::string number() const;
    formats::Align across() const;

    const formats::Defaults& looks_;
    const std::string text_;  // empty: a number
};

}  // namespace windows
