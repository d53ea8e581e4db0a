// The figures of a chart where they stand: a file for each shape makes them, and the scene draws and finds them.
#pragma once

#include <memory>
#include <vector>

#include "client/charts/layer/grouplabels.h"
#include "client/charts/layer/scene.h"
#include "client/charts/layer/texts.h"

namespace charts {

class Figures {
  public:
    virtual ~Figures() = default;

    virtual void draw(page::Surface& surface, const Marks& marks) const = 0;
    virtual Node at(page::Point point) const = 0;
    virtual page::Rect outline(const Node& node) const = 0;

    // Where the value of a figure can stand.
    struct Spot {
        int series = 0, group = 0;
        page::Rect place{};   // of the figure, or of its marker
        bool isBack = false;  // it goes down or to the left from zero
        page::Fill fill{};
    };
    virtual std::vector<Spot> spots() const { return {}; }
};

// Where groups and values stand in a chart that has a scale.
struct Plot {
    page::Rect area;
    Lanes lanes;
    bool isUpright = true;
    int line = 1;  // how thick those of the scale are

    // Where the line of a value begins, down or across.
    double at(double value, const AxisScale& scale) const;
    // From one place along the plot to another one, and from one value's line to another one's.
    page::Rect box(double begin, double end, double from, double to) const;
};

std::unique_ptr<Figures> makeBars(const ChartSpec& chart, const Texts& texts, const Plot& plot, const AxisScale& scale);
// From one series on.
std::unique_ptr<Figures> makeLines(const ChartSpec& chart, const Texts& texts, const Plot& plot, const AxisScale& scale,
                                   int first);
std::unique_ptr<Figures> makePoints(const ChartSpec& chart, const Texts& texts, page::Rect plot,
                                    const std::array<AxisScale, 2>& scales);

// These place names and scale themselves, as they follow from where the figures stand.
struct Placed {
    std::unique_ptr<Figures> figures;
    std::vector<Label> labels;
};
Placed makeSlices(const ChartSpec& chart, const Texts& texts, page::Rect room);
Placed makeField(const ChartSpec& chart, const Texts& texts, page::Rect room, const AxisScale& scale);

// The values of figures, in their middle or beside them. Those that would touch another text or figure are left out,
// the largest and smallest last.
void labelValues(const ChartSpec& chart, const Texts& texts, const Figures& figures, page::Rect room, bool isUpright,
                 std::vector<Label>& labels);

// The look that an exception gave a figure, else that of its series.
class Fills {
  public:
    explicit Fills(const ChartSpec& chart);

    int find(int series, int group) const;
    const page::Fill& fill(int number) const { return looks_[static_cast<std::size_t>(number)].fill; }
    const page::Stroke& outline(int number) const { return looks_[static_cast<std::size_t>(number)].outline; }

  private:
    struct Look {
        page::Fill fill;
        page::Stroke outline;
    };
    int groups_;
    bool isByGroup_;
    std::size_t own_;
    std::vector<Look> looks_;
    std::vector<std::pair<std::int64_t, int>> points_;  // in their order
};

// The same colour, lighter or darker, for the faces that depth adds.
page::Fill shaded(const page::Fill& fill, int percent);
inline constexpr int LighterTop = 25, DarkerSide = -20;

// A line round figures that are selected, with a little ground between. Neighbours share it.
void frameSelected(page::Surface& surface, const std::vector<page::Rect>& figures);
void frameSelected(page::Surface& surface, const QPainterPath& figure);

}  // namespace charts
