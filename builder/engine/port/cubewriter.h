// Writes a cube file through the data-server API. One cube is open at a time.
//
// A new cube is made in a folder of its own beside its target, and takes the target's place when it is whole and
// closed. Until then the old file stays as it is.
#pragma once

#include <string>

#include "builder/engine/port/cubeplan.h"
#include "dataserver/api/qmds.h"
#include "dataserver/util/value.h"

namespace engine {

class CubeWriter {
  public:
    explicit CubeWriter(CubePlan& plan) : plan_(plan) {}
    ~CubeWriter();
    CubeWriter(const CubeWriter&) = delete;
    CubeWriter& operator=(const CubeWriter&) = delete;

    // Makes the cube with all that it holds besides data.
    MessageId create(const std::string& path);
    // Writes a record as a row of a partition. Each partition comes in one stretch, those of pass 0 first.
    MessageId write(std::byte* record, std::uint16_t pass, QmdsId head);
    // Commits, closes and puts the file in its place. Without it the new cube is dropped.
    MessageId finish();

  private:
    MessageId failure() const;  // of the data server
    MessageId moveIntoPlace() const;

    CubePlan& plan_;
    QmdsConnection cube_ = 0;
    std::string path_, folder_, newPath_;
    std::vector<QmdsId> row_;
    std::vector<QmdsValue> values_;
    std::vector<std::vector<QmdsId>> ids_;  // by dimension and number of the category
};

}  // namespace engine
