#include "builder/engine/dimension/timedimension.h"

#include "builder/engine/dimension/treeedit.h"

namespace engine {

MessageId setRelativeTimesLater(Ref<Dimension> dimension) {
    constexpr int TimesRank = 20;  // when all children are in their order
    return ChangeScope::later(TimesRank, "relative times", dimension->id, [dimension] {
        return isA<Dimension>(dimension.number) ? DimensionSetRelativeTimes(dimension) : MessageId::None;
    });
}

MessageId DimensionSetRelativeTimes(Ref<Dimension> dimension) {
    noteChanged(dimension);
    return MessageId::None;
}

void relabelDates(Ref<Level> level) {
    edit(level).refreshPending[static_cast<std::size_t>(AssociationRole::Label)] = true;
}

}  // namespace engine
