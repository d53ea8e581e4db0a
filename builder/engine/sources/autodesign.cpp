// Reads some rows of each query, decides what its columns are, and makes measures, dimensions and levels from them.
#include "builder/engine/sources/autodesign.h"

#include <algorithm>
#include <array>
#include <cctype>
#include <fstream>

#include "builder/engine/dimension/drillpath.h"
#include "builder/engine/dimension/timedimension.h"
#include "builder/engine/model/association.h"
#include "builder/engine/model/fields.h"
#include "builder/engine/session/message.h"
#include "builder/engine/session/progress.h"
#include "builder/engine/sources/datasource.h"
#include "builder/engine/sources/designsample.h"
#include "builder/engine/sources/numberform.h"
#include "builder/language/preferences.h"
#include "platform/pattern/pattern.h"
#include "platform/result.h"
#include "platform/text/text.h"

namespace engine {
namespace {

constexpr int NoMeasure = -1;  // a score
constexpr std::uint32_t EarliestDate = 19000101, LatestDate = 99991231, LatestSeenDate = 20991231;

struct Format {
    DateInput input;
    MessageId name;
};
constexpr std::array<Format, 6> Formats{{{DateInput::Y, MessageId::OrderY},
                                         {DateInput::Ym, MessageId::OrderYM},
                                         {DateInput::My, MessageId::OrderMY},
                                         {DateInput::Ymd, MessageId::OrderYMD},
                                         {DateInput::Dmy, MessageId::OrderDMY},
                                         {DateInput::Mdy, MessageId::OrderMDY}}};

struct Candidate {
    Ref<Column> column;
    std::size_t width = 0;
    bool decided = false;
    bool dateCandidate = false, dateSeen = false, negativeSeen = false;
    int score = NoMeasure;
    std::array<std::uint32_t, Formats.size()> formatCounts{};  // rows in which each format read a date

    bool isRead() const { return !decided && (dateCandidate || score >= 0); }
    bool mayBeMeasure() const { return !decided && score >= 0; }
};

template <class Value>
Outcome associate(Ref<Value> owner, Ref<Column> column, AssociationRole role, Ref<Association>& association) {
    association = AssociationCreate(0, owner, AssociationType::Column, role);
    if (!association) return session().error;
    AssociationSetObjectReferenceName(association, column->name.view());
    return MessageId::None;
}

// ---- What becomes of a column

Outcome makeMeasure(Ref<Query> query, Ref<Column> column) {
    return allOrNothing([=]() -> Outcome {
        const Ref<Measure> measure = MeasureCreate();
        if (!measure) return session().error;
        Ref<Association> source;
        TRY(associate(measure, column, AssociationRole::Source, source));
        MeasureSettings settings = measureSettings(measure);
        settings.name = column->name.str();
        const NumberForm form = numberFormOf(column);
        settings.storage = form.storage;
        settings.decimals = form.decimals;
        settings.scale = column->scale;
        TRY(MeasureOk(measure, settings));
        MeasureListLink(measure);
        const std::string report = QueryGetDefaultReportName(query);
        if (!report.empty()) {
            MeasureAddReport(measure, report, {});
            MeasureSetDrillThrough(measure, true);
        }
        return MessageId::None;
    });
}

Outcome makeDimension(Ref<Column> column, Ref<Dimension>& dimension) {
    const std::string name = column->name.str();
    TRY(DimensionEditName({}, name));
    dimension = DimensionCreate();
    if (!dimension) return session().error;
    DimensionSettings settings = dimensionSettings(dimension);
    settings.name = name;
    settings.earliestDate = EarliestDate;
    settings.latestDate = LatestDate;
    TRY(DimensionOk(dimension, settings));
    return DimensionListLink(dimension);
}

Outcome makeLevel(Ref<Dimension> dimension, Ref<Column> column, Ref<Column> description) {
    const Ref<Level> level = RootCreateLeafLevel(dimension->root);
    if (!level) return session().error;
    Ref<Association> source;
    TRY(associate(level, column, AssociationRole::Source, source));
    if (description) TRY(associate(level, description, AssociationRole::Label, source));
    LevelSettings settings = levelSettings(level);
    settings.name = column->name.str();
    return LevelOk(level, settings);
}

Outcome makeTimeDimension(Ref<Query> query, Ref<Column> column) {
    return allOrNothing([=] {
        Ref<Dimension> dimension;
        TRY(makeDimension(column, dimension));
        Ref<Association> source;
        TRY(associate(dimension, column, AssociationRole::Source, source));
        DimensionSettings settings = dimensionSettings(dimension);
        settings.time = true;
        settings.manualPeriods = !SourceSetsCurrentPeriod(query);
        TRY(DimensionOk(dimension, settings));
        using enum DateGeneration;
        constexpr DatePattern Pattern{
            {Need, All, All, None, None},
            {DateFunction::Year, DateFunction::Quarter, DateFunction::Month, DateFunction::Week, DateFunction::Day}};
        return DimensionDateLevels(dimension, source, EarliestDate, LatestDate, Pattern,
                                   RootPrimaryDrill(dimension->root), true);
    });
}

// ---- Names that tell measures, and names that tell what is none

class NamePatterns {
  public:
    // Two characters or more: those that stand for any text and for any character.
    explicit NamePatterns(std::string_view metaCharacters) {
        if (metaCharacters.size() >= 2) any_ = metaCharacters[0], one_ = metaCharacters[1];
    }
    bool matches(std::string_view line, std::string_view name) const {
        std::string expression;
        for (const char character : line) {
            const auto byte = static_cast<unsigned char>(character);
            const bool plain = std::isalnum(byte) || byte >= 0x80;
            if (character == any_)
                expression += ".*";
            else if (character == one_)
                expression += '.';
            else
                expression += plain ? std::string(1, character) : std::string{'\\', character};
        }
        const auto pattern = platform::Pattern::compile(expression, platform::PatternAtStart | platform::PatternAtEnd);
        return pattern && pattern->matches(name);
    }

