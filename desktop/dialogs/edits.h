// Small fields and labels with one habit each.
#pragma once

#include <string>
#include <string_view>

#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>

namespace desktop {

// Edits a name where it stands. It ends with one signal: the text, or none when it was cancelled; then it deletes
// itself.
class InPlaceEdit : public QLineEdit {
    Q_OBJECT
  public:
    InPlaceEdit(const std::string& text, const QRect& place, QWidget* parent);

  signals:
    void entered(const std::string& text);

  protected:
    void keyPressEvent(QKeyEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;

  private:
    void end(bool take);
    bool ended_ = false;
};

// A text of several lines: the one to take in all windows. Qt's own ends the program when an empty clipboard is pasted.
class TextEdit : public QPlainTextEdit {
  public:
    using QPlainTextEdit::QPlainTextEdit;

  protected:
    void insertFromMimeData(const QMimeData* source) override;
};

// A password is never shown and never leaves the field by copying. While it is empty, a prompt stands there.
class PasswordEdit : public QLineEdit {
  public:
    explicit PasswordEdit(QWidget* parent = nullptr);
    void setPrompt(std::string_view prompt);

  protected:
    void keyPressEvent(QKeyEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
};

// A text in one line that is cut where there is no room, in the middle when it is a path, and then shows whole as a
// tip.
class CutLabel : public QLabel {
  public:
    enum class Cut { End, Middle };
    explicit CutLabel(Cut cut = Cut::End, QWidget* parent = nullptr);
    QSize minimumSizeHint() const override;

  protected:
    void paintEvent(QPaintEvent* event) override;

  private:
    Cut cut_;
};

// The label of a value that is only looked at: of second rank.
class QuietLabel : public QLabel {
  public:
    explicit QuietLabel(std::string_view text, QWidget* parent = nullptr);

  protected:
    void changeEvent(QEvent* event) override;

  private:
    void follow();
};

// The text of a field with several lines. Blanks at which no line breaks stay, which Qt's own toPlainText() turns into
// usual ones.
QString typedText(const QPlainTextEdit& field);

}  // namespace desktop
