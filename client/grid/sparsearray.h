// An array over all 32-bit indexes that holds only the pages that somebody wrote to. Elsewhere it reads as T().
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

namespace grid {

template <class T>
class SparseArray {
  public:
    T operator[](std::uint32_t index) const {
        const std::size_t page = index / PageSize;
        return page < pages_.size() && pages_[page] ? (*pages_[page])[index % PageSize] : T();
    }
    T& edit(std::uint32_t index) {
        const std::size_t page = index / PageSize;
        if (page >= pages_.size()) pages_.resize(page + 1);
        if (!pages_[page]) pages_[page] = std::make_unique<Page>();
        return (*pages_[page])[index % PageSize];
    }

  private:
    static constexpr std::uint32_t PageSize = 1024;
    using Page = std::array<T, PageSize>;
    std::vector<std::unique_ptr<Page>> pages_;
};

}  // namespace grid
