// Keeps exceptions out of Qt, through which none may pass.
//
//     connect(button, &QPushButton::clicked, this, guard([this] { build(); }));
//
// What is thrown is shown once, by the function that the program has set (Application::onFailure), and the window goes
// on.
#pragma once

#include <concepts>
#include <utility>

namespace desktop {

// Shows the exception that is being handled. Never throws.
void reportFailure() noexcept;

// False: `work` threw, and the user was told.
template <std::invocable Work>
bool guarded(Work&& work) {
    try {
        std::forward<Work>(work)();
        return true;
    } catch (...) {
        reportFailure();
        return false;
    }
}

// The same as a slot.
template <class Slot>
auto guard(Slot slot) {
    return [slot = std::move(slot)]<class... Values>(Values &&
                                                     ... values) mutable requires std::invocable<Slot&, Values...> {
        guarded([&] { slot(std::forward<Values>(values)...); });
    };
}

}  // namespace desktop
