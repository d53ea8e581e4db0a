// Optional operations of the test driver: what the API otherwise works out itself.
#include <cstdlib>

#include "dataserver/api/tests/driver/state.h"
#include "platform/stream/stream.h"

using namespace qmds;
using namespace testdriver;

// Tells whose namespace decides who may open the cube, and which database user it was opened as.
extern "C" QmdsConnection DRIVER_EXPORT(OpenEx)(void* driver, void*, QmdsClient, const char* source, const char*,
                                                const char*, const char*, const char*, const char*, char*, char*,
                                                const std::uint8_t*, std::uint8_t** openInformation) {
    // A caller that passes null gets no information, just the connection. Tokens and values
    // alternate: 93 goes before the string "Sales", 90 before the number 1, 95 before "reader".
    // The writer is closed before release hands its buffer over, since the writer itself ends with
    // this block.
    if (openInformation != nullptr) {
        platform::StreamWriter information(23, 1);
        information.putToken(93);
        information.putString("Sales");
        information.putToken(90);
        information.putUnsigned(1);
        information.putToken(95);
        information.putString("reader");
        information.close();
        *openInformation = information.release();
    }
    // Opened with writes false; change() answers NotWritable on a connection that does not write.
    return connect(driver, source, false);
}

// Crosses the items of two axes and marks an item 0 once one of its cells has a total that is not
// missing, otherwise 2.
extern "C" QmdsStatus DRIVER_EXPORT(ZeroCheck)(void* driver, QmdsConnection number, const QmdsZeroCheckOptions* options,
                                               std::uint32_t axes, const QmdsId* context, const QmdsId* fixed,
                                               const QmdsZeroCheckCount* firstCount, const std::uint32_t* first,
                                               const QmdsZeroCheckCount* secondCount, const std::uint32_t* second,
                                               QmdsZeroCheckResult* result) {
    constexpr std::uint8_t empty = 2;
    // Tested before the connection is looked up, so a wrong number of axes gives BadArgument even
    // on an unknown connection.
    if (axes != 3 || options->missing == 0 || options->zero == 0) return fail(driver, BadArgument);
    return with(driver, number, [&](Connection& c) {
        // Both results start as empty and the loops below just clear marks, so the filling must
        // come first. If one axis has no items, the other keeps its 2s.
        std::fill_n(result->first, firstCount->items, empty);
        std::fill_n(result->second, secondCount->items, empty);
        // An axis holds items + 1 offsets and then the ids. With 2 items and the numbers 0, 2, 3,
        // 10, 11, 20, item 0 is the ids 10 and 11 and item 1 is the id 20.
        const auto append = [](std::vector<QmdsId>& cell, const std::uint32_t* axis, std::uint32_t items,
                               std::uint32_t item) {
            const auto* ids = axis + items + 1;
            cell.insert(cell.end(), ids + axis[item], ids + axis[item + 1]);
        };
        for (std::uint32_t i = 0; i < firstCount->items; ++i)
            for (std::uint32_t j = 0; j < secondCount->items; ++j) {
                std::vector<QmdsId> cell;
                // Both lists end with a 0, and either may be null.
                for (const auto* list : {context, fixed})
                    for (; list != nullptr && *list != 0; ++list) cell.push_back(*list);
                append(cell, first, firstCount->items, i);
                append(cell, second, secondCount->items, j);
                // A missing cell proves nothing about its items, as another pair may still have
                // data. If of 2 by 2 cells just (0, 1) has some, first becomes 0, 2 and second 2,
                // 0.
                if (isMissing(c.cube.total(cell).state)) continue;
                result->first[i] = 0;
                result->second[j] = 0;
            }
        return StatusOk;
    });
}

// The members of one dimension; of related ones the upper one stays.
extern "C" QmdsStatus DRIVER_EXPORT(ConvertRollupGroup)(void* driver, QmdsConnection number, QmdsId* group,
                                                        std::uint16_t groupCount, std::uint8_t* state,
                                                        QmdsId*** groups) {
    return with(driver, number, [&](Connection& c) {
        // One element more than the group, zeroed by calloc, so the list ends with a 0 even if no
        // id is dropped. The outer array likewise has a null after its single list.
        auto* list = static_cast<QmdsId*>(std::calloc(groupCount + 1u, sizeof(QmdsId)));
        // The order of the group is kept. An id is not compared with itself, so one given twice
        // stays twice.
        std::copy_if(group, group + groupCount, list, [&](QmdsId id) {
            return std::none_of(group, group + groupCount,
                                [&](QmdsId other) { return other != id && c.cube.isBelow(other, id); });
        });
        *groups = static_cast<QmdsId**>(std::calloc(2, sizeof(QmdsId*)));
        **groups = list;
        *state = 1;
        return StatusOk;
    });
}
