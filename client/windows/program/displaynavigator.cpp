/*
 * Shows which row the active display is on and moves to another one. Every move, by arrow or by
 * dialog, ends in goTo(), which sets the grid's current row and calls follow() to redraw the
 * label. The main window calls follow() as well, whenever the report or its current place changes.
 */
#include "client/windows/program/displaynavigator.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QToolButton>

#include "client/grid/grid.h"
#include "client/page/page.h"
#include "client/windows/dialogs/placedialog.h"
#include "client/windows/report/reportview.h"
#include "client/windows/report/reportwindow.h"
#include "desktop/guard.h"
#include "desktop/icons/icon.h"
#include "desktop/text.h"

namespace windows {
namespace {

constexpr int NameWidth = 12;  // in heights of a line

}  // namespace

DisplayNavigator::DisplayNavigator(QWidget* parent)
    : QWidget(parent), name_(new QLabel(this)), place_(new QToolButton(this)) {
    setObjectName("navigator");
    auto* row = new QHBoxLayout(this);
    row->setContentsMargins(0, 0, 0, 0);
    name_->setFixedWidth(NameWidth * fontMetrics().height());
    row->addWidget(name_);
    place_->setObjectName("display");
    place_->setAutoRaise(true);
    place_->setToolTip("Goes to another display.");
    connect(place_, &QToolButton::clicked, this, desktop::guard([this] { choose(); }));
    row->addWidget(place_);
    for (const auto& [name, icon, by] :
         {std::tuple{"Previous display", "go-previous", -1}, {"Next display", "go-next", 1}}) {
        auto* button = new QToolButton(this);
        button->setObjectName(name);
        button->setAccessibleName(name);
        button->setToolTip(name);
        button->setIcon(desktop::icon(icon));
        button->setAutoRaise(true);
        connect(button, &QToolButton::clicked, this, desktop::guard([this, by = by] { step(by); }));
        row->addWidget(button);
    }
    // Hidden until follow() finds a display that shows its rows one by one.
    hide();
}

void DisplayNavigator::follow(ReportWindow* report) {
    // Kept even if the widget hides below. The slots use it without a test, relying on the buttons
    // being out of reach while no report is followed.
    report_ = report;
    const page::Frame* display = report ? report->view().page().active() : nullptr;
    const char* word = display ? display->shownOneByOne() : nullptr;
    setVisible(word != nullptr);
    if (!word) return;
    const grid::Axis& rows = report->report().grid().axis(grid::AxisId::Rows);
    const grid::Position now = report->report().grid().current(grid::AxisId::Rows).position;
    // A negative position means that no row is current; the name is then empty and the count
    // starts with 0. Position 2 of 12 rows reads "3 of 12".
    const QString name = now < 0 ? QString() : desktop::qt(rows.fullLabel(now));
    name_->setText(fontMetrics().elidedText(name, Qt::ElideRight, name_->width()));
    // The tip keeps the full name, which the label may have cut.
    name_->setToolTip(name);
    place_->setText(QStringLiteral("%1 %2 of %3").arg(QLatin1String(word)).arg(now + 1).arg(rows.count()));
}

void DisplayNavigator::goTo(grid::Position row) {
    report_->report().grid().setCurrent({grid::AxisId::Rows, row, 0});
    follow(report_);
}

// Behind the last one comes the first.
void DisplayNavigator::step(int by) {
    const grid::Grid& grid = report_->report().grid();
    const grid::Position count = grid.axis(grid::AxisId::Rows).count();
    // Adding the count keeps the sum from going negative: from row 0 of 5, a step of -1 gives (0 -
    // 1 + 5) % 5 = 4. Without rows nothing happens, which also avoids a division by zero.
    if (count > 0) goTo((std::max(grid.current(grid::AxisId::Rows).position, 0) + by + count) % count);
}

void DisplayNavigator::choose() {
    const grid::Grid& grid = report_->report().grid();
    PlaceDialog dialog(grid.axis(grid::AxisId::Rows), grid.current(grid::AxisId::Rows).position, {}, window());
    if (dialog.run()) goTo(dialog.position());
}

}  // namespace windows
