// The records of a subcube: dimensions, categories, measures, texts, rights, currencies.
#include <algorithm>
#include <ranges>

#include "dataserver/local/build/measureplan.h"
#include "dataserver/local/build/rowcategories.h"
#include "dataserver/local/build/treepass.h"
#include "dataserver/local/build/updates/objects.h"
#include "dataserver/local/subcube/subcubewriter.h"
#include "platform/paths/paths.h"

// Writes what a subcube has besides its rows, by copying from the source cube to target_ what the
// plan keeps. writeRecords runs the steps in a fixed order, because later ones refer to what
// earlier ones have inserted: rights need the classes, links the categories, and exchange rates
// the finished links. Some records go in through driver calls, others straight into the tables of
// target_. Texts and rights are copied by two shared helpers, each time after the record of their
// object. dropEmptyPartitions stands apart from this sequence and runs when the rows are in.
#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

using qmds::ObjectKind;

// Which texts an object has; the flags come back with the texts.
constexpr std::uint32_t TextFlags = ((1u << qmds::TextKindCount) - 1) * qmds::FlagFirstText;

}  // namespace

Result<> SubcubeWriter::writeRecords(const std::string& path, const std::string& description) {
    constexpr std::uint32_t OfTheSource =
        Format::HasStatus | Format::Dynamic | Format::Control;  // the subcube has none of it
    // Other format bits of the source are carried over, while of its content bits only the two
    // named below are. Further content bits are added as their records are written, such as the
    // one for calculated categories.
    target_.main.format = (source_.main.format & ~OfTheSource) | qmds::CreateSubcube | Format::Always;
    target_.main.content |=
        (source_.main.content & (Content::SkipHiddenLinks | Content::RowHolders)) | Content::MadeFromCube;
    // Classes come first because denyAsInSource revokes access for them with every object that
    // follows.
    TRY(writeClasses());
    TRY(writeDimensions());
    TRY(writeMeasures());
    for (const SubcubePlan::Dimension& dimension : plan_.dimensions()) {
        TRY(writeCategories(dimension, false));
        TRY(writeLinks(dimension));
    }
    TRY(writeCategories(plan_.measureDimension(), true));
    TRY(writeLinks(plan_.measureDimension()));
    // Leaves name both a category and a measure, so they wait until all of both are in. The call
    // takes the category first, the struct has the measure first.
    for (const SubcubePlan::Leaf& leaf : plan_.leaves())
        TRY(call(qmdsmvSetLeaf, leaf.category, leaf.measure, leaf.kind, leaf.allocationMeasure));
    TRY(writeCurrencies());
    return writeCubeTexts(path, description);
}

// In the source's order, with the levels behind them.
Result<> SubcubeWriter::writeDimensions() {
    for (std::size_t place = 0; place < source_.dimensions.size(); ++place) {
        const DimensionEntry& entry = source_.dimensions[place];
        if (!entry.visible) continue;
        // The plan lists the dimension of the measures separately, so a visible dimension that
        // isn't found here gets the root of that one.
        const auto kept = std::ranges::find(plan_.dimensions(), place, &SubcubePlan::Dimension::place);
        const std::uint32_t root = kept != plan_.dimensions().end() ? kept->root : plan_.measureDimension().root;
        const QmdsDimension record{entry.id, entry.flags, root, 0};
        TRY(call(qmdsmvInsertDimension, &record));
        TRY(copyTexts(ObjectKind::Dimension, entry.id, entry.flags));
        TRY(denyAsInSource(ObjectKind::Dimension, entry.id));
    }
    for (const LevelEntry& level : source_.levels) {
        // A level is taken only if its dimension has just been inserted, so this loop has to
        // follow the one above. Levels with dimension 0 belong to none and pass.
        if (!level.visible || (level.dimension != 0 && !target_.dimensions.find(level.dimension))) continue;
        const QmdsLevel record{level.id, level.dimension, level.flags};
        TRY(call(qmdsmvInsertLevel, &record));
        TRY(copyTexts(ObjectKind::Level, level.id, level.flags));
        TRY(denyAsInSource(ObjectKind::Level, level.id));
    }
    return {};
}

