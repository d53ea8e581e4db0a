/*
 * Turns bundles of a grid and saved subsets into drag data and back, each under a format name of
 * its own. The readers look for their format first and give an empty result without it.
 * dropSubset() builds on unpackedSubset(): a subset of the same report is placed by its key at
 * once, while a foreign one is first taken over and then placed by the key it gets.
 */
#include "client/windows/drags.h"

#include <QMimeData>

#include "client/grid/grid.h"
#include "client/page/actions/subsets.h"
#include "client/report/report.h"

namespace windows {
namespace {

constexpr char Format[] = "Quellmark 6 Nested Categories";

constexpr char SubsetFormat[] = "Quellmark 6.0 query clipboard format.";

}  // namespace

std::unique_ptr<QMimeData> packed(const std::string& bundle) {
    auto data = std::make_unique<QMimeData>();
    data->setData(Format, QByteArray::fromStdString(bundle));
    return data;
}

grid::Bundle unpacked(const QMimeData& data, grid::Grid& grid) {
    if (!data.hasFormat(Format)) return {};
    return grid.unpack(data.data(Format).toStdString());
}

std::unique_ptr<QMimeData> packedSubset(int key, const report::Report& report) {
    auto data = std::make_unique<QMimeData>();
    const std::string text = actions::packSubset(report, static_cast<queries::Key>(key));
    data->setData(SubsetFormat, QByteArray::fromStdString(text));
    return data;
}

std::optional<int> unpackedSubset(const QMimeData& data, const report::Report& report) {
    if (!data.hasFormat(SubsetFormat) || report.grid().mode() == grid::Mode::Explorer) return {};
    const auto subset = actions::lookAtSubset(report, data.data(SubsetFormat).toStdString());
    if (!subset) return {};
    // The key of a foreign subset means nothing in this report, so the marker goes out in its
    // place.
    return subset->isFromHere ? int{subset->key} : ForeignSubset;
}

grid::Outcome dropSubset(const QMimeData& data, const actions::Scene& scene,
                         const std::function<grid::Outcome(int key)>& put) {
    const auto key = unpackedSubset(data, scene.report);
    if (!key) return grid::Outcome::Refused;
    if (*key != ForeignSubset) return put(*key);
    // Opened before the takeover, so that it covers both steps; done() is reached just when `put`
    // succeeds too.
    grid::Change change(scene.report.grid(), grid::UndoText::AddSubset);
    const auto taken = actions::unpackSubset(scene, data.data(SubsetFormat).toStdString());
    if (!taken) return grid::Outcome::Refused;
    const grid::Outcome outcome = put(*taken);
    if (outcome == grid::Outcome::Done) change.done();
    return outcome;
}

}  // namespace windows
