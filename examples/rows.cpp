// Prints the rows of any data source, whatever its kind.
//
//   rows FlatFile sales.csv
//   rows FlatFile sales.txt tab
#include <cstdio>
#include <cstring>

#include "builder/engine/da/read/sourcesession.h"

using namespace engine;

namespace {

SourceType kindOf(std::string_view keyword) {
    for (auto kind = SourceType::DelimitedWithNames; kind <= SourceType::KelvaneQuery;
         kind = static_cast<SourceType>(static_cast<int>(kind) + 1))
        if (language::listEntry(MessageId::KeywordsSourceTypes, static_cast<std::size_t>(kind) - 1) == keyword)
            return kind;
    return SourceType::None;
}

int report(MessageId error) {
    if (error == MessageId::None) return 0;
    std::fprintf(stderr, "%s\n", language::Message_SubstituteParameters(error).text.c_str());
    return 1;
}

}  // namespace

int main(int count, char** arguments) {
    SourceSpec spec;
    if (count > 2) {
        spec.kind = kindOf(arguments[1]);
        spec.path = arguments[2];
    }
    if (count > 3) spec.separator = std::strcmp(arguments[3], "tab") == 0 ? '\t' : arguments[3][0];
    auto reader = makeReader(spec.kind);
    if (!reader) {
        std::fprintf(stderr, "usage: rows KIND FILE [SEPARATOR]\nkinds: FlatFile_ColNames, FlatFile, Fixed_ASCII\n");
        return 2;
    }
    SourceSession source;
    if (const int failed = report(source.open(spec, std::move(reader)))) return failed;

    MessageId error = MessageId::None;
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
