#include "builder/engine/text/objects.h"

#include <algorithm>

#include "builder/engine/dimension/drillpath.h"
#include "builder/engine/dimension/level.h"
#include "builder/engine/model/change.h"

namespace engine {

namespace {

// What is wrong when two objects of a kind have one name.
Outcome nameTaken(Target target) {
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
        default:
            return MessageId::None;
    }
}

}  // namespace

Subject readSubject(Reader& reader, StatementForm form, Target target) {
    Subject subject{form, reader.reference(), {}};
    if (form == StatementForm::Add) return subject;
    subject.known = reader.find(subject.head, target);
    if (form == StatementForm::Update) {
        if (!subject.known) reader.refuse();
        return subject;
    }
    // A second one of the name would silently change the first.
    const Outcome taken = nameTaken(target);
    if (taken == MessageId::None || subject.head.name.empty()) return subject;
    const std::pair name(taken.id(), subject.head.name);
    if (!subject.known)
        reader.madeNames.insert(name);
    else if (reader.madeNames.contains(name))
        reader.refuse(taken);
    return subject;
}

// ---- Associations

namespace {

using Row = Rows<AssociationText>;

// The storage type and the direction, in either order behind either keyword.
Property<AssociationText> order(Keyword keyword) {
    return {keyword, [](Reader& reader, AssociationText& association) {
                const Keyword word = reader.peekKeyword();
                if (const auto storage = codeOf(MessageId::KeywordsColumnStorages, word))
                    association.storage = static_cast<std::uint8_t>(*storage);
                else if (const auto direction = codeOf(MessageId::KeywordsSortDirections, word))
                    association.direction = static_cast<std::uint8_t>(*direction);
                else
                    return;
                reader.take();
            }};
}

const PropertyTable<AssociationText>& properties() {
    static const PropertyTable<AssociationText> table{
        Row::optionalReference(Keyword::AssociationContext, &AssociationText::context),
        Row::choice(Keyword::AssociationType, &AssociationText::kind, MessageId::KeywordsAssociationTypes),
        Row::choice(Keyword::AssociationRole, &AssociationText::role, MessageId::KeywordsAssociationRoles),
        Row::exactText(Keyword::AssociationReferenced, &AssociationText::column),
        order(Keyword::SortOrder),
        order(Keyword::SortAs),
    };
    return table;
}

// How the categories of a level are ordered on the drill path of an association.
Ref<DrillMembership> orderOf(Ref<Level> level, Ref<Object> drillPath) {
    if (level)
        for (Ref<DrillMembership> place : membershipsOf.of(level))
            if (Ref<Object>(place->drillPath) == drillPath) return place;
    return {};
}

AssociationText textOf(Ref<Association> association) {
    // A level that left the drill path of its order keeps the order.
    AssociationText text{.head = association,
                         .kind = association->kind,
                         .role = association->role,
                         .column = association->reference.str(),
                         .context = AssociationCorrectOrderByContext(association, AssociationContext(association))};
    const Ref<DrillMembership> order = association->role == AssociationRole::OrderBy
                                           ? orderOf(as<Level>(AssociationOwner(association)), text.context.object)
                                           : Ref<DrillMembership>();
    if (order) {
        text.storage = order->storage;
        text.direction = static_cast<std::uint8_t>(order->direction);
    }
    return text;
}

}  // namespace

void readAssociation(Reader& reader, AssociationText& association) {
    properties().read(reader, association);
}

void readAssociations(Reader& reader, AssociationTexts& into) {
    while (reader.take(Keyword::Associations)) {
        AssociationText& association = into.emplace_back();
        association.head = reader.reference();
        // The place of the statement tells whose it is.
        for (;;) {
            const Keyword word = reader.peekKeyword();
            if (word != Keyword::AssociationDimension && word != Keyword::AssociationDrill &&
                word != Keyword::AssociationLevel && word != Keyword::AssociationMeasure &&
                word != Keyword::AssociationCurrency)
                break;
            reader.take();
            if (reader.atText() || reader.atNumber()) reader.reference();
        }
        readAssociation(reader, association);
        if (association.column.empty()) association.column = association.head.name;
    }
}

void writeAssociations(Writer& writer, Ref<Object> owner) {
    static const AssociationText Unset{.kind = AssociationType::None, .role = AssociationRole::None};
    for (Ref<Association> association; (association = UniqueNextAssociationFiltered(owner->id, association));) {
        const AssociationText text = textOf(association);
        writer.word(Keyword::Associations);
        writer.head(association->id, association->label.view());
        properties().write(writer, StatementForm::Plain, text, Unset);
        if (text.storage == 0) continue;
        writer.word(Keyword::SortOrder);
        writer.item(MessageId::KeywordsColumnStorages, text.storage);
        if (text.direction == 0) continue;
        writer.word(Keyword::SortAs);
        writer.item(MessageId::KeywordsSortDirections, text.direction);
    }
}

