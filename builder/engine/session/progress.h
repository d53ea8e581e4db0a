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
MessageId progressStart(ProgressCounter counter, std::uint32_t total);
MessageId progressStep(ProgressCounter counter);
MessageId progressSet(ProgressCounter counter, std::uint32_t count);
inline MessageId PGrssQueryStart(std::uint32_t total) {
    return progressStart(ProgressCounter::Query, total);
}
inline MessageId PGrssQueryStep() {
    return progressStep(ProgressCounter::Query);
}
inline MessageId PGrssSourceFileStart(std::uint32_t total) {
    return progressStart(ProgressCounter::SourceFile, total);
}
inline MessageId PGrssSourceFileStep() {
    return progressStep(ProgressCounter::SourceFile);
}
inline MessageId PGrssCategoryStart(std::uint32_t total) {
    return progressStart(ProgressCounter::Category, total);
}
inline MessageId PGrssCategorySet(std::uint32_t count) {
    return progressSet(ProgressCounter::Category, count);
}
inline MessageId PGrssCounterStep() {
    return progressStep(ProgressCounter::Category);
}
inline MessageId PGrssRecordStart(std::uint32_t total) {
    return progressStart(ProgressCounter::Record, total);
}
inline MessageId PGrssRecordSet(std::uint32_t count) {
    return progressSet(ProgressCounter::Record, count);
}
inline MessageId PGrssRecordStep() {
    return progressStep(ProgressCounter::Record);
}

MessageId PGrssGaugeStart(std::uint32_t total);
MessageId PGrssGaugeSet(std::uint32_t position);
MessageId PGrssGaugeStep();
MessageId PGrssSetStep(std::uint32_t step);
MessageId PGrssNextStep();
void PGrssStepName(MessageId name);
void PGrssSetState(std::uint32_t state);
void PGrssSetPhase(int kind, Ref<Object> cube);
void ProgressBoxSetCubeName(std::string_view name);
void ProgressBoxSetQueryName(std::string_view name);
void ProgressBoxSetSourceFileName(std::string_view name);

}  // namespace engine
