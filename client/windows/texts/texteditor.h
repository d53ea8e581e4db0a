// Where a title, header or footer is written, as it will stand there: on white, as wide as its page, with its fonts,
// variables and pictures. What lies beyond its width or the height that it may take is hatched.
//
// Keys: Ctrl+B, I, U, L, E and R as everywhere; Ctrl+Tab leaves it, Ctrl+Enter is OK. F6 goes to the first picture and
// on to the next; arrows move that, with Shift they size it, Delete removes it, Escape leads back to the text.
#pragma once

#include <functional>
#include <optional>

#include <QTextEdit>

#include "client/page/places.h"
#include "client/texts/richtext.h"

namespace windows {

class TextEditor : public QTextEdit {
    Q_OBJECT
  public:
    // As stored, at 96 dots an inch. `font` is that of what is typed first.
    TextEditor(page::Size paper, const formats::Font& font, QWidget* parent = nullptr);

    void setText(const texts::RichText& text);
    texts::RichText text();

    // ---- What is selected, or typed next
    formats::Font font() const;
    std::vector<formats::Font> fonts() const;  // all that differ there
    void changeFont(const std::function<void(formats::Font&)>& change);
    // Of the selected picture, else of the paragraphs.
    formats::Align align() const;
    void setAlign(formats::Align align);

    void putVariable(const std::string& name);
    void putText(const std::string& text);
    void putPicture(texts::Picture picture);
    bool hasPicture() const { return selected_ >= 0; }
    void cutSelected();  // also a picture

  signals:
    void looksChanged();  // of what is selected or typed next
    void agreed();

  protected:
    void keyPressEvent(QKeyEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseMoveEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void paintEvent(QPaintEvent* event) override;
    QMimeData* createMimeDataFromSelection() const override;
    bool canInsertFromMimeData(const QMimeData* source) const override;
    void insertFromMimeData(const QMimeData* source) override;

  private:
    bool formatKey(const QKeyEvent& event);
    bool pictureKey(const QKeyEvent& event);
    void select(int picture);
    void removePicture();
    page::Rect placeOf(const texts::Picture& picture) const;  // in the window
    void setPlace(page::Rect place);
    void makeRoom();

    const page::Size paper_;
    const formats::Font first_;
    std::vector<texts::Picture> pictures_;
    int selected_ = -1;

    struct Moving {
        page::Handle handle;
        page::Point from;
        page::Rect place;
    };
    std::optional<Moving> moving_;
};

}  // namespace windows