  private:
    char any_ = '*', one_ = '?';
};

// ---- One query

class QueryDesign {
  public:
    QueryDesign(Ref<Query> query, const language::PrefStruct& preferences)
        : query_(query),
          preferences_(preferences),
          sample_(QueryColumnCount(query), std::clamp(preferences.sampleMax, 10, 1000)) {}

    Outcome run() {
        if (QueryColumnCount(query_) == 0) return fail(MessageId::AutoDesignWithoutColumns);
        for (const auto step : {&QueryDesign::examineColumns, &QueryDesign::readRows, &QueryDesign::findDates,
                                &QueryDesign::findMeasures, &QueryDesign::makeDimensions})
            TRY((this->*step)());
        return MessageId::None;
    }

  private:
    Outcome examineColumns() {
        PGrssStepName(MessageId::ExaminingColumns);
        for (Ref<Column> column; (column = QueryNextColumn(query_, column));) {
            Candidate candidate{column};
            candidate.width = column->width;
            candidate.decided =
                column->dataClass == DataClass::Ignore || column->dataClass == DataClass::Member || isUsed(column);
            candidate.dateCandidate = column->dataClass == DataClass::Default;
            if (candidate.dateCandidate && column->storage == ColumnStorage::Default) candidate.score = 0;
            if (candidate.dateCandidate && column->storage >= ColumnStorage::Int16 &&
                column->storage <= ColumnStorage::Float64)
                candidate.score = preferences_.candidateWeight;
            columns_.push_back(candidate);
        }
        for (Candidate& candidate : columns_) {
            const Ref<Column> column = candidate.column;
            if (candidate.decided) continue;
            const bool calculated = column->origin == ColumnOrigin::Calculated;
            if (column->dataClass == DataClass::Quantity || (calculated && column->dataClass == DataClass::Default))
                TRY(takeAsMeasure(candidate));
            candidate.decided |= calculated;
        }
        for (Candidate& candidate : columns_)
            if (!candidate.decided && candidate.column->dataClass == DataClass::Date) TRY(takeAsTime(candidate));
        return MessageId::None;
    }

    static bool isUsed(Ref<Column> column) {
        for (Ref<Association> use; (use = ColumnNextAssociation(column, use));)
            if (const Ref<Object> owner = AssociationOwner(use); owner && owner->type != ObjectType::CurrencyTable)
                return true;
        return false;
    }

    Outcome takeAsMeasure(Candidate& candidate) {
        candidate.decided = true;
        return makeMeasure(query_, candidate.column);
    }
    Outcome takeAsTime(Candidate& candidate) {
        candidate.decided = true;
        return makeTimeDimension(query_, candidate.column);
    }

    // ---- Rows

    Outcome readRows() {
        PGrssStepName(MessageId::CheckingRows);
        const std::string path = QueryGetPath(query_);
        Outcome error = OpenDataSource(path, query_);
        if (error != MessageId::None) return error;
        error = readOpenRows();
        const Outcome closed = CloseDataSource(query_);
        if (error == MessageId::None) error = closed;
        if (error == MessageId::QueryDefinitionHasBlobs) Message_PutMessage(error, query_);
        if (error == MessageId::None && sample_.rows() == 0)
            error = fail({MessageId::DataSourceEmpty, QueryGetName(query_)});
        return error;
    }

