// What a scene consists of.
#pragma once

#include <memory>
#include <vector>

#include <QPolygonF>

#include "client/charts/layer/figures.h"
#include "client/charts/layer/samples.h"

namespace charts {

struct Scene::Parts {
    struct Rule {
        page::Rect place;
        page::Tone tone = page::Tone::ThinLine;
    };
    struct Curve {  // of the statistics
        QPolygonF points{};
        formats::Color color = 0;
        page::Dashes dashes = page::Dashes::None;
        int width = 1;
    };
    struct Sample {
        page::Rect place;
        SeriesLook look;
        SampleKind kind = SampleKind::Box;
        int markerSize = 0;
    };

    page::Rect room;
    page::Fill ground, plotGround;
    page::Rect plot;  // empty: there are no groups along it
    Lanes lanes;
    bool isUpright = true;
    page::Rect names;  // where the groups' names stand; each group has a part of it
    int groups = 0;

    std::vector<Rule> grid, ties;
    std::vector<std::unique_ptr<Figures>> figures;  // the last one lies on top
    std::vector<Curve> curves;
    std::vector<Sample> samples;
    std::vector<Label> labels;
    std::array<AxisScale, 2> scales;
};

}  // namespace charts
