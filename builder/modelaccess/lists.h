// Which kinds of objects list which others. Only this library includes it.
#pragma once

#include <vector>

#include "builder/modelaccess/list.h"
#include "builder/modelaccess/record.h"

namespace modelaccess {

// One list of the engine. A cursor is the number of a record in it: of the member, or of the link to it.
struct ListRow {
    using Cursor = std::uint32_t;
    engine::ObjectType owner;  // None: the model
    ObjectType member;
    Which which;
    Cursor (*next)(engine::Ref<engine::Object> owner, Cursor place);  // the first for 0, 0 after the last
    engine::Ref<engine::Object> (*object)(Cursor place);
    // Where there is a faster way than to walk.
    std::size_t (*count)(engine::Ref<engine::Object> owner) = nullptr;
    Cursor (*find)(engine::Ref<engine::Object> owner, std::string_view name) = nullptr;
};

// Null where objects like this owner have no such list.
const ListRow* listOf(engine::Ref<engine::Object> owner, ObjectType member, Which which);

struct ListState {
    static constexpr std::size_t Interval = 64;

    LwObject owner;
    ObjectType member;
    Which which;
    std::uint64_t changes = 0;              // when the places were passed
    std::vector<ListRow::Cursor> places{};  // that of every 64th member, from the first

    // The member at a position, by way of the nearest place that is known.
    ListRow::Cursor seek(std::size_t position);
    // Remembers where a walk is.
    void passed(std::size_t position, ListRow::Cursor place);
};

// An owner that exists, with its list; null when it has none.
struct OpenList {
    engine::Ref<engine::Object> owner;
    const ListRow* row;
};
OpenList openList(const ListState& state);

}  // namespace modelaccess
