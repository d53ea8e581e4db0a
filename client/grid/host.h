// What the grid tells and asks the report's document. Each function has a body that answers for a grid on its own.
#pragma once

#include <cstdint>

#include <pugixml.hpp>

#include "client/grid/undotext.h"

namespace grid {

// What happened or is about to happen, as the report's views hear it. All other numbers are the views' own.
enum class Hint : std::int32_t {
    Anything = 0,
    PlaceMoves = 3,
    PlaceMoved = 4,
    RowMoved = 5,
    FollowColumn = 6,
    FollowRow = 7,
    Filtered = 9,  // another category on the dimension line
    MembersChanged = 10,
    MembersChangedToo = 11,
    MemberLeavesSelection = 12,
    LayersChanged = 13,
    SelectionCleared = 14,
    SelectionChanges = 16,
    SelectionChanged = 17,
    Drilled = 21,  // the current place shall be in sight
    ModeChanged = 28,
    ForgetAnchors = 29,
    RowsChange = 30,
    RowsChanged = 31,
};

// What some hints are about; the saved query of hints 255 to 269, for instance.
struct HintInfo {
    std::int32_t key = 0;
    std::int32_t second = 0;
    std::int32_t third = 0;
};

struct CategorySet;

class Host {
  public:
    virtual ~Host() = default;

    virtual void tell(Hint, const HintInfo& = {}) {}
    // A change is complete: time for a snapshot. Never called while a report is read or restored.
    virtual void changed(const UndoText&) {}
    // A change was broken off by a failure or by the user. The grid's own content is as before already; all else that
    // may have changed since the last snapshot goes back now.
    virtual void restore() {}
    // Whether a set may become plain categories; asks the user.
    virtual bool mayBreak(const CategorySet&) { return true; }
    // Whether the user pressed Escape since the change began.
    virtual bool cancelled() { return false; }
    // What the document and others keep in `ReportSettings`. They read it themselves, before the grid reads its
    // members.
    virtual void writeSettings(pugi::xml_node) {}
};

}  // namespace grid
