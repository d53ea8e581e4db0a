/*
 * Reports the progress of long work in a modal dialog and carries the user's decision back to the
 * caller. The work calls tell() again and again; each call refreshes the texts and the gauge,
 * shows the window once enough time has passed, and gives waiting input a turn. A click on Pause
 * asks how to go on, from the last report kept in now_, and stores the answer in proceed_. tell()
 * returns that answer, so a stop takes effect when the caller next hears from it.
 */
#include "builder/windows/shell/progresswindow.h"

#include <algorithm>

#include <QCloseEvent>
#include <QGridLayout>
#include <QLabel>
#include <QLocale>
#include <QPainter>
#include <QProgressBar>
#include <QPushButton>

#include "builder/language/preferences.h"
#include "builder/windows/shell/messages.h"
#include "desktop/dialogs/edits.h"
#include "desktop/drawing.h"
#include "desktop/text.h"

namespace windows {
namespace {

using modelaccess::Answer;
using modelaccess::MessageId;
using modelaccess::Proceed;
using modelaccess::Progress;
using std::chrono::steady_clock;

constexpr std::chrono::milliseconds Patience{100}, Turn{1200};
constexpr int FirstFact = 2, ButtonRow = 100;
constexpr char Source[] = "Data Source:", File[] = "Source File:", Building[] = "Building:", Records[] = "Records:",
               Categories[] = "Categories:";

// "1720" as "1,720", the way that the user's region writes it.
std::string grouped(const std::string& count) {
    // Stays false for an empty text or one that isn't a plain number, which is then returned as it
    // is. An empty count thus stays empty, and setFact() can tell that there is nothing to show.
    bool whole = false;
    const qulonglong number = desktop::qt(count).toULongLong(&whole);
    return whole ? desktop::utf8(QLocale().toString(number)) : count;
}

// How the user wants to go on. What can be kept depends on what is under way.
Proceed askHow(const Progress& now) {
    // An incremental cube goes before canKeep, so the question with three answers comes only when
    // canKeep is set and no such cube is under way.
    const MessageId text = now.incrementalCube ? MessageId::CancelKeepsCubesIncremental
                           : now.canKeep       ? MessageId::ContinueStopOrReset
                                               : MessageId::ContinueOrStop;
    modelaccess::Message question = modelaccess::messageOf({text});
    const bool three = text == MessageId::ContinueStopOrReset;
    question.buttons = three ? modelaccess::Buttons::YesNoCancel : modelaccess::Buttons::OkCancel;
    question.standard = three ? Answer::Yes : Answer::Ok;
    question.icon = modelaccess::Icon::Question;
    question.severity = 0;
    const Answer answer = ask(question);
    // StopAndKeep comes from No, which only the question with three buttons offers. With two
    // buttons, Cancel is StopAndUndo.
    return answer == Answer::No       ? Proceed::StopAndKeep
           : answer == Answer::Cancel ? Proceed::StopAndUndo
                                      : Proceed::GoOn;
}

}  // namespace

// A ring that turns, unless the preferences do without.
class ProgressWindow::Mark : public QWidget {
  public:
    explicit Mark(QWidget* parent) : QWidget(parent) { setFixedSize(16, 16); }

  protected:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        // The angle comes from the clock and not from a count of paints, so the ring turns at the
        // same speed however often tell() is called. 300 ms into a turn of 1200 ms it stands at
        // 0.25.
        const auto since = steady_clock::now().time_since_epoch() % Turn;
        desktop::drawBusy(painter, rect(), palette(), std::chrono::duration<double>(since) / Turn);
    }
};

