// An empty report on the cube with an axis of a million categories, as the client's windows show it. The program's
// argument names the cube file, which is built when it isn't there.
#pragma once

#include "bench/longcube.h"
#include "client/report/report.h"
#include "desktop/application.h"

namespace bench {

class LongReport {
  public:
    LongReport(int& count, char** arguments)
        : program_(withoutScreen(count), arguments, "bench"), file_(count, arguments, "bench_reportgrid_long.mdc") {}

  private:
    static int& withoutScreen(int& count) {
        qputenv("QT_QPA_PLATFORM", "offscreen");
        return count;
    }
    const std::string& built() const {
        if (!std::filesystem::exists(file_.path)) buildLongCube(server_.client(), file_.path);
        return file_.path;
    }

    desktop::Application program_;
    const CubePath file_;
    const cube::DataServer server_;
    report::ReportUser user_;
    report::OpenReports reports_;

  public:
    report::Report report{{server_, user_, reports_, {.mode = grid::Mode::Reporter}}, built()};
};

}  // namespace bench
