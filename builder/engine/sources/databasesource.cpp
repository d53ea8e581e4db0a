#include "builder/engine/sources/databasesource.h"

#include <algorithm>

#include "builder/engine/model/association.h"
#include "builder/engine/model/directory.h"
#include "builder/engine/model/measure.h"
#include "builder/engine/model/services.h"
#include "builder/engine/session/buildlog.h"
#include "builder/engine/session/changescope.h"
#include "builder/engine/session/message.h"
#include "builder/engine/sources/sourcecolumns.h"
#include "builder/language/preferences.h"
#include "platform/result.h"
#include "platform/sql/sql.h"

namespace engine {
namespace {

constexpr unsigned LargestScale = 16;

// ---- Sign-ons that a query definition names

struct Connection {
    std::string type, text;
};

// A connection text is "x;y;type;rest"; the rest is what the database is opened with.
std::optional<Connection> connectionOf(std::string_view text) {
    constexpr std::size_t LongestType = 20, LongestText = 257;
    for (int field = 0; field < 2; ++field) {
        const std::size_t end = text.find(';');
        if (end == text.npos) return {};
        text.remove_prefix(end + 1);
    }
    const std::size_t end = text.find(';');
    if (end == text.npos || end == 0 || end > LongestType || text.size() - end - 1 > LongestText ||
        end + 1 == text.size())
        return {};
    return Connection{std::string(text.substr(0, end)), std::string(text.substr(end + 1))};
}

Outcome connectionUnknown(const std::string& name) {
    return Outcome(MessageId::ConnectionUnknown, name);
}

// The model's sign-on of that name gets the connection text, and is made when there is none.
Outcome RegisterQueryDatabase(const QueryDefinition& file, const std::string& name,
                              Ref<DatabaseDefinition> definition) {
    Ref<SignOn> signOn = FindDBByName(name);
    const auto info = GetDatabaseConnectInfo(file, name);
    const bool known = signOn && (signOn->alias || !DatabaseGetQualifiedDatabaseName(signOn).empty());
    const auto connection = info ? connectionOf(info->text) : std::nullopt;
    if (!connection && !known) return connectionUnknown(name);

    if (!signOn) {
        signOn = DatabaseCreate();
        if (!signOn) return GetErrorNumberVar();
        const bool asksUser = connection->text.find("%s") != std::string::npos;
        TRY(DatabaseOk(signOn, {.name = name, .promptForPassword = asksUser}));
        DatabaseListLink(signOn);
    }
    if (connection && (DatabaseGetType(signOn) != connection->type ||
                       DatabaseGetQualifiedDatabaseNameDecrypt(signOn).view() != connection->text)) {
        DatabaseSetType(signOn, connection->type);
        DatabaseSetManual(signOn, false);
        DatabaseSetDatabaseType(signOn, 0);
        DatabaseSetQualifiedDatabaseNameEncrypt(signOn, std::string_view(connection->text));
    }
    addSignOn(definition, signOn);
    if (!info || info->directoryDatabase == 0) return MessageId::None;
    DatabaseSetUseAuthenticator(signOn, true);
    DatabaseSetWdDatabaseId(signOn, info->directoryDatabase);
    return UpdateDbFromWD();
}

void removeOthers(Ref<DatabaseDefinition> definition, const QueryDefinition& file) {
    std::vector<Ref<SignOn>> others;
    for (Ref<SignOn> signOn; (signOn = DmsNextDb(definition, signOn));)
        if (std::ranges::find(file.databases, DatabaseGetName(signOn), &QueryDefinition::Database::name) ==
            file.databases.end())
            others.push_back(signOn);
    for (Ref<SignOn> signOn : others) removeSignOn(definition, signOn);
}

Outcome readDefinition(Ref<Query> query, Ref<DatabaseDefinition> into, const std::string& path, const std::string&,
                       const std::string&) {
    QueryDefinition file;
    const std::uint32_t level = DmsIsolationLevel(into);
    TRY(ReadQueryDefinitionFile(path, level, QueryGetName(query), file));
    removeOthers(into, file);
    for (const QueryDefinition::Database& database : file.databases)
        TRY(RegisterQueryDatabase(file, database.name, into));
    DmsSetRvrName(into, path);
    setTag(edit(into).reportName, file.reportName);
    if (level == 0 && !file.isolationLevel.empty())
        DmsSetIsolationLevel(into, static_cast<std::uint32_t>(std::max(std::atoi(file.isolationLevel.c_str()), 0)));
    if (!DmsUserEditable(into)) setText(edit(into).sql, file.sql);
    return MessageId::None;
}

void nameFields(const std::vector<QueryDefinition::Column>& columns, std::vector<FieldDescription>& fields) {
    for (std::size_t i = 0; i < std::min(columns.size(), fields.size()); ++i) {
        fields[i].name = columns[i].name;
        // Totals that the report itself makes: a cube would add them up once more.
        if (columns[i].isAggregate) fields[i].dataClass = DataClass::Ignore;
    }
}

// Another definition can stand in for a query's own when it gives the same columns: values are read by their place.
Outcome checkAlternateFile(Ref<Query> query, const std::string& path) {
    if (QuerySourceType(query) != SourceType::DataSource) return MessageId::None;
    QueryDefinition file;
    const Outcome error = LoadQueryDefinition(query, QueryGetName(query), path, 0, file);
    // Without names in the file, or with SQL of the user's own, only the database knows the columns.
    if (error != MessageId::None || file.columns.empty() || DmsUserEditable(QueryDms(query))) return error;
    std::vector<FieldDescription> fields(file.columns.size());
    for (std::size_t i = 0; i < fields.size(); ++i) fields[i].offset = static_cast<std::uint32_t>(i);
    nameFields(file.columns, fields);
    return columnsFit(query, fields) ? MessageId::None : columnsDiffer(query, path);
}

const bool registered = [] {
    sourceServices().readDefinition = readDefinition;
    sourceServices().checkAlternateFile = checkAlternateFile;
    return true;
}();

// ---- Connecting

Outcome connectionFor(Ref<Query> query, Ref<SignOn> signOn, SourceSpec::Connection& connection) {
    const std::string name = DatabaseGetName(signOn);
    Ref<SignOn> owner = signOn;
    if (DatabaseGetQualifiedDatabaseName(owner).empty()) owner = effectiveSignOn(signOn);
    const ClearText text = DatabaseGetQualifiedDatabaseNameDecrypt(owner);
    connection = {DatabaseGetType(owner), DatabaseGetType(owner), std::string(text.view())};
    connection.name = connection.type == "QS" ? "SQL-Environment" : name;
    if (connection.type.empty() || text.empty())
        return Outcome(MessageId::SignOnConnectionMissing, DatabaseGetName(owner), name, QueryGetName(query));
    const std::size_t userPlace = connection.text.find("%s");
    if (userPlace == std::string::npos) return MessageId::None;

    std::string user;
    ClearText password;
    TRY(GetRuntimeAccessKeys(name, user, password));
    // The password's place first: a user called "%s" must not take it.
    if (const std::size_t place = connection.text.find("%s", userPlace + 2); place != std::string::npos)
        connection.text.replace(place, 2, platform::sql::quoted(password.view()));
    connection.text.replace(userPlace, 2, platform::sql::quoted(user, platform::sql::Quoted::Value));
    return MessageId::None;
}

Outcome addConnections(Ref<Query> query, Ref<DatabaseDefinition> definition, SourceSpec& spec) {
    spec.connections.clear();
    for (Ref<SignOn> signOn; (signOn = DmsNextDb(definition, signOn));) {
        TRY(connectionFor(query, signOn, spec.connections.emplace_back()));
    }
    return MessageId::None;
}

}  // namespace

bool isDatabase(SourceType kind) {
    return kind == SourceType::DataSource || kind == SourceType::KelvaneQuery;
}

Outcome addDatabase(Ref<Query> query, SourceSpec& spec) {
    if (!isDatabase(spec.kind)) return MessageId::None;
    Ref<DatabaseDefinition> definition;
    TRY(currentDefinition(query, spec.path, definition));
    spec.sql = definition->sql.str();
    if (spec.sql.empty() && spec.kind == SourceType::KelvaneQuery) spec.sql = QueryGetName(query);
    spec.isolationLevel = static_cast<int>(DmsIsolationLevel(definition));
    spec.userName = logOnUserName();
    for (const std::string& name : logOnUserClasses()) spec.userClasses += (spec.userClasses.empty() ? "" : ";") + name;
    const Outcome error = addConnections(query, definition, spec);
    if (!DmsOwner(definition)) deleteDatabaseDefinition(definition);
    return error;
}

Outcome openSigningOn(Ref<Query> query, SourceSpec& spec, const std::function<Outcome(const SourceSpec&)>& open) {
    for (;;) {
        const Outcome error = open(spec);
        if (error != MessageId::LoginInvalid || spec.connections.size() != 1 || QueryIsFlarelQuery(query)) return error;
        std::string user;
        ClearText password;
        if (signOnAgain(spec.connections.front().name, user, password, error) != MessageId::None) return error;
        TRY(addDatabase(query, spec));
    }
}

// ---- Columns

namespace {

// The definition file that names a query's columns, if it has one.
Outcome columnsOfFile(Ref<Query> query, const std::string& path, std::vector<QueryDefinition::Column>& columns) {
    if (QuerySourceType(query) != SourceType::DataSource || path.empty() || QueryIsFlarelQuery(query) ||
        DmsUserEditable(QueryDms(query)))
        return MessageId::None;
    QueryDefinition file;
    const Outcome error = LoadQueryDefinition(query, path, path, 0, file);
    columns = std::move(file.columns);
    return error;
}

}  // namespace

Outcome nameFields(Ref<Query> query, const std::string& path, std::vector<FieldDescription>& fields) {
    std::vector<QueryDefinition::Column> columns;
    const Outcome error = columnsOfFile(query, path, columns);
    nameFields(columns, fields);
    return error;
}

bool agreesToColumns(Ref<Query> query, std::size_t fields) {
    std::vector<QueryDefinition::Column> columns;
    if (columnsOfFile(query, QueryGetPath(query), columns) != MessageId::None || columns.empty() ||
        columns.size() == fields)
        return true;
    return userAgrees({MessageId::SqlColumnCountDiffers, static_cast<long>(fields), static_cast<long>(columns.size())},
                      query);
}

namespace {

Ref<Measure> measureFrom(Ref<Query> query, Ref<Column> column) {
    for (Ref<Measure> measure; (measure = MeasureNextMeasure(measure));)
        for (Ref<Association> source; (source = MeasureNextAssociation(measure, source, AssociationType::Column));)
            if (SourceFindElementByAssociation(query, source) == column) return measure;
    return {};
}

Outcome followScale(Ref<Query> query, Ref<Column> column, const FieldDescription& field) {
    ColumnSettings settings = columnSettings(column);
    const unsigned scale = std::min(field.scale, LargestScale);
    if (field.inputScale > 0) {
        logLine(MessageId::NegativeSourceScale, ColumnGetName(column), -field.inputScale, field.inputScale);
        settings.inputScale = field.inputScale;
    }
    const Ref<Measure> measure = measureFrom(query, column);
    const unsigned before = ColumnScale(column);
    if (scale != before && measure) {
        const std::string name = MeasureGetName(measure);
        MeasureSettings output = measureSettings(measure);
        if (output.scale != scale) logLine(MessageId::MeasureScaleWas, name, output.scale);
        output.scale = scale;
        TRY(MeasureOk(measure, output));
        logLine(MessageId::MeasureScaleChanged, name, scale);
    } else if (scale != before) {
        logLine(MessageId::SourceScaleChanged, ColumnGetName(column), before, scale);
        settings.scale = scale;
    }
    return ColumnOk(column, settings);
}

}  // namespace

Outcome UpdateSourceColumnScalesQuery(Ref<Query> query) {
    if (!isDatabase(QuerySourceType(query))) return MessageId::None;
    std::vector<FieldDescription> fields;
    TRY(describeSource({}, query, fields));
    return allOrNothing([&]() -> Outcome {
        for (Ref<Column> column; (column = QueryNextColumn(query, column));) {
            if (ColumnExpVal(column) || ColumnOffset(column) >= fields.size()) continue;
            TRY(followScale(query, column, fields[ColumnOffset(column)]));
        }
        return MessageId::None;
    });
}

}  // namespace engine
