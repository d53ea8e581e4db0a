/*
 * Paints a Picture as a Viewport shows it: frames first, then lines, then the boxes that meet the
 * shown part. A Look supplies the colours and the font, taken from the desktop, the preferences or
 * the light palette for paper. rectOf(), signOf() and textOf() work out the places, and isCut()
 * uses the same ones as the painting. Laid out texts are kept in labels_ from one paint() to the
 * next, until they go unused or setLook() clears them.
 */
#include "builder/diagram/painting.h"

#include <algorithm>
#include <limits>

#include <QIcon>
#include <QPainter>
#include <QWidget>

#include "builder/language/preferences.h"
#include "desktop/drawing.h"
#include "desktop/icons/icon.h"
#include "desktop/palette.h"
#include "desktop/text.h"

namespace diagram {

using desktop::Tone;
using desktop::tone;
using language::GetMainPreferences;

namespace {

constexpr int IconSize = 16, SignSize = 9;
constexpr int SmallestSigned = 9, Lowest = 4;  // heights of boxes with a sign, and of those that are more than a bar

QColor preferred(MessageId key, const QColor& standard) {
    auto preference = GetMainPreferences()[key];
    if (preference.isStandard()) return standard;
    return desktop::colour(static_cast<std::uint32_t>(preference.number()), QPalette());
}

QFont preferredFont(QFont font) {
    auto& preferences = GetMainPreferences();
    const std::string family = preferences[MessageId::KeyDiagFont].text();
    // Without a family, the weight and slant from the preferences are left out too.
    if (family.empty()) return font;
    font.setFamily(desktop::qt(family));
    // QFont takes weights from 1 to 1000; zero or less keeps the weight that the font has.
    if (const int weight = preferences[MessageId::KeyDiagFontWeight].number(); weight > 0)
        font.setWeight(QFont::Weight(std::clamp(weight, 1, 1000)));
    font.setItalic(preferences[MessageId::KeyDiagFontItalic].number() != 0);
    return font;
}

Look lookIn(const QPalette& palette, const QFont& font) {
    return {.palette = palette,
            .ground = palette.color(QPalette::Base),
            .text = palette.color(QPalette::Text),
            .lines = tone(palette, Tone::StrongLine),
            .links = tone(palette, Tone::StrongLine),
            .categories = palette.color(QPalette::Base),
            .specials = palette.color(QPalette::Base),
            .levels = tone(palette, Tone::Heading),
            .levelLines = tone(palette, Tone::ThinLine),
            .font = font,
            .scalesFont = GetMainPreferences()[MessageId::KeyDiagScaleFont].number() != 0};
}

// No icon is an empty text, never a null pointer, so callers can test the first character.
const char* stateIcon(NodeKind kind) {
    switch (kind) {
        case NodeKind::Summarized:
            return "view-summarized";
        case NodeKind::Filtered:
            return "view-excluded";
        case NodeKind::Cloaked:
            return "view-cloaked";
        case NodeKind::Suppressed:
        case NodeKind::SuppressedCollapsed:
            return "view-suppressed";
        default:
            return "";
    }
}

// Coordinates that painters can take; what lies beyond is far outside of every window.
int pixel(std::int64_t value) {
    constexpr std::int64_t Far = 1 << 20;
    return static_cast<int>(std::clamp(value, -Far, Far));
}

}  // namespace

Look Look::ofDesktop(const QWidget& widget) {
    return lookIn(widget.palette(), preferredFont(widget.font()));
}

Look Look::of(const QWidget& widget) {
    // The desktop's colours come first, and a key left at its standard keeps them. Text and lines
    // share one key; levelLines has none here and stays as it is.
    Look look = ofDesktop(widget);
    look.ground = preferred(MessageId::KeyWinBacGndClr, look.ground);
    look.text = preferred(MessageId::KeyWinForGndClr, look.text);
    look.lines = preferred(MessageId::KeyWinForGndClr, look.lines);
    look.links = preferred(MessageId::KeyLineClr, look.links);
    look.categories = preferred(MessageId::KeyCatRClr, look.categories);
    look.specials = preferred(MessageId::KeyCatSClr, look.specials);
    look.levels = preferred(MessageId::KeyLevelRClr, look.levels);
    return look;
}

Look Look::onPaper(const QWidget& widget) {
    // Paper gets light colours whatever the widget has, and none of the preferred ones. The font
    // still follows the preferences.
    return lookIn(desktop::lightColours(), preferredFont(widget.font()));
}

void Painting::setLook(const Look& look) {
    look_ = look;
    metrics_ = QFontMetrics(look.font);
    // A label is only compared by name and width, so those laid out in the old font have to go.
    labels_.clear();
}

// ---- Places

QRect Painting::rectOf(const Area& area, const Viewport& viewport) {
    const Point from = viewport.toWindow({area.left, area.top}), to = viewport.toWindow({area.right, area.bottom});
    const int x = pixel(from.x), y = pixel(from.y);
    // Both corners are converted before the size is taken, so areas with a common edge meet at the
    // same pixel. At least one pixel remains, however much a scale shrinks the area.
    return {x, y, std::max(pixel(to.x) - x, 1), std::max(pixel(to.y) - y, 1)};
}

QRect Painting::signOf(const Box& box, const QRect& rect) {
    const bool there = box.kind == BoxKind::Category && box.node.canUnfold && rect.height() >= SmallestSigned;
    const int top = rect.y() + (rect.height() - SignSize) / 2;
    return there ? QRect(rect.x() + desktop::space::Tight, top, SignSize, SignSize) : QRect();
}

QRect Painting::textOf(const Box& box, const QRect& rect) const {
    QRect text = rect.adjusted(desktop::space::Tight + 1, 0, -desktop::space::Tight, 0);
    // QRect::right() is the last pixel inside, hence 1 more than the gap.
    if (const QRect sign = signOf(box, rect); !sign.isEmpty()) text.setLeft(sign.right() + desktop::space::Tight + 1);
    // paintText() finds the icon by going back from here by the same size and gap, so the two have
    // to change together.
    if (*iconOf(box) && rect.height() >= IconSize) text.setLeft(text.left() + IconSize + desktop::space::Tight);
    return text;
}

QString Painting::labelOf(const Box& box) {
    if (box.kind == BoxKind::Level) return desktop::qt(box.level.level.name());
    if (box.kind == BoxKind::Parent) return desktop::qt(box.node.row.category.name());
    return desktop::qt(box.node.row.name());
}

bool Painting::isCut(const Box& box, const Viewport& viewport) const {
    const QRect text = textOf(box, rectOf(box.area(), viewport));
    // A box too low for its text counts as cut, just like one too narrow.
    return text.height() < metrics_.height() || text.width() < metrics_.horizontalAdvance(labelOf(box));
}

// ---- Painting

void Painting::paint(QPainter& painter, const Picture& picture, const Viewport& viewport,
                     const IsSelected& isSelected) {
    // The number of this paint marks the labels it uses. Those with an older mark are dropped at
    // the end, so labels_ holds no more than the last paint needed.
    ++painted_;
    painter.setFont(look_.font);
    const QColor frame = tone(look_.palette, Tone::ThinLine);
    for (const Area& area : picture.frames) desktop::drawFrame(painter, rectOf(area, viewport), frame);
    paintLines(painter, picture, viewport);
    const Area shown = viewport.shown();
    // Coming after the lines, boxes cover them where they overlap. An empty isSelected selects
    // none.
    for (const Box& box : picture.boxes)
        if (box.area().meets(shown)) paintBox(painter, box, viewport, isSelected && isSelected(box));
    std::erase_if(labels_, [this](const auto& label) { return label.second.painted != painted_; });
}

void Painting::paintLines(QPainter& painter, const Picture& picture, const Viewport& viewport) const {
    constexpr std::size_t Crowd = 400;  // so many can't be told apart, however smooth they are
    painter.save();
    painter.setRenderHint(QPainter::Antialiasing, picture.lines.size() < Crowd);
    // Half a pixel down puts a horizontal line on the middle of a pixel row, where smoothing
    // doesn't spread it over two.
    const auto place = [&](Point point) {
        const Point at = viewport.toWindow(point);
        return QPointF(pixel(at.x), pixel(at.y) + 0.5);
    };
    for (const Line& line : picture.lines) {
        painter.setPen(QPen(look_.links, 1, line.dotted ? Qt::DotLine : Qt::SolidLine));
        const QPointF elbow = place(line.elbow), end = place(line.to);
        painter.drawLine(place(line.from), elbow);
        // A straight line ends at its elbow. The two are compared in pixels, so a second part too
        // short to show is left out as well.
        if (elbow != end) painter.drawLine(elbow, end);
    }
    painter.restore();
}

void Painting::paintBox(QPainter& painter, const Box& box, const Viewport& viewport, bool selected) {
    const QRect rect = rectOf(box.area(), viewport);
    const bool level = box.kind == BoxKind::Level, special = box.node.row.kind == CategoryKind::Special;
    const QColor line = selected ? look_.palette.color(QPalette::Highlight) : level ? look_.levelLines : look_.lines;
    // Too low for a frame with a filling: the box becomes a plain bar, whose colour still tells
    // whether it is selected.
    if (rect.height() < Lowest) return painter.fillRect(rect, line);
    const QColor fill = selected ? tone(look_.palette, Tone::Selected)
                        : level  ? look_.levels
                                 : (special ? look_.specials : look_.categories);
    painter.fillRect(rect, line);
    painter.fillRect(rect.adjusted(1, 1, -1, -1), fill);
    if (const QRect sign = signOf(box, rect); !sign.isEmpty()) {
        const bool folded = box.node.kind == NodeKind::Collapsed || box.node.kind == NodeKind::SuppressedCollapsed;
        const QPoint middle = sign.center();
        desktop::drawFrame(painter, sign, tone(look_.palette, Tone::StrongLine));
        painter.fillRect(sign.x() + 2, middle.y(), SignSize - 4, 1, look_.text);
        // The second stroke turns the minus into a plus. Both are 5 pixels long: 9 less 2 at
        // either end.
        if (folded) painter.fillRect(middle.x(), sign.y() + 2, 1, SignSize - 4, look_.text);
    }
    paintText(painter, box, rect);
}

void Painting::paintText(QPainter& painter, const Box& box, const QRect& rect) {
    const QRect place = textOf(box, rect);
    if (const char* name = iconOf(box); *name && rect.height() >= IconSize) {
        const QRect icon(place.x() - IconSize - desktop::space::Tight, rect.y() + (rect.height() - IconSize) / 2,
                         IconSize, IconSize);
        desktop::icon(name).paint(&painter, icon);
    }
    if (place.width() < metrics_.averageCharWidth()) return;
    painter.setPen(look_.text);
    if (look_.scalesFont) {
        QFont font = look_.font;
        // The font follows the height of the box: 25 gives (25 - 1) * 3 / 4 = 18 pixels. It is set
        // anew for each text, so nothing has to be restored.
        font.setPixelSize(std::max((rect.height() - 1) * 3 / 4, 1));
        painter.setFont(font);
        const QString text = QFontMetrics(font).elidedText(labelOf(box), Qt::ElideRight, place.width());
        return painter.drawText(place, box.kind == BoxKind::Level ? Qt::AlignCenter : Qt::AlignVCenter, text);
    }
    if (rect.height() + 1 < metrics_.height()) return;
    const std::string name = box.kind == BoxKind::Category ? std::string(box.node.row.name()) : box.object().name();
    // The kind sits in the two lowest bits, so an object shown both as a category and as a parent
    // has two labels; an id of 5 gives keys from 20 to 23. Boxes that show one object as the same
    // kind share a label, which is laid out again whenever their widths differ.
    Label& label = labels_[std::uint64_t{box.object().id()} << 2 | static_cast<unsigned>(box.kind)];
    if (label.name != name || label.width != place.width()) {
        label.name = name;
        label.width = place.width();
        label.text.setTextFormat(Qt::PlainText);
        // Names in several scripts can come out wider than they were measured.
        int width = place.width();
        // Each round takes off an average character until the text fits. prepare() has to come
        // before size(), so that the size is that in this font.
        do {
            label.text.setText(metrics_.elidedText(desktop::qt(name), Qt::ElideRight, width));
            label.text.prepare({}, look_.font);
            width -= metrics_.averageCharWidth();
        } while (label.text.size().width() > place.width() + 1 && width > 0);
    }
    label.painted = painted_;
    const auto size = label.text.size().toSize();
    const int left = box.kind == BoxKind::Level ? (place.width() - size.width()) / 2 : 0;
    painter.drawStaticText(place.x() + left, rect.y() + (rect.height() - size.height()) / 2, label.text);
}

// The first that applies wins: the apex, then the state of the node, then a calculation.
const char* Painting::iconOf(const Box& box) {
    if (box.kind == BoxKind::Parent) return "";
    if (box.kind == BoxKind::Level) return stateIcon(box.level.state);
    if (box.node.apex) return "view-apex";
    if (const char* state = stateIcon(box.node.kind); *state) return state;
    if (!box.node.row.calculated) return "";
    return box.node.row.generated ? "calculation-definition" : "calculated";
}

}  // namespace diagram
