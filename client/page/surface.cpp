/*
 * Draws a page's texts, lines, fills and pictures with Qt, or just measures when there is no
 * device. The settings in Parts::now apply to later calls, and keep() and restore() stack them
 * together with the painter's own. The painter begins at the first drawing, so page() must set the
 * first paper size before that. Short figures are gathered into one glyph run; Parts::draw()
 * flushes it before handing out the painter, which keeps the order of what is painted, and page()
 * and the destructor flush the rest.
 */
#include "client/page/surface.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <optional>
#include <utility>

#include <QGlyphRun>
#include <QPageLayout>
#include <QPagedPaintDevice>
#include <QPainter>
#include <QPainterPath>

#include "client/page/typeface.h"

namespace page {

namespace {

// On paper a unit is a hundredth of an inch, so a width of 850 is 8.5 inches.
constexpr double UnitsPerInch = 100;
constexpr int Endless = 1 << 24;  // a width that no line needs

QRectF rectOf(Rect place) {
    return QRectF(place.left, place.top, place.width(), place.height());
}

// Patterns are pictures in their two colours: PDF paints a brush from a plain bitmap black.
QImage pictureOf(const formats::Pattern& pattern, const Theme& theme, bool onPaper) {
    const formats::PatternDots& dots = formats::dotsOf(pattern.style, onPaper);
    QImage picture(8, 8, QImage::Format_RGB32);
    const QRgb set = theme.color(pattern, pattern.foreground).rgb(),
               clear = theme.color(pattern, pattern.background).rgb();
    // The highest bit is the leftmost dot; the shift binds before the and.
    for (int y = 0; y < 8; ++y)
        for (int x = 0; x < 8; ++x) picture.setPixel(x, y, dots[y] & 0x80 >> x ? set : clear);
    return picture;
}

Qt::PenStyle styleOf(Dashes dashes) {
    // Indexed by the value of Dashes, so the order here must follow that of the enum.
    constexpr Qt::PenStyle styles[] = {Qt::SolidLine, Qt::DashLine, Qt::DotLine, Qt::DashDotLine, Qt::DashDotDotLine};
    return styles[static_cast<std::size_t>(dashes)];
}

// From one edge or corner to the other one, or from the middle outwards.
QBrush brushOf(Wash direction, Rect place, const QColor& from, const QColor& to) {
    struct Way {
        int across, down;
    };
    // Indexed by the value of the direction. The colours run from the middle minus half a way to
    // the middle plus it: {1, -1} on a place 100 by 50 begins at the lower left corner and ends at
    // the upper right.
    constexpr Way ways[] = {{0, 0}, {-1, -1}, {0, -1}, {1, -1}, {-1, 0}, {1, 0}, {-1, 1}, {0, 1}, {1, 1}};
    const QPointF middle(place.left + place.width() / 2.0, place.top + place.height() / 2.0);
    const auto coloured = [&](QGradient&& gradient) {
        gradient.setColorAt(0, from);
        gradient.setColorAt(1, to);
        return QBrush(gradient);
    };
    if (direction == Wash::None) return from;
    if (direction == Wash::Oval || direction == Wash::Rectangular) {
        // One that reaches the corners, and is as wide and high as what it fills.
        const double reach = direction == Wash::Oval ? 1 / std::sqrt(2.0) : 0.5;
        QBrush brush = coloured(QRadialGradient(QPointF(), reach));
        // The gradient is made around the origin for a square of side 1 and stretched to the
        // place. Sides below 1 count as 1, for a scale of 0 couldn't be inverted.
        brush.setTransform(QTransform::fromTranslate(middle.x(), middle.y())
                               .scale(std::max(place.width(), 1), std::max(place.height(), 1)));
        return brush;
    }
    const Way way = ways[static_cast<std::size_t>(direction)];
    const QPointF half(way.across * place.width() / 2.0, way.down * place.height() / 2.0);
    return coloured(QLinearGradient(middle - half, middle + half));
}

// A picture in its own size stands in the middle, and is cut where it is larger.
QBrush brushOf(const Picture& picture, Rect place) {
    // Also keeps the division by the picture's size below from meeting 0.
    if (picture.image.isNull()) return Qt::NoBrush;
    QBrush brush(picture.image);
    const double width = picture.image.width(), height = picture.image.height();
    QTransform move = QTransform::fromTranslate(place.left, place.top);
    if (picture.placement == Picture::Placement::Stretched) move.scale(place.width() / width, place.height() / height);
    if (picture.placement == Picture::Placement::OwnSize)
        move.translate((place.width() - width) / 2, (place.height() - height) / 2);
    brush.setTransform(move);
    return brush;
}

}  // namespace

int Scale::operator()(int stored) const {
    return static_cast<int>(std::lround(stored * factor_));
}
int Scale::stored(int coordinate) const {
    return static_cast<int>(std::lround(coordinate / factor_));
}

// What a surface works with, behind the class. The painter is either its own, begun when first
// needed, or one lent by the caller, and the reference names whichever it is. A lent painter must
// outlive the surface, whose destructor may still draw.
struct Surface::Parts {
    Parts(QPaintDevice* device, Target target, const Theme& theme, Scale scale, Size character = {})
        : device(device), target(target), theme(theme), scale(scale), character(character), painter(own) {}
    Parts(QPainter& painter, Target target, const Theme& theme, Scale scale)
        : device(painter.device()), target(target), theme(theme), scale(scale), painter(painter) {}

