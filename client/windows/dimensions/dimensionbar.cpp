/*
 * Keeps one folder for each dimension of the cube's line and lays them out in one or more rows,
 * with scroll buttons when they don't all fit. Hints from the report queue a refresh, which
 * matches the folders to the line and then calls lay. What is hidden, which folder comes first and
 * how many may show stands in kept_, which scroll changes and fill reads. A folder that is opened
 * gets a flyout, and the category chosen there goes to the report for the folder in current_.
 */
#include "client/windows/dimensions/dimensionbar.h"

#include <algorithm>

#include <QPainter>
#include <QToolButton>

#include "client/cube/cube.h"
#include "client/page/actions/edits.h"
#include "client/report/preferences.h"
#include "client/windows/dialogs/explainwindow.h"
#include "client/windows/dimensions/flyout.h"
#include "client/windows/dimensions/folder.h"
#include "desktop/drawing.h"
#include "desktop/guard.h"
#include "desktop/icons/icon.h"
#include "desktop/palette.h"

namespace windows {
namespace {

namespace space = desktop::space;

constexpr int Gap = space::Tight;
constexpr int ScrollsEvery = 100;  // milliseconds, while a button is held
// More steps than there are folders to pass; scroll stops by itself at either end.
constexpr int ToTheEnd = 1 << 16;  // folders

QToolButton* makeButton(QWidget* parent, const char* name, const char* icon, const char* tip) {
    auto* button = new QToolButton(parent);
    button->setObjectName(name);
    button->setAutoRaise(true);
    button->setFocusPolicy(Qt::NoFocus);
    button->setIconSize({16, 16});
    button->setIcon(desktop::icon(icon));
    button->setToolTip(tip);
    button->setAccessibleName(tip);
    return button;
}

}  // namespace

DimensionBar::DimensionBar(const actions::Scene& scene)
    : scene_(scene),
      kept_(scene.report.cube()),
      layers_(makeButton(this, "layers", "report-layers", "Adds categories as layers.")) {
    setAcceptDrops(true);
    setMouseTracking(true);
    // The width is ignored, so a long line of folders can't force the window to be wide.
    setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    const report::Preferences preferences = report::Preferences::read();
    // At least one folder may show, even if the preferences say 0 or less.
    kept_.most = std::max(preferences.dimensionFolders, 1);
    if (preferences.dimensionLinePlace != 1) kept_.side = actions::DimensionFolders::Side::Below;
    if (!preferences.showsDimensionLine) hide();
    const auto add = [this](std::vector<QToolButton*>& side, const char* name, const char* icon, const char* tip,
                            int by) {
        side.push_back(makeButton(this, name, icon, tip));
        side.back()->setAutoRepeat(true);
        side.back()->setAutoRepeatInterval(ScrollsEvery);
        connect(side.back(), &QToolButton::clicked, this, [this, by] { scroll(by); });
    };
    // The end buttons go outside: "start" is added before "back", and "end" after "forward".
    // scroll relies on "forward" being the first in forward_.
    const bool hasEnds = preferences.scrollsToEnds;
    if (hasEnds) add(back_, "start", "go-first", "Goes to the start of the dimension line.", -ToTheEnd);
    add(back_, "back", "go-previous", "Scrolls back one dimension on the dimension line.", -1);
    add(forward_, "forward", "go-next", "Scrolls forward one dimension on the dimension line.", 1);
    if (hasEnds) add(forward_, "end", "go-last", "Goes to end of the dimension line.", ToTheEnd);
    scene_.report.add(kept_);
    scene_.report.add(*this);
    refresh();
}

DimensionBar::~DimensionBar() {
    // In reverse order of the constructor, while both are still whole.
    scene_.report.remove(*this);
    scene_.report.remove(kept_);
}

// ---- What the folders tell

void DimensionBar::hear(grid::Hint hint, const grid::HintInfo&) {
    using Hint = grid::Hint;
    // These hints are about places and the selection and change nothing that a folder shows, so
    // they must not close an open flyout.
    constexpr Hint others[] = {Hint::PlaceMoves,       Hint::PlaceMoved,       Hint::RowMoved,
                               Hint::FollowColumn,     Hint::FollowRow,        Hint::MemberLeavesSelection,
                               Hint::SelectionCleared, Hint::SelectionChanges, Hint::SelectionChanged};
    if (std::ranges::find(others, hint) != std::end(others)) return;
    if (flyout_) flyout_->close();  // what it lists may be gone
    // One edit can send many hints. The first queues a refresh and the others find the flag set,
    // so the folders are updated once, after the edit.
    if (std::exchange(mustRefresh_, true)) return;
    QMetaObject::invokeMethod(
        this, [this] { refresh(); }, Qt::QueuedConnection);
}

void DimensionBar::addFolder() {
    // The place is the index in folders_. refresh adds and removes at the back only, which keeps
    // the two equal.
    folders_.push_back(std::make_unique<Folder>(folders_.size(), this));
    Folder& folder = *folders_.back();
    connect(&folder, &Folder::opened, this, desktop::guard([this, &folder] { open(folder); }));
    connect(&folder, &Folder::leaves, this, desktop::guard([this, &folder] { drag(folder); }));
    connect(&folder, &Folder::steps, this, [this, &folder](int by) { step(folder, by); });
}

void DimensionBar::refresh() {
    // Cleared first, so that a hint which arrives during the update queues another one.
    mustRefresh_ = false;
    desktop::guarded([this] {
        const cube::DimensionLine& line = scene_.report.cube().line();
        while (folders_.size() > line.size()) folders_.pop_back();
        while (folders_.size() < line.size()) addFolder();
        for (const auto& folder : folders_)
            folder->setShown(line.dimension(folder->place()), line.shown(folder->place()));
    });
    lay();
}

// ---- Where they stand

int DimensionBar::rowHeight() const {
    // A row includes the gap below it; lay takes the gap off again for the side of the square
    // buttons.
    return fontMetrics().height() + 6 + Gap;
}

int DimensionBar::rows() const {
    // A floating line gets as many rows as its height holds, but at least one; a docked one keeps
    // the number in rows_.
    return isWindow() ? std::max(1, (height() - Gap) / rowHeight()) : rows_;
}

QSize DimensionBar::sizeHint() const {
    // The extra pixel is for the thin line that paintEvent draws.
    return {0, rows_ * rowHeight() + Gap + 1};
}

// From the first one on, row by row. The last row ends before `right`.
bool DimensionBar::fill(int left, int right) {
    const int indent = left;
    int row = 0, count = 0;
    bool fitsAll = true;
    for (const auto& folder : folders_) {
        const QSize size = folder->sizeHint();
        // Upper rows run to the edge of the bar; only the last one stops at `right`, where the
        // forward buttons stand. It is a lambda because `row` may grow in between.
        const auto ends = [&] { return row + 1 < rows() ? width() - Gap : right; };
        bool fits = !kept_.isHidden(folder->place()) && folder->place() >= kept_.first;
        if (fits) {
            if (left + size.width() > ends() && row + 1 < rows()) {
                ++row;
                left = indent;
            }
            // Once one folder doesn't fit, none after it does, even a narrower one; otherwise gaps
            // would open in the order. With `most` at 3, the fourth folder fails and all later
            // ones stay out of sight. Folders that are hidden or before the first one don't count
            // as failing.
            fits = fitsAll = fitsAll && left + size.width() <= ends() && count < kept_.most;
        }
        folder->setVisible(fits);
        if (!fits) continue;
        folder->setGeometry(QRect(QPoint(left, Gap + row * rowHeight()), size));
        left += size.width() + Gap;
        ++count;
    }
    return fitsAll;
}

void DimensionBar::lay() {
    const int side = rowHeight() - Gap;
    const int begin = 2 * Gap + side, end = width() - Gap;
    layers_->setGeometry(Gap, Gap, side, side);
    // All of them, if there is room; else from the first one in sight on, between the buttons.
    const std::size_t first = std::exchange(kept_.first, 0);
    const bool fitsAll = fill(begin, end);
    for (const auto* buttons : {&back_, &forward_})
        for (QToolButton* button : *buttons) button->setVisible(!fitsAll);
    if (fitsAll) return;
    // The line may have become shorter since. There is at least one folder here, as an empty line
    // fits.
    kept_.first = std::min(first, folders_.size() - 1);
    int x = begin;
    for (QToolButton* button : back_) {
        button->setGeometry(x, Gap, side, side);
        button->setEnabled(kept_.first > 0);
        x += side;
    }
    // The forward buttons end at the right edge of the last row. With `end` at 500, a side of 24
    // and two buttons, they stand at 452 and 476.
    const int last = end - side * static_cast<int>(forward_.size());
    const bool isAtEnd = fill(x + Gap, last - Gap);
    for (std::size_t i = 0; i < forward_.size(); ++i) {
        forward_[i]->setGeometry(last + side * static_cast<int>(i), Gap + (rows() - 1) * rowHeight(), side, side);
        // A disabled button also tells scroll that nothing is left in this direction.
        forward_[i]->setEnabled(!isAtEnd);
    }
}

// To the next folder that isn't hidden, as long as some are out of sight there.
void DimensionBar::scroll(int by) {
    for (; by != 0; by += by < 0 ? 1 : -1) {
        // lay sets this button anew after each step, so a long scroll stops as soon as the last
        // folder is in sight.
        if (by > 0 && !forward_.front()->isEnabled()) return;
        std::size_t next = kept_.first;
        do {
            // Going back from 0 wraps to a huge number, so the one check against the size catches
            // both ends. From 2 with folder 1 hidden, a step back lands on 0.
            next += static_cast<std::size_t>(by < 0 ? -1 : 1);
        } while (next < folders_.size() && kept_.isHidden(next));
        if (next >= folders_.size()) return;
        kept_.first = next;
        lay();
    }
}

void DimensionBar::resizeEvent(QResizeEvent*) {
    keepPlace();
    lay();
}

void DimensionBar::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    // The line is drawn on the edge towards the report: the top one if the bar stands below it,
    // else the bottom one. A floating bar has none.
    const int line = kept_.side == actions::DimensionFolders::Side::Below ? 0 : height() - 1;
    if (!isWindow())
        painter.fillRect(0, line, width(), 1, desktop::tone(palette(), desktop::Tone::ThinLine, QPalette::Window));
}

