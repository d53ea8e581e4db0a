/*
 * An editor for text on paper of fixed width, with pictures that float above it. The text lives in
 * the QTextEdit's document, the pictures in a list beside it, whose order is that of drawing, the
 * last on top; undo covers the text alone. One picture at most is selected, by its index or -1,
 * and then alignment, arrows and deletion go to it instead of the text. Keys are offered to the
 * formats first, then to the pictures, and last to QTextEdit. Changes of selection or looks are
 * told by looksChanged, and the clipboard goes through the same conversions as loading and saving.
 */
#include "client/windows/texts/texteditor.h"

#include <algorithm>
#include <utility>

#include <QAbstractTextDocumentLayout>
#include <QKeyEvent>
#include <QMimeData>
#include <QPainter>
#include <QScrollBar>
#include <QTextFrame>

#include "client/texts/markup.h"
#include "client/texts/rtf.h"
#include "client/texts/textstrip.h"
#include "client/windows/texts/textdocument.h"
#include "desktop/drawing.h"
#include "desktop/palette.h"
#include "desktop/text.h"

namespace windows {
namespace {

using formats::Align;
using formats::Font;
using page::Rect;

constexpr char OwnForm[] = "application/x-quellmark-text";
// All are read, but only the first is written. The longest name fills its 16 characters together
// with the closing null, so a longer one needs a wider array.
constexpr char RtfForms[][16] = {"text/rtf", "application/rtf", "text/richtext"};
constexpr int HandleWidth = 6;
constexpr int Step = 4;  // of an arrow that moves or sizes a picture
constexpr int TabStop = 72;

QRect qt(const Rect& rect) {
    return {rect.left, rect.top, rect.width(), rect.height()};
}
page::Point pointOf(const QMouseEvent& event) {
    const QPoint point = event.position().toPoint();
    return {point.x(), point.y()};
}

}  // namespace

TextEditor::TextEditor(page::Size paper, const Font& font, QWidget* parent)
    : QTextEdit(parent), paper_(paper), first_(font) {
    // Must come before any text with variables, which get no room and no drawing without it. The
    // document owns the handler.
    document()->documentLayout()->registerHandler(VariableDrawing::Type, new VariableDrawing(document()));
    // Lines break where they do on the paper, however wide the window is.
    setLineWrapMode(FixedPixelWidth);
    setLineWrapColumnOrWidth(paper.width);
    setTabStopDistance(TabStop);
    setPalette(desktop::lightColours());  // paper is white on every desktop
    setText({});
    connect(this, &QTextEdit::currentCharFormatChanged, this, &TextEditor::looksChanged);
    connect(this, &QTextEdit::cursorPositionChanged, this, &TextEditor::looksChanged);
    connect(this, &QTextEdit::selectionChanged, this, &TextEditor::looksChanged);
    // Qt sets the range anew from the text's height whenever that changes, which would drop the
    // room made for pictures further down.
    connect(verticalScrollBar(), &QScrollBar::rangeChanged, this, &TextEditor::makeRoom);
}

void TextEditor::setText(const texts::RichText& text) {
    clear();
    QTextFrameFormat room = document()->rootFrame()->frameFormat();
    // This writes all four sides, so it has to come before them.
    room.setMargin(0);
    room.setLeftMargin(texts::RoomAcross);
    room.setRightMargin(texts::RoomAcross);
    room.setTopMargin(texts::RoomDown);
    room.setBottomMargin(texts::RoomDown);
    document()->rootFrame()->setFrameFormat(room);
    QTextCursor cursor = textCursor();
    cursor.setBlockCharFormat(formatOf(first_));
    insert(cursor, text);
    // Otherwise the first undo would take away the text that was loaded.
    document()->clearUndoRedoStacks();
    moveCursor(QTextCursor::End);
    if (document()->isEmpty()) setCurrentCharFormat(formatOf(first_));
    // Replaced only now, right before the selection is dropped: signals from the steps above may
    // still ask for the selected picture, whose index belongs to the old list.
    pictures_ = text.pictures;
    select(-1);
}

texts::RichText TextEditor::text() {
    texts::RichText text = textOf(*document());
    text.pictures = pictures_;
    return text;
}

// ---- Looks

Font TextEditor::font() const {
    return fontOf(currentCharFormat());
}

// Each font once, in the order of the text: A, B, A gives A, B. Without a selection it is the font
// of what is typed next, so the result is never empty.
std::vector<Font> TextEditor::fonts() const {
    std::vector<Font> fonts;
    if (textCursor().hasSelection())
        for (const texts::Paragraph& paragraph : textOf(textCursor()).paragraphs)
            for (const texts::Run& run : paragraph.runs)
                if (std::ranges::find(fonts, run.font) == fonts.end()) fonts.push_back(run.font);
    if (fonts.empty()) fonts.push_back(font());
    return fonts;
}

void TextEditor::changeFont(const std::function<void(Font&)>& change) {
    if (textCursor().hasSelection()) {
        changeFonts(textCursor(), change);
    } else {
        Font font = this->font();
        change(font);
        // Nothing in the text changes here, only what is typed next.
        mergeCurrentCharFormat(formatOf(font));
    }
    emit looksChanged();
}

Align TextEditor::align() const {
    if (hasPicture()) return pictures_[selected_].align;
    return alignOf(alignment());
}

// A picture that has this one already stands free again, where it is.
void TextEditor::setAlign(Align align) {
    if (!hasPicture()) {
        setAlignment(qtAlign(align));
    } else {
        texts::Picture& picture = pictures_[selected_];
        // The place as shown is stored before the alignment changes. Center pressed twice thus
        // leaves the picture free in the middle, not back where it stood before.
        picture.place = picture.placeIn(paper_.width - 2 * texts::RoomAcross);
        picture.align = picture.align == align ? Align::Default : align;
        viewport()->update();
    }
    emit looksChanged();
}

// ---- What is put in

void TextEditor::putVariable(const std::string& name) {
    // Behind a variable the current format would be the variable's own, with its object type and
    // name, and typed text would take it on. So the former one is set again.
    const QTextCharFormat typed = currentCharFormat();
    insertVariable(textCursor(), name, font());
    setCurrentCharFormat(typed);
}

void TextEditor::putText(const std::string& text) {
    textCursor().insertText(desktop::qt(text), currentCharFormat());
}

void TextEditor::putPicture(texts::Picture picture) {
    pictures_.push_back(std::move(picture));
    select(static_cast<int>(pictures_.size()) - 1);
    makeRoom();
}

void TextEditor::cutSelected() {
    hasPicture() ? removePicture() : cut();
}

// ---- Pictures

void TextEditor::select(int picture) {
    // Takes a valid index, or -1 for none. It also ends a drag, so a new one must be set up after
    // this call.
    selected_ = picture;
    moving_.reset();
    viewport()->update();
    emit looksChanged();
}

// Needs a selected picture; the callers check that. The index is dropped afterwards, as it would
// now mean the next picture or none.
void TextEditor::removePicture() {
    pictures_.erase(pictures_.begin() + selected_);
    select(-1);
}

// From the place within the margins to that in the viewport: a top of 100, scrolled by 30, shows
// at 70 plus the upper margin. setPlace() goes the other way.
Rect TextEditor::placeOf(const texts::Picture& picture) const {
    return picture.placeIn(paper_.width - 2 * texts::RoomAcross)
        .moved(texts::RoomAcross - horizontalScrollBar()->value(), texts::RoomDown - verticalScrollBar()->value());
}

// Who moves an aligned picture across wants it somewhere else.
void TextEditor::setPlace(Rect place) {
    texts::Picture& picture = pictures_[selected_];
    place =
        place.moved(horizontalScrollBar()->value() - texts::RoomAcross, verticalScrollBar()->value() - texts::RoomDown);
    // Taken while the old alignment still holds. Moved only up or down, the left side stays equal
    // and the picture keeps its alignment.
    const Rect before = picture.placeIn(paper_.width - 2 * texts::RoomAcross);
    if (place.left != before.left) picture.align = Align::Default;
    picture.place = place;
    makeRoom();
    viewport()->update();
}

// One can scroll to the end of each picture.
void TextEditor::makeRoom() {
    // Of the two margins, one is that above the text, from which places are counted, the other
    // leaves air below the picture.
    int bottom = 0;
    for (const texts::Picture& picture : pictures_)
        bottom = std::max(bottom, picture.place.bottom + 2 * texts::RoomDown - viewport()->height());
    // The range is only ever widened, so long text keeps its own. Setting it calls this method
    // again through rangeChanged, which then finds enough room and stops.
    if (verticalScrollBar()->maximum() < bottom) verticalScrollBar()->setMaximum(bottom);
}

bool TextEditor::pictureKey(const QKeyEvent& event) {
    if (event.key() == Qt::Key_F6) {
        // Goes round from the lowest to the topmost: with three pictures, from -1 to 0, 1, 2 and 0
        // again.
        if (!pictures_.empty()) select((selected_ + 1) % static_cast<int>(pictures_.size()));
        return true;
    }
    if (!hasPicture()) return false;
    constexpr struct {
        int key, across, down;
    } arrows[] = {{Qt::Key_Left, -1, 0}, {Qt::Key_Right, 1, 0}, {Qt::Key_Up, 0, -1}, {Qt::Key_Down, 0, 1}};
    for (const auto& [key, across, down] : arrows) {
        if (event.key() != key) continue;
        const bool sizes = event.modifiers() & Qt::ShiftModifier;
        // Left and Right share the handle {1, 0}, Up and Down {0, 1}; only the sign of the step
        // differs, so Shift+Left gives {-4, 0}. Without Shift it is the handle of a drag that hits
        // none.
        const page::Handle handle = sizes ? page::Handle{std::abs(across), std::abs(down)} : page::Handle();
        const Rect bound{-horizontalScrollBar()->value(), -verticalScrollBar()->value(), paper_.width, 1 << 16};
        setPlace(page::dragged(placeOf(pictures_[selected_]), handle, {across * Step, down * Step}, bound));
        return true;
    }
    if (event.key() == Qt::Key_Delete || event.key() == Qt::Key_Backspace) return removePicture(), true;
    if (event.key() == Qt::Key_Escape) return select(-1), true;
    return false;
}

// ---- Keys

bool TextEditor::formatKey(const QKeyEvent& event) {
    // Control must be the only modifier, so Ctrl+Shift+B isn't taken here.
    if (event.modifiers() != Qt::ControlModifier) return false;
    switch (event.key()) {
        case Qt::Key_B:
            // Read once, before the change: a selection that is partly bold becomes one or the
            // other as a whole, instead of each part being flipped.
            changeFont([isBold = font().isBold()](Font& font) { font.weight = isBold ? Font::Normal : Font::Bold; });
            return true;
        case Qt::Key_I:
            changeFont([isItalic = font().italic](Font& font) { font.italic = !isItalic; });
            return true;
        case Qt::Key_U:
            // Lines of any kind are taken away, so text with lines over and under becomes plain,
            // not underlined.
            changeFont([isPlain = font().lines == formats::TextLines::None](Font& font) {
                font.lines = isPlain ? formats::TextLines::Under : formats::TextLines::None;
            });
            return true;
        case Qt::Key_L:
            return setAlign(Align::Left), true;
        case Qt::Key_E:
            return setAlign(Align::Center), true;
        case Qt::Key_R:
            return setAlign(Align::Right), true;
        default:
            return false;
    }
}

void TextEditor::keyPressEvent(QKeyEvent* event) {
    const bool isControl = event->modifiers() & Qt::ControlModifier;
    if (isControl && (event->key() == Qt::Key_Return || event->key() == Qt::Key_Enter)) {
        emit agreed();
    } else if (isControl && (event->key() == Qt::Key_Tab || event->key() == Qt::Key_Backtab)) {
        // Tab alone is typed into the text, so the focus moves with Control. Backtab is what
        // Shift+Tab may arrive as, and both lead back.
        focusNextPrevChild(event->key() == Qt::Key_Tab && !(event->modifiers() & Qt::ShiftModifier));
    } else if (!formatKey(*event) && !pictureKey(*event)) {
        // Keys without text, such as Shift alone, leave the picture selected.
        if (hasPicture() && !event->text().isEmpty()) select(-1);  // who types means the text
        QTextEdit::keyPressEvent(event);
    }
}

// ---- The pointer

void TextEditor::mousePressEvent(QMouseEvent* event) {
    const page::Point at = pointOf(*event);
    // Searched from the top down, so of overlapping pictures the visible one is hit. Each is
    // widened by 3 on every side, as its handles reach out that far.
    int hit = static_cast<int>(pictures_.size()) - 1;
    while (hit >= 0 && !placeOf(pictures_[hit]).inset(-HandleWidth / 2).has(at)) --hit;
    // The text below a picture can't be reached, but for the menu.
    if (hit < 0) {
        if (hasPicture()) select(-1);
        return QTextEdit::mousePressEvent(event);
    }
    // Of A, B, C with A hit, the list becomes B, C, A. Indices from before no longer hold, so the
    // last one is selected.
    std::rotate(pictures_.begin() + hit, pictures_.begin() + hit + 1, pictures_.end());  // above all others
    select(static_cast<int>(pictures_.size()) - 1);
    const Rect place = placeOf(pictures_.back());
    if (event->button() == Qt::LeftButton)
        moving_ = {page::handleAt(place, at, HandleWidth).value_or(page::Handle()), at, place};
}

void TextEditor::mouseMoveEvent(QMouseEvent* event) {
    if (!moving_) return QTextEdit::mouseMoveEvent(event);
    // Counted from where the press began, and applied to the place of that moment, so rounding and
    // limits don't add up over many small moves.
    const page::Point at = pointOf(*event), by{at.x - moving_->from.x, at.y - moving_->from.y};
    const Rect bound{-horizontalScrollBar()->value(), -verticalScrollBar()->value(), paper_.width, 1 << 16};
    // Height by width: 0.5 for 200 by 100. The width counts as at least 1, so there is no division
    // by zero.
    const double aspect = static_cast<double>(moving_->place.height()) / std::max(moving_->place.width(), 1);
    setPlace(page::dragged(moving_->place, moving_->handle, by, bound, aspect));
}

void TextEditor::mouseReleaseEvent(QMouseEvent* event) {
    // Ends the drag and tells whether there was one. QTextEdit never saw that press, so it doesn't
    // get the release either.
    if (!std::exchange(moving_, {})) QTextEdit::mouseReleaseEvent(event);
}

void TextEditor::paintEvent(QPaintEvent* event) {
    QTextEdit::paintEvent(event);
    QPainter painter(viewport());
    painter.setRenderHint(QPainter::SmoothPixmapTransform);
    // After the text, so pictures cover it; before the hatching, so what sticks out over the
    // paper's edge is hatched.
    for (const texts::Picture& picture : pictures_) painter.drawImage(qt(placeOf(picture)), *picture.image);

    const QPalette& colours = palette();
    const int right = paper_.width - horizontalScrollBar()->value(),
              bottom = paper_.height - verticalScrollBar()->value();
    const QBrush hatch(desktop::tone(colours, desktop::Tone::StrongLine), Qt::BDiagPattern);
    painter.fillRect(QRect(QPoint(right, 0), QPoint(width(), height())), hatch);
    // Ends one short of the right strip, so the corner isn't hatched twice.
    painter.fillRect(QRect(QPoint(0, bottom), QPoint(right - 1, height())), hatch);

    if (!hasPicture()) return;
    const Rect place = placeOf(pictures_[selected_]);
    desktop::drawFrame(painter, qt(place), colours.highlight().color());
    for (const page::Point& each : page::handlesOf(place)) {
        // A point grown by 3 on each side: 10, 20 becomes 7, 17 to 13, 23.
        const Rect handle = Rect{each.x, each.y, each.x, each.y}.inset(-HandleWidth / 2);
        desktop::drawBox(painter, qt(handle), colours.base().color(), colours.highlight().color());
    }
}

// ---- The clipboard

QMimeData* TextEditor::createMimeDataFromSelection() const {
    auto* data = new QMimeData;
    // Nothing is offered while a picture is selected, even if text is selected as well.
    if (hasPicture()) return data;
    const texts::RichText text = textOf(textCursor());
    const QByteArray markup = QByteArray::fromStdString(texts::toMarkup(text));
    data->setData(OwnForm, markup);
    data->setHtml(QString::fromUtf8(markup));
    data->setData(RtfForms[0], QByteArray::fromStdString(texts::toRtf(text)));
    data->setText(desktop::qt(texts::plainText(text, [](const std::string& name) { return name; })));
    return data;
}

bool TextEditor::canInsertFromMimeData(const QMimeData* source) const {
    return !hasPicture() && (source->hasText() || source->hasHtml() || source->hasFormat(OwnForm) ||
                             std::ranges::any_of(RtfForms, [&](const char* form) { return source->hasFormat(form); }));
}

// The form that keeps most comes first: our own markup, then HTML, RTF and plain text, which takes
// the font at the cursor. Other programs' HTML passes through a document of its own, so only what
// a RichText can hold arrives.
void TextEditor::insertFromMimeData(const QMimeData* source) {
    const auto rtf = std::ranges::find_if(RtfForms, [&](const char* form) { return source->hasFormat(form); });
    if (source->hasFormat(OwnForm)) {
        insert(textCursor(), texts::fromMarkup(source->data(OwnForm).toStdString()));
    } else if (source->hasHtml()) {
        QTextDocument document;
        document.setHtml(source->html());
        insert(textCursor(), textOf(document));
    } else if (rtf != std::end(RtfForms)) {
        insert(textCursor(), texts::fromRtf(source->data(*rtf).toStdString()));
    } else {
        insert(textCursor(), texts::fromPlainText(desktop::utf8(source->text()), font()));
    }
    ensureCursorVisible();
}

}  // namespace windows
