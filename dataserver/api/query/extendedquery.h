// A category set with everything that its asker wants to know of the members, in one answer.
#pragma once

#include "dataserver/api/query/setprogram.h"

namespace qmds::api {

class ExtendedQuery {
  public:
    // options: SetOption and QueryOption bits. measures: a list that ends with 0, or null.
    ExtendedQuery(QueryRun& run, std::uint32_t options, const QmdsId* measures);

    // On failure `result` owns nothing.
    Result<> run(const std::uint8_t* program, QmdsQueryExResult& result);

  private:
    Result<> fill(std::span<const std::uint8_t> program, QmdsQueryExResult& result);
    Result<> addRecords(const CategorySet& set, void**& extra);
    Result<> addMeasures(const CategorySet& set, QmdsQueryExResult& result);
    Result<> addTexts(const CategorySet& set, QmdsQueryExResult& result);
    bool wants(std::uint32_t option) const { return (options_ & option) != 0; }

    QueryRun& run_;
    std::uint32_t options_;
    std::vector<QmdsId> measures_;
    bool hasMeasures_;
};

// Puts records and texts into the object cache, so that the asker's next reads don't reach the driver.
void keepResult(Connection& connection, std::uint32_t options, const QmdsQueryExResult& result);

// Where each extended query with measures leaves its set.
inline constexpr std::uint8_t LastQuerySet = 255;

}  // namespace qmds::api