    Outcome readOpenRows() {
        constexpr std::uint32_t BetweenPolls = 5, BetweenCounts = 15;
        std::vector<ColumnReader> readers;
        for (const Candidate& candidate : columns_) readers.push_back(columnReader(candidate.column));
        std::vector<std::string> texts(columns_.size());
        bool newRecord = false;
        Outcome error = MessageId::None;
        while (preferences_.rowCheckMax < 1 || rowsRead_ < static_cast<std::uint32_t>(preferences_.rowCheckMax)) {
            if (!GetSourceRow(query_, newRecord, error)) break;
            ++rowsRead_;
            for (std::size_t i = 0; i < columns_.size(); ++i)
                if (columns_[i].isRead()) lookAt(columns_[i], readers[i]);
            if (!sample_.isFull()) keep(readers, texts);
            if (rowsRead_ % BetweenPolls == 0 && CheckAbortRequest()) return fail(MessageId::Cancelled);
            if (rowsRead_ % BetweenCounts == 0) progressSet(ProgressCounter::Record, rowsRead_);
        }
        return error;
    }

    void keep(const std::vector<ColumnReader>& readers, std::vector<std::string>& texts) {
        const SourceType type = QuerySourceType(query_);
        const bool widthsAreKnown = type == SourceType::PortableFile || type == SourceType::FixedText ||
                                    type == SourceType::FixedTextWithoutLineEnds;
        for (std::size_t i = 0; i < columns_.size(); ++i) {
            if (columns_[i].decided) continue;
            Status status = Status::Ok;
            texts[i] = platform::cutAtCharacter(readers[i].text(status), LongestName);
            if (!widthsAreKnown) columns_[i].width = std::max(columns_[i].width, texts[i].size());
        }
        sample_.add(texts);
    }

    static void lookAt(Candidate& candidate, const ColumnReader& reader) {
        Status status = Status::Ok;
        double value = reader.number(status);
        if (status == Status::Null) return;
        if (status == Status::Error) {
            candidate.score = NoMeasure;
            if (candidate.dateCandidate) value = dateIn(candidate, reader);
        }
        candidate.negativeSeen |= value < 0;
        if (!candidate.dateCandidate || value == 0) return;
        const bool passes = value >= EarliestDate && value <= LatestSeenDate &&
                            calc::IsInvalidDate(static_cast<std::uint32_t>(value)) == false;
        candidate.dateSeen |= passes;
        candidate.dateCandidate = passes;
    }

    // The date that the text is in the last format that fits.
    static double dateIn(Candidate& candidate, const ColumnReader& reader) {
        Status status = Status::Ok;
        const std::string text(reader.text(status));
        std::uint32_t found = 0;
        for (std::size_t i = 0; i < Formats.size(); ++i) {
            Outcome error = MessageId::None;
            const std::uint32_t date = calc::ParseSlotDate(text, Formats[i].input, error, status);
            if (status != Status::Ok || calc::IsInvalidDate(date)) continue;
            ++candidate.formatCounts[i];
            found = date;
        }
        if (found == 0) candidate.dateCandidate = false;
        return found;
    }

    // ---- Dates that no data class named

    Outcome findDates() {
        for (Candidate& candidate : columns_) {
            if (candidate.decided || !candidate.dateCandidate || !candidate.dateSeen) continue;
            TRY(offerFormat(candidate));
            TRY(takeAsTime(candidate));
        }
        return MessageId::None;
    }

    Outcome offerFormat(const Candidate& candidate) {
        constexpr double NearlyAll = 0.98;
        const Ref<Column> column = candidate.column;
        const auto best = std::ranges::max_element(candidate.formatCounts);
        if (column->dateInput != DateInput::Predefined || *best <= NearlyAll * rowsRead_) return MessageId::None;
        const Format& format = Formats[static_cast<std::size_t>(best - candidate.formatCounts.begin())];
        if (!userAgrees({MessageId::UseDetectedDateFormat, column->name.str(), format.name}, column))
            return MessageId::None;
        ColumnSettings settings = columnSettings(column);
        settings.dateInput = format.input;
        return ColumnOk(column, settings);
    }

    // ---- Measures

