/*
 * Gives the statements of different kinds of objects their common parts: finding the object that a
 * statement is about, passing over properties of other statements, and the text form of reports,
 * database definitions and descriptions. Reports and database definitions pass through plain
 * structs in both directions: one function fills them from the engine for writing, and an apply
 * function carries what was read back into it. Applying replaces lists instead of merging them, so
 * old reports and sign-ons go before the given ones are added. The reader holds the state that is
 * shared between statements, namely the current context and the names made so far.
 */
#include "builder/engine/text/objects.h"

#include "builder/engine/dimension/drillpath.h"
#include "builder/engine/dimension/level.h"
#include "builder/engine/model/change.h"

namespace engine {

namespace {

// What is wrong when two objects of a kind have one name.
Outcome nameTaken(Target target) {
    // The id of the outcome is also the first half of the key in madeNames. Kinds that share an
    // outcome, such as queries and package sources, therefore share one set of names there.
    switch (target) {
        case Target::Measure:
            return MessageId::MeasureNameTaken;
        case Target::Dimension:
            return MessageId::DimensionNameTaken;
        case Target::Cube:
        case Target::CubeGroup:
            return MessageId::CubeNameTaken;
        case Target::Query:
        case Target::PackageSource:
            return MessageId::DataSourceNameTaken;
        case Target::Currency:
            return MessageId::CurrencyLabelTaken;
        case Target::SignOn:
            return MessageId::SignOnNameTaken;
        // For the other kinds readSubject leaves out its check for repeated names.
        default:
            return MessageId::None;
    }
}

}  // namespace

// Reads the head of a statement and looks up its object. The caller makes a new object when known
// is empty, which an update rules out by refusing.
Subject readSubject(Reader& reader, StatementForm form, Target target) {
    Subject subject{form, reader.reference(), {}};
    // Leaving before the lookup keeps known empty, so an add makes a new object even where one of
    // that name exists.
    if (form == StatementForm::Add) return subject;
    subject.known = reader.find(subject.head, target);
    if (form == StatementForm::Update) {
        if (!subject.known) reader.refuse();
        return subject;
    }
    // A second one of the name would silently change the first.
    const Outcome taken = nameTaken(target);
    // A head with only an id has no name that could be repeated.
    if (taken == MessageId::None || subject.head.name.empty()) return subject;
    const std::pair name(taken.id(), subject.head.name);
    // Only names that this text makes are recorded. If two make statements name the dimension
    // "Year" and the model had none, the first records the name and the second finds it both known
    // and recorded, and is refused. A "Year" that was there before the text isn't recorded, so it
    // may be changed any number of times.
    if (!subject.known)
        reader.madeNames.insert(name);
    else if (reader.madeNames.contains(name))
        reader.refuse(taken);
    return subject;
}

// ---- Properties of models and queries

namespace {

// Stands in for settings where values are read only to be dropped.
struct Nothing {};

const PropertyTable<Nothing>& modelAndQueryProperties() {
    using Row = Rows<Nothing>;
    // Filled in a function that is called on the spot, because most rows are added in a loop and
    // the finished table is const.
    static const PropertyTable<Nothing> table = [] {
        PropertyTable<Nothing> rows{
            {Keyword::SourceType,
             [](Reader& reader, Nothing&) {
                 // Peeking leaves the word in place, so expect can still take it, or report it if
                 // it is neither a listed source type nor KelvaneQuery.
                 if (!codeOf(MessageId::KeywordsSourceTypes, reader.peekKeyword()))
                     reader.expect(Keyword::KelvaneQuery);
                 else
                     reader.take();
             }},
            {Keyword::DefaultSource,
             [](Reader& reader, Nothing&) {
                 // The reference is read but not looked up, so the source that it names needn't
                 // exist.
                 reader.expect(Keyword::DataSource);
                 reader.reference();
             }},
            {Keyword::SourceSignonList, [](Reader& reader, Nothing&) { reader.references(); }},
            Row::ignored(Keyword::Generate, {Keyword::None, Keyword::T684, Keyword::All, Keyword::Default}),
            Row::ignored(Keyword::Timing, wordsOf(MessageId::KeywordsSourceStatuses)),
            Row::ignored(Keyword::CharacterSet, wordsOf(MessageId::KeywordsCharacterTypes)),
            Row::ignored(Keyword::ModelCategoryOrderDefault, wordsOf(MessageId::KeywordsOrderDefaults))};
        for (const Keyword keyword : {Keyword::ANSI,
                                      Keyword::AppInfo,
                                      Keyword::AutoAccess,
                                      Keyword::ClientStamp,
                                      Keyword::Columns,
                                      Keyword::DataRange,
                                      Keyword::DataSourceIsFramewell,
                                      Keyword::DbType,
                                      Keyword::DbView,
                                      Keyword::DecimalSep,
                                      Keyword::DmsSignon,
                                      Keyword::EnableMultiProcess,
                                      Keyword::ExtractList,
                                      Keyword::Generation,
                                      Keyword::Isolation,
                                      Keyword::KelvaneModelLocal,
                                      Keyword::KelvaneModelName,
                                      Keyword::KelvaneParent,
                                      Keyword::ModelOrderedByDefault,
                                      Keyword::ModelStamp,
                                      Keyword::PreAggregate,
                                      Keyword::Presummarized,
                                      Keyword::RootUser,
                                      Keyword::RvrName,
                                      Keyword::Separator,
                                      Keyword::ServerConnection,
                                      Keyword::ServerSource,
                                      Keyword::ServerStamp,
                                      Keyword::SetCurrent,
                                      Keyword::Source,
                                      Keyword::SourceInfo,
                                      Keyword::SourceServerPath,
                                      Keyword::Speed,
                                      Keyword::SQL,
                                      Keyword::Stamp,
                                      Keyword::SynchroCycle,
                                      Keyword::Synchronize,
                                      Keyword::SynchroStamp,
                                      Keyword::ThousandSep,
                                      Keyword::UpdateCycle,
                                      Keyword::UserClassBrowser,
                                      Keyword::UserClasses,
                                      Keyword::UserEditable,
                                      Keyword::Version,
                                      Keyword::Wardhold,
                                      Keyword::WardholdLogin,
                                      Keyword::WardholdNameSpace,
                                      Keyword::WardholdPassword,
                                      Keyword::WardholdUserClass,
                                      Keyword::WardholdUserClasses})
            rows.add(Row::ignored(keyword));
        return rows;
    }();
    return table;
}

}  // namespace

// Names the drill path as well, which the levels in writeReports go without.
void writeLevel(Writer& writer, Ref<Level> level) {
    writer.word(Keyword::Dimension);
    writer.reference(level->dimension);
    writer.word(Keyword::Drill);
    writer.reference(LevelDrill(level));
    writer.word(Keyword::Levels);
    writer.reference(level);
}

bool passOverForeign(Reader& reader) {
    Nothing nothing;
    // Takes a single property, so that the caller's own tables get the first try at the next one.
    return modelAndQueryProperties().readOne(reader, nothing);
}

// ---- Reports

ReportTexts reportsOf(Ref<Object> owner, bool on) {
    // The given flag stays false here; only readReports sets it.
    ReportTexts reports{.on = on};
    // An empty Ref asks for the first report, and an empty answer ends the loop.
    for (Ref<Report> report; (report = ObjectNextReport(owner, report));) {
        ReportText& text = reports.all.emplace_back(ReportText{report->name.str(), report->description.str()});
        // Limits are listed for the whole model and not by report, so the list is searched once
        // for each report.
        for (Ref<DrillThroughLimit> limit : modelDrillThroughLimits.of(session().application)) {
            if (limit->report != report) continue;
            // A limit holds only an id. When no object is found for it, the limit is left out.
            const Ref<Object> object = UniqueObject(limit->object);
            if (object) (object->type == ObjectType::Level ? text.levels : text.dimensions).push_back(object);
        }
    }
    return reports;
}

// Reads the flag, then for each report two texts and any limits, up to EndList: On "Sales" "By
// shop" Exclude Dimension 301 EndExclude EndList gives one report limited by one dimension. Both
// texts are needed, so a report without a description must give an empty one.
void readReports(Reader& reader, ReportTexts& reports) {
    reports.given = true;
    reports.on = reader.flag();
    // A second list in the same statement replaces the first.
    reports.all.clear();
    while (reader.atText()) {
        ReportText& report = reports.all.emplace_back();
        report.name = reader.text();
        report.description = reader.text();
        bool limited = false;
        while (reader.take(Keyword::Exclude)) {
            limited = true;
            // readDimension and readDrillPath change the context so that the level can be found in
            // it. What follows the limit must see the context of the statement again, so it is put
            // back after each one.
            const TextContext before = reader.context;
            reader.readDimension();
            reader.readDrillPath();
            if (reader.take(Keyword::Levels))
                report.levels.push_back(reader.need<Level>(reader.reference(), Target::Level));
            else
                report.dimensions.push_back(reader.context.dimension);
            reader.context = before;
        }
        // One EndExclude closes all the limits of a report. It is required once there was an
        // Exclude and merely allowed otherwise.
        if (!reader.take(Keyword::EndExclude) && limited) reader.syntaxError();
    }
    reader.expect(Keyword::EndList);
}

// Writes the form that readReports takes. Each reference must have its object set, as those from
// reportsOf do: a level's dimension is reached through it.
void writeReports(Writer& writer, Keyword keyword, const ReportTexts& reports) {
    writer.word(keyword);
    writer.flag(reports.on);
    for (const ReportText& report : reports.all) {
        writer.text(report.name);
        writer.text(report.description);
        for (const Reference& dimension : report.dimensions) {
            writer.word(Keyword::Exclude);
            writer.word(Keyword::Dimension);
            writer.reference(dimension.object);
        }
        for (const Reference& level : report.levels) {
            writer.word(Keyword::Exclude);
            writer.word(Keyword::Dimension);
            writer.reference(as<Level>(level.object)->dimension);
            writer.word(Keyword::Levels);
            writer.reference(level.object);
        }
        // Written only after limits, and once however many there are.
        if (!report.dimensions.empty() || !report.levels.empty()) writer.word(Keyword::EndExclude);
    }
    writer.word(Keyword::EndList);
}

// Removes all the owner's reports and makes the given ones anew: with A and B there and B and C
// given, B and C remain, both as new objects. It doesn't look at the given flag, so a caller that
// passes empty texts takes every report away. Nor does it apply the on flag.
void applyReports(Reader& reader, Ref<Object> owner, const ReportTexts& reports) {
    while (const Ref<Report> old = ObjectNextReport(owner, {})) ObjectRemoveReport(old);
    for (const ReportText& text : reports.all) {
        const Ref<Report> report = reader.made(ObjectAddReport(owner, text.name, text.description));
        // Dimensions and levels are limits of the same kind to the engine, so both lists go
        // through one call. References without an object are passed over.
        for (const auto* limits : {&text.dimensions, &text.levels})
            for (const Reference& limit : *limits)
                if (limit.object) reader.check(ObjectReportCreateDrillThruLimit(report, limit.object));
    }
}

// ---- Database definitions

const PropertyTable<DatabaseText>& databaseProperties() {
    using Row = Rows<DatabaseText>;
    // SourceSignonList replaces the sign-ons read so far, while DmsSignon adds a single one to
    // them. DmsSignon has no writer: whichever way they were read, sign-ons are written as one
    // SourceSignonList.
    static const PropertyTable<DatabaseText> table{
        Row::longText(Keyword::SQL, &DatabaseText::sql),
        Row::number(Keyword::Isolation, &DatabaseText::isolation),
        Row::flag(Keyword::UserEditable, &DatabaseText::userEditable),
        {Keyword::SourceSignonList,
         [](Reader& reader, DatabaseText& database) { database.signOns = reader.references(); },
         [](Writer& writer, Keyword word, const DatabaseText& database) {
             writer.word(word);
             for (const Reference& signOn : database.signOns) writer.reference(signOn.object);
             writer.word(Keyword::EndList);
         }},
        Row::exactText(Keyword::RvrName, &DatabaseText::definitionFile),
        Row::number(Keyword::Stamp, &DatabaseText::stamp),
        {Keyword::DmsSignon,
         [](Reader& reader, DatabaseText& database) { database.signOns.push_back(reader.reference()); }},
    };
    return table;
}

DatabaseText databaseText(Ref<DatabaseDefinition> database) {
    DatabaseText text;
    // Without a definition the defaults are returned, for which isGiven is false.
    if (!database) return text;
    text.sql = database->sql.str();
    std::erase(text.sql, '\r');
    text.isolation = DmsIsolationLevel(database);
    text.userEditable = DmsUserEditable(database);
    text.definitionFile = DmsGetRvrName(database);
    text.stamp = database->fileStamp;
    for (Ref<SignOn> signOn; (signOn = DmsNextDb(database, signOn));) text.signOns.push_back(signOn);
    return text;
}

bool isGiven(const DatabaseText& text) {
    // Isolation, stamp and the editable flag don't count by themselves: a text with only an
    // isolation level isn't a given definition.
    return !text.sql.empty() || !text.signOns.empty() || !text.definitionFile.empty();
}

// Overwrites the definition with the text. An empty SQL text clears the old one, but an empty
// definition file leaves the old name in place.
void applyDatabase(Reader& reader, Ref<DatabaseDefinition> database, const DatabaseText& text) {
    setText(edit(database).sql, text.sql);
    DmsSetIsolationLevel(database, text.isolation);
    DmsSetUserEditable(database, text.userEditable);
    if (!text.definitionFile.empty()) DmsSetRvrName(database, text.definitionFile);
    edit(database).fileStamp = text.stamp;
    while (const Ref<SignOn> signOn = DmsNextDb(database, {})) removeSignOn(database, signOn);
    // The old sign-ons are gone by now, so those found become the whole list, in the order of the
    // text. One that wasn't found is skipped without holding up the rest.
    reader.bindAll(text.signOns, Target::SignOn, [database](const std::vector<Ref<Object>>& found) {
        for (const Ref<Object> signOn : found)
            if (signOn) addSignOn(database, as<SignOn>(signOn));
        return MessageId::None;
    });
}

// ---- Descriptions

std::string descriptionOf(Ref<Object> object) {
    std::string text = UniqueDescription(object->id);
    std::erase(text, '\r');
    return text;
}
void setDescription(Ref<Object> object, std::string_view text) {
    // Descriptions are stored by id and not through edit, so the change must be noted here, and
    // only when the call says that there was one.
    if (UniqueSetDescription(object->id, text)) noteChanged(object);
}

}  // namespace engine
