/*
 * Opens a virtual cube and then answers what the record classes ask of it. Opening takes the list
 * of members from the definition file or from texts in the control cube, writes added categories
 * into the control cube, and links them. The steps build on each other: heads must exist before
 * members are looked up, categories before calculations, and links before periods are checked.
 * What was read earlier is dropped between the steps, since it would hide the changes. Afterwards
 * categories come from the united view, other objects from the control cube or the members, and
 * allocations and exchange rates from the first cube that has them.
 */
#include "dataserver/local/virtual/virtualcube.h"

#include <algorithm>
#include <charconv>

#include "dataserver/local/build/compiler.h"
#include "dataserver/local/context.h"
#include "dataserver/util/hex.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace local {
namespace {

constexpr std::uint32_t MemberList = 0x80000001;  // owner of the texts that name members without a definition file
// Below the list's owner these two kinds serve as slots for ids and paths, whatever they hold
// elsewhere. The second also keeps a member's source at its head category.
constexpr TextKind MemberHeads = TextKind::ByteCode, MemberSources = TextKind::Database;
// Set in the ids given to categories that come without one: a counter of 7 gives 0x80000007.
constexpr std::uint32_t VirtualId = 0x80000000;

// The bit in a category's flags that goes with a text of this kind. Whoever adds such a text to a
// category here sets it as well.
constexpr std::uint32_t flagOf(TextKind kind) {
    return qmds::textFlag(static_cast<unsigned>(kind));
}

tl::unexpected<DriverFailure> notFound(const std::string& line) {
    return VcdFile::wrong("Category not found: ", line);
}
tl::unexpected<DriverFailure> cannotExecute(const std::string& line) {
    return VcdFile::wrong("Cannot execute command in line:\n\t", line);
}

// Whether a definition file was left by the cube that lay here before: it names none of this one's members.
bool isOfAnother(const VcdFile& file, const Result<VcdFile>& stored) {
    // One common source is enough to keep the file. Sources can be compared as strings because
    // both lists went through sourceOf with the same folder.
    const auto isStored = [&](const VcdFile::Cube& cube) {
        return std::ranges::find(stored->cubes, cube.source, &VcdFile::Cube::source) != stored->cubes.end();
    };
    // Without a readable stored list there is nothing to compare with, and a file without cube
    // lines names no strangers; in both cases the file stands.
    return stored && !file.cubes.empty() && std::ranges::none_of(file.cubes, isStored);
}

}  // namespace

bool VirtualCube::isVirtual(const CubeConnection& cube) {
    return cube.mode == CubeMode::Query && !cube.isDynamic() &&
           (cube.main.format & Format::Control) == qmds::CreateVirtualControl;
}

// ---- Opening

Result<> VirtualCube::open() {
    TRY(members.openControl());
    auto file = TRY(definition());
    // Runs parallel to the file's categories; 0 marks one that is not made yet.
    added_.resize(file.categories.size());
    // Just the heads for now: membersOf looks each member's category up by name and would fail
    // without them.
    TRY(addCategories(file, true));
    auto all = TRY(membersOf(file));
    TRY(members.inspect(std::move(all)));

    // Both stores have to go: the united categories and the records cached for this cube. Either
    // could still give the state before the last step.
    const auto readAnew = [this] {
        categories.forget();
        cube_.context.cache.discard(cube_);
    };
    readAnew();
    // The others wait until the members are known, so that an id or code already used in a member
    // is noticed.
    TRY(addCategories(file, false));
    readAnew();
    // Calculations may name categories of later lines.
    for (std::size_t i = 0; i < added_.size(); ++i) TRY(addCalculation(added_[i], file.categories[i]));
    readAnew();
    // Links come after the categories, as a line may name any of them as parent or child.
    for (const VcdFile::Children& line : file.children) TRY(addChildren(line));
    TRY(members.findAbove());
    // Totals would count a member whose period nobody can see.
    for (std::size_t i = 0; i < members.size(); ++i)
        if (!members[i].isWithin(cube_.dimensions.find(timeDimension())->root))
            return cannotExecute(file.cubes[i].line);
    readAnew();
    // The record of the cube and the united categories must name the same period, so both are set
    // from one value.
    cube_.main.currentPeriod = currentPeriod();
    TRY(categories.setCurrentPeriod(cube_.main.currentPeriod));
    for (const CurrencyEntry& currency : cube_.currencies.table())
        if (currency.isPrimary() && cube_.main.storedExchangeRates != 0)
            TRY(cube_.exchangeRates.derive(currency.number));
    return {};
}

