// Large values that never change, such as pictures. A step back holds them beside its text, which only names them by
// number; so fifty steps of a report with one photo cost one photo.
#pragma once

#include <algorithm>
#include <memory>
#include <vector>

namespace report {

class StepValues {
  public:
    // Its number; the same for one that is there already.
    int add(std::shared_ptr<const void> value) {
        const auto found = std::ranges::find(values_, value);
        const int number = static_cast<int>(found - values_.begin());
        if (found == values_.end()) values_.push_back(std::move(value));
        return number;
    }
    // Null when there is none. Its type is that with which it was added.
    template <class Value>
    std::shared_ptr<const Value> at(int number) const {
        const bool isThere = number >= 0 && number < static_cast<int>(values_.size());
        return isThere ? std::static_pointer_cast<const Value>(values_[number]) : nullptr;
    }
    bool operator==(const StepValues&) const = default;

  private:
    std::vector<std::shared_ptr<const void>> values_;
};

}  // namespace report