    QPaintDevice* device;  // null: everything is only measured
    Target target;
    Theme theme;
    Scale scale;
    Size character;

    struct State {
        const Typeface* face = nullptr;
        Ink text = Tone::Text;
        std::optional<QColor> exactText;  // as it is, whatever the ground
        formats::Pattern pattern;
    };
    State now;
    std::vector<State> kept;
    // Held by pointer, so that a face stays where it is when the list grows: now, kept and
    // gatheredFace point to them.
    std::vector<std::unique_ptr<Typeface>> faces;

    std::vector<Bookmark> bookmarks;
    std::vector<Link> links;
    int pages = 0;

    QPainter own;
    QPainter& painter;
    bool isScaled = false;

    // ---- Texts of one look that wait to be drawn together
    QVector<quint32> glyphs;
    QVector<QPointF> places;
    const Typeface* gatheredFace = nullptr;
    QColor gatheredColor;

    bool isPaper() const { return target != Target::Screen; }

    // Begins when something is drawn, since the first page's size must be known by then.
    QPainter& draw() {
        if (!painter.isActive()) painter.begin(device);
        // The scale is set once, also on a painter lent from outside. On paper at 1200 dots per
        // inch and zoom 1 a unit is 12 dots; on a screen with a pixel ratio of 2 it is half a
        // logical, thus one device pixel.
        if (!std::exchange(isScaled, true)) {
            const double unit =
                isPaper() ? device->logicalDpiX() / UnitsPerInch * scale.zoom() : 1 / device->devicePixelRatioF();
            painter.scale(unit, unit);
        }
        flush();
        return painter;
    }

    // Positions are in the painter's present coordinates, so this must run before a translation or
    // clip changes; keep() and restore() see to it through draw(). It uses the painter directly,
    // which gather() has begun before adding a glyph.
    void flush() {
        if (glyphs.isEmpty()) return;
        QGlyphRun run;
        run.setRawFont(gatheredFace->glyphs());
        run.setGlyphIndexes(glyphs);
        run.setPositions(places);
        glyphs.clear();
        places.clear();
        painter.setPen(gatheredColor);
        painter.drawGlyphRun({}, run);
    }

    // Finds the face made earlier for an equal font, or makes one. It needs a device, so callers
    // that only measure must stay away from it.
    const Typeface& face(const formats::Font& font) {
        for (const auto& each : faces)
            if (each->told() == font) return *each;
        faces.push_back(std::make_unique<Typeface>(font, scale.factor(), *device, isPaper()));
        return *faces.back();
    }
    const Typeface& face() { return now.face != nullptr ? *now.face : face({}); }

    void setText(Ink ink) {
        now.text = ink;
        now.exactText.reset();
    }
    // An exact colour wins. Otherwise the theme picks one for the ink and for what lies behind it,
    // the pattern if it is visible or else the page's ground.
    QColor textColor() const {
        if (now.exactText) return *now.exactText;
        const bool hasGround = now.pattern.isVisible();
        return theme.text(now.text, hasGround ? groundOf(now.pattern) : theme.color(Tone::Ground));
    }
    // What most of the pattern's dots are.
    QColor groundOf(const formats::Pattern& pattern) const {
        // Of the 64 dots more than 32 must be set for the foreground to count; an even split gives
        // the background.
        int set = 0;
        for (const std::uint8_t row : formats::dotsOf(pattern.style, isPaper())) set += std::popcount(row);
        return theme.color(pattern, set > 32 ? pattern.foreground : pattern.background);
    }

