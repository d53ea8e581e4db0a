#include <map>
#include <vector>

#include <gtest/gtest.h>
#include <QAbstractButton>
#include <QApplication>
#include <QComboBox>
#include <QDir>
#include <QLabel>
#include <QLineEdit>
#include <QStyleOptionButton>

#include "desktop/dialogs/edits.h"
#include "desktop/palette.h"
#include "desktop/testing/testing.h"
#include "desktop/text.h"

namespace desktop::test {
namespace {

bool isControl(const QWidget& widget) {
    const bool within = qobject_cast<const QLineEdit*>(&widget) && qobject_cast<QComboBox*>(widget.parentWidget());
    return (widget.focusPolicy() & Qt::TabFocus) && !within && !qobject_cast<const QLabel*>(&widget);
}

QChar mnemonicOf(const QString& text) {
    for (qsizetype i = text.indexOf(u'&'); i >= 0 && i + 1 < text.size(); i = text.indexOf(u'&', i + 2))
        if (text[i + 1] != u'&') return text[i + 1].toLower();
    return {};
}

// Tab goes down and to the right. Only once in its circle does it go up: from the last control to the first.
void checkTabOrder(const QWidget& window) {
    std::vector<const QWidget*> circle;
    for (const QWidget* widget = window.nextInFocusChain(); widget != &window; widget = widget->nextInFocusChain())
        if (widget->isVisible() && isControl(*widget) && widget->window() == &window) circle.push_back(widget);
    std::string ways;
    int count = 0;
    for (std::size_t i = 0; i < circle.size(); ++i) {
        const QWidget *from = circle[i], *to = circle[(i + 1) % circle.size()];
        const QRect last(from->mapTo(&window, QPoint()), from->size()), now(to->mapTo(&window, QPoint()), to->size());
        if (now.bottom() >= last.top() || now.left() > last.right()) continue;
        ++count;
        ways += " from \"" + utf8(from->objectName()) + "\" to \"" + utf8(to->objectName()) + "\"";
    }
    if (count > 1) ADD_FAILURE() << "Tab goes up" << ways;
}

}  // namespace

void checkWindow(QWidget& window) {
    checkTabOrder(window);
    std::map<QChar, QString> mnemonics;
    for (const QWidget* widget : window.findChildren<QWidget*>()) {
        if (!widget->isVisible() || widget->window() != &window) continue;
        const QString text = widget->property("text").toString();
        if (isControl(*widget) && widget->objectName().isEmpty())
            ADD_FAILURE() << "a " << widget->metaObject()->className() << " without a name in "
                          << utf8(window.windowTitle());
        if (qobject_cast<const QPlainTextEdit*>(widget) && !dynamic_cast<const TextEdit*>(widget))
            ADD_FAILURE() << utf8(widget->objectName())
                          << " is no TextEdit: pasting an empty clipboard ends the program";
        const auto* label = qobject_cast<const QLabel*>(widget);
        const bool button = qobject_cast<const QAbstractButton*>(widget);
        if (!button && !(label && label->buddy())) continue;
        if (const QChar sign = mnemonicOf(text); !sign.isNull() && !mnemonics.emplace(sign, text).second)
            ADD_FAILURE() << "Alt+" << utf8(sign) << " is both \"" << utf8(mnemonics[sign]) << "\" and \"" << utf8(text)
                          << "\"";
        if (!text.isEmpty() && widget->width() < widget->sizeHint().width())
            ADD_FAILURE() << "\"" << utf8(text) << "\" is cut off";
    }
    picture(window, utf8(window.windowTitle()));
}

void picture(QWidget& window, std::string_view name) {
    const QString folder = qEnvironmentVariable("MIRVANE_PICTURES");
    if (folder.isEmpty()) return;
    QDir().mkpath(folder);
    const QPalette before = QApplication::palette();
    const QString test = QString::fromUtf8(::testing::UnitTest::GetInstance()->current_test_info()->name());
    const QString title = qt(name).replace(u'/', u'_');
    int count = 1;  // a window can be taken several times in one test
    while (QDir(folder).exists(QStringLiteral("%1 %2 %3-dark.png").arg(test).arg(count).arg(title))) ++count;
    for (const auto& [mode, colours] : {std::pair{"light", lightColours()}, std::pair{"dark", darkColours()}}) {
        QApplication::setPalette(colours);
        QApplication::sendPostedEvents();
        window.grab().save(QStringLiteral("%1/%2 %3 %4-%5.png").arg(folder, test).arg(count).arg(title, mode));
    }
    QApplication::setPalette(before);
}

}  // namespace desktop::test
