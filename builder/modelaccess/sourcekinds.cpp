/*
 * Answers what is known of each type of source from one constant table. Callers get a view of the
 * whole table, a single row by its type, or pointers to the rows on offer. Those pointers lead
 * into the table itself, so they stay valid while the program runs and nobody has to free them.
 * Nothing here changes state, so the functions can be called in any order.
 */
#include "builder/modelaccess/sourcekinds.h"

#include <algorithm>

namespace modelaccess {
namespace {

using enum SourceOption;
using Id = MessageId;
using Type = SourceType;

// The order of the rows is the order in which sourceKinds() and offeredKinds() give them.
// SourceType::Package has no row. The two Kelvane types share their messages and differ in their
// option, DataRange for KelvaneQuery.
constexpr SourceKind Kinds[] = {
    {Type::DataSource, Id::TypeQueryDefinition, Id::FilterQueryDefinition, Id::NewNameDataSource, false, true,
     IsolationLevel},
    {Type::DelimitedWithNames, Id::TypeDelimitedWithNames, Id::FilterDelimitedWithNames, Id::NewNameDelimitedWithNames,
     true, true, CharacterSet},
    {Type::Delimited, Id::TypeDelimited, Id::FilterDelimited, Id::NewNameDelimited, true, true, CharacterSet},
    {Type::DBase, Id::TypeDBase, Id::FilterDBase, Id::NewNameDBase, false, false, CharacterSet},
    {Type::Access, Id::TypeAccess, Id::FilterAccess, Id::NewNameAccess, false, false, DataRange},
    {Type::AccessQuery, Id::TypeAccessQuery, Id::FilterAccessQuery, Id::NewNameAccessQuery, false, false, DataRange},
    {Type::Paradox, Id::TypeParadox, Id::FilterParadox, Id::NewNameParadox, false, false, None},
    {Type::LotusCrosstab, Id::TypeLotusCrosstab, Id::FilterLotusCrosstab, Id::NewNameLotusCrosstab, false, false, None},
    {Type::ExcelCrosstab, Id::TypeExcelCrosstab, Id::FilterExcelCrosstab, Id::NewNameExcelCrosstab, false, false, None},
    {Type::LotusDatabase, Id::TypeLotusDatabase, Id::FilterLotusDatabase, Id::NewNameLotusDatabase, false, false,
     DataRange},
    {Type::ExcelDatabase, Id::TypeExcelDatabase, Id::FilterExcelDatabase, Id::NewNameExcelDatabase, false, false,
     DataRange},
    {Type::PortableFile, Id::TypePortableFile, Id::FilterPortableFile, Id::NewNamePortableFile, false, true,
     CharacterSet},
    {Type::FoxPro, Id::TypeFoxPro, Id::FilterFoxPro, Id::NewNameFoxPro, false, false, CharacterSet},
    {Type::Clipper, Id::TypeClipper, Id::FilterClipper, Id::NewNameClipper, false, false, CharacterSet},
    {Type::FixedText, Id::TypeFixedText, Id::FilterFixedText, Id::NewNameFixedText, false, true, CharacterSet},
    {Type::FixedTextWithoutLineEnds, Id::TypeFixedTextWithoutLineEnds, Id::FilterFixedTextWithoutLineEnds,
     Id::NewNameFixedTextWithoutLineEnds, false, true, CharacterSet},
    {Type::PackageRecord, Id::TypeKelvane, Id::FilterKelvane, Id::NewNameKelvane, false, true, None},
    {Type::KelvaneQuery, Id::TypeKelvane, Id::FilterKelvane, Id::NewNameKelvane, false, true, DataRange},
};

}  // namespace

std::span<const SourceKind> sourceKinds() {
    return Kinds;
}

// Returns null for a type without a row, such as SourceType::Package, so callers must check before
// using the result.
const SourceKind* sourceKind(SourceType type) {
    const auto found = std::ranges::find(Kinds, type, &SourceKind::type);
    return found == std::end(Kinds) ? nullptr : found;
}

bool isKelvane(SourceType type) {
    return type == SourceType::PackageRecord || type == SourceType::KelvaneQuery;
}

std::vector<const SourceKind*> offeredKinds(KelvaneKinds kelvane) {
    std::vector<const SourceKind*> offered;
    for (const SourceKind& kind : Kinds) {
        // KelvaneKinds::None leaves out both Kelvane rows and All keeps both; any other value
        // drops KelvaneQuery but keeps PackageRecord.
        const bool left = (kind.type == Type::KelvaneQuery && kelvane != KelvaneKinds::All) ||
                          (kind.type == Type::PackageRecord && kelvane == KelvaneKinds::None);
        if (!left) offered.push_back(&kind);
    }
    return offered;
}

}  // namespace modelaccess
