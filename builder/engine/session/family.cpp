#include "builder/engine/session/family.h"

#include <algorithm>
#include <array>
#include <list>

#include "platform/result.h"
#include "platform/text/text.h"

namespace engine {
namespace {

struct Rows {
    std::list<Family> all;
    std::array<const Family*, ObjectTypes> byType{};
};
Rows& familyRows() {
    static Rows rows;
    return rows;
}
std::vector<ModelFormat>& formatRows() {
    static std::vector<ModelFormat> rows;
    return rows;
}

}  // namespace

FamilyRow::FamilyRow(Family family) {
    Rows& rows = familyRows();
    const auto place = std::ranges::upper_bound(rows.all, family.order, {}, &Family::order);
    const Family& row = *rows.all.insert(place, std::move(family));
    for (ObjectType type : row.types) rows.byType[static_cast<std::size_t>(type)] = &row;
}

const std::list<Family>& families() {
    return familyRows().all;
}

const Family& familyOf(Ref<Object> object) {
    static const Family None{};
    const Family* row = object ? familyRows().byType[static_cast<std::size_t>(object->type)] : nullptr;
    return row ? *row : None;
}

ModelFormatRow::ModelFormatRow(ModelFormat format) {
    formatRows().push_back(std::move(format));
}

const ModelFormat* modelFormat(std::string_view extension) {
    for (const ModelFormat& format : formatRows())
        if (platform::equalIgnoringCase(format.extension, extension)) return &format;
    return nullptr;
}

void tellLeaves(Ref<Object> object) {
    for (const Family& family : families())
        if (family.objectLeaves) family.objectLeaves(object);
}
Outcome tellLevelsChanged(Ref<Object> dimension) {
    for (const Family& family : families())
        if (family.levelsChanged) TRY(family.levelsChanged(dimension));
    return MessageId::None;
}

}  // namespace engine