    Outcome findMeasures() {
        PGrssStepName(MessageId::LookingForMeasures);
        for (std::size_t i = 0; i < columns_.size(); ++i) {
            Candidate& candidate = columns_[i];
            if (!candidate.mayBeMeasure()) continue;
            candidate.score += static_cast<int>(sample_.distinct(i) * 50 / sample_.rows());
            if (candidate.column->decimals != 0) candidate.score += preferences_.decimalWeight;
            if (candidate.column->decimals == 2) candidate.score += preferences_.decimal2Weight;
            if (candidate.negativeSeen) candidate.score += preferences_.negativeWeight;
        }
        TRY(matchNames());

        Candidate* best = nullptr;
        for (Candidate& candidate : columns_) {
            if (!candidate.mayBeMeasure()) continue;
            if (candidate.score > preferences_.measureThreshold) {
                TRY(takeAsMeasure(candidate));
            } else if (!best || candidate.score >= best->score) {
                best = &candidate;
            }
        }
        return best && !MeasureNextMeasure({}) ? takeAsMeasure(*best) : MessageId::None;
    }

    // The pattern file has a section of names for measures and one for what is none.
    Outcome matchNames() {
        std::ifstream file(preferences_.patternPath);
        if (!file) file.open(preferences_.patternFile);
        if (!file) return MessageId::None;
        PGrssStepName(MessageId::MatchingColumnNames);
        const struct {
            std::string header;
            int weight;
        } Sections[] = {{language::LoadStringT(MessageId::MeasuresHeader), preferences_.measureWeight},
                        {language::LoadStringT(MessageId::QualifiersHeader), preferences_.qualifierWeight}};
        const NamePatterns patterns(preferences_.metaCharacters);
        std::vector<Candidate*> open;  // those that the section hasn't matched yet
        int weight = 0;
        for (std::string text; std::getline(file, text);) {
            const std::string_view line = platform::trim(text);
            const auto section = std::ranges::find_if(
                Sections, [line](const auto& each) { return platform::equalIgnoringCase(each.header, line); });
            if (section != std::end(Sections)) {
                weight = section->weight;
                open.clear();
                for (Candidate& candidate : columns_)
                    if (candidate.mayBeMeasure()) open.push_back(&candidate);
                continue;
            }
            if (!line.empty())
                std::erase_if(open, [&](Candidate* candidate) {
                    if (!patterns.matches(line, platform::trim(candidate->column->name.view()))) return false;
                    candidate->score = std::max(candidate->score + weight, NoMeasure);
                    return true;
                });
            if (CheckAbortRequest()) return fail(MessageId::Cancelled);
        }
        return MessageId::None;
    }

    // ---- Dimensions

    Outcome makeDimensions() {
        PGrssStepName(MessageId::DetectingStructures);
        std::vector<DesignColumn> open;
        for (std::size_t i = 0; i < columns_.size(); ++i)
            if (!columns_[i].decided) open.push_back({i, columns_[i].column->offset, columns_[i].width});
        const auto designed = designDimensions(sample_, open, static_cast<unsigned>(preferences_.threshold));
        PGrssStepName(MessageId::BuildingDimensions);
        for (const DesignDimension& design : designed) {
            if (CheckAbortRequest()) return fail(MessageId::Cancelled);
            TRY(make(design));
        }
        return MessageId::None;
    }

    Outcome make(const DesignDimension& design) {
        return allOrNothing([&]() -> Outcome {
            Ref<Dimension> dimension;
            TRY(makeDimension(columns_[design.name].column, dimension));
            for (const DesignLevel& level : design.levels) {
                const Ref<Column> description = level.description ? columns_[*level.description].column : Ref<Column>();
                TRY(makeLevel(dimension, columns_[level.column].column, description));
            }
            return MessageId::None;
        });
    }

    Ref<Query> query_;
    const language::PrefStruct& preferences_;
    std::vector<Candidate> columns_;
    DesignSample sample_;
    std::uint32_t rowsRead_ = 0;
};

// Whether its columns are for the user to design from.
bool isDesigned(Ref<Query> query) {
    const bool ofPackage = QuerySourceType(query) == SourceType::KelvaneQuery && QueryParent(query);
    return !QueryIsFlarelQuery(query) && !ofPackage && QueryStatus(query) == SourceStatus::PopulateCreateDefault;
}

}  // namespace

Outcome ILAutoDesign() {
    constexpr std::uint32_t AutoDesign = 7;  // what the progress box shows
    const Hourglass hourglass;
    return guarded([]() -> Outcome {
        PGrssSetState(AutoDesign);
        for (Ref<Query> query; (query = QueryNextQuery(query));)
            if (isDesigned(query))
                if (const Outcome error = QueryDesign(query, *language::GetPrefStructPtr()).run();
                    error != MessageId::None)
                    return fail(error);
        return MessageId::None;
    });
}

}  // namespace engine
