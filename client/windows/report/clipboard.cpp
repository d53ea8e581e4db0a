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
    if (place.position == grid::NoPosition)
        for (const grid::AxisId id : {grid::AxisId::Rows, grid::AxisId::Columns})
            if (grid.current(id).position != grid::NoPosition) place = grid.current(id);
    if (place.position == grid::NoPosition) place = {bundle.source, grid::NoPosition, 0};
    const grid::Inserts allowed = scene.report.grid().edit().allowed(place, bundle.categories);
    for (const grid::Insert how : {grid::Insert::After, grid::Insert::Replace})
        if (allowed.has(how)) return Landing{place, how};
    return {};
}

}  // namespace

ReportClipboard::ReportClipboard(const actions::Scene& scene) : scene_(scene) {
    connect(QGuiApplication::clipboard(), &QClipboard::dataChanged, this, [this] { isKnown_ = false; });
}

const grid::Bundle& ReportClipboard::content() {
    const QmdsConnection cube = scene_.report.cube().connection();
    const bool isSameCube = std::exchange(cube_, cube) == cube;
    if (std::exchange(isKnown_, true) && isSameCube) return content_;
    const QMimeData* data = QGuiApplication::clipboard()->mimeData();
    content_ = data ? unpacked(*data, scene_.report.grid()) : grid::Bundle();
    return content_;
}

void ReportClipboard::copy(const QImage& picture) const {
    const grid::Selection& selection = scene_.page.selection();
    std::unique_ptr<QMimeData> data = packed(scene_.report.grid().pack(selection.members()));
    data->setText(desktop::qt(actions::copyText(scene_.report.grid(), selection, scene_.report.options().region)));
    data->setImageData(picture);
    QGuiApplication::clipboard()->setMimeData(data.release());
}

void ReportClipboard::cut(const QImage& picture) const {
    copy(picture);
    const std::vector<grid::MemberRef> members = scene_.page.selection().members();
    actions::change(scene_, grid::UndoText::CutCategories, [&](grid::Editor& edit) { return edit.remove(members); });
}

actions::ActionState ReportClipboard::canCut() const {
    return !actions::isExplorer(scene_) && !scene_.page.selection().isEmpty();
}

void ReportClipboard::paste() {
    isKnown_ = false;  // its names may mean something else by now
    const grid::Bundle& bundle = content();
    const auto where = landing(scene_, bundle);
    if (!where) return;
    actions::change(scene_, grid::UndoText::Paste, [&](grid::Editor& edit) {
        return edit.insert(where->place, bundle, where->how, grid::Editor::Take::Copy);
    });
}

actions::ActionState ReportClipboard::canPaste() {
    return landing(scene_, content()).has_value();
}

}  // namespace windows
