// A number in some looks, as it will stand in the report.
#pragma once

#include <QWidget>

#include "client/formats/formatlist.h"

namespace windows {

class Sample : public QWidget {
  public:
    // Follows the looks at each update().
    explicit Sample(const formats::Defaults& looks, QWidget* parent = nullptr);

  protected:
    void paintEvent(QPaintEvent*) override;

  private:
    std::string text() const;
    formats::Align across() const;

    const formats::Defaults& looks_;
};

}  // namespace windows
