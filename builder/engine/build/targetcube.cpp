/*
 * Writes a cube through the data server's C interface, passing most calls through run() along with
 * the arguments to be shown in the trace. create() and alter() set new_, which decides how the
 * rest works: in a new cube objects are inserted without a look, while in an existing one the put
 * functions mostly read what is stored and write only differences. Partition rows take another
 * way, through a RowQueue that sends them in a second thread. It is made with the first such row
 * and has to be settled before other calls use the connection.
 */
#include "builder/engine/build/targetcube.h"

#include <algorithm>
#include <sstream>

#include "builder/engine/session/paths.h"

namespace engine {
namespace {

using qmds::ObjectKind;
using qmds::TextKind;

// What a program sets in a category; the rest is the driver's.
constexpr std::uint32_t CategoryFlags =
    qmds::FlagCurrentPeriod | qmds::FlagDebit | qmds::FlagHidden | qmds::FlagUnique | qmds::FlagHideEmpty;

// bit(0x1000, 12) is 1: the shift comes before the `&`.
unsigned bit(std::uint32_t flags, unsigned number) {
    return flags >> number & 1;
}
std::string quoted(const std::string& text) {
    return '"' + text + '"';
}
std::uint16_t number(auto kind) {
    return static_cast<std::uint16_t>(kind);
}

}  // namespace

// ---- The file

bool TargetCube::create(QmdsClient client, const Place& place, const std::string& source, const std::string& name,
                        const std::string& security) {
    // Set before anything is put, since it spares each put function its lookup.
    new_ = true;
    trace_.open(place.tracedPath, true);
    // Keeps what stands before the first semicolon, and that itself, then adds the bare file name.
    // Without a semicolon, find() gives npos, npos + 1 wraps to 0, and the file name stands alone.
    const std::string shortSource =
        trace_.hasShortPaths() ? source.substr(0, source.find(';') + 1) + fileNameOf(place.path) : source;
    const auto flag = [&place](unsigned number) { return bit(place.flags, number); };
    run(
        CubeCall::Create,
        [&] {
            // An empty security text is passed as null.
            cube_ = qmdsCreate(client, place.path.c_str(), source.c_str(), name.c_str(), place.workFolder.c_str(),
                               place.flags, security.empty() ? nullptr : security.c_str(), nullptr, nullptr, nullptr);
            // The driver returns a handle here, not a status, so the lambda always reports success
            // and isOpen() below decides.
            return qmds::StatusOk;
        },
        shownPath(place), quoted(shortSource), shownFolder(place), flag(0), flag(1), flag(2), flag(4), flag(9),
        flag(12), place.flags >> 14 & 3, name);
    return isOpen();
}

// From here on the put functions compare with what the cube holds. The password goes to the driver
// but is left out of the arguments to be shown.
bool TargetCube::alter(QmdsClient client, const Place& place, const char* password) {
    new_ = false;
    trace_.open(place.tracedPath, false);
    const auto flag = [&place](unsigned number) { return bit(place.flags, number); };
    run(
        CubeCall::Alter,
        [&] {
            cube_ = qmdsAlter(client, place.path.c_str(), place.workFolder.c_str(), place.flags, nullptr, nullptr,
                              password, nullptr, nullptr, nullptr);
            return qmds::StatusOk;
        },
        shownPath(place), shownFolder(place), flag(0), flag(1), flag(2), flag(4), flag(9), flag(12),
        place.flags >> 14 & 3, "");
    return isOpen();
}

std::string TargetCube::shownPath(const Place& place) const {
    return quoted(trace_.hasShortPaths() ? fileNameOf(place.path) : place.path);
}
std::string TargetCube::shownFolder(const Place& place) const {
    return quoted(trace_.hasShortPaths() ? "tempdir" : place.workFolder);
}

// Unlike rollback() and close(), this doesn't settle the rows: settleRows() has to be called
// before, and its result tells whether they were all taken.
bool TargetCube::commit() {
    return run(CubeCall::Commit, [this] { return qmdsCommit(cube_); });
}
// The rows are settled because the connection must be idle before the next call. Whether they were
// taken no longer matters, as they are given up anyway.
bool TargetCube::rollback() {
    (void)settleRows();
    return run(CubeCall::Rollback, [this] { return qmdsRollback(cube_); });
}
bool TargetCube::close() {
    (void)settleRows();
    // The handle is cleared before the driver sees it, so the cube counts as closed even if this
    // call fails and can't be closed twice.
    const bool done = run(CubeCall::Close, [this] { return qmdsClose(std::exchange(cube_, 0)); });
    // After the last run(), which still needs the trace.
    trace_.close();
    return done;
}

bool TargetCube::status(QmdsCubeStatus& status) {
    return run(CubeCall::GetStatus, [&] { return qmdsGetStatus(cube_, &status); });
}
bool TargetCube::setStatus(const QmdsCubeStatus& status) {
    return run(
        CubeCall::SetStatus, [&] { return qmdsSetStatus(cube_, &status); }, status.clientStamp, status.cycle,
        status.creationStamp, status.mainDimension, status.numbers[0], status.numbers[1], status.numbers[2],
        status.numbers[3], status.numbers[4], status.state, status.reserved);
}
bool TargetCube::setPassword(QmdsClient client, const char* password) {
    // Shows whether there is a password, not which.
    return run(
        CubeCall::SetPassword, [&] { return qmdsSetPassword(cube_, client, password); }, password ? "*****" : "(null)");
}

// ---- Objects

bool TargetCube::put(const QmdsDimension& dimension) {
    QmdsDimension stored{};
    // Other flags of the stored dimension are masked out, so that they don't cause an update. The
    // caller's flags are not masked: with a flag beyond these two, the dimension would never count
    // as the same.
    const auto same = [&] {
        constexpr std::uint32_t Kinds = qmds::FlagTimeDimension | qmds::FlagMeasure;
        return (stored.flags & Kinds) == dimension.flags && stored.rootCategory == dimension.rootCategory;
    };
    // A failed lookup means that the dimension isn't there yet and leads to an insert. The same
    // pattern serves levels, categories and measures.
    const bool known = !new_ && run(
                                    CubeCall::GetDimension,
                                    [&] { return qmdsGetDimension(cube_, dimension.id, &stored); }, dimension.id);
    if (known && same()) return true;
    const auto put = known ? qmdsUpdateDimension : qmdsInsertDimension;
    return run(
        known ? CubeCall::UpdateDimension : CubeCall::InsertDimension, [&] { return put(cube_, &dimension); },
        dimension.id, bit(dimension.flags, 0), bit(dimension.flags, 1), dimension.rootCategory);
}

bool TargetCube::put(const QmdsLevel& level) {
    QmdsLevel stored{};
    const bool known =
        !new_ && run(
                     CubeCall::GetLevel, [&] { return qmdsGetLevel(cube_, level.id, &stored); }, level.id);
    // Of the flags, this one alone decides whether a level is written again.
    if (known && (stored.flags & qmds::FlagUnique) == level.flags) return true;
    const auto put = known ? qmdsUpdateLevel : qmdsInsertLevel;
    return run(
        known ? CubeCall::UpdateLevel : CubeCall::InsertLevel, [&] { return put(cube_, &level); }, level.id,
        level.dimension, bit(level.flags, 12));
}

// In a new cube, `again` must be true for a category that was put before; otherwise it would be
// inserted a second time instead of updated.
bool TargetCube::put(const QmdsCategory& category, bool again) {
    QmdsCategory stored{};
    const bool known =
        (again || !new_) &&
        run(
            CubeCall::GetCategory, [&] { return qmdsGetCategory(cube_, category.id, &stored); }, category.id);
    QmdsCategory record = category;
    if (known) {
        // Compares just the flags that a program sets. What the driver added to the stored record
        // is no difference.
        if ((stored.flags & CategoryFlags) == category.flags && stored.level == category.level &&
            stored.related == category.related)
            return true;
        // An update replaces the whole record, so the driver's own flags are carried over into it;
        // without this they would be lost.
        record.flags |= stored.flags & ~CategoryFlags;
    }
    const std::uint32_t flags = record.flags;
    const auto put = known ? qmdsUpdateCategory : qmdsInsertCategory;
    return run(
        known ? CubeCall::UpdateCategory : CubeCall::InsertCategory, [&] { return put(cube_, &record); }, record.id,
        record.dimension, record.level, bit(flags, 6), bit(flags, 11), (flags & qmds::FlagPartitionMask) >> 2,
        bit(flags, 10), bit(flags, 14), bit(flags, 12), bit(flags, 0), record.related);
}

bool TargetCube::put(const QmdsMeasure& measure) {
    QmdsMeasure stored{};
    const bool known =
        !new_ && run(
                     CubeCall::GetMeasure, [&] { return qmdsGetMeasure(cube_, measure.id, &stored); }, measure.id);
    // Each bit from FlagFirstText upwards. For a flag of 16, 16 - 1 is 15, and its complement
    // covers bit 4 and all above. These bits are left out of the comparison, so stored texts don't
    // make a measure look changed.
    constexpr std::uint32_t Texts = ~(qmds::FlagFirstText - 1);
    const auto same = [&] {
        return (stored.flags & ~Texts) == measure.flags && stored.decimals == measure.decimals &&
               stored.scale == measure.scale && stored.rollup == measure.rollup &&
               stored.timeStateRollup == measure.timeStateRollup && stored.weight == measure.weight;
    };
    if (known && same()) return true;
    // New measures join at the end of the list that writeRowMeasures() stores; known ones keep the
    // place that readRowMeasures() gave them. In a new cube nothing is looked up, so putting a
    // measure twice would list it twice.
    if (!known) rowMeasures_.push_back(measure.id);
    const std::uint32_t flags = measure.flags;
    const auto put = known ? qmdsUpdateMeasure : qmdsInsertMeasure;
    return run(
        known ? CubeCall::UpdateMeasure : CubeCall::InsertMeasure, [&] { return put(cube_, &measure); }, measure.id,
        bit(flags, 7), bit(flags, 8), bit(flags, 9), bit(flags, 11), bit(flags, 10), bit(flags, 12), 0, bit(flags, 15),
        measure.decimals, measure.scale, measure.weight, measure.rollup, measure.timeStateRollup);
}

bool TargetCube::hasMeasure(QmdsId id) {
    QmdsMeasure stored{};
    // False in a new cube without asking, even for a measure that was just put.
    return !new_ && run(
                        CubeCall::GetMeasure, [&] { return qmdsGetMeasure(cube_, id, &stored); }, id);
}

std::optional<std::string> TargetCube::textOf(QmdsId id, TextKind text) {
    std::uint16_t length = 0;
    // Asked directly and not through run(), because a text that doesn't exist is an ordinary
    // answer here.
    if (qmdsGetTextLength(cube_, id, number(text), &length) != qmds::StatusOk) return {};
    // One more for the terminating zero, at which the value is cut below.
    std::string value(std::size_t{length} + 1, '\0');
    const bool found = run(
        CubeCall::GetText,
        [&] { return qmdsGetText(cube_, id, number(text), value.data(), static_cast<std::uint16_t>(value.size())); },
        id, number(text), value.size());
    if (!found) return {};
    value.resize(value.find('\0'));
    return value;
}

bool TargetCube::putText(ObjectKind kind, QmdsId id, TextKind text, const std::string& value) {
    // No text and an empty text are kept apart: the first needs an insert, the second an update.
    const std::optional<std::string> stored = new_ ? std::nullopt : textOf(id, text);
    // Also ends the case where nothing is stored and nothing is wanted. After it, an empty value
    // means that a stored text has to go.
    if (stored.value_or("") == value) return true;
    if (!stored)
        return run(
            CubeCall::InsertText, [&] { return qmdsInsertText(cube_, number(kind), id, number(text), value.c_str()); },
            number(text), id, number(kind), value);
    if (value.empty())
        return run(
            CubeCall::DeleteText, [&] { return qmdsDeleteText(cube_, number(kind), id, number(text)); }, number(text),
            id, number(kind));
    return run(
        CubeCall::UpdateText, [&] { return qmdsUpdateText(cube_, number(kind), id, number(text), value.c_str()); },
        number(text), id, value);
}

bool TargetCube::putCalculation(ObjectKind kind, QmdsId id, const std::string& text) {
    // A missing text equals no string, not even an empty one, so an empty calculation is still set
    // where none was stored.
    if (!new_ && textOf(id, TextKind::Calculation) == text) return true;
    const bool ofMeasure = kind == ObjectKind::Measure;
    const auto put = ofMeasure ? qmdsSetMeasureCalculation : qmdsSetCategoryCalculation;
    return run(
        ofMeasure ? CubeCall::SetMeasureCalculation : CubeCall::SetCategoryCalculation,
        [&] { return put(cube_, id, text.c_str()); }, id, text);
}

bool TargetCube::putLeaf(QmdsId category, QmdsId dimension, std::uint32_t kind, QmdsId measure) {
    return run(
        CubeCall::SetLeaf, [&] { return qmdsSetLeaf(cube_, category, dimension, kind, measure); }, category, dimension,
        kind, measure);
}

bool TargetCube::hasCategory(QmdsId id) {
    QmdsCategory stored{};
    return !new_ && run(
                        CubeCall::GetCategory, [&] { return qmdsGetCategory(cube_, id, &stored); }, id);
}

bool TargetCube::findCategory(QmdsId dimension, const std::string& code, QmdsCategory& category) {
    // Not through run(), as a code that isn't found is no failure. `category` may be used only
    // after true.
    return !new_ && qmdsFindCategory(cube_, dimension, code.c_str(), &category) == qmds::StatusOk;
}

bool TargetCube::removeCategory(QmdsId id) {
    return run(
        CubeCall::DeleteCategory, [&] { return qmdsDeleteCategory(cube_, id); }, id);
}

// Called for several dimensions in turn, it leaves them at the end in the order of the calls.
bool TargetCube::moveDimensionToEnd(QmdsId id) {
    return run(
        CubeCall::UpdateDimensionList, [&] { return qmdsUpdateDimensionList(cube_, id, 0); }, id);
}

// ---- Links

std::vector<QmdsId> TargetCube::linked(CubeCall operation, QmdsId id, bool alternate) {
    // The driver is asked twice: with a null buffer for the number, then for the ids. Its flag has
    // the opposite sense of `alternate`, hence the negation.
    const auto get = operation == CubeCall::GetParents ? qmdsGetParents : qmdsGetChildren;
    std::uint16_t count = 0;
    if (get(cube_, id, nullptr, 0, !alternate, &count) != qmds::StatusOk) return {};
    std::vector<QmdsId> ids(count);
    const bool done = run(
        operation, [&] { return get(cube_, id, ids.data(), count, !alternate, &count); }, id, count, alternate);
    // A failed read gives an empty list as well, so callers can't tell it from an object without
    // links.
    return done ? ids : std::vector<QmdsId>();
}

bool TargetCube::putParents(QmdsId child, const std::vector<Link>& parents) {
    // Stays empty in a new cube: all parents are then inserted and nothing is deleted. With 5 and
    // 7 stored and 7 and 9 wanted, 9 is inserted, then 5 is deleted, and 7 isn't touched.
    std::vector<Link> stored;
    if (!new_)
        for (const bool alternate : {false, true})
            for (const QmdsId id : linked(CubeCall::GetParents, child, alternate)) stored.push_back({id, alternate});
    // New links first, so that it never hangs on nothing.
    for (const Link& parent : parents)
        if (std::ranges::find(stored, parent) == stored.end() &&
            !run(
                CubeCall::InsertDrill, [&] { return qmdsInsertDrill(cube_, parent.id, child, parent.alternate); },
                parent.id, child, parent.alternate))
            return false;
    // A link is its id together with `alternate`. A parent that changes from one kind to the other
    // is thus inserted as the new kind and deleted as the old one.
    for (const Link& old : stored)
        if (std::ranges::find(parents, old) == parents.end() &&
            !run(
                CubeCall::DeleteDrill, [&] { return qmdsDeleteDrill(cube_, old.id, child, old.alternate); }, old.id,
                child, old.alternate))
            return false;
    return true;
}

bool TargetCube::orderChildren(QmdsId parent, const std::vector<QmdsId>& children) {
    // In a new cube the order is left as the links were inserted.
    if (new_) return true;
    for (const bool alternate : {false, true}) {
        const std::vector<QmdsId> stored = linked(CubeCall::GetChildren, parent, alternate);
        std::vector<QmdsId> wanted;
        // Children without a link of this kind are skipped, as the driver has no place to move
        // them from.
        for (const QmdsId child : children)
            if (std::ranges::find(stored, child) != stored.end()) wanted.push_back(child);
        if (std::ranges::equal(wanted, stored)) continue;
        // Each child goes to the end in turn. From 3 1 2 to 1 2 3: moving 1 gives 3 2 1, moving 2
        // gives 3 1 2, moving 3 gives 1 2 3. Stored children that the caller didn't list end up in
        // front.
        for (const QmdsId child : wanted)
            if (!run(
                    CubeCall::UpdateChildList, [&] { return qmdsUpdateChildList(cube_, parent, child, 0, alternate); },
                    parent, child, 0, 0))
                return false;
    }
    return true;
}

// ---- User classes

std::vector<QmdsId> TargetCube::classes() {
    std::uint16_t count = 0;
    // The list can't be read in one go, so this first call, with a null buffer, just gets the
    // number.
    if (new_ || qmdsGetClassList(cube_, nullptr, 0, &count) != qmds::StatusOk) return {};
    std::vector<QmdsId> ids(count);
    const bool done = run(
        CubeCall::GetClassList, [&] { return qmdsGetClassList(cube_, ids.data(), count, &count); }, count);
    return done ? ids : std::vector<QmdsId>();
}

bool TargetCube::putClass(QmdsId id) {
    std::uint32_t rights = 0;
    // The rights read here aren't used; the call just finds out whether the class exists. One that
    // does keeps its rights.
    const bool known = !new_ && run(
                                    CubeCall::GetClass, [&] { return qmdsGetClass(cube_, id, &rights); }, id);
    constexpr std::uint32_t AllRights = 255;
    return known ||
           run(
               CubeCall::InsertClass, [&] { return qmdsInsertClass(cube_, id, &AllRights); }, id, AllRights, 0, 0, 0);
}

bool TargetCube::removeClass(QmdsId id) {
    return run(
        CubeCall::DeleteClass, [&] { return qmdsDeleteClass(cube_, id); }, id);
}

bool TargetCube::setAccess(QmdsId userClass, ObjectKind kind, QmdsId object, bool access) {
    const auto set = access ? qmdsGrantAccess : qmdsRevokeAccess;
    return run(
        access ? CubeCall::GrantAccess : CubeCall::RevokeAccess,
        [&] { return set(cube_, userClass, object, number(kind)); }, object, number(kind), userClass);
}

bool TargetCube::setFilters(QmdsId userClass, std::vector<QmdsId> categories) {
    // The driver gets no count, so a 0 ends the list. With no categories, the list is this 0
    // alone.
    categories.push_back(0);
    std::string shown;
    // The text can get long and is built only if the trace will show it.
    if (trace_.shows(CubeCall::SetUserClassFilters))
        for (const QmdsId id : categories) shown += (shown.empty() ? "" : " ") + std::to_string(id);
    return run(
        CubeCall::SetUserClassFilters, [&] { return qmdsSetUserClassFilters(cube_, userClass, categories.data()); },
        userClass, shown);
}

// ---- Currencies

bool TargetCube::removeCurrencies() {
    std::uint16_t count = 0;
    // Nothing to remove counts as success, and so does a list that can't be asked for.
    if (new_ || qmdsGetCurrencyList(cube_, nullptr, 0, &count) != qmds::StatusOk || count == 0) return true;
    std::vector<QmdsCurrency> all(count);
    if (!run(
            CubeCall::GetCurrencyList, [&] { return qmdsGetCurrencyList(cube_, all.data(), count, &count); }, count))
        return false;
    // Stops at the first currency that can't be deleted. They are deleted by code, not by id.
    return std::ranges::all_of(all, [this](const QmdsCurrency& currency) {
        return run(
            CubeCall::DeleteCurrency, [&] { return qmdsDeleteCurrency(cube_, currency.code); }, currency.code);
    });
}

// Inserts without comparing, unlike the other objects. In an existing cube, removeCurrencies()
// clears the old ones.
bool TargetCube::put(const QmdsCurrency& currency) {
    return run(
        CubeCall::InsertCurrency, [&] { return qmdsInsertCurrency(cube_, &currency); }, currency.id, currency.code,
        currency.flags, currency.decimals, currency.name, "");
}
bool TargetCube::put(const QmdsExchangeRate& rate) {
    return run(
        CubeCall::InsertExchangeRate, [&] { return qmdsInsertExchangeRate(cube_, &rate); }, rate.currency,
        rate.category, rate.rate, "");
}
bool TargetCube::setDefaultCurrency(QmdsId id) {
    return run(
        CubeCall::SetDefaultCurrency, [&] { return qmdsSetDefaultCurrency(cube_, id); }, id);
}

bool TargetCube::writeDefinition(const std::string& path,
                                 const std::vector<std::pair<std::string, std::string>>& members) {
    if (!run(
            CubeCall::CreateVcd, [&] { return qmdsCreateVCD(cube_, path.c_str()); }, quoted(path)))
        return false;
    const bool written = std::ranges::all_of(members, [this](const auto& member) {
        return run(
            CubeCall::InsertCubeRecordToVcd,
            [&] { return qmdsInsertCubeRecordToVCD(cube_, member.first.c_str(), member.second.c_str()); },
            quoted(member.first), quoted(member.second));
    });
    // The close comes first in the condition, so that the file is closed even if a member was
    // refused.
    return run(CubeCall::CloseVcd, [this] { return qmdsCloseVCD(cube_); }) && written;
}

// ---- Rows

// "501 503 509"
bool TargetCube::readRowMeasures() {
    rowMeasures_.clear();
    // A missing text reads as an empty one and gives false. Reading stops at the first thing that
    // isn't a number.
    std::istringstream ids(textOf(CubeItself, TextKind::Tag).value_or(""));
    for (QmdsId id; ids >> id;) rowMeasures_.push_back(id);
    return !rowMeasures_.empty();
}

bool TargetCube::writeRowMeasures() {
    std::string ids;
    for (const QmdsId id : rowMeasures_) ids += (ids.empty() ? "" : " ") + std::to_string(id);
    // putText() compares first, so an unchanged list costs no write.
    return putText(ObjectKind::Application, CubeItself, TextKind::Tag, ids);
}

// Goes to the driver at once, past the queue, so no queued rows may be under way. The trace comes
// first and thus shows a refused row too.
bool TargetCube::insertRow(const QmdsId* categories, const QmdsValue* values, std::size_t measures) {
    if (trace_.shows(CubeCall::InsertData)) trace_.row(CubeCall::InsertData, categories, values, measures, 0, 0);
    if (trace_.showsData()) trace_.dataRow(cube_, categories, values, measures);
    return qmdsInsertData(cube_, categories, values) == qmds::StatusOk;
}

bool TargetCube::insertRow(std::uint16_t height, QmdsId head, const QmdsId* categories, const QmdsValue* values,
                           std::size_t measures) {
    // A trace needs the rows one at a time in this thread, so the queue is bypassed while rows are
    // shown.
    if (showsRows()) {
        if (trace_.shows(CubeCall::InsertPartitionData))
            trace_.row(CubeCall::InsertPartitionData, categories, values, measures, height, head);
        if (trace_.showsData()) trace_.dataRow(cube_, categories, values, measures);
        return qmdsInsertPartitionData(cube_, height, head, categories, values) == qmds::StatusOk;
    }
    if (!rows_) {
        // For 12 40 0 the count goes from 1 to 3 and stops at the 0. It is taken from the first
        // row and holds for the queue's whole life, so later rows need as many categories.
        std::size_t count = 1;  // with the 0
        while (categories[count - 1] != 0) ++count;
        rows_ = std::make_unique<RowQueue>(cube_, count, measures);
    }
    if (rows_->add(height, head, categories, values)) return true;
    // The refused row may be an earlier one. The queue is dropped, since nothing may be sent after
    // it.
    rows_.reset();
    return false;
}

RowQueue::Room TargetCube::insertRows(std::uint16_t height, std::size_t rows, std::size_t categories,
                                      std::size_t values) {
    // The sizes count only when the queue is made; later calls must keep to them until it is
    // settled.
    if (!rows_) rows_ = std::make_unique<RowQueue>(cube_, categories, values);
    const RowQueue::Room room = rows_->add(height, 0, rows);
    // `room` holds null pointers then, so dropping the queue leaves nothing dangling. Otherwise it
    // points into the queue and must be filled before the next call.
    if (!room.categories) rows_.reset();
    return room;
}

bool TargetCube::showsRows() const {
    return trace_.shows(CubeCall::InsertPartitionData) || trace_.showsData();
}

bool TargetCube::settleRows() {
    // Moved out first, so that the queue is gone whatever the result, and the next row starts a
    // new one with its own sizes. Without a queue there is nothing to wait for, which counts as
    // success.
    const std::unique_ptr<RowQueue> rows = std::move(rows_);
    return !rows || rows->settle();
}

}  // namespace engine
