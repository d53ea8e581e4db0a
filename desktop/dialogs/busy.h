// Says that something takes a while: a wait cursor, or with a title a window that shows how far it is.
//
//     Busy busy("Reading source data", Busy::Stop::Button);
//     for (...) {
//         busy.progress(row, rows);
//         if (!busy.step()) return;    // the user has stopped it
//     }
//
// For work in the window's thread. step() costs next to nothing; at most every 50 ms it paints and lets the user press
// Stop. Until the end commands are disabled and nothing else can be clicked.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <string>

class QWidget;

namespace desktop {

class Busy {
  public:
    enum class Stop { Never, Button, Escape };

    explicit Busy(Stop stop = Stop::Never);
    // The work belongs to this window, which can be used meanwhile, and nothing else.
    explicit Busy(QWidget& window);
    explicit Busy(const std::string& title, Stop stop = Stop::Never, QWidget* parent = nullptr);
    ~Busy();
    Busy(const Busy&) = delete;
    Busy& operator=(const Busy&) = delete;

    void progress(std::int64_t done, std::int64_t whole);
    // A fact below the gauge: "Records:", "1,720". The same label again changes its value in place.
    void fact(const std::string& label, const std::string& value);
    // False: the user has asked to stop.
    bool step();

    // Whether something is under way in this program.
    static bool running();

    // While one of these lives, the work waits for the user: the pointer is an arrow again.
    class Asking {
      public:
        Asking();
        ~Asking();
        Asking(const Asking&) = delete;
        Asking& operator=(const Asking&) = delete;

      private:
        bool changed_;
    };

  private:
    class Input;
    class Window;
    void start();

    bool stopped_ = false;
    std::unique_ptr<Input> input_;
    std::unique_ptr<Window> window_;
    std::chrono::steady_clock::time_point painted_{};
};

}  // namespace desktop
