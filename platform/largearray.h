// A vector that leaves new elements as the memory is: for large arrays that many threads fill, each its part. So the
// memory comes from the system on all cores, too.
#pragma once

#include <memory>
#include <type_traits>
#include <utility>
#include <vector>

namespace platform {

template <class T>
struct UnsetAllocator : std::allocator<T> {
    static_assert(std::is_trivially_copyable_v<T>);
    template <class U>
    struct rebind {
        using other = UnsetAllocator<U>;
    };
    template <class U, class... Arguments>
    void construct(U* element, Arguments&&... arguments) {
        if constexpr (sizeof...(Arguments) > 0)
            ::new (static_cast<void*>(element)) U(std::forward<Arguments>(arguments)...);
        else
            ::new (static_cast<void*>(element)) U;
    }
};
template <class T>
using LargeArray = std::vector<T, UnsetAllocator<T>>;

}  // namespace platform
