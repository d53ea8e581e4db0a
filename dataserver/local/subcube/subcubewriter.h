// Fills a new cube with what a plan takes over of its source. Nothing is copied that the commit makes anew for every
// cube: ancestors' rows, partitions, periods, derived rates.
#pragma once

#include <string>
#include <vector>

#include "dataserver/local/subcube/subcubeplan.h"

namespace local {

class SubcubeWriter {
  public:
    SubcubeWriter(CubeConnection& source, const SubcubePlan& plan, CubeConnection& target)
        : source_(source), plan_(plan), target_(target) {}

    // `description` may be empty.
    Result<> writeRecords(const std::string& path, const std::string& description);
    // Interrupted when the source's user says so.
    Result<> writeRows();

  private:
    Result<> writeDimensions();
    Result<> writeCategories(const SubcubePlan::Dimension& dimension, bool ofMeasures);
    Result<> writeLinks(const SubcubePlan::Dimension& dimension);
    Result<> writeMeasures();
    Result<> writeMeasure(const SubcubePlan::Measure& kept);
    Result<> writeClasses();
    Result<> writeCurrencies();
    Result<> writeCubeTexts(const std::string& path, const std::string& description);

    Result<> copyTexts(qmds::ObjectKind kind, std::uint32_t object, std::uint32_t flags);
    // `copy`: what has the object's place; 0: the object itself.
    Result<> denyAsInSource(qmds::ObjectKind kind, std::uint32_t object, std::uint32_t copy = 0);
    Result<> dropEmptyPartitions();

    // Calls an exported operation on the target.
    template <class... Parameters, class... Arguments>
    Result<> call(QmdsStatus (*operation)(void*, QmdsConnection, Parameters...), Arguments... arguments) {
        const QmdsStatus status = operation(&target_.context, target_.number, arguments...);
        return status == qmds::StatusOk ? Result<>() : tl::unexpected(target_.context.error);
    }

    CubeConnection& source_;
    const SubcubePlan& plan_;
    CubeConnection& target_;
    std::uint32_t steps_ = 0;  // after which the user was asked whether to go on
};

}  // namespace local
