/*
 * Turns a RichText into the content of a QTextDocument and back. Fonts travel as character
 * formats, with properties of our own for what Qt can't express: the exact kind of lines, a
 * variable's name and the reading direction. Writing goes paragraph by paragraph and run by run;
 * reading goes through the blocks, cuts their fragments to the selection and splits these into
 * runs. Font changes use the same cutting and merge into the formats that are there. A variable is
 * an object character whose format holds its name, from which the handler measures and draws it.
 */
#include "client/windows/texts/textdocument.h"

#include <algorithm>
#include <vector>

#include <QPainter>
#include <QTextBlock>
#include <QTextCursor>
#include <QTextDocument>

#include "desktop/palette.h"
#include "desktop/text.h"

namespace windows {
namespace {

using formats::Align;
using formats::Font;
using formats::TextLines;

// What a format has that editors don't know.
enum Property { Lines = QTextFormat::UserProperty + 1, Name, RightToLeft };

constexpr int Inside = 2;  // between a variable's name and the ends of its ground

// The sign of the height is dropped, and 0 becomes 1, since Qt refuses a pixel size of 0.
// Underline and strikeout are left to drawObject(), as they don't change the measures.
QFont qtFont(const Font& font) {
    QFont shown(desktop::qt(font.face));
    shown.setPixelSize(std::max(1, std::abs(font.height)));
    shown.setWeight(static_cast<QFont::Weight>(font.weight));
    shown.setItalic(font.italic);
    return shown;
}

QColor colorOf(formats::Color color) {
    return {formats::redOf(color), formats::greenOf(color), formats::blueOf(color)};
}

// The object type makes the layout ask VariableDrawing for size and looks. The name is kept in the
// format alone, as the character in the text is the same for each variable.
QTextCharFormat variableFormat(const std::string& name, const Font& font) {
    QTextCharFormat format = formatOf(font);
    format.setObjectType(VariableDrawing::Type);
    format.setProperty(Name, desktop::qt(name));
    return format;
}

// Stretches of one format within a selection, as they lie in the document.
struct Stretch {
    int begin, end;
    QTextCharFormat format;
};
// Cuts each fragment to begin and end, which are positions in the document, the end not included.
// With 5 to 12 selected, fragments 0 to 8 and 8 to 20 give 5 to 8 and 8 to 12. An empty block
// gives nothing.
std::vector<Stretch> stretchesOf(const QTextBlock& block, int begin, int end) {
    std::vector<Stretch> stretches;
    for (auto each = block.begin(); !each.atEnd(); ++each) {
        const QTextFragment fragment = each.fragment();
        const int from = std::max(begin, fragment.position()),
                  to = std::min(end, fragment.position() + fragment.length());
        if (from < to) stretches.push_back({from, to, fragment.charFormat()});
    }
    return stretches;
}

void addRuns(texts::Paragraph& paragraph, const QString& text, const QTextCharFormat& format) {
    const texts::Run run{.text = {}, .font = fontOf(format), .isRightToLeft = format.boolProperty(RightToLeft)};
    // Each object character becomes a run of its own, also where equal variables stand side by
    // side in one fragment. With an object at 2 in four characters, the runs are 0 to 2, 2 to 3
    // and 3 to 4. An object that is no variable leaves a run without text.
    for (qsizetype begin = 0; begin < text.size();) {
        const bool isObject = text[begin] == QChar::ObjectReplacementCharacter;
        const qsizetype next = isObject ? begin + 1 : text.indexOf(QChar::ObjectReplacementCharacter, begin);
        const qsizetype end = next < 0 ? text.size() : next;
        paragraph.runs.push_back(run);
        // Pictures of other programs are objects, too.
        const bool isVariable = isObject && format.objectType() == VariableDrawing::Type;
        paragraph.runs.back().isVariable = isVariable;
        if (isVariable)
            paragraph.runs.back().text = desktop::utf8(format.stringProperty(Name));
        else if (!isObject)
            paragraph.runs.back().text = desktop::utf8(text.mid(begin, end - begin));
        begin = end;
    }
}

}  // namespace

// AlignAbsolute keeps Qt from swapping left and right in paragraphs read from right to left.
// Default goes out as left, and so comes back as Left.
Qt::Alignment qtAlign(Align align) {
    const Qt::Alignment side = align == Align::Right ? Qt::AlignRight : Qt::AlignLeft;
    return align == Align::Center ? Qt::AlignHCenter : side | Qt::AlignAbsolute;
}
Align alignOf(Qt::Alignment align) {
    return align & Qt::AlignHCenter ? Align::Center : align & Qt::AlignRight ? Align::Right : Align::Left;
}

QTextCharFormat formatOf(const Font& font) {
    QTextCharFormat format;
    format.setFontFamilies({desktop::qt(font.face)});
    format.setProperty(QTextFormat::FontPixelSize, std::max(1, std::abs(font.height)));
    format.setFontWeight(font.weight);
    format.setFontItalic(font.italic);
    format.setFontStrikeOut(font.strikeOut);
    const TextLines lines = font.lines;
    format.setFontOverline(lines == TextLines::Over || lines == TextLines::OverAndUnder ||
                           lines == TextLines::OverAndDoubleUnder);
    format.setFontUnderline(lines != TextLines::None && lines != TextLines::Over);
    // Qt's flags can't tell a double underline from a single one, so the exact value goes along
    // for fontOf().
    format.setProperty(Lines, static_cast<int>(lines));
    format.setForeground(colorOf(font.color));
    return format;
}

// What the format doesn't say stays as in the usual font. Heights come back negative, so 16 and
// -16 both return as -16, and weights come back as Bold from DemiBold up, else as Normal.
Font fontOf(const QTextCharFormat& format) {
    Font font = texts::usualFont();
    if (const QStringList faces = format.fontFamilies().toStringList(); !faces.isEmpty())
        font.face = desktop::utf8(faces.front());
    if (format.hasProperty(QTextFormat::FontPixelSize))
        font.height = -format.intProperty(QTextFormat::FontPixelSize);
    else if (format.fontPointSize() > 0)  // of other programs
        font.setPoints(qRound(format.fontPointSize()));
    font.weight = format.fontWeight() >= QFont::DemiBold ? Font::Bold : Font::Normal;
    font.italic = format.fontItalic();
    font.strikeOut = format.fontStrikeOut();
    const bool isOver = format.fontOverline(), isUnder = format.fontUnderline();
    // Our own property wins over Qt's flags, which count only in formats from elsewhere. Who
    // changes the underline must therefore go through formatOf(), or the change is lost on
    // reading.
    font.lines = format.hasProperty(Lines) ? static_cast<TextLines>(format.intProperty(Lines))
                 : isOver && isUnder       ? TextLines::OverAndUnder
                 : isOver                  ? TextLines::Over
                 : isUnder                 ? TextLines::Under
                                           : TextLines::None;
    if (format.foreground().style() != Qt::NoBrush) {
        const QColor color = format.foreground().color();
        font.color = formats::rgb(color.red(), color.green(), color.blue());
    }
    return font;
}

void insertVariable(QTextCursor cursor, const std::string& name, const Font& font) {
    cursor.insertText(QString(QChar::ObjectReplacementCharacter), variableFormat(name, font));
}

// The first paragraph continues the block at the cursor; each further one opens a new block. Every
// paragraph needs at least one run, as the first run's font is read for an empty block. A text
// without paragraphs only removes the selection.
void insert(QTextCursor cursor, const texts::RichText& text) {
    cursor.beginEditBlock();
    cursor.removeSelectedText();
    for (const texts::Paragraph& paragraph : text.paragraphs) {
        if (&paragraph != &text.paragraphs.front()) cursor.insertBlock();
        QTextBlockFormat block;
        block.setAlignment(qtAlign(paragraph.align));
        // A text within a line keeps to that.
        if (text.paragraphs.size() > 1 || cursor.block().length() <= 1) cursor.setBlockFormat(block);
        // A length of 1 is the block's end alone. In an empty paragraph no character carries the
        // font, so the block has to.
        if (cursor.block().length() <= 1) cursor.setBlockCharFormat(formatOf(paragraph.runs.front().font));
        for (const texts::Run& run : paragraph.runs) {
            if (run.isVariable) {
                // The variable goes in through a copy of the cursor, but the document moves this
                // one along, too, so the next run lands behind it.
                insertVariable(cursor, run.text, run.font);
                continue;
            }
            QTextCharFormat format = formatOf(run.font);
            if (run.isRightToLeft) format.setProperty(RightToLeft, true);
            cursor.insertText(desktop::qt(run.text), format);
        }
    }
    cursor.endEditBlock();
}

// A block that starts just where the selection ends still counts, so a selected line end isn't
// lost: of "ab" and "cd" in two blocks, 0 to 3 gives "ab" and an empty paragraph, before tidying.
texts::RichText textOf(const QTextCursor& selection) {
    texts::RichText text;
    const int begin = selection.selectionStart(), end = selection.selectionEnd();
    QTextBlock block = selection.document()->findBlock(begin);
    for (; block.isValid() && block.position() <= end; block = block.next()) {
        texts::Paragraph paragraph{.runs = {}, .align = alignOf(block.blockFormat().alignment())};
        // Lines that others break within a paragraph are paragraphs here.
        const auto endParagraph = [&] {
            // Keeps the rule that a paragraph has a run, on which insert() relies.
            if (paragraph.runs.empty()) paragraph.runs.push_back({.text = {}, .font = fontOf(block.charFormat())});
            text.paragraphs.push_back(paragraph);
            paragraph.runs.clear();
        };
        for (const Stretch& stretch : stretchesOf(block, begin, end)) {
            const QString all = block.text().mid(stretch.begin - block.position(), stretch.end - stretch.begin);
            const QStringList lines = all.split(QChar::LineSeparator);
            for (const QString& line : lines) {
                if (&line != &lines.front()) endParagraph();
                addRuns(paragraph, line, stretch.format);
            }
        }
        endParagraph();
    }
    return texts::tidied(std::move(text));
}

texts::RichText textOf(QTextDocument& document) {
    QTextCursor all(&document);
    all.select(QTextCursor::Document);
    return textOf(all);
}

// The change is called once for each stretch and each empty block, so a toggle must be decided
// before the call, not within it.
void changeFonts(QTextCursor selection, const std::function<void(Font&)>& change) {
    const int begin = selection.selectionStart(), end = selection.selectionEnd();
    const auto changed = [&](const QTextCharFormat& format) {
        Font font = fontOf(format);
        change(font);
        QTextCharFormat other = format;
        // Merging replaces only what a font sets; a variable's name and object type and the
        // reading direction stay.
        other.merge(formatOf(font));
        return other;
    };
    selection.beginEditBlock();
    QTextBlock block = selection.document()->findBlock(begin);
    for (; block.isValid() && block.position() <= end; block = block.next()) {
        // Collected before the first change, since setting formats rearranges the fragments that
        // are walked here.
        const std::vector<Stretch> stretches = stretchesOf(block, begin, end);
        QTextCursor cursor(block);
        if (block.length() <= 1) cursor.setBlockCharFormat(changed(block.charFormat()));
        for (const Stretch& stretch : stretches) {
            cursor.setPosition(stretch.begin);
            cursor.setPosition(stretch.end, QTextCursor::KeepAnchor);
            cursor.setCharFormat(changed(stretch.format));
        }
    }
    selection.endEditBlock();
}

// ---- Variables

QSizeF VariableDrawing::intrinsicSize(QTextDocument*, int, const QTextFormat& format) {
    // The height is the ascent alone, so that the name's baseline meets that of the line. What
    // hangs below is added in drawObject().
    const QFontMetricsF metrics(qtFont(fontOf(format.toCharFormat())));
    return {metrics.horizontalAdvance(format.stringProperty(Name)) + 2 * Inside, metrics.ascent()};
}

void VariableDrawing::drawObject(QPainter* painter, const QRectF& place, QTextDocument*, int,
                                 const QTextFormat& format) {
    const Font font = fontOf(format.toCharFormat());
    QFont shown = qtFont(font);
    shown.setUnderline(font.lines != TextLines::None && font.lines != TextLines::Over);
    shown.setStrikeOut(font.strikeOut);
    const QFontMetricsF metrics(shown);
    painter->save();
    painter->fillRect(place.adjusted(0, 0, 0, metrics.descent()),
                      desktop::tone(desktop::lightColours(), desktop::Tone::Selected));
    painter->setFont(shown);
    painter->setPen(colorOf(font.color));
    painter->drawText(QPointF(place.left() + Inside, place.top() + metrics.ascent()), format.stringProperty(Name));
    painter->restore();
}

}  // namespace windows
