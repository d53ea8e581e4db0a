// Sorts many things by numbers that tell their order, on all cores. Equal ones keep their order.
//
//     std::vector<std::uint32_t> order = ...;  // places in `rows`
//     KeySort().sort(order, 20, [&](std::span<const std::uint32_t> places, std::uint64_t* keys) {
//         for (const std::uint32_t place : places) *keys++ = rows[place].price;
//     });
//
// Keys that need more bits than there are come in several sorts, the least important part first. Whoever sorts often
// keeps the object, for its memory.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <vector>

namespace platform {

class KeySort {
  public:
    // How many bits the keys of so many places may have.
    static unsigned mostBits(std::size_t count);

    // Writes the keys of some places. Called for all of them, by several threads at once.
    using KeysOf = std::function<void(std::span<const std::uint32_t> places, std::uint64_t* keys)>;

    void sort(std::vector<std::uint32_t>& order, unsigned keyBits, const KeysOf& keysOf);

  private:
    std::unique_ptr<std::uint64_t[]> keyed_, sorted_;
    std::size_t room_ = 0;
    std::vector<std::uint32_t> before_;
};

}  // namespace platform
