// A text as the document of an editor, and back. There a variable is one character, which the document draws as its
// name on a tinted ground; so whatever selects, deletes or pastes takes it whole.
#pragma once

#include <functional>

#include <QTextCharFormat>
#include <QTextObjectInterface>

#include "client/texts/richtext.h"

class QTextCursor;
class QTextDocument;

namespace windows {

// Left is left, also in what is read from right to left.
Qt::Alignment qtAlign(formats::Align align);
formats::Align alignOf(Qt::Alignment align);

// A font goes into a format whole, also with what editors can't show.
QTextCharFormat formatOf(const formats::Font& font);
formats::Font fontOf(const QTextCharFormat& format);

// Put in place of what is selected, as one step. Pictures aren't part of the document.
void insert(QTextCursor cursor, const texts::RichText& text);
void insertVariable(QTextCursor cursor, const std::string& name, const formats::Font& font);
// All of it, or what is selected.
texts::RichText textOf(QTextDocument& document);
texts::RichText textOf(const QTextCursor& selection);

// Changes the font of all that is selected, wherever it has several.
void changeFonts(QTextCursor selection, const std::function<void(formats::Font&)>& change);

// Draws variables. A document must know it (QAbstractTextDocumentLayout::registerHandler).
class VariableDrawing : public QObject, public QTextObjectInterface {
    Q_OBJECT
    Q_INTERFACES(QTextObjectInterface)
  public:
    static constexpr int Type = QTextFormat::UserObject + 1;
    using QObject::QObject;

    QSizeF intrinsicSize(QTextDocument* document, int position, const QTextFormat& format) override;
    void drawObject(QPainter* painter, const QRectF& place, QTextDocument* document, int position,
                    const QTextFormat& format) override;
};

}  // namespace windows
