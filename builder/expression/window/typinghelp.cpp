/*
 * Shows help at the caret of an expression editor: a list of completions, or the form of the
 * function whose argument is being written. After a change, typed() fills the list from the
 * language's offers, and where no list is visible it shows the signature instead. While the list
 * is visible, takes() moves through it, and complete() puts the chosen offer where the begun word
 * stood. Rows of list_ and entries of offers_ share their index, so both must be filled together.
 * The two widgets are children of the editor's window and are held by QPointers, which turn null
 * when a widget is deleted from either side.
 */
#include "builder/expression/window/typinghelp.h"

#include <QKeyEvent>
#include <QLabel>
#include <QListWidget>
#include <QScrollBar>

#include "builder/expression/window/expressionedit.h"
#include "desktop/guard.h"
#include "desktop/icons/icon.h"
#include "desktop/text.h"
#include "platform/text/text.h"

namespace expressions {

using desktop::qt;

constexpr int MostRows = 8;  // of the list that are seen at once

TypingHelp::~TypingHelp() {
    delete list_;
    delete signature_;
}

void TypingHelp::typed() {
    showList();
    if (list_ && list_->isVisible())
        delete signature_;
    else
        showSignature();
}

// The list is kept and filled again later, while the label is made anew the next time.
void TypingHelp::hide() {
    if (list_) list_->hide();
    delete signature_;
}

// Below the caret's line, or above it where there is no room.
void TypingHelp::place(QWidget& shown) {
    // The caret's rectangle is in coordinates of the viewport, but the widget is a child of the
    // window, so both corners are mapped.
    const QRect caret = edit_.cursorRect();
    QWidget& window = *edit_.window();
    const QPoint below = edit_.viewport()->mapTo(&window, caret.bottomLeft() + QPoint(0, 2));
    const QPoint above = edit_.viewport()->mapTo(&window, caret.topLeft()) - QPoint(0, shown.height() + 2);
    // In a window 700 wide, a widget 200 wide with the caret at 600 moves left to 500. One wider
    // than the window starts at 0, so that its beginning can be read.
    const int left = std::max(std::min(below.x(), window.width() - shown.width()), 0);
    const bool hasRoom = below.y() + shown.height() <= window.height();
    shown.move(left, hasRoom ? below.y() : above.y());
    shown.show();
    shown.raise();
}

// ---- The list

// Letters and digits before the caret.
std::string TypingHelp::begunWord() const {
    const std::string_view before = std::string_view(edit_.text()).substr(0, edit_.caret());
    std::size_t begin = before.size();
    // isalnum is undefined for negative values, hence the cast. Where char is signed, bytes above
    // 127 are negative and count as part of the word.
    const auto isWord = [](char c) { return std::isalnum(static_cast<unsigned char>(c)) || c == '_' || c < 0; };
    while (begin > 0 && isWord(before[begin - 1])) --begin;
    return std::string(before.substr(begin));
}

void TypingHelp::showList() {
    const std::string begun = platform::toLower(begunWord());
    offers_.clear();
    // Both sides are in lower case, so "Su" finds "sum". An empty word is the start of every label
    // and keeps all offers.
    for (Offer& offer : language_.completions(edit_.words(), edit_.caret()))
        if (platform::toLower(offer.label).starts_with(begun)) offers_.push_back(std::move(offer));
    if (offers_.empty()) {
        if (list_) list_->hide();
        return;
    }
    if (!list_) {
        list_ = new QListWidget(edit_.window());
        list_->setObjectName("completions");
        // Without focus for the list, the keys still go to the editor while it is open.
        list_->setFocusPolicy(Qt::NoFocus);
        list_->setHorizontalScrollBarPolicy(Qt::ScrollBarAlwaysOff);
        QObject::connect(list_, &QListWidget::itemDoubleClicked, list_, desktop::guard([this] { complete(); }));
    }
    list_->clear();
    for (const Offer& offer : offers_) list_->addItem(new QListWidgetItem(desktop::icon(offer.icon), qt(offer.label)));
    list_->setCurrentRow(0);
    // Three offers give three rows, twenty give eight and a scroll bar, whose width is included in
    // either case.
    const int rows = std::min(list_->count(), MostRows);
    const int width = list_->sizeHintForColumn(0) + list_->verticalScrollBar()->sizeHint().width();
    list_->resize(width + 2 * list_->frameWidth(), rows * list_->sizeHintForRow(0) + 2 * list_->frameWidth());
    place(*list_);
}

// True means that the key is used up. Without a visible list that is so just for Escape while a
// signature is shown.
bool TypingHelp::takes(const QKeyEvent& key) {
    if (!list_ || !list_->isVisible()) {
        if (key.key() != Qt::Key_Escape || !signature_) return false;
        delete signature_;
        return true;
    }
    const auto move = [this](int rows) {
        // The ends hold the selection: from row 5 of 10, Page Down asks for 13 and gets 9. A list
        // without rows is hidden by showList(), so the upper bound isn't below 0 here.
        list_->setCurrentRow(std::clamp(list_->currentRow() + rows, 0, list_->count() - 1));
        return true;
    };
    switch (key.key()) {
        case Qt::Key_Down:
            return move(1);
        case Qt::Key_Up:
            return move(-1);
        case Qt::Key_PageDown:
            return move(MostRows);
        case Qt::Key_PageUp:
            return move(-MostRows);
        case Qt::Key_Return:
        case Qt::Key_Enter:
        case Qt::Key_Tab:
            complete();
            return true;
        case Qt::Key_Escape:
            hide();
            return true;
        default:
            return false;
    }
}

void TypingHelp::complete() {
    const auto row = static_cast<std::size_t>(list_->currentRow());
    // No selection is row -1, which becomes a huge unsigned number and ends here too.
    if (row >= offers_.size()) return;
    // A copy, so that the offer outlives a new filling of offers_ while the text changes.
    const Offer chosen = offers_[row];
    list_->hide();
    QTextCursor cursor = edit_.textCursor();
    // Selects the begun word before the insert. The length is that of the QString, as the bytes of
    // the std::string can outnumber its characters.
    cursor.movePosition(QTextCursor::Left, QTextCursor::KeepAnchor, static_cast<int>(qt(begunWord()).size()));
    edit_.setTextCursor(cursor);
    edit_.insert(chosen);
    edit_.setFocus();
}

// ---- The function

void TypingHelp::showSignature() {
    const Signature found = language_.signature(edit_.words(), edit_.caret());
    if (found.forms.empty()) {
        delete signature_;
        return;
    }
    QString text;
    for (const std::vector<std::string>& form : found.forms) {
        if (!text.isEmpty()) text += "<br>";
        // The label reads rich text, so names are escaped, or a "<" in them would start a tag. For
        // "round" with the arguments "value" and "digits", argument 1 gives "round ( value, digits
        // )" with "digits" in bold.
        text += qt(found.name).toHtmlEscaped() + " (";
        for (std::size_t i = 0; i < form.size(); ++i) {
            const QString argument = qt(form[i]).toHtmlEscaped();
            text += (i > 0 ? ", " : " ") + (i == found.argument ? "<b>" + argument + "</b>" : argument);
        }
        text += form.empty() ? ")" : " )";
    }
    if (!signature_) {
        signature_ = new QLabel(edit_.window());
        signature_->setObjectName("signature");
        signature_->setTextFormat(Qt::RichText);
        signature_->setFrameShape(QFrame::StyledPanel);
        signature_->setBackgroundRole(QPalette::Base);
        signature_->setAutoFillBackground(true);
        signature_->setMargin(4);
    }
    signature_->setText(text);
    // place() uses the widget's size, so the label must fit its new text first.
    signature_->adjustSize();
    place(*signature_);
}

}  // namespace expressions
