#include "builder/modelaccess/runs.h"

#include "builder/engine/build/actions.h"
#include "builder/engine/session/modelfiles.h"
#include "builder/engine/session/progress.h"
#include "builder/engine/sources/datasource.h"
#include "builder/modelaccess/operation.h"
#include "builder/modelaccess/savepoint.h"

namespace modelaccess {
namespace {

// A limit on rows never outlives its run: the next build would silently lack the others.
class TrialRows {
  public:
    explicit TrialRows(std::uint32_t rows) {
        if (rows != 0) engine::SetTestBuildRecNumber(rows);
    }
    ~TrialRows() { engine::UnSetTestBuildRecNumber(); }
    TrialRows(const TrialRows&) = delete;
    TrialRows& operator=(const TrialRows&) = delete;
};

class ProgressBox {
  public:
    ProgressBox() { engine::ProgressBoxOpen(); }
    ~ProgressBox() { engine::ProgressBoxClose(); }
    ProgressBox(const ProgressBox&) = delete;
    ProgressBox& operator=(const ProgressBox&) = delete;
};

// The engine saves the model before and after a run, and goes back to what it saved.
void run(const LwModel& model, std::uint32_t rows, const std::function<Outcome()>& action) {
    Record::of(model);
    requireFree();
    if (!access().savepoints.empty()) raise(MessageId::OperationNotAllowed);
    if (!engine::CanChangeModel()) raise(MessageId::SilentCancel);
    const ChangeGuard toldAtTheEnd;
    ++access().changes;
    access().proceed = Proceed::GoOn;
    Outcome error = MessageId::None;
    {
        const TrialRows limit(rows);
        const ProgressBox box;
        error = action();
    }
    ++access().changes;
    engine::session().backOut = false;
    engine::session().modified = true;
    tellEverything();
    check(error);
}

}  // namespace

void generateCategories(const LwModel& model, const GenerateOptions& options) {
    const auto source = recordOrNone<engine::Query>(options.source);
    run(model, options.rows,
        [source] { return source ? engine::ILActPopulateFromQuery(source) : engine::ILActPopulateAll(); });
}

BuildResult buildCubes(const LwModel& model, const BuildOptions& options) {
    const auto cube = recordOrNone<engine::CubeDefinition>(options.cube);
    run(model, options.rows, [cube] { return engine::ILActBuildCubes(cube); });
    const engine::BuildReport& report = engine::lastBuild();
    return {report.incompleteCubes, report.conversionErrors, report.seconds};
}

std::uint32_t lastTrialRows() {
    return engine::GetTestBuildRecNumber();
}

}  // namespace modelaccess
