// One pass over the selected rows of a piece with their values, on all cores.
#pragma once

#include <array>
#include <atomic>
#include <bit>
#include <cstdint>
#include <functional>
#include <thread>

#include "dataserver/local/engine/blockruns.h"
#include "dataserver/local/engine/column.h"
#include "dataserver/local/engine/selection.h"

namespace local {

// Calls use(stored, rows, first row, worker) for each block that has values. False: `goesOn` has stopped it.
template <class Use>
bool passOverRows(const Selection& selection, const MeasureColumns& values, const std::function<bool()>& goesOn,
                  Use use) {
    std::atomic<bool> stopped = false;
    // Only the calling thread may ask whether to go on.
    const auto caller = std::this_thread::get_id();
    runBlocks(selection.blocks(), [&](std::span<const std::uint16_t> blocks, unsigned worker) {
        if (std::this_thread::get_id() == caller && !stopped && !goesOn()) stopped = true;
        if (stopped) return;
        RowSet rows;
        bool denied = false;
        for (const unsigned block : blocks) {
            const MeasureColumns::Block stored = values.block(block);
            if (!stored.hasNumbers && !stored.states) continue;
            selection.select(block, rows, denied);
            use(stored, rows, block * std::size_t{cubestore::BlockRows}, worker);
        }
    });
    return !stopped;
}

// Calls number(row, value) and failed(row, state) for the rows of a block.
template <class Value, class Number, class Failed>
void visitValues(const MeasureColumns::Block& stored, const RowSet& rows, Number number, Failed failed) {
    alignas(64) std::array<Value, WordRows> values;
    for (unsigned word = rows.first; word < rows.last; ++word) {
        Word selected = rows.words[word];
        if (selected == 0) continue;
        const unsigned first = word * WordRows;
        if (stored.states)
            for (Word left = selected; left != 0; left &= left - 1) {
                const auto row = static_cast<unsigned>(std::countr_zero(left));
                unsigned state = 0;
                for (unsigned plane = 0; plane < StatePlanes; ++plane)
                    state |= static_cast<unsigned>(stored.states[plane * BlockWords + word] >> row & 1) << plane;
                if (state != 0) failed(first + row, static_cast<std::uint8_t>(state));
            }
        if (stored.numbers) selected &= stored.numbers[word];
        if (!stored.hasNumbers || selected == 0) continue;
        valuesOf(stored, word, values.data());
        if (selected == ~Word{0}) {
            for (unsigned row = 0; row < WordRows; ++row) number(first + row, values[row]);
            continue;
        }
        for (; selected != 0; selected &= selected - 1) {
            const auto row = static_cast<unsigned>(std::countr_zero(selected));
            number(first + row, values[row]);
        }
    }
}

}  // namespace local
