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
#include "client/charts/nesting.h"
#include "client/page/frame.h"
#include "client/page/handling.h"
#include "client/page/surface.h"

namespace charts {

// As a window or sheet shows it.
struct ChartPicture {
    std::vector<Tile> tiles{};
    std::vector<Caption> captions{};  // of nested charts
    std::vector<page::Rect> rules{};
    page::Rect room{};
    std::string warning{};  // under a chart that lacks a part of the report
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
    // Bars on a floor that let others through: those of the selected rows and columns join them, leave them, or all do.
    enum class Fading { Selected, NotSelected, None };
    void fade(Fading which);

    std::unique_ptr<page::Drawing> layOut(const page::Surface& surface, page::Rect room,
                                          const page::PagePart& part) override;
    std::vector<page::PagePart> pages(const page::Surface& surface, page::Rect paper) override;
    void write(pugi::xml_node element) const override;
    void read(pugi::xml_node element) override;
    void hear(grid::Hint hint, const grid::HintInfo& info) override;

    bool pointer(const page::Pointer& pointer) override;
    bool key(const page::Key& key) override;
    bool editLabel(const std::string& typed) override;
    std::optional<page::Rect> currentPlace() const override;
    std::string tip(const page::Hit& hit) const override;
    page::DropOffer drop(page::Point point, const page::Dragged& dragged) override;
    std::vector<page::DropOffer> offers(const page::Dragged& dragged) override;
    bool scrollNear(page::Point point, int close) override;

    page::Scrolling scrolling(page::Direction direction) const override;
    void scrollTo(page::Direction direction, std::int64_t place) override;
    void scrollBy(page::Direction direction, int distance) override;

    const char* shownOneByOne() const override { return kind_.isSingle && !isNested() ? kind_.rowsAre : nullptr; }
    grid::AxisVocabulary vocabulary() const override;
    std::optional<bool> showsTotals(grid::AxisId axis) const override;
    void showTotals(grid::AxisId axis, bool on) override;
    std::size_t measures() const override { return kind_.hasTwoMeasures() ? 2 : 1; }

    // ---- For its drawings
    // What is selected and current, in the numbers of a tile.
    Marks marks(const Tile& tile) const;
    page::Hit hitOf(const Tile& tile, const Node& node) const;

  private:
    ChartPicture picture(const page::Surface& surface, page::Rect room, const page::PagePart& part);
    page::Rect besideLegends(page::Rect room, bool isPaper) const;
    void bringIntoSight();
    void step(grid::AxisId axis, grid::Position by);
    std::vector<page::DropOffer> offersOn(const Tile& tile, const Node& node, const page::Dragged& dragged) const;

    const ChartKind& kind_;
    ChartSettings settings_;
    ChartData data_;
    bool isNested_ = false;
    std::vector<grid::MemberRef> faint_;
    pugi::xml_document kept_;  // what files hold besides

    std::shared_ptr<const ChartPicture> window_;
    page::Scale scale_ = page::Scale::screen();
    page::Handling handling_;
    int turned_ = 0;  // of the wheel, since the last column
    NestedScroll nestedScroll_;
    bool mustShow_ = false;  // the current column shall come into sight
};

}  // namespace charts
