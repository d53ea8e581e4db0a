// What pointer and keys do to the members that a display shows, whatever it looks like: selecting, making current,
// drilling, and dragging out. The display only says what lies where.
#pragma once

#include <optional>

#include "client/page/frame.h"

namespace grid {
class Grid;
class Selection;
}  // namespace grid

namespace page {

class Handling {
  public:
    explicit Handling(Page& page) : page_(page) {}

    // ---- From press to release. `far`: how many pixels the button may shake before a click becomes a drag.
    void press(const Pointer& pointer);
    void move(const Pointer& pointer, int far);
    void release(const Pointer& pointer);
    void menu(const Pointer& pointer);
    void giveUp() { gesture_.reset(); }
    bool isActive() const { return gesture_.has_value(); }
    bool isSelecting() const { return gesture_ && !gesture_->isDragging; }

    // ---- By keys: Shift extends the selection to what is current, Space selects it, Enter drills.
    Hit current() const;
    void follow(const Key& key);
    bool keyInPlace(const Key& key);

    // Down on all that can be; when nothing can, up.
    bool drill(const Hit& hit);
    void makeCurrent(const Hit& hit);  // nothing, too, can be current

  private:
    struct Gesture {
        bool isDragging = false;
        Hit from{}, last{};
        Point at{};
    };
    grid::Grid& report() const;
    grid::Selection& selection() const;
    void select(const Hit& hit, bool on);
    bool isSelected(const Hit& hit) const;
    void selectOnly(const Hit& hit);
    void extendTo(const Hit& hit);

    Page& page_;
    std::optional<Gesture> gesture_;
    Hit anchor_;  // where the selection began that Shift extends
};

// What a place pointer shows of members: whether they can be drilled.
Cursor drillCursor(grid::Grid& report, std::initializer_list<grid::Place> places);

}  // namespace page
