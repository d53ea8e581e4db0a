// The field in which an expression is written. What is wrong in it is marked while the user types, and a tip tells why.
//
//     ExpressionEdit edit(language);
//     connect(&edit, &ExpressionEdit::moved, this, [&] { show(language.offers(edit.words(), edit.caret())); });
//
// It alone knows places in Qt's text: all others are bytes of text().
#pragma once

#include <QMimeData>

#include "builder/expression/language.h"
#include "builder/expression/window/typinghelp.h"
#include "desktop/dialogs/edits.h"

namespace expressions {

class ExpressionEdit : public desktop::TextEdit {
    Q_OBJECT
  public:
    // More can't be pasted: nobody calculates with it, and the window would stand still.
    static constexpr qsizetype LongestPaste = 1 << 16;

    explicit ExpressionEdit(ExpressionLanguage& language, QWidget* parent = nullptr);

    const std::string& text() const { return text_; }
    Words words() const { return words_; }
    std::size_t caret() const { return caret_; }

    void begin(const std::string& text);
    // At the caret, in place of what is selected, as one step for Ctrl+Z. What alone can follow comes with it.
    void insert(const Offer& offer);
    // What is dropped there: categories into the set whose name it is, in place of another name, or between words.
    // False: some can't stand here.
    bool insertObjects(const std::vector<modelaccess::LwObject>& objects);
    // All names of an object, with the word and the parentheses around them.
    void removeNames(const modelaccess::LwObject& object);
    void clearText();
    // After the model has changed.
    void readAgain();

  signals:
    void moved();           // text or caret are others
    void membersChanged();  // a set that it names got more

  protected:
    void keyPressEvent(QKeyEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    bool event(QEvent* event) override;
    void changeEvent(QEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    bool canInsertFromMimeData(const QMimeData* data) const override;
    void insertFromMimeData(const QMimeData* data) override;
    void dragMoveEvent(QDragMoveEvent* event) override;

  private:
    void follow();
    void mark();
    bool isBeingTyped(const ExpressionWord& word) const;
    void selectName(QTextCursor& cursor, std::size_t place) const;
    std::string withFollowing(std::string inserted, std::size_t from, std::size_t to);
    std::size_t byteAt(int position) const;
    int positionOf(std::size_t byte) const;

    ExpressionLanguage& language_;
    std::string text_;
    std::vector<ExpressionWord> words_;
    std::size_t caret_ = 0;
    int revision_ = -1;     // of the document, when it was read
    const bool completes_;  // the user's settings
    TypingHelp help_;
};

// An offer that is dragged. Other programs get its text.
class OfferDrag : public QMimeData {
  public:
    explicit OfferDrag(Offer offered);
    const Offer offer;
};

}  // namespace expressions