// A measure's category comes with the measure.
Result<> SubcubeWriter::writeMeasures() {
    // Calculations are set in a second pass, when all measures exist, so that one can refer to a
    // measure that stands later in the plan, such as a hidden copy.
    for (const SubcubePlan::Measure& kept : plan_.measures()) TRY(writeMeasure(kept));
    for (const SubcubePlan::Measure& kept : plan_.measures())
        if (!kept.calculation.empty())
            TRY(call(qmdsmvSetMeasureCalculation, source_.measures[kept.place].id, kept.calculation.c_str()));
    return {};
}

Result<> SubcubeWriter::writeMeasure(const SubcubePlan::Measure& kept) {
    constexpr std::uint32_t OfCalculation = qmds::textFlag(static_cast<unsigned>(TextKind::Calculation)) |
                                            qmds::textFlag(static_cast<unsigned>(TextKind::ByteCode));
    // A copy of the source's entry, so the changes below leave the source as it is. The original
    // id is kept apart, since a hidden copy gets another one and its category and rights must
    // still be looked up under the old.
    MeasureEntry entry = source_.measures[kept.place];
    const std::uint32_t source = entry.id;
    // Which texts copyTexts is to take over. A measure whose values become plain ones loses its
    // calculation here and the matching flags below.
    std::uint32_t texts = kept.asStored ? entry.flags & ~OfCalculation : entry.flags;
    entry.flags &= ~TextFlags;
    if (kept.hidden) entry.flags |= qmds::FlagHidden;
    if (kept.asStored) entry.flags &= ~std::uint32_t{qmds::FlagCalculated | qmds::FlagRollupBefore};
    if (!kept.isMoney) entry.flags |= NotMoney;
    // copyTexts writes under the id it reads from. A copy therefore takes no texts; otherwise
    // those of the original would be inserted again under the original's id.
    if (kept.copy != 0) {
        entry.id = kept.copy;
        entry.flags = (entry.flags & ~std::uint32_t{qmds::FlagDebit}) | qmds::FlagMissing;
        entry.timeRollup = static_cast<std::uint16_t>(qmds::RollupKind::LikeMeasure);
        texts = 0;
    }
    if (!kept.calculation.empty()) {
        // Its rows are its copy's. What is left of the rollup tells whether time is like other dimensions.
        using enum qmds::RollupKind;
        // Both tests have to read timeRollup before it is overwritten. If time is like other
        // dimensions, the result is Sum with LikeMeasure. If not, the rollup is chosen to differ
        // from that of time: Minimum in time gives Maximum, and anything else, such as Maximum,
        // gives Minimum.
        const bool alike = isAlikeInTime(entry);
        const bool smallest = entry.timeRollup == static_cast<std::uint16_t>(Minimum);
        if (alike) entry.timeRollup = static_cast<std::uint16_t>(LikeMeasure);
        entry.rollup = static_cast<std::uint16_t>(alike ? Sum : smallest ? Maximum : Minimum);
        entry.scale = 0;
    }
    std::ranges::fill(entry.hidden, 0);
    entry.displayCurrency = 0;
    entry.currencyOption = 0;
    entry.visible = true;
    // Read under the source's id, as a copy's id has no category there; the new record then takes
    // the id of the entry.
    auto category = TRY(source_.categories.get(source));
    CategoryRecord record;
    record.id = entry.id;
    record.level = category.level;
    record.dimension = category.dimension;
    record.flags = (category.flags & ~TextFlags) | (entry.flags & qmds::FlagHidden);
    record.firstPeriodOrClass = category.firstPeriodOrClass;
    TRY(target_.categories.insert(record));
    ++target_.main.categories;
    target_.measures.append(entry);
    target_.pending |= Pending::Measures | Pending::CalculatedMeasures;
    TRY(copyTexts(ObjectKind::Measure, source, texts));
    // Rights are looked up for the original and revoked for the id written, so a hidden copy is
    // closed to the same classes.
    return denyAsInSource(ObjectKind::Measure, source, entry.id);
}

