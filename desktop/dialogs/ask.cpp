/*
 * Shows a modal message and returns the place of the button pressed. ask may be called from other
 * threads: it passes the work to the application's thread and waits there for the answer. Message
 * builds the dialog from a Question, with the sign, a bold first line, further text, optional
 * details and the buttons, and turns the dialog's result into a button's place. refuseValue builds
 * on ask to mark a field, explain the reason next to it and lead the user back to it.
 */
#include "desktop/dialogs/ask.h"

#include <algorithm>

#include <QApplication>
#include <QDialog>
#include <QGridLayout>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QMainWindow>
#include <QPushButton>
#include <QScreen>
#include <QThread>

#include "desktop/dialogs/busy.h"
#include "desktop/dialogs/edits.h"
#include "desktop/drawing.h"
#include "desktop/icons/icon.h"
#include "desktop/style.h"
#include "desktop/text.h"
#include "desktop/texts.h"
#include "platform/text/text.h"

namespace desktop {
namespace {

constexpr int SignSize = 32;
constexpr int WidestLine = 34;  // of a message, in line heights

const char* signOf(Mark mark) {
    switch (mark) {
        case Mark::Information:
            return "dialog-information";
        case Mark::Question:
            return "dialog-question";
        case Mark::Warning:
            return "dialog-warning";
        // Marks other than the three above get the error sign.
        default:
            return "dialog-error";
    }
}

QLabel* sentence(const std::string& text, bool bold, QWidget* parent) {
    auto* label = new QLabel(qt(text), parent);
    label->setObjectName(bold ? "text" : "help");
    // Otherwise Qt might take a text with tags in it, such as a file name, for rich text.
    label->setTextFormat(Qt::PlainText);
    label->setTextInteractionFlags(Qt::TextSelectableByMouse);
    if (bold) {
        QFont font = label->font();
        font.setBold(true);
        label->setFont(font);
    }
    // Short texts take one line; long ones are broken where a line is still easy to read.
    const int widest = WidestLine * label->fontMetrics().height();
    if (label->sizeHint().width() > widest) {
        label->setWordWrap(true);
        // A label that wraps may be made narrow by the layout; this holds it at the full line
        // length.
        label->setMinimumWidth(widest);
    }
    // A hidden label takes no room in the grid.
    label->setVisible(!text.empty());
    return label;
}

class Message : public QDialog {
  public:
    Message(const Question& question, QWidget* parent) : QDialog(parent), escape_(question.escape) {
        setObjectName("message");
        setWindowTitle(question.title.empty() ? QApplication::applicationDisplayName() : qt(question.title));
        auto* sign = new QLabel(this);
        sign->setPixmap(icon(signOf(question.mark)).pixmap(SignSize));

        // Of a text that goes on in further lines only the first one stands out.
        const std::size_t end = std::min(question.text.find('\n'), question.text.size());
        std::string rest(platform::trim(std::string_view(question.text).substr(end)));
        if (!rest.empty() && !question.help.empty()) rest += "\n\n";

        auto* grid = new QGridLayout(this);
        grid->setHorizontalSpacing(space::Group);
        grid->addWidget(sign, 0, 0, 2, 1, Qt::AlignTop);
        grid->addWidget(sentence(question.text.substr(0, end), true, this), 0, 1);
        grid->addWidget(sentence(rest + question.help, false, this), 1, 1);
        grid->setColumnStretch(1, 1);
        // Made in the order in which Tab goes through them.
        QPushButton* fold = nullptr;
        if (!question.details.empty()) {
            QPlainTextEdit* text = details(question.details);
            grid->addWidget(text, 2, 0, 1, 2);
            fold = foldOf(*text);
        }
        QHBoxLayout* row = buttons(question);
        // Put before the stretch, so it stands at the left and the answers at the right.
        if (fold) row->insertWidget(0, fold);
        grid->addLayout(row, 3, 0, 1, 2);
        // The dialog keeps to the size its layout wants, so it grows and shrinks as the details
        // are unfolded and folded.
        grid->setSizeConstraint(QLayout::SetFixedSize);
        // Comes last, since the place depends on the size of the finished content.
        if (question.besides) standBeside(*question.besides);
    }

    // exec gives 0 when the dialog is closed or left with Escape. Buttons therefore finish with
    // their place plus one, which is taken off here: the first ends with 1 and gives 0.
    int answer() { return exec() == 0 ? escape_ : result() - 1; }

