#include "builder/engine/text/objects.h"

#include "builder/engine/dimension/level.h"

namespace engine {
namespace {

constexpr FormKeywords Keywords{Keyword::Measure, Keyword::MeasureMake, Keyword::MeasureUpdate, Keyword::MeasureAdd};

struct MeasureText : MeasureSettings {
    std::string activityMeasure, description;
    Reference folderObject, companion, weightObject;
    AssociationTexts associations;
};

using Row = Rows<MeasureText>;

Property<MeasureText> rollup() {
    auto row = Row::choice(Keyword::Rollup, &MeasureText::rollup, MessageId::KeywordsRollups);
    const auto read = row.read;
    row.read = [read](Reader& reader, MeasureText& measure) {
        if (!reader.take(Keyword::None)) return read(reader, measure);
        measure.rollup = Rollup::Minimum;
        reader.warnLater(MessageId::RollupNoneChanged);
    };
    return row;
}

const PropertyTable<MeasureText>& properties() {
    static const PropertyTable<MeasureText> table{
        Row::text(Keyword::Label, &MeasureText::label),
        Row::text(Keyword::ShortName, &MeasureText::shortName),
        Row::text(Keyword::Weight, &MeasureText::weight),
        Row::choice(Keyword::Missing, &MeasureText::missingValue, MessageId::KeywordsMissingValues),
        rollup(),
        Row::choice(Keyword::Timing, &MeasureText::timing, MessageId::KeywordsTimings),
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
        Row::text(Keyword::Format, &MeasureText::format),
        Row::longText(Keyword::MeasureInfo, &MeasureText::description),
        columnOf<MeasureText>(Keyword::Association, AssociationRole::Source),
    };
    return table;
}

MeasureText load(Ref<Measure> measure) {
    MeasureText text;
    static_cast<MeasureSettings&>(text) = measureSettings(measure);
    text.folderObject = MeasureGetParentId(measure);
    text.description = descriptionOf(measure);
    return text;
}

void readMeasure(Reader& reader, StatementForm form) {
    const Subject subject = readSubject(reader, form, Target::Measure);
    Ref<Measure> measure = subject.as<Measure>();
    MeasureText text;
    if (form == StatementForm::Update) text = load(measure);
    if (!subject.head.name.empty()) text.name = subject.head.name;
    properties().read(reader, text);
    readAssociations(reader, text.associations);
    reader.complete();
    const bool isNew = !measure;
    if (isNew) measure = reader.made(MeasureCreate(reader.newId(subject.head)));
    applyAssociations(reader, measure, text.associations, form);
    text.relaxed = true;
    text.parent = {};
    reader.check(MeasureOk(measure, text));
    if (isNew) MeasureListLink(measure);
    setDescription(measure, text.description);
    reader.bind(text.folderObject, Target::Measure, [measure](Ref<Object> folder) {
        MeasureSetParentId(measure, as<Measure>(folder));
        return MessageId::None;
    });
}

template <StatementForm Form>
void read(Reader& reader) {
    readMeasure(reader, Form);
}

}  // namespace

std::span<const Statement> measureStatements() {
    using enum StatementForm;
    static constexpr Statement Statements[] = {
        {Keywords.plain, read<Plain>, Section::Measures},
        {Keywords.make, read<Make>},
        {Keywords.update, read<Update>},
        {Keywords.add, read<Add>},
    };
    return Statements;
}

void writeMeasure(Writer& writer, StatementForm form, Ref<Measure> measure) {
    static const MeasureText Fresh;
    writer.word(Keywords.of(form));
    writer.head(measure->id, measure->name.view());
    properties().write(writer, form, load(measure), Fresh);
    writeAssociations(writer, measure);
    writer.endStatement();
}

}  // namespace engine