    double topOf(Rect place, Down down, int height) const {
        if (down == Down::Top) return place.top;
        if (down == Down::Bottom) return place.bottom - height;
        return place.top + std::floor((place.height() - height) / 2.0);
    }
    double leftOf(Rect place, formats::Align across, double width) const {
        if (across == formats::Align::Right) return place.right - width;
        if (across == formats::Align::Center) return place.left + (place.width() - width) / 2;
        return place.left;
    }

    // False when the text needs more than its figures in a row.
    bool gather(const Typeface& face, Rect place, std::string_view text, const TextPlace& how) {
        // Just one unturned line without rules that fits its place comes through here; the rest
        // needs clipping, turning or layout, which text() does.
        if (how.angle != 0 || face.told().lines != formats::TextLines::None || place.height() < face.lineHeight())
            return false;
        const std::optional<double> width = face.widthOfFigures(text);
        if (!width || *width > place.width()) return false;
        const QColor color = textColor();
        // Must come before the face and colour are replaced: draw() flushes the waiting glyphs
        // with their old ones. It also begins the painter, which flush() needs.
        if (gatheredFace != &face || gatheredColor != color || !painter.isActive()) draw();
        gatheredFace = &face;
        gatheredColor = color;
        QPointF at(leftOf(place, how.across, *width), topOf(place, how.down, face.lineHeight()) + face.ascent());
        if (!isPaper()) at = {std::round(at.x()), std::round(at.y())};
        for (const char character : text) {
            // Can be dereferenced because widthOfFigures() has found a width for the whole text.
            const Typeface::Glyph& glyph = *face.figure(character);
            glyphs.push_back(glyph.index);
            places.push_back(at);
            at.rx() += glyph.width;
        }
        return true;
    }

    void drawLines(const Typeface& face, Rect place, const std::vector<QString>& lines, const TextPlace& how) {
        const int height = face.lineHeight();
        // At least one line is drawn, even in a place lower than it, where the clip set by text()
        // cuts it. A place 50 high takes three lines of 16, and further lines are left out.
        const int room = std::max(1, place.height() / height);
        const int count = std::min(room, static_cast<int>(lines.size()));
        double top = topOf(place, how.down, count * height);
        for (int i = 0; i < count; ++i, top += height) {
            const double width = face.width(lines[i]);
            // What is too wide shows its beginning.
            const double left = std::max(leftOf(place, how.across, width), static_cast<double>(place.left));
            const QPointF at(isPaper() ? left : std::round(left), std::round(top + face.ascent()));
            face.forEachStretch(lines[i], [&](double x, const QString& stretch) {
                painter.drawText(QPointF(at.x() + x, at.y()), stretch);
            });
            underline(face, left, left + width, top);
        }
    }

    void underline(const Typeface& face, double left, double right, double top) {
        using formats::TextLines;
        const TextLines lines = face.told().lines;
        // With a top of 0 and a height of 16 the lower rule lies at 15, and a double one adds
        // another at 13.
        const double bottom = top + face.lineHeight() - 1;
        const auto line = [&](double y) { painter.drawLine(QPointF(left, y), QPointF(right, y)); };
        const bool isDouble = lines == TextLines::DoubleUnder || lines == TextLines::OverAndDoubleUnder;
        const bool isOver =
            lines == TextLines::Over || lines == TextLines::OverAndUnder || lines == TextLines::OverAndDoubleUnder;
        if (isOver) line(top);
        if (isDouble) line(bottom - 2);
        if (lines != TextLines::None && lines != TextLines::Over) line(bottom);
    }

    QBrush brush(const Fill& fill, Rect place) const {
        if (const auto* tone = std::get_if<Tone>(&fill)) return theme.color(*tone);
        if (const auto* color = std::get_if<formats::Color>(&fill)) return theme.color(Ink(*color));
        if (const auto* figure = std::get_if<FigureColor>(&fill)) return theme.color(Ink(*figure));
        if (const auto* picture = std::get_if<Picture>(&fill)) return brushOf(*picture, place);
        if (const auto* gradient = std::get_if<Gradient>(&fill))
            return brushOf(gradient->direction, place, theme.color(gradient->from), theme.color(gradient->to));
        const auto* pattern = std::get_if<formats::Pattern>(&fill);
        if (pattern == nullptr || !pattern->isVisible()) return Qt::NoBrush;
        // Style 1 is the foreground alone and needs no picture.
        if (pattern->style == 1) return theme.color(*pattern, pattern->foreground);
        return QBrush(pictureOf(*pattern, theme, isPaper()));
    }

