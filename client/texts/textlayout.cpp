/*
 * Turns rich text into pieces, each with its font and a rectangle relative to the corner of the
 * text. The constructor hands each paragraph to a LineBreaker, which joins its runs to one string,
 * finds the end of each line by measuring on the surface, and appends the placed pieces to the
 * layout while its height grows. Pictures are placed after that, since they may reach below the
 * last line. Drawing then breaks nothing anew; it only moves what was placed to the corner asked
 * for.
 */
#include "client/texts/textlayout.h"

#include <algorithm>
#include <utility>

#include <QString>
#include <QTextBoundaryFinder>

namespace texts {

namespace {

constexpr int TabStop = 72;  // as stored: at 96 dots an inch

// Where a line may end, or any letter.
std::vector<int> boundaries(const QString& text, QTextBoundaryFinder::BoundaryType type) {
    // Positions count in the units of the QString. The start is not among them, but the end of a
    // text that is not empty is: "one two" gives 4 and 7 for lines.
    std::vector<int> ends;
    QTextBoundaryFinder finder(type, text);
    while (finder.toNextBoundary() > 0) ends.push_back(static_cast<int>(finder.position()));
    return ends;
}

}  // namespace

// Breaks one paragraph after the other.
class LineBreaker {
  public:
    // Both are kept at 1 or more: piecesOf divides by tab_, and the width may arrive as zero or
    // less once margins were taken off.
    LineBreaker(const page::Surface& surface, int width, TextLayout& layout)
        : surface_(surface), width_(std::max(width, 1)), tab_(std::max(surface.scale()(TabStop), 1)), layout_(layout) {}

    // Asks for the value of each variable once, in the order of the runs, which TextStrip counts
    // on. The paragraph needs at least one run, since an empty line takes its height from the
    // first.
    void add(const Paragraph& paragraph, const TextLayout::Value& value) {
        text_.clear();
        stretches_.clear();
        for (const Run& run : paragraph.runs) {
            text_ += QString::fromStdString(run.isVariable ? value(run.text) : run.text);
            stretches_.push_back({static_cast<int>(text_.size()), &run});
        }
        const std::vector<int> ends = boundaries(text_, QTextBoundaryFinder::Line);
        // Runs once even for an empty text, so that an empty paragraph still gets the height of a
        // line.
        for (int begin = 0; begin == 0 || begin < text_.size();) {
            const int end = endOfLine(begin, ends);
            addLine(begin, end, paragraph.align);
            if (end <= begin) break;  // an empty paragraph
            begin = end;
        }
    }

  private:
    // Where a run stops in text_, one behind its last character; it starts where the one before
    // stops. The run belongs to the paragraph and is valid only as long as that is.
    struct Stretch {
        int end;
        const Run* run;
    };
    using Piece = TextLayout::Piece;

    int withoutBlanks(int begin, int end) const {
        while (end > begin && text_[end - 1] == ' ') --end;
        return end;
    }

    // Pieces in their logical order; only their widths are known yet. Tabs are pieces without a text.
    std::vector<Piece> piecesOf(int begin, int end) const {
        std::vector<Piece> pieces;
        int x = 0;
        for (const auto& [last, run] : stretches_) {
            const int behind = std::min(last, end);
            while (begin < behind) {
                const int tab = static_cast<int>(text_.indexOf('\t', begin));
                const bool isTab = tab == begin;
                // A piece stops at the end of its run, at the end of the line or before the next
                // tab, whichever comes first.
                const int stop = isTab ? begin + 1 : tab < 0 ? behind : std::min(tab, behind);
                Piece piece{.place = {}, .text = {}, .font = run->font, .isRightToLeft = run->isRightToLeft};
                const QString written = text_.mid(begin, stop - begin);
                if (!isTab) piece.text = written.toStdString();
                piece.isRightToLeft = piece.isRightToLeft || written.isRightToLeft();
                // Until addLine places it, a piece has its width in right. A tab reaches to the
                // next stop, counted from the start of the line: with stops at 72, a tab behind 10
                // is 62 wide, and one that begins at 72 is 72 wide.
                piece.place.right = isTab ? (x / tab_ + 1) * tab_ - x : surface_.extent(piece.text, run->font).width;
                x += piece.place.right;
                pieces.push_back(std::move(piece));
                begin = stop;
            }
        }
        return pieces;
    }
    static int widthOf(const std::vector<Piece>& pieces) {
        int width = 0;
        for (const Piece& piece : pieces) width += piece.place.width();
        return width;
    }
    bool fits(int begin, int end) const { return widthOf(piecesOf(begin, withoutBlanks(begin, end))) <= width_; }