  private:
    QHBoxLayout* buttons(const Question& question) {
        std::vector<std::string> captions = question.buttons;
        if (captions.empty()) captions.push_back(utf8(shown(Text::Ok)));
        // A negative escape stands for the last button: of three, place 2. It is settled here
        // because only now is the number of buttons known, with the OK added when none were given.
        if (escape_ < 0) escape_ = static_cast<int>(captions.size()) - 1;
        auto* row = new QHBoxLayout;
        row->setContentsMargins(0, space::Near, 0, 0);
        row->setSpacing(space::Near);
        row->addStretch();
        for (int i = 0; i < static_cast<int>(captions.size()); ++i) {
            auto* button = new QPushButton(qt(captions[i]), this);
            // "&Save" gets the name "Save".
            button->setObjectName(qt(captions[i]).remove(u'&'));
            connect(button, &QPushButton::clicked, this, [this, i] { done(i + 1); });
            row->addWidget(button);
            if (i != question.standard) continue;
            button->setDefault(true);
            button->setFocus();
        }
        return row;
    }

    QPlainTextEdit* details(const std::string& details) {
        auto* text = new TextEdit(qt(details), this);
        text->setObjectName("details");
        text->setReadOnly(true);
        // Tab moves on to the buttons instead of staying in the text.
        text->setTabChangesFocus(true);
        text->setFixedSize(WidestLine * fontMetrics().height(), 8 * fontMetrics().height());
        text->hide();
        return text;
    }

    QPushButton* foldOf(QWidget& details) {
        auto* fold = new QPushButton(shown(Text::Details), this);
        fold->setObjectName("Details");
        fold->setCheckable(true);
        // Otherwise the fold would become the default button while it has the focus, and Enter
        // would press it instead of the standard answer.
        fold->setAutoDefault(false);
        connect(fold, &QPushButton::toggled, &details, &QWidget::setVisible);
        return fold;
    }

    // Below it, or above where the screen ends.
    void standBeside(const QWidget& widget) {
        adjustSize();
        const QRect taken(widget.mapToGlobal(QPoint()), widget.size()), screen = widget.screen()->availableGeometry();
        // Take a dialog 200 high, a frame of 32 and a screen ending at 1079. Below a field that
        // ends at 900 it would reach beyond 1132, so it goes above. If it does not fit there
        // either, it starts at the top of the screen and may cover the field.
        const int below = taken.bottom() + space::Edge, above = taken.top() - space::Edge - frameHeight() - height();
        const bool hasRoom = below + frameHeight() + height() <= screen.bottom();
        move(std::min(taken.left(), screen.right() - width()), hasRoom ? below : std::max(screen.top(), above));
    }
    int frameHeight() const { return 2 * fontMetrics().height(); }  // as the desktop's title bar may be

    int escape_;
};

}  // namespace

// An open modal dialog comes first, since a message belonging to a window behind it could end up
// under it. With no visible main window the result is null and the message has no parent.
QWidget* frontWindow() {
    if (QWidget* modal = QApplication::activeModalWidget()) return modal;
    if (QWidget* active = QApplication::activeWindow()) return active;
    const QWidgetList windows = QApplication::topLevelWidgets();
    const auto main = std::ranges::find_if(
        windows, [](QWidget* each) { return each->isVisible() && qobject_cast<QMainWindow*>(each) != nullptr; });
    return main == windows.end() ? nullptr : *main;
}

int ask(const Question& question, QWidget* parent) {
    int answer = -1;
    // Runs in the application's thread, where widgets have to be used; that is why frontWindow is
    // called in here. It can refer to the caller's variables because the caller waits until it is
    // done.
    const auto show = [&] {
        const Busy::Asking asking;
        answer = Message(question, parent ? parent : frontWindow()).answer();
    };
    // A blocking call to one's own thread would wait for itself for ever, hence the direct call. A
    // caller in another thread must not hold a lock that the application's thread may need
    // meanwhile.
    if (QThread::currentThread() == qApp->thread())
        show();
    else
        QMetaObject::invokeMethod(qApp, show, Qt::BlockingQueuedConnection);
    return answer;
}

void refuseValue(QWidget& field, const std::string& text, const std::string& help) {
    refuse(field);
    auto* edit = qobject_cast<QLineEdit*>(&field);
    // The mark goes at the first change by the user; textEdited is not sent for setText. With edit
    // as the context the connection ends with the field.
    if (edit)
        QObject::connect(
            edit, &QLineEdit::textEdited, edit, [edit] { refuse(*edit, false); }, Qt::SingleShotConnection);
    ask({.text = text, .help = help, .besides = &field}, field.window());
    field.setFocus();
    // With all selected, typing replaces the refused value.
    if (edit) edit->selectAll();
}

}  // namespace desktop
