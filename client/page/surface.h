// All that is ever drawn of a report goes through this class: to the screen, to paper, into PDF and into pictures.
//
//     Surface surface(image, Target::Screen, Theme(palette), Scale::screen(image.devicePixelRatio()));
//     surface.fill({0, 0, 200, 25}, Tone::Heading);
//     surface.text({8, 0, 192, 25}, "Revenue", {.across = formats::Align::Right});
//
// Coordinates are device pixels on the screen, hundredths of an inch everywhere else. Sizes that a report stores become
// coordinates through scale(). Font, text colour and pattern are set as formats::TextSurface tells.
//
// Texts of one look are gathered and go out together, so a page is drawn fastest in layers: grounds, lines, texts.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include <QImage>

#include "client/formats/alignment.h"
#include "client/formats/textsurface.h"
#include "client/page/geometry.h"
#include "client/page/theme.h"

class QPaintDevice;
class QPainter;
class QPainterPath;

namespace page {

enum class Target : std::uint8_t { Screen, Preview, Printer, Pdf, Picture };

// From stored sizes, which are pixels at 96 dots an inch, to coordinates. Each size is rounded, not each edge, so equal
// rows are equally high on any screen.
class Scale {
  public:
    static constexpr Scale screen(double density = 1, double zoom = 1) { return {density * zoom, 1}; }
    // `shrink` makes the report smaller on its page; `zoom` the page on the screen.
    static constexpr Scale paper(double shrink = 1, double zoom = 1) { return {shrink * 100 / 96, zoom}; }

    int operator()(int stored) const;
    int stored(int coordinate) const;  // the size that comes nearest
    double factor() const { return factor_; }
    double zoom() const { return zoom_; }
    bool operator==(const Scale&) const = default;

  private:
    constexpr Scale(double factor, double zoom) : factor_(factor), zoom_(zoom) {}
    double factor_, zoom_;
};

// Where a gradient leads to, as reports store it.
enum class Wash : std::uint8_t {
    None,
    UpAndLeft,
    Up,
    UpAndRight,
    Left,
    Right,
    DownAndLeft,
    Down,
    DownAndRight,
    Oval,
    Rectangular,
};
struct Gradient {
    Ink from, to;
    Wash direction = Wash::Down;
};
struct Picture {
    enum class Placement : std::uint8_t { OwnSize, Stretched, Tiled };
    QImage image;
    Placement placement = Placement::Stretched;
};
// Nothing is filled without one.
using Fill = std::variant<std::monostate, Tone, formats::Color, FigureColor, formats::Pattern, Gradient, Picture>;

enum class Dashes : std::uint8_t { None, Dash, Dot, DashDot, DashDotDot };

struct Stroke {
    Ink ink = Tone::Text;
    int width = 0;  // 0: one device pixel
    Dashes dashes = Dashes::None;
    bool isRound = false;  // where two lines join
    bool isVisible = true;
};
inline constexpr Stroke NoStroke{.isVisible = false};

enum class Down : std::uint8_t { Top, Middle, Bottom };

struct TextPlace {
    formats::Align across = formats::Align::Left;
    Down down = Down::Middle;
    bool wraps = false;  // into as many lines as there is room for
    int angle = 0;       // in degrees, against the clock
};

// In hundredths of an inch.
struct Paper {
    Size size{850, 1100};
    Rect printable{50, 50, 800, 1050};
};

// What a reader of the file finds his way by.
struct Bookmark {
    int page = 0, top = 0;
    int level = 0;
    std::string title;
};
struct Link {
    int page = 0;
    Rect place;
    std::string url;
};

class Surface final : public formats::TextSurface {
  public:
    Surface(QPaintDevice& device, Target target, const Theme& theme, Scale scale);
    // For somebody who paints already, and begins each page himself.
    Surface(QPainter& painter, Target target, const Theme& theme, Scale scale);
    // Paints nothing, and each character is as large as told: for tests.
    static Surface measuring(Size character, Scale scale = Scale::screen());
    ~Surface() override;
    Surface(const Surface&) = delete;
    Surface& operator=(const Surface&) = delete;

    Target target() const;
    const Theme& theme() const;
    Scale scale() const;
    bool isPaper() const override;  // not the screen

    void setFont(const formats::Font& font) override;
    void setTextColor(formats::Color color) override;
    void setTextColor(Tone tone);
    void setTextOn(const Fill& ground);  // black or white, whichever is read better there
    void setPattern(const formats::Pattern& pattern) override;
    void keep() override;
    void restore() override;

    int textWidth(std::string_view text) const override;
    // With a width the text is broken into lines. In the current font, or in another one.
    Size extent(std::string_view text, int width = 0) const;
    Size extent(std::string_view text, const formats::Font& font, int width = 0) const;
    int lineHeight(const formats::Font& font) const;
    int ascent(const formats::Font& font) const;  // from the top of a line down to where its letters stand

    void fill(Rect place);  // with the pattern that was set
    void fill(Rect place, const Fill& fill);
    // A line across or down covers its pixels from the first point up to the second one.
    void line(Point from, Point to, const Stroke& stroke);
    void frame(Rect place, const Stroke& stroke);  // within the rectangle
    // From each point to the next one. Thousands of them take a hundredth of what a shape needs.
    void lines(std::span<const QPointF> points, const Stroke& stroke);
    void shape(const QPainterPath& path, const Fill& fill, const Stroke& stroke);
    void text(Rect place, std::string_view text, const TextPlace& how = {});
    void image(Rect place, const QImage& image);

    // Puts everything back at its end.
    class [[nodiscard]] Saved {
      public:
        Saved(Surface& surface, Rect clip, Point origin) : surface_(surface) { surface_.begin(clip, origin); }
        ~Saved() { surface_.restore(); }
        Saved(const Saved&) = delete;
        Saved& operator=(const Saved&) = delete;

      private:
        Surface& surface_;
    };
    // Draws only inside `clip`, and counts from `origin`.
    Saved within(Rect clip, Point origin = {}) { return {*this, clip, origin}; }

    // Begins the next page.
    void page(const Paper& paper);
    void outline(int level, std::string_view title, int top = 0);
    void link(Rect place, std::string_view url);
    const std::vector<Bookmark>& bookmarks() const;
    const std::vector<Link>& links() const;

  private:
    struct Parts;
    explicit Surface(std::unique_ptr<Parts> parts);
    void begin(Rect clip, Point origin);

    std::unique_ptr<Parts> parts_;
};

}  // namespace page
