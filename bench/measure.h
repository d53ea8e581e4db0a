// How benchmarks measure and tell it: the median of several runs after one that warms up, a line for each figure.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <ctime>
#include <utility>
#include <vector>

namespace bench {

using Clock = double (*)();  // in seconds

inline double wallClock() {
    return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch()).count();
}
// What this thread computed, for works of one thread: a busy machine that lets them wait doesn't count.
inline double threadClock() {
    timespec time{};
    clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
    return static_cast<double>(time.tv_sec) + 1e-9 * static_cast<double>(time.tv_nsec);
}

template <class Work>
double seconds(Work&& work, Clock clock = wallClock) {
    const double start = clock();
    work();
    return clock() - start;
}

template <class Work>
double medianSeconds(Work&& work, std::size_t runs = 15, Clock clock = wallClock) {
    work();
    std::vector<double> times(runs);
    for (double& time : times) time = seconds(work, clock);
    std::nth_element(times.begin(), times.begin() + static_cast<std::ptrdiff_t>(runs / 2), times.end());
    return times[runs / 2];
}

template <class Work>
double medianThreadSeconds(Work&& work) {
    return medianSeconds(work, 15, threadClock);
}

// The medians of two works that take turns, so that a busy machine slows both.
template <class Work, class Other>
std::pair<double, double> medianSecondsOfBoth(Work&& work, Other&& other, std::size_t runs = 31,
                                              Clock clock = wallClock) {
    work();
    other();
    std::vector<double> times(runs), otherTimes(runs);
    for (std::size_t i = 0; i < runs; ++i) {
        times[i] = seconds(work, clock);
        otherTimes[i] = seconds(other, clock);
    }
    std::sort(times.begin(), times.end());
    std::sort(otherTimes.begin(), otherTimes.end());
    return {times[runs / 2], otherTimes[runs / 2]};
}

// Two ways to do the same thing in one run: "evaluator 0.0102 s, plain loop 0.0021 s: 4.86 times".
inline double printRatio(const char* name, double time, const char* otherName, double otherTime) {
    std::printf("%s %.4g s, %s %.4g s: %.3g times\n", name, time, otherName, otherTime, time / otherTime);
    return time / otherTime;
}

// A figure for bench/compare: "cell 0.00015". With `total`, the sum of the result's figures, the results are compared
// as well as the times.
inline void tell(const char* name, double figure) {
    std::printf("%s %.9g\n", name, figure);
}
inline void tell(const char* name, double figure, double total) {
    std::printf("%s %.9g %.2f\n", name, figure, total);
}

}  // namespace bench
