// How large the partitions of a Dimvault shall be: its estimated rows, the rows of one partition, and what share of all
// that is. Each follows from the others.
#pragma once

#include <cstdint>

namespace windows {

class PartitionSize {
  public:
    PartitionSize(std::uint32_t& rows, std::uint32_t& size) : rows_(rows), size_(size) {}

    int largestShare() const;  // in percent; large Dimvaults always have several partitions
    int share() const;
    void setShare(int percent);
    void limit();  // after the size was typed

  private:
    std::uint32_t& rows_;
    std::uint32_t& size_;
};

}  // namespace windows
