#include <algorithm>
#include <atomic>
#include <cstring>

#include "platform/recordstore/storedata.h"
#include "platform/threads/workpool.h"

// A file with right checksums may still hold records that no program wrote. Everything that reads records relies on
// what is checked here.

namespace recordstore {
namespace {

constexpr std::size_t PagesPerPiece = 256;

template <class Value>
Value valueAt(const std::byte* place) {
    Value value;
    std::memcpy(&value, place, sizeof value);
    return value;
}

bool isOf(StoreData& store, Number number, TypeId type) {
    return store.isLive(number) && std::ranges::count(store.pageOf(number).lineage, type) != 0;
}

// A member of a list has two neighbours, which have it for theirs. So every list comes back to where it began.
bool isLinked(StoreData& store, Number number, const Field& field) {
    const auto neighbour = [&](Number of, bool previous) {
        return valueAt<Number>(store.recordOf(of) + field.offset + (previous ? field.size : 0));
    };
    const Number next = neighbour(number, false), previous = neighbour(number, true);
    if (next == 0 || previous == 0) return next == previous;
    return isOf(store, next, *field.target) && isOf(store, previous, *field.target) &&
           neighbour(next, true) == number && neighbour(previous, false) == number;
}

bool isSound(StoreData& store, Number number, const Field& field) {
    if (field.isPlace) return isLinked(store, number, field);
    for (std::uint32_t i = 0; i < field.count; ++i) {
        const std::byte* place = store.recordOf(number) + field.offset + i * field.size;
        switch (field.kind) {
            case FieldKind::Unsigned: {
                std::uint64_t value = 0;
                std::memcpy(&value, place, field.size);
                if (value > field.highest) return false;
                break;
            }
            case FieldKind::Reference:
            case FieldKind::Text:
            case FieldKind::Tag: {
                const auto to = valueAt<Number>(place);
                if (to != 0 && !isOf(store, to, field.target ? *field.target : TextType)) return false;
                break;
            }
            default:
                break;
        }
    }
    return true;
}

}  // namespace

std::string faultOf(StoreData& store) {
    std::atomic<Number> worst{~Number{0}};
    const auto check = [&](std::size_t piece, unsigned) {
        const std::size_t end = std::min((piece + 1) * PagesPerPiece, store.pages.size());
        for (std::size_t index = piece * PagesPerPiece; index < end; ++index) {
            const Page& page = store.pages[index];
            const RecordType* type = recordType(typeOf(page));
            for (Number slot = 0; type && slot < page.capacity; ++slot) {
                const auto number = static_cast<Number>(index << detail::SlotBits | slot);
                const auto sound = [&](const Field& field) { return isSound(store, number, field); };
                if (!page.isLive(slot) || std::ranges::all_of(type->fields, sound)) continue;
                for (Number known = worst; number < known && !worst.compare_exchange_weak(known, number);) {
                }
            }
        }
    };
    platform::WorkPool::shared().run((store.pages.size() + PagesPerPiece - 1) / PagesPerPiece, check);
    if (worst == ~Number{0}) return {};
    const RecordType& type = *recordType(typeOf(store.pageOf(worst)));
    const auto bad = std::ranges::find_if(type.fields, [&](const Field& f) { return !isSound(store, worst, f); });
    return type.name + " " + std::to_string(worst) + ", " + std::string(bad->name);
}

}  // namespace recordstore
