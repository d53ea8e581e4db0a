// Small records that hang on categories: which user classes may not see an object, whose rows leave out those of a
// category, and where a measure's value comes from when it isn't stored.
#pragma once

#include <cstdint>
#include <vector>

#include "dataserver/local/errors.h"
#include "dataserver/local/records/storedrecords.h"

namespace local {

class CubeConnection;

// A set of user classes, by class number.
class ClassSet {
  public:
    ClassSet() = default;
    explicit ClassSet(std::vector<std::uint8_t> bits) : bits_(std::move(bits)) {}

    bool contains(std::uint16_t number) const {
        return number / 8u < bits_.size() && (bits_[number / 8u] & (0x80 >> number % 8)) != 0;
    }
    void set(std::uint16_t number, bool member);
    void add(const ClassSet& other);
    bool empty() const;
    const std::vector<std::uint8_t>& bits() const { return bits_; }

  private:
    std::vector<std::uint8_t> bits_;
};

class Rights {
  public:
    explicit Rights(CubeConnection& cube) : cube_(cube) {}

    // The classes that may not see the object; none when it has no record.
    Result<ClassSet> denied(std::uint32_t object);
    Result<> setDenied(std::uint32_t object, const ClassSet& classes);  // an empty set removes the record

    // The classes that leave out the category's rows.
    Result<ClassSet> filtered(std::uint32_t category);
    Result<> setFiltered(std::uint32_t category, const ClassSet& classes);
    // What classes leave out of a category, they leave out of another one, too.
    Result<> passFiltersOn(const CategoryRecord& category, std::uint32_t heir);
    // Owner of the bitmap of all rows that a class leaves out.
    static std::uint32_t filterOwner(std::uint16_t classNumber) { return 0xA0000000u + classNumber; }

    // NotFound when the measure has its own values at the category.
    Result<AllocationRecord> allocation(std::uint32_t measure, std::uint32_t category);
    Result<> setAllocation(const AllocationRecord& allocation);
    Result<> removeAllocation(std::uint32_t measure, std::uint32_t category);

  private:
    CubeConnection& cube_;
};

}  // namespace local
