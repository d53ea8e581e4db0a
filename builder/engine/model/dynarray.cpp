#include "builder/engine/model/dynarray.h"

#include <algorithm>

namespace engine {
DynArray* DynArray_Create(int step) {
    return new DynArray{step <= 0 ? std::size_t{10} : static_cast<std::size_t>(step), {}};
}
void DynArray_Destroy(DynArray* array) {
    delete array;
}

std::size_t DynArray_AddAt(DynArray* array, std::uint32_t value, std::size_t index) {
    auto& items = array->items;
    if (items.empty()) items.reserve(array->step);
    items.insert(items.begin() + static_cast<std::ptrdiff_t>(std::min(index, items.size())), value);
    return items.size();
}
void DynArray_RemoveAt(DynArray* array, std::size_t index) {
    if (index >= array->items.size()) return;
    array->items.erase(array->items.begin() + static_cast<std::ptrdiff_t>(index));
    if (array->items.empty()) DynArray_RemoveAll(array);
}
void DynArray_RemoveAll(DynArray* array) {
    std::vector<std::uint32_t>().swap(array->items);
}
int DynArray_Index(const DynArray* array, std::uint32_t value) {
    const auto found = std::ranges::find(array->items, value);
    return found == array->items.end() ? -1 : static_cast<int>(found - array->items.begin());
}
DynArray* DynArray_ShallowCopy(const DynArray* array) {
    return new DynArray(*array);
}

}  // namespace engine