ProgressWindow::ProgressWindow(QWidget* parent)
    : QDialog(parent),
      grid_(new QGridLayout(this)),
      step_(new QLabel(this)),
      percent_(new QLabel(this)),
      mark_(new Mark(this)),
      gauge_(new QProgressBar(this)),
      pause_(new QPushButton(QStringLiteral("&Pause"), this)) {
    setObjectName("busy");  // as all windows that come and go by themselves
    setWindowTitle(QStringLiteral("Status"));
    setModal(true);
    QFont font = step_->font();
    font.setBold(true);
    step_->setFont(font);
    step_->setObjectName("step");
    mark_->setVisible(language::GetMainPreferences()[MessageId::KeyFullAnimation].number() == 1);
    gauge_->setObjectName("gauge");
    gauge_->setTextVisible(false);
    // The gauge is hidden while the total is unknown; keeping its room stops the rows below from
    // jumping.
    QSizePolicy keepsItsRoom = gauge_->sizePolicy();
    keepsItsRoom.setRetainSizeWhenHidden(true);
    gauge_->setSizePolicy(keepsItsRoom);
    const int line = fontMetrics().height();
    percent_->setObjectName("percent");
    percent_->setMinimumWidth(3 * line);
    percent_->setAlignment(Qt::AlignRight | Qt::AlignVCenter);
    grid_->setColumnMinimumWidth(0, 6 * line);
    grid_->setColumnMinimumWidth(1, 12 * line);
    grid_->setColumnStretch(1, 1);
    grid_->addWidget(step_, 0, 0, 1, 2);
    grid_->addWidget(mark_, 0, 2, Qt::AlignRight);
    grid_->addWidget(gauge_, 1, 0, 1, 2);
    grid_->addWidget(percent_, 1, 2);
    pause_->setObjectName("Pause");
    pause_->setAutoDefault(false);  // Enter was meant for what was there before
    connect(pause_, &QPushButton::clicked, this, [this] { pause(); });
    // Facts are added later from row 2 on, one row for each of the five labels at most, so this
    // row stays below them all.
    grid_->addWidget(pause_, ButtonRow, 0, 1, 3, Qt::AlignRight);
}

void ProgressWindow::setFact(const char* label, const std::string& value, const std::string& count) {
    if (value.empty() && !facts_.contains(label)) return;  // it has a place once it is known
    // Creates the entry when it is missing, with null pointers, and so it is already counted in
    // size() below. The first fact gets row 2 + 1 - 1 = 2, the next one 3: rows follow the order
    // of first appearance. A fact that becomes empty later keeps its row.
    Fact& fact = facts_[label];
    if (!fact.value) {
        const int row = FirstFact + static_cast<int>(facts_.size()) - 1;
        fact = {new desktop::QuietLabel(label, this), new desktop::CutLabel(desktop::CutLabel::Cut::Middle, this),
                new desktop::QuietLabel("", this)};
        fact.value->setObjectName(label);
        grid_->addWidget(fact.title, row, 0);
        grid_->addWidget(fact.value, row, 1);
        grid_->addWidget(fact.count, row, 2, Qt::AlignRight);
    }
    fact.value->setText(desktop::qt(value));
    fact.count->setText(desktop::qt(count));
}

Proceed ProgressWindow::tell(const Progress& progress) {
    // Kept as a copy, since pause() needs it for its question.
    now_ = progress;
    std::string title = progress.step.empty() ? progress.task : progress.step;
    if (!progress.stepNumber.empty()) title = progress.stepNumber + "  " + title;
    step_->setText(desktop::qt(title));
    // Position 30 of 120 gives 25, and a position beyond the total stays at 100. A total of 0
    // means unknown: no division, no gauge and an empty percent text.
    const std::uint64_t percent =
        progress.total ? std::min<std::uint64_t>(progress.position * 100 / progress.total, 100) : 0;
    gauge_->setVisible(progress.total != 0);
    gauge_->setValue(static_cast<int>(percent));
    percent_->setText(progress.total ? QStringLiteral("%1%").arg(percent) : QString());
    setFact(Source, progress.source, progress.sources);
    setFact(File, progress.sourceFile, progress.sourceFiles);
    setFact(Building, progress.cube);
    setFact(Records, grouped(progress.records));
    setFact(Categories, grouped(progress.categories));
    // Measured from the construction of the window, and looked at only here: work that ends within
    // 100 ms never shows it.
    if (!isVisible() && steady_clock::now() - begin_ > Patience) show();
    mark_->update();
    busy_.step();
    // Read after the step, so that a click on Pause handled there already counts for this call.
    return proceed_;
}

void ProgressWindow::pause() {
    // Disabled while the question stands, so that it can't be asked twice. After a stop it stays
    // disabled, and proceed_ keeps its value for all later calls.
    pause_->setEnabled(false);
    proceed_ = askHow(now_);
    pause_->setEnabled(proceed_ == Proceed::GoOn);
}

// Together with the empty reject() this leaves the user no way to close the window; it goes when
// its owner destroys it.
void ProgressWindow::closeEvent(QCloseEvent* event) {
    event->ignore();
}

}  // namespace windows
