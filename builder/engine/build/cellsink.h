// Where the cells of a cube go: into the cube itself, or into files for the bulk loader.
#pragma once

#include "builder/engine/build/workset.h"
#include "dataserver/api/records.h"

namespace engine {

class CellSink {
  public:
    virtual ~CellSink() = default;

    // Whether cells can come divided into partitions.
    virtual bool takesPartitions() const = 0;
    // Takes a record as a row of the partition below `head`; 0: the one of what is left. `height` tells how often its
    // rows were summed up. Each partition comes in one stretch, those of height 0 first.
    virtual Outcome write(std::byte* record, std::uint16_t height, QmdsId head) = 0;
    // Waits until all rows have arrived. Nothing else may happen before: whoever is asked or told something then may
    // want the data server, too.
    virtual Outcome settle() { return MessageId::None; }
};

}  // namespace engine
