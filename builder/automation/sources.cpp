// Data sources that read files and databases, and their columns.
#include "builder/automation/sources.h"

#include <algorithm>

#include "builder/automation/items.h"
#include "builder/automation/lists.h"

namespace loomauto {
namespace {

// Refuses values with the program's own number before the settings are asked.
Members refusing(Members rows, bool (*isWrong)(const AutomationValue& value), Problem problem, const char* detail) {
    rows.front().write = [=, write = rows.front().write](const Object& self, const Values& values) {
        if (isWrong(values.front())) throw Trouble(problem, detail);
        return write(self, values);
    };
    return rows;
}

Members sourceType(std::vector<SourceType> types) {
    Members rows = fields<LwDataSource>({"SourceType"});
    rows.front().write = [types, write = rows.front().write](const Object& self, const Values& values) {
        const auto wanted = static_cast<SourceType>(automation::integerIn(values.front()).value_or(0));
        if (std::ranges::find(types, wanted) == types.end()) throw Trouble(Problem::WrongProperty, "SourceType");
        return write(self, values);
    };
    return rows;
}

bool isNoCubeChoice(const AutomationValue& value) {
    constexpr int Choices = 4;
    const int choice = automation::integerIn(value).value_or(0);
    return choice < 1 || choice > Choices;
}
bool isEmptyText(const AutomationValue& value) {
    return value.as<std::string>()->empty();
}

// What those have that read files or databases themselves.
Members queryRows(std::initializer_list<SourceType> types) {
    Members rows = sourceRows(types);
    join(rows, fields<LwDataSource>({"External", "LocalPath", "ColumnsLoaded", "DecimalPoint", "ThousandPoint"}));
    join(rows, list("Columns", classes::columns));
    return rows;
}

// ---- Lists

Object add(const Object& owner, std::optional<int> type) {
    struct New {
        ClassOf source;
        SourceType type;
    };
    constexpr New All[] = {{classes::fileSource, SourceType::DelimitedWithNames},
                           {classes::definitionSource, SourceType::DataSource},
                           {classes::databaseSource, SourceType::Access},
                           {classes::crosstabSource, SourceType::LotusCrosstab}};
    for (const New& each : All)
        if (each.source().number() == type.value_or(classes::fileSource().number()))
            return sessionOf(owner).add(each.source(), sessionOf(owner).model().newSource(each.type), owner);
    throw Trouble(Problem::WrongValue, "Type");
}

Object addColumn(const Object& owner) {
    const LwDataSource source = handleOf<LwDataSource>(owner);
    return sessionOf(owner).add(classes::column(), source.newColumn(), owner);
}

}  // namespace

Members sourceRows(std::initializer_list<SourceType> types) {
    Members rows = item();
    for (const Members& more : {
             deletes(),
             moves(),
             sourceType(types),
             fields<LwDataSource>(
                 {"Name", "Description", "SetsCurrentPeriod", "MaximizeSpeed", "ServerQuery", "GenerateCategories"}),
             refusing(fields<LwDataSource>({"GenerateDimvault"}), isNoCubeChoice, Problem::OutOfRange, ""),
             reads("IsAnyColumnMismatched", &LwDataSource::isMismatched),
         })
        join(rows, more);
    return rows;
}

const Class& classes::sources() {
    static const Class made{"lwDataSources",
                            43,
                            {
                                collectionByType(membersOf<ObjectType::Source>),
                                removes(membersOf<ObjectType::Source>),
                                addsByType(add),
                            }};
    return made;
}

const Class& classes::fileSource() {
    using enum SourceType;
    static const Class made{
        "lwFlatFileDataSource",
        8,
        {queryRows({DelimitedWithNames, Delimited, PortableFile, FixedText, FixedTextWithoutLineEnds, Dictionary})},
        {
            fields<LwDataSource>({"MultiProcess", "ServerPath", "CharacterType"}),
            refusing(fields<LwDataSource>({"FieldSeparator"}), isEmptyText, Problem::WrongProperty, "FieldSeparator"),
        }};
    return made;
}

const Class& classes::definitionSource() {
    static const Class made{"lwRqdDataSource",
                            9,
                            {queryRows({SourceType::DataSource})},
                            {fields<LwDataSource>({"MultiProcess", "ServerPath", "IsolationLevel", "SQLExpression"})}};
    return made;
}

const Class& classes::databaseSource() {
    using enum SourceType;
    static const Class made{
        "lwDbDataSource",
        10,
        {queryRows({Access, AccessQuery, DBase, Paradox, LotusDatabase, ExcelDatabase, FoxPro, Clipper})},
        {fields<LwDataSource>({"ServerPath", "DataRange"})}};
    return made;
}

const Class& classes::crosstabSource() {
    static const Class made{"lwCrossTabDataSource",
                            11,
                            {queryRows({SourceType::LotusCrosstab, SourceType::ExcelCrosstab})},
                            {fields<LwDataSource>({"RangeName"})}};
    return made;
}

const Class& classes::columns() {
    static const Class made{"lwColumns",
                            41,
                            {
                                collection(membersOf<ObjectType::Column>),
                                removes(membersOf<ObjectType::Column>),
                                adds(addColumn),
                            }};
    return made;
}

const Class& classes::column() {
    static const Class made{
        "lwColumn",
        12,
        {item(), deletes()},
        {
            fields<LwColumn>({"Name", "Description", "OriginalName", "StorageType", "Origin", "DataClass", "Position",
                              "DateInputFormat", "DateDegreeofDetail", "DateDegreeofDetailLevelName", "TimeArrayType",
                              "TimeArrayColumn", "ExpressionText"}),
            narrow<LwColumn, std::uint16_t>({"Size", "OutputScale", "Decimals", "TimeArrayStartMonth"}),
            narrow<LwColumn, std::int16_t>({"InputScale"}),
            checksExpression<LwColumn>(),
        }};
    return made;
}

}  // namespace loomauto
