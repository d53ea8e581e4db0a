// Writes what a cube holds besides data: dimensions, levels, categories, measures and their texts.
#pragma once

#include <string_view>
#include <unordered_set>

#include "builder/engine/port/cubeplan.h"
#include "dataserver/api/qmds.h"
#include "dataserver/util/value.h"

namespace engine {

// Fixed ids in every cube; those of the model begin above.
enum CubeObjectId : QmdsId { CubeItself = 1, MeasureDimension = 2, AllMeasures = 4 };

class MetadataWriter {
  public:
    MetadataWriter(QmdsConnection cube, CubePlan& plan) : cube_(cube), plan_(plan) {}

    // False when the data server refuses something; it knows why.
    bool write();

  private:
    struct Member {
        Ref<Category> category, parent;
        bool alternate = false;  // its link
        bool known = false;      // it hangs below another parent, too
    };

    bool writeDimension(const CubePlan::DimensionPlan& dimension);
    bool writeLevels(Ref<Dimension> dimension);
    void collect(const CubePlan::DimensionPlan& dimension, Ref<Category> above, Ref<Category> parent, bool alternate);
    bool writeCategory(const Member& member);
    bool writeMeasures();
    bool writeText(qmds::ObjectKind kind, QmdsId id, qmds::TextKind text, std::string_view value);

    QmdsConnection cube_;
    CubePlan& plan_;
    std::vector<Member> members_;
    std::unordered_set<Number> written_;
};

}  // namespace engine
