/*
 * Shows a number with separators and texts while the field is at rest, and as plain digits while
 * it is edited. `editing_` decides which of the two counts: at rest `value_` and `has_` hold the
 * value, during editing the text does. focusInEvent() switches to the plain text and its
 * validator; focusOutEvent() reads the text back into the two fields and formats it again.
 */
#include "desktop/dialogs/numberedit.h"

#include <charconv>
#include <cmath>
#include <utility>

#include <QApplication>
#include <QClipboard>
#include <QKeyEvent>
#include <QRegularExpressionValidator>
#include <QScopedValueRollback>

#include "desktop/dialogs/ask.h"
#include "desktop/text.h"
#include "desktop/texts.h"

namespace desktop {
namespace {

constexpr int Group = 3;
// Limits the decimals of the plain text only; formatted() follows the format's own count.
constexpr int MostDecimals = 15;

// Half away from zero, unless the value is so large that rounding would lose more than it mends.
double rounded(double value, int decimals) {
    // 0.125 with two decimals becomes 12.5, then 13, then 0.13. For 1e300 with 15 decimals the
    // product overflows to infinity, and the value is returned as it was.
    const double scale = std::pow(10.0, decimals);
    const double nearest = std::round(value * scale) / scale;
    return std::isfinite(nearest) && std::abs(nearest - value) < 1 / scale ? nearest : value;
}

// "-", digits, one "." and digits: what is typed on the way to a number passes, too.
const QRegularExpression& numberSigns() {
    static const QRegularExpression signs(QStringLiteral("-?[0-9]*\\.?[0-9]*"));
    return signs;
}

}  // namespace

std::string formatted(double value, const NumberFormat& format) {
    const std::string digits = QByteArray::number(std::abs(value), 'f', format.decimals).toStdString();
    // Judged by the rounded digits: -0.0001 with three decimals is "0.000" and shows as "0",
    // without a sign or decimals.
    const bool zero = digits.find_first_not_of("0.") == std::string::npos;
    if (zero) return format.prefix + "0" + format.suffix;
    const std::size_t point = std::min(digits.find('.'), digits.size());
    std::string text = format.prefix + (value < 0 ? "-" : "");
    for (std::size_t i = 0; i < point; ++i) {
        // A separator goes before a digit when a multiple of three digits is left up to the point.
        // 1234567.891 has seven, so they stand before the second and the fifth: "1,234,567.891".
        if (format.grouping && i > 0 && (point - i) % Group == 0) text += format.thousands;
        text += digits[i];
    }
    if (point < digits.size()) text += format.decimal + digits.substr(point + 1);
    return text + format.suffix;
}

NumberEdit::NumberEdit(QWidget* parent) : QLineEdit(parent) {
    connect(this, &QLineEdit::inputRejected, this, &NumberEdit::refused);
}

void NumberEdit::setFormat(NumberFormat format) {
    format_ = std::move(format);
    show();
}

void NumberEdit::setValue(double value) {
    value_ = value;
    has_ = true;
    show();
}

bool NumberEdit::hasValue() const {
    return editing_ ? !text().isEmpty() : has_;
}

double NumberEdit::value() const {
    // What nobody has changed keeps the digits that the field doesn't show.
    if (!editing_ || (has_ && !isModified() && !text().isEmpty())) return value_;
    // Text that can't be read as a number, such as "-" alone or none, leaves 0.
    const std::string typed = utf8(text());
    double value = 0;
    std::from_chars(typed.data(), typed.data() + typed.size(), value);
    return rounded(value, format_.decimals);
}

void NumberEdit::show() {
    if (!has_) return;
    if (!editing_) return setText(qt(formatted(value_, format_)));
    QString plain = QString::number(value_, 'f', std::min(format_.decimals, MostDecimals));
    // "1234.500" becomes "1234.5" and "1234.000" becomes "1234". Without a point the zeros count,
    // so "100" stays.
    if (plain.contains(u'.')) {
        while (plain.endsWith(u'0')) plain.chop(1);
        if (plain.endsWith(u'.')) plain.chop(1);
    }
    // setText() also clears isModified(), by which value() knows that the text is still ours:
    // 1.23456 shown as "1.235" is returned in full.
    setText(plain);
}

void NumberEdit::focusInEvent(QFocusEvent* event) {
    // When the focus comes back from a popup or another window, editing never ended, and the typed
    // text must not be replaced.
    if (!std::exchange(editing_, true)) {
        show();
        setValidator(new QRegularExpressionValidator(numberSigns(), this));
    }
    QLineEdit::focusInEvent(event);
}

void NumberEdit::focusOutEvent(QFocusEvent* event) {
    if (event->reason() != Qt::PopupFocusReason && event->reason() != Qt::ActiveWindowFocusReason) {
        // Both must be read before `editing_` is cleared, as they then return the stored fields
        // instead of the text.
        value_ = value();
        has_ = hasValue();
        editing_ = false;
        // The formatted text wouldn't pass the validator, and the base handler emits
        // editingFinished() only for text that does.
        delete validator();
        show();
    }
    QLineEdit::focusOutEvent(event);
}

void NumberEdit::keyPressEvent(QKeyEvent* event) {
    // The base class rejects input within this call, so refused() can tell keys from pasting.
    // Pasting from the menu doesn't come through here and finds `typing_` false.
    const QScopedValueRollback typing(typing_, !event->matches(QKeySequence::Paste));
    QLineEdit::keyPressEvent(event);
}

// A key that doesn't fit does nothing; what was pasted is more than that, and the user is told.
void NumberEdit::refused() {
    if (typing_) return;
    ask({.text = utf8(shown(Text::PasteRefused)),
         .help = utf8(shown(Text::PasteIgnored, {QApplication::clipboard()->text()})),
         .mark = Mark::Information,
         .title = utf8(shown(Text::PasteNotice))},
        this);
}

}  // namespace desktop
