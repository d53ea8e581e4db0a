// Blocks that a caller gets inside a result and gives back through qmdsDestroyAllocatedObject: they come from malloc,
// since caller and driver may use other allocators.
#pragma once

#include <cstdlib>
#include <cstring>
#include <new>
#include <string_view>

#include "dataserver/api/queries.h"

namespace qmds::api {

// Cleared room for `count` items; never null.
template <class Item>
Item* allocate(std::size_t count) {
    auto* block = static_cast<Item*>(std::calloc(count == 0 ? 1 : count, sizeof(Item)));
    if (block == nullptr) throw std::bad_alloc();
    return block;
}

template <class Item>
void release(Item*& block) {
    std::free(const_cast<std::remove_const_t<Item>*>(block));
    block = nullptr;
}

// Each frees what the record owns and clears it, so that a second call does nothing.
void releaseContents(QmdsCategorySet& set);
void releaseContents(QmdsQueryExResult& result);
void releaseContents(QmdsOpenInfo& info);
void releaseContents(QmdsFilterResult& result);
void releaseContents(QmdsClassUnion& classes);
void releaseContents(QmdsOpenInfoEx& info);
void releaseContents(std::uint8_t*& message);

}  // namespace qmds::api
