// Prints the rows of any data source, whatever its kind.
//
//   rows FlatFile sales.csv
//   rows FlatFile sales.txt tab
//   rows ExcelDatabase sales.xls 'Sheet1$'
//   rows DataSource sales.rqd
#include <cstdio>
#include <cstring>
#include <filesystem>

#include "builder/engine/sources/querydefinition.h"
#include "builder/engine/sources/read/sourcesession.h"

using namespace engine;

namespace {

// Each kind is compared with the list entry that stands at its value less one, so SourceType and
// the keyword list must keep the same order. The match is exact, and a word that isn't found gives
// None.
SourceType kindOf(std::string_view keyword) {
    for (auto kind = SourceType::DelimitedWithNames; kind <= SourceType::KelvaneQuery;
         kind = static_cast<SourceType>(static_cast<int>(kind) + 1))
        if (language::listEntry(MessageId::KeywordsSourceTypes, static_cast<std::size_t>(kind) - 1) == keyword)
            return kind;
    return SourceType::None;
}

// A definition file names the database and the SQL.
Outcome addDefinition(SourceSpec& spec) {
    QueryDefinition file;
    const Outcome error = ReadQueryDefinitionFile(spec.path, 0, spec.path, file);
    if (error != MessageId::None) return error;
    spec.sql = file.sql;
    for (const QueryDefinition::Database& database : file.databases) {
        std::string text = database.connection;  // what the driver takes stands behind the third ";"
        // Each turn drops the text up to and including the next ";": "a;b;c;d;e" becomes
        // "b;c;d;e", then "c;d;e", then "d;e". Without a ";" the bound is the last character, so
        // the whole text goes. An empty text stays empty, as size() - 1 wraps round and the 1
        // added brings it back to 0.
        for (int field = 0; field < 3; ++field) text.erase(0, std::min(text.find(';'), text.size() - 1) + 1);
        spec.connections.push_back({.name = database.name, .type = {}, .text = text});
    }
    return error;
}

// The result is the exit status, so main can return it at once: 0 lets it go on, 1 means that the
// text is already printed.
int report(Outcome error) {
    if (error == MessageId::None) return 0;
    std::fprintf(stderr, "%s\n", error.text().c_str());
    return 1;
}

}  // namespace

int main(int count, char** arguments) {
    SourceSpec spec;
    if (count > 2) {
        spec.kind = kindOf(arguments[1]);
        spec.path = std::filesystem::absolute(arguments[2]);
    }
    if (count > 3) {
        // One argument fills both fields, since it is a separator or a table depending on the
        // kind. Only "tab" is spelled out; of other words the first character counts.
        spec.separator = std::strcmp(arguments[3], "tab") == 0 ? '\t' : arguments[3][0];
        spec.dataRange = arguments[3];
    }
    auto reader = makeReader(spec.kind);
    if (!reader) {
        std::fprintf(
            stderr,
            "usage: rows KIND FILE [SEPARATOR or TABLE]\n"
            "kinds: FlatFile_ColNames, FlatFile, Fixed_ASCII, DataSource, Access, AccessQuery, DBase, Paradox,\n"
            "       Lotus123Crosstab, ExcelCrosstab, Lotus123Database, ExcelDatabase, Foxpro, Clipper\n");
        return 2;
    }
    if (spec.kind == SourceType::DataSource)
        if (const int failed = report(addDefinition(spec))) return failed;
    SourceSession source;
    if (const int failed = report(source.open(spec, std::move(reader)))) return failed;

    Outcome error = MessageId::None;
    // The loop ends after the last row and on a failure alike. Only error tells them apart, so it
    // is reported behind the loop, when the rows read before are already printed.
    for (bool newRecord; source.nextRow(newRecord, error);) {
        const std::size_t fields = source.block().fields(source.row());
        for (std::size_t slot = 0; slot < fields; ++slot) {
            Status status;
            const ColumnReader column(source, {.slot = static_cast<int>(slot), .width = LongestText});
            std::printf("%s%s", slot ? "\t" : "", std::string(column.text(status)).c_str());
        }
        std::printf("\n");
    }
    return report(error);
}
