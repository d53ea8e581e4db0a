// Values by number, equal ones once unless somebody wants another one. A number never changes its meaning by itself and
// is never given again, so reports, members and undo texts can rely on it.
#pragma once

#include <algorithm>
#include <cstdint>
#include <map>

namespace formats {

template <class Value>
class NumberedTable {
  public:
    std::uint32_t add(const Value& value) {
        const auto known = numbers_.find(value);
        return known != numbers_.end() ? known->second : addNew(value);
    }
    // With a number above all others, whether the value is there or not.
    std::uint32_t addNew(const Value& value) {
        const std::uint32_t number = next_;
        put(number, value);
        return number;
    }
    // Null: nothing has this number.
    const Value* find(std::uint32_t number) const {
        const auto found = values_.find(number);
        return found == values_.end() ? nullptr : &found->second;
    }
    // For what files tell, and for a value that changes for all who use it.
    void put(std::uint32_t number, const Value& value) {
        remove(number);
        values_.emplace(number, value);
        numbers_.try_emplace(value, number);
        next_ = std::max(next_, number + 1);
    }
    void remove(std::uint32_t number) {
        const auto found = values_.find(number);
        if (found == values_.end()) return;
        const auto known = numbers_.find(found->second);
        if (known != numbers_.end() && known->second == number) numbers_.erase(known);
        values_.erase(found);
    }

    // Numbers behind the last value are free again: for a table that was just read, as nobody has seen them.
    void freeLastNumbers() { next_ = values_.empty() ? 0 : values_.rbegin()->first + 1; }

    // Pairs of number and value.
    auto begin() const { return values_.begin(); }
    auto end() const { return values_.end(); }

  private:
    std::map<std::uint32_t, Value> values_;
    std::map<Value, std::uint32_t> numbers_;
    std::uint32_t next_ = 0;
};

}  // namespace formats
