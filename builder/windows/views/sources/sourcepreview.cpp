/*
 * Reads the first rows of a source into a grid and keeps the column selected there and the object
 * selected in the view together. showObject() notes source and column and starts a timer; when it
 * runs out, load() reads the rows and showColumn() selects the column among them. refresh() drops
 * rows that a change has made stale, and starts the wait again if the page is visible. rows_ is
 * null until a reading has succeeded, so it is checked before use. build() has to come before the
 * rest, which works on grid_.
 */
#include "builder/windows/views/sources/sourcepreview.h"

#include <algorithm>

#include <QDropEvent>
#include <QHeaderView>
#include <QVBoxLayout>

#include "builder/diagram/objectdrag.h"
#include "builder/modelaccess/savepoint.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/messages.h"
#include "builder/windows/shell/modelview.h"
#include "desktop/guard.h"
#include "desktop/lists/drag.h"

namespace windows {
namespace {

enum : int { CopyAll = 7578 };
// await() starts this time anew, so sources passed at less than 250 ms each are not read.
constexpr std::chrono::milliseconds Rest{250};

}  // namespace

SourcePreview::SourcePreview() {
    rest_.setSingleShot(true);
    rest_.setInterval(Rest);
    connect(&rest_, &QTimer::timeout, this, desktop::guard([this] { load(); }));
    // False both while nothing is loaded and for a source that has columns but no rows.
    const auto hasRows = [this] { return rows_ && rows_->count > 0; };
    handlers_ = {
        {Copy, [this] { grid_->copy(); },
         [this] { return rows_ && grid_->selection().kind != desktop::GridSelection::None; }},
        {CopyAll,
         [this] {
             // The grid copies what is selected, so all rows are selected for a moment. The
             // selection is kept by value to be put back.
             const desktop::GridSelection before = grid_->selection();
             grid_->selectAllRows();
             grid_->copy();
             grid_->select(before);
         },
         hasRows},
        {SelectAll, [this] { grid_->selectAllRows(); }, hasRows},
    };
    setAcceptDrops(true);
}

SourcePreview::~SourcePreview() = default;

// Climbs from parent to parent, so the page must already lie somewhere inside a ModelView.
ModelView& SourcePreview::view() const {
    QWidget* widget = parentWidget();
    while (!dynamic_cast<ModelView*>(widget)) widget = widget->parentWidget();
    return dynamic_cast<ModelView&>(*widget);
}

desktop::CommandTarget* SourcePreview::next() {
    return &view();
}

void SourcePreview::build() {
    grid_ = new desktop::DataGrid(this);
    grid_->setObjectName("preview");
    grid_->setFrameShape(QFrame::NoFrame);
    grid_->setRowHeaders(true);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->addWidget(grid_);
    setFocusProxy(grid_);
    using desktop::guard;
    connect(grid_, &desktop::DataGrid::selected, this, guard([this] { follow(); }));
    connect(grid_, &desktop::DataGrid::columnActivated, this,
            guard([this](int column) { view().builder().showProperties(columnAt(column)); }));
    connect(grid_, &desktop::DataGrid::columnMenuWanted, this, guard([this](int, const QPoint& where) {
                constexpr int entries[] = {Properties, ShowReference, desktop::Separator, Copy,
                                           CopyAll,    SelectAll,     desktop::Separator, SourceViewer};
                desktop::Commands::of(*this)->popUp(entries, where);
            }));
    connect(grid_, &desktop::DataGrid::columnDragged, this, guard([this](int place) {
                const LwColumn column = columnAt(place);
                desktop::startDrag(*grid_, std::make_unique<ObjectDrag>(column), column.name(), "source-column");
            }));
}

LwColumn SourcePreview::columnAt(int place) const {
    return rows_ && place >= 0 && place < rows_->columnCount() ? rows_->columns[place] : LwColumn();
}

// ---- What is shown

bool SourcePreview::showObject(const LwObject& object) {
    const auto column = object.as<LwColumn>();
    const LwDataSource source = column ? column.source() : object.as<LwDataSource>();
    // Refused before a member is touched: the page keeps its former source.
    if (!source || source.kind() == ObjectType::PackageSource) return false;
    column_ = column;
    const int sample = previewSize();
    setPreviewWidths(*grid_);
    // Another column of the same source keeps the rows, or the wait that is already running. After
    // a failed reading there is neither, so selecting the source again tries again.
    const bool same = source == source_ && sample == sampleSize_;
    source_ = source;
    sampleSize_ = sample;
    if (same && (rows_ || rest_.isActive()))
        showColumn();
    else
        await();
    return true;
}

void SourcePreview::forget() {
    rest_.stop();
    // The grid has only a plain pointer to the rows, so it must let go of them before they are
    // destroyed.
    grid_->setRows(nullptr);
    rows_.reset();
}

void SourcePreview::await() {
    forget();
    grid_->showMessage(language::LoadStringT(MessageId::LoadingRows));
    rest_.start();
}

// What keeps the rows from being read stands in their place.
void SourcePreview::load() {
    // The source can have been deleted while the timer ran.
    if (!source_.exists()) return;
    const WindowHost::Quiet quiet(view().builder().host());
    try {
        // If reading throws, rows_ stays null as await() left it.
        auto rows = std::make_unique<PreviewRows>(source_, sampleSize_);
        rows_ = std::move(rows);
        grid_->setRows(rows_.get());
        showColumn();
    } catch (const LwError& error) {
        // The first message told during the reading goes before the error itself.
        grid_->showMessage(textOf(quiet.messages().empty() ? error : quiet.messages().front()));
    }
}

// Columns that have come, gone or moved, and another file, are other rows.
void SourcePreview::refresh(const Changes& changes) {
    const auto concerns = [this](const LwObject& object) {
        return object == source_ || (object.as<LwColumn>() && object.as<LwColumn>().source() == source_);
    };
    // A deletion counts whatever was deleted; other objects are asked whether they are this source
    // or one of its columns.
    bool stale = changes.everything || !changes.deleted.empty();
    for (const auto* objects : {&changes.made, &changes.changed, &changes.moved})
        stale = stale ||
                std::ranges::any_of(*objects, [&](const LwObject& each) { return each.exists() && concerns(each); });
    if (!stale || !source_) return;
    // A hidden page only forgets. showObject() then finds neither rows nor a running timer, and
    // waits and loads as for a new source.
    if (isVisible()) return await();
    forget();
}

void SourcePreview::showColumn() {
    if (!rows_) return;
    const auto found = std::ranges::find(rows_->columns, column_);
    // select() makes the grid call follow(), which would send the column back to the view. This
    // flag stops that.
    following_ = true;
    // Without a column to show, a selected column is cleared, but selected cells or rows stay.
    if (column_ && found != rows_->columns.end())
        grid_->select(desktop::GridSelection::column(static_cast<int>(found - rows_->columns.begin())));
    else if (grid_->selection().kind == desktop::GridSelection::Columns)
        grid_->select({});
    following_ = false;
}

// One selected column is the selected object, for all commands.
void SourcePreview::follow() {
    // Columns 2 to 4 selected together leave the view as it is; column 2 alone is revealed there.
    const desktop::GridSelection& selection = grid_->selection();
    if (following_ || selection.kind != desktop::GridSelection::Columns || selection.left() != selection.right())
        return;
    column_ = columnAt(selection.left());
    view().reveal(column_);
}

// ---- Columns are dragged to other places of their source.

LwColumn SourcePreview::dragged(const QDropEvent& event) const {
    // Gives a column only if it is dragged alone, belongs to this source and the rows are there.
    const std::vector<LwObject> objects = ObjectDrag::of(*event.mimeData());
    const auto column = objects.size() == 1 ? objects[0].as<LwColumn>() : LwColumn();
    return column && rows_ && column.source() == source_ ? column : LwColumn();
}

// Where it would land among the columns as they are; -1: nowhere.
int SourcePreview::placeOf(const QDropEvent& event) const {
    const LwColumn column = dragged(event);
    if (!column) return -1;
    const auto from = std::ranges::find(rows_->columns, column) - rows_->columns.begin();
    return grid_->columnPlaceAt(static_cast<int>(from), grid_->mapFrom(this, event.position().toPoint()));
}

void SourcePreview::dragEnterEvent(QDragEnterEvent* event) {
    event->setAccepted(bool(dragged(*event)));
}
void SourcePreview::dragMoveEvent(QDragMoveEvent* event) {
    const int place = placeOf(*event);
    grid_->markColumnPlace(place);
    event->setAccepted(place >= 0);
}
void SourcePreview::dragLeaveEvent(QDragLeaveEvent*) {
    grid_->markColumnPlace(-1);
}
void SourcePreview::dropEvent(QDropEvent* event) {
    grid_->markColumnPlace(-1);
    int place = placeOf(*event);
    if (place < 0) return event->ignore();
    const LwColumn column = dragged(*event);
    // The place counts the dragged column, too. In A B C D, A dropped before C has place 2, but
    // once A is taken out that is 1; D dropped before B stays at 1.
    if (std::ranges::find(rows_->columns, column) - rows_->columns.begin() < place) --place;
    // The move waits until the drop is over. Column and place are copied, as the event is gone by
    // then.
    QMetaObject::invokeMethod(this, desktop::guard([this, column, place] {
                                  changeInOneStep(view().document().model(),
                                                  [&] { column.moveTo(static_cast<std::size_t>(place)); });
                              }),
                              Qt::QueuedConnection);
}

}  // namespace windows
