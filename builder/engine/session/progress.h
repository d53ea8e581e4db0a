// The host's error bar, progress box and animation: the engine fills a record and sends an event, the host reads the
// record.
#pragma once

#include <array>
#include <cstdint>
#include <string>

#include "builder/engine/session/host.h"

namespace engine {

// ---- Error bar

struct EBarDetails {
    std::int64_t position = 0, range = 0, third = 0;
    MessageId text = MessageId::None;  // what is done; set by the open event
};
const EBarDetails& GetEBarDetails();

class ErrorBar {
  public:
    ErrorBar(MessageId text, std::int64_t range);
    ~ErrorBar();  // closes it
    ErrorBar(const ErrorBar&) = delete;
    ErrorBar& operator=(const ErrorBar&) = delete;
    void step(std::int64_t by);
};

// ---- Animation

struct AnimationDetails {
    std::array<std::uint32_t, 4> values{};
    std::string label1, label2;
    bool gaugeVisible = false;
    MessageId text = MessageId::None;
    std::uint32_t counterValue = 0, counterData = 0;
    std::uint32_t gauge = 0;
    int step = 0;
    bool abortRequested = false;
};
AnimationDetails& GetAnimationDetails();

void AnimateSetValue(int number, std::uint32_t value);  // 1 to 4
void AnimateSetCounter1Label(std::string_view label);
void AnimateSetCounter2Label(std::string_view label);
void AnimateClearCounter1();
void AnimateClearCounter2();
void AnimateSetCounter(int number, std::uint32_t value, std::uint32_t data);
void AnimateSetGauge(std::uint32_t value, bool visible);
void AnimateRedraw();

// While it is on, the first counter of the animation has its label.
void EntertainOn();
void EntertainOff();  // forgets all values
bool IsAnimationSet();

void SetAbortRequestedVar(bool requested);
// Whether the host shows how far some work is, with a way to stop it.
bool isProgressShown();
// Whether the user asked to stop. `step` tells the host where the engine is.
bool CheckAbortRequest(int step = 0);

// ---- Progress box. While it is closed, all of these do nothing. What counts returns Cancelled when the user stops.

enum class ProgressCounter { Query, SourceFile, Category, Record };

struct PrGrssDetails {
    std::uint32_t firstState = 0;
    bool gaugeVisible = false;
    std::uint32_t gaugeTotal = 0;
    Ref<Object> cube;  // that the cube writer works on
};
const PrGrssDetails& GetPrGrssDetails();

bool ProgressBoxOpen();
bool ProgressBoxIsOpen();
void ProgressBoxClose();
Outcome progressStart(ProgressCounter counter, std::uint32_t total);
Outcome progressStep(ProgressCounter counter);
Outcome progressSet(ProgressCounter counter, std::uint32_t count);
inline Outcome PGrssQueryStart(std::uint32_t total) {
    return progressStart(ProgressCounter::Query, total);
}
inline Outcome PGrssQueryStep() {
    return progressStep(ProgressCounter::Query);
}
inline Outcome PGrssSourceFileStart(std::uint32_t total) {
    return progressStart(ProgressCounter::SourceFile, total);
}
inline Outcome PGrssSourceFileStep() {
    return progressStep(ProgressCounter::SourceFile);
}
inline Outcome PGrssCategoryStart(std::uint32_t total) {
    return progressStart(ProgressCounter::Category, total);
}
inline Outcome PGrssCategorySet(std::uint32_t count) {
    return progressSet(ProgressCounter::Category, count);
}
inline Outcome PGrssCounterStep() {
    return progressStep(ProgressCounter::Category);
}
inline Outcome PGrssRecordStart(std::uint32_t total) {
    return progressStart(ProgressCounter::Record, total);
}
inline Outcome PGrssRecordSet(std::uint32_t count) {
    return progressSet(ProgressCounter::Record, count);
}
inline Outcome PGrssRecordStep() {
    return progressStep(ProgressCounter::Record);
}

Outcome PGrssGaugeStart(std::uint32_t total);
Outcome PGrssGaugeSet(std::uint32_t position);
Outcome PGrssGaugeStep();
Outcome PGrssSetStep(std::uint32_t step);
Outcome PGrssNextStep();
void PGrssStepName(MessageId name);
void PGrssSetState(std::uint32_t state);
void ProgressBoxSetCubeName(std::string_view name);
void ProgressBoxSetQueryName(std::string_view name);
void ProgressBoxSetSourceFileName(std::string_view name);

}  // namespace engine
