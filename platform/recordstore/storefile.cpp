/*
 * Keeps a store in an SQLite database, with one row for each page of records and one for each
 * layout of a record type. Opening first turns the stored types into plans, then checks each page
 * against its digest and copies or converts its records by the plan, and last lets the store
 * rebuild its free slots, tags and indexes. A commit writes the type rows still lacking and then
 * only the changed pages, all in one transaction. plans_ goes by the type numbers of the file and
 * storedTypes_ leads from the program's type ids to them; both must agree with the rows, so a
 * failed write puts them back. The Store methods at the end join this with the records in memory.
 */
#include "platform/recordstore/storefile.h"

#include <xxhash.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <limits>
#include <sstream>

#include <unistd.h>

#include "platform/result.h"

namespace recordstore {
namespace {

using platform::Database;
using platform::fail;
using platform::Failure;
using platform::Result;
using platform::Statement;

// Marks SQLite files of this kind: "MvRs".
constexpr int FileKind = 0x4D765273;
constexpr int FileVersion = 1;

Failure damaged(const std::string& path, const std::string& what) {
    return {0, path + " is damaged (" + what + "). Open a copy of it."};
}

// The hash of the row's numbers seeds the hash of its bytes, so a row moved to another number or
// with other live bits fails just as one with altered records does. `type` is the digest of the
// type's description, not its number in the file.
std::uint64_t digest(std::int64_t number, std::uint64_t type, std::int64_t size, std::uint64_t live,
                     std::span<const std::uint8_t> records) {
    const std::uint64_t row[] = {static_cast<std::uint64_t>(number), type, static_cast<std::uint64_t>(size), live};
    return XXH3_64bits_withSeed(records.data(), records.size(), XXH3_64bits(row, sizeof row));
}
std::uint64_t typeDigest(const std::string& name, std::int64_t size, const std::string& fields) {
    const std::string text = name + '\n' + fields;
    return XXH3_64bits_withSeed(text.data(), text.size(), static_cast<std::uint64_t>(size));
}

// One line for each field: name, kind, offset, size, count. readTypes() compares this text as a
// whole and also splits it at white space, so names can't contain any. Changing the format or the
// numbers of the kinds makes stored types look different.
std::string describe(const std::vector<Field>& fields) {
    std::ostringstream text;
    for (const Field& f : fields)
        text << f.name << ' ' << static_cast<int>(f.kind) << ' ' << f.offset << ' ' << f.size << ' ' << f.count << '\n';
    return text.str();
}

// Copies one element whose size may have changed.
void copyElement(std::byte* to, const Field& toField, const std::byte* from, const Field& fromField) {
    // A floating-point number can't be cut or padded bytewise, so it is converted by value between
    // 4 and 8 bytes.
    if (toField.kind == FieldKind::Float && fromField.size != toField.size) {
        float narrow;
        double wide;
        if (fromField.size == sizeof narrow) {
            std::memcpy(&narrow, from, sizeof narrow);
            wide = narrow;
            std::memcpy(to, &wide, sizeof wide);
        } else {
            std::memcpy(&wide, from, sizeof wide);
            narrow = static_cast<float>(wide);
            std::memcpy(to, &narrow, sizeof narrow);
        }
        return;
    }
    // The lowest byte comes first, so the sign is in the last one. A signed -2 in two bytes is FE
    // FF; filling four bytes with FF and copying these over gives FE FF FF FF, still -2. Other
    // values are filled up with zeros.
    const bool negative = fromField.kind == FieldKind::Signed && (static_cast<int>(from[fromField.size - 1]) & 0x80);
    std::memset(to, negative ? 0xFF : 0, toField.size);
    std::memcpy(to, from, std::min(toField.size, fromField.size));
}

}  // namespace

// Creates the tables or checks that the database is of this kind. Records are read later, by
// read().
Result<std::unique_ptr<StoreFile>> StoreFile::open(const std::string& path, platform::OpenMode mode) {
    const bool create = mode == platform::OpenMode::Create;
    // A new work copy may have been made already, to reserve its name.
    auto database =
        TRY(Database::open(path, create && ::access(path.c_str(), F_OK) == 0 ? platform::OpenMode::Write : mode));
    auto file = std::make_unique<StoreFile>();
    file->database_ = std::move(database);
    Database& db = file->database_;
    if (create) {
        // A reserved but empty file has no pages yet. Anything else is left untouched.
        const auto pages = TRY(db.integer("PRAGMA page_count"));
        if (pages != 0) return fail(Failure{0, path + " holds something already."});
        auto made = db.execute(
            "CREATE TABLE recordtype (id INTEGER PRIMARY KEY, name TEXT, size INTEGER, fields TEXT);"
            "CREATE TABLE page (number INTEGER PRIMARY KEY, type INTEGER, size INTEGER, live INTEGER,"
            " digest INTEGER, records BLOB);");
        if (made) made = db.execute("PRAGMA application_id = " + std::to_string(FileKind));
        if (made) made = db.execute("PRAGMA user_version = " + std::to_string(FileVersion));
        if (!made) return fail(made.error());
    } else {
        const auto kind = TRY(db.integer("PRAGMA application_id"));
        const auto version = db.integer("PRAGMA user_version");
        if (kind != FileKind) return fail(Failure{0, path + " is no model file."});
        // A higher version is no reason to refuse: what can be read is decided type by type and
        // field by field.
        if (version && *version > FileVersion) file->newer = true;
    }
    if (mode != platform::OpenMode::Read) {
        // An emptied journal costs less than one that is made and removed for each commit.
        TRY(db.execute("PRAGMA secure_delete = FAST; PRAGMA synchronous = FULL; PRAGMA journal_mode = TRUNCATE"));
    }
    return file;
}

// Makes a plan for each type row. Types are matched by name, because their ids in this program may
// differ from the numbers in the file.
Result<void> StoreFile::readTypes() {
    auto rows = TRY(database_.prepare("SELECT id, name, size, fields FROM recordtype"));
    for (;;) {
        const auto row = TRY(rows.step());
        if (!row) return {};
        const std::string name(rows.text(1)), fields(rows.text(3));
        Plan plan;
        plan.storedSize = static_cast<std::uint32_t>(rows.integer(2));
        plan.digest = typeDigest(name, rows.integer(2), fields);
        const RecordType* known = nullptr;
        for (TypeId id = TextType + 1; const RecordType* type = recordType(id); ++id)
            if (type->name == name) known = type;
        // The plan keeps type 0, by which readPage() recognizes pages to leave out.
        if (!known) {
            newer = true;
        } else {
            plan.type = known->id;
            // Only with the same size and the same fields can whole pages be copied without a look
            // at each field.
            plan.same = plan.storedSize == known->size && fields == describe(known->fields);
            std::istringstream lines(fields);
            Field stored;
            std::string field;
            for (int kind; lines >> field >> kind >> stored.offset >> stored.size >> stored.count;) {
                stored.kind = static_cast<FieldKind>(kind);
                const auto now = std::ranges::find(known->fields, field, &Field::name);
                // Keeps convert() within a stored record. Three elements of 4 bytes at offset 8
                // end at 20, so the record must have at least 20 bytes. The sum is made in 64 bits
                // so that it can't wrap around.
                if (stored.size == 0 || stored.size > 8 || stored.count > plan.storedSize ||
                    std::uint64_t{stored.offset} + std::uint64_t{stored.size} * stored.count > plan.storedSize)
                    return fail(damaged(database_.path(), "the fields of " + name));
                // A field listed as a former one was given up on purpose and is ignored; any other
                // unknown field marks the file as newer. A field whose kind has changed isn't
                // copied and stays zero.
                if (now == known->fields.end())
                    newer = newer || std::ranges::find(known->formerFields, field) == known->formerFields.end();
                else if (now->kind == stored.kind)
                    plan.copies.emplace_back(stored, *now);
            }
            // A type has a row for each layout it was stored in. The one read last counts for
            // writing, while each page is still read by the plan of its own row.
            storedTypes_[known->id] = rows.integer(0);
        }
        plans_[rows.integer(0)] = std::move(plan);
    }
}

// The order matters: pages need the plans, and the checks for faults must pass before
// finishReading() fills indexes from the records.
Result<void> StoreFile::read(StoreData& store, std::string (*faultOfOwner)()) {
    TRY(readTypes());
    auto rows = TRY(database_.prepare("SELECT number, type, size, live, digest, records FROM page ORDER BY number"));
    while (TRY(rows.step())) TRY(readPage(rows, store));
    std::string fault = faultOf(store);
    if (fault.empty() && faultOfOwner) fault = faultOfOwner();
    if (!fault.empty()) return fail(damaged(database_.path(), fault));
    store.finishReading();
    return {};
}

Result<void> StoreFile::readPage(const Statement& row, StoreData& store) {
    const std::int64_t number = row.integer(0), size = row.integer(2);
    const auto live = static_cast<std::uint64_t>(row.integer(3));
    const auto records = row.blob(5);
    const auto refuse = [&] { return fail(damaged(database_.path(), "page " + std::to_string(number))); };
    // Type 0 stands for texts, which have no type row; writeTypes() starts numbering at 1.
    const bool text = row.integer(1) == 0;
    const auto plan = plans_.find(row.integer(1));
    if (!text && plan == plans_.end()) return refuse();
    const std::uint64_t described = text ? 0 : plan->second.digest;
    if (digest(number, described, size, live, records) != static_cast<std::uint64_t>(row.integer(4))) return refuse();
    if (!text && plan->second.type == 0) return {};  // of a newer version
    // Slots up to the highest live one are stored. With live bits 1011 that is 4 slots, the dead
    // one between them included.
    const auto used = static_cast<std::uint64_t>(64 - std::countl_zero(live));
    // No row may have zero live records, since write() deletes such pages. The number must leave
    // room for the slot bits.
    if (number <= 0 || number > std::numeric_limits<Number>::max() >> detail::SlotBits || live == 0 || size <= 0 ||
        size > std::numeric_limits<std::int32_t>::max() || records.size() != used * static_cast<std::uint64_t>(size))
        return refuse();

    const RecordType* type = text ? nullptr : recordType(plan->second.type);
    // Must round as make() does, or new records wouldn't fit in the pages read here.
    const auto recordSize = text ? static_cast<std::uint32_t>(size) : (type->size + 7) & ~7u;
    if (!text && static_cast<std::uint64_t>(size) < plan->second.storedSize) return refuse();
    // A text body of 512 bytes still shares its page with 63 others; one of 520 has a page to
    // itself, where only slot 0 may be live.
    const unsigned capacity = text && recordSize > LongText ? 1 : detail::SlotsPerPage;
    if (used > capacity) return refuse();
    Page& page = store.addPage(static_cast<Number>(number), text ? TextType : type->id, recordSize, capacity);
    // Dead slots count as never given, so their numbers are free again after reopening.
    page.live = detail::historyOf(page).given = live;
    if (text || plan->second.same)
        std::memcpy(page.record(0), records.data(), records.size());
    else
        for (unsigned slot = 0; slot < used; ++slot)
            plan->second.convert(records.data() + slot * static_cast<std::size_t>(size), page.record(slot));
    for (unsigned slot = 0; text && slot < used; ++slot)
        if (reinterpret_cast<TextBody*>(page.record(slot))->length > recordSize - sizeof(TextBody)) return refuse();
    return {};
}

// Copies as many elements as both layouts have. If a field grew from 4 elements to 6, the last two
// keep the zeros from addPage(), so `record` must be zeroed before.
void StoreFile::Plan::convert(const std::uint8_t* stored, std::byte* record) const {
    const auto* const bytes = reinterpret_cast<const std::byte*>(stored);
    for (const auto& [from, to] : copies)
        for (std::uint32_t i = 0; i < std::min(from.count, to.count); ++i)
            copyElement(record + to.offset + i * to.size, to, bytes + from.offset + i * from.size, from);
}

// Types that the file has in another form get a new number; pages written before keep theirs.
Result<void> StoreFile::writeTypes() {
    std::int64_t last = 0;
    // Counts types this program doesn't know as well, so that a new row never takes their number.
    for (const auto& [stored, plan] : plans_) last = std::max(last, stored);
    auto insert = TRY(database_.prepare("INSERT INTO recordtype VALUES (?, ?, ?, ?)"));
    for (TypeId id = TextType + 1; const RecordType* type = recordType(id); ++id) {
        const auto stored = storedTypes_.find(id);
        // The file already has this layout, and pages can go on using its number.
        if (stored != storedTypes_.end() && plans_[stored->second].same) continue;
        const std::string fields = describe(type->fields);
        insert.bind(1, ++last).bind(2, std::string_view(type->name)).bind(3, std::int64_t{type->size});
        insert.bind(4, std::string_view(fields));
        TRY(insert.run());
        // The new row describes the current layout, so its plan needs no field copies.
        plans_[last] = {id, type->size, true, {}, typeDigest(type->name, type->size, fields)};
        storedTypes_[id] = last;
    }
    return {};
}

Result<void> StoreFile::write(StoreData& store) {
    auto transaction = TRY(platform::Transaction::begin(database_));
    // Rolling back the transaction doesn't restore these maps. Without the copies, the next try
    // would take type rows for written that never reached the file.
    const auto plans = plans_;
    const auto storedTypes = storedTypes_;
    const auto undo = [&](const Failure& failure) {
        plans_ = plans;
        storedTypes_ = storedTypes;
        return fail(failure);
    };
    if (auto types = writeTypes(); !types) return undo(types.error());
    auto put = database_.prepare("INSERT OR REPLACE INTO page VALUES (?, ?, ?, ?, ?, ?)");
    auto remove = database_.prepare("DELETE FROM page WHERE number = ?");
    if (!put || !remove) return undo((put ? remove : put).error());

    // Goes through the table in the order of its key.
    std::ranges::sort(store.changedPages);
    std::vector<std::uint8_t> records;
    for (Number number : store.changedPages) {
        const Page& page = store.pages[number];
        // An empty page has no row. Deleting one that was never written does no harm.
        if (page.live == 0) {
            if (auto done = remove->bind(1, std::int64_t{number}).run(); !done) return undo(done.error());
            continue;
        }
        const std::uint64_t live = page.live;
        const auto used = static_cast<std::size_t>(64 - std::countl_zero(live));
        records.resize(used * page.recordSize);
        std::memcpy(records.data(), page.record(0), records.size());
        // Dropped records still have their bytes in memory, for undo. They are blanked in the copy
        // only, before the digest is made, so the old contents aren't written.
        for (unsigned slot = 0; slot < used; ++slot)
            if (!(live >> slot & 1)) std::memset(records.data() + slot * page.recordSize, 0, page.recordSize);
        const TypeId type = typeOf(page);
        const std::int64_t stored = type == TextType ? 0 : storedTypes_[type];
        // The same digest that readTypes() will compute from the type row, which readPage() needs
        // to verify this page.
        const std::uint64_t described = type == TextType ? 0 : plans_[stored].digest;
        put->bind(1, std::int64_t{number}).bind(2, stored);
        put->bind(3, std::int64_t{page.recordSize}).bind(4, static_cast<std::int64_t>(live));
        put->bind(5, static_cast<std::int64_t>(digest(number, described, page.recordSize, live, records)))
            .bind(6, std::span<const std::uint8_t>(records));
        if (auto done = put->run(); !done) return undo(done.error());
    }
    if (auto done = transaction.commit(); !done) return undo(done.error());
    return {};
}

// Constructing the StoreData makes this store the current one at once, which the checks and index
// filling in open() depend on.
Store::Store() : data_(std::make_unique<StoreData>()) {}
Store::~Store() = default;

std::unique_ptr<Store> Store::inMemory() {
    return std::unique_ptr<Store>(new Store);
}

Result<std::unique_ptr<Store>> Store::create(const std::string& path) {
    // Opened before the store is made, so a failure here leaves the current store as it was.
    auto file = TRY(StoreFile::open(path, platform::OpenMode::Create));
    auto store = inMemory();
    store->file_ = std::move(file);
    return store;
}

Result<std::unique_ptr<Store>> Store::open(const std::string& path, platform::OpenMode mode, std::string (*faultOf)()) {
    auto file = TRY(StoreFile::open(path, mode));
    auto store = inMemory();
    store->file_ = std::move(file);
    try {
        TRY(store->file_->read(*store->data_, faultOf));
    } catch (const EngineFailure& failure) {  // a record that refers to none, met while the indexes were filled
        return fail(damaged(path, failure.text));
    }
    // What was just read becomes the state that backOut() returns to.
    store->data_->markCommitted();
    return store;
}

Result<void> Store::commit() {
    // Returns before markCommitted() when writing fails, so the list of changed pages is still
    // there for another try. A store without a file only marks the commit.
    if (file_ && changed()) TRY(file_->write(*data_));
    data_->markCommitted();
    return {};
}

void Store::backOut() {
    data_->backOut();
}
void Store::remove(const std::string& path) {
    // Emptying the journal at each commit leaves its file behind, so it is removed too. A missing
    // file is no error.
    for (const char* suffix : {"", "-journal"}) ::unlink((path + suffix).c_str());
}

// Goes by pages touched, not by their contents: an edit that writes the same value counts as well.
bool Store::changed() const {
    return !data_->changedPages.empty();
}
bool Store::fromNewerVersion() const {
    return file_ && file_->newer;
}

}  // namespace recordstore
