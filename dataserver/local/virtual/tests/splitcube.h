// The same rows in one cube and split over the members of a virtual one.
#pragma once

#include <fstream>
#include <string>
#include <vector>

#include "dataserver/local/engine/tests/rowscube.h"

namespace local::testing {

// The cube of RowsCube in one file and split along time: by years, or by months in partitioned members.
class SplitCube {
  public:
    // `more` adds to each file what a test needs; the control cube is told apart.
    using More = std::function<void(CubeBuild&, bool isControl)>;
    explicit SplitCube(
        bool byMonths, std::size_t rows = 8000, const More& more = [](CubeBuild&, bool) {})
        : whole(*wholePath_, byMonths, rows, {}, [&](CubeBuild& build) { more(build, false); }, {nullptr, nullptr, 0}),
          heads_(byMonths ? months() : std::vector<QmdsId>{310, 320}) {
        const auto isInControl = [&](QmdsId id) {
            return id / 100 == 3 && (byMonths || id % 10 == 0) && id != RowsCube::Special;
        };
        RowsCube(*path_, byMonths, rows, {}, [&](CubeBuild& build) { more(build, true); },
                 {isInControl, [](const auto&) { return false; }, qmds::CreateVirtualControl});
        std::ofstream definition(path().substr(0, path().size() - 3) + "vcd");
        for (const QmdsId head : heads_) {
            const auto name = std::to_string(head) + ".mdc";
            // What belongs to a year as a whole lies in the first of its months.
            const auto isMine = [&](const RowsCube::Row& row) {
                const QmdsId period = row.categories[2];
                return whole.isBelow(head, period) || (byMonths && period == 310 && head == 311);
            };
            RowsCube(platform::joinPath(folder(), name), byMonths, rows, {},
                     [&](CubeBuild& build) { more(build, false); }, {nullptr, isMine, 0});
            definition << "cube \"" << head << "\" ./" << name << '\n';
        }
    }

    const std::string& path() const { return *path_; }
    std::string folder() const { return platform::splitPath(*path_).folder; }
    const std::string& wholePath() const { return *wholePath_; }

  private:
    static std::vector<QmdsId> months() { return {311, 312, 313, 314, 321, 322, 323, 324}; }

    NewPath wholePath_, path_;

  public:
    const RowsCube whole;

  private:
    std::vector<QmdsId> heads_;
};

}  // namespace local::testing
