/*
 * Edits the text of an expression and keeps its words, marks and offers in step with it. A change
 * of text or caret leads to follow(), which reads the text into text_ and words_ if the document
 * has a new revision, marks the faults and emits moved(). Words count in bytes of UTF-8 and Qt in
 * units of UTF-16, so byteAt() and positionOf() translate between them. Offers and objects go in
 * through insert(), which adds blanks and words that must follow; plain text is pasted as it is.
 */
#include "builder/expression/window/expressionedit.h"

#include <algorithm>

#include <QDragMoveEvent>
#include <QHelpEvent>
#include <QToolTip>

#include "builder/diagram/objectdrag.h"
#include "builder/language/installation.h"
#include "builder/modelaccess/category.h"
#include "desktop/dialogs/ask.h"
#include "desktop/dialogs/edits.h"
#include "desktop/guard.h"
#include "desktop/palette.h"
#include "desktop/text.h"
#include "platform/settings/settings.h"
#include "platform/text/text.h"

namespace expressions {

using desktop::qt;
using namespace modelaccess;

namespace {

bool completesByItself() {
    // On unless the setting is 0, also when it is missing. The constructor asks once, so a change
    // shows only in editors opened later.
    return platform::IniFile(language::GetLoomwrightIniFileName()).number("Quellmark Loomwright", "AutoComplete", 1) !=
           0;
}

// Two words, numbers or texts without a blank between them are one.
bool wouldJoin(char before, char behind) {
    // Quotes aren't among the signs, so two names side by side need a blank, while a name behind a
    // parenthesis needs none.
    const auto isSign = [](char c) { return std::string_view("\t\n (),+-*/^=<>!").find(c) != std::string_view::npos; };
    return !isSign(before) && !isSign(behind);
}

// Only names and texts have blanks at which no line breaks; elsewhere they are usual ones.
std::string calculationIn(const QPlainTextEdit& field) {
    QString text = desktop::typedText(field);
    QChar quote;  // that is open
    // A quote is closed only by its own kind: the apostrophe in "Men's" opens nothing. One sign
    // replaces one, so positions in the field still fit the result.
    for (QChar& sign : text) {
        if (sign == quote)
            quote = QChar();
        else if (quote.isNull() && (sign == u'"' || sign == u'\''))
            quote = sign;
        else if (quote.isNull() && sign == QChar::Nbsp)
            sign = u' ';
    }
    return desktop::utf8(text);
}

}  // namespace

OfferDrag::OfferDrag(Offer offered) : offer(std::move(offered)) {
    // The text is for targets that know nothing of offers, and its blank keeps it apart from what
    // follows.
    setText(qt(offer.text + " "));
}

ExpressionEdit::ExpressionEdit(ExpressionLanguage& language, QWidget* parent)
    : TextEdit(parent), language_(language), completes_(completesByItself()), help_(*this, language) {
    setTabChangesFocus(true);
    connect(this, &QPlainTextEdit::textChanged, this, desktop::guard([this] { readAgain(); }));
    connect(this, &QPlainTextEdit::cursorPositionChanged, this, desktop::guard([this] { follow(); }));
    // No signal has come yet, so the empty text is read here to have words from the start.
    readAgain();
}

void ExpressionEdit::begin(const std::string& text) {
    setPlainText(qt(text));
    moveCursor(QTextCursor::End);
}

void ExpressionEdit::readAgain() {
    // No document has this revision, so follow() reads the text again and emits moved() even if
    // the caret is where it was.
    revision_ = -1;
    follow();
}

// The caret can tell of a change before the text does, and in the middle of it.
void ExpressionEdit::follow() {
    const bool isRead = revision_ == document()->revision();
    if (!isRead) {
        text_ = calculationIn(*this);
        words_ = language_.read(text_);
        revision_ = document()->revision();
    }
    // Only now, as byteAt() counts in text_, which has to be that of the document.
    const std::size_t caret = byteAt(textCursor().position());
    if (isRead && caret == caret_) return;
    caret_ = caret;
    mark();
    emit moved();
}

// ---- Places

std::size_t ExpressionEdit::byteAt(int position) const {
    std::size_t byte = 0;
    // Behind é with 2 bytes and a character with 4, position 3 is byte 6. A position beyond the
    // text gives its end.
    for (int passed = 0; passed < position && byte < text_.size();) {
        const std::size_t length = platform::characterLength(text_, byte);
        passed += length == 4 ? 2 : 1;  // Qt counts characters beyond the first 65,536 twice
        byte += length;
    }
    return byte;
}

int ExpressionEdit::positionOf(std::size_t byte) const {
    // The byte must not lie beyond text_, or substr throws.
    return static_cast<int>(qt(std::string_view(text_).substr(0, byte)).size());
}

// ---- Marks

// A word isn't wrong before it is complete.
bool ExpressionEdit::isBeingTyped(const ExpressionWord& word) const {
    // While avg is typed at the end it has no mark. It gets one when the caret moves away or the
    // focus is lost, which is why both lead to mark().
    return hasFocus() && word.end() == text_.size() && word.end() == caret_;
}

void ExpressionEdit::mark() {
    QTextCharFormat wrong;
    wrong.setUnderlineStyle(QTextCharFormat::WaveUnderline);
    wrong.setUnderlineColor(desktop::refusedColour(palette()));
    QList<QTextEdit::ExtraSelection> marks;
    for (std::size_t i = 0; i < words_.size(); ++i) {
        const std::size_t first = i;
        // The empty word at the end can have a fault too, but has nothing to underline.
        if (words_[i].fault == Fault::None || words_[i].length == 0 || isBeingTyped(words_[i])) continue;
        // What follows one another gets one mark, so that thousands of them cost nothing.
        while (i + 1 < words_.size() && words_[i + 1].fault == words_[first].fault && words_[i + 1].length > 0 &&
               !isBeingTyped(words_[i + 1]))
            ++i;
        // If words 3, 4 and 5 have the same fault, one mark reaches from the begin of 3 to the end
        // of 5, and the loop goes on with 6.
        QTextCursor cursor(document());
        cursor.setPosition(positionOf(words_[first].begin));
        cursor.setPosition(positionOf(words_[i].end()), QTextCursor::KeepAnchor);
        marks.push_back({cursor, wrong});
    }
    setExtraSelections(marks);
}

void ExpressionEdit::keyPressEvent(QKeyEvent* event) {
    // Tells afterwards whether the key changed the text. Keys that leave it as it is, such as the
    // arrows, close the list.
    const int revision = document()->revision();
    desktop::guarded([&] {
        if (help_.takes(*event)) return;
        QPlainTextEdit::keyPressEvent(event);
        document()->revision() == revision ? help_.hide() : help_.typed();
    });
}
void ExpressionEdit::mousePressEvent(QMouseEvent* event) {
    help_.hide();
    QPlainTextEdit::mousePressEvent(event);
}

bool ExpressionEdit::event(QEvent* event) {
    // Tab would leave the text before the list hears of it.
    if (event->type() == QEvent::KeyPress && static_cast<QKeyEvent*>(event)->key() == Qt::Key_Tab) {
        bool isTaken = false;
        desktop::guarded([&] { isTaken = help_.takes(static_cast<QKeyEvent&>(*event)); });
        if (isTaken) return true;
    }
    if (event->type() != QEvent::ToolTip) return QPlainTextEdit::event(event);
    const auto& help = static_cast<const QHelpEvent&>(*event);
    // cursorForPosition() expects a place in the viewport, not on the screen.
    const QPoint where = viewport()->mapFromGlobal(help.globalPos());
    const std::size_t byte = byteAt(cursorForPosition(where).position());
    const auto word = std::ranges::find_if(
        words_, [byte](const ExpressionWord& each) { return each.begin <= byte && byte < each.end(); });
    const bool isWrong = word != words_.end() && word->fault != Fault::None;
    // Over a word without a fault the text is empty, which makes Qt hide a tip that is still
    // shown.
    QToolTip::showText(help.globalPos(), isWrong ? qt(language_.faultTip(*word)) : QString(), this);
    return true;
}

void ExpressionEdit::changeEvent(QEvent* event) {
    QPlainTextEdit::changeEvent(event);
    // The colour of the underlines was taken from the old palette.
    if (event->type() == QEvent::PaletteChange) mark();
}
void ExpressionEdit::focusInEvent(QFocusEvent* event) {
    QPlainTextEdit::focusInEvent(event);
    mark();
}
void ExpressionEdit::focusOutEvent(QFocusEvent* event) {
    QPlainTextEdit::focusOutEvent(event);
    help_.hide();
    mark();
}

// ---- Insertion

void ExpressionEdit::insert(const Offer& chosen) {
    // Some offers make their text only when they are chosen. If it comes back empty, nothing is
    // inserted and the selection stays.
    const Offer offer = chosen.make ? chosen.make() : chosen;
    if (offer.text.empty()) return;
    QTextCursor cursor = textCursor();
    const std::size_t from = byteAt(cursor.selectionStart()), to = byteAt(cursor.selectionEnd());
    const bool joins = from > 0 && wouldJoin(text_[from - 1], offer.text.front());
    // A blank that already stands behind the selection is used, so no second one is added.
    const bool isApart = to < text_.size() && text_[to] == ' ';
    std::string inserted = (joins ? " " : "") + offer.text + (isApart ? "" : " ");
    // An offer that selects a part of itself waits for the user to fill that in, so nothing is
    // added behind it.
    if (completes_ && !offer.selects()) inserted = withFollowing(std::move(inserted), from, to);

    // Taken before the insertion, which replaces the selection and moves the cursor behind the new
    // text.
    const int begin = cursor.selectionStart();
    cursor.beginEditBlock();
    cursor.insertText(qt(inserted));
    cursor.endEditBlock();
    if (offer.selects()) {
        const std::string_view start = std::string_view(offer.text).substr(0, offer.selectFrom);
        const std::string_view selected = std::string_view(offer.text).substr(offer.selectFrom, offer.selectLength);
        // The part to select is given in bytes and converted to Qt's count. With begin 10, a blank
        // put in front and two plain letters before the part, the selection starts at 13.
        cursor.setPosition(begin + joins + static_cast<int>(qt(start).size()));
        cursor.movePosition(QTextCursor::Right, QTextCursor::KeepAnchor, static_cast<int>(qt(selected).size()));
    }
    setTextCursor(cursor);
    help_.typed();
}

// Adds what alone can stand behind the insertion, unless it does already.
std::string ExpressionEdit::withFollowing(std::string inserted, std::size_t from, std::size_t to) {
    constexpr int Most = 4;  // one after the other
    const std::size_t next = text_.find_first_not_of(" \t\n", to);
    // If only blanks follow, next is npos, and the smaller value makes the rest empty instead of
    // letting substr throw.
    const std::string_view behind = std::string_view(text_).substr(std::min(next, text_.size()));
    for (int i = 0; i < Most; ++i) {
        // Each round asks what can follow the text so far. Behind average only a parenthesis can
        // stand, so it is added; as soon as there is a choice, the loop ends. Names of objects are
        // left out of the count.
        const std::string text = text_.substr(0, from) + inserted;
        std::vector<Offer> offers = language_.offers(language_.read(text), text.size());
        std::erase_if(offers, [](const Offer& offer) { return bool(offer.object); });
        if (offers.size() != 1 || offers[0].isFolder() || offers[0].selects() || offers[0].text == "+") break;
        if (behind.starts_with(offers[0].text)) break;
        inserted += (inserted.ends_with(' ') ? "" : " ") + offers[0].text + " ";
    }
    return inserted;
}

bool ExpressionEdit::insertObjects(const std::vector<LwObject>& objects) {
    std::string text;
    for (const LwObject& object : objects) {
        const Offer offer = language_.offerFor(object);
        // One object that can't stand here refuses them all, before anything is changed.
        if (offer.text.empty()) return false;
        text += (text.empty() ? "" : " , ") + offer.text;
    }
    const auto word = std::ranges::find_if(
        words_, [this](const ExpressionWord& each) { return each.begin <= caret_ && caret_ < each.end(); });
    // On the name of a set, categories become its members in the model and the text stays as it
    // is. Any other name is selected, so that insert() replaces it. A selection of the user goes
    // first.
    if (word != words_.end() && word->object && !textCursor().hasSelection()) {
        if (const auto set = word->object.as<LwCategorySet>()) {
            if (std::ranges::any_of(objects, [](const LwObject& each) { return !each.as<LwCategory>(); })) return false;
            for (const LwObject& object : objects) set.addCategory(LwCategory(object));
            emit membersChanged();
            return true;
        }
        QTextCursor cursor = textCursor();
        selectName(cursor, static_cast<std::size_t>(word - words_.begin()));
        setTextCursor(cursor);
    }
    insert({.text = text});
    setFocus();
    return true;
}

// With "Level" or "Catset" and the parentheses, where it stands in these.
void ExpressionEdit::selectName(QTextCursor& cursor, std::size_t place) const {
    std::size_t first = place, last = place;
    // In catset ( "Some" ) the name is word 2, so words 0 to 3 are selected. If the closing
    // parenthesis is missing, the selection ends with the name.
    if (place >= 2 && place + 1 < words_.size() && words_[place - 1].code == TokenCode::Open &&
        (words_[place - 2].code == TokenCode::Catset || words_[place - 2].code == TokenCode::Level)) {
        first -= 2;
        last += words_[place + 1].code == TokenCode::Close;
    }
    cursor.setPosition(positionOf(words_[first].begin));
    cursor.setPosition(positionOf(words_[last].end()), QTextCursor::KeepAnchor);
}

void ExpressionEdit::removeNames(const LwObject& object) {
    QTextCursor cursor(document());
    cursor.beginEditBlock();
    // From back to front, so that a removal leaves the positions of the names before it valid. The
    // edit block makes all removals one step for undo.
    for (std::size_t i = words_.size(); i-- > 0;) {
        if (words_[i].object != object) continue;
        selectName(cursor, i);
        cursor.removeSelectedText();
    }
    cursor.endEditBlock();
}

void ExpressionEdit::clearText() {
    // The removal goes through a cursor so that it can be undone; clear() would also drop the undo
    // history.
    QTextCursor cursor(document());
    cursor.beginEditBlock();
    cursor.select(QTextCursor::Document);
    cursor.removeSelectedText();
    cursor.endEditBlock();
    setFocus();
}

bool ExpressionEdit::canInsertFromMimeData(const QMimeData* data) const {
    const std::vector<LwObject> objects = windows::ObjectDrag::of(*data);
    if (objects.empty()) return data->hasText();
    return std::ranges::none_of(objects,
                                [this](const LwObject& each) { return language_.offerFor(each).text.empty(); });
}

// Levels aren't members of sets.
void ExpressionEdit::dragMoveEvent(QDragMoveEvent* event) {
    QPlainTextEdit::dragMoveEvent(event);
    // This comes after the base class, whose own acceptance of the move it has to overrule.
    if (!canInsertFromMimeData(event->mimeData())) event->ignore();
}

void ExpressionEdit::insertFromMimeData(const QMimeData* data) {
    if (!data) return;  // an empty clipboard
    // An offer from the list is tried first, then objects, then text, as a drag of an offer
    // carries text as well.
    if (const auto* drag = dynamic_cast<const OfferDrag*>(data)) return insert(drag->offer);
    if (const std::vector<LwObject> objects = windows::ObjectDrag::of(*data); !objects.empty()) {
        follow();  // the caret is where they were dropped
        insertObjects(objects);
        return;
    }
    const QString text = data->text();
    if (text.size() > LongestPaste) {
        desktop::ask({.text = "This text is too long for an expression.",
                      .help = "It has more than 65,536 characters. Nothing was pasted."},
                     this);
        return;
    }
    // Plain text replaces the selection as it is, without the blanks and words that insert() adds,
    // and can be undone in one step.
    QTextCursor cursor = textCursor();
    cursor.beginEditBlock();
    cursor.insertText(text);
    cursor.endEditBlock();
    setTextCursor(cursor);
}

}  // namespace expressions
