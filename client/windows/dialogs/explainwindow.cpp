/*
 * Keeps a single read-only text window for explanations. No pointer to it is stored: openWindow()
 * looks for it among the top-level widgets, so explain() reuses the one it finds and otherwise
 * makes another. The window deletes itself when closed and keeps its place for the next one.
 */
#include "client/windows/dialogs/explainwindow.h"

#include <algorithm>

#include <QApplication>
#include <QDialog>
#include <QVBoxLayout>

#include "desktop/dialogs/edits.h"
#include "desktop/drawing.h"
#include "desktop/frames/remembered.h"
#include "desktop/text.h"

namespace windows {
namespace {

constexpr char Place[] = "ExplainDialog";
constexpr int Lines = 16, LineWidth = 26;  // of a first window, in heights of a line

class ExplainWindow : public QDialog {
  public:
    explicit ExplainWindow(QWidget* parent) : QDialog(parent), text_(new desktop::TextEdit(this)) {
        setObjectName(Place);
        setWindowTitle(QStringLiteral("Explanation"));
        setAttribute(Qt::WA_DeleteOnClose);
        text_->setObjectName("explanation");
        text_->setReadOnly(true);
        text_->setFrameShape(QFrame::NoFrame);
        text_->document()->setDocumentMargin(desktop::space::Near);
        auto* layout = new QVBoxLayout(this);
        layout->setContentsMargins(0, 0, 0, 0);
        layout->addWidget(text_);
        // With a line height of 20 this is 520 by 320, and the smallest size is 260 by 160.
        const QSize first(LineWidth * fontMetrics().height(), Lines * fontMetrics().height());
        setMinimumSize(first / 2);
        // The first size counts only if no earlier place could be restored.
        if (!desktop::Remembered(Place).restorePlace(*this)) resize(first);
    }
    // In the destructor, so that both closing by the user and closeExplanation() keep the place.
    ~ExplainWindow() override { desktop::Remembered(Place).keepPlace(*this); }

    void show(const std::string& title, const std::string& text) {
        const QString whole = desktop::qt(title.empty() ? text : title + "\n\n" + text);
        // Measures the labels that end in a colon right before a tab and sets the tab stop just
        // behind the widest. In "Cell:<tab>Notebooks" the tab is at 5 and the colon at 4, so
        // "Cell:" is measured. A tab at the start of a line has nothing before it and is passed
        // over.
        int widest = 0;
        for (const QString& line : whole.split(u'\n'))
            if (const qsizetype tab = line.indexOf(u'\t'); tab > 0 && line[tab - 1] == u':')
                widest = std::max(widest, fontMetrics().horizontalAdvance(line.left(tab)));
        text_->setTabStopDistance(widest + desktop::space::Group);
        text_->setPlainText(whole);
        QDialog::show();
    }

  private:
    desktop::TextEdit* text_;
};

ExplainWindow* openWindow() {
    for (QWidget* window : QApplication::topLevelWidgets())
        if (auto* explanation = dynamic_cast<ExplainWindow*>(window)) return explanation;
    return nullptr;
}

}  // namespace

void explain(const std::string& title, const std::string& text, QWidget* parent) {
    ExplainWindow* window = openWindow();
    if (!window) window = new ExplainWindow(parent);
    window->show(title, text);
}

bool isExplaining() {
    return openWindow() != nullptr;
}

void closeExplanation() {
    // Deleting null does nothing, so this may be called without an open window.
    delete openWindow();
}

}  // namespace windows