void applyAssociations(Reader& reader, Ref<Object> owner, const AssociationTexts& given, StatementForm form) {
    if (given.empty() && form == StatementForm::Update) return;
    // An order holds for one drill path: the one in hand, where none is given.
    Ref<Category> inHand = reader.context.drillPath;
    if (const Ref<Level> level = as<Level>(owner); level && !(inHand && LevelOnDrill(level, inHand)))
        inHand = LevelDrill(level);
    std::vector<Ref<Association>> kept;
    for (const AssociationText& text : given) {
        if (text.column.empty()) continue;
        if (text.role == AssociationRole::OrderBy && !text.context && !inHand) continue;
        const Reference context =
            text.role == AssociationRole::OrderBy && !text.context ? Reference(inHand) : text.context;
        const Ref<Object> knownContext = reader.find(context, Target::DrillPath);
        Ref<Association> association;
        while ((association = UniqueNextAssociationFiltered(owner->id, association, text.role, text.kind)))
            if (text.head.id != 0 ? association->id == text.head.id
                                  : association->reference.view() == text.column &&
                                        association->context == ObjectUniqueId(knownContext))
                break;
        if (!association)
            association = reader.made(AssociationCreate(reader.newId(text.head), owner, text.kind, text.role));
        kept.push_back(association);
        AssociationSetObjectReferenceName(association, text.column);
        changeName(association, &Association::label, text.head.name == text.column ? "" : text.head.name);
        if (!context) continue;
        reader.bind(context, Target::DrillPath, [association, text, form](Ref<Object> drillPath) -> Outcome {
            AssociationSetContext(association, drillPath);
            const Ref<Level> level = as<Level>(AssociationOwner(association));
            if (!level || text.role != AssociationRole::OrderBy) return MessageId::None;
            const Ref<Category> path = as<Category>(AssociationContext(association));
            if (text.storage != 0) LevelSetStoreType(level, path, text.storage);
            const bool kept = text.direction == 0 && form != StatementForm::Make;
            return kept ? MessageId::None : LevelSetSortFlag(level, path, static_cast<SortDirection>(text.direction));
        });
    }
    // An update leaves the other roles as they are.
    const auto isGiven = [&](Ref<Association> association) {
        return form != StatementForm::Update || std::ranges::any_of(given, [&](const AssociationText& text) {
                   const ObjectId context = ObjectUniqueId(reader.find(text.context, Target::DrillPath));
                   return text.role == association->role && (!text.context || context == association->context);
               });
    };
    std::vector<Ref<Association>> gone;
    for (Ref<Association> association; (association = UniqueNextAssociationFiltered(owner->id, association));)
        if (std::ranges::find(kept, association) == kept.end() && isGiven(association)) gone.push_back(association);
    for (const Ref<Association> association : gone) reader.check(AssociationDelete(association, false));
}

template <StatementForm Form>
void readAssociationStatement(Reader& reader) {
    const Reference head = reader.reference();
    Ref<Association> association =
        Form == StatementForm::Add ? Ref<Association>() : reader.find<Association>(head, Target::Association);
    Ref<Object> owner = AssociationOwner(association);
    const TextContext before = reader.context;
    for (bool any = true; any;) {
        any = true;
        if (reader.take(Keyword::AssociationDimension)) {
            reader.context.dimension = reader.need<Dimension>(reader.singleReference(), Target::Dimension);
            owner = reader.context.dimension;
        } else if (reader.take(Keyword::AssociationDrill)) {
            while (reader.atText() || reader.atNumber())
                reader.context.drillPath = reader.need<Category>(reader.singleReference(), Target::DrillPath);
        } else if (reader.take(Keyword::AssociationLevel)) {
            owner = reader.need<Level>(reader.reference(), Target::Level);
        } else if (reader.take(Keyword::AssociationMeasure)) {
            owner = reader.need<Measure>(reader.reference(), Target::Measure);
        } else if (reader.take(Keyword::AssociationCurrency)) {
            owner = reader.need<CurrencyTable>(reader.reference(), Target::CurrencyTable);
        } else {
            any = false;
        }
    }
    AssociationText text;
    if (association) text = textOf(association);
    readAssociation(reader, text);
    reader.complete();
    if (!owner || (Form == StatementForm::Update && !association)) reader.refuse();
    if (association && AssociationOwner(association) != owner) {
        reader.check(AssociationDelete(association, false));
        association = {};
    }
    // The others of the owner stay.
    AssociationTexts all;
    for (Ref<Association> other; (other = UniqueNextAssociationFiltered(owner->id, other));)
        if (other != association) {
            all.push_back(textOf(other));
            all.back().head.id = other->id;
            all.back().head.name = other->label.str();
        }
    text.head = head;
    if (text.column.empty()) text.column = head.name;
    all.push_back(std::move(text));
    applyAssociations(reader, owner, all, Form);
    reader.context = before;
}
template void readAssociationStatement<StatementForm::Make>(Reader&);
template void readAssociationStatement<StatementForm::Update>(Reader&);
template void readAssociationStatement<StatementForm::Add>(Reader&);

