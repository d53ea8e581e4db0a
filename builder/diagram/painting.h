// How diagrams look, on screen and on paper.
#pragma once

#include <functional>
#include <unordered_map>

#include <QColor>
#include <QFont>
#include <QFontMetrics>
#include <QPalette>
#include <QStaticText>

#include "builder/diagram/layout/layout.h"

class QPainter;
class QRect;
class QWidget;

namespace diagram {

// The desktop's colours and font. A preference counts in their place while it isn't at its standard value.
struct Look {
    QPalette palette;
    QColor ground, text, lines, links, categories, specials, levels, levelLines;
    QFont font;
    bool scalesFont = false;  // labels grow with their boxes

    static Look of(const QWidget& widget);
    static Look ofDesktop(const QWidget& widget);  // whatever the preferences say of colours
    static Look onPaper(const QWidget& widget);    // dark on white, whatever the desktop is
};

class Painting {
  public:
    void setLook(const Look& look);
    const Look& look() const { return look_; }
    int lineHeight() const { return metrics_.height(); }

    using IsSelected = std::function<bool(const Box&)>;
    void paint(QPainter& painter, const Picture& picture, const Viewport& viewport, const IsSelected& isSelected = {});
    void paintBox(QPainter& painter, const Box& box, const Viewport& viewport, bool selected);

    // Where a box lies in the window, and in it the sign that folds it, when it has one, and its text.
    static QRect rectOf(const Area& area, const Viewport& viewport);
    static QRect signOf(const Box& box, const QRect& rect);
    QRect textOf(const Box& box, const QRect& rect) const;
    bool isCut(const Box& box, const Viewport& viewport) const;
    static QString labelOf(const Box& box);

  private:
    // Texts that were laid out, for as long as they are seen.
    struct Label {
        std::string name;
        int width = 0;
        QStaticText text;
        unsigned painted = 0;
    };
    void paintLines(QPainter& painter, const Picture& picture, const Viewport& viewport) const;
    void paintText(QPainter& painter, const Box& box, const QRect& rect);
    static const char* iconOf(const Box& box);

    Look look_;
    QFontMetrics metrics_{QFont()};
    std::unordered_map<std::uint64_t, Label> labels_;
    unsigned painted_ = 0;
};

}  // namespace diagram
