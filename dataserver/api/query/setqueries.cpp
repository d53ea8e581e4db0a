// The exported queries that run category-set programs.
#include "dataserver/api/call.h"
#include "dataserver/api/qmds.h"
#include "dataserver/api/query/extendedquery.h"

namespace {

using namespace qmds;
using namespace qmds::api;

struct OptionName {
    std::uint32_t option;
    const char* name;
};
// Names reach the trace in the order of this table, whatever order the bits have. A bit without a
// row here adds no word to the trace.
constexpr OptionName optionNames[] = {
    {SetUseMissing, "use_missing"},
    {SetReturnValues, "return_values"},
    {SetReturnRankPositions, "return_rank_positions"},
    {SetReturnAllTies, "return_all_ties"},
    {SetRankWithRest, "rank_with_rest"},
    {SetReturnParents, "return_parents"},
    {SetSuppressNulls, "suppress_nulls"},
    {QueryReturnCategories, "return_categories"},
    {QueryReturnTextCode, "return_text_code"},
    {QueryReturnTextTag, "return_text_tag"},
    {QueryReturnTextLabel, "return_text_label"},
    {QueryReturnTextAlias, "return_text_alias"},
    {QueryReturnTextDescription, "return_text_description"},
    {QueryReturnTextCalculation, "return_text_calculation"},
    {QueryReturnTextQuery, "return_text_query"},
    {QueryReturnTextByteCode, "return_text_bytecode"},
    {QueryHasChildren, "has_children"},
    {QueryHasStepChildren, "has_stepchildren"},
    {QueryHasOffspring, "has_offspring"},
    {QueryHasParents, "has_parents"},
    {QueryHasStepParents, "has_stepparents"},
    {QueryHasForebears, "has_forebears"},
};

// Builds one line from "#", the label, a space and a name for each option bit that is set, and the
// program's description. With the label "options", SetUseMissing and SetReturnValues together
// begin "#options use_missing return_values". Nothing is built when the trace takes no details.
// The program must not be null, which both callers check before they come here.
void note(Trace& trace, const char* label, std::uint32_t options, const std::uint8_t* program) {
    if (!trace.details()) return;
    std::string line = std::string("#") + label;
    for (const auto& [option, name] : optionNames)
        if ((options & option) != 0) line.append(" ").append(name);
    // A program whose length can't be found is left out of the line without an error; the query
    // measures it again and reports the failure itself.
    if (const auto length = programLength(program, Kind::CategorySet))
        line += describeProgram({program, *length}, Kind::CategorySet);
    trace.note(line);
}

}  // namespace

extern "C" {

QmdsStatus qmdsGetCategorySet(QmdsConnection number, const std::uint8_t* program, std::uint32_t options,
                              QmdsCancelCallback cancel, QmdsCategorySet* set) {
    return call(Operation::GetCategorySet, number, [&](Connection& connection) -> QmdsStatus {
        if (program == nullptr || set == nullptr) return connection.fail(Error::InvalidArgument);
        *set = {};
        note(connection.process.trace, "options", options, program);
        // The driver is asked first. Any answer it gives, a failure too, is final; the program is
        // run here just when there is no answer.
        if (const auto offered = connection.offer(&QmdsDriverOps::GetCategorySet, program, options, cancel, set))
            return *offered;
        // Callers pass a bare pointer, so the length has to come from the instructions themselves.
        // A program that can't be measured fails before a run is set up.
        const auto length = programLength(program, Kind::CategorySet);
        if (!length) return connection.fail(length.error());
        QueryRun run(connection, cancel);
        const auto result = SetProgram(run, options).run({program, *length});
        if (!result) return connection.fail(result.error());
        *set = give(*result, options);
        return StatusOk;
    });
}

QmdsStatus qmdsQueryEx(QmdsConnection number, const QmdsId* context, const std::uint8_t* program, std::uint32_t options,
                       const QmdsId* measures, QmdsQueryExResult* result) {
    return call(
        Operation::QueryEx, number,
        [&](Connection& connection) -> QmdsStatus {
            if (program == nullptr || result == nullptr) return connection.fail(Error::InvalidArgument);
            *result = {};
            note(connection.process.trace, "Options", options, program);
            if (const auto offered =
                    connection.offer(&QmdsDriverOps::QueryEx, context, program, options, measures, result)) {
                // The driver's own result is kept as well, but not after a failure, so both ways
                // to a good answer end in keepResult.
                if (*offered == StatusOk) keepResult(connection, options, *result);
                return *offered;
            }
            // Set just when the driver has declined, since the driver got the context as an
            // argument. If the context is refused, its status goes back unchanged and nothing is
            // run.
            if (context != nullptr)
                if (const auto status = qmdsSetQueryContext(number, context)) return status;
            // The outcome is held instead of returned at once, so that the context is dealt with
            // on success and on failure. The inner scope also ends the QueryRun before the context
            // changes again.
            const auto answered = [&] {
                QueryRun run(connection);
                return ExtendedQuery(run, options, measures).run(program, *result);
            }();
            if (context != nullptr) qmdsSetQueryContext(number, nullptr);
            if (!answered) return connection.fail(answered.error());
            keepResult(connection, options, *result);
            return StatusOk;
        },
        IdList{context});
}

}  // extern "C"