// That of the control cube, or of the member that goes on where it ends. When the control cube knows of none at all,
// the last member that does is asked.
std::uint32_t VirtualCube::currentPeriod() const {
    const std::uint32_t own = members.control().main.currentPeriod;
    std::uint32_t period = own;
    for (std::size_t number = 0; number < members.size(); ++number) {
        const Member& member = members[number];
        // With an own period of 12, a member whose head is 12 and whose current period is 420
        // gives 420; without such a member 12 stays. With an own period of 0, members with 310, 0
        // and 420 give 420, as later ones replace earlier ones.
        if (member.currentPeriod != 0 && (own == 0 || own == member.head)) period = member.currentPeriod;
    }
    return period;
}

Result<VcdFile> VirtualCube::definition() {
    constexpr std::string_view cubeEnding = ".mdc";
    std::string path = cube_.file.session()->path;
    // Read even when a file may exist, because it decides whether that file belongs to this cube.
    // Its failure is judged further down.
    auto stored = storedDefinition(platform::splitPath(path).folder);
    const bool mayHaveFile =
        path.size() > cubeEnding.size() &&
        platform::equalIgnoringCase(std::string_view(path).substr(path.size() - cubeEnding.size()), cubeEnding);
    if (mayHaveFile) {
        path.replace(path.size() - cubeEnding.size(), cubeEnding.size(), ".vcd");
        auto file = TRY(VcdFile::read(path));
        // A file that fits wins over the stored list. One that can't be read or parsed ends the
        // opening, even if a stored list is there.
        if (file && !isOfAnother(*file, stored)) return std::move(*file);
    }
    // A damaged list is reported as such. Just a missing one leads on to the messages about the
    // file.
    if (stored || !stored.error().notFound()) return stored;
    if (!mayHaveFile) return fail(Error::PathUnusable, Location::VirtualCube, 0, path);
    return VcdFile::wrong("Cannot open VC definition file ", path);
}

Result<> VirtualCube::storeDefinition(CubeConnection& control,
                                      std::span<const std::pair<std::uint32_t, std::string>> members) {
    std::string heads, sources;
    for (const auto& [head, source] : members) {
        // The heads decide for both lists, since a number is never an empty text. Members 11 and
        // 12 give "11|12" and, in the same order, "a.mdc|b.mdc"; reading pairs them by position.
        if (!heads.empty()) heads += BetweenMembers, sources += BetweenMembers;
        heads += std::to_string(head);
        sources += source;
    }
    TRY(control.texts.insert(MemberList, MemberHeads, heads));
    return control.texts.insert(MemberList, MemberSources, sources);
}

// Two lists, their entries parted by "|": the categories' ids, and the members' paths.
Result<VcdFile> VirtualCube::storedDefinition(std::string_view folder) {
    CubeConnection& control = members.control();
    // NotFound passes through to definition(), which takes it to mean that no list was stored.
    auto heads = TRY(control.texts.get(MemberList, MemberHeads));
    auto sources = TRY(ifPresent(control.texts.get(MemberList, MemberSources)));
    // Cuts the first entry off: "11|12" gives "11" and leaves "12", and that gives "12" and leaves
    // nothing. An empty list gives an empty entry.
    const auto next = [](std::string_view& list) {
        const auto entry = list.substr(0, list.find(BetweenMembers));
        list.remove_prefix(std::min(entry.size() + 1, list.size()));
        return entry;
    };
    VcdFile file;
    std::string_view ids = heads, paths = sources ? std::string_view(*sources) : std::string_view();
    while (!ids.empty()) {
        const std::string_view id = next(ids), path = next(paths);
        std::uint32_t head = 0;
        std::from_chars(id.data(), id.data() + id.size(), head);
        auto code = control.texts.get(head, TextKind::Code);
        // Fewer paths than ids, or an id without a code, fails the whole list rather than dropping
        // a member.
        if (path.empty() || !code) return fail(Error::MemberListCut, Location::OpenCube, 0, std::string(paths));
        file.cubes.push_back({*code, VcdFile::sourceOf(path, folder), std::string(id)});
    }
    return file;
}

