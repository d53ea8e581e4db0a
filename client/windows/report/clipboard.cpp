#include "client/windows/report/clipboard.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QImage>
#include <QMimeData>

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

grid::Bundle onClipboard(const actions::Scene& scene) {
    const QMimeData* data = QGuiApplication::clipboard()->mimeData();
    return data ? unpacked(*data, scene.report.grid()) : grid::Bundle();
}

}  // namespace

void copy(const actions::Scene& scene, const QImage& picture) {
    const grid::Selection& selection = scene.page.selection();
    std::unique_ptr<QMimeData> data = packed(scene.report.grid().pack(selection.members()));
    data->setText(desktop::qt(actions::copyText(scene.report.grid(), selection, scene.report.options().region)));
    data->setImageData(picture);
    QGuiApplication::clipboard()->setMimeData(data.release());
}

void cut(const actions::Scene& scene, const QImage& picture) {
    copy(scene, picture);
    const std::vector<grid::MemberRef> members = scene.page.selection().members();
    actions::change(scene, grid::UndoText::CutCategories, [&](grid::Editor& edit) { return edit.remove(members); });
}

actions::ActionState canCut(const actions::Scene& scene) {
    return !actions::isExplorer(scene) && !scene.page.selection().isEmpty();
}

void paste(const actions::Scene& scene) {
    const grid::Bundle bundle = onClipboard(scene);
    const auto where = landing(scene, bundle);
    if (!where) return;
    actions::change(scene, grid::UndoText::Paste, [&](grid::Editor& edit) {
        return edit.insert(where->place, bundle, where->how, grid::Editor::Take::Copy);
    });
}

actions::ActionState canPaste(const actions::Scene& scene) {
    return landing(scene, onClipboard(scene)).has_value();
}

}  // namespace windows
