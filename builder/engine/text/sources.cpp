// Data sources: queries with their columns.
#include "builder/engine/model/change.h"
#include "builder/engine/text/objects.h"

namespace engine {
namespace {

// ---- Columns

constexpr FormKeywords ColumnKeywords{Keyword::OrgName, Keyword::ColumnMake, Keyword::ColumnUpdate, Keyword::ColumnAdd};

struct ColumnText : ColumnSettings {
    std::string originalName, referenceName, description;
    ColumnOrigin origin = ColumnOrigin::Source;
    bool named = false;
};

using ColumnRow = Rows<ColumnText>;

const PropertyTable<ColumnText>& columnProperties() {
    static const PropertyTable<ColumnText> table{
        always(ColumnRow::choice(Keyword::Origin, &ColumnText::origin, MessageId::KeywordsColumnOrigins)),
        always(ColumnRow::number(Keyword::Offset, &ColumnText::offset)),
        {Keyword::Column,
         [](Reader& reader, ColumnText& column) {
             column.name = reader.text();
             column.named = true;
         },
         [](Writer& writer, Keyword word, const ColumnText& column) {
             writer.word(word);
             writer.text(column.name);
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
        ColumnRow::text(Keyword::TimeArrayCol, &ColumnText::timeColumn),
        description<ColumnText>(Keyword::ColumnInfo),
    };
    return table;
}

ColumnText load(Ref<Column> column) {
    ColumnText text;
    static_cast<ColumnSettings&>(text) = columnSettings(column);
    text.originalName = ColumnGetOrgName(column);
    text.referenceName = ColumnGetRefName(column);
    text.origin = ColumnOriginOf(column);
    text.description = descriptionOf(column);
    return text;
}

void apply(Reader& reader, Ref<Column> column, ColumnText& text) {
    if (text.name.empty()) text.name = text.originalName;
    ColumnSetOrgName(column, text.originalName);
    change(column, &Column::origin, text.origin);
    ColumnSetRefName(column, text.referenceName);
    // The other columns of a time array, and its date column, may come later.
    const bool array = text.timeArray > TimeArray::Off;
    ColumnSettings settings = text;
    if (array) {
        settings.timeArray = TimeArray::Off;
        settings.timeColumn.clear();
        reader.later([column, all = ColumnSettings(text)] { return ColumnOk(column, all); });
    }
    reader.check(ColumnOk(column, settings));
    setDescription(column, text.description);
    if (text.origin != ColumnOrigin::Manual) QuerySetColumnsLoaded(column->query);
}

void readColumn(Reader& reader, StatementForm form) {
    Subject subject{form, reader.reference(), {}};
    if (reader.take(Keyword::DataSource)) reader.context.query = reader.need<Query>(reader.reference(), Target::Query);
    if (form != StatementForm::Add) subject.known = reader.find(subject.head, Target::Column);
    Ref<Column> column = subject.as<Column>();
    const Ref<Query> query = reader.context.query;
    if (form == StatementForm::Update ? !column : !column && !query) reader.refuse();
    ColumnText text;
    if (form == StatementForm::Update) text = load(column);
    if (!subject.head.name.empty()) text.originalName = subject.head.name;
    if (form != StatementForm::Update && reader.peekKeyword() != Keyword::Origin) reader.syntaxError();
    columnProperties().read(reader, text);
    if (reader.peekKeyword() != Keyword::OrgName) reader.complete();
    if (!column) {
        column = reader.made(ColumnCreate(reader.newId(subject.head), query, text.originalName, text.origin));
        ColumnListLink(column);
    }
    apply(reader, column, text);
}

// ---- Queries

constexpr FormKeywords QueryKeywords{Keyword::DataSource, Keyword::DataSourceMake, Keyword::DataSourceUpdate,
                                     Keyword::DataSourceAdd};

struct QueryText : QuerySettings {
    Reference parent;
    std::string description, sql, definitionFile;
    std::vector<Reference> signOns;
    std::uint32_t isolation = 0;
    std::int64_t stamp = -1;
    bool columnsLoaded = false, ofPackage = false, userEditable = false, hasDatabase = false;
    AssociationTexts associations;
};

using QueryRow = Rows<QueryText>;

// A kind of source that has no place in the list of words.
constexpr SourceType KelvaneQueryType = SourceType::KelvaneQuery;

Property<QueryText> sourceType() {
    Property<QueryText> row =
        QueryRow::choice(Keyword::SourceType, &QueryText::sourceType, MessageId::KeywordsSourceTypes);
    const auto read = row.read;
    row.read = [read](Reader& reader, QueryText& query) {
        if (reader.take(Keyword::KelvaneQuery))
            query.sourceType = KelvaneQueryType;
        else
            read(reader, query);
    };
    const auto write = row.write;
    row.write = [write](Writer& writer, Keyword word, const QueryText& query) {
        if (query.sourceType != KelvaneQueryType) return write(writer, word, query);
        writer.word(word);
        writer.word(Keyword::KelvaneQuery);
    };
    return row;
}

const PropertyTable<QueryText>& queryProperties() {
    constexpr auto hasDatabase = +[](const QueryText& query) { return query.hasDatabase; };
    static const PropertyTable<QueryText> table{
        QueryRow::optionalReference(Keyword::KelvaneParent, &QueryText::parent),
        QueryRow::character(Keyword::Separator, &QueryText::fieldSeparator),
        sourceType(),
        QueryRow::choice(Keyword::CharacterSet, &QueryText::characterType, MessageId::KeywordsCharacterTypes),
        QueryRow::character(Keyword::DecimalSep, &QueryText::decimalPoint),
        QueryRow::character(Keyword::ThousandSep, &QueryText::thousandsSeparator),
        QueryRow::flag(Keyword::Columns, &QueryText::columnsLoaded),
        QueryRow::choice(Keyword::Timing, &QueryText::status, MessageId::KeywordsSourceStatuses),
        QueryRow::text(Keyword::Source, &QueryText::clientPath),
        QueryRow::text(Keyword::SourceServerPath, &QueryText::serverPath),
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
        when(hasDatabase, QueryRow::longText(Keyword::SQL, &QueryText::sql)),
        when(hasDatabase, QueryRow::number(Keyword::Isolation, &QueryText::isolation)),
        when(hasDatabase, QueryRow::flag(Keyword::UserEditable, &QueryText::userEditable)),
        {Keyword::SourceSignonList,
         [](Reader& reader, QueryText& query) { query.signOns = reader.references(); },
         [](Writer& writer, Keyword word, const QueryText& query) {
             writer.word(word);
             for (const Reference& signOn : query.signOns) writer.reference(signOn.object);
             writer.word(Keyword::EndList);
         },
         {},
         hasDatabase},
        when(hasDatabase, QueryRow::text(Keyword::RvrName, &QueryText::definitionFile)),
        when(hasDatabase, QueryRow::number(Keyword::Stamp, &QueryText::stamp)),
        {Keyword::DmsSignon, [](Reader& reader, QueryText& query) { query.signOns.push_back(reader.reference()); }},
        columnOf<QueryText>(Keyword::Association, AssociationRole::Source),
    };
    return table;
}

QueryText load(Ref<Query> query) {
    QueryText text;
    static_cast<QuerySettings&>(text) = querySettings(query);
    if (!query) return text;
    text.parent = QueryParent(query);
    text.description = descriptionOf(query);
    text.columnsLoaded = QueryColumnsLoaded(query);
    text.ofPackage = QueryIsFlarelQuery(query);
    const Ref<DatabaseDefinition> database = QueryDms(query);
    text.hasDatabase = bool(database);
    if (!database) return text;
    text.sql = QueryGetSql(query);
    text.isolation = DmsIsolationLevel(database);
    text.userEditable = DmsUserEditable(database);
    text.definitionFile = DmsGetRvrName(database);
    text.stamp = database->fileStamp;
    for (Ref<SignOn> signOn; (signOn = DmsNextDb(database, signOn));) text.signOns.push_back(signOn);
    return text;
}

// New settings: those that a new query has, whatever its user's region is.
QueryText freshQuery() {
    QueryText text;
    text.fieldSeparator = ',';
    return text;
}

void applyDatabase(Reader& reader, Ref<Query> query, const QueryText& text) {
    const bool told = !text.sql.empty() || !text.signOns.empty() || !text.definitionFile.empty();
    if (!query->database && !told) return;
    if (!query->database) edit(query).database = makeDatabaseDefinition(query);
    const Ref<DatabaseDefinition> database = query->database;
    QuerySetSql(query, text.sql);
    DmsSetIsolationLevel(database, text.isolation);
    DmsSetUserEditable(database, text.userEditable);
    if (!text.definitionFile.empty()) DmsSetRvrName(database, text.definitionFile);
    edit(database).fileStamp = text.stamp;
    while (const Ref<SignOn> signOn = DmsNextDb(database, {})) removeSignOn(database, signOn);
    for (const Reference& signOn : text.signOns)
        reader.bind(signOn, Target::SignOn, [database](Ref<Object> found) {
            if (found) addSignOn(database, as<SignOn>(found));
            return MessageId::None;
        });
}

void readQuery(Reader& reader, StatementForm form) {
    const Subject subject = readSubject(reader, form, Target::Query);
    Ref<Query> query = subject.as<Query>();
    QueryText text = form == StatementForm::Update ? load(query) : freshQuery();
    if (!subject.head.name.empty()) text.name = subject.head.name;
    queryProperties().read(reader, text);
    readAssociations(reader, text.associations);
    if (reader.peekKeyword() != Keyword::OrgName) reader.complete();
    if (!query) {
        query = reader.made(QueryCreate(reader.newId(subject.head)));
        const Ref<PackageSource> package = reader.find<PackageSource>(text.parent, Target::PackageSource);
        if (package) {
            QuerySetParent(query, package);
            packageQueries.addLast(package, query);
        } else {
            QueryListLink(query);
        }
    }
    reader.context.query = query;
    reader.check(QueryOk(query, text));
    if (text.columnsLoaded)
        QuerySetColumnsLoaded(query);
    else
        QueryClearColumnsLoaded(query);
    setDescription(query, text.description);
    applyDatabase(reader, query, text);
    applyAssociations(reader, query, text.associations, form);
    // Its columns belong to the same statement.
    if (form != StatementForm::Update)
        while (reader.take(Keyword::OrgName)) readColumn(reader, StatementForm::Plain);
}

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
    writer.head(column->id, text.originalName);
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
    writeAssociations(writer, query);
    writer.endStatement();
}

}  // namespace engine
