// A text as it stands on a surface: broken into lines for one width, its variables filled in.
//
//     const TextLayout layout(title, surface, 600, [&](std::string_view name) { return valueOf(name, situation); });
//     layout.draw(surface, {8, 4});
//
// Fonts of one line share its baseline. A word that is wider than the text is broken where it must be.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "client/page/surface.h"
#include "client/texts/richtext.h"

namespace texts {

class TextLayout {
  public:
    using Value = std::function<std::string(std::string_view name)>;
    TextLayout(const RichText& text, const page::Surface& surface, int width, const Value& value);

    int height() const { return height_; }
    void draw(page::Surface& surface, page::Point corner) const;

  private:
    friend class LineBreaker;
    struct Piece {
        page::Rect place;  // as high as a line in its font
        std::string text;
        formats::Font font;
        bool isRightToLeft = false;
    };
    struct Image {
        page::Rect place;
        std::shared_ptr<const QImage> image;
    };
    std::vector<Piece> pieces_;
    std::vector<Image> images_;
    int height_ = 0;
};

}  // namespace texts