    QPen pen(const Stroke& stroke) const {
        if (!stroke.isVisible) return Qt::NoPen;
        QPen pen(theme.color(stroke.ink), stroke.width, styleOf(stroke.dashes),
                 stroke.isRound ? Qt::RoundCap : Qt::FlatCap, stroke.isRound ? Qt::RoundJoin : Qt::MiterJoin);
        // A round cap would reach into the gaps between the dashes.
        if (stroke.dashes != Dashes::None) pen.setCapStyle(Qt::FlatCap);
        return pen;
    }
};

// ---- Settings

Surface::Surface(std::unique_ptr<Parts> parts) : parts_(std::move(parts)) {}
Surface::Surface(QPaintDevice& device, Target target, const Theme& theme, Scale scale)
    : parts_(std::make_unique<Parts>(&device, target, theme, scale)) {}
Surface::Surface(QPainter& painter, Target target, const Theme& theme, Scale scale)
    : parts_(std::make_unique<Parts>(painter, target, theme, scale)) {}
Surface Surface::measuring(Size character, Scale scale) {
    // Without a device a text's width is its number of characters times the given one, and the
    // drawing calls return without painting.
    return Surface(std::make_unique<Parts>(nullptr, Target::Screen, Theme::paper(), scale, character));
}
// The last gathered texts may still be waiting; they must be drawn while the painter and its
// device are there.
Surface::~Surface() {
    parts_->flush();
}

Target Surface::target() const {
    return parts_->target;
}
const Theme& Surface::theme() const {
    return parts_->theme;
}
Scale Surface::scale() const {
    return parts_->scale;
}
bool Surface::isPaper() const {
    return parts_->isPaper();
}

void Surface::setFont(const formats::Font& font) {
    // A face can't be made without a device. The colour of the font also replaces one set by
    // setTextOn().
    if (parts_->device != nullptr) parts_->now.face = &parts_->face(font);
    parts_->setText(font.color);
}
void Surface::setTextColor(formats::Color color) {
    parts_->setText(color);
}
void Surface::setTextColor(Tone tone) {
    parts_->setText(tone);
}
void Surface::setTextOn(const Fill& ground) {
    // Fills that don't end as one solid colour, such as gradients, are treated as the page's
    // ground.
    const QBrush brush = parts_->brush(ground, {});
    parts_->now.exactText =
        Theme::textOn(brush.style() == Qt::SolidPattern ? brush.color() : theme().color(Tone::Ground));
}
void Surface::setPattern(const formats::Pattern& pattern) {
    parts_->now.pattern = pattern;
}

// The painter's stack and our own grow and shrink together. Waiting texts are drawn first, by
// draw(), before a clip or shift can touch them.
void Surface::keep() {
    if (parts_->device != nullptr) parts_->draw().save();
    parts_->kept.push_back(parts_->now);
}
// Needs an earlier keep() or begin() that hasn't been restored, for the list must not be empty.
void Surface::restore() {
    if (parts_->device != nullptr) parts_->draw().restore();
    parts_->now = parts_->kept.back();
    parts_->kept.pop_back();
}
// Ended by restore(). The clip is in the coordinates from before the shift, and it narrows an
// outer clip. When measuring, the settings are still kept, so that restore() finds them.
void Surface::begin(Rect clip, Point origin) {
    keep();
    if (parts_->device == nullptr) return;
    parts_->painter.setClipRect(rectOf(clip), Qt::IntersectClip);
    parts_->painter.translate(origin.x, origin.y);
}

// ---- Measuring

int Surface::textWidth(std::string_view text) const {
    return extent(text).width;
}

Size Surface::extent(std::string_view text, int width) const {
    return extent(text, parts_->now.face != nullptr ? parts_->now.face->told() : formats::Font(), width);
}

Size Surface::extent(std::string_view text, const formats::Font& font, int width) const {
    if (parts_->device == nullptr) {
        // Counts characters, not bytes: in UTF-8 the bytes after a character's first begin with
        // the bits 10.
        const auto isStart = [](char byte) { return (byte & 0xC0) != 0x80; };
        const int whole = static_cast<int>(std::ranges::count_if(text, isStart)) * parts_->character.width;
        if (width <= 0 || whole <= width) return {whole, parts_->character.height};
        // Rounds the lines up: 200 in a width of 90 takes (200 + 89) / 90, which is 3.
        return {width, (whole + width - 1) / width * parts_->character.height};
    }
    const Typeface& face = parts_->face(font);
    // Figures are measured without making a QString, which is why the text is converted again
    // below if it must be broken into lines.
    const auto figures = face.widthOfFigures(text);
    const QString written = figures ? QString() : QString::fromUtf8(text.data(), static_cast<int>(text.size()));
    const double whole = figures ? *figures : face.width(written);
    if (width <= 0 || whole <= width) return {static_cast<int>(std::ceil(whole)), face.lineHeight()};
    double widest = 0;
    const auto lines = face.lines(QString::fromUtf8(text.data(), static_cast<int>(text.size())), width);
    for (const QString& line : lines) widest = std::max(widest, face.width(line));
    return {static_cast<int>(std::ceil(widest)), static_cast<int>(lines.size()) * face.lineHeight()};
}

int Surface::lineHeight(const formats::Font& font) const {
    return parts_->device == nullptr ? parts_->character.height : parts_->face(font).lineHeight();
}

int Surface::ascent(const formats::Font& font) const {
    return parts_->device == nullptr ? parts_->character.height
                                     : static_cast<int>(std::lround(parts_->face(font).ascent()));
}

// ---- Drawing

void Surface::fill(Rect place) {
    fill(place, parts_->now.pattern);
}

void Surface::fill(Rect place, const Fill& fill) {
    if (parts_->device == nullptr || place.isEmpty()) return;
    const auto* picture = std::get_if<Picture>(&fill);
    // A texture brush repeats, so the place is narrowed to the picture: one 60 wide in 100 leaves
    // 20 free at each side. A larger picture leaves the place as it is.
    if (picture != nullptr && picture->placement == Picture::Placement::OwnSize)
        place = place.inset(std::max(0, (place.width() - picture->image.width()) / 2),
                            std::max(0, (place.height() - picture->image.height()) / 2));
    const QBrush brush = parts_->brush(fill, place);
    if (brush.style() == Qt::SolidPattern)
        parts_->draw().fillRect(rectOf(place), brush.color());
    else if (brush.style() != Qt::NoBrush)
        parts_->draw().fillRect(rectOf(place), brush);
}

void Surface::line(Point from, Point to, const Stroke& stroke) {
    if (parts_->device == nullptr || !stroke.isVisible) return;
    const int width = std::max(stroke.width, 1);
    const bool isAcross = from.y == to.y;
    // Hairlines are for the device to draw; all others lie as rectangles exactly where they were told to.
    if ((!isPaper() || stroke.width > 0) && stroke.dashes == Dashes::None && (isAcross || from.x == to.x)) {
        // The width grows down or to the right from the points: a line at y 20 that is 3 wide
        // covers 20 to 22.
        const Rect place =
            isAcross ? Rect{from.x, from.y, to.x, from.y + width} : Rect{from.x, from.y, from.x + width, to.y};
        if (!place.isEmpty()) parts_->draw().fillRect(rectOf(place), parts_->theme.color(stroke.ink));
        return;
    }
    QPainter& painter = parts_->draw();
    painter.setPen(parts_->pen(stroke));
    painter.drawLine(from.x, from.y, to.x, to.y);
}

void Surface::frame(Rect place, const Stroke& stroke) {
    // The bottom and right lines begin a width inside, since lines grow down and to the right; the
    // frame thus stays within the place.
    const int width = std::max(stroke.width, 1);
    line({place.left, place.top}, {place.right, place.top}, stroke);
    line({place.left, place.bottom - width}, {place.right, place.bottom - width}, stroke);
    line({place.left, place.top}, {place.left, place.bottom}, stroke);
    line({place.right - width, place.top}, {place.right - width, place.bottom}, stroke);
}

void Surface::lines(std::span<const QPointF> points, const Stroke& stroke) {
    if (parts_->device == nullptr || points.size() < 2 || !stroke.isVisible) return;
    QPainter& painter = parts_->draw();
    painter.setRenderHint(QPainter::Antialiasing);
    QPen pen = parts_->pen(stroke);
    if (isPaper() || stroke.dashes != Dashes::None) {
        painter.setPen(pen);
        painter.drawPolyline(points.data(), static_cast<int>(points.size()));
    } else {
        pen.setCapStyle(Qt::SquareCap);  // closes the corners
        painter.setPen(pen);
        QVector<QLineF> all;
        all.reserve(static_cast<qsizetype>(points.size()));
        for (std::size_t i = 1; i < points.size(); ++i) all.emplace_back(points[i - 1], points[i]);
        painter.drawLines(all);
    }
    painter.setRenderHint(QPainter::Antialiasing, false);
}

void Surface::shape(const QPainterPath& path, const Fill& fill, const Stroke& stroke) {
    if (parts_->device == nullptr) return;
    // The brush gets the path's bounds in whole pixels, so that gradients and pictures span the
    // shape. QRect's right and bottom are the last pixels inside, hence the 1 added.
    const QRect bounds = path.boundingRect().toAlignedRect();
    QPainter& painter = parts_->draw();
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(parts_->pen(stroke));
    painter.setBrush(parts_->brush(fill, {bounds.left(), bounds.top(), bounds.right() + 1, bounds.bottom() + 1}));
    painter.drawPath(path);
    painter.setRenderHint(QPainter::Antialiasing, false);
}

void Surface::text(Rect place, std::string_view text, const TextPlace& how) {
    if (parts_->device == nullptr || text.empty() || place.isEmpty()) return;
    const Typeface& face = parts_->face();
    if (parts_->gather(face, place, text, how)) return;

    QPainter& painter = parts_->draw();
    painter.save();
    // The place is turned about its middle, against the clock for a positive angle. At 90 degrees,
    // 20 by 100 becomes 100 by 20 around the origin, from -50, -10 to 50, 10.
    if (how.angle != 0) {
        painter.translate(place.left + place.width() / 2.0, place.top + place.height() / 2.0);
        painter.rotate(-how.angle);
        const bool isUpright = how.angle % 180 != 0;
        const int width = isUpright ? place.height() : place.width(),
                  height = isUpright ? place.width() : place.height();
        place = {-width / 2, -height / 2, width - width / 2, height - height / 2};
    }
    const QString written = QString::fromUtf8(text.data(), static_cast<int>(text.size()));
    // One line and a half has no room for two.
    const bool breaks = how.wraps && place.height() + 2 >= 2 * face.lineHeight();
    const double width = face.width(written);
    const bool isLong = width > place.width();
    if (isLong || face.lineHeight() > place.height()) painter.setClipRect(rectOf(place), Qt::IntersectClip);
    painter.setFont(face.font());
    painter.setPen(parts_->textColor());
    // A line feed breaks the text even where wrapping is off; the endless width then keeps other
    // breaks out.
    const bool needsLayout = written.contains('\n') || (breaks && isLong);
    parts_->drawLines(
        face, place,
        needsLayout ? face.lines(written, breaks ? place.width() : Endless) : std::vector<QString>{written}, how);
    painter.restore();
}

void Surface::image(Rect place, const QImage& image) {
    if (parts_->device == nullptr) return;
    QPainter& painter = parts_->draw();
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    painter.drawImage(rectOf(place), image);
}

// ---- Pages

void Surface::page(const Paper& paper) {
    ++parts_->pages;
    auto* pages = dynamic_cast<QPagedPaintDevice*>(parts_->device);
    if (pages == nullptr) return;
    const QSizeF size(paper.size.width / UnitsPerInch, paper.size.height / UnitsPerInch);
    QPageLayout layout(QPageSize(size, QPageSize::Inch, {}, QPageSize::ExactMatch), QPageLayout::Portrait, {});
    // Coordinates then start at the paper's corner and not at the margins.
    layout.setMode(QPageLayout::FullPageMode);
    // Waiting texts belong to the page before, so they are drawn before the layout changes.
    parts_->flush();
    pages->setPageLayout(layout);
    // The first page comes with the painter's begin(); asking for one here too would leave an
    // empty sheet.
    if (parts_->painter.isActive()) pages->newPage();
}

// The page number is that of the latest page(), counted from 1.
void Surface::outline(int level, std::string_view title, int top) {
    parts_->bookmarks.push_back({parts_->pages, top, level, std::string(title)});
}
void Surface::link(Rect place, std::string_view url) {
    parts_->links.push_back({parts_->pages, place, std::string(url)});
}
const std::vector<Bookmark>& Surface::bookmarks() const {
    return parts_->bookmarks;
}
const std::vector<Link>& Surface::links() const {
    return parts_->links;
}

}  // namespace page
