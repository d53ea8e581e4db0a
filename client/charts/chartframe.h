// The frame of all kinds of charts. It lays out tiles, each a scene of its own; a plain chart has one, nested charts
// have one for each group of rows and columns.
//
// A chart is used as a crosstab is: a click selects and makes current, a double-click drills, selected members are
// dragged out and others dropped on names, and keys do all of that, too.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include <pugixml.hpp>

#include "client/charts/chartdata.h"
#include "client/charts/layer/scene.h"
#include "client/page/frame.h"
#include "client/page/surface.h"

namespace charts {

struct Tile {
    Scene scene;
    std::vector<grid::Position> rows, columns;  // of its series and groups
    page::Rect place;
};

class ChartFrame final : public page::Frame {
  public:
    ChartFrame(page::Page& page, const ChartKind& kind);

    const ChartKind& chartKind() const { return kind_; }
    const ChartSettings& settings() const { return settings_; }
    void set(const ChartSettings& settings);
    // A chart for each group, in Explorer reports.
    bool isNested() const;
    void setNested(bool isNested);

    std::unique_ptr<page::Drawing> layOut(const page::Surface& surface, page::Rect room,
                                          const page::PagePart& part) override;
    void write(pugi::xml_node element) const override;
    void read(pugi::xml_node element) override;
    void hear(grid::Hint hint, const grid::HintInfo& info) override;

    const char* shownOneByOne() const override { return kind_.isSingle ? kind_.rowsAre : nullptr; }
    grid::AxisVocabulary vocabulary() const override;
    std::size_t measures() const override { return kind_.hasTwoMeasures() ? 2 : 1; }

    // What is selected and current, in the numbers of a tile.
    Marks marks(const Tile& tile) const;

  private:
    const ChartKind& kind_;
    ChartSettings settings_;
    ChartData data_;
    bool isNested_ = false;
    pugi::xml_document kept_;  // what files hold besides
};

}  // namespace charts
