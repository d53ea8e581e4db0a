/*
 * Builds cubes in fixed steps: plan them, read the queries, mark the categories in use, then write
 * each cube. The shared state carries plans, category numbers and records from step to step, and
 * the first error ends the run. Writing goes partition by partition: the rows of one pass are
 * written and also summarized into the input of the next.
 */
#include "builder/engine/port/build.h"

#include "builder/engine/port/buildlog.h"
#include "builder/engine/port/categorymarking.h"
#include "builder/engine/port/cubewriter.h"
#include "builder/engine/port/partitionplan.h"
#include "builder/engine/session/changescope.h"
#include "builder/engine/session/message.h"
#include "builder/engine/session/progress.h"

namespace engine {
namespace {

// Makes a row of one partition one of the next: its head stands for its category.
void summarize(const RecordView& record, std::size_t dimension, CategoryNumber head, const CubePlan& plan) {
    // Rows under the same head now agree in this dimension, so the next merge can bring them
    // together.
    record.word(dimension) = head;
    // What told rows of one cell apart has done its work.
    for (std::size_t word = plan.layout().cell; word < plan.layout().words(); ++word) record.word(word) = 0;
    // Values with an external rollup are not carried into the summary rows. A negative slot means
    // that the measure has no place in the record.
    for (const CubePlan::MeasurePlan& measure : plan.measures())
        if (measure.slot >= 0 && MeasureRollup(measure.measure) == Rollup::External)
            record.value(static_cast<std::size_t>(measure.slot)) = NoValue;
}

}  // namespace

MessageId Build::run() {
    MessageId error = planCubes();
    if (error == MessageId::None) error = populate();
    if (error == MessageId::None) error = markCategories();
    for (CubeWork& work : state_.cubes)
        if (error == MessageId::None) error = write(work);
    return error;
}

MessageId Build::planCubes() {
    // Asks for the numbers of every dimension up front, as the later steps go over all that the
    // state holds.
    for (Ref<Dimension> dimension; (dimension = DimensionNextDimension(dimension));) state_.categories.of(dimension);
    for (Ref<Cube> cube; (cube = CubeNextCube(cube));) {
        if (only_ && cube != only_) continue;
        CubeWork& work = state_.cubes.emplace_back();
        if (const MessageId error = work.plan.make(cube, state_.categories); error != MessageId::None)
            return fail(error);
        // The records take their layout from the plan, so they can be made only once the plan has
        // succeeded.
        work.records.emplace(work.plan.layout());
    }
    return MessageId::None;
}

MessageId Build::populate() {
    // Holds datesFollow at false while the queries are read.
    const Switched<bool> still(session().datesFollow, false);
    ChangeScope scope;
    GetCurrentDate();
    // Use is noted anew by each build, or markUse would also find categories from an earlier one.
    for (CategoryNumbers& categories : state_.categories.all()) forgetUse(categories.dimension());
    // Two rounds over the same queries: first those that don't feed cubes, then those that do.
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
        // A second loop, so that the use is marked in all dimensions before any empty orphanage is
        // removed.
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
    if (const MessageId error = writeCells(work, writer); error != MessageId::None) return error;
    return writer.finish();
}

MessageId Build::writeCells(CubeWork& work, CubeWriter& writer) {
    const CubePlan& plan = work.plan;
    const std::vector<PartitionPass> passes = planPartitions(work.plan, *work.records);
    // The first merge works on rows from the sources, later ones on rows already merged, so the
    // rules change after pass 0.
    MergeRules rules = plan.rules();
    // Runs once more than there are partitions. With two, rounds 0 and 1 write their parts and
    // round 2 writes the remaining summary under category 0; with none, the single round writes
    // all rows.
    for (std::size_t pass = 0; pass <= passes.size(); ++pass) {
        const bool last = pass == passes.size();
        // The last round divides nothing; dimension 0 and an empty list of heads just stand in for
        // the sort.
        const std::size_t divided = last ? 0 : passes[pass].dimension;
        const std::vector<CategoryNumber> none;
        const std::vector<CategoryNumber>& heads = last ? none : passes[pass].heads;
        const CategoryNumbers& categories = *work.plan.dimensions()[divided].categories;
        WorkSet next(plan.layout());
        // The sort comes before the merge, which takes its rows in this order.
        work.records->sort({divided, heads});
        CellMerger merger(plan.layout(), rules);
        MessageId error = MessageId::None;
        // Returning false stops the merge. The reason is left in error, which is looked at
        // afterwards.
        merger.merge(*work.records, [&](std::byte* bytes) {
            const RecordView record(bytes, plan.layout());
            const CategoryNumber head = last ? NoCategory : heads[record.word(divided)];
            // Written before it is summarized, while the row still has its detail; the summary is
            // made on a copy for the next round.
            error = writer.write(bytes, static_cast<std::uint16_t>(pass), last ? 0 : categories[head]->id);
            if (last || error != MessageId::None) return error == MessageId::None;
            std::byte* const copy = next.add(1);
            std::memcpy(copy, bytes, plan.layout().size());
            summarize(RecordView(copy, plan.layout()), divided, head, plan);
            return true;
        });
        if (error != MessageId::None) return error;
        *work.records = std::move(next);
        if (pass == 0) rules = plan.rulesOfSums();
    }
    return MessageId::None;
}

}  // namespace engine
