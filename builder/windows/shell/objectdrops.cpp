/*
 * Tells whether a dragged object may be dropped on another, and carries the drop out. Both public
 * functions choose by the target's type in the same order: cube, measure or model, source, column.
 * carryOutDrop() doesn't check the pair again and relies on finding the target's position, so
 * takesDrop() has to have accepted the same pair before.
 */
#include "builder/windows/shell/objectdrops.h"

#include <algorithm>

#include "builder/document/objectlists.h"
#include "builder/modelaccess/edit.h"

namespace windows {
namespace {

// ---- Cubes: they change places with their like, and take user classes.

bool cubeTakes(const LwCube& target, const LwObject& dragged) {
    if (const auto cube = dragged.as<LwCube>()) return cube != target && cube.group() == target.group();
    const auto user = dragged.as<LwUserClass>();
    // A group takes user classes only if it is partitioned by time, while a cube within a group
    // takes them only if it isn't.
    if (!user || (target.isGroup() && !target.isPartitionedByTime()) ||
        (target.group() && target.isPartitionedByTime()))
        return false;
    return !target.users().position(user);
}

LwObject dropOnCube(const LwModel& model, const LwCube& target, const LwObject& dragged) {
    if (const auto user = dragged.as<LwUserClass>()) {
        Edit<LwCube> edit(target);
        edit->users.push_back(user);
        return edit.update();
    }
    const LwCube group = target.group();
    // The position counts within the list that both cubes share: the group's, or the model's for
    // cubes outside groups.
    dragged.moveTo(*(group ? group.cubes() : model.cubes()).position(target));
    return dragged;
}

// ---- Measures: columns become measures; folders take others in.

LwMeasure folderOf(const LwMeasure& measure) {
    // The edit serves for reading only, here and in isFolder(); update() is not called.
    return Edit<LwMeasure>(measure)->parent;
}
bool isFolder(const LwMeasure& measure) {
    return Edit<LwMeasure>(measure)->folder;
}
bool isMeasure(const LwColumn& column) {
    return std::ranges::any_of(column.users(), [](const ColumnUser& user) { return user.use == ColumnUse::Measure; });
}

bool measuresTake(const LwMeasure& target, const LwObject& dragged) {
    if (const auto column = dragged.as<LwColumn>()) return !isMeasure(column);
    const auto measure = dragged.as<LwMeasure>();
    if (!measure || measure == target) return false;
    // Where the measure would land; empty is the top level. Take A and B in folder F, and C
    // outside: A on B stays in F and C on A moves into it, both allowed. F on A would put F into
    // itself, and A on F would change nothing, so both are refused.
    const LwMeasure folder = !target || isFolder(target) ? target : folderOf(target);
    if (folder == measure) return false;
    const bool moves = folder != folderOf(measure);
    if (target && isFolder(target) && !moves) return false;
    return !moves || !folder || measure.measures().empty();  // folders don't lie in folders
}

LwObject dropOnMeasure(const LwModel& model, const LwMeasure& target, const LwObject& dragged) {
    const bool intoFolder = target && isFolder(target);
    const LwMeasure folder = intoFolder ? target : target ? folderOf(target) : LwMeasure();
    const auto place = target && !intoFolder ? *model.measures().position(target) : document::Last;
    if (const auto column = dragged.as<LwColumn>()) return document::makeMeasure(model, column, place, folder);
    const LwMeasure measure(dragged);
    const bool comes = folderOf(measure) != folder;
    measure.moveToFolder(folder);
    // C dropped on A has joined F by now and goes before A. A dropped on B keeps its folder and
    // moves to B's place, noted above. Without a target the place is Last, and a drop on a folder
    // chooses none.
    if (comes && target && !intoFolder)
        measure.moveBefore(target);
    else if (!intoFolder)
        measure.moveTo(place);
    return measure;
}

// ---- Sources and their columns change places within their lists. Queries keep the order of their package.

bool sourceTakes(const LwDataSource& target, const LwObject& dragged) {
    // A column dropped on its own source goes to the front, so the first one is refused. The
    // source is compared before, so columns()[0] exists.
    if (const auto column = dragged.as<LwColumn>()) return column.source() == target && target.columns()[0] != column;
    const auto source = dragged.as<LwDataSource>();
    return source && source != target && !source.package() && !target.package();
}

LwObject dropOnSource(const LwModel& model, const LwDataSource& target, const LwObject& dragged) {
    dragged.moveTo(dragged.as<LwColumn>() ? 0 : *model.sources().position(target));
    return dragged;
}

}  // namespace

bool takesDrop(const LwObject& target, const LwObject& dragged) {
    if (!dragged.exists()) return false;
    if (const auto cube = target.as<LwCube>()) return cubeTakes(cube, dragged);
    // A model gives an empty measure here, which stands for the top level.
    if (target.as<LwMeasure>() || target.as<LwModel>()) return measuresTake(target.as<LwMeasure>(), dragged);
    if (const auto source = target.as<LwDataSource>()) return sourceTakes(source, dragged);
    const auto column = target.as<LwColumn>(), moved = dragged.as<LwColumn>();
    return column && moved && column != moved && column.source() == moved.source();
}

LwObject carryOutDrop(const LwModel& model, const LwObject& target, const LwObject& dragged) {
    if (const auto cube = target.as<LwCube>()) return dropOnCube(model, cube, dragged);
    if (target.as<LwMeasure>() || target.as<LwModel>()) return dropOnMeasure(model, target.as<LwMeasure>(), dragged);
    if (const auto source = target.as<LwDataSource>()) return dropOnSource(model, source, dragged);
    // After takesDrop() only two columns of one source are left, and the dragged one moves to the
    // target's index.
    const LwColumn column(target);
    dragged.moveTo(*column.source().columns().position(column));
    return dragged;
}

}  // namespace windows