// 0 when the cube has no time dimension; callers test for it.
std::uint32_t VirtualCube::timeDimension() const {
    for (const DimensionEntry& dimension : cube_.dimensions)
        if (members.isTime(dimension.id)) return dimension.id;
    return 0;
}

// By code, else by label; 0 when there is none.
Result<std::uint32_t> VirtualCube::findByName(std::uint32_t dimension, const std::string& name) {
    auto found = categories.find(dimension, name);
    // Just a code that isn't there leads on to the labels; other failures go to the caller.
    if (found || !found.error().notFound()) return found;
    const DimensionEntry* entry = cube_.dimensions.find(dimension);
    std::uint32_t id = 0;
    if (entry)
        TRY(walkTree(cube_, entry->root, Direction::Down, {Link::Main, Link::Alternate},
                     [&](const CategoryRecord& one, unsigned) -> Result<Next> {
                         auto label = TRY(ifPresent(cube_.texts.get(one.id, TextKind::Label)));
                         // Labels are compared exactly, and the first match of the walk is taken,
                         // even if others bear the same label.
                         if (!label || *label != name) return Next::Further;
                         id = one.id;
                         return Next::Stop;
                     }));
    // Those of the definition file may not hang anywhere yet.
    for (std::size_t i = 0; i < added_.size() && id == 0; ++i) {
        // Happens while the categories are still being added.
        if (added_[i] == 0) continue;
        auto category = TRY(cube_.categories.get(added_[i]));
        auto label = cube_.texts.get(added_[i], TextKind::Label);
        if (label && *label == name && category.dimension == dimension) id = added_[i];
    }
    return id;
}

Result<std::vector<Member>> VirtualCube::membersOf(const VcdFile& file) {
    std::vector<Member> all;
    const std::uint32_t time = timeDimension();
    for (const VcdFile::Cube& line : file.cubes) {
        // Without a time dimension no member has a place, so the first cube line is refused.
        auto head = TRY(time != 0 ? findByName(time, line.category) : Result<std::uint32_t>(0));
        if (head == 0) return notFound(line.line);
        // The head keeps the source as a text, and the flag set below makes its record say so.
        TRY(members.control().texts.set(head, MemberSources, line.source));
        auto category = TRY(members.control().categories.get(head));
        category.flags |= flagOf(MemberSources);
        TRY(members.control().categories.update(category));
        Member& member = all.emplace_back();
        member.source = line.source;
        member.head = head;
    }
    return all;
}

// Periods of the file that stand for members must be there before these, all others are compared with what members
// have.
Result<> VirtualCube::addCategories(const VcdFile& file, bool heads) {
    for (std::size_t i = 0; i < added_.size(); ++i) {
        const VcdFile::Category& line = file.categories[i];
        const LevelEntry* level = cube_.levels.find(line.level);
        // A head has no level or one of the time dimension, and a cube line names it by code or
        // label. Anything else belongs to the second round.
        const bool isHead = (line.level == 0 || (level && members.isTime(level->dimension))) &&
                            std::ranges::any_of(file.cubes, [&](const VcdFile::Cube& cube) {
                                return cube.category == line.code || cube.category == line.name;
                            });
        // The two calls share the list out: what one skips the other adds.
        if (isHead != heads) continue;
        auto id = TRY(addCategory(line, isHead));
        added_[i] = id;
    }
    return {};
}

