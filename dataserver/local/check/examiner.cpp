/*
 * Examines the categories and bitmaps of a cube and writes contradictions to a log. For categories
 * it walks down the links from a given one, checking each record's code, flags, periods, partition
 * and link lists, and its bitmaps too if wanted. Bitmaps are read block by block for each
 * partition and handed to examineBitmapBlock. Contradictions go to a Report, while a Result fails
 * only when something can't be read or found. examined_ keeps a category from being checked twice,
 * and path_ holds the categories above the current one, so that circles are noticed.
 */
#include "dataserver/local/check/examiner.h"

#include <algorithm>
#include <cstdlib>
#include <span>
#include <string>

#include "dataserver/local/context.h"

namespace local {
namespace {

constexpr std::size_t LongestCode = 255;
// The lower 20 bits; anything above is told as filler.
constexpr std::uint32_t UsedLinkFlags = 0xFFFFF;

// A row in a table of checks. All conditions are worked out when the table is built, before
// tellAll looks at the first, so none may count on an earlier one having held. The text is only
// pointed to and has to outlive the table.
struct Check {
    bool violated;
    const char* text;
    std::int64_t value;
};

void tellAll(std::span<const Check> checks, Report& report) {
    for (const Check& check : checks)
        if (check.violated) report.tell(check.text, check.value);
}

}  // namespace

// One of the four lists of links that a category heads.
struct Examiner::List {
    // Regular and alternate parents both go on through nextParent, and both kinds of children
    // through nextChild. Only head and count tell the two lists apart.
    const char* name;
    std::uint32_t CategoryRecord::*head;
    std::uint16_t CategoryRecord::*count;
    std::uint32_t LinkRecord::*next;
};

Result<> Examiner::examine(std::uint32_t id, Examination what, bool throughAlternateLink) {
    switch (what) {
        case Examination::Categories:
        case Examination::CategoriesAndBitmaps:
            return walk(id, what, throughAlternateLink);
        case Examination::MeasureBitmaps:
            return checkMeasureBitmaps(id);
        default: {
            // Read in any case, so that an unknown id fails even where no bitmaps are asked for.
            const auto category = TRY(cube_.categories.get(id));
            return what == Examination::CategoryBitmaps ? checkCategoryBitmaps(category) : Result<>();
        }
    }
}

// Goes depth first with a stack of its own instead of recursion, so deep trees don't use up the
// call stack. Each category is pushed again as left before its children are pushed on top. For 1
// with children 2 and 3 the stack is "1 left", 2, 3: 3 and what is below it come first, then 2,
// and only then is 1 taken off path_.
Result<> Examiner::walk(std::uint32_t top, Examination what, bool throughAlternateLink) {
    Result<> first;  // failure; the others are like it
    for (std::vector<Visit> open{{top, throughAlternateLink, false}}; !open.empty();) {
        const Visit visit = open.back();
        open.pop_back();
        if (visit.isLeft) {
            path_.erase(visit.id);
            continue;
        }
        auto category = cube_.categories.get(visit.id);
        // One unreadable category doesn't end the walk; the first failure is kept and returned at
        // the end.
        if (!category) {
            if (first) first = failed(category);
            continue;
        }
        // A regular category is met again through main links.
        const bool isRegular = (category->linkFlags & LinkFlag::ClassBits) == LinkFlag::Regular;
        // The test for alternate links comes first, so that a regular category skipped here isn't
        // entered in examined_ and can still be checked when a main link leads to it.
        if ((visit.throughAlternateLink && isRegular) || !examined_.insert(visit.id).second) continue;
        // Has to be done before checkCategory, which then also notices a link from a category to
        // itself.
        path_.insert(visit.id);
        open.push_back({visit.id, false, true});
        checkCategory(*category, open);
        if (what == Examination::Categories) continue;
        auto blocks = checkCategoryBitmaps(*category);
        if (!blocks && first) first = std::move(blocks);
    }
    return first;
}

void Examiner::checkCategory(const CategoryRecord& category, std::vector<Visit>& open) {
    static constexpr List parents{"parent", &CategoryRecord::firstParent, &CategoryRecord::parents,
                                  &LinkRecord::nextParent};
    static constexpr List alternateParents{"stepparent", &CategoryRecord::firstAlternateParent,
                                           &CategoryRecord::alternateParents, &LinkRecord::nextParent};
    static constexpr List children{"child", &CategoryRecord::firstChild, &CategoryRecord::children,
                                   &LinkRecord::nextChild};
    static constexpr List alternateChildren{"stepchild", &CategoryRecord::firstAlternateChild,
                                            &CategoryRecord::alternateChildren, &LinkRecord::nextChild};

    Report report(log_, "category " + std::to_string(category.id) + ":\n");
    // Level 0 means no level and needs no entry.
    const bool hasLevel = category.level == 0 || cube_.levels.find(category.level);
    if (!hasLevel) report.tell("(reference) level_id", category.level);
    if (!cube_.dimensions.find(category.dimension)) report.tell("(reference) dimension_id", category.dimension);
    checkCode(category, report);
    checkFlags(category, report);
    if (category.related != 0 && !exists(category.related)) report.tell("(reference) share_id", category.related);
    // The parent lists are only checked for being sound; the walk goes on through the children
    // alone.
    checkList(category, parents, report);
    checkList(category, alternateParents, report);
    checkPeriods(category, report);
    checkPartition(category, report);
    checkLinkFlags(category, report);
    for (const List* list : {&children, &alternateChildren})
        for (const LinkRecord& link : checkList(category, *list, report)) {
            // Hidden links have been counted by checkList but aren't followed.
            if (link.isHidden()) continue;
            // A child that is also above this category closes a circle. It is told and not pushed.
            if (path_.contains(link.child))
                report.tell(std::string(list->name) + " link leads back to category", link.child);
            else
                open.push_back({link.child, list == &alternateChildren, false});
        }
}

// The code has to exist, be short enough and lead back to this very category when looked up. The
// last finds both a missing index entry and one that belongs to another category with the same
// code. Without a text, the value told is 1 if the flag claims one and 0 if not.
void Examiner::checkCode(const CategoryRecord& category, Report& report) {
    auto code = cube_.texts.get(category.id, TextKind::Code);
    if (!code)
        report.tell("(no CODE text) flags.code", (category.flags & qmds::FlagFirstText) != 0);
    else if (code->size() > LongestCode)
        report.tell("buffer for QMDS_CODE too short", LongestCode + 1);
    else if (const auto found = cube_.categories.find(category.dimension, *code); !found || *found != category.id)
        report.tell("not found by its code " + *code + " in its dimension", category.dimension);
}

void Examiner::checkFlags(const CategoryRecord& category, Report& report) {
    const auto bit = [&](unsigned number) { return (category.flags >> number & 1) != 0; };
    // The flags for texts begin at bit 16, so kind 2 is bit 18. This says only what the flag
    // claims.
    const auto has = [&](TextKind kind) { return bit(16 + static_cast<unsigned>(kind)); };
    // The flag is set but there is no such text. The opposite, a text without its flag, is not
    // noticed by this.
    const auto lacks = [&](TextKind kind) { return has(kind) && !cube_.texts.length(category.id, kind); };
    const DimensionEntry* dimension = cube_.dimensions.find(category.dimension);
    const bool isTime = dimension && (dimension->flags & qmds::FlagTimeDimension);
    const bool inMeasures = category.dimension == cube_.main.measureDimension;
    const bool calculated = (category.flags & qmds::FlagCalculated) != 0;
    const bool mayBeCalculated = calculated || isMeasure(category);  // a measure's own record has the flag
    // The partition level is kept within the flags from bit 2 on.
    const std::uint32_t partitionLevel = (category.flags & qmds::FlagPartitionMask) >> 2;

    // Calculation and byte code belong together: a calculated category needs both flags, either
    // one without the other is told, and both are out of place on a category that is neither
    // calculated nor a measure.
    const Check checks[] = {
        {bit(0) && !isTime, "(0) flags.time_dimension", 1},
        {bit(1) && !inMeasures, "(not measure dimension) flags.measure", 1},
        {partitionLevel != 0 && cube_.partitions.size() < 2, "(non partitioned cube) flags.partitioning",
         partitionLevel},
        {bit(6) && category.id != cube_.main.currentPeriod,
         "(flags.current_period = 1) appl_rec.current_period_category_id", cube_.main.currentPeriod},
        {bit(7), "(0) flags.rollup_before", 1},
        {calculated && category.firstPeriod() == 0, "(flags.calculated=1) category class", category.firstPeriod()},
        {calculated && !has(TextKind::Calculation), "(flags.calculated=1) flags.calculation", 0},
        {calculated && !has(TextKind::ByteCode), "(flags.calculated=1) flags.bytecode", 0},
        {bit(9), "(0) flags.missing", 1},
        {bit(13), "(0) flags.filler", 1},
        {bit(15), "(0) flags.other_attrib", 1},
        {!has(TextKind::Code), "(1) flags.code", 0},
        {lacks(TextKind::Tag), "(no TAG text) flags.tag", 1},
        {lacks(TextKind::Label), "(no LABEL text) flags.label", 1},
        {lacks(TextKind::Alias), "(no ALIAS text) flags.alias", 1},
        {lacks(TextKind::Description), "(no DESCRIPTION text) flags.description", 1},
        {lacks(TextKind::Query), "(no QUERY text) flags.query", 1},
        {lacks(TextKind::Calculation), "(no CALCULATION text) flags.calculation", 1},
        {has(TextKind::Calculation) && !mayBeCalculated, "(flags.calculated=0) flags.calculation", 1},
        {has(TextKind::Calculation) && !has(TextKind::ByteCode), "(flags.bytecode) flags.calculation", 1},
        {lacks(TextKind::ByteCode), "(no BYTECODE text) flags.bytecode", 1},
        {has(TextKind::ByteCode) && !mayBeCalculated, "(flags.calculated=0) flags.bytecode", 1},
        {has(TextKind::ByteCode) && !has(TextKind::Calculation), "(flags.calculation=0) flags.bytecode", 1},
        {has(TextKind::Format) && !inMeasures && !calculated,
         "(not measure dimension, flags.calculated=0) flags.format", 1},
        {has(TextKind::Database), "(0) flags.database", 1},
        {has(TextKind::ServerType), "(0) flags.server_type", 1},
        {has(TextKind::Password), "(0) flags.password", 1},
        {has(TextKind::Security), "(0) flags.registry", 1},
        {has(TextKind::Distributor), "(0) flags.oem_distributor", 1},
        {category.flags >> 30 != 0, "(0) flags.other_text", category.flags >> 30},
    };
    tellAll(checks, report);
}

void Examiner::checkPeriods(const CategoryRecord& category, Report& report) {
    // Only the first time dimension found counts. Categories of any other are held to the rules
    // for those without periods.
    const auto time = std::ranges::find_if(cube_.dimensions, [](const DimensionEntry& dimension) {
        return (dimension.flags & qmds::FlagTimeDimension) != 0;
    });
    const bool calculated = (category.flags & qmds::FlagCalculated) != 0;
    if (time == cube_.dimensions.end() || category.dimension != time->id || calculated) {
        // For calculated categories and measures the field of the first period holds their class
        // instead, so it may be other than 0. The last and current period must be 0 here.
        const bool hasClass = calculated || isMeasure(category);
        const Check checks[] = {
            {!hasClass && category.firstPeriod() != 0, "(0 [not a calc. category or measure]) time_first_id",
             category.firstPeriod()},
            {category.lastPeriod != 0, "(0) time_last_id", category.lastPeriod},
            {category.currentPeriod != 0, "(0) time_current_id", category.currentPeriod},
        };
        return tellAll(checks, report);
    }
    // Special categories may be without members, and few categories have the current period below them.
    const auto isWrong = [&](std::uint32_t id, bool mayBeNone) { return id == 0 ? !mayBeNone : !exists(id); };
    const Check checks[] = {
        {isWrong(category.firstPeriod(), isSpecial(category)), "(reference) time_first_id", category.firstPeriod()},
        {isWrong(category.lastPeriod, isSpecial(category)), "(reference) time_last_id", category.lastPeriod},
        {isWrong(category.currentPeriod, true), "(reference) time_current_id", category.currentPeriod},
    };
    tellAll(checks, report);
}

void Examiner::checkPartition(const CategoryRecord& category, Report& report) {
    const std::size_t partitions = cube_.partitions.size();
    // Without partitions max_element returns the end, which must not be read, and the highest
    // level is taken as 0.
    const auto highest = std::ranges::max_element(cube_.partitions, {}, &PartitionEntry::level);
    const std::uint16_t highestLevel = highest == cube_.partitions.end() ? 0 : highest->level;
    const bool special = isSpecial(category), partitioned = partitions > 1;
    const bool isFolder = special && category.partition == SpecialFolder;
    // Kept in variables because the checks only point to their characters.
    const std::string tooLarge = "(" + std::to_string(partitions) + " [no.partitions] > ) partition_index";
    const std::string tooHigh = "(" + std::to_string(highestLevel) + " [max partn.level] >= ) partition_level";

    // Partitions count from 0, so with 3 of them the index may be 0 to 2. Special categories may
    // have SpecialFolder instead. The maximum with 1 lets them have index 0 in a cube without
    // partitions. With a single partition the cube counts as not partitioned, and level and list
    // must be 0.
    const Check checks[] = {
        {special && !isFolder && category.partition >= std::max<std::size_t>(partitions, 1),
         "(65535 [special folder name]) partition_index", category.partition},
        {!special && !partitioned && category.partition != 0, "(0 [non-partitioned cube]) partition_index",
         category.partition},
        {!special && partitioned && category.partition >= partitions, tooLarge.c_str(), category.partition},
        {partitioned && category.partitionLevel > highestLevel, tooHigh.c_str(), category.partitionLevel},
        {partitioned && !special && category.partitionList != 0, "(0 [not a spec. category]) partition_list_head",
         category.partitionList},
        {!partitioned && category.partitionLevel != 0, "(0 [non-partitioned cube]) partition_level",
         category.partitionLevel},
        {!partitioned && category.partitionList != 0, "(0 [non-partitioned cube]) partition_list_head",
         category.partitionList},
    };
    tellAll(checks, report);
}

void Examiner::checkLinkFlags(const CategoryRecord& category, Report& report) {
    const auto has = [&](std::uint32_t flag) { return (category.linkFlags & flag) != 0; };
    const bool measure = isMeasure(category);
    // The class takes two bits from bit 4 on and so is 0 to 3. 3 is told for any category, 0 only
    // where one is needed: not for measures, calculated categories or others of the measure
    // dimension.
    const std::uint32_t classNumber = (category.linkFlags & LinkFlag::ClassBits) >> 4;
    const bool needsClass = !measure && !(category.flags & (qmds::FlagMeasure | qmds::FlagCalculated)) &&
                            category.dimension != cube_.main.measureDimension;
    const Check checks[] = {
        {has(LinkFlag::Secure) && cube_.classes.empty(), "(0 [no user classes]) flag.secure", 1},
        {has(LinkFlag::Visible) && !(category.flags & qmds::FlagMeasure),
         "(0 [applicable for measure, dimension]) flag.visible", 1},
        {has(LinkFlag::RootAdjusted), "(0 [applicable for dimension]) flag.dimensionRootAdjusted", 1},
        {has(LinkFlag::Allocated) && !measure, "(0 [applicable for measure]) flag.allocated", 1},
        {classNumber == 3 || (classNumber == 0 && needsClass), "(0,1,2) flag.class", classNumber},
        {has(LinkFlag::PreciseAverageUsed) && !measure, "(0 [applicable for measure]) flag.preciseWtAvgUsed", 1},
        {has(LinkFlag::TrulyAllocated) && !measure, "(0 [applicable for measure]) flag.truly_allocated", 1},
        {has(~UsedLinkFlags), "(0 [initialized]) flag.filler_LinkFlagBits", category.linkFlags >> 20},
    };
    tellAll(checks, report);
}

// Follows a list to its end, which is id 0, and returns the links read. A link that can't be read
// or comes up twice ends it, so a ring can't keep the loop going. If 5 leads to 9 and 9 back to 5,
// the list is told as broken at 5 and the links 5 and 9 are returned.
std::vector<LinkRecord> Examiner::checkList(const CategoryRecord& category, const List& list, Report& report) {
    const std::string name = list.name;
    std::vector<LinkRecord> links;
    std::unordered_set<std::uint32_t> seen;
    for (std::uint32_t id = category.*list.head; id != 0; id = links.back().*list.next) {
        const auto link = cube_.links.get(id);
        if (!link || !seen.insert(id).second) {
            report.tell(name + " link list broken at drill", id);
            break;
        }
        links.push_back(*link);
    }
    // Also compared after a break, so a broken list can give two messages.
    if (links.size() != category.*list.count)
        report.tell("no_" + name + " in record = " + std::to_string(category.*list.count) + ", actual =",
                    static_cast<std::int64_t>(links.size()));
    return links;
}

Result<> Examiner::checkCategoryBitmaps(const CategoryRecord& category) {
    // Without parents of either kind it is a root, whose blocks may be marked to be ignored.
    const bool isRoot = category.parents + category.alternateParents == 0;
    for (const PartitionEntry& partition : cube_.partitions) {
        TRY(checkBlocks({category.id, partition.number, 0, Plane::Rows}, partition.rows, BitmapOwner::Category,
                        isRoot));
    }
    return {};
}

Result<> Examiner::checkMeasureBitmaps(std::uint32_t id) {
    const MeasureEntry* measure = cube_.measures.find(id);
    if (!measure) return fail(Error::NotFound, Location::Measure, id);
    // Calculated measures are passed over as sound, unless they are rolled up before the
    // calculation.
    if ((measure->flags & qmds::FlagCalculated) && !(measure->flags & qmds::FlagRollupBefore)) return {};
    for (const PartitionEntry& partition : cube_.partitions)
        for (const std::uint32_t owner : {id, measure->hidden[0], measure->hidden[1], measure->hidden[2]}) {
            if (owner == 0) continue;
            const auto check = [&](int plane) {
                return checkBlocks({owner, partition.number, 0, static_cast<std::uint8_t>(plane)}, partition.rows,
                                   BitmapOwner::Measure, false);
            };
            // The first value plane tells which others there are.
            const auto first = TRY(check(Plane::Values));
            // The remaining planes follow from the first. If it tells of 4 planes and negative
            // values, these are Rows, Sign and Values + 1 to Values + 3. Values itself is done
            // already, so counting starts at 1.
            std::vector<int> planes{Plane::Rows};
            if (first.negative) planes.push_back(Plane::Sign);
            for (int plane = 1; plane < first.planes; ++plane) planes.push_back(Plane::Values + plane);
            for (const int plane : planes) TRY(check(plane));
        }
    return {};
}

// Checks the stored blocks of one bitmap plane in a single partition and gathers what their heads
// say of other planes. The result means something only for the plane Values; other callers ignore
// it.
Result<Examiner::ValuePlanes> Examiner::checkBlocks(const BitmapKey& first, std::uint32_t rows, BitmapOwner owner,
                                                    bool isRoot) {
    ValuePlanes found;
    std::uint8_t carrier = 0;
    std::uint32_t group = 0;
    PackedRun run;
    TRY(cube_.bitmaps.read(first, Bitmaps::blocksOf(rows), run));
    for (const PackedBlock& stored : run) {
        // Through the cache, where marks can be taken away.
        BitmapKey key = first;
        key.block = stored.head.block;
        BitmapBlock block;
        TRY(cube_.bitmaps.block(key, block));
        // The first block of a group may not be stored, and then nothing would replace the
        // carrier. Without this, block 9 could be checked against the mask from block 0.
        if (key.block / cubestore::GroupBlocks != group) carrier = 0;
        group = key.block / cubestore::GroupBlocks;

        // A copy, so that the status can be compared with the one in the cache after marks have
        // been taken away.
        BitmapHead head = block.head;
        Report report(log_, headingOf(head, owner));
        examineBitmapBlock(head, owner, carrier, isRoot, report);
        // While a cube is built, the marks say what has still to be written.
        if (head.status != block.head.status && cube_.mode == CubeMode::Query)
            TRY(cube_.context.cache.put(CacheKind::Bitmap, cube_, &head, stored.packed, RecordCache::Origin::Stored));
        // In the first value plane emptyBlocks is the number of value planes. Blocks can differ,
        // so the highest number counts, and one block with negative values is enough for a sign
        // plane.
        found.planes = std::max<int>(found.planes, head.emptyBlocks);
        found.negative |= (head.status & cubestore::NegativeExists) != 0;
    }
    return found;
}

// Measures and categories share their ids, so a category is a measure if one has the same id.
bool Examiner::isMeasure(const CategoryRecord& category) const {
    return cube_.measures.find(category.id) != nullptr;
}

// Any failure to read counts as missing, so callers report it as a broken reference instead of
// stopping.
bool Examiner::exists(std::uint32_t category) {
    return cube_.categories.get(category).has_value();
}

}  // namespace local
