// A set of ids. Cubes number their categories closely, so one word of bits serves 64 neighbours.
#pragma once

#include <cstdint>
#include <vector>

namespace qmds {

class IdSet {
  public:
    // True when the id is new.
    bool insert(std::uint32_t id) {
        std::uint64_t& bits = wordOf(id / WordBits);
        const std::uint64_t bit = std::uint64_t{1} << id % WordBits;
        const bool isNew = (bits & bit) == 0;
        bits |= bit;
        return isNew;
    }
    bool contains(std::uint32_t id) const {
        const Word& word = words_[find(id / WordBits)];
        return word.used && (word.bits >> id % WordBits & 1) != 0;
    }

  private:
    static constexpr std::uint32_t WordBits = 64;
    struct Word {
        std::uint64_t bits = 0;
        std::uint32_t number = 0;
        bool used = false;
    };

    // The word's place, or the free one where it belongs.
    std::size_t find(std::uint32_t number) const {
        std::size_t place = number * std::uint64_t{0x9E3779B97F4A7C15} >> shift_;
        while (words_[place].used && words_[place].number != number) place = (place + 1) % words_.size();
        return place;
    }
    std::uint64_t& wordOf(std::uint32_t number) {
        std::size_t place = find(number);
        if (!words_[place].used) {
            if (++count_ * 2 > words_.size()) {
                grow();
                place = find(number);
            }
            words_[place] = {0, number, true};
        }
        return words_[place].bits;
    }
    void grow() {
        std::vector<Word> before(words_.size() * 2);
        before.swap(words_);
        --shift_;
        for (const Word& word : before)
            if (word.used) words_[find(word.number)] = word;
    }

    std::vector<Word> words_ = std::vector<Word>(16);
    int shift_ = 60;  // leaves as many bits of a hash as the table has places
    std::size_t count_ = 0;
};

}  // namespace qmds