Result<std::uint32_t> VirtualCube::addCategory(const VcdFile::Category& line, bool isHead) {
    CubeConnection& control = members.control();
    const auto refused = [&] { return cannotExecute(line.line); };
    CategoryRecord category;
    category.id = line.id;
    // An id from the file gets one try and is refused when taken. Without one the counter goes on
    // until an id is free: from 6 it tries 0x80000007, then 0x80000008.
    for (bool taken = true; taken;) {
        if (line.id == 0) category.id = VirtualId | ++cube_.main.lastHiddenColumn;
        auto present = TRY(categories.find(category.id));
        // Dimensions and levels are looked up by the same kind of id as categories, so theirs
        // count as taken, too.
        taken = present != nullptr || cube_.dimensions.find(category.id) || cube_.levels.find(category.id);
        if (taken && line.id != 0) return refused();
    }
    category.dimension = timeDimension();
    category.level = line.level;
    if (line.level != 0) {
        const LevelEntry* level = cube_.levels.find(line.level);
        if (!level) return refused();
        category.dimension = level->dimension;
    }
    // Dimension 0 means that neither a level nor a time dimension gave the category a place. A
    // code must be new within its dimension.
    if (category.dimension == 0 || categories.find(category.dimension, line.code)) return refused();
    category.flags = flagOf(TextKind::Code) | flagOf(TextKind::Label);
    if (!isHead) category.linkFlags = LinkFlag::Special;
    TRY(control.texts.insert(category.id, TextKind::Code, line.code));
    TRY(control.texts.insert(category.id, TextKind::Label, line.name));
    if (line.format) {
        TRY(control.texts.insert(category.id, TextKind::Format, *line.format));
        category.flags |= flagOf(TextKind::Format);
    }
    TRY(control.categories.insert(category));
    // Codes have an index of their own; without this entry later lines couldn't find the category
    // by its code.
    TRY(control.categories.insertCode(category.dimension, line.code, category.id));
    // The search for a free id may have left the note that this one doesn't exist.
    categories.forget();
    return category.id;
}

Result<> VirtualCube::addCalculation(std::uint32_t id, const VcdFile::Category& line) {
    if (!line.calculation) return {};
    CubeConnection& control = members.control();
    auto category = TRY(control.categories.get(id));
    // Compiled against the virtual cube, so that names from members can be used, though the result
    // is stored in the control cube.
    auto calculation = compileCategory(cube_, category, *line.calculation);
    if (!calculation) return cannotExecute(line.line);
    TRY(control.texts.insert(id, TextKind::Calculation, *line.calculation));
    // Byte code is kept as a text, hence in hex digits.
    TRY(control.texts.insert(id, TextKind::ByteCode, qmds::toHex(calculation->code)));
    category.flags |= flagOf(TextKind::Calculation) | flagOf(TextKind::ByteCode) | qmds::FlagCalculated;
    // Takes back the special mark that addCategory gave it.
    category.linkFlags = 0;
    // For a calculated category this field holds the kind of calculation instead of a period or
    // class.
    category.firstPeriodOrClass = static_cast<std::uint32_t>(calculation->kind);
    cube_.main.content |= Content::CalculatedCategories;
    return control.categories.update(category);
}

Result<> VirtualCube::addChildren(const VcdFile::Children& line) {
    std::uint32_t parent = 0, dimension = timeDimension();
    // Notes where it looked as well, so that the children are then sought in the parent's
    // dimension.
    const auto search = [&](std::uint32_t where) -> Result<> {
        parent = TRY(findByName(where, line.parent));
        dimension = where;
        return {};
    };
    if (dimension != 0) TRY(search(dimension));
    // The time dimension comes first, then the shared ones in order; the loop ends at the first
    // that has the parent.
    for (std::size_t i = 0; i < cube_.dimensions.size() && parent == 0; ++i)
        if (members.isShared(cube_.dimensions[i].id)) TRY(search(cube_.dimensions[i].id));
    if (parent == 0) return notFound(line.line);
    for (const std::string& name : line.children) {
        auto child = TRY(findByName(dimension, name));
        if (child == 0) return notFound(line.line);
        // A child that already has the parent somewhere below it would close a circle.
        auto loops = TRY(cube_.links.isBelow(child, parent));
        if (loops) return cannotExecute(line.line);
        categories.link(parent, child, line.rollup ? Link::Main : Link::Alternate);
        // Dropped after each link, so that the next search and the next test for loops see it.
        cube_.context.cache.discard(cube_);
    }
    return {};
}

