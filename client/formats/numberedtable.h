// Values by number, equal ones once. A number never changes its meaning by itself and is never given again, so reports,
// members and undo texts can rely on it.
#pragma once

#include <cstdint>
#include <map>

namespace formats {

template <class Value>
class NumberedTable {
  public:
    std::uint32_t add(const Value& value) {
        const auto known = numbers_.find(value);
        if (known != numbers_.end()) return known->second;
        const std::uint32_t number = values_.empty() ? 0 : values_.rbegin()->first + 1;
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
        const auto [place, isNew] = values_.try_emplace(number, value);
        if (!isNew) {
            if (const auto old = numbers_.find(place->second); old != numbers_.end() && old->second == number)
                numbers_.erase(old);
            place->second = value;
        }
        numbers_.try_emplace(value, number);
    }

    auto begin() const { return values_.begin(); }
    auto end() const { return values_.end(); }

  private:
    std::map<std::uint32_t, Value> values_;
    std::map<Value, std::uint32_t> numbers_;
};

}  // namespace formats
