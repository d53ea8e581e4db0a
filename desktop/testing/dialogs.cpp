#include "desktop/testing/dialogs.h"

#include <gtest/gtest.h>
#include <QApplication>
#include <QDialog>
#include <QPointer>
#include <QTimer>

#include "desktop/testing/testing.h"
#include "desktop/text.h"

namespace desktop::test {

Dialogs& Dialogs::ofTest() {
    static Dialogs dialogs;
    return dialogs;
}

bool Dialogs::eventFilter(QObject* object, QEvent* event) {
    auto* dialog = event->type() == QEvent::Show ? qobject_cast<QDialog*>(object) : nullptr;
    // Progress windows come and go by themselves.
    if (dialog && dialog->isModal() && dialog->objectName() != "busy")
        QTimer::singleShot(0, this, [this, open = QPointer(dialog)] {
            if (open && open->isVisible()) serve(*open);
        });
    return false;
}

void Dialogs::serve(QDialog& dialog) {
    const std::string title = utf8(dialog.windowTitle());
    const QPointer<QDialog> open(&dialog);
    activate(dialog);
    picture(dialog, title);
    if (awaited_.empty()) {
        std::string texts;
        for (const QWidget* part : dialog.findChildren<QWidget*>())
            if (const QString text = part->property("text").toString(); !text.isEmpty()) texts += "\n  " + utf8(text);
        ADD_FAILURE() << "nobody awaits the dialog \"" << title << "\":" << texts;
    } else {
        const auto use = std::move(awaited_.front());
        awaited_.pop_front();
        try {
            use(dialog);
        } catch (const std::exception& failure) {
            // Told already; the dialog still has to go.
        }
        settle();
        if (open && open->isVisible()) ADD_FAILURE() << "the dialog \"" << title << "\" was left open";
    }
    if (open && open->isVisible()) open->done(QDialog::Rejected);
}

void Dialogs::finish() {
    EXPECT_TRUE(awaited_.empty()) << awaited_.size() << " dialogs were awaited and never opened";
    awaited_.clear();
}

}  // namespace desktop::test
