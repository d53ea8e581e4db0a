#include "client/windows/drags.h"

#include <QMimeData>

#include "client/grid/grid.h"

namespace windows {
namespace {

constexpr char Format[] = "Quellmark 6 Nested Categories";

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

}  // namespace windows