    // Takes as many breaks as fit. With letters 10 wide and a width of 60, "one two" may end at 4
    // or 7: "one " counts as 30 and fits, the whole 70 does not, so the line ends at 4.
    int endOfLine(int begin, const std::vector<int>& ends) const {
        auto next = std::ranges::upper_bound(ends, begin);
        int end = begin;
        while (next != ends.end() && fits(begin, *next)) end = *next++;
        if (end > begin || next == ends.end()) return end;
        const QString word = text_.mid(begin, *next - begin);
        // Not even the first word fits, so it is cut between letters, never inside a combined one.
        // The first letter is taken even if it is too wide, or add would not move on. Ten letters
        // of 10 at a width of 40 give lines of 4, 4 and 2.
        for (const int letter : boundaries(word, QTextBoundaryFinder::Grapheme)) {
            if (end > begin && !fits(begin, begin + letter)) break;
            end = begin + letter;
        }
        return end;
    }

    // What is read from right to left stands so, and so does the line when its paragraph begins with it.
    void order(std::vector<Piece>& pieces) const {
        // Judged by the whole paragraph, so that all its lines run the same way.
        const bool isBase = stretches_.front().run->isRightToLeft || text_.isRightToLeft();
        if (isBase) std::ranges::reverse(pieces);
        // Groups that run against the line are turned round to keep their own order. If small
        // letters are read from the right, A b c D becomes A c b D in a line from the left; in one
        // from the right, b A C d is first d C A b, then d A C b.
        for (auto first = pieces.begin(); first != pieces.end();) {
            const auto last =
                std::find_if(first, pieces.end(), [&](const Piece& each) { return each.isRightToLeft == isBase; });
            std::reverse(first, last);
            first = last == pieces.end() ? last : last + 1;
        }
    }

    void addLine(int begin, int end, formats::Align align) {
        std::vector<Piece> pieces = piecesOf(begin, withoutBlanks(begin, end));
        int above = 0, below = 0;
        const auto makeRoom = [&](const formats::Font& font) {
            const int ascent = surface_.ascent(font);
            above = std::max(above, ascent);
            below = std::max(below, surface_.lineHeight(font) - ascent);
        };
        for (const Piece& piece : pieces) makeRoom(piece.font);
        // An empty paragraph or a line of blanks has no pieces but still needs a height.
        if (pieces.empty()) makeRoom(stretches_.front().run->font);
        order(pieces);
        const int left = width_ - widthOf(pieces);
        int x = align == formats::Align::Right ? left : align == formats::Align::Center ? left / 2 : 0;
        for (Piece& piece : pieces) {
            // The width must be read before the place is overwritten. Tops differ so that the
            // baselines meet: with ascents of 30 and 10, the smaller font starts 20 lower.
            const int width = piece.place.width(), top = layout_.height_ + above - surface_.ascent(piece.font);
            piece.place = {x, top, x + width, top + surface_.lineHeight(piece.font)};
            x += width;
            // A tab has done its work once x has moved.
            if (!piece.text.empty()) layout_.pieces_.push_back(std::move(piece));
        }
        layout_.height_ += above + below;
    }

    const page::Surface& surface_;
    const int width_, tab_;
    TextLayout& layout_;
    QString text_;
    std::vector<Stretch> stretches_;
};

TextLayout::TextLayout(const RichText& text, const page::Surface& surface, int width, const Value& value) {
    LineBreaker breaker(surface, width, *this);
    for (const Paragraph& paragraph : text.paragraphs) breaker.add(paragraph, value);
    const page::Scale scale = surface.scale();
    for (const Picture& picture : text.pictures) {
        // Pictures are placed in stored units, so the width is turned back into these first and
        // the result is scaled again.
        const page::Rect place = picture.placeIn(scale.stored(width));
        images_.push_back(
            {{scale(place.left), scale(place.top), scale(place.right), scale(place.bottom)}, picture.image});
        height_ = std::max(height_, images_.back().place.bottom);
    }
}

void TextLayout::draw(page::Surface& surface, page::Point corner) const {
    for (const Piece& piece : pieces_) {
        surface.setFont(piece.font);
        surface.text(piece.place.moved(corner.x, corner.y), piece.text, {.down = page::Down::Top});
    }
    // Pictures come last and so lie over the text.
    for (const Image& image : images_) surface.image(image.place.moved(corner.x, corner.y), *image.image);
}

}  // namespace texts