// ---- Keys

void DimensionBar::focusInEvent(QFocusEvent*) {
    // The bar takes no keys itself and hands the focus to the first folder in sight.
    for (const auto& folder : folders_)
        if (folder->isVisible()) return folder->setFocus();
}

void DimensionBar::step(const Folder& from, int by) {
    std::size_t next = from.place();
    do {
        next += static_cast<std::size_t>(by);
    } while (next < folders_.size() && kept_.isHidden(next));
    if (next >= folders_.size()) return;
    // A folder out of sight can't take the focus, so the line scrolls to it first. The count
    // bounds the loop in case scrolling doesn't bring it into sight.
    for (std::size_t i = 0; i < folders_.size() && !folders_[next]->isVisible(); ++i) scroll(by);
    folders_[next]->setFocus();
}

// ---- Choosing

cube::Dimension DimensionBar::dimension() const {
    return scene_.report.cube().line().dimension(current_);
}

void DimensionBar::open(Folder& folder) {
    if (flyout_) flyout_->close();
    const QRect place(folder.mapToGlobal(QPoint()), folder.size());
    cube::Cube& cube = scene_.report.cube();
    // Must be set before the request is made, since dimension() reads it, and choose uses it
    // later.
    current_ = folder.place();
    flyout_ = Flyout::open(*this, {.at = place, .cube = cube, .dimension = dimension(), .place = current_},
                           [this](const cube::Category& chosen) { choose(chosen); });
    if (!flyout_) return;
    folder.setMarks(true, false);
    // The folder is the context, so nothing is called if it goes before the flyout does.
    connect(flyout_, &QObject::destroyed, &folder, [&folder] { folder.setMarks(false, false); });
    // Lets the pointer move from folder to folder with the flyout following. False tells the
    // flyout that no other folder took over, and it starts its timer for closing.
    flyout_->onPointerElsewhere([this, &folder](const QPoint& onScreen) {
        Folder* other = folderAt(mapFromGlobal(onScreen));
        if (!other || other == &folder) return false;
        return desktop::guarded([&] { open(*other); });
    });
}

void DimensionBar::choose(const cube::Category& category) {
    actions::showOnLine(scene_, current_, category);
    if (isExplaining()) explainFolder();
}

}  // namespace windows
