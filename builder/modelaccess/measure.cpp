// Measures: their fields, and how they are made.
#include "builder/modelaccess/measure.h"

#include "builder/engine/dimension/level.h"
#include "builder/engine/model/cube.h"
#include "builder/engine/model/measure.h"
#include "builder/engine/model/subset.h"
#include "builder/modelaccess/editing.h"
#include "builder/modelaccess/expressions.h"
#include "builder/modelaccess/model.h"
#include "builder/modelaccess/ownedlists.h"
#include "builder/modelaccess/valueformat.h"

namespace modelaccess {

// The table in fields joins MeasureSettings to what the engine stores. It is only declared here,
// because its rows are made by the helpers further down.
template <>
struct EditedKind<LwMeasure> : StoredWith<engine::measureSettings, engine::MeasureOk> {
    static const Fields<MeasureSettings> fields;
};

namespace {

using Kind = EditedKind<LwMeasure>;
using Stored = Kind::Stored;
using S = MeasureSettings;
using Maker = FieldMaker<S, Kind::Record, Stored>;
using Row = Maker::Row;
using engine::Ref;

// In the engine an empty text stands for what people read as a text of its own, like "<<From Measure Name>>".
template <class StoredPlace>
Row standingFor(MessageId shown, std::string_view name, std::string S::*place, StoredPlace stored) {
    // Only get, set and store are replaced. Reading stays that of a plain field, so the settings
    // hold the engine's empty text and the shown text appears only when get is asked.
    Row row = Maker::field(name, place, stored);
    row.get = [=](const S& settings) {
        return (settings.*place).empty() ? language::LoadStringT(shown) : settings.*place;
    };
    // Entering the shown text itself counts as leaving the field empty, so what was read through
    // get can be set again without becoming a text of its own.
    row.set = [=](S& settings, const Value& value) {
        if (!assign(settings.*place, value)) return false;
        if (settings.*place == language::LoadStringT(shown)) (settings.*place).clear();
        return true;
    };
    // Compared once more, because settings can also be changed directly, without passing through
    // set.
    row.store = [=](Stored& to, Ref<engine::Measure>, const S& settings) {
        const std::string& text = settings.*place;
        std::invoke(stored, to) = text == language::LoadStringT(shown) ? std::string() : text;
        return MessageId::None;
    };
    return row;
}

// One of these is taken out of a format's text before it is stored; reading does not put it back.
constexpr char FormatMark = '^';

// Two settings share one stored string. part picks the half that this row reads: from "0.00~2" the
// text row takes "0.00" and the decimals row takes 2.
template <class Place>
Row format(std::string_view name, Place place, auto ValueFormat::*part) {
    Row row = Maker::bare(name, place);
    row.read = [=](S& settings, Ref<engine::Measure>, const Stored& from) {
        settings.*place = readFormat(from.format).*part;
    };
    // Builds the whole string from both settings, so it makes no difference which of the two rows
    // stores, or whether both do.
    row.store = [](Stored& to, Ref<engine::Measure>, const S& settings) {
        ValueFormat format{settings.format, settings.formatDecimals};
        if (const auto mark = format.text.find(FormatMark); mark != std::string::npos) format.text.erase(mark, 1);
        to.format = storedFormat(format);
        return MessageId::None;
    };
    return row;
}

// ---- Where its values come from

bool hasColumns(const S& settings) {
    // An expression or a counted level takes the place of columns; either one is enough.
    return settings.expression.empty() && !settings.countedLevel;
}

// A calculated measure and one that counts categories have no columns.
Outcome writeAssociations(Ref<engine::Measure> measure, const S& settings) {
    // Associations can still stand in the settings beside an expression, since setting an
    // expression does not clear them. The empty list keeps them from reaching the measure.
    return setAssociations(measure, hasColumns(settings) ? settings.associations : std::vector<Association>());
}
// The expression and countedLevel rows use the same writeBefore, because a change to any of the
// three can decide whether the columns count.
Row associations() {
    Row row = associationField<Maker>(&S::associations);
    row.writeBefore = writeAssociations;
    return row;
}

// Without a name it is called like its first column.
Row name() {
    Row row = Maker::field("Name", &S::name, &Stored::name);
    row.store = [](Stored& to, Ref<engine::Measure>, const S& settings) {
        to.name = settings.name;
        // A measure without columns has nothing to borrow a name from, so its empty name is passed
        // on as it is.
        if (!to.name.empty() || !hasColumns(settings) || settings.associations.empty()) return MessageId::None;
        const Association& column = settings.associations.front();
        // The column's reference goes first; its label serves only when there is no reference.
        to.name = column.reference.empty() ? column.label : column.reference;
        return MessageId::None;
    };
    return row;
}

// ---- Folders

// A folder has no values, so cubes don't show it.
Outcome leaveOut(Ref<engine::Measure> folder) {
    // Goes through all subsets of the model but touches only those owned by a cube definition.
    for (Ref<engine::Subset> subset; (subset = engine::SubsetNextSubset(subset));)
        if (engine::as<engine::CubeDefinition>(engine::UniqueObject(subset->owner)))
            engine::SubsetSetMeasureInclude(subset, folder, engine::MeasureInclusion::No);
    engine::SubsetSetSubsets();  // a calculation may need it
    return MessageId::None;
}

Row folder() {
    Row row = Maker::field("IsFolder", &S::folder, &Stored::folder);
    // A folder that still has measures in it can't be turned into a plain measure, as they would
    // lose the folder they lie in.
    row.writeBefore = [](Ref<engine::Measure> measure, const S& settings) {
        return !settings.folder && engine::MeasureGetFolderHasChildren(measure) ? MessageId::ChildrenNotEmpty
                                                                                : MessageId::None;
    };
    // A folder with an expression does have values, so it stays in the cubes.
    row.writeAfter = [](Ref<engine::Measure> measure, const S& settings) {
        return settings.folder && settings.expression.empty() ? leaveOut(measure) : MessageId::None;
    };
    return row;
}

// It comes behind all others of its folder.
Outcome placeInFolder(Ref<engine::Measure> measure) {
    if (!measure->parent) return MessageId::None;
    // place counts the other measures from 1, and behind ends as the number of those that go
    // before this one. With F, A, B, M, where A and M lie in folder F, F gives 1, A gives 2 and B
    // changes nothing, so M moves to 2: F, A, M, B.
    unsigned place = 0, behind = 0;
    for (Ref<engine::Measure> other; (other = engine::MeasureNextMeasure(other));) {
        if (other == measure) continue;
        ++place;
        // The folder itself counts too, so the first measure in an empty folder lands right behind
        // it.
        if (other == measure->parent || other->parent == measure->parent) behind = place;
    }
    engine::MeasureListMove(measure, behind);
    return MessageId::None;
}

Row parent() {
    Row row = Maker::field("", &S::parent, &Stored::parent);
    row.writeBefore = [](Ref<engine::Measure> measure, const S& settings) {
        const Ref<engine::Measure> folder = recordOrNone<engine::Measure>(settings.parent);
        // No folder always fits. Otherwise the target must be a folder, and a measure that has
        // children itself can't go into one. This also keeps the tree free of circles, since the
        // target can never lie below the measure that moves.
        const bool fits =
            !folder || (folder->folder && folder != measure && !engine::MeasureGetFolderHasChildren(measure));
        return fits ? MessageId::None : MessageId::OperationNotAllowed;
    };
    // placeInFolder() reads the parent from the measure, not from the settings, so it has to wait
    // until the new one is stored.
    row.writeAfter = [](Ref<engine::Measure> measure, const S&) { return placeInFolder(measure); };
    return row;
}

// ---- Calculations

// What a measure does follows from what it has: a calculation, a level to count, or columns.
Row expression() {
    Row row = Maker::bare("ExpressionText", &S::expression);
    // Any accepted expression, even an empty one, ends the counting of a level and with it the
    // CategoryCount rollup.
    row.set = [](S& settings, const Value& value) {
        if (!assign(settings.expression, value)) return false;
        settings.setCountedLevel({});
        return true;
    };
    row.read = [](S& settings, Ref<engine::Measure>, const Stored& from) {
        settings.expression = expressionText(from.calculation, engine::ObjectType::Measure);
    };
    row.writeBefore = writeAssociations;
    // The outcome of making the calculation is the outcome of the row, so a text that is refused
    // is reported from here.
    row.store = [](Stored& to, Ref<engine::Measure> measure, const S& settings) {
        return makeCalculation(measure, settings.expression, to.calculation);
    };
    return row;
}
Row countedLevel() {
    Row row = Maker::field("CategoryCountLevel", &S::countedLevel, &Stored::countedLevel);
    row.writeBefore = writeAssociations;
    // The value goes into a local level first, so a refused one leaves the settings as they were.
    row.set = [](S& settings, const Value& value) {
        LwLevel level;
        if (!assign(level, value)) return false;
        settings.setCountedLevel(level);
        return true;
    };
    return row;
}

}  // namespace

// Keeps the rollup in step with the level, and the level apart from expression and columns. Code
// that changes countedLevel directly must see to this itself.
void MeasureSettings::setCountedLevel(const LwLevel& level) {
    countedLevel = level;
    if (level) {
        rollup = Rollup::CategoryCount;
        expression.clear();
        associations.clear();
    } else if (rollup == Rollup::CategoryCount) {
        // Only CategoryCount is taken back, as it makes no sense without a level. Any other rollup
        // stays as it was chosen.
        rollup = Rollup::Default;
    }
}

// Most rows copy between a setting and its place in Stored. AllowDrillThrough goes through a
// getter and a setter of the engine instead.
const std::vector<Row> Kind::fields{
    associations(),
    name(),
    Maker::description(&S::description),
    standingFor(MessageId::PlaceholderFromMeasureName, "Label", &S::label, &Stored::label),
    standingFor(MessageId::PlaceholderFromMeasureName, "ShortName", &S::shortName, &Stored::shortName),
    format("Format", &S::format, &ValueFormat::text),
    format("FormatDecimals", &S::formatDecimals, &ValueFormat::decimals),
    Maker::field("RegularRollup", &S::rollup, &Stored::rollup),
    Maker::field("TimeStateRollup", &S::timeRollup, &Stored::timeRollup),
    Maker::field("DuplicateRollup", &S::duplicatesRollup, &Stored::duplicatesRollup),
    standingFor(MessageId::AllMeasures, "RegularWeight", &S::weight, &Stored::weight),
    Maker::field("TimeStateWeight", &S::timeWeight, &Stored::timeWeight),
    Maker::field("DuplicateWeight", &S::duplicatesWeight, &Stored::duplicatesWeight),
    Maker::field("RollupTiming", &S::timing, &Stored::timing),
    Maker::field("StorageType", &S::storage, &Stored::storage),
    Maker::field("Precision", &S::decimals, &Stored::decimals),
    Maker::field("OutputScale", &S::scale, &Stored::scale),
    Maker::field("MissingValue", &S::missingValue, &Stored::missingValue),
    Maker::field("IgnoreMissingValue", &S::ignoreMissing, &Stored::ignoreMissing),
    Maker::field("ReverseSign", &S::reverseSign, &Stored::reverseSign),
    Maker::field("AllowCurrencyConversion", &S::currency, &Stored::isCurrency),
    Maker::own("AllowDrillThrough", &S::drillThrough, engine::MeasureDrillThrough, engine::MeasureSetDrillThrough),
    folder(),
    parent(),
    expression(),
    countedLevel(),
    reportField<Maker>(&S::reports),
};

// Edit's members for measures are instantiated here, where the field table is defined.
template class Edit<LwMeasure>;

// Stands between the text of a stored format and its number of decimals.
constexpr char FormatEnd = '~';

ValueFormat readFormat(std::string_view stored) {
    const auto end = stored.find(FormatEnd);
    // Without the mark the whole string is the text, and the decimals keep their default.
    if (end == stored.npos) return {std::string(stored)};
    return {std::string(stored.substr(0, end)), static_cast<unsigned>(std::atoi(stored.data() + end + 1))};
}
std::string storedFormat(const ValueFormat& format) {
    // Without a text the decimals are dropped, so no format is always the empty string. "0.0" with
    // 1 becomes "0.0~1".
    return format.text.empty() ? std::string() : format.text + FormatEnd + std::to_string(format.decimals);
}

Edit<LwMeasure> LwModel::newMeasure() const {
    Record::of(*this);
    return EditState::begin<LwMeasure>([]() -> Ref<engine::Object> {
        const Ref<engine::Measure> measure = engine::MeasureCreate();
        // The measure joins the model's list only if the engine could make one; otherwise the null
        // goes back to the caller.
        if (measure) engine::MeasureListLink(measure);
        return measure;
    });
}

bool LwMeasure::isFromPackage() const {
    return engine::MeasureIsFlarelMeasure(recordOf<engine::Measure>(*this));
}
void LwMeasure::moveToFolder(const LwMeasure& folder) const {
    // Leaves before the question, so nobody is asked about a move that changes nothing.
    if (recordOf<engine::Measure>(*this)->parent == recordOrNone<engine::Measure>(folder)) return;
    operate([] { return engine::ApplicationCheckIncremental(MessageId::MayInvalidateMoveMeasure); });
    // The edit starts only after the question. Its update() runs the checks of the parent row and
    // then places the measure behind the others in the folder.
    Edit<LwMeasure> edit(*this);
    edit->parent = folder;
    edit.update();
}
LwLevel LwMeasure::leafLevel(const LwDimension& dimension) const {
    return handleOf<LwLevel>(
        engine::MeasureLeafLevel(recordOf<engine::Measure>(*this), recordOf<engine::Dimension>(dimension)));
}
LwLevel LwMeasure::chosenLevel(const LwDimension& dimension) const {
    return handleOf<LwLevel>(
        engine::MeasureGetOverrideLevel(recordOf<engine::Measure>(*this), recordOf<engine::Dimension>(dimension)));
}
void LwMeasure::chooseLevel(const LwDimension& dimension, const LwLevel& level) const {
    const auto measure = recordOf<engine::Measure>(*this);
    const auto place = recordOf<engine::Dimension>(dimension);
    const auto chosen = recordOrNone<engine::Level>(level);
    // The engine's setter gets only the level, not the dimension, so a level from elsewhere would
    // set the choice for another dimension than the one asked for.
    if (chosen && chosen->dimension != place) raise(MessageId::OnlyWithinDimension);
    operate([&] {
        chosen ? engine::MeasureSetOverrideLevel(measure, chosen) : engine::MeasureResetOverrideLevel(measure, place);
        return MessageId::None;
    });
}

}  // namespace modelaccess
