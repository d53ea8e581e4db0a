// A list of the patterns of which fillings are made, each beside a sample.
#pragma once

#include "client/formats/pattern.h"

class QComboBox;

namespace desktop {
class Binder;
class Form;
}  // namespace desktop

namespace windows {

inline constexpr int SolidPattern = 1;  // all in the foreground's color

QComboBox* addPatternList(desktop::Form& form);
// Each in the colours of this one.
void showSamples(QComboBox& list, const formats::Pattern& colors);

// The pattern with its two colours. Only those that will be seen can be chosen.
void addPattern(desktop::Form& form, desktop::Binder& bind, formats::Pattern& pattern);

}  // namespace windows
