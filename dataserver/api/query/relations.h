// How two categories lie to each other. Answers are kept, since crosstabs ask for the same pairs again and again.
#pragma once

#include <array>

#include "dataserver/api/process.h"
#include "dataserver/api/query/result.h"

namespace qmds::api {

enum class Relation : std::uint16_t {
    None = 0,
    Same = 1,
    Above = 2,  // the first is an ancestor of the second, over links of any kind
    Below = 4,
    Unrelated = 8,
};

class Relations : public ConnectionState {
  public:
    static constexpr Feature feature = Feature::Relations;
    explicit Relations(Connection& connection) : connection_(connection) {}

    Result<Relation> of(QmdsId first, QmdsId second);

  private:
    static constexpr std::uint32_t SlotCount = 2047;
    static constexpr int MostProbes = 5;

    struct Slot {
        QmdsId lower = 0, higher = 0;
        Relation relation = Relation::None;  // as seen from the lower id; None: the slot is free
    };

    Slot& slotFor(QmdsId lower, QmdsId higher);
    Result<Relation> find(QmdsId first, QmdsId second) const;

    Connection& connection_;
    std::array<Slot, SlotCount> slots_;
};

}  // namespace qmds::api
