/*
 * Searches a store for the lowest-numbered record that breaks the rules of its type, and describes
 * it in a text that is empty when all is well. A first pass over the live records checks their
 * fields one by one: ranges, references and list links. Only when it finds nothing does a second
 * one count how often each text is used and compare that with the text's own counter. Both passes
 * go through firstWrong, which spreads the pages over the shared work pool, so the store must not
 * change meanwhile.
 */
#include <algorithm>
#include <atomic>
#include <cstring>
#include <utility>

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

// Liveness comes first, because the number may be arbitrary data from a file and its page is
// looked up only afterwards. The type may stand anywhere in the lineage, so a derived record
// satisfies a reference to its base.
bool isOf(StoreData& store, Number number, TypeId type) {
    return store.isLive(number) && std::ranges::count(store.pageOf(number).lineage, type) != 0;
}

// A member of a list has two neighbours, which have it for theirs. So every list comes back to where it began.
bool isLinked(StoreData& store, Number number, const Field& field) {
    // The two references lie side by side, next before previous: with offset 8 and size 4 they are
    // read at 8 and 12.
    const auto neighbour = [&](Number of, bool previous) {
        return valueAt<Number>(store.recordOf(of) + field.offset + (previous ? field.size : 0));
    };
    const Number next = neighbour(number, false), previous = neighbour(number, true);
    // Both null means that the record is in no list; a single null is a fault.
    if (next == 0 || previous == 0) return next == previous;
    // The types are checked before the neighbours' own links are read, as those are found at this
    // field's offset. The only member of a list passes by being its own neighbour on both sides.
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
                // Fills the low bytes of the zeroed value, which relies on little-endian order. A
                // truth value stored as 2 exceeds its highest, 1, and is refused.
                std::memcpy(&value, place, field.size);
                if (value > field.highest) return false;
                break;
            }
            case FieldKind::Reference:
                if (field.mayDangle) break;
                [[fallthrough]];
            case FieldKind::Text:
            case FieldKind::Tag: {
                const auto to = valueAt<Number>(place);
                // Text and tag fields have no target, so they must lead to a text. Null is fine
                // for each of these kinds.
                if (to != 0 && !isOf(store, to, field.target ? *field.target : TextType)) return false;
                break;
            }
            default:
                break;
        }
    }
    return true;
}

// The lowest number for which isWrong(page, number) holds among the live records, on all cores; None: there is none.
constexpr Number None = ~Number{0};
template <class IsWrong>
Number firstWrong(StoreData& store, IsWrong isWrong) {
    // isWrong runs on several threads at once and for every live record, even after a fault was
    // found. The counting in wronglyCountedText depends on that.
    std::atomic<Number> worst{None};
    const auto check = [&](std::size_t piece, unsigned) {
        const std::size_t end = std::min((piece + 1) * PagesPerPiece, store.pages.size());
        for (std::size_t index = piece * PagesPerPiece; index < end; ++index) {
            const Page& page = store.pages[index];
            for (Number slot = 0; slot < page.capacity; ++slot) {
                const auto number = static_cast<Number>(index << detail::SlotBits | slot);
                if (!page.isLive(slot) || !isWrong(page, number)) continue;
                // A failed exchange reloads known, so the loop ends once this number is stored or
                // a lower one is there. The result doesn't depend on which thread came first.
                for (Number known = worst; number < known && !worst.compare_exchange_weak(known, number);) {
                }
            }
        }
    };
    // Rounds up: 600 pages make 3 pieces, the last with 88 pages.
    platform::WorkPool::shared().run((store.pages.size() + PagesPerPiece - 1) / PagesPerPiece, check);
    return worst;
}

// A text that one record owns, and an interned one that more records have than it counts, would go while others still
// need it. One that counts too many only stays: unknown records of a newer version may have it.
Number wronglyCountedText(StoreData& store) {
    // One counter holds both kinds of use: an owner adds 2^30, a tag adds 1.
    constexpr std::uint32_t Owned = 1u << 30;
    std::vector<std::uint32_t> counterOf(store.pages.size());
    std::uint32_t texts = 0;
    // Only pages of texts get counters. The first begins at 0, the next at SlotsPerPage, and so
    // on.
    for (std::size_t index = 0; index < store.pages.size(); ++index)
        if (store.pages[index].lineage[0] == TextType)
            counterOf[index] = std::exchange(texts, texts + detail::SlotsPerPage);
    std::vector<std::atomic<std::uint32_t>> uses(texts);
    const auto counter = [&](Number text) -> std::atomic<std::uint32_t>& {
        return uses[counterOf[text >> detail::SlotBits] + StoreData::slotOf(text)];
    };
    const Number sharesOwned = firstWrong(store, [&](const Page& page, Number number) {
        const RecordType* type = recordType(typeOf(page));
        bool shares = false;
        for (std::size_t i = 0; type && i < type->fields.size(); ++i) {
            const Field& field = type->fields[i];
            if (field.kind != FieldKind::Text && field.kind != FieldKind::Tag) continue;
            const std::uint32_t use = field.kind == FieldKind::Text ? Owned : 1;
            // fetch_add gives the value before, so a record is reported when the text already had
            // an owner. A tag counted before the owner isn't noticed here, but leaves more than
            // Owned for the pass below.
            for (std::uint32_t element = 0; element < field.count; ++element)
                if (const auto to =
                        valueAt<Number>(page.record(StoreData::slotOf(number)) + field.offset + element * field.size))
                    shares |= counter(to).fetch_add(use, std::memory_order_relaxed) >= Owned;
        }
        return shares;
    });
    if (sharesOwned != None) return sharesOwned;
    return firstWrong(store, [&](const Page& page, Number number) {
        if (page.lineage[0] != TextType) return false;
        const std::uint32_t found = counter(number), counted = store.text(number).uses;
        // An owned text needs exactly one use and a counter of 0. For an interned one, 3 uses
        // found against 2 counted is a fault, 2 against 3 is not.
        return found >= Owned ? found > Owned || counted != 0 : found > counted;
    });
}

}  // namespace

std::string faultOf(StoreData& store) {
    const Number worst = firstWrong(store, [&store](const Page& page, Number number) {
        const RecordType* type = recordType(typeOf(page));
        const auto sound = [&](const Field& field) { return isSound(store, number, field); };
        return type && !std::ranges::all_of(type->fields, sound);
    });
    if (worst == None) {
        // Counting uses text numbers as indexes without testing them, so it has to wait until the
        // references are known to be sound.
        const Number text = wronglyCountedText(store);
        return text == None ? std::string() : "the uses of text " + std::to_string(text);
    }
    const RecordType& type = *recordType(typeOf(store.pageOf(worst)));
    // Repeats the check to learn which field failed. It finds one, since worst was reported by the
    // same test, and only for a registered type.
    const auto bad = std::ranges::find_if(type.fields, [&](const Field& f) { return !isSound(store, worst, f); });
    return type.name + " " + std::to_string(worst) + ", " + std::string(bad->name);
}

}  // namespace recordstore
