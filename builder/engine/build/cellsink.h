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
    // Takes pieces of many cells, one behind the other, as rows of what is left.
    virtual Outcome write(std::span<Records> cells, std::size_t recordSize, std::uint16_t height) {
        for (Records& piece : cells)
            for (std::size_t at = 0; at < piece.size(); at += recordSize)
                if (const Outcome error = write(&piece[at], height, 0); error != MessageId::None) return error;
        return MessageId::None;
    }
    // Waits until all rows have arrived. Nothing else may happen before: whoever is asked or told something then may
    // want the data server, too.
    virtual Outcome settle() { return MessageId::None; }
};

}  // namespace engine
