/*
 * Reads and writes the statements for measures, in their plain, make, update and add forms. One
 * property table serves both ways through MeasureText: readMeasure fills it, renew adapts old
 * settings and apply hands them to MeasureOk, while writeMeasure fills it by load and prints it.
 * What depends on other measures is put off: apply queues a second MeasureOk for calculations and
 * names not found yet, and the folder and the allocation measure are bound by callbacks.
 */
#include "builder/engine/dimension/calculated.h"
#include "builder/engine/dimension/level.h"
#include "builder/engine/model/change.h"
#include "builder/engine/session/batchlog.h"
#include "builder/engine/text/expressions.h"
#include "builder/engine/text/objects.h"

namespace engine {
namespace {

constexpr FormKeywords Keywords{Keyword::Measure, Keyword::MeasureMake, Keyword::MeasureUpdate, Keyword::MeasureAdd};

// Holds a whole statement before the measure is touched. The base part goes to MeasureOk; the
// references and texts added here are resolved or applied separately.
struct MeasureText : MeasureSettings {
    std::string description;
    Reference folderObject, companion, twin;
    ExpressionText expression;
    ReportTexts reports;
    AssociationTexts associations;
    std::optional<Reference> allocateBy;  // when it was given; a statement of its own writes it
};

using Row = Rows<MeasureText>;

Property<MeasureText> rollup() {
    auto row = Row::choice(Keyword::Rollup, &MeasureText::rollup, MessageId::KeywordsRollups);
    // Copied before it is replaced, since the new function falls back on it for every word but
    // None.
    const auto read = row.read;
    row.read = [read](Reader& reader, MeasureText& measure) {
        if (!reader.take(Keyword::None)) return read(reader, measure);
        measure.rollup = Rollup::Minimum;
        reader.warnLater(MessageId::RollupNoneChanged);
    };
    return row;
}

// This condition and the next are opposites. ActivityMeasure and Weight both keep their text in
// weight, so a measure goes with just one of the two keywords.
bool countsCategories(const MeasureText& measure) {
    return bool(measure.countedLevel);
}
bool hasWeight(const MeasureText& measure) {
    return !measure.countedLevel;
}

// The measure by which categories are counted, and their level.
Property<MeasureText> countedLevel() {
    // Reading takes only the name here, as Dimension, Drill and Levels have rows of their own in
    // the table. Writing puts all four out together, and needs a counted level for it.
    return {Keyword::ActivityMeasure,
            [](Reader& reader, MeasureText& measure) { measure.weight = reader.text(); },
            [](Writer& writer, Keyword word, const MeasureText& measure) {
                const Ref<Level> level = measure.countedLevel;
                writer.word(word);
                writer.text(measure.weight);
                // The order matters to the reader: the dimension resets the drill path in the
                // context, so the drill has to follow it, and the level comes after both.
                for (const auto& [keyword, object] : {std::pair(Keyword::Dimension, Ref<Object>(level->dimension)),
                                                      std::pair(Keyword::Drill, Ref<Object>(LevelDrill(level))),
                                                      std::pair(Keyword::Levels, Ref<Object>(level))}) {
                    writer.word(keyword);
                    writer.reference(object);
                }
            },
            {},
            countsCategories};
}

// Hidden measures that belong to this one: only their ids are given. Without ids the reader makes the companion by
// itself, while no twin could be meant by 0.
Property<MeasureText> hidden(Keyword keyword, Reference MeasureText::*member) {
    Property<MeasureText> row = Row::reference(keyword, member);
    // A companion with the id 105 is written as 105 with ids and as 0 without. apply takes 0 as
    // none given.
    row.write = [member](Writer& writer, Keyword word, const MeasureText& measure) {
        if (!writer.withIds && word == Keyword::AverageCalcId) return;
        writer.word(word);
        writer.number(writer.withIds ? ObjectUniqueId((measure.*member).object) : 0);
    };
    row.isLeftOut = [member](const MeasureText& measure, const MeasureText&) { return !(measure.*member).object; };
    return row;
}

// Formats with an exponent need a digit behind the point.
std::string soundFormat(const std::string& format) {
    constexpr std::string_view Old = "0E+00";
    const std::size_t at = format.find(Old);
    if (at == std::string::npos || (at > 0 && format[at - 1] == '.')) return format;
    const std::size_t rest = format.find('~');
    // Only what begins at "~" is carried over: "0E+00~x" becomes "0.0E+00~x", while "0.0E+00" was
    // returned above as it is.
    return "0.0E+00" + (rest == std::string::npos ? std::string() : format.substr(rest));
}

// Built once, at the first call. The rows for Dimension, Drill and Levels have no writer, because
// the row for ActivityMeasure writes them.
const PropertyTable<MeasureText>& properties() {
    static const PropertyTable<MeasureText> table{
        Row::exactText(Keyword::Label, &MeasureText::label),
        Row::exactText(Keyword::ShortName, &MeasureText::shortName),
        calculation<MeasureText>(),
        countedLevel(),
        when(hasWeight, Row::text(Keyword::Weight, &MeasureText::weight)),
        Row::choice(Keyword::Missing, &MeasureText::missingValue, MessageId::KeywordsMissingValues),
        rollup(),
        when(
            +[](const MeasureText& measure) { return bool(measure.expression.known); },
            Row::choice(Keyword::Timing, &MeasureText::timing, MessageId::KeywordsTimings)),
        Row::choice(Keyword::TimeStateRollup, &MeasureText::timeRollup, MessageId::KeywordsTimeRollups),
        Row::text(Keyword::TimeStateWeight, &MeasureText::timeWeight),
        Row::choice(Keyword::DuplicateRollup, &MeasureText::duplicatesRollup, MessageId::KeywordsDuplicatesRollups),
        Row::text(Keyword::DuplicateWeight, &MeasureText::duplicatesWeight),
        Row::flag(Keyword::IgnoreMissingValue, &MeasureText::ignoreMissing),
        Row::choice(Keyword::Storage, &MeasureText::storage, MessageId::KeywordsColumnStorages),
        Row::number(Keyword::OutPutScale, &MeasureText::scale),
        Row::number(Keyword::Decimals, &MeasureText::decimals),
        Row::flag(Keyword::ReverseSign, &MeasureText::reverseSign),
        Row::flag(Keyword::IsCurrency, &MeasureText::isCurrency),
        Row::flag(Keyword::IsFolder, &MeasureText::folder),
        Row::reference(Keyword::Parent, &MeasureText::folderObject),
        Row::exactText(Keyword::Format, &MeasureText::format),
        hidden(Keyword::WeightId, &MeasureText::companion),
        hidden(Keyword::AverageCalcId, &MeasureText::twin),
        {Keyword::Dimension,
         [](Reader& reader, MeasureText&) {
             reader.context.dimension = reader.need<Dimension>(reader.reference(), Target::Dimension);
             // A drill path found for an earlier dimension must not stay in force for this one.
             reader.context.drillPath = {};
         }},
        {Keyword::Drill,
         [](Reader& reader, MeasureText&) {
             reader.context.drillPath = reader.need<Category>(reader.reference(), Target::DrillPath);
         }},
        {Keyword::Levels,
         [](Reader& reader, MeasureText& measure) {
             measure.countedLevel = reader.need<Level>(reader.reference(), Target::Level);
         }},
        Row::longText(Keyword::MeasureInfo, &MeasureText::description),
        reports<MeasureText>(),
        columnOf<MeasureText>(Keyword::Association, AssociationRole::Source),
        {Keyword::Allocation,
         [](Reader& reader, MeasureText& measure) {
             const auto type = codeOf(MessageId::KeywordsAllocations, reader.peekKeyword());
             if (!type) reader.syntaxError();
             reader.take();
             // The measure is read whatever the type, so that the statement goes on at the right
             // word, but kept only for Allocate. Another type stores an empty reference, which
             // still differs from no Allocation at all: then allocateBy has no value and nothing
             // is bound.
             const Reference by = reader.take(Keyword::AllocationMeasure) ? reader.singleReference() : Reference();
             measure.allocateBy = AllocationType(*type) == AllocationType::Allocate ? by : Reference();
         }},
    };
    return table;
}

// Gives an Update its starting point, so that properties it doesn't name keep their values, and
// gives the writer all that it prints. The allocation measure isn't filled in, so an Update
// without Allocation leaves it alone.
MeasureText load(Ref<Measure> measure) {
    MeasureText text;
    static_cast<MeasureSettings&>(text) = measureSettings(measure);
    text.folderObject = MeasureGetParentId(measure);
    text.companion = measure->averageCompanion;  // built cubes know them by their ids
    text.twin = measure->twin;
    text.description = descriptionOf(measure);
    // Only the known calculation is set. As given stays false, apply builds a new one only if the
    // statement has its own Calc.
    text.expression = {.known = MeasureExpVal(measure), .owner = ObjectType::Measure};
    text.reports = reportsOf(measure, MeasureDrillThrough(measure));
    return text;
}

// What older versions could do, as it is done now.
void renew(Reader& reader, MeasureText& text) {
    text.format = soundFormat(text.format);
    // Comes before the timing below: a count that falls back to Default here no longer passes for
    // a rollup there.
    if (text.rollup == Rollup::CategoryCount && !text.countedLevel) {  // the level was deleted
        text.rollup = Rollup::Default;
        text.weight.clear();
    }
    // Only a calculation from this statement is changed, not one that load found. With AfterRollup
    // and Rollup::Minimum it becomes BeforeRollup and Average; a time rollup of Default stays,
    // since each of the two is replaced only where it was set.
    if (text.expression.given && !text.expression.pieces.empty() && text.timing == Timing::AfterRollup) {
        const bool rolled = text.rollup != Rollup::Default && text.rollup != Rollup::External;
        const bool timed = text.timeRollup != TimeRollup::Default;
        if (rolled || timed) {
            text.timing = Timing::BeforeRollup;
            if (rolled) text.rollup = Rollup::Average;
            if (timed) text.timeRollup = TimeRollup::Average;
            reader.warnLater(MessageId::AfterRollupCalculationChanged);
        }
    }
    // A 0 that was written out counts like one that wasn't given. Such a measure gets 3 decimals,
    // and a format only if it has none.
    if (reader.context.version.starts_with('5') && text.decimals == 0 && text.scale == 0 &&
        text.storage == MeasureStorage::Float64) {
        constexpr std::uint32_t Decimals = 3;
        constexpr int LogLevel = 4;
        text.decimals = Decimals;
        if (text.format.empty()) text.format = language::LoadStringT(MessageId::FormatPrefix) + "0";
        BatchLogFile_LogMessage(Message(MessageId::MeasurePrecisionChanged, text.name, Decimals).text, LogLevel);
    }
}

// An empty name means that no measure is wanted, so there is nothing to wait for.
bool isMissing(const std::string& measure) {
    return !measure.empty() && !MeasureFindByRpName(measure);
}

// Passes the settings to MeasureOk at once, and a second time later if they depend on measures
// that may not be there yet. The first pass then carries only what can stand alone.
void apply(Reader& reader, Ref<Measure> measure, const MeasureText& text, StatementForm form) {
    MeasureSettings settings = text;
    settings.relaxed = true;
    settings.stored = form == StatementForm::Plain;
    // The folder is bound after this, by readMeasure, so the present parent is kept here.
    settings.parent = MeasureGetParentId(measure);
    settings.companionId = text.companion.id == 0 ? 0 : reader.newId(text.companion);
    settings.twinId = text.twin.id == 0 ? 0 : reader.newId(text.twin);
    const bool waits = text.expression.given || isMissing(text.weight) || isMissing(text.timeWeight) ||
                       isMissing(text.duplicatesWeight);
    // The lambda copies the settings before the block below empties them, so the later pass still
    // has the names and the twin. Merging the two blocks in the other order would lose them. The
    // reader is held by reference and must outlive the call.
    if (waits)
        // Measures that this one is worked out from may come later.
        reader.later([&reader, measure, settings, expression = text.expression]() mutable {
            if (expression.given) {
                // An expression that was given but is empty yields null, so the settings then hold
                // no calculation.
                settings.calculation = makeCalculation(reader, expression);
                checkCalculation(reader, settings.calculation, ObjectType::Measure, MeasureGetName(measure));
            }
            // Read again, because the measure may have been put into its folder since the copy was
            // taken, and the old parent would undo that.
            settings.parent = MeasureGetParentId(measure);
            return MeasureOk(measure, settings);
        });
    // Names that can't be found yet are blanked for now, and the calculation stays the one that
    // the measure has.
    if (waits) {
        settings.weight = settings.timeWeight = settings.duplicatesWeight = {};
        settings.averageCompanion = false;
        settings.twinId = 0;
        settings.calculation = MeasureExpVal(measure);
    }
    reader.check(MeasureOk(measure, settings));
}

// Reads one statement to its end before it makes or changes the measure. The steps after that
// build on each other: the measure has to exist before associations, settings, description and
// reports can be put on it.
void readMeasure(Reader& reader, StatementForm form) {
    const Subject subject = readSubject(reader, form, Target::Measure);
    Ref<Measure> measure = subject.as<Measure>();
    MeasureText text;
    if (form == StatementForm::Update) text = load(measure);
    if (!subject.head.name.empty()) text.name = subject.head.name;
    // The rows for Dimension and Drill change the context, which must not reach the associations
    // or the next statement.
    const TextContext before = reader.context;
    properties().read(reader, text);
    reader.context = before;
    readAssociations(reader, text.associations);
    reader.complete();
    text.expression.owner = ObjectType::Measure;
    // Compares several properties with each other, so it can only run once the whole table has
    // been read.
    renew(reader, text);
    // Remembered, as the measure is no longer null when the question comes up again after apply.
    const bool isNew = !measure;
    if (isNew) measure = reader.made(MeasureCreate(reader.newId(subject.head)));
    applyAssociations(reader, measure, text.associations, form);
    apply(reader, measure, text, form);
    if (isNew) MeasureListLink(measure);
    setDescription(measure, text.description);
    // An Update that says nothing of reports leaves them as they are; the other forms apply even
    // an empty list.
    if (text.reports.given || form != StatementForm::Update) {
        applyReports(reader, measure, text.reports);
        MeasureSetDrillThrough(measure, text.reports.on);
    }
    reader.bind(text.folderObject, Target::Measure, [measure](Ref<Object> folder) {
        MeasureSetParentId(measure, as<Measure>(folder));
        return MessageId::None;
    });
    // An empty reference is bound too, since it comes from an Allocation that names no measure to
    // keep.
    if (text.allocateBy)
        reader.bind(*text.allocateBy, Target::Measure, [measure](Ref<Object> by) {
            change(measure, &Measure::allocateBy, as<Measure>(by));
            return MessageId::None;
        });
}

// Makes the form part of the function, so that the table of statements can hold a plain pointer
// for each.
template <StatementForm Form>
void read(Reader& reader) {
    readMeasure(reader, Form);
}

}  // namespace

std::span<const Statement> measureStatements() {
    using enum StatementForm;
    // Static, because the span that is returned refers to it after the call.
    static constexpr Statement Statements[] = {
        {Keywords.plain, read<Plain>, Section::Measures},
        {Keywords.make, read<Make>},
        {Keywords.update, read<Update>},
        {Keywords.add, read<Add>},
    };
    return Statements;
}

void writeMeasure(Writer& writer, StatementForm form, Ref<Measure> measure) {
    // A text with nothing but defaults, handed to the table for comparison with the measure's own
    // values.
    static const MeasureText Fresh;
    writer.word(Keywords.of(form));
    writer.head(measure->id, measure->name.view());
    properties().write(writer, form, load(measure), Fresh);
    writeAssociations(writer, measure);
    writer.endStatement();
}

}  // namespace engine
