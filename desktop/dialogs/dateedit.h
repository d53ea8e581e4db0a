// A date with a calendar to choose from. Dates are numbers, year * 10000 + month * 100 + day: 20240229.
//
// It tells of a change once: at once when typed, and when the calendar closes. A date that doesn't exist is kept beside
// what is shown, and one outside the limits is shown as it is, until the user enters another.
#pragma once

#include <string>

#include <QDateEdit>

namespace desktop {

class DateEdit : public QDateEdit {
    Q_OBJECT
  public:
    static constexpr int Invalid = -10101;

    explicit DateEdit(QWidget* parent = nullptr);  // with today's date

    void setValue(int date);
    int value() const { return value_; }
    // What was typed last, if it can't be the date.
    const QString& refused() const { return refused_; }
    void setLimits(int earliest, int latest);
    // As numbers are written, in place of the desktop's short date.
    void showAsNumber();

    bool eventFilter(QObject* object, QEvent* event) override;

  protected:
    void keyPressEvent(QKeyEvent* event) override;
    void focusInEvent(QFocusEvent* event) override;

  signals:
    void changed(int date);  // by the user

  private:
    void follow();
    bool typeDigit(const QKeyEvent& event);
    int value_;
    QDate earliest_, latest_;
    QString refused_;
    int typing_ = -1;  // where the next digit goes; -1: where the cursor is
};

// The same date as the desktop writes it; "Invalid DateTime" for one that doesn't exist.
std::string dateText(int date);

}  // namespace desktop
