#include "desktop/dialogs/dateedit.h"

#include <algorithm>

#include <QCalendarWidget>
#include <QKeyEvent>
#include <QLineEdit>
#include <QLocale>
#include <QMouseEvent>
#include <QSignalBlocker>

namespace desktop {
namespace {

const QString NumberFormat = QStringLiteral("yyyyMMdd");

QDate dateOf(int number) {
    return {number / 10000, number / 100 % 100, number % 100};
}

// As the region writes dates, but with the whole year: of 20 somebody may mean 2020 and get 1920.
QString dateFormat() {
    QString format = QLocale().dateFormat(QLocale::ShortFormat);
    if (!format.contains(QStringLiteral("yyyy"))) format.replace(QStringLiteral("yy"), QStringLiteral("yyyy"));
    return format;
}

int numberOf(const QDate& date) {
    return date.isValid() ? date.year() * 10000 + date.month() * 100 + date.day() : DateEdit::Invalid;
}

}  // namespace

std::string dateText(int date) {
    const QDate valid = dateOf(date);
    return valid.isValid() ? QLocale().toString(valid, dateFormat()).toStdString() : "Invalid DateTime";
}

void DateEdit::showAsNumber() {
    setDisplayFormat(NumberFormat);
}

DateEdit::DateEdit(QWidget* parent)
    : QDateEdit(QDate::currentDate(), parent),
      value_(numberOf(date())),
      earliest_(minimumDate()),
      latest_(maximumDate()) {
    setCalendarPopup(true);
    setDisplayFormat(dateFormat());
    calendarWidget()->installEventFilter(this);
    connect(this, &QDateEdit::dateChanged, this, [this] {
        if (!calendarWidget()->isVisible()) follow();
    });
}

void DateEdit::setValue(int date) {
    const QDate valid = dateOf(date);
    value_ = numberOf(valid);
    if (!valid.isValid()) return;
    const QSignalBlocker quiet(this);
    setDateRange(std::min(earliest_, valid), std::max(latest_, valid));
    setDate(valid);
}

void DateEdit::setLimits(int earliest, int latest) {
    earliest_ = dateOf(earliest);
    latest_ = dateOf(latest);
    if (value_ != Invalid) return setValue(value_);
    const QSignalBlocker quiet(this);
    setDateRange(earliest_, latest_);
}

void DateEdit::follow() {
    if (numberOf(date()) == value_) return;
    {
        const QSignalBlocker quiet(this);
        setDateRange(earliest_, latest_);
    }
    value_ = numberOf(date());
    emit changed(value_);
}

// Qt can't tell where a year ends while nothing separates it from the month: digits take the place of those that stand
// there, one after the other.
bool DateEdit::typeDigit(const QKeyEvent& event) {
    const QString digit = event.text();
    if (displayFormat() != NumberFormat || digit.size() != 1 || !digit.front().isDigit()) return false;
    QLineEdit& line = *lineEdit();
    if (typing_ < 0) typing_ = line.hasSelectedText() ? line.selectionStart() : line.cursorPosition();
    QString changed = line.text();
    if (typing_ < changed.size()) changed.replace(typing_++, 1, digit);
    // On the way there can be dates that don't exist, or lie outside the limits.
    const QDate typed = QDate::fromString(changed, NumberFormat);
    if (typed.isValid() && typed >= earliest_ && typed <= latest_) setDate(typed);
    refused_ = typing_ == changed.size() && date() != typed ? changed : QString();
    const QSignalBlocker quiet(line);
    line.setText(changed);
    line.setCursorPosition(typing_);
    return true;
}

void DateEdit::focusInEvent(QFocusEvent* event) {
    typing_ = -1;
    refused_.clear();
    QDateEdit::focusInEvent(event);
}

// Alt+Down opens the calendar, as it opens every list; Qt knows only a click on the arrow.
void DateEdit::keyPressEvent(QKeyEvent* event) {
    if (typeDigit(*event)) return;
    typing_ = -1;
    for (const int step : {Qt::Key_Up, Qt::Key_Down, Qt::Key_PageUp, Qt::Key_PageDown})
        if (event->key() == step) refused_.clear();  // they lead to a date that exists
    if (event->key() != Qt::Key_Down || !(event->modifiers() & Qt::AltModifier)) return QDateEdit::keyPressEvent(event);
    const QPoint arrow(width() - 10, height() / 2);
    QMouseEvent press(QEvent::MouseButtonPress, arrow, mapToGlobal(arrow), Qt::LeftButton, Qt::LeftButton, {});
    mousePressEvent(&press);
}

// Going through the months of the calendar changes the date on the way. What counts is where it closes.
bool DateEdit::eventFilter(QObject* object, QEvent* event) {
    if (event->type() == QEvent::Hide && object == calendarWidget())
        QMetaObject::invokeMethod(
            this, [this] { follow(); }, Qt::QueuedConnection);
    return QDateEdit::eventFilter(object, event);
}

}  // namespace desktop
