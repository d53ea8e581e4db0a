// The scale along which a chart's values stand.
#pragma once

#include <optional>

namespace charts {

// From 0 to 100 with 4 lines between its ends it reads 0, 20, 40, 60, 80, 100. The plot ends where its scale does.
struct AxisScale {
    double least = 0, most = 1;
    int lines = 4;

    double step() const { return (most - least) / (lines + 1); }
    double at(int line) const { return line > lines ? most : least + line * step(); }  // 0 to lines + 1
    // How far along a value lies, from 0 to 1; what leaves the scale is cut at its end.
    double share(double value) const;
    double place(double value) const;  // the same, uncut
    double base() const;               // where bars begin: zero, or the end that lies nearest to it
    int decimals() const;              // as many as tell the lines apart
    bool operator==(const AxisScale&) const = default;
};

struct Range {
    double least = 0, most = 0;

    // What is no number is left out.
    void add(double value);
    void add(const Range& other) { add(other.least), add(other.most); }
    bool isEmpty() const { return isEmpty_; }

  private:
    bool isEmpty_ = true;
};

// Round ends and steps, about as many as asked, that take in the whole range.
AxisScale roundScale(double least, double most, int steps, bool fromZero);

// A range that somebody typed, in either order.
AxisScale typedScale(double one, double other, int lines);

}  // namespace charts
