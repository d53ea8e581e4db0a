// A fixed row of bits that tells how many are set before a place, and where the n-th one is: how an axis counts what it
// shows. Takes an eighth of a byte for each bit and a little more.
#pragma once

#include <algorithm>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace grid {

class RankedBits {
  public:
    RankedBits() = default;
    // isSet(place) is asked once for each place, in order.
    template <class IsSet>
    RankedBits(std::size_t size, IsSet&& isSet) : size_(size), words_((size + WordBits - 1) / WordBits) {
        for (std::size_t place = 0; place < size; ++place)
            words_[place / WordBits] |= std::uint64_t{isSet(place) ? 1u : 0u} << place % WordBits;
        std::size_t count = 0;
        for (std::size_t word = 0; word < words_.size(); ++word) {
            if (word % RunWords == 0) counts_.push_back(static_cast<std::uint32_t>(count));
            count += std::popcount(words_[word]);
        }
        count_ = count;
    }

    std::size_t size() const { return size_; }
    std::size_t count() const { return count_; }  // of set bits
    bool operator[](std::size_t place) const { return words_[place / WordBits] >> place % WordBits & 1; }

    // How many are set before a place; the size is a place, too.
    std::size_t before(std::size_t place) const {
        if (place >= size_) return count_;
        const std::size_t last = place / WordBits, run = last / RunWords;
        std::size_t count = counts_[run];
        for (std::size_t word = run * RunWords; word < last; ++word) count += std::popcount(words_[word]);
        return count + std::popcount(words_[last] & ((std::uint64_t{1} << place % WordBits) - 1));
    }

    // The place of a set bit; `number` is below count().
    std::size_t find(std::size_t number) const {
        const auto run = std::upper_bound(counts_.begin(), counts_.end(), number) - counts_.begin() - 1;
        std::size_t left = number - counts_[run], word = run * RunWords;
        for (std::size_t here; left >= (here = std::popcount(words_[word])); ++word) left -= here;
        std::uint64_t bits = words_[word];
        for (; left > 0; --left) bits &= bits - 1;
        return word * WordBits + std::countr_zero(bits);
    }

  private:
    static constexpr std::size_t WordBits = 64, RunWords = 8;

    std::size_t size_ = 0, count_ = 0;
    std::vector<std::uint64_t> words_;
    std::vector<std::uint32_t> counts_;  // of the bits before each run of 512
};

}  // namespace grid
