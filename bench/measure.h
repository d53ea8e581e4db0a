// How benchmarks measure and tell it: the median of several runs after one that warms up, a line for each figure.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <utility>
#include <vector>

namespace bench {

template <class Work>
double seconds(Work&& work) {
    auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

template <class Work>
double medianSeconds(Work&& work, std::size_t runs = 15) {
    work();
    std::vector<double> times(runs);
    for (double& time : times) time = seconds(work);
    std::nth_element(times.begin(), times.begin() + static_cast<std::ptrdiff_t>(runs / 2), times.end());
    return times[runs / 2];
}

// The medians of two works that take turns, so that a busy machine slows both.
template <class Work, class Other>
std::pair<double, double> medianSecondsOfBoth(Work&& work, Other&& other, std::size_t runs = 31) {
    work();
    other();
    std::vector<double> times(runs), otherTimes(runs);
    for (std::size_t i = 0; i < runs; ++i) {
        times[i] = seconds(work);
        otherTimes[i] = seconds(other);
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
