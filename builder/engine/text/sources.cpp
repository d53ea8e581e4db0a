// Data sources: queries with their columns.
#include "builder/engine/model/change.h"
#include "builder/engine/text/expressions.h"
#include "builder/engine/text/objects.h"

namespace engine {
namespace {

// ---- Columns

constexpr FormKeywords ColumnKeywords{Keyword::OrgName, Keyword::ColumnMake, Keyword::ColumnUpdate, Keyword::ColumnAdd};

// What a column statement says, gathered before any column is touched. The base holds the part
// that ColumnOk takes, so it can be copied out by itself.
struct ColumnText : ColumnSettings {
    std::string originalName, referenceName, description;
    std::string typed;  // the expression of a package column
    ColumnOrigin origin = ColumnOrigin::Source;
    ExpressionText expression;
    // Set once the statement gives the column a name of its own, which columnOf then prefers to
    // the one in the source.
    bool named = false;
};

using ColumnRow = Rows<ColumnText>;

const PropertyTable<ColumnText>& columnProperties() {
    // readColumn demands Origin right behind the head, so its row must stay first and be written
    // always.
    static const PropertyTable<ColumnText> table{
        always(ColumnRow::choice(Keyword::Origin, &ColumnText::origin, MessageId::KeywordsColumnOrigins)),
        always(ColumnRow::number(Keyword::Offset, &ColumnText::offset)),
        {Keyword::Column,
         [](Reader& reader, ColumnText& column) {
             // Reading has to set named as well, which is why this row isn't a plain exactText.
             column.name = reader.exactText();
             column.named = true;
         },
         [](Writer& writer, Keyword word, const ColumnText& column) {
             writer.word(word);
             writer.exactText(column.name);
         }},
        ColumnRow::text(Keyword::FramewellAttribute, &ColumnText::referenceName),
        ColumnRow::choice(Keyword::Storage, &ColumnText::storage, MessageId::KeywordsColumnStorages),
        ColumnRow::choice(Keyword::Format, &ColumnText::dateInput, MessageId::KeywordsDateInputs),
        ColumnRow::choice(Keyword::DateLevel, &ColumnText::dateDetail, MessageId::KeywordsDateDetails),
        ColumnRow::number(Keyword::Scale, &ColumnText::scale),
        ColumnRow::number(Keyword::Size, &ColumnText::width),
        ColumnRow::number(Keyword::Decimals, &ColumnText::decimals),
        ColumnRow::choice(Keyword::Class, &ColumnText::dataClass, MessageId::KeywordsDataClasses),
        ColumnRow::number(Keyword::InputScale, &ColumnText::inputScale),
        ColumnRow::choice(Keyword::TimeArray, &ColumnText::timeArray, MessageId::KeywordsTimeArrays),
        ColumnRow::text(Keyword::Detail, &ColumnText::detailLevel),
        ColumnRow::number(Keyword::TimeArrayMonth, &ColumnText::timeArrayStartMonth),
        ColumnRow::exactText(Keyword::TimeArrayCol, &ColumnText::timeColumn),
        calculation<ColumnText>(),
        {Keyword::ExpMark, [](Reader& reader, ColumnText& column) { column.typed = reader.verbatim(); },
         [](Writer& writer, Keyword, const ColumnText& column) { writer.marked(column.typed); },
         [](const ColumnText& column, const ColumnText&) { return column.typed.empty(); }},
        description<ColumnText>(Keyword::ColumnInfo),
    };
    return table;
}

// An update starts from this record, so whatever its statement leaves out keeps its present value.
// writeColumn writes from the same record.
ColumnText load(Ref<Column> column) {
    ColumnText text;
    // Assigns the base part alone; the fields of ColumnText itself follow one by one.
    static_cast<ColumnSettings&>(text) = columnSettings(column);
    text.originalName = ColumnGetOrgName(column);
    text.referenceName = ColumnGetRefName(column);
    text.typed = AttributeGetExp(column);
    text.origin = ColumnOriginOf(column);
    text.description = descriptionOf(column);
    text.expression = {.known = ColumnExpVal(column), .owner = ObjectType::Column};
    return text;
}

// The kind of value that a column's calculation has to give: every class other than Date and
// Description counts as a number.
ValueKind resultKind(Ref<Column> column) {
    if (column->dataClass == DataClass::Date) return ValueKind::Date;
    return column->dataClass == DataClass::Description ? ValueKind::Char : ValueKind::Number;
}

void apply(Reader& reader, Ref<Column> column, ColumnText& text, StatementForm form) {
    // A column without a name of its own goes by the one it has in the source. This must come
    // before the settings are copied below.
    if (text.name.empty()) text.name = text.originalName;
    ColumnSetOrgName(column, text.originalName);
    change(column, &Column::origin, text.origin);
    ColumnSetRefName(column, text.referenceName);
    AttributeSetExp(column, text.typed);
    // The other columns of a time array, and its date column, may come later.
    const bool array = text.timeArray > TimeArray::Off;
    // The column is checked twice if it has a time array: now without the array, so that it exists
    // under its name for other columns, and later with all settings.
    ColumnSettings settings = text;
    if (array) {
        settings.timeArray = TimeArray::Off;
        settings.timeColumn.clear();
        // Holds copies, because the text belongs to readColumn and is gone when this runs.
        reader.later([column, all = ColumnSettings(text)] {
            const bool dated = bool(QueryFindColumnByName(column->query, all.timeColumn));
            return dated ? ColumnOk(column, all) : MessageId::TimeArrayNeedsDateColumn;
        });
    }
    reader.check(ColumnOk(column, settings));
    setDescription(column, text.description);
    if (text.origin == ColumnOrigin::Generated) QuerySetColumnsLoaded(column->query);
    // An update that gives no expression keeps the calculation. The other forms go on even without
    // one.
    if (form == StatementForm::Update && !text.expression.given) return;
    text.expression.owner = ObjectType::Column;
    reader.later([&reader, column, expression = text.expression] {
        // Statements read in the meantime may have left another query in the context.
        reader.context.query = column->query;
        const Ref<Calculation> calculation = makeCalculation(reader, expression);
        checkCalculation(reader, calculation, ObjectType::Column, ColumnGetName(column), resultKind(column));
        // If nothing has changed, the new calculation is removed and the column keeps its old one;
        // otherwise the column gets the new one.
        return sameCalculation(calculation, column->calculation) ? (CalcRemove(calculation), MessageId::None)
                                                                 : ColumnSetExpVal(column, calculation);
    });
}

// The column that a statement is about. Two can have one name in the source, so their own names tell them apart. One
// that this text has made already would be changed by a second of its name without a word.
Ref<Column> columnOf(Reader& reader, const Reference& head, const ColumnText& text) {
    // Take two columns that are both "Date" in the source, the second with the name "Date 2" of
    // its own. The search for "Date 2" comes first and finds the right one; the source's name is
    // tried only after that.
    Reference named = head;
    if (text.named && !text.name.empty()) named.name = text.name;
    const auto isMade = [&reader](Ref<Column> column) {
        // readColumn notes each column it creates under this message and the column's id, so ids
        // and not names are compared.
        return reader.madeNames.contains({MessageId::ColumnNameTaken, std::to_string(column->id)});
    };
    Ref<Column> column = reader.find<Column>(named, Target::Column);
    if (column && isMade(column)) {
        // The same name twice in one text is an error. A column made here that was found although
        // its name differs is just no match, and the search goes on.
        if (column->name.view() == NormalizeName(named.name))
            reader.refuse(Outcome(MessageId::ColumnNameTaken, named.name));
        column = {};
    }
    if (!column) column = reader.find<Column>(head, Target::Column);
    // Nothing is returned if this column too was made by this text, and the caller then creates a
    // new one.
    return column && !isMade(column) ? column : Ref<Column>();
}

void readColumn(Reader& reader, StatementForm form) {
    Subject subject{form, reader.reference(), {}};
    if (reader.atText()) subject.head.name += reader.exactText();
    // The named query becomes that of the context, and a new column is created in it further down.
    // So this comes before the search for the column.
    if (reader.take(Keyword::DataSource)) reader.context.query = reader.need<Query>(reader.reference(), Target::Query);
    if (form == StatementForm::Update) subject.known = reader.find(subject.head, Target::Column);
    Ref<Column> column = subject.as<Column>();
    if (form == StatementForm::Update && !column) reader.refuse();
    ColumnText text;
    // Must come before the properties are read, which then overwrite only what the statement
    // gives.
    if (form == StatementForm::Update) text = load(column);
    // An update whose head has no name keeps the original name that was loaded.
    if (!subject.head.name.empty()) text.originalName = subject.head.name;
    if (form != StatementForm::Update && reader.peekKeyword() != Keyword::Origin) reader.syntaxError();
    columnProperties().read(reader, text);
    // Another column may follow at once, since readQuery takes them in a loop; only then may the
    // statement go on here.
    if (reader.peekKeyword() != Keyword::OrgName) reader.complete();
    // Add never looks for a present column and so always creates one, while Update has found its
    // own above.
    if (form == StatementForm::Plain || form == StatementForm::Make) column = columnOf(reader, subject.head, text);
    if (!column) {
        const Ref<Query> query = reader.context.query;
        if (!query) reader.refuse();
        // Created only after the whole text was read, so a syntax error leaves no half-made column
        // behind.
        column = reader.made(ColumnCreate(reader.newId(subject.head), query, text.originalName, text.origin));
        ColumnListLink(column);
        // From now on columnOf won't give this column to a later statement of the same text.
        reader.madeNames.insert({MessageId::ColumnNameTaken, std::to_string(column->id)});
    }
    apply(reader, column, text, form);
}

// ---- Queries

constexpr FormKeywords QueryKeywords{Keyword::DataSource, Keyword::DataSourceMake, Keyword::DataSourceUpdate,
                                     Keyword::DataSourceAdd};

// Like ColumnText, with the settings for QueryOk in the base. Database and associations have
// readers of their own and are therefore kept apart.
struct QueryText : QuerySettings {
    Reference parent;
    std::string description;
    bool columnsLoaded = false, ofPackage = false;
    DatabaseText database;
    AssociationTexts associations;
};

using QueryRow = Rows<QueryText>;

// A kind of source that has no place in the list of words.
constexpr SourceType KelvaneQueryType = SourceType::KelvaneQuery;

// Takes the usual row for a choice and wraps its two functions, so that one word more is
// understood.
Property<QueryText> sourceType() {
    Property<QueryText> row =
        QueryRow::choice(Keyword::SourceType, &QueryText::sourceType, MessageId::KeywordsSourceTypes);
    // The old function is copied out before row.read is replaced; calling row.read from inside
    // would only lead back to the wrapper.
    const auto read = row.read;
    row.read = [read](Reader& reader, QueryText& query) {
        // The additional word is tried first, and everything else goes to the usual list.
        if (reader.take(Keyword::KelvaneQuery))
            query.sourceType = KelvaneQueryType;
        else
            read(reader, query);
    };
    const auto write = row.write;
    row.write = [write](Writer& writer, Keyword word, const QueryText& query) {
        // The counterpart of reading: this kind gets its own word, so that what was written can be
        // read again.
        if (query.sourceType != KelvaneQueryType) return write(writer, word, query);
        writer.word(word);
        writer.word(Keyword::KelvaneQuery);
    };
    return row;
}

const PropertyTable<QueryText>& queryProperties() {
    static const PropertyTable<QueryText> table{
        QueryRow::optionalReference(Keyword::KelvaneParent, &QueryText::parent),
        QueryRow::character(Keyword::Separator, &QueryText::fieldSeparator),
        sourceType(),
        QueryRow::choice(Keyword::CharacterSet, &QueryText::characterType, MessageId::KeywordsCharacterTypes),
        QueryRow::character(Keyword::DecimalSep, &QueryText::decimalPoint),
        QueryRow::character(Keyword::ThousandSep, &QueryText::thousandsSeparator),
        QueryRow::flag(Keyword::Columns, &QueryText::columnsLoaded),
        QueryRow::choice(Keyword::Timing, &QueryText::status, MessageId::KeywordsSourceStatuses),
        QueryRow::exactText(Keyword::Source, &QueryText::clientPath),
        QueryRow::exactText(Keyword::SourceServerPath, &QueryText::serverPath),
        QueryRow::text(Keyword::ColumnsRange, &QueryText::columnsRange),
        QueryRow::text(Keyword::DataRange, &QueryText::dataRange),
        description<QueryText>(Keyword::SourceInfo),
        QueryRow::flag(Keyword::EnableMultiProcess, &QueryText::multiProcess),
        QueryRow::flag(Keyword::SetCurrent, &QueryText::setsCurrentPeriod),
        QueryRow::flag(Keyword::ServerSource, &QueryText::onServer),
        QueryRow::flag(Keyword::DataSourceIsFramewell, &QueryText::ofPackage),
        QueryRow::flag(Keyword::PreAggregate, &QueryText::preAggregate),
        QueryRow::flag(Keyword::Speed, &QueryText::deepDrillDown),
        QueryRow::flag(Keyword::Presummarized, &QueryText::preSummarized),
        columnOf<QueryText>(Keyword::Association, AssociationRole::Source),
    };
    return table;
}

QueryText load(Ref<Query> query) {
    QueryText text;
    static_cast<QuerySettings&>(text) = querySettings(query);
    // Without a query only the part from querySettings is filled, and the rest keeps its defaults.
    if (!query) return text;
    text.parent = QueryParent(query);
    text.description = descriptionOf(query);
    text.columnsLoaded = QueryColumnsLoaded(query);
    text.ofPackage = QueryIsFlarelQuery(query);
    text.database = databaseText(QueryDms(query));
    return text;
}

// New settings: those that a new query has, whatever its user's region is.
QueryText freshQuery() {
    QueryText text;
    text.fieldSeparator = ',';
    return text;
}

void readQuery(Reader& reader, StatementForm form) {
    const Subject subject = readSubject(reader, form, Target::Query);
    Ref<Query> query = subject.as<Query>();
    QueryText text = form == StatementForm::Update ? load(query) : freshQuery();
    if (!subject.head.name.empty()) text.name = subject.head.name;
    // Properties of the query and of its database may be mixed in any order. Each round gives the
    // next word to the first reader that knows it, and the loop ends when none does.
    while (queryProperties().read(reader, text) || databaseProperties().read(reader, text.database) ||
           passOverForeign(reader)) {
    }
    readAssociations(reader, text.associations);
    // Columns may follow as part of this statement, so it needn't be complete before the first
    // OrgName.
    if (reader.peekKeyword() != Keyword::OrgName) reader.complete();
    // Only a new query gets its parent here; one that exists already stays where it is.
    if (!query) {
        query = reader.made(QueryCreate(reader.newId(subject.head)));
        Ref<PackageSource> package = reader.find<PackageSource>(text.parent, Target::PackageSource);
        // A query marked as belonging to a package, but without a parent that can be found, goes
        // to the package of the context.
        if (!package && text.ofPackage) package = reader.context.package;
        QuerySetParent(query, package);
        QueryListLink(query);
    }
    // The columns read at the end are created in this query, so it must be in the context by then.
    reader.context.query = query;
    reader.check(QueryOk(query, text));
    if (text.columnsLoaded)
        QuerySetColumnsLoaded(query);
    else
        QueryClearColumnsLoaded(query);
    setDescription(query, text.description);
    // A definition is made only when the statement gives something for it, so that a query without
    // a database stays without one.
    if (query->database || isGiven(text.database)) {
        if (!query->database) edit(query).database = makeDatabaseDefinition(query);
        applyDatabase(reader, query->database, text.database);
    }
    applyAssociations(reader, query, text.associations, form);
    // Its columns belong to the same statement.
    if (form != StatementForm::Update)
        while (reader.take(Keyword::OrgName)) readColumn(reader, StatementForm::Plain);
}

// The table of statements holds functions that take just the reader, so each form gets a function
// of its own.
template <StatementForm Form>
void query(Reader& reader) {
    readQuery(reader, Form);
}
template <StatementForm Form>
void column(Reader& reader) {
    readColumn(reader, Form);
}

}  // namespace

std::span<const Statement> sourceStatements() {
    using enum StatementForm;
    // Static, because the span that is returned goes on pointing to it after the call.
    static constexpr Statement Statements[] = {
        {QueryKeywords.plain, query<Plain>, Section::Queries},
        {QueryKeywords.make, query<Make>},
        {QueryKeywords.update, query<Update>},
        {QueryKeywords.add, query<Add>},
        {ColumnKeywords.plain, column<Plain>, Section::Queries},
        {ColumnKeywords.make, column<Make>},
        {ColumnKeywords.update, column<Update>},
        {ColumnKeywords.add, column<Add>},
    };
    return Statements;
}

void writeColumn(Writer& writer, StatementForm form, Ref<Column> column) {
    static const ColumnText Fresh;
    const ColumnText text = load(column);
    writer.word(ColumnKeywords.of(form));
    // The name must go on to match the source's, whatever quotes it holds.
    if (writer.withIds) writer.number(column->id);
    // Written even behind an id, since readColumn takes the original name from the head.
    writer.exactText(text.originalName);
    // A plain column stands behind its query and belongs to it. The other forms stand alone and
    // must name the query, in the place where readColumn looks for it: behind the head and before
    // the properties.
    if (form != StatementForm::Plain) {
        writer.word(Keyword::DataSource);
        writer.reference(column->query);
    }
    columnProperties().write(writer, form, text, Fresh);
    writer.endStatement();
}

void writeQuery(Writer& writer, StatementForm form, Ref<Query> query) {
    const QueryText text = load(query);
    writer.word(QueryKeywords.of(form));
    writer.head(query->id, query->name.view());
    queryProperties().write(writer, form, text, freshQuery());
    // The empty record stands for a new database definition, as freshQuery does for the query
    // above.
    if (query->database) databaseProperties().write(writer, form, text.database, {});
    // Comes after the properties because readQuery takes the associations when its loop has ended.
    // Columns aren't written here; they are up to the caller, through writeColumn.
    writeAssociations(writer, query);
    writer.endStatement();
}

}  // namespace engine