// ---- What the record classes ask

Result<CategoryRecord> VirtualCube::category(std::uint32_t id) {
    auto known = TRY(categories.find(id));
    if (!known) return fail(Error::NotFound, Location::Category, id);
    // A copy, because the pointer is good just until another category is asked for, and because
    // the periods are filled in for this answer alone.
    CategoryRecord record = known->record;
    TRY(categories.findPeriods(record));
    return record;
}

// Null for objects of other kinds, which are the control cube's.
Result<const KnownCategory*> VirtualCube::categoryNamed(std::uint32_t object) {
    // Ids of other kinds are sorted out first, so that no member is searched for them.
    if (object == CubeObject || object == MemberList || cube_.dimensions.find(object) || cube_.levels.find(object) ||
        cube_.measures.find(object) || cube_.classes.find(object))
        return nullptr;
    return categories.find(object);
}

Result<std::string> VirtualCube::texts(std::uint32_t object) {
    auto known = TRY(categoryNamed(object));
    // An id that no cube has as a category ends up here as well, and the control cube answers for
    // it.
    return known ? known->texts : members.control().texts.all(object);
}

Result<ClassSet> VirtualCube::denied(std::uint32_t object) {
    auto known = TRY(categoryNamed(object));
    return known ? known->denied : members.denied(object);
}

Result<ClassSet> VirtualCube::filtered(std::uint32_t category) {
    auto known = TRY(categories.find(category));
    return known ? known->filtered : ClassSet();
}

// The first member that can answer, when the control cube can't. Cells ask for these records over and over, so what was
// found is kept, and also that nothing was.
template <class Record, class Ask>
Result<Record> VirtualCube::ofAnyCube(Known<Record>& known, std::uint32_t object, std::uint32_t category,
                                      bool Member::*has, Ask ask) {
    // An entry without a value says that nobody had the record. It is answered as NotFound without
    // asking again.
    const auto place = known.find({object, category});
    if (place != known.end() && place->second) return *place->second;
    if (place != known.end()) return fail(Error::NotFound, Location::Category, category);
    Result<Record> answer = ask(members.control());
    const auto isMissing = [&answer] { return !answer && answer.error().notFound(); };
    if (isMissing()) {
        auto united = TRY(categories.find(category));
        // Copied, since opening and asking members may bring in other categories and end the life
        // of what united points to.
        const auto holders = united ? united->members : std::vector<std::uint16_t>();
        for (std::size_t i = 0; i < holders.size() && isMissing(); ++i) {
            // Spares opening a member that has no records of this kind. Holders are in ascending
            // order, so the lowest number that can answer wins.
            if (!(members[holders[i]].*has)) continue;
            auto cube = TRY(members.open(holders[i]));
            answer = ask(*cube);
        }
    }
    // Other failures are not kept, so the next call tries again.
    if (answer || isMissing()) known[{object, category}] = answer ? std::optional(*answer) : std::nullopt;
    return answer;
}

Result<AllocationRecord> VirtualCube::allocation(std::uint32_t measure, std::uint32_t category) {
    return ofAnyCube(allocations_, measure, category, &Member::hasAllocations,
                     [&](CubeConnection& cube) { return cube.rights.allocation(measure, category); });
}

Result<ExchangeRateRecord> VirtualCube::exchangeRate(std::uint32_t period, std::uint32_t currency) {
    // The period stands in the category's place, because the cubes that have the period are the
    // ones to ask.
    return ofAnyCube(exchangeRates_, currency, period, &Member::hasExchangeRates,
                     [&](CubeConnection& cube) { return cube.exchangeRates.stored(period, currency); });
}

}  // namespace local
