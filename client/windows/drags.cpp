#include "client/windows/drags.h"

#include <QCoreApplication>
#include <QMimeData>

#include "client/grid/grid.h"

namespace windows {
namespace {

constexpr char Format[] = "Quellmark 6 Nested Categories";

constexpr char SubsetFormat[] = "Quellmark 6.0 query clipboard format.";

// Tells reports apart, also those of other processes.
QByteArray nameOf(const grid::Grid& grid) {
    return QByteArray::number(QCoreApplication::applicationPid()) + ' ' +
           QByteArray::number(reinterpret_cast<quintptr>(&grid)) + ' ';
}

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

std::unique_ptr<QMimeData> packedSubset(int key, const grid::Grid& grid) {
    auto data = std::make_unique<QMimeData>();
    data->setData(SubsetFormat, nameOf(grid) + QByteArray::number(key));
    return data;
}

std::optional<int> unpackedSubset(const QMimeData& data, const grid::Grid& grid) {
    const QByteArray text = data.data(SubsetFormat), name = nameOf(grid);
    if (!text.startsWith(name) || grid.mode() == grid::Mode::Explorer) return {};
    return text.mid(name.size()).toInt();
}

}  // namespace windows
