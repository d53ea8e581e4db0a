// Data sources: their fields, and how they are made.
#include "builder/modelaccess/source.h"

#include "builder/engine/model/change.h"
#include "builder/engine/session/paths.h"
#include "builder/engine/sources/sourcecolumns.h"
#include "builder/modelaccess/editing.h"
#include "builder/modelaccess/model.h"

namespace modelaccess {

template <>
struct EditedKind<LwDataSource> {
    using Record = engine::Query;
    using Stored = engine::QuerySettings;
    static const std::vector<Field<SourceSettings, Record, Stored>> fields;
    static Stored stored(engine::Ref<Record> query) { return engine::querySettings(query); }
    static Outcome store(engine::Ref<Record> query, const Stored& settings);
    static constexpr Touches touches = Touches::Others;
};

namespace {

using engine::Query;
using engine::Ref;
using Kind = EditedKind<LwDataSource>;
using Stored = Kind::Stored;
using S = SourceSettings;
using Maker = FieldMaker<S, Query, Stored>;
using Row = Maker::Row;

Row fieldSeparator() {
    Row row = Maker::bare("FieldSeparator", &S::fieldSeparator);
    row.read = [](S& settings, Ref<Query>, const Stored& from) {
        settings.fieldSeparator.assign(1, from.fieldSeparator);
    };
    row.store = [](Stored& to, Ref<Query>, const S& settings) {
        if (!settings.fieldSeparator.empty()) to.fieldSeparator = settings.fieldSeparator.front();
        return MessageId::None;
    };
    return row;
}

// A source gets its columns from the file or database that it reads, as soon as it knows which. Those of fixed width
// are for the modeller to make.
Row columns() {
    Row row;
    row.same = [](const S& a, const S& b) {
        return a.type == b.type && a.path == b.path && a.dataRange == b.dataRange;
    };
    row.read = [](S&, Ref<Query>, const Stored&) {};
    row.writeAfter = [](Ref<Query> query, const S& settings) -> Outcome {
        const bool fixed =
            settings.type == SourceType::FixedText || settings.type == SourceType::FixedTextWithoutLineEnds;
        if (fixed || settings.path.empty() || engine::QueryColumnsLoaded(query)) return MessageId::None;
        const Outcome error = engine::DoLoadColumns(query);
        return error == MessageId::SilentCancel ? MessageId::CannotOpenFile : error;
    };
    return row;
}

}  // namespace

Outcome Kind::store(Ref<Query> query, const Stored& given) {
    Stored settings = given, before = engine::querySettings(query);
    if (const Outcome error = engine::QueryVerify(query, settings); error != MessageId::None) return error;
    const bool moved = settings.clientPath != before.clientPath || settings.sourceType != before.sourceType;
    if (moved && !engine::QueryCheckNewPath(query, settings.clientPath, settings.sourceType))
        return MessageId::SilentCancel;
    if (const Outcome error = engine::QueryUpdate(query, settings); error != MessageId::None) return error;
    if (!query->name || before.name.empty()) return MessageId::None;  // a new one
    engine::QueryChangeAllDataSource(query, before.clientPath, settings.clientPath, before.serverPath,
                                     settings.serverPath);
    engine::QueryChangeAllLocation(query, before.onServer, settings.onServer);
    return MessageId::None;
}

const std::vector<Row> Kind::fields{
    Maker::field("Name", &S::name, &Stored::name),
    Maker::description(&S::description),
    Maker::field("SourceType", &S::type, &Stored::sourceType),
    Maker::field("LocalPath", &S::path, &Stored::clientPath),
    Maker::field("ServerPath", &S::serverPath, &Stored::serverPath),
    Maker::field("DataRange", &S::dataRange, &Stored::dataRange),
    Maker::field("", &S::columnsRange, &Stored::columnsRange),
    Maker::field("CharacterType", &S::characterType, &Stored::characterType),
    fieldSeparator(),
    Maker::field("DecimalPoint", &S::decimalPoint, &Stored::decimalPoint),
    Maker::field("ThousandPoint", &S::thousandsSeparator, &Stored::thousandsSeparator),
    Maker::field("Timing", &S::status, &Stored::status),
    Maker::field("SetsCurrentPeriod", &S::setsCurrentPeriod, &Stored::setsCurrentPeriod),
    Maker::field("MaximizeSpeed", &S::maximizeSpeed, &Stored::deepDrillDown),
    Maker::field("External", &S::preSummarized, &Stored::preSummarized),
    Maker::field("MultiProcess", &S::multiProcess, &Stored::multiProcess),
    Maker::field("ServerQuery", &S::onServer, &Stored::onServer),
    Maker::field("PreAggregate", &S::preAggregate, &Stored::preAggregate),
    columns(),
};

template class Edit<LwDataSource>;

Edit<LwDataSource> LwModel::newSource(SourceType type) const {
    Record::of(*this);
    return EditState::begin<LwDataSource>(
        []() -> Ref<engine::Object> {
            const Ref<Query> query = engine::QueryCreate();
            if (query) engine::QueryListLink(query);
            return query;
        },
        {.type = type,
         .fieldSeparator = std::string(1, engine::defaultFieldSeparator()),
         .decimalPoint = engine::SystemDefaultDecimalPoint(),
         .thousandsSeparator = engine::SystemDefaultThousandSep()});
}

}  // namespace modelaccess
