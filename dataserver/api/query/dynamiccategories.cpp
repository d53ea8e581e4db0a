/*
 * Keeps extra categories that callers define on a connection, each with a list of members given
 * directly or by a program, and places each one in the tree as an alternate child of its
 * dimension's root. Defining one checks the members and converts them to ids for the driver; any
 * later change drops cached records of members and translates the query context again. Reads
 * answer for dynamic ids from entries_ and merge these categories into the driver's records and
 * relatives. Queries replace each dynamic id by its driver ids, or give an absent value without
 * asking the driver. The exported functions offer each call to the driver first and use this
 * implementation only if it doesn't answer.
 */
#include "dataserver/api/query/dynamiccategories.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "dataserver/api/allocated.h"
#include "dataserver/api/call.h"
#include "dataserver/api/qmds.h"
#include "dataserver/api/query/queryrun.h"
#include "dataserver/api/query/rollupgroups.h"
#include "dataserver/util/opcodes.h"

namespace qmds::api {

namespace {

// Counts of members, relatives and text lengths are told in 16 bits, so 65535 is the limit.
// checkMembers refuses longer lists, while the other counts are cut to it.
constexpr std::size_t MostMembers = std::numeric_limits<std::uint16_t>::max();

bool contains(const std::vector<QmdsId>& ids, QmdsId id) {
    return std::find(ids.begin(), ids.end(), id) != ids.end();
}

}  // namespace

// A disabled entry counts as not found here, so it can't be changed, removed or read until it is
// enabled again. The pointer leads into entries_ and doesn't outlive an insertion or removal
// there.
const DynamicCategories::Entry* DynamicCategories::find(QmdsId id) const {
    const auto found = std::find_if(entries_.begin(), entries_.end(),
                                    [&](const Entry& each) { return each.id == id && each.enabled; });
    return found == entries_.end() ? nullptr : &*found;
}

// ---- Making and changing them

// All categories and levels of the program's set operations belong to the dimension; value expressions may name any.
Result<> DynamicCategories::checkProgram(const Entry& entry) const {
    constexpr std::uint32_t LastTarget = 0xFFFFFFFE;
    const auto isLevelHere = [&](QmdsId id) {
        QmdsLevel level;
        return qmdsGetLevel(connection_.number, id, &level) == StatusOk && level.dimension == entry.dimension;
    };
    const auto isCategoryHere = [&](QmdsId id) {
        QmdsCategory category;
        return qmdsGetCategory(connection_.number, id, &category) == StatusOk && category.dimension == entry.dimension;
    };
    // The first foreign level or category ends the check, before evaluate runs the program.
    ProgramReader reader(entry.program, Kind::CategorySet);
    while (reader.next()) {
        const auto& instruction = reader.instruction();
        // An instruction that may also stand in a set expression is passed over with all its
        // operands.
        if (instruction.info().allowedIn(Kind::SetExpression)) continue;
        std::size_t number = 0;
        for (const char* letter = instruction.info().operands; *letter != 0; ++letter) {
            const auto kind = static_cast<OperandKind>(*letter);
            if (kind == OperandKind::Text || kind == OperandKind::Value) continue;
            // Text and value operands have no place in numbers, so the index moves on only for the
            // other kinds. It must move before any further test, or later operands would be
            // matched with the wrong number.
            const std::uint32_t operand = instruction.numbers[number++];
            // The operands of ProgenyOfSetAtLevel are levels although their kind doesn't say so;
            // looked up as categories, they would be refused.
            const bool isLevel = kind == OperandKind::Target || instruction.opcode == Opcode::ProgenyOfSetAtLevel;
            // Zero and, for levels, LastTarget name no record that could be looked up.
            if (operand == 0 || (isLevel && operand == LastTarget)) continue;
            if (isLevel ? !isLevelHere(operand) : kind == OperandKind::Id && !isCategoryHere(operand))
                return fail(Error::MemberOfOtherDimension);
        }
    }
    // The loop ends in the same way after the last instruction and at a malformed one; only the
    // reader's error tells them apart.
    return resultOf(reader.error());
}

// Replaces the members by what the program yields now. The old ones are gone even if the result is
// then refused, so the entry passed in must be a working copy.
Result<> DynamicCategories::evaluate(Entry& entry) const {
    TRY(checkProgram(entry));
    QmdsCategorySet set{};
    if (qmdsGetCategorySet(connection_.number, entry.program.data(), 0, nullptr, &set) != StatusOk)
        return fail(connection_.error);
    // Only a set of single categories without values can serve as a member list; tuples or sets
    // with values are refused below.
    const bool isList = set.arity == 1 && set.values == nullptr;
    // Other dynamic categories, which hang in the tree like any, can't be members.
    entry.members.clear();
    if (isList) std::remove_copy_if(set.members, set.members + set.count, std::back_inserter(entry.members), isDynamic);
    // The contents are released before the result is judged, so that the refusal doesn't leak
    // them. The members have been copied by then.
    releaseContents(set);
    if (!isList) return fail(Error::SingleCategoriesNeeded);
    return {};
}

// The root can't be a member because the category itself hangs below it, which would make a cycle.
// Dynamic ids in a caller's list are refused here, whereas evaluate silently drops them from a
// program's result.
Result<> DynamicCategories::checkMembers(const Entry& entry) const {
    if (entry.members.size() > MostMembers) return fail(Error::TooManyMembers);
    for (const QmdsId member : entry.members) {
        if (member == entry.root) return fail(Error::RootAsMember);
        if (isDynamic(member)) return fail(Error::DynamicAsMember);
        QmdsCategory record;
        if (qmdsGetCategory(connection_.number, member, &record) != StatusOk) return fail(connection_.error);
        if (record.dimension != entry.dimension) return fail(Error::MemberOfOtherDimension);
    }
    return {};
}

// Has RollupGroups turn the members into the ids that stand for them in driver calls. An empty
// list needs none, as coordinate then answers Missing. A group of another form than Category can't
// be put among a cell's coordinates, so it is refused.
Result<> DynamicCategories::registerMembers(Entry& entry) {
    entry.driverIds.clear();
    if (entry.members.empty()) return {};
    const auto group = TRY(connection_.state<RollupGroups>().convert(entry.members));
    if (group->form != RollupGroups::Form::Category) return fail(Error::CannotConnect);
    entry.driverIds = group->ids;
    return {};
}

// Null parts of the definition leave the entry's present values as they are. Steps before a
// failure have already altered the entry, so callers pass one that isn't in entries_ and store it
// only on success.
Result<> DynamicCategories::fill(Entry& entry, const Definition& definition) {
    // FlagDebit is the only bit taken from the caller; the text flags are derived from the texts.
    if (definition.flags != nullptr) entry.flags = (entry.flags & ~FlagDebit) | (*definition.flags & FlagDebit);
    if (definition.texts != nullptr) {
        // New texts replace the whole set. An entry with texts of kinds 0 and 1 that is given only
        // kind 0 loses the text and the flag of kind 1.
        entry.flags &= FlagDebit;
        entry.texts = {};
        for (const auto* text = definition.texts; text->text != nullptr && text->kind < TextCount; ++text) {
            entry.texts[text->kind] = text->text;
            entry.flags |= textFlag(text->kind);
        }
    }
    if (definition.members != nullptr) {
        if (definition.members->definition == nullptr) return fail(Error::InvalidArgument);
        // Both are cleared so that a plain list also gets rid of an earlier program, which would
        // otherwise be evaluated below and overwrite the list.
        entry.program.clear();
        entry.members.clear();
        if (definition.members->isProgram != 0) {
            const auto* program = static_cast<const std::uint8_t*>(definition.members->definition);
            const auto length = TRY(programLength(program, Kind::CategorySet));
            // The program is copied because later changes evaluate it again, when the caller's
            // buffer may be gone.
            entry.program.assign(program, program + length);
        } else {
            for (const auto* id = static_cast<const QmdsId*>(definition.members->definition); *id != 0; ++id)
                entry.members.push_back(*id);
        }
    }
    // This also happens when only flags or texts are given, so any change brings the members of a
    // program up to date.
    if (!entry.program.empty()) TRY(evaluate(entry));
    TRY(checkMembers(entry));
    return registerMembers(entry);
}

// Flags and texts are required, but members may be null: the category is then empty and its cells
// are Missing.
Result<QmdsId> DynamicCategories::create(QmdsId dimension, const Definition& definition) {
    if (definition.flags == nullptr || definition.texts == nullptr) return fail(Error::InvalidArgument);
    QmdsDimension record;
    if (qmdsGetDimension(connection_.number, dimension, &record) != StatusOk) return fail(connection_.error);
    if ((record.flags & FlagMeasure) != 0) return fail(Error::DynamicRefused);
    Entry entry;
    // The number is used up even if filling fails afterwards.
    entry.id = FirstId | ++lastNumber_;
    entry.dimension = dimension;
    entry.root = record.rootCategory;
    TRY(fill(entry, definition));
    entries_.push_back(std::move(entry));
    changed(entries_.back().members);
    return entries_.back().id;
}

Result<> DynamicCategories::change(QmdsId id, const Definition& definition) {
    Entry* entry = find(id);
    if (entry == nullptr) return fail(Error::NotFound);
    // Filled as a copy, so that a refused definition leaves the existing category untouched.
    Entry next = *entry;
    TRY(fill(next, definition));
    // After the swap, next holds the old state. Both lists are reported, since members that were
    // left out lose a parent and new ones gain one. The swap comes first because changed
    // translates the query context from entries_.
    std::swap(*entry, next);
    changed(next.members);
    changed(entry->members);
    return {};
}

Result<> DynamicCategories::remove(QmdsId id) {
    const Entry* entry = find(id);
    if (entry == nullptr) return fail(Error::NotFound);
    // Copied because erasing destroys the entry, while changed needs the list and must run after
    // the removal.
    const auto members = entry->members;
    entries_.erase(entries_.begin() + (entry - entries_.data()));
    changed(members);
    return {};
}

// The list ends with 0 and replaces the earlier choice: ids that aren't in it are disabled, and a
// null or empty list disables all entries. Unknown ids have no effect.
void DynamicCategories::enable(const QmdsId* ids) {
    for (Entry& entry : entries_) entry.enabled = false;
    for (; ids != nullptr && *ids != 0; ++ids)
        for (Entry& entry : entries_) entry.enabled |= entry.id == *ids;
    // Runs only after all flags are final, because each call may translate the query context with
    // them.
    for (const Entry& entry : entries_) changed(entry.members);
}

// The members' records tell another number of parents now, and the query context may hold the category.
void DynamicCategories::changed(const std::vector<QmdsId>& members) {
    auto& cache = *connection_.process.cache;
    for (const QmdsId member : members) {
        const ObjectCache::Bytes key{reinterpret_cast<const std::uint8_t*>(&member), sizeof member};
        if (auto* entry = cache.find(ObjectCache::Category, connection_.serial, key)) cache.remove(entry);
    }
    // The tree and the relations may have been built with the former links, so they are dropped
    // whole, whichever members changed.
    connection_.state<CategoryTree>().clear();
    connection_.forget(Feature::Relations);
    auto& context = connection_.queryContext;
    // A context without dynamic ids reads the same to the driver as before, so it needn't be sent
    // again.
    if (std::none_of(context.begin(), context.end(), isDynamic)) return;
    // translate stops at a 0, which the stored context lacks.
    auto categories = context;
    categories.push_back(0);
    std::vector<QmdsId> ids;
    // Translation fails if the context names a category that has just been removed. With the state
    // at Error, query answers all cells as absent until a context is set successfully or
    // translated again.
    if (!translate(categories.data(), ids, contextState_)) contextState_ = State::Error;
    ids.push_back(0);
    connection_.ask(&QmdsDriverOps::SetQueryContext, ids.data());
}

// ---- Their place in the tree

Result<> DynamicCategories::relatives(QmdsId id, Direction direction, Link link, std::vector<QmdsId>& ids) const {
    const Entry* entry = find(id);
    if (entry == nullptr) return fail(Error::NotFound);
    ids.clear();
    if (direction == Direction::Down && link == Link::Main) ids = entry->members;
    if (direction == Direction::Up && link == Link::Alternate) ids.push_back(entry->root);
    return {};
}

// The counterpart of relatives, seen from the driver's categories: a root finds dynamic categories
// among its alternate children, a member finds them among its main parents. Both must agree, or
// walks down and up the tree would differ.
void DynamicCategories::addRelatives(QmdsId id, Direction direction, Link link, std::vector<QmdsId>& ids) const {
    const bool below = direction == Direction::Down;
    if (link != (below ? Link::Alternate : Link::Main)) return;
    for (const Entry& entry : entries_)
        if (entry.enabled && (below ? entry.root == id : contains(entry.members, id))) ids.push_back(entry.id);
}

std::span<const QmdsId> DynamicCategories::members(QmdsId id) const {
    const Entry* entry = find(id);
    return entry == nullptr ? std::span<const QmdsId>() : entry->members;
}

// The narrowing of the member count loses nothing, as checkMembers has limited it. The single
// alternate parent is the root, as relatives tells it.
QmdsCategory DynamicCategories::recordOf(const Entry& entry) const {
    QmdsCategory record{};
    record.id = entry.id;
    record.dimension = entry.dimension;
    record.flags = entry.flags;
    record.children = static_cast<std::uint16_t>(entry.members.size());
    record.alternateParents = 1;
    return record;
}

// ---- Reads

ReadExtension::Answer DynamicCategories::getCategory(QmdsId id, QmdsCategory& record) {
    if (!isDynamic(id)) return countDynamic(connection_.ask(&QmdsDriverOps::GetCategory, id, &record), record);
    const Entry* entry = find(id);
    if (entry == nullptr) return connection_.fail(Error::NotFound);
    record = recordOf(*entry);
    return StatusOk;
}

// Adds the dynamic categories to the counts of a driver's record.
QmdsStatus DynamicCategories::countDynamic(QmdsStatus status, QmdsCategory& record) const {
    if (status != StatusOk) return status;
    const auto add = [&](std::uint16_t& count, Direction direction, Link link) {
        std::vector<QmdsId> more;
        addRelatives(record.id, direction, link, more);
        // Capped instead of wrapping around: 65534 parents and 3 dynamic ones give 65535, not 1.
        count = static_cast<std::uint16_t>(std::min(count + more.size(), MostMembers));
    };
    // The two cases match addRelatives, which yields alternate children for a root and main
    // parents for a member.
    if (record.isRoot())
        add(record.alternateChildren, Direction::Down, Link::Alternate);
    else
        add(record.parents, Direction::Up, Link::Main);
    return status;
}

// Enabled dynamic categories come first, so one with the same code hides the driver's. Text kind 0
// is compared as the code, and an entry without that text can't be found this way.
ReadExtension::Answer DynamicCategories::findCategory(QmdsId dimension, const char* code, QmdsCategory& record) {
    for (const Entry& entry : entries_)
        if (entry.enabled && entry.dimension == dimension && (entry.flags & textFlag(0)) != 0 &&
            entry.texts[0] == code) {
            record = recordOf(entry);
            return StatusOk;
        }
    return countDynamic(connection_.ask(&QmdsDriverOps::FindCategory, dimension, code, &record), record);
}

ReadExtension::Answer DynamicCategories::getCategoryClass(QmdsId id, std::uint32_t& classBits) {
    constexpr std::uint32_t dynamicClass = 2;
    // An empty answer means that this class has nothing to say about the id.
    if (!isDynamic(id)) return {};
    classBits = dynamicClass;
    return StatusOk;
}

// An answer unless the text is there.
ReadExtension::Answer DynamicCategories::textOf(QmdsId id, std::uint16_t kind, const std::string*& text) const {
    const Entry* entry = find(id);
    if (entry == nullptr) return connection_.fail(Error::NotFound);
    if (kind >= TextCount || (entry->flags & textFlag(kind)) == 0) {
        connection_.error = Error::NameNotFound;
        return StatusNotFound;
    }
    text = &entry->texts[kind];
    return {};
}

ReadExtension::Answer DynamicCategories::getText(QmdsId id, std::uint16_t kind, char* buffer, std::uint16_t size) {
    if (!isDynamic(id)) return {};
    const std::string* text = nullptr;
    if (const auto answer = textOf(id, kind, text)) return answer;
    // The terminator is written only if there is room. With a size of 4, \"Sum\" is ended by a 0,
    // but \"Total\" becomes \"Tota\" without one, so callers can't rely on it.
    const std::size_t length = text->copy(buffer, size);
    if (length < size) buffer[length] = 0;
    return StatusOk;
}

ReadExtension::Answer DynamicCategories::getTextLength(QmdsId id, std::uint16_t kind, std::uint16_t& length) {
    if (!isDynamic(id)) return {};
    const std::string* text = nullptr;
    length = 0;
    if (const auto answer = textOf(id, kind, text)) return answer;
    length = static_cast<std::uint16_t>(std::min<std::size_t>(text->size(), MostMembers));
    return StatusOk;
}

// The count tells all relatives even if fewer fit, so a caller can pass null ids to learn the size
// first. For a driver's category, the driver fills the buffer and the dynamic ones are appended.
ReadExtension::Answer DynamicCategories::listRelatives(QmdsId id, Direction direction, QmdsId* ids,
                                                       std::uint16_t capacity, Link link, std::uint16_t& count) {
    std::vector<QmdsId> more;
    std::size_t before = 0;
    if (isDynamic(id)) {
        if (const auto read = relatives(id, direction, link, more); !read) return connection_.fail(read.error());
    } else {
        addRelatives(id, direction, link, more);
        if (more.empty()) return {};
        const auto operation = direction == Direction::Down ? &QmdsDriverOps::GetChildren : &QmdsDriverOps::GetParents;
        const auto mainLinks = static_cast<std::uint8_t>(link == Link::Main);
        // The driver's own count decides where the appended ids start, even if it exceeds the
        // capacity.
        if (const auto status = connection_.forward(operation, id, ids, capacity, mainLinks, &count)) return status;
        before = count;
    }
    const std::size_t all = before + more.size();
    count = static_cast<std::uint16_t>(std::min(all, MostMembers));
    if (ids == nullptr) return StatusOk;
    // With 3 ids from the driver, 2 more and a capacity of 4, only ids[3] is written and the count
    // is 5. If the driver's ids already fill the buffer, nothing is written.
    for (std::size_t i = before; i < std::min<std::size_t>(all, capacity); ++i) ids[i] = more[i - before];
    // The list is ended by 0 only if a place is left after all relatives.
    if (all < capacity) ids[all] = 0;
    return StatusOk;
}

ReadExtension::Answer DynamicCategories::getChildren(QmdsId id, QmdsId* ids, std::uint16_t capacity, Link link,
                                                     std::uint16_t& count) {
    return listRelatives(id, Direction::Down, ids, capacity, link, count);
}

ReadExtension::Answer DynamicCategories::getParents(QmdsId id, QmdsId* ids, std::uint16_t capacity, Link link,
                                                    std::uint16_t& count) {
    return listRelatives(id, Direction::Up, ids, capacity, link, count);
}

// ---- Cells

Result<DynamicCategories::Coordinate> DynamicCategories::coordinate(QmdsId id) const {
    // Searches disabled entries too, unlike find: a disabled category in a cell gives a value in
    // state Error, while an unknown id makes the call fail.
    const auto found = std::find_if(entries_.begin(), entries_.end(), [&](const Entry& each) { return each.id == id; });
    if (found == entries_.end()) return fail(Error::NotFound);
    if (!found->enabled) return Coordinate{State::Error, {}};
    return found->members.empty() ? Coordinate{State::Missing, {}} : Coordinate{State::Number, found->driverIds};
}

// Ids are appended, so the caller's vector should start empty, and the closing 0 is left to the
// caller. The state is reset first and then keeps the greatest found, which relies on Number being
// the smallest: one Missing coordinate makes the whole cell Missing, however many others are
// Number.
Result<> DynamicCategories::translate(const QmdsId* categories, std::vector<QmdsId>& ids, State& state) const {
    state = State::Number;
    for (; categories != nullptr && *categories != 0; ++categories) {
        if (!isDynamic(*categories)) {
            ids.push_back(*categories);
            continue;
        }
        const auto found = TRY(coordinate(*categories));
        state = std::max(state, found.state);
        ids.insert(ids.end(), found.ids.begin(), found.ids.end());
    }
    return {};
}

ReadExtension::Answer DynamicCategories::setQueryContext(const QmdsId* categories) {
    std::vector<QmdsId> ids;
    State state = State::Number;
    if (const auto known = translate(categories, ids, state); !known) return connection_.fail(known.error());
    ids.push_back(0);
    // Null is passed on as null, since an empty list need not mean the same to the driver.
    const auto status = connection_.forward(&QmdsDriverOps::SetQueryContext, categories ? ids.data() : nullptr);
    // Kept only once the driver has accepted the context; after a refusal the state still belongs
    // to the former one.
    if (status == StatusOk) contextState_ = state;
    return status;
}

ReadExtension::Answer DynamicCategories::query(const QmdsId* categories, QmdsValue& value) {
    std::vector<QmdsId> ids;
    State state = State::Number;
    if (const auto known = translate(categories, ids, state); !known) return connection_.fail(known.error());
    // A dynamic category in the context affects the cell as much as one among its own coordinates.
    state = std::max(state, contextState_);
    // A disabled or empty category contributed no ids, so the driver would be asked for a
    // different cell with that coordinate left out.
    if (state != State::Number) {
        value = QmdsValue::absent(state);
        return StatusOk;
    }
    ids.push_back(0);
    return connection_.forward(&QmdsDriverOps::Query, ids.data(), &value);
}

// Both lists are translated separately, and null stays null for each.
ReadExtension::Answer DynamicCategories::getCellFormat(const QmdsId* context, const QmdsId* cell, QmdsId* format) {
    std::vector<QmdsId> contextIds, cellIds;
    State state = State::Number;  // a cell without a value has a format, too
    for (const auto& [categories, ids] : {std::pair(context, &contextIds), std::pair(cell, &cellIds)}) {
        if (const auto known = translate(categories, *ids, state); !known) return connection_.fail(known.error());
        ids->push_back(0);
    }
    return connection_.forward(&QmdsDriverOps::GetCellFormatID, context ? contextIds.data() : nullptr,
                               cell ? cellIds.data() : nullptr, format);
}

}  // namespace qmds::api

