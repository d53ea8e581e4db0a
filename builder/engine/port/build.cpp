#include "builder/engine/port/build.h"

#include "builder/engine/port/buildlog.h"
#include "builder/engine/port/categorymarking.h"
#include "builder/engine/port/cubewriter.h"
#include "builder/engine/session/changescope.h"
#include "builder/engine/session/message.h"
#include "builder/engine/session/progress.h"

namespace engine {

MessageId Build::run() {
    MessageId error = planCubes();
    if (error == MessageId::None) error = populate();
    if (error == MessageId::None) error = markCategories();
    for (CubeWork& work : state_.cubes)
        if (error == MessageId::None) error = write(work);
    return error;
}

MessageId Build::planCubes() {
    for (Ref<Dimension> dimension; (dimension = DimensionNextDimension(dimension));) state_.categories.of(dimension);
    for (Ref<Cube> cube; (cube = CubeNextCube(cube));) {
        if (only_ && cube != only_) continue;
        CubeWork& work = state_.cubes.emplace_back();
        if (const MessageId error = work.plan.make(cube, state_.categories); error != MessageId::None)
            return fail(error);
        work.records.emplace(work.plan.layout());
    }
    return MessageId::None;
}

MessageId Build::populate() {
    const Switched<bool> still(session().datesFollow, false);
    ChangeScope scope;
    GetCurrentDate();
    for (CategoryNumbers& categories : state_.categories.all()) forgetUse(categories.dimension());
    for (const bool withData : {false, true})
        for (Ref<Query> query; (query = QueryNextQuery(query));) {
            if (QueryStatus(query) < SourceStatus::CreateDefault || feedsCubes(query) != withData) continue;
            if (const MessageId error = SourcePass(state_, query).run(); error != MessageId::None) return error;
        }
    return scope.finish();
}

MessageId Build::markCategories() {
    PGrssStepName(MessageId::MarkingCategories);
    const StepTimer timer;
    return allOrNothing([&] {
        for (CategoryNumbers& categories : state_.categories.all())
            if (const MessageId error = markUse(categories); error != MessageId::None) return error;
        timer.log(MessageId::TimingCategoriesUsed);
        PGrssStepName(MessageId::CleaningUp);
        for (CategoryNumbers& categories : state_.categories.all())
            if (const MessageId error = removeEmptyOrphanages(categories.dimension()); error != MessageId::None)
                return error;
        reportManyChildren();
        return MessageId::None;
    });
}

MessageId Build::write(CubeWork& work) {
    CubeWriter writer(work.plan);
    const std::string path = CubeGetOutputName(work.plan.cube());
    if (const MessageId error = writer.create(path); error != MessageId::None) return error;
    work.records->sort();
    CellMerger merger(work.plan.layout(), work.plan.rules());
    MessageId error = MessageId::None;
    merger.merge(*work.records, [&](std::byte* record) {
        error = writer.write(record);
        return error == MessageId::None;
    });
    return error == MessageId::None ? writer.finish() : error;
}

}  // namespace engine
