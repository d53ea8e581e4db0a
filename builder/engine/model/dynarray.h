// Lists of handles for callers that work with such functions. Everything else uses std::vector.
#pragma once

#include <cstdint>
#include <vector>

namespace engine {

struct DynArray {
    std::size_t step = 10;  // room for the first values
    std::vector<std::uint32_t> items;
};

DynArray* DynArray_Create(int step);
void DynArray_Destroy(DynArray* array);
// Gives the new count. An index past the end adds at the end.
std::size_t DynArray_AddAt(DynArray* array, std::uint32_t value, std::size_t index);
void DynArray_RemoveAt(DynArray* array, std::size_t index);
void DynArray_RemoveAll(DynArray* array);
int DynArray_Index(const DynArray* array, std::uint32_t value);  // -1 when it isn't there
DynArray* DynArray_ShallowCopy(const DynArray* array);

}  // namespace engine
