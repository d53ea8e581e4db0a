// The categories of a cube, and the index that finds them by code.
#pragma once

#include <cstdint>
#include <string_view>

#include "dataserver/local/errors.h"
#include "dataserver/local/records/recordcache.h"
#include "dataserver/local/records/storedrecords.h"

namespace local {

class CubeConnection;

// What kind of category this is, as lists of parents and children are filtered by it: 1 regular, 2 special, 4 others;
// calculated categories have a class of their own.
std::uint32_t classBits(const CategoryRecord& category);
// It only holds others, and shows their rows together. Known after a commit.
bool isSpecial(const CategoryRecord& category);
// Readers don't find it: it is there for the totals of what it hangs below. Such categories are hidden copies of
// themselves.
bool onlyHoldsRows(const CategoryRecord& category);
// Holds the rows of a removed category that had several parents, below all of these. Nobody finds it, not even who
// changes the cube.
bool isRemnant(std::uint32_t category);
inline constexpr std::uint32_t FirstRemnant = 0xB0000000, LastRemnant = 0xBFFFFFFF;

class Categories {
  public:
    explicit Categories(CubeConnection& cube) : cube_(cube) {}

    // NotFound at Category when there is none; all that take an id fail so.
    Result<CategoryRecord> get(std::uint32_t id);
    Result<> update(const CategoryRecord& category);
    // AlreadyPresent at Object when there is one. A placeholder, made for a link that came first, gives its links over.
    Result<> insert(CategoryRecord category);
    // The record alone; links, texts and codes are the caller's.
    Result<> remove(std::uint32_t id);

    // By its exact code.
    Result<std::uint32_t> find(std::uint32_t dimension, std::string_view code);
    Result<> insertCode(std::uint32_t dimension, std::string_view code, std::uint32_t category);
    Result<> removeCode(std::uint32_t dimension, std::string_view code, std::uint32_t category);

  private:
    Result<> put(const CategoryRecord& category, RecordCache::Origin origin);
    Result<CategoryCodeRecord> codeAt(std::uint32_t place);

    CubeConnection& cube_;
};

}  // namespace local
