// The states of a report through which its user can go back and forth, each as the report's own text with the large
// values that it names. The present one lies ready; the texts of all others are packed.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "client/grid/undotext.h"
#include "client/report/stepvalues.h"

namespace report {

struct Step {
    std::string text;
    StepValues values = {};
    bool operator==(const Step&) const = default;
};

class UndoHistory {
  public:
    enum class Way : std::uint8_t { Undo, Redo };

    // So many steps back at most; the oldest go first. With 0 only the present state is known.
    explicit UndoHistory(std::size_t mostSteps) : mostSteps_(mostSteps) {}

    // The state in which everything begins, in place of all others.
    void start(Step state);
    // A change: what could be redone until now is gone.
    void add(const grid::UndoText& change, Step state);
    // A change that is no step of its own: it goes with the one before it.
    void update(Step state);
    // Keeps the present state only.
    void forget() { start(std::move(present_)); }
    bool isFull() const { return at_ >= mostSteps_; }

    const std::string& present() const { return present_.text; }
    const StepValues& presentValues() const { return present_.values; }

    bool can(Way way) const { return way == Way::Undo ? at_ > 0 : at_ + 1 < states_.size(); }
    // For the menu, with its key behind a tab; empty when there is no such step.
    std::string_view label(Way way) const;
    // The state one step away; and the step there, with that state.
    Step state(Way way) const;
    void go(Way way, Step there);

  private:
    struct State {
        grid::UndoText change;          // that led here
        std::vector<char> packed = {};  // empty for the present state
        StepValues values = {};         // likewise
    };
    std::size_t next(Way way) const { return way == Way::Undo ? at_ - 1 : at_ + 1; }

    std::size_t mostSteps_;
    std::vector<State> states_;
    std::size_t at_ = 0;
    Step present_;
};

}  // namespace report
