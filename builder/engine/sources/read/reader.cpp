#include "builder/engine/sources/read/reader.h"

#include <map>

#include "builder/engine/sources/read/delimitedreader.h"
#include "builder/engine/sources/read/fixedreader.h"
#include "builder/engine/sources/read/sqlreader.h"

namespace engine {
namespace {

template <class Reader>
std::unique_ptr<SourceReader> makeOne() {
    return std::make_unique<Reader>();
}

std::map<SourceType, ReaderMaker>& makers() {
    static std::map<SourceType, ReaderMaker> makers{
        {SourceType::DelimitedWithNames, makeOne<DelimitedReader>},
        {SourceType::Delimited, makeOne<DelimitedReader>},
        {SourceType::FixedText, makeOne<FixedLineReader>},
        {SourceType::FixedTextWithoutLineEnds, makeOne<FixedRecordReader>},
        {SourceType::PortableFile, makeOne<FixedRecordReader>},
        {SourceType::DataSource, makeOne<SqlReader>},
        {SourceType::KelvaneQuery, makeOne<SqlReader>},
    };
    return makers;
}

}  // namespace

FieldKind fieldKind(SqlType type) {
    switch (type) {
        case SqlType::SmallInt:
        case SqlType::Integer:
        case SqlType::BigInt:
            return FieldKind::Integer;
        case SqlType::Decimal:
            return FieldKind::Decimal;
        case SqlType::Real:
        case SqlType::Float:
            return FieldKind::Real;
        case SqlType::Date:
        case SqlType::Timestamp:
            return FieldKind::Date;
        case SqlType::Time:
            return FieldKind::Time;
        case SqlType::Interval:
            return FieldKind::Interval;
        default:
            return FieldKind::Text;
    }
}

ReaderRow::ReaderRow(std::initializer_list<SourceType> kinds, ReaderMaker maker) {
    for (const SourceType kind : kinds) makers()[kind] = maker;
}

std::unique_ptr<SourceReader> makeReader(SourceType kind) {
    const auto found = makers().find(kind);
    return found == makers().end() ? nullptr : found->second();
}

}  // namespace engine
