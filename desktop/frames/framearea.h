// The child windows of a main window, each at a place that a layout gives it.
//
//     const Placing layout[] = {{MapView, {0, 0, 1, 0.5f}}, {SourcesView, {0, 0.5f, 0.25f, 0.5f}}};
//     area.arrange(layout);
//     area.open(new MapWidget, MapView, "Dimension Map", "dimension");
//
// A window that still stands where its layout put it follows the size of the area.
#pragma once

#include <span>
#include <string>
#include <vector>

#include <QMdiArea>

#include "desktop/commands/command.h"

namespace desktop {

class ChildWindow;

// Parts of the area, from 0 to 1.
struct Place {
    float x = 0, y = 0, width = 1, height = 1;
};

// Where a layout puts the windows of one kind. Kinds are the program's own enum.
struct Placing {
    int kind;
    Place place;
};

class FrameArea : public QMdiArea {
    Q_OBJECT
  public:
    explicit FrameArea(QWidget* parent = nullptr);

    // A new window round the view. It deletes both when it is closed. Further windows of one kind stand a title's
    // height lower and more to the right.
    ChildWindow* open(QWidget* view, int kind, const std::string& title, const char* icon = "");
    // The first window of this kind; null when there is none.
    ChildWindow* find(int kind) const;
    std::vector<ChildWindow*> windows() const;  // in the order in which they were opened
    ChildWindow* active() const;
    // Brings it to the front, restored when it was minimised.
    void show(ChildWindow& window);

    // Entries of a menu: each window, with a tick before the active one.
    std::vector<MenuEntry> entries();

    // Puts all windows where this layout has them; kinds that it lacks stay.
    void arrange(std::span<const Placing> layout);
    // How near an edge must come to another one to snap to it, in pixels; 0: never.
    void setSnapRange(int range) { snapRange_ = range; }
    int snapRange() const { return snapRange_; }

  protected:
    void resizeEvent(QResizeEvent* event) override;
    void changeEvent(QEvent* event) override;

  private:
    void put(ChildWindow& window);
    std::vector<Placing> layout_;
    int snapRange_ = 10;
};

}  // namespace desktop
