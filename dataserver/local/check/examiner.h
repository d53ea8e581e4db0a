// Checks an open cube against the rules that the driver relies on, and writes a line for each violation. It mends
// nothing. Each category is examined once, however many links lead to it, so a damaged cube's walk ends, too.
#pragma once

#include <cstdint>
#include <unordered_set>
#include <vector>

#include "dataserver/local/check/blockcheck.h"
#include "dataserver/local/check/report.h"
#include "dataserver/local/errors.h"
#include "dataserver/local/records/storedrecords.h"

namespace local {

class CubeConnection;

enum class Examination : std::uint16_t {
    Categories = 1,       // the category and all below it
    CategoryBitmaps = 2,  // its bitmaps only
    CategoriesAndBitmaps = 3,
    MeasureBitmaps = 4,
};

class Examiner {
  public:
    Examiner(CubeConnection& cube, DiagnosticLog& log) : cube_(cube), log_(log) {}

    // What is wrong goes to the log; a record that can't be read is a failure, given when all else was examined.
    Result<> examine(std::uint32_t id, Examination what, bool throughAlternateLink = false);

  private:
    struct List;
    struct Visit {
        std::uint32_t id;
        bool throughAlternateLink;
        bool isLeft;  // all below it was examined
    };

    // What the blocks of a measure's first value plane tell.
    struct ValuePlanes {
        int planes = 0;
        bool negative = false;
    };

    Result<> walk(std::uint32_t id, Examination what, bool throughAlternateLink);
    // Adds the children to `open`.
    void checkCategory(const CategoryRecord& category, std::vector<Visit>& open);
    void checkCode(const CategoryRecord& category, Report& report);
    void checkFlags(const CategoryRecord& category, Report& report);
    void checkPeriods(const CategoryRecord& category, Report& report);
    void checkPartition(const CategoryRecord& category, Report& report);
    void checkLinkFlags(const CategoryRecord& category, Report& report);
    // Gives the links that could be read.
    std::vector<LinkRecord> checkList(const CategoryRecord& category, const List& list, Report& report);

    Result<> checkCategoryBitmaps(const CategoryRecord& category);
    Result<> checkMeasureBitmaps(std::uint32_t measure);
    Result<ValuePlanes> checkBlocks(const BitmapKey& first, std::uint32_t rows, BitmapOwner owner, bool isRoot);

    bool isMeasure(const CategoryRecord& category) const;
    bool exists(std::uint32_t category);

    CubeConnection& cube_;
    DiagnosticLog& log_;
    std::unordered_set<std::uint32_t> examined_, path_;
};

}  // namespace local
