/*
 * Reads one data source block by block and turns its records into categories and, where cubes are
 * built, into records for them. run() opens the source, lets readRows() loop over the blocks, has
 * report() word the result, and closes the source again. Within a block, worker threads look up
 * categories and read numbers; the steps that depend on row order follow in the calling thread.
 * findings_ ties the steps together: it holds the row count, from which messages derive their row
 * numbers, and the odd values that run() hands to the build at the end.
 */
#include "builder/engine/build/sourcepass.h"

#include <algorithm>

#include "builder/engine/build/blockrecords.h"
#include "builder/engine/build/currencypopulation.h"
#include "builder/engine/model/application.h"
#include "builder/engine/model/association.h"
#include "builder/engine/session/batchlog.h"
#include "builder/engine/session/buildlog.h"
#include "builder/engine/session/message.h"
#include "builder/engine/session/paths.h"
#include "builder/engine/session/progress.h"
#include "builder/engine/sources/extract.h"
#include "platform/result.h"
#include "platform/threads/workpool.h"

namespace engine {
namespace {

// The path wins where there is one, except for a Kelvane query, which goes by its name even then.
// A Flarel query goes by its name when its path is empty.
std::string displayName(Ref<Query> query) {
    const std::string path = QueryGetPath(query);
    const bool byName =
        (path.empty() && QueryIsFlarelQuery(query)) || QuerySourceType(query) == SourceType::KelvaneQuery;
    return byName ? QueryGetName(query) : path;
}

}  // namespace

Outcome SourcePass::run() {
    // Cleared for each pass; report() sets it again when a pass fails after rows were read.
    session().backOut = false;
    name_ = path_.empty() ? displayName(query_) : path_;
    const bool test = testBuildRows() != 0;
    logLine(test ? MessageId::LogTestStart : MessageId::LogSourceStart, name_);
    PGrssStepName(MessageId::ReadingSourceData);
    ProgressBoxSetQueryName(QueryGetName(query_));
    ProgressBoxSetSourceFileName(fileNameOf(name_));
    const StepTimer timer;
    StartSourceExtract(query_);
    Outcome error = OpenDataSource(path_, query_, Processes::AsQuerySays);
    const bool opened = error == MessageId::None;
    if (opened) {
        timer.log(MessageId::TimingOpen);
        // report() may turn a successful read into a failure, so its result counts from here on,
        // not that of readRows().
        error = report(readRows());
        if (error == MessageId::None) error = PGrssGaugeStart(0);  // nobody knows how long the next steps take
    }
    // Asks the source itself rather than `opened`, so that one left open by a failed
    // OpenDataSource() is closed too.
    const Outcome closing = openSource().isOpen() ? CloseDataSource(query_) : MessageId::None;
    build_.conversionErrors += findings_.odd.count();
    constexpr int LogLevel = 3;
    // Each line is logged before it is moved into the build's list, since it is empty or
    // unspecified afterwards.
    for (std::string& line : findings_.odd.lines()) {
        BatchLogFile_LogMessage(line, LogLevel);
        build_.oddValues.push_back(std::move(line));
    }
    if (opened) {
        logLine(test ? MessageId::LogTestEnd : MessageId::LogSourceEnd, std::int64_t{findings_.row}, name_);
        timer.log(test ? MessageId::TimingReadTest : MessageId::TimingRead);
    }
    // The first failure wins; one from closing is told only if nothing went wrong before it.
    return error == MessageId::None ? closing : error;
}

Outcome SourcePass::readRows() {
    findings_.buildsCubes = !cubes_.empty();
    // One record gives this many rows, one for each element of the query's time array. Row r of a
    // block is therefore element r % elements_ of record r / elements_.
    elements_ = QueryTimeArraySize(query_);
    places_.emplace(query_, build_.categories, findings_);
    // A source that feeds no dimension is no failure: the pass ends well without reading a row,
    // and a message is put unless the query gives rates.
    if (!places_->hasDimensions()) {
        if (givesRates(query_)) return MessageId::None;
        Message_PutMessage({MessageId::DataSourceFeedsNoDimension, name_});
        return MessageId::None;
    }
    if (findings_.buildsCubes) prepareMeasures();

    // 0 means no limit. Otherwise it counts rows, not records.
    const std::uint32_t limit = testBuildRows();
    constexpr std::uint32_t Whole = 1000;  // of the gauge
    TRY(PGrssGaugeStart(openSource().reader().done() > 0 ? Whole : 0));
    while (limit == 0 || findings_.row < limit) {
        // Each block is shared out among all cores, which is worth it for more rows than others want at once.
        RowLimits limits{.rows = 4 * RowsOfBlock, .allAtHand = limit == 0};
        // Rounded up to whole records: with a limit of 10 and 4 elements, (10 - 0 + 3) / 4 gives 3
        // records, so 12 rows are read and the loop ends.
        if (limit != 0)
            limits.rows = std::min<std::size_t>(limits.rows, (limit - findings_.row + elements_ - 1) / elements_);
        TRY(openSource().nextBlock(limits));
        std::size_t records = openSource().block().rows();
        // A block may hold more records than were asked for; in a test the surplus is left out.
        if (limit != 0) records = std::min(records, limits.rows);
        if (records == 0) break;
        TRY(readBlock(records));
        TRY(progressSet(ProgressCounter::Record, findings_.row));
        if (const Outcome error = PGrssGaugeSet(static_cast<std::uint32_t>(openSource().reader().done() * Whole));
            error != MessageId::None)
            return error;
        if (CheckAbortRequest()) return MessageId::Cancelled;
    }
    return MessageId::None;
}

void SourcePass::prepareMeasures() {
    for (const CubeWork* cube : cubes_)
        for (const CubePlan::MeasurePlan& plan : cube->plan.measures()) {
            // Cubes can share a measure. It gets one feed, so its column is read once per block
            // whatever the number of cubes.
            const Ref<Measure> measure = plan.measure;
            if (plan.slot < 0 || plan.hidden ||
                std::ranges::find(measures_, measure, &MeasureFeed::measure) != measures_.end())
                continue;
            const Rollup rollup = MeasureRollup(measure);
            const Ref<Column> column = columnOf(measure, query_);
            // Without a column the rows themselves are counted.
            const bool countsRows = rollup == Rollup::CategoryCount || rollup == Rollup::CountAll;
            if (!column && !(countsRows && !MeasureIsRegular(measure))) continue;
            MeasureFeed& feed = measures_.emplace_back();
            feed.measure = measure;
            feed.column = column;
            feed.counts = rollup == Rollup::Count || rollup == Rollup::Any;
            feed.whole = hasWholeNumbers(measure);
            // A reader for each thread, because readValues() picks one by its worker number.
            // Measures that count rows get none, and that is how readValues() recognizes them.
            for (unsigned thread = 0; column && !countsRows && thread < platform::WorkPool::shared().threads();
                 ++thread)
                feed.readers.push_back(columnReader(column));
            // The lowest value is one further from zero than the highest: for Int16 the range is
            // -32768 to 32767.
            feed.highest = MeasureStoreType(measure) == MeasureStorage::Int16 ? 0x7FFF : 0x7FFFFFFF;
            feed.lowest = -feed.highest - 1;
        }
}

// The order matters: settle() must be through before anything is noted, as the notes need the new
// row count and have to know which rows were discarded.
Outcome SourcePass::readBlock(std::size_t records) {
    const std::size_t rows = records * elements_;
    places_->begin(rows);
    for (MeasureFeed& feed : measures_) {
        feed.values.resize(rows);
        // One list for each piece, so that threads working on different pieces never append to the
        // same one.
        feed.odd.assign(places_->pieces(), {});
    }
    // Values can't change categories, so both are read side by side.
    places_->inPieces([this](const RowPiece& piece, unsigned worker) {
        places_->lookUp(piece, worker);
        for (MeasureFeed& feed : measures_) readValues(feed, piece, worker);
    });
    TRY(places_->settle());
    TRY(childLimit_.check(build_.cubes));
    // Stands before the return below, so that a pass for categories only tells of open quotes as
    // well.
    if (openSource().block().openQuotes != 0) noteOpenQuotes(rows);
    if (!findings_.buildsCubes) return MessageId::None;
    reportErrors(rows);
    // Null for a measure that this source doesn't feed.
    const auto valuesOf = [this](Ref<Measure> measure) {
        const auto feed = std::ranges::find(measures_, measure, &MeasureFeed::measure);
        return feed != measures_.end() ? &feed->values : nullptr;
    };
    for (CubeWork* cube : cubes_) {
        // Discarded rows are counted too.
        cube->rows += rows;
        BlockRecords(cube->plan, *places_, valuesOf).addTo(*cube->records);
        if (cube->records->error() != MessageId::None) return cube->records->error();
    }
    return MessageId::None;
}

void SourcePass::readValues(MeasureFeed& feed, const RowPiece& piece, unsigned worker) const {
    if (feed.readers.empty()) {
        std::fill(&feed.values[piece.first], feed.values.data() + piece.end, 1.0);
        return;
    }
    const ColumnReader& reader = feed.readers[worker];
    MeasureFeed::OddRows& odd = feed.odd[piece.number];
    // With 12 elements, row 30 is element 6 of record 2.
    for (std::size_t row = piece.first; row < piece.end; ++row) {
        Status status;
        double value = reader.number(row / elements_, static_cast<unsigned>(row % elements_), status);
        if (status == Status::Ok && feed.whole && !feed.counts) {
            constexpr double Noise = 1e-6;  // of binary fractions
            const double whole = std::round(value);
            // 2.9999999 becomes 3 silently, while 2.5 becomes 3 and is noted as rounded.
            if (std::abs(whole - value) > Noise) odd.rounded.push_back(static_cast<std::uint32_t>(row));
            value = whole;
            // Checked after rounding, as it is the rounded number that must fit. A value out of
            // range is treated like an unreadable one.
            if (value < feed.lowest || value > feed.highest) status = Status::Error;
        }
        if (status == Status::Error) odd.errors.push_back(static_cast<std::uint32_t>(row));
        // Rows without a usable value get NoValue, so no number of an earlier block stays in the
        // reused vector.
        feed.values[row] = status != Status::Ok ? NoValue : feed.counts ? 1.0 : value;
    }
}

void SourcePass::reportErrors(std::size_t rows) {
    // findings_.row already includes this block. If it is 5000 after a block of 2000 rows, row 0
    // of the block is number 3001.
    const std::size_t before = findings_.row - rows;
    const auto note = [&](const MeasureFeed& feed, MessageId kind, std::uint32_t row) {
        Status status;
        // front() is there for each feed that comes here: without readers, readValues() returns
        // before it can note an odd row.
        findings_.odd.add(feed.column, kind, static_cast<std::uint32_t>(before + row + 1),
                          feed.readers.front().text(row / elements_, static_cast<unsigned>(row % elements_), status));
    };
    std::vector<std::pair<std::uint32_t, const MeasureFeed*>> errors;
    for (const MeasureFeed& feed : measures_)
        for (const MeasureFeed::OddRows& odd : feed.odd) {
            for (const std::uint32_t row : odd.errors)
                if (!places_->isDiscarded(row)) errors.emplace_back(row, &feed);
            for (const std::uint32_t row : odd.rounded)
                if (!places_->isDiscarded(row)) note(feed, MessageId::RoundedNumbers, row);
        }
    // Errors were gathered measure by measure, but the log shall follow the rows. A stable sort
    // keeps the measures in their order within a row.
    std::ranges::stable_sort(errors, {}, &std::pair<std::uint32_t, const MeasureFeed*>::first);
    for (const auto& [row, feed] : errors) {
        note(*feed, MessageId::UnreadableNumbers, row);
        const Message message(MessageId::InputErrorInRecord, before + row + 1, MeasureGetName(feed->measure), name_);
        constexpr int LogLevel = 3;
        BatchLogFile_LogMessage(message.text, LogLevel);
    }
}

void SourcePass::noteOpenQuotes(std::size_t rows) {
    const RowBlock& block = openSource().block();
    const std::size_t before = findings_.row - rows;
    for (Ref<Column> column; (column = QueryNextColumn(query_, column));) {
        if (ColumnExpVal(column)) continue;
        // Goes by records, not rows, as a quote belongs to the whole field. The number told is
        // that of the record's first row: with 12 elements, record 2 of the first block is row 25.
        for (std::size_t row = 0; row < block.rows(); ++row)
            if (const Field& field = block.field(row, ColumnOffset(column)); field.openQuote)
                findings_.odd.add(column, MessageId::OpenQuotes,
                                  static_cast<std::uint32_t>(before + row * elements_ + 1), field.view());
    }
}

// Tells what the pass found, and words the failure that ended it.
Outcome SourcePass::report(Outcome error) {
    // Conflicts don't stop the reading, so that their full number can be told; they fail the pass
    // here.
    if (error == MessageId::None && findings_.conflicts != 0) {
        Message_PutMessage({MessageId::CategoriesInTwoPaths, std::int64_t{findings_.conflicts}});
        return fail(MessageId::UniquenessViolation);
    }
    if (error == MessageId::None) {
        if (findings_.row == 0 && findings_.buildsCubes) {
            Message_PutMessage({MessageId::DataSourceEmpty, QueryGetName(query_)}, query_);
        }
        if (findings_.changedCodes != 0 && ApplicationHasPreSummarizedQuery()) {
            Message_PutMessage({MessageId::CodesNotUniqueForExternalRollup, DimensionGetName(findings_.changedCodesIn),
                                std::int64_t{findings_.changedCodes}});
        }
        if (findings_.unknownCodes != 0) {
            Message_PutMessage({MessageId::RecordsDiscarded, std::int64_t{findings_.unknownCodes}});
        }
        return MessageId::None;
    }
    // Before the first row was counted, the error speaks for itself and there is nothing to back
    // out.
    if (findings_.row == 0) return error;
    if (error != MessageId::Cancelled) session().backOut = true;
    if (error == MessageId::UniquenessViolation) return error;
    const MessageId message =
        error == MessageId::Cancelled ? MessageId::CategoryGenerationQuit : MessageId::CategoryGenerationStopped;
    // The original error goes along as the last argument, since the new message tells just where
    // the reading ended.
    return fail(message, findings_.row, QueryGetName(query_), error);
}

}  // namespace engine
