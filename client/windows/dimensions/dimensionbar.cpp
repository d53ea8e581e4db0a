#include "client/windows/dimensions/dimensionbar.h"

#include <algorithm>

#include <QDropEvent>
#include <QMimeData>
#include <QPainter>
#include <QToolButton>

#include "client/cube/cube.h"
#include "client/page/actions/edits.h"
#include "client/page/page.h"
#include "client/windows/dimensions/flyout.h"
#include "client/windows/dimensions/folder.h"
#include "client/windows/drags.h"
#include "client/windows/registry.h"
#include "desktop/drawing.h"
#include "desktop/guard.h"
#include "desktop/icons/icon.h"
#include "desktop/lists/drag.h"
#include "desktop/palette.h"
#include "desktop/text.h"

namespace windows {
namespace {

namespace space = desktop::space;

constexpr int Gap = space::Tight;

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
      layers_(makeButton(this, "layers", "report-layers", "Adds categories as layers.")),
      back_(makeButton(this, "back", "go-previous", "Scrolls back one dimension on the dimension line.")),
      forward_(makeButton(this, "forward", "go-next", "Scrolls forward one dimension on the dimension line.")) {
    setAcceptDrops(true);
    QSizePolicy policy(QSizePolicy::Ignored, QSizePolicy::Fixed);
    setSizePolicy(policy);
    for (QToolButton* button : {back_, forward_}) {
        button->setAutoRepeat(true);
        button->setAutoRepeatInterval(100);
        connect(button, &QToolButton::clicked, this, [this, by = button == back_ ? -1 : 1] { scroll(by); });
    }
    scene_.report.add(*this);
    refresh();
}

DimensionBar::~DimensionBar() {
    scene_.report.remove(*this);
}

// ---- What the folders tell

void DimensionBar::hear(grid::Hint hint, const grid::HintInfo&) {
    using Hint = grid::Hint;
    constexpr Hint others[] = {Hint::PlaceMoves,       Hint::PlaceMoved,       Hint::RowMoved,
                               Hint::FollowColumn,     Hint::FollowRow,        Hint::MemberLeavesSelection,
                               Hint::SelectionCleared, Hint::SelectionChanges, Hint::SelectionChanged};
    if (std::ranges::find(others, hint) != std::end(others)) return;
    if (flyout_) flyout_->close();  // what it lists may be gone
    if (std::exchange(mustRefresh_, true)) return;
    QMetaObject::invokeMethod(
        this, [this] { refresh(); }, Qt::QueuedConnection);
}

void DimensionBar::addFolder() {
    folders_.push_back(std::make_unique<Folder>(folders_.size(), this));
    Folder& folder = *folders_.back();
    connect(&folder, &Folder::opened, this, desktop::guard([this, &folder] { open(folder); }));
    connect(&folder, &Folder::leaves, this, desktop::guard([this, &folder] { drag(folder); }));
    connect(&folder, &Folder::steps, this, [this, &folder](int by) { step(folder, by); });
}

void DimensionBar::refresh() {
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

QSize DimensionBar::sizeHint() const {
    return {0, fontMetrics().height() + 6 + 2 * Gap + 1};
}

int DimensionBar::fill(std::size_t first, int left, int right) {
    int count = 0;
    for (std::size_t i = 0; i < folders_.size(); ++i) {
        Folder& folder = *folders_[i];
        const QSize size = folder.sizeHint();
        const bool fits = i >= first && left + size.width() <= right;
        folder.setVisible(fits);
        if (!fits) {
            if (i >= first) right = 0;  // nor do those behind it
            continue;
        }
        folder.setGeometry(QRect(QPoint(left, Gap), size));
        left += size.width() + Gap;
        ++count;
    }
    return count;
}

void DimensionBar::lay() {
    const int side = fontMetrics().height() + 6;
    const auto put = [&](QToolButton* button, int x) { button->setGeometry(x, Gap, side, side); };
    put(layers_, Gap);
    const int begin = 2 * Gap + side, end = width() - Gap;
    // All of them, if there is room; else from the first one in sight on, between two buttons.
    const bool fitAll = fill(0, begin, end) == static_cast<int>(folders_.size());
    if (fitAll) first_ = 0;
    back_->setVisible(!fitAll);
    forward_->setVisible(!fitAll);
    if (fitAll) return;
    put(back_, begin);
    put(forward_, end - side);
    first_ = std::min(first_, folders_.size() - 1);
    const int count = fill(first_, begin + side + Gap, end - side - Gap);
    back_->setEnabled(first_ > 0);
    forward_->setEnabled(first_ + static_cast<std::size_t>(count) < folders_.size());
}

void DimensionBar::scroll(int by) {
    if (by < 0 ? first_ == 0 : !forward_->isEnabled()) return;
    first_ += by < 0 ? -1 : 1;
    lay();
}

void DimensionBar::resizeEvent(QResizeEvent*) {
    lay();
}

void DimensionBar::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    painter.fillRect(0, height() - 1, width(), 1, desktop::tone(palette(), desktop::Tone::ThinLine, QPalette::Window));
}

// ---- Keys

void DimensionBar::focusInEvent(QFocusEvent*) {
    for (const auto& folder : folders_)
        if (folder->isVisible()) return folder->setFocus();
}

void DimensionBar::step(const Folder& from, int by) {
    const std::size_t next = from.place() + static_cast<std::size_t>(by);
    if (next >= folders_.size()) return;
    for (std::size_t i = 0; i < folders_.size() && !folders_[next]->isVisible(); ++i) scroll(by);
    folders_[next]->setFocus();
}

// ---- Choosing

void DimensionBar::open(Folder& folder) {
    if (flyout_) flyout_->close();
    const QRect place(folder.mapToGlobal(QPoint()), folder.size());
    cube::Cube& cube = scene_.report.cube();
    flyout_ = Flyout::open(*this, {.at = place, .cube = cube, .dimension = cube.line().dimension(folder.place())},
                           [this](const cube::Category& chosen) { choose(chosen); });
    if (!flyout_) return;
    folder.setMarks(true, false);
    connect(flyout_, &QObject::destroyed, &folder, [&folder] { folder.setMarks(false, false); });
    flyout_->onPointerElsewhere([this, &folder](const QPoint& onScreen) {
        Folder* other = folderAt(mapFromGlobal(onScreen));
        if (!other || other == &folder) return false;
        return desktop::guarded([&] { open(*other); });
    });
}

void DimensionBar::choose(const cube::Category& category) {
    const cube::DimensionLine& line = scene_.report.cube().line();
    if (line.find(category) != cube::DimensionLine::None) return;
    actions::change(scene_, grid::UndoText::Filter, [&](grid::Editor& edit) { return edit.choose(category.id()); });
}

// ---- Drags

Folder* DimensionBar::folderAt(const QPoint& where) const {
    for (const auto& folder : folders_)
        if (folder->isVisible() && folder->geometry().contains(where)) return folder.get();
    return nullptr;
}

void DimensionBar::drag(const Folder& folder) {
    const cube::Category shown = scene_.report.cube().line().shown(folder.place());
    const QmdsId id = shown.id();
    desktop::startDrag(*this, packed(scene_.report.grid().pack({&id, 1}, {})), shown.label(), "", Qt::CopyAction);
}

// A folder takes the categories of its dimension.
DimensionBar::Landing DimensionBar::landingOf(const QDropEvent& event) const {
    Landing landing;
    desktop::guarded([&] {
        const grid::Bundle bundle = unpacked(*event.mimeData(), scene_.report.grid());
        Folder* folder = folderAt(event.position().toPoint());
        if (!folder || bundle.categories.empty()) return;
        const cube::Category category = scene_.report.cube().category(bundle.categories.front());
        if (category.dimension() == scene_.report.cube().line().dimension(folder->place()))
            landing = {folder, category};
    });
    return landing;
}

void DimensionBar::mark(const Folder* taker) {
    for (const auto& folder : folders_) folder->setMarks(false, folder.get() == taker);
}

void DimensionBar::dragEnterEvent(QDragEnterEvent* event) {
    event->setAccepted(!event->mimeData()->formats().isEmpty());
}

void DimensionBar::dragMoveEvent(QDragMoveEvent* event) {
    const Folder* taker = landingOf(*event).folder;
    mark(taker);
    event->setAccepted(taker);
}

void DimensionBar::dragLeaveEvent(QDragLeaveEvent*) {
    mark(nullptr);
}

void DimensionBar::dropEvent(QDropEvent* event) {
    mark(nullptr);
    const Landing landing = landingOf(*event);
    event->setAccepted(landing.folder);
    event->setDropAction(Qt::CopyAction);
    if (landing.folder) desktop::guarded([&] { choose(landing.category); });
}

void addDimensions(Registry& registry) {
    registry.add(Pane{"dimensions", Side::Above, [](const actions::Scene& scene) { return new DimensionBar(scene); }});
}

}  // namespace windows
