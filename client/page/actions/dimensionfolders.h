// Which folders of a report's dimension line the user has hidden, where the line stands, and with which folder it
// begins. Part of the report's file; what is hidden is in each step back, too.
//
//   text      <DimBar DimBarHidden="Years,Stores"/> below `ReportSettings`, when any is hidden
//   archive   schema 1 | most folders | floats | floating: left, top, right, bottom on the screen; else the side and
//             the same four | how many folders | for each its name, whether it is hidden, whether the line begins there
//
// Folders are known by the names of their dimensions, so they stay hidden in a cube that was built anew.
#pragma once

#include <array>
#include <span>
#include <string>
#include <vector>

#include "client/page/actions/action.h"
#include "client/report/reportpart.h"

namespace cube {
class Cube;
}

namespace actions {

class DimensionFolders : public report::ReportPart {
  public:
    enum class Side : std::int32_t { Above = 59419, Below = 59422 };

    explicit DimensionFolders(const cube::Cube& cube) : cube_(cube) {}

    // Folders by their places on the dimension line.
    bool isHidden(std::size_t place) const;
    std::size_t hiddenCount() const;
    void hide(std::span<const std::size_t> places);  // these two inside a grid::Change
    void show(std::span<const std::size_t> places);

    Side side = Side::Above;
    bool isFloating = false;
    std::array<std::int32_t, 4> corners{};  // of the floating line: left, top, right, bottom
    std::size_t first = 0;
    std::int32_t most = 100;  // in sight at once

    std::vector<std::string> elements() const override { return {"ReportSpecification/ReportSettings/DimBar"}; }
    void write(pugi::xml_node report) const override;
    void read(pugi::xml_node report) override;
    Item item() const override { return Item::DimensionLine; }
    void writeItem(support::ArchiveWriter& archive) const override;
    void readItem(support::ArchiveReader& archive) override;

  private:
    std::string nameOf(std::size_t place) const;

    const cube::Cube& cube_;
    std::vector<std::string> hidden_;  // names of dimensions
};

// Each dimension goes back to where the line began with it. Measures and hidden folders stay as they are.
bool canResetDimensions(const Scene& scene, const DimensionFolders& folders);
void resetDimensions(const Scene& scene, const DimensionFolders& folders);

}  // namespace actions
