// What has been read of a cube's categories: a fixed number of places, and a category's place follows from its id. A
// newcomer takes the place of whoever was there before. Nothing is counted or trimmed; what callers get are copies, or
// lists that they share.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <vector>

#include "client/cube/connection.h"
#include "client/cube/entities.h"
#include "dataserver/util/value.h"

namespace cube {

enum class Direction : std::uint8_t { Down, Up };

class CategoryCache {
  public:
    static constexpr std::size_t PlaceCount = 1 << 14;

    explicit CategoryCache(const Connection& connection) : connection_(connection) {}

    // All zeros when the cube has no such category, or doesn't show it.
    const QmdsCategory& record(QmdsId id);
    Categories::Ids relatives(QmdsId id, Direction direction, Link link);
    // Of any object; empty when it has none. Good until the next call. Who reads a great many leaves the places to
    // others.
    enum class Keep : bool { No, Yes };
    std::string_view text(QmdsId id, qmds::TextKind kind, Keep keep = Keep::Yes);
    // Records and texts of many categories in one query. textOptions: bits of qmds::QueryOption.
    void fetch(std::span<const QmdsId> ids, std::uint32_t textOptions);
    void clear();

  private:
    // Texts stand one behind the other: kind, length in two bytes, bytes. The room is kept for the next category.
    struct Place {
        QmdsId id = 0;
        bool hasRecord = false;         // asked for; all zeros when there is none
        std::uint8_t hasRelatives = 0;  // bits by direction and link
        QmdsCategory record{};
        std::array<Categories::Ids, 4> relatives;
        std::string texts;
    };
    static constexpr std::size_t UsualList = 128;
    static constexpr std::size_t RoomKept = 256;  // for texts; more is given back

    Place& place(QmdsId id) {
        Place& place = places_[id % PlaceCount];
        if (place.id != id) [[unlikely]]
            take(place, id);
        return place;
    }
    static void take(Place& place, QmdsId id);
    Categories::Ids readRelatives(QmdsId id, Direction direction, Link link);

    std::uint16_t readText(QmdsId id, std::uint16_t kind);

    const Connection& connection_;
    std::vector<Place> places_ = std::vector<Place>(PlaceCount);
    std::vector<QmdsId> ids_ = std::vector<QmdsId>(UsualList);
    std::string buffer_;
};

}  // namespace cube