// ---- Properties of models and queries

namespace {

struct Nothing {};

const PropertyTable<Nothing>& modelAndQueryProperties() {
    using Row = Rows<Nothing>;
    static const PropertyTable<Nothing> table = [] {
        PropertyTable<Nothing> rows{
            {Keyword::SourceType,
             [](Reader& reader, Nothing&) {
                 if (!codeOf(MessageId::KeywordsSourceTypes, reader.peekKeyword()))
                     reader.expect(Keyword::KelvaneQuery);
                 else
                     reader.take();
             }},
            {Keyword::DefaultSource,
             [](Reader& reader, Nothing&) {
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
    return modelAndQueryProperties().readOne(reader, nothing);
}

// ---- Reports

ReportTexts reportsOf(Ref<Object> owner, bool on) {
    ReportTexts reports{.on = on};
    for (Ref<Report> report; (report = ObjectNextReport(owner, report));) {
        ReportText& text = reports.all.emplace_back(ReportText{report->name.str(), report->description.str()});
        for (Ref<DrillThroughLimit> limit : modelDrillThroughLimits.of(session().application)) {
            if (limit->report != report) continue;
            const Ref<Object> object = UniqueObject(limit->object);
            if (object) (object->type == ObjectType::Level ? text.levels : text.dimensions).push_back(object);
        }
    }
    return reports;
}

void readReports(Reader& reader, ReportTexts& reports) {
    reports.given = true;
    reports.on = reader.flag();
    reports.all.clear();
    while (reader.atText()) {
        ReportText& report = reports.all.emplace_back();
        report.name = reader.text();
        report.description = reader.text();
        bool limited = false;
        while (reader.take(Keyword::Exclude)) {
            limited = true;
            const TextContext before = reader.context;
            reader.readDimension();
            reader.readDrillPath();
            if (reader.take(Keyword::Levels))
                report.levels.push_back(reader.need<Level>(reader.reference(), Target::Level));
            else
                report.dimensions.push_back(reader.context.dimension);
            reader.context = before;
        }
        if (!reader.take(Keyword::EndExclude) && limited) reader.syntaxError();
    }
    reader.expect(Keyword::EndList);
}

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
        if (!report.dimensions.empty() || !report.levels.empty()) writer.word(Keyword::EndExclude);
    }
    writer.word(Keyword::EndList);
}

void applyReports(Reader& reader, Ref<Object> owner, const ReportTexts& reports) {
    while (const Ref<Report> old = ObjectNextReport(owner, {})) ObjectRemoveReport(old);
    for (const ReportText& text : reports.all) {
        const Ref<Report> report = reader.made(ObjectAddReport(owner, text.name, text.description));
        for (const auto* limits : {&text.dimensions, &text.levels})
            for (const Reference& limit : *limits)
                if (limit.object) reader.check(ObjectReportCreateDrillThruLimit(report, limit.object));
    }
}

// ---- Database definitions

const PropertyTable<DatabaseText>& databaseProperties() {
    using Row = Rows<DatabaseText>;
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
    return !text.sql.empty() || !text.signOns.empty() || !text.definitionFile.empty();
}

void applyDatabase(Reader& reader, Ref<DatabaseDefinition> database, const DatabaseText& text) {
    setText(edit(database).sql, text.sql);
    DmsSetIsolationLevel(database, text.isolation);
    DmsSetUserEditable(database, text.userEditable);
    if (!text.definitionFile.empty()) DmsSetRvrName(database, text.definitionFile);
    edit(database).fileStamp = text.stamp;
    while (const Ref<SignOn> signOn = DmsNextDb(database, {})) removeSignOn(database, signOn);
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
    if (UniqueSetDescription(object->id, text)) noteChanged(object);
}

}  // namespace engine