Result<> SubcubeWriter::writeCategories(const SubcubePlan::Dimension& dimension, bool ofMeasures) {
    for (const std::uint32_t id : dimension.categories) {
        // writeMeasure has already inserted the categories of measures; only the others of this
        // dimension are left to write.
        if (ofMeasures && source_.measures.find(id)) continue;
        auto category = TRY(source_.categories.get(id));
        CategoryRecord record;
        record.id = id;
        record.level = category.level;
        record.dimension = category.dimension;
        record.flags = category.flags & ~TextFlags;
        if (dimension.hidden.contains(id)) record.flags |= qmds::FlagHidden;
        // All rows below the root are those of the whole cube; and where some are hidden, none may be summed up before.
        if (id == dimension.root || plan_.hasHiddenRows()) record.flags &= ~std::uint32_t{qmds::FlagPartitionMask};
        // A reference must not lead out of the subcube. With root 12 and a related category 40
        // that isn't kept, the record gets 12; 0 stays 0.
        if (category.related != 0)
            record.related = dimension.kept.contains(category.related) ? category.related : dimension.root;
        record.linkFlags = category.linkFlags & LinkFlag::FormA3;
        if (category.flags & qmds::FlagCalculated) {
            record.firstPeriodOrClass = category.calculationClass();  // of what kind the calculation is
            target_.main.content |= Content::CalculatedCategories;
        }
        TRY(target_.categories.insert(record));
        ++target_.main.categories;
        // The current period is taken over only if it is among the kept categories.
        if (id == source_.main.currentPeriod) target_.main.currentPeriod = id;
        TRY(copyTexts(ObjectKind::Category, id, category.flags));
        TRY(denyAsInSource(ObjectKind::Category, id));
    }
    if (!ofMeasures && !dimension.categories.empty()) treeChanged(target_, source_.dimensions[dimension.place].id);
    return {};
}

Result<> SubcubeWriter::writeLinks(const SubcubePlan::Dimension& dimension) {
    for (const std::uint32_t id : dimension.categories) {
        auto category = TRY(source_.categories.get(id));
        for (const Link link : {Link::Main, Link::Alternate}) {
            auto children = TRY(source_.links.children(category, link));
            // Parents come from the kept categories and children are checked here, so both ends of
            // a link exist in the target. A category that is kept below several parents gets a
            // link from each.
            for (const std::uint32_t child : children)
                if (dimension.kept.contains(child)) TRY(target_.links.add(id, child, link));
        }
    }
    return {};
}

Result<> SubcubeWriter::copyTexts(ObjectKind kind, std::uint32_t object, std::uint32_t flags) {
    for (std::uint16_t text = 0; text < qmds::TextKindCount; ++text) {
        if (!(flags & qmds::textFlag(text))) continue;
        // A flag whose text is missing isn't an error. Callers may thus pass all bits, as
        // writeClasses does.
        auto found = TRY(ifPresent(source_.texts.get(object, static_cast<TextKind>(text))));
        if (found) TRY(call(qmdsmvInsertText, static_cast<std::uint16_t>(kind), object, text, found->c_str()));
    }
    return {};
}

// ---- User classes

Result<> SubcubeWriter::writeClasses() {
    constexpr std::uint32_t AnyText = ~0u;
    for (const ClassRecord& one : plan_.classes()) {
        // The right to filter isn't carried over; the plan doesn't keep categories that filters
        // hide.
        const std::uint32_t rights = one.rights & ~std::uint32_t{qmds::RightFilter};
        TRY(call(qmdsmvInsertClass, one.id, &rights));
        TRY(copyTexts(ObjectKind::Class, one.id, AnyText));
    }
    return {};
}

Result<> SubcubeWriter::denyAsInSource(ObjectKind kind, std::uint32_t object, std::uint32_t copy) {
    if (plan_.classes().empty()) return {};
    // The source lists denials by the number of a class, while the driver call takes its id.
    auto denied = TRY(source_.rights.denied(object));
    for (const ClassRecord& one : plan_.classes())
        if (denied.contains(one.number))
            TRY(call(qmdsmvRevokeAccess, one.id, copy != 0 ? copy : object, static_cast<std::uint16_t>(kind)));
    return {};
}

// ---- Currencies

