/*
 * Keeps the states of a report in a row, with the present one unpacked in present_ and the others
 * packed in states_, where at_ marks the present one's place. A new step packs the present state
 * and drops what could be redone. To move, a caller gets a state from state and hands one to go,
 * which packs the present and steps to the neighbour. Each entry also has the text of the change
 * that led to it.
 */
#include "client/report/undohistory.h"

#include <stdexcept>
#include <utility>

#include <zstd.h>

namespace report {

namespace {

// The quickest packing: a step must not be felt.
std::vector<char> pack(std::string_view text) {
    std::vector<char> packed(ZSTD_compressBound(text.size()));
    const std::size_t size = ZSTD_compress(packed.data(), packed.size(), text.data(), text.size(), 1);
    if (ZSTD_isError(size) != 0) throw std::runtime_error("Can't pack an undo step");
    return {packed.begin(), packed.begin() + static_cast<std::ptrdiff_t>(size)};
}

std::string unpack(const std::vector<char>& packed) {
    std::string text(ZSTD_getFrameContentSize(packed.data(), packed.size()), '\0');
    const std::size_t size = ZSTD_decompress(text.data(), text.size(), packed.data(), packed.size());
    // The size comes from the packed data, so a failed or short unpacking doesn't match it and
    // throws.
    if (size != text.size()) throw std::runtime_error("Can't unpack an undo step");
    return text;
}

}  // namespace

void UndoHistory::start(Step state) {
    present_ = std::move(state);
    states_.assign(1, {});
    at_ = 0;
}

void UndoHistory::add(const grid::UndoText& change, Step state) {
    if (mostSteps_ == 0) return update(std::move(state));
    // Packing can throw, so it is done before anything is changed.
    std::vector<char> before = pack(present_.text);
    states_.resize(at_ + 1);
    states_.push_back({change});
    states_[at_].packed = std::move(before);
    states_[at_++].values = std::move(present_.values);
    present_ = std::move(state);
    // With at most 2 steps, the third brings at_ to 3: the oldest state goes and at_ returns to 2.
    if (at_ > mostSteps_) {
        states_.erase(states_.begin());
        --at_;
    }
}

void UndoHistory::update(Step state) {
    // A state that differs makes the steps ahead meaningless; an equal one leaves them to be
    // redone.
    if (state != present_) states_.resize(at_ + 1);
    present_ = std::move(state);
}

std::string_view UndoHistory::label(Way way) const {
    if (!can(way)) return {};
    // An undo takes back the change that led to the present, a redo repeats the one that led to
    // the next state.
    return way == Way::Undo ? support::text(states_[at_].change.undo) : support::text(states_[at_ + 1].change.redo);
}

Step UndoHistory::state(Way way) const {
    const State& there = states_.at(next(way));
    return {unpack(there.packed), there.values};
}

void UndoHistory::go(Way way, Step there) {
    states_[at_].packed = pack(present_.text);
    states_[at_].values = std::move(present_.values);
    at_ = next(way);
    // The present lives in present_ alone, so its own entry is emptied.
    states_[at_].packed.clear();
    states_[at_].values = {};
    present_ = std::move(there);
}

}  // namespace report
