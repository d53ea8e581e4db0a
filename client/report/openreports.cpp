/*
 * Finds open reports by their path and carries what one report's dimension line shows over to the
 * others. The list holds plain pointers that Report enters and removes itself. Following a line
 * can lead back into shareLine, and isSharing_ ends such inner calls at once.
 */
#include "client/report/openreports.h"

#include <algorithm>
#include <filesystem>
#include <utility>

#include "client/cube/cube.h"
#include "client/grid/grid.h"
#include "client/report/report.h"

namespace report {

bool OpenReports::isAt(const Report& report, const std::string& path) {
    std::error_code error;  // a link to it names it, too
    const std::string& own = report.file().path();
    // Equal text is enough, even where no file exists; on an error equivalent gives false.
    return !own.empty() && (own == path || std::filesystem::equivalent(own, path, error));
}

Report* OpenReports::find(const std::string& path) const {
    const auto found = std::ranges::find_if(reports_, [&](const Report* each) { return isAt(*each, path); });
    return found == reports_.end() ? nullptr : *found;
}

void OpenReports::shareLine(const Report& from) {
    if (std::exchange(isSharing_, true)) return;  // the others follow, and tell nobody
    const cube::DimensionLine& line = from.cube().line();
    for (Report* each : std::vector(reports_)) {
        const cube::Cube& cube = each->cube();
        if (each == &from || !each->sharesLine() || cube.fingerprint() != from.cube().fingerprint()) continue;
        try {
            grid::Change change(each->grid(), grid::UndoText::Filter);
            bool isOther = false;
            // Only places that differ are chosen, so done() isn't called for a report that already
            // shows the same.
            for (std::size_t place = 0; place < std::min(line.size(), cube.line().size()); ++place)
                if (const QmdsId shown = line.shown(place).id(); shown != cube.line().shown(place).id())
                    isOther |= each->grid().edit().choose(shown) == grid::Outcome::Done;
            if (isOther) change.done();
        } catch (const std::exception& failure) {
            // The failure goes to that report's own user, and the loop continues with the next
            // report.
            each->program_.user.tell(failure.what());
        }
    }
    isSharing_ = false;
}

}  // namespace report
