/*
 * Keeps the state of one error bar, one animation and one progress box, and calls the host when
 * there is something to show. A counter is started with its total and then stepped or set; it
 * reaches the host only at intervals, while the question whether to stop is asked at each call.
 * Those questions go through stoppedBy, which arranges the back-out. The progress box exists from
 * ProgressBoxOpen to ProgressBoxClose, and the name of the current step decides which counts go
 * into the log.
 */
#include "builder/engine/session/progress.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <utility>

#include "builder/engine/session/batchlog.h"
#include "builder/engine/session/session.h"
#include "builder/language/preferences.h"
#include "platform/text/text.h"

namespace engine {
namespace {

using Clock = std::chrono::steady_clock;

// There is one record for all ErrorBar objects: a second one would overwrite the first, and its
// end would clear the record for both.
EBarDetails errorBar;
AnimationDetails animation;

// `countdown` runs from `interval` down to 0, when the count is shown. A total of 0 means that it
// isn't known.
struct Counter {
    std::uint32_t count = 0, total = 0, interval = 1, countdown = 1;
};
struct Progress {
    PrGrssDetails details;
    std::array<Counter, 4> counters;
    std::uint32_t gauge = 0, gaugeStep = 1, gaugeCountdown = 1;
    std::uint32_t step = 0;
    MessageId stepName = MessageId::None;
    Clock::time_point logged{};
};
// Empty while the box is closed. The helpers above the public functions use it unchecked, so their
// callers test it first.
std::optional<Progress> progress;
int polls = 0;

void animate(AnimationEvent event) {
    callHost(host().animation, false, event);
}

// Keeps the host from being called for each record: a total of 5000 is shown at every 100th step,
// some 50 times in all.
std::uint32_t intervalFor(std::uint32_t total) {
    return total < 100 ? 1 : total < 1000 ? 10 : total < 10000 ? 100 : 1000;
}

const std::function<void(std::string_view)>& callbackOf(ProgressCounter counter) {
    switch (counter) {
        case ProgressCounter::Query:
            return host().queryCounter;
        case ProgressCounter::SourceFile:
            return host().sourceFileCounter;
        case ProgressCounter::Category:
            return host().categoryCounter;
        default:
            return host().recordCounter;
    }
}

// Whoever stops an action takes back what it did, unless the host clears `backOut` while it is asked.
bool stoppedBy(const std::function<bool()>& askHost) {
    const bool before = std::exchange(session().backOut, true);
    if (askHost()) return true;
    // After a no the flag is as it was before, whatever the host did to it; after a yes the host's
    // choice stands.
    session().backOut = before;
    return false;
}

bool stopped() {
    // The second question is put only when the first is answered with no.
    return stoppedBy([] {
        int step = 0;
        return callHost(host().abortRequested, false, polls, step) || callHost(host().progressAborted, false);
    });
}

// Starts a new interval; a caller that wants another countdown must set it afterwards.
void show(ProgressCounter which, Counter& counter) {
    counter.countdown = counter.interval;
    tellHost(callbackOf(which), counter.total != 0 ? Message(MessageId::CountOfTotal, counter.count, counter.total).text
                                                   : std::to_string(counter.count));
}

// From time to time a line in the log tells how far a long step is.
void logProgress() {
    const int minutes = language::GetPrefStructPtr()->progressLogMinutes;
    // A negative setting turns these lines off, and 0 lets one through at each call.
    if (minutes < 0 || Clock::now() - progress->logged < std::chrono::minutes(minutes)) return;
    // The counters are indexed by the enum, so their number has to match its values.
    const Counter& categories = progress->counters[static_cast<int>(ProgressCounter::Category)];
    const Counter& records = progress->counters[static_cast<int>(ProgressCounter::Record)];
    std::string line;
    switch (progress->stepName) {
        case MessageId::InitializingCategories:
        case MessageId::MarkingCategories:
            line = Message(MessageId::CategoriesProcessed, categories.count).text;
            break;
        case MessageId::ReadingSourceData:
            line = Message(MessageId::RecordsReadCategoriesCreated, records.count, categories.count).text;
            break;
        case MessageId::SortingWorkFile:
        case MessageId::CountingRecords:
        case MessageId::WritingRecords:
        case MessageId::ReadingWorkFile:
        case MessageId::MergingRecords:
        case MessageId::SortingRecords:
        case MessageId::UpdatingData:
        case MessageId::ConsolidatingRecords:
            line = Message(MessageId::RecordsOfTotalProcessed, records.count, records.total).text;
            break;
        case MessageId::WritingCategories:
        case MessageId::UpdatingCategories:
        case MessageId::UpdatingMetadata:
            line = Message(MessageId::CategoriesOfTotalProcessed, categories.count, categories.total).text;
            break;
        default:
            // Other steps have no line, and the clock isn't restarted for them.
            return;
    }
    BatchLogFile_LogMessage(line, 4);
    progress->logged = Clock::now();
}

Outcome outcome() {
    return stopped() ? MessageId::Cancelled : MessageId::None;
}

}  // namespace

const EBarDetails& GetEBarDetails() {
    return errorBar;
}

ErrorBar::ErrorBar(MessageId text, std::int64_t range) {
    errorBar = {0, range, 0, text};
    tellHost(host().errorBar, ErrorBarEvent::Open);
    tellHost(host().errorBar, ErrorBarEvent::Set);
}
ErrorBar::~ErrorBar() {
    // Cleared before the event, so at Close the host finds an empty record, and isProgressShown no
    // longer counts the bar.
    errorBar = {};
    tellHost(host().errorBar, ErrorBarEvent::Close);
}
void ErrorBar::step(std::int64_t by) {
    errorBar.position += by;
    tellHost(host().errorBar, ErrorBarEvent::Step);
}

AnimationDetails& GetAnimationDetails() {
    return animation;
}

void AnimateSetValue(int number, std::uint32_t value) {
    // Numbers start at 1; at() throws for anything outside 1 to 4, before an event is sent. The
    // cast below needs the value events to have these same numbers.
    animation.values.at(static_cast<std::size_t>(number - 1)) = value;
    animate(static_cast<AnimationEvent>(number));
}
void AnimateSetCounter1Label(std::string_view label) {
    // Cuts to at most 244 bytes, between characters. No event is sent, so the host sees the label
    // only with a later one, such as AnimateRedraw.
    animation.label1 = platform::cutAtCharacter(label, 244);
}
void AnimateSetCounter2Label(std::string_view label) {
    animation.label2 = platform::cutAtCharacter(label, 244);
}
void AnimateClearCounter1() {
    animation.label1.clear();
    animate(AnimationEvent::ClearLabel1);
}
void AnimateClearCounter2() {
    animation.label2.clear();
    animate(AnimationEvent::ClearLabel2);
}
void AnimateSetCounter(int number, std::uint32_t value, std::uint32_t data) {
    // Both counters share this one pair of fields, so the host has to read them during the events.
    // Any number but 1 means the second counter.
    animation.counterValue = value;
    animation.counterData = data;
    animate(number == 1 ? AnimationEvent::Counter1Value : AnimationEvent::Counter2Value);
    animate(number == 1 ? AnimationEvent::Counter1Data : AnimationEvent::Counter2Data);
}
void AnimateSetGauge(std::uint32_t value, bool visible) {
    animation.gauge = value;
    animation.gaugeVisible = visible;
    animate(AnimationEvent::Gauge);
}
void AnimateRedraw() {
    animate(AnimationEvent::Redraw);
}

namespace {

bool entertaining = false;

}  // namespace

void EntertainOn() {
    entertaining = true;
    AnimateSetCounter1Label(language::LoadStringT(MessageId::CategoriesCounted));
    AnimateRedraw();
}
void EntertainOff() {
    entertaining = false;
    // Clears the whole record, a noted request to stop included.
    animation = {};
}
bool IsAnimationSet() {
    return entertaining;
}

void SetAbortRequestedVar(bool requested) {
    animation.abortRequested = requested;
}

bool isProgressShown() {
    // The error bar counts as open by its text, so one opened with MessageId::None would not be
    // noticed.
    return progress || errorBar.text != MessageId::None;
}

bool CheckAbortRequest(int step) {
    // Stored first, since the host may read the record while it is asked.
    animation.step = step;
    return stoppedBy([] {
        if (callHost(host().abortRequested, false, polls, animation.step)) return true;
        // The single = is meant: the answer is kept in the record as well as returned, and
        // replaces what SetAbortRequestedVar put there.
        return animation.abortRequested = callHost(host().animation, false, AnimationEvent::AbortQuery);
    });
}

const PrGrssDetails& GetPrGrssDetails() {
    static const PrGrssDetails closed;
    // With an open box, the reference holds only until the box is closed or opened anew.
    return progress ? progress->details : closed;
}

bool ProgressBoxOpen() {
    // The box exists before the host is asked, so that the record can be read during Open. When
    // the host refuses, it still gets a Close.
    progress.emplace();
    progress->logged = Clock::now();
    polls = 0;
    if (callHost(host().progress, false, ProgressEvent::Open)) return true;
    ProgressBoxClose();
    return false;
}

bool ProgressBoxIsOpen() {
    return progress.has_value();
}

void ProgressBoxClose() {
    if (!progress) return;
    // Told before the reset, while the details can still be read.
    callHost(host().progress, false, ProgressEvent::Close);
    progress.reset();
}

Outcome progressStart(ProgressCounter which, std::uint32_t total) {
    if (!progress) return MessageId::None;
    Counter& counter = progress->counters[static_cast<int>(which)];
    counter = {0, total, intervalFor(total), intervalFor(total)};
    show(which, counter);
    return outcome();
}

Outcome progressStep(ProgressCounter which) {
    if (!progress) return MessageId::None;
    Counter& counter = progress->counters[static_cast<int>(which)];
    ++counter.count;
    // With a total of 255 the interval is 10: shown at 10, 20 and so on to 250, and the second
    // test adds 255 itself.
    if (--counter.countdown == 0 || counter.count == counter.total) {
        // Without a total the interval grows with the count: each step up to 100, then 110, 120
        // and so on.
        if (counter.total == 0) counter.interval = intervalFor(counter.count);
        show(which, counter);
    }
    // Relies on the order of the enum: Category and Record are logged, Query and SourceFile are
    // not.
    if (which >= ProgressCounter::Category) logProgress();
    return outcome();
}

Outcome progressSet(ProgressCounter which, std::uint32_t count) {
    if (!progress) return MessageId::None;
    Counter& counter = progress->counters[static_cast<int>(which)];
    if (counter.count != count) {
        counter.count = count;
        show(which, counter);
        // Brings later steps back to round numbers: with interval 10, a count set to 25 leaves 5,
        // so the next one shown is 30. It must follow show, which resets the countdown.
        counter.countdown = counter.interval - count % counter.interval;
    }
    return outcome();
}

Outcome PGrssGaugeStart(std::uint32_t total) {
    if (!progress) return MessageId::None;
    // About a hundred moves for the whole gauge: a total of 1000 moves every 10 steps, and totals
    // below 200 at each step.
    progress->gaugeStep = progress->gaugeCountdown = std::max(total / 100, 1u);
    progress->details.gaugeTotal = total;
    progress->details.gaugeVisible = true;
    callHost(host().progress, false, ProgressEvent::Gauge);
    return PGrssGaugeSet(0);
}

Outcome PGrssGaugeSet(std::uint32_t position) {
    if (!progress) return MessageId::None;
    progress->gauge = position;
    // Steps beyond the total leave the gauge full, while the position itself counts on.
    tellHost(host().gauge, std::min(position, progress->details.gaugeTotal));
    return outcome();
}

Outcome PGrssGaugeStep() {
    if (!progress) return MessageId::None;
    ++progress->gauge;
    // The last step is shown even when the total is no multiple of the gauge's step.
    if (--progress->gaugeCountdown != 0 && progress->gauge != progress->details.gaugeTotal) return outcome();
    progress->gaugeCountdown = progress->gaugeStep;
    return PGrssGaugeSet(progress->gauge);
}

Outcome PGrssSetStep(std::uint32_t step) {
    if (!progress) return MessageId::None;
    progress->step = step;
    tellHost(host().stepCounter, Message(MessageId::StepNumber, step).text);
    return outcome();
}

Outcome PGrssNextStep() {
    return progress ? PGrssSetStep(progress->step + 1) : MessageId::None;
}

void PGrssStepName(MessageId name) {
    if (!progress) return;
    progress->stepName = name;
    // The new step gets its full waiting time before its first progress line.
    progress->logged = Clock::now();
    const std::string text = language::Message(name).text;
    tellHost(host().stepName, text);
    BatchLogFile_LogMessage(text, 4);
}

void PGrssSetState(std::uint32_t state) {
    if (!progress) return;
    progress->details.firstState = state;
    callHost(host().progress, false, ProgressEvent::State);
}

void ProgressBoxSetCubeName(std::string_view name) {
    if (progress) tellHost(host().cubeName, name);
}
void ProgressBoxSetQueryName(std::string_view name) {
    if (progress) tellHost(host().queryName, name);
}
void ProgressBoxSetSourceFileName(std::string_view name) {
    if (progress) tellHost(host().sourceFileName, name);
}

}  // namespace engine
