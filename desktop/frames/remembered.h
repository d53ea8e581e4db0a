// What windows look like stays from one run to the next: sizes, places, toolbars. It lies in the user's settings, below
// the program's name.
//
//     Remembered("Main window").restorePlace(window);
//
// Foreign and damaged entries count as none.
#pragma once

#include <string>
#include <string_view>

class QWidget;

namespace desktop {

class Remembered {
  public:
    explicit Remembered(std::string_view group);

    std::string text(std::string_view name) const;  // "" when there is none
    void setText(std::string_view name, std::string_view text);

    // A size, under the window's title.
    void keepSize(const QWidget& window);
    void restoreSize(QWidget& window) const;
    // Size, place, and whether it is maximised. False: nothing is known. A place on a screen that is gone becomes one
    // that can be seen.
    void keepPlace(const QWidget& window);
    bool restorePlace(QWidget& window) const;

  private:
    std::string key_;
};

}  // namespace desktop
