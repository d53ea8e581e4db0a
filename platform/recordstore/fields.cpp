/*
 * Keeps the registered record types in one list for the whole process, in which a type's id is its
 * position plus 2.
 */
#include "platform/recordstore/fields.h"

#include <deque>

#include "platform/recordstore/enginefailure.h"

namespace recordstore {
namespace {

// Ids 0 and 1 stand for no type and for texts.
constexpr TypeId FirstId = 2;

// A deque leaves its elements in place when it grows at the end, so pointers from recordType stay
// good while further types are added.
std::deque<RecordType>& types() {
    static std::deque<RecordType> all;
    return all;
}

}  // namespace

const RecordType* recordType(TypeId id) {
    if (id < FirstId || id >= FirstId + types().size()) return nullptr;
    return &types()[id - FirstId];
}

TypeId detail::addType(std::string_view name, TypeId base, std::uint32_t size, std::vector<Field> fields,
                       std::vector<std::string_view> formerFields) {
    const auto id = static_cast<TypeId>(FirstId + types().size());
    types().push_back({id, base, std::string(name), size, std::move(fields), std::move(formerFields)});
    return id;
}

}  // namespace recordstore