// With the rates of those periods that have none below them; the commit derives the others. Amounts of no single period
// are converted at the mean of all rates, so where filters hide periods the subcube can't convert.
Result<> SubcubeWriter::writeCurrencies() {
    // This check precedes all writing, so such a subcube gets no default currency and no currency
    // records either.
    for (const SubcubePlan::Dimension& dimension : plan_.dimensions())
        if (dimension.hasFiltered && (source_.dimensions[dimension.place].flags & qmds::FlagTimeDimension)) return {};
    target_.main.defaultCurrency = source_.main.defaultCurrency;
    for (const CurrencyEntry& currency : source_.currencies.table()) {
        CurrencyRecord record = currency;
        record.next = record.aliasOf = record.rates = 0;
        TRY(target_.currencies.insert(record));
    }
    for (const SubcubePlan::Dimension& dimension : plan_.dimensions()) {
        if (!(source_.dimensions[dimension.place].flags & qmds::FlagTimeDimension)) continue;
        for (const CurrencyEntry& currency : source_.currencies.table()) {
            if (!currency.isPrimary() || currency.number == source_.main.defaultCurrency) continue;
            for (const std::uint32_t period : dimension.categories) {
                // Taken from the target, because what counts is whether the subcube has anything
                // below the period. A quarter whose months aren't kept is a lowest period here and
                // brings its own rate. The links must be written by then.
                auto category = TRY(target_.categories.get(period));
                if (category.children + category.alternateChildren > 0) continue;
                auto rate = TRY(ifPresent(source_.exchangeRates.get(period, currency.number)));
                // Periods without a rate, or with one that is only a default, are passed over.
                if (!rate || rate->isDefault) continue;
                TRY(target_.exchangeRates.insert({period, currency.number, rate->rate}));
                target_.pending |= Pending::PrepareConversion;
            }
        }
    }
    return {};
}

// ---- The cube itself

// Clients read from these texts what the subcube is called and where it came from.
Result<> SubcubeWriter::writeCubeTexts(const std::string& path, const std::string& description) {
    const StorageSession* session = source_.file ? source_.file.session().get() : nullptr;
    const std::string sourcePath = session ? session->path : "";
    const std::string name = platform::splitPath(path).name;
    // Gives the first of the kinds that is present, even if its text is empty, and an empty string
    // if none is. Errors other than a missing text are passed on.
    const auto ofSource = [&](std::initializer_list<TextKind> kinds) -> Result<std::string> {
        for (const TextKind kind : kinds) {
            auto text = source_.texts.get(CubeObject, kind);
            if (text || !text.error().notFound()) return text;
        }
        return std::string();
    };
    auto sourceName = TRY(ofSource({TextKind::Label, TextKind::Code}));
    if (sourceName.empty()) sourceName = platform::splitPath(sourcePath).name;
    auto distributor = TRY(ofSource({TextKind::Distributor}));
    // For the cube itself some kinds hold something other than their names say: ByteCode has the
    // user of the source, Calculation the source's name.
    const std::pair<TextKind, std::string> texts[] = {
        {TextKind::ServerType, "local"},
        {TextKind::Database, "local;" + path},
        {TextKind::Code, name},
        {TextKind::Label, name},
        {TextKind::Distributor, distributor},
        {TextKind::Format, description.empty() ? "Local;" + sourcePath : description},
        {TextKind::ByteCode, source_.user},
        {TextKind::Calculation, sourceName},
    };
    for (const auto& [kind, text] : texts) {
        // An empty text is neither stored nor flagged, for instance when the source has no
        // distributor.
        if (text.empty()) continue;
        TRY(target_.texts.set(CubeObject, kind, text));
        TRY(changeFlags(target_, ObjectKind::Application, CubeObject, qmds::textFlag(static_cast<unsigned>(kind)), 0));
    }
    return {};
}

// Heads whose partitions got no rows are heads no more.
Result<> SubcubeWriter::dropEmptyPartitions() {
    for (const SubcubePlan::Dimension& dimension : plan_.dimensions())
        for (const std::uint32_t id : dimension.categories) {
            // Runs after the last insertion, when target_.partitions shows which heads have
            // received partitions. Categories with level 0 are no heads and are skipped, as are
            // those found there; the rest are set to 0.
            auto category = TRY(target_.categories.get(id));
            if (partitionLevel(category) == 0 ||
                std::ranges::find(target_.partitions, id, &PartitionEntry::head) != target_.partitions.end())
                continue;
            setPartitionLevel(category, 0);
            TRY(target_.categories.update(category));
        }
    return {};
}

}  // namespace local