// ---- What callers see

namespace {

using namespace qmds;
using namespace qmds::api;

// The remote driver's own categories have ids of this range, too, so the API adds none there.
bool mayHoldDynamic(const Connection& connection) {
    constexpr std::uint16_t remoteSource = 31;
    return connection.sourceId != remoteSource;
}

}  // namespace

extern "C" {

QmdsStatus qmdsSetDynamicAlternateHierarchy(QmdsConnection number, QmdsId* id, QmdsId dimension,
                                            const std::uint32_t* flags, const QmdsKindText* texts,
                                            const QmdsMemberSet* members) {
    // The id chooses the action: 0 creates a category and receives its id, any other names an
    // existing one. For that one, dimension 0 means removal and any other dimension means change,
    // without being compared to the category's own.
    return call(
        Operation::SetDynamicAlternateHierarchy, number,
        [&](Connection& connection) -> QmdsStatus {
            if (id == nullptr) return connection.fail(Error::InvalidArgument);
            // A driver that handles dynamic hierarchies itself answers here, and its connection
            // gets no extension from this function.
            if (const auto offered = connection.offer(&QmdsDriverOps::SetDynamicAlternateHierarchy, id, dimension,
                                                      flags, texts, members))
                return *offered;
            if (!mayHoldDynamic(connection)) return StatusNotSupported;
            // The extension is made at the first definition. Before that no dynamic id can exist,
            // so a nonzero one is refused.
            if (!connection.extension) {
                if (*id != 0) return connection.fail(Error::InvalidArgument);
                connection.extension = std::make_unique<DynamicCategories>(connection);
            }
            auto& dynamic = *DynamicCategories::of(connection);
            const QueryRun run(connection);
            if (*id == 0) {
                const auto created = dynamic.create(dimension, {flags, texts, members});
                if (!created) return connection.fail(created.error());
                *id = *created;
                return StatusOk;
            }
            return statusOf(connection,
                            dimension == 0 ? dynamic.remove(*id) : dynamic.change(*id, {flags, texts, members}));
        },
        dimension);
}

QmdsStatus qmdsIsDynamicAlternateHierarchy(QmdsConnection number, QmdsId id, std::uint8_t* answer) {
    return call(
        Operation::IsDynamicAlternateHierarchy, number,
        [&](Connection& connection) -> QmdsStatus {
            if (answer == nullptr) return connection.fail(Error::InvalidArgument);
            if (const auto offered = connection.offer(&QmdsDriverOps::IsDynamicAlternateHierarchy, id, answer))
                return *offered;
            // Without an extension the answer is no, and none is created just to ask.
            const auto* dynamic = DynamicCategories::of(connection);
            *answer = dynamic != nullptr && dynamic->exists(id);
            return StatusOk;
        },
        id);
}

QmdsStatus qmdsEnableDynamicAlternateHierarchy(QmdsConnection number, const QmdsId* ids) {
    return call(
        Operation::EnableDynamicAlternateHierarchy, number,
        [&](Connection& connection) -> QmdsStatus {
            if (const auto offered = connection.offer(&QmdsDriverOps::EnableDynamicAlternateHierarchy, ids))
                return *offered;
            // Without an extension there is nothing to enable, and the call succeeds even if ids
            // are given.
            if (auto* dynamic = DynamicCategories::of(connection)) dynamic->enable(ids);
            return StatusOk;
        },
        IdList{ids});
}

}  // extern "C"
