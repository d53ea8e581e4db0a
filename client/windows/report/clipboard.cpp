/*
 * Moves members, figures and pictures between a report and the system clipboard. Copying writes
 * several forms at once, and cutting is copying followed by a removal that can be undone. Pasting
 * unpacks the clipboard for the cube of this report and looks for a landing place. The check for
 * the paste command takes the same way, but reads a kept bundle until the clipboard or the cube
 * changes.
 */
#include "client/windows/report/clipboard.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QImage>
#include <QMimeData>

#include "client/cube/cube.h"
#include "client/page/actions/copytext.h"
#include "client/page/actions/edits.h"
#include "client/page/page.h"
#include "client/windows/drags.h"
#include "desktop/text.h"

namespace windows {
namespace {

// Where pasted members go: beside what is current, or into an empty axis.
struct Landing {
    grid::Place place;
    grid::Insert how;
};
std::optional<Landing> landing(const actions::Scene& scene, const grid::Bundle& bundle) {
    if (!bundle) return {};
    const grid::Grid& grid = scene.report.grid();
    grid::Place place = grid.current(bundle.source);
    // With nothing current on the axis the bundle came from, another current heading will do; the
    // column wins if both exist.
    if (place.position == grid::NoPosition)
        for (const grid::AxisId id : {grid::AxisId::Rows, grid::AxisId::Columns})
            if (grid.current(id).position != grid::NoPosition) place = grid.current(id);
    if (place.position == grid::NoPosition) place = {bundle.source, grid::NoPosition, 0};
    const grid::Inserts allowed = scene.report.grid().edit().allowed(place, bundle.categories);
    // Inserting behind the place is preferred; replacing is the fallback where the grid does not
    // allow that.
    for (const grid::Insert how : {grid::Insert::After, grid::Insert::Replace})
        if (allowed.has(how)) return Landing{place, how};
    return {};
}

std::optional<actions::Cell> currentCell(const actions::Scene& scene) {
    const grid::Grid& grid = scene.report.grid();
    const actions::Cell cell{grid.current(grid::AxisId::Rows).position, grid.current(grid::AxisId::Columns).position};
    return cell.row < 0 || cell.column < 0 ? std::nullopt : std::optional(cell);
}

}  // namespace

ReportClipboard::ReportClipboard(const actions::Scene& scene) : scene_(scene) {
    // The kept bundle is merely marked stale here; reading waits until somebody asks for it.
    connect(QGuiApplication::clipboard(), &QClipboard::dataChanged, this, [this] { isKnown_ = false; });
}

const grid::Bundle& ReportClipboard::content() {
    const QmdsConnection cube = scene_.report.cube().connection();
    // Stands apart from the test below so that `cube_` is updated even when `isKnown_` is false.
    // After a change from connection 3 to 5, the first call unpacks again and the second returns
    // what is kept.
    const bool isSameCube = std::exchange(cube_, cube) == cube;
    if (std::exchange(isKnown_, true) && isSameCube) return content_;
    const QMimeData* data = QGuiApplication::clipboard()->mimeData();
    content_ = data ? unpacked(*data, scene_.report.grid()) : grid::Bundle();
    return content_;
}

bool ReportClipboard::canCopy() const {
    return !scene_.page.selection().isEmpty() || currentCell(scene_);
}

void ReportClipboard::copy(const QImage& picture) const {
    const grid::Selection& selection = scene_.page.selection();
    // A lone cell goes out as text, without members or picture.
    if (const auto cell = currentCell(scene_); cell && selection.isEmpty()) {
        const std::string value = actions::copyText(scene_.report.grid(), *cell, scene_.report.options().region);
        return QGuiApplication::clipboard()->setText(desktop::qt(value));
    }
    std::unique_ptr<QMimeData> data = packed(scene_.report.grid().pack(selection.members()));
    data->setText(desktop::qt(actions::copyText(scene_.report.grid(), selection, scene_.report.options().region)));
    data->setImageData(picture);
    // The clipboard takes ownership of the data, hence the release.
    QGuiApplication::clipboard()->setMimeData(data.release());
}

void ReportClipboard::copyReport(const QImage& picture) const {
    const grid::Selection nothing(scene_.report.grid());  // so everything is taken
    auto data = std::make_unique<QMimeData>();
    data->setText(desktop::qt(actions::copyText(scene_.report.grid(), nothing, scene_.report.options().region)));
    data->setImageData(picture);
    QGuiApplication::clipboard()->setMimeData(data.release());
}

void ReportClipboard::cut(const QImage& picture) const {
    copy(picture);
    // Taken before the change, since the removal works on these members.
    const std::vector<grid::MemberRef> members = scene_.page.selection().members();
    actions::change(scene_, grid::UndoText::CutCategories, [&](grid::Editor& edit) { return edit.remove(members); });
}

actions::ActionState ReportClipboard::canCut() const {
    return !actions::isExplorer(scene_) && !scene_.page.selection().isEmpty();
}

void ReportClipboard::paste() {
    isKnown_ = false;  // its names may mean something else by now
    // A reference to `content_`, which another call of content() may replace.
    const grid::Bundle& bundle = content();
    const auto where = landing(scene_, bundle);
    if (!where) return;
    actions::change(scene_, grid::UndoText::Paste, [&](grid::Editor& edit) {
        return edit.insert(where->place, bundle, where->how, grid::Editor::Take::Copy);
    });
}

actions::ActionState ReportClipboard::canPaste() {
    // In Explorer mode the clipboard is not even read.
    return !actions::isExplorer(scene_) && landing(scene_, content());
}

}  // namespace windows
