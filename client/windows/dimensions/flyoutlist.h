// One list of a flyout. It shows twelve entries at a time, with a strip above and below to go on, and asks the cube
// only for the names of these: so a million entries open as quickly as ten.
#pragma once

#include <algorithm>
#include <string>
#include <vector>

#include <QElapsedTimer>
#include <QWidget>

#include "client/windows/dimensions/flyoutcontent.h"

namespace windows {

class FlyoutList : public QWidget {
    Q_OBJECT
  public:
    static constexpr int None = -1;

    FlyoutList(const cube::Cube& cube, FlyoutContent content, QWidget* parent, Qt::WindowFlags flags);

    const FlyoutContent& content() const { return content_; }
    int count() const { return static_cast<int>(content_.ids.size()); }
    std::string name(int entry) const;

    int current() const { return current_; }
    void setCurrent(int entry);  // it comes into sight
    void moveBy(int entries) { setCurrent(std::clamp(current_ + entries, 0, count() - 1)); }
    // Letters typed shortly after each other lead to the next entry that begins so; the same one again goes on.
    bool isTyping() const;  // a name, so a blank belongs to it
    void type(const QString& letter);

    // Places in the list.
    int entryAt(const QPoint& where) const;  // None: beside the entries
    QRect placeOf(int entry) const;          // empty for one out of sight
    bool isOnArrow(const QPoint& where) const;
    int stripAt(const QPoint& where) const;  // -1 the upper one, 1 the lower one, 0 neither
    bool scroll(int by);                     // false: it ends there

    // Stands below or beside what opened it, wherever the screen has room.
    void openAt(const QRect& opener, bool isBeside);
    QSize sizeHint() const override;

  protected:
    bool event(QEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

  private:
    struct Placed {
        int entry;
        QRect rect;
        bool hasLine;  // above it
    };
    std::vector<Placed> placed() const;
    bool scrolls() const;
    int rowHeight() const;
    QFont fontOf(int entry) const;
    void draw(QPainter& painter, const Placed& each) const;
    void fit();
    int textWidth(int entry) const;
    void search(const QString& letters, int from);

    const cube::Cube& cube_;
    FlyoutContent content_;
    int first_ = 0, current_ = None;
    int width_ = 0;  // only grows, so that nothing jumps
    QString letters_;
    QElapsedTimer typed_;
};

}  // namespace windows
