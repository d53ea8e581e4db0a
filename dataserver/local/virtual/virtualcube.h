// A cube made of member cubes: one for each period, say. To all that reads it, it is one cube with the rows of all
// members. Only two places know better: the record classes, which ask it for categories, texts and rights, and
// StoredCells, which asks it for totals.
//
// The cube file that is opened is the control cube; beside it lies the definition file (vcdfile.h) that names the
// members. Without one the control cube names them itself. Nothing is ever written to either.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "dataserver/local/virtual/membercells.h"
#include "dataserver/local/virtual/members.h"
#include "dataserver/local/virtual/unitedcategories.h"
#include "dataserver/local/virtual/vcdfile.h"

namespace local {

class VirtualCube {
  public:
    static bool isVirtual(const CubeConnection& cube);

    // Lets a new control cube name its members itself: the head of each, and its path as definition files have it.
    static constexpr char BetweenMembers = '|';  // so no path may have it
    static Result<> storeDefinition(CubeConnection& control,
                                    std::span<const std::pair<std::uint32_t, std::string>> members);

    VirtualCube(CubeConnection& cube, const Login& login)
        : cube_(cube), members(cube, login), categories(cube, members), cells(cube, members, categories) {}

    Result<> open();
    Result<> close() { return members.close(); }

    // The record classes' questions; they fail as those do.
    Result<CategoryRecord> category(std::uint32_t id);
    Result<std::string> texts(std::uint32_t object);
    Result<ClassSet> denied(std::uint32_t object);
    Result<ClassSet> filtered(std::uint32_t category);
    Result<AllocationRecord> allocation(std::uint32_t measure, std::uint32_t category);
    Result<ExchangeRateRecord> exchangeRate(std::uint32_t period, std::uint32_t currency);
    // The cubes' own doesn't hold for all periods that are below this one here.
    void removeExchangeRate(std::uint32_t period, std::uint32_t currency) {
        exchangeRates_[{currency, period}] = std::nullopt;
    }

  private:
    Result<VcdFile> definition();
    Result<VcdFile> storedDefinition(std::string_view folder);
    Result<std::uint32_t> findByName(std::uint32_t dimension, const std::string& name);
    Result<std::vector<Member>> membersOf(const VcdFile& file);
    Result<> addCategories(const VcdFile& file, bool heads);
    Result<std::uint32_t> addCategory(const VcdFile::Category& line, bool isHead);
    Result<> addCalculation(std::uint32_t id, const VcdFile::Category& line);
    Result<> addChildren(const VcdFile::Children& line);
    std::uint32_t timeDimension() const;
    std::uint32_t currentPeriod() const;

    Result<const KnownCategory*> categoryNamed(std::uint32_t object);
    // By measure or currency, and category. Nothing: no cube has a record.
    template <class Record>
    using Known = std::map<std::pair<std::uint32_t, std::uint32_t>, std::optional<Record>>;
    template <class Record, class Ask>
    Result<Record> ofAnyCube(Known<Record>& known, std::uint32_t object, std::uint32_t category, bool Member::*has,
                             Ask ask);

    CubeConnection& cube_;
    std::vector<std::uint32_t> added_;  // for each category of the definition file its id
    Known<AllocationRecord> allocations_;
    Known<ExchangeRateRecord> exchangeRates_;

  public:
    Members members;
    UnitedCategories categories;
    MemberCells cells;
};

}  // namespace local
