// How reads give their answers.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

#include "dataserver/api/records.h"
#include "dataserver/local/context.h"
#include "dataserver/local/read/tree.h"

namespace local {

// Fills the caller's array as far as it goes, with an end of zeros when there is room, and tells the full number.
template <class Item>
void answerList(const std::vector<Item>& items, Item* array, std::uint16_t capacity, std::uint16_t* count) {
    constexpr std::size_t MostCounted = 65535;
    if (count) *count = static_cast<std::uint16_t>(std::min(items.size(), MostCounted));
    if (!array) return;
    std::copy_n(items.begin(), std::min<std::size_t>(capacity, items.size()), array);
    if (items.size() < capacity) array[items.size()] = Item{};
}

// Callers get the first fields of a stored record.
template <class Answer, class Record>
Answer startOf(const Record& record) {
    static_assert(sizeof(Answer) <= sizeof(Record) && std::is_trivially_copyable_v<Answer>);
    Answer answer;
    std::memcpy(&answer, &record, sizeof answer);
    return answer;
}

// Leaves out what the user classes in force or the class mask of the connection don't show.
Result<> keepShown(CubeConnection& cube, std::vector<std::uint32_t>& categories);
Result<> keepVisible(CubeConnection& cube, std::vector<std::uint32_t>& categories);
// Children or parents without those.
Result<std::vector<std::uint32_t>> shownRelatives(CubeConnection& cube, const CategoryRecord& category,
                                                  Direction direction, Link link);

// The record as readers get it: what only holds rows doesn't count as a child. Its links are those of the stored one.
Result<CategoryRecord> asShown(CubeConnection& cube, CategoryRecord category);
// Records that the user classes in force may see; others give NotVisible.
Result<CategoryRecord> visibleCategory(CubeConnection& cube, std::uint32_t id);
Result<QmdsDimension> visibleDimension(CubeConnection& cube, std::uint32_t id);

// The first dimension of this name; NameNotFound when there is none.
Result<std::uint32_t> findDimension(CubeConnection& cube, std::string_view name);

}  // namespace local
