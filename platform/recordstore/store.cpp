// Pages of records, how numbers are given, and indexes.
#include <algorithm>
#include <bit>
#include <cstring>
#include <new>

#include "platform/recordstore/storedata.h"
#include "platform/threads/workpool.h"

namespace recordstore {

using detail::historyOf;
using detail::PageHistory;

namespace {

// In the order of opening, so the last one is the current store. Closing can happen in another
// order, since ~StoreData() erases by value.
std::vector<StoreData*>& openStores() {
    static std::vector<StoreData*> stores;
    return stores;
}

// Copies the address and size of the current store's page list to where locate() and isA() read
// them. Must follow whatever moves that list or changes which store is last; otherwise reads go
// through a stale pointer.
void showPages() {
    if (openStores().empty())
        detail::pages = {};
    else
        detail::pages = {openStores().back()->pages.data(), static_cast<Number>(openStores().back()->pages.size())};
}

// Puts the root type first and the type itself last, with zeros behind. If type 7 extends type 3,
// the result is {3, 7, 0...}, so locate() can check for either with one comparison at that type's
// depth.
detail::Lineage lineageOf(TypeId type) {
    if (type == TextType) return {TextType};
    std::vector<TypeId> line;
    for (const RecordType* t = recordType(type); t; t = recordType(t->base)) line.insert(line.begin(), t->id);
    detail::Lineage lineage{};
    std::copy(line.begin(), line.end(), lineage.begin());
    return lineage;
}

}  // namespace

// The last entry that isn't 0 is the most special type. A missing page gives 0.
TypeId typeOf(const Page& page) {
    TypeId type = 0;
    for (TypeId id : page.lineage)
        if (id != 0) type = id;
    return type;
}

void detail::refuse(Number number, const char* doing) {
    const char* reason = number == 0 ? "it is none" : "it no longer exists or is of another kind";
    throw EngineFailure{FailureKind::Message, 0,
                        std::string("Can't ") + doing + " record " + std::to_string(number) + ": " + reason + "."};
}

// A local static, so that it exists as soon as the first Index object is constructed, even before
// main() and whichever source is initialized first.
std::vector<const detail::IndexBase*>& allIndexes() {
    static std::vector<const detail::IndexBase*> indexes;
    return indexes;
}

// Frees the chunks only. Blocks above VeryLong aren't in them and must have come back through
// giveBack() before.
PageMemory::~PageMemory() {
    for (const auto& [chunk, size] : chunks_) HugeAllocator<std::byte>().deallocate(chunk, size);
}

// Tries a returned block of the same rounded size first, then the rest of the last chunk, then a
// new chunk. 100 bytes count as 128. Above 64 KiB a block is allocated by itself.
void* PageMemory::take(std::size_t bytes) {
    if (bytes > VeryLong) return ::operator new(bytes, std::align_val_t(Line));
    bytes = rounded(bytes);
    if (const auto known = free_.find(bytes); known != free_.end() && !known->second.empty()) {
        void* memory = known->second.back();
        known->second.pop_back();
        return memory;
    }
    if (chunks_.empty() || used_ + bytes > chunks_.back().second) {
        // Chunks double from 128 KiB up to 4 MiB. Even the first is larger than VeryLong, so the
        // request fits in any new chunk.
        const std::size_t size = chunks_.empty() ? FirstChunk : std::min(chunks_.back().second * 2, LargestChunk);
        // Makes room in the list first: if that throws, no chunk has been allocated yet that
        // nobody would free.
        chunks_.reserve(chunks_.size() + 1);
        chunks_.emplace_back(HugeAllocator<std::byte>().allocate(size), size);
        used_ = 0;
    }
    void* memory = chunks_.back().first + used_;
    used_ += bytes;
    return memory;
}

// `bytes` must be the number given to take(), since it decides both how the block is freed and
// which list it joins.
void PageMemory::giveBack(void* memory, std::size_t bytes) {
    if (bytes > VeryLong)
        ::operator delete(memory, std::align_val_t(Line));
    else
        free_[rounded(bytes)].push_back(memory);
}

StoreData& StoreData::current() {
    if (openStores().empty()) throw EngineFailure{FailureKind::Message, 0, "No model is open."};
    return *openStores().back();
}

// The one page at the start is the empty page 0, which makes number 0 refer to nothing. The count
// of undos grows because another store is now the current one.
StoreData::StoreData() : pages(1), tables(allIndexes().size()) {
    openStores().push_back(this);
    ++timesUndone;
    showPages();
}

StoreData::~StoreData() {
    // Only pages of one long text can be large enough to have memory of their own; the others go
    // with the chunks.
    for (Page& page : pages)
        if (page.capacity == 1) releasePage(page);
    std::erase(openStores(), this);
    ++timesUndone;
    showPages();
}

Page& StoreData::addPage(Number index, TypeId type, std::uint32_t recordSize, unsigned capacity) {
    // The slot takes the low 6 bits of a record number, so the highest page is 0xFFFFFFFF >> 6 =
    // 67108863.
    if (index > 0xFFFFFFFFu >> detail::SlotBits) throw std::bad_alloc();
    if (index >= pages.size()) {
        // This may move all Page structs, so a Page reference taken before the call is stale
        // afterwards. The records themselves stay where they are.
        pages.resize(index + 1);
        showPages();
    }
    const std::size_t bytes = std::size_t{recordSize} * capacity;
    // The history comes first and the records right behind it, which is where historyOf() looks
    // when it steps back by one.
    auto* records = reinterpret_cast<std::byte*>(new (memory.take(sizeof(PageHistory) + bytes)) PageHistory + 1);
    // Reused memory still holds old records. Fields that a file doesn't have also rely on being
    // zero here.
    std::memset(records, 0, bytes);
    return pages[index] = {.records = records,
                           .lineage = lineageOf(type),
                           .recordSize = recordSize,
                           .capacity = static_cast<std::uint8_t>(capacity)};
}

void StoreData::finishReading() {
    for (Number index = 1; index < pages.size(); ++index) {
        const Page& page = pages[index];
        if (!page.records)
            gaps_.push_back(index);
        else if (std::popcount(page.live) < page.capacity)
            roomy_[{typeOf(page), page.recordSize}].push_back(index);
    }
    // Done before the work is split up: each piece then fills its own table, and none may resize
    // the list under the others.
    tables.resize(allIndexes().size());
    platform::WorkPool::shared().run(tables.size() + 1, [this](std::size_t piece, unsigned) {
        if (piece > 0) return allIndexes()[piece - 1]->fill();
        for (Number index = 1; index < pages.size(); ++index) {
            if (pages[index].lineage[0] != TextType) continue;
            for (Number slot = 0; slot < pages[index].capacity; ++slot) {
                const Number number = index << detail::SlotBits | slot;
                if (isLive(number) && text(number).uses != 0) addTag(number);
            }
        }
    });
}

// Takes the next slot never given from the last roomy page of this type and size, or else makes a
// page, in a gap if there is one. Dropped slots are passed over, so their numbers don't come back.
Number StoreData::allocate(TypeId type, std::uint32_t recordSize, unsigned capacity) {
    std::vector<Number>& roomy = roomy_[{type, recordSize}];
    while (!roomy.empty()) {
        Page& page = pages[roomy.back()];
        while (page.used < page.capacity && historyOf(page).given >> page.used & 1) ++page.used;
        // A page that was released meanwhile has capacity 0, so it is dropped from the list here
        // before its missing history would be read.
        if (page.used < page.capacity) break;
        roomy.pop_back();
    }
    if (roomy.empty()) {
        Number index = static_cast<Number>(pages.size());
        if (!gaps_.empty()) {
            index = gaps_.back();
            gaps_.pop_back();
        }
        addPage(index, type, recordSize, capacity);
        roomy.push_back(index);
    }
    const Number index = roomy.back();
    Page& page = pages[index];
    PageHistory& history = historyOf(page);
    const unsigned slot = page.used++;
    const std::uint64_t bit = std::uint64_t{1} << slot;
    page.live |= bit;
    history.given |= bit;
    history.fresh |= bit;
    const Number number = index << detail::SlotBits | slot;
    // Logs the old stamp before the next line overwrites it.
    log_.emplace_back(Change::Made, number, history.stamps[slot]);
    history.stamps[slot] = serial_;
    touch(index);
    return number;
}

void StoreData::touch(Number index) {
    if (pages[index].changed) return;
    pages[index].changed = true;
    changedPages.push_back(index);
}

// The bit alone isn't enough: it stays set when a later savepoint begins, and only the stamp shows
// that the record is older than that.
bool StoreData::isFresh(Number number) {
    const PageHistory& history = historyOf(pageOf(number));
    return history.fresh >> slotOf(number) & 1 && history.stamps[slotOf(number)] >= threshold_;
}

// Copies a record once for each stretch between savepoints or commits. With threshold_ and serial_
// at 5 and a stamp of 3, the first edit logs the image with 3 and sets the stamp to 5; the second
// edit returns early.
void StoreData::keepImage(Number number) {
    const Page& page = pageOf(number);
    PageHistory& history = historyOf(page);
    const unsigned slot = slotOf(number);
    touch(number >> detail::SlotBits);
    if (history.stamps[slot] >= threshold_) return;
    auto image = std::make_unique_for_overwrite<std::byte[]>(page.recordSize);
    std::memcpy(image.get(), page.record(slot), page.recordSize);
    log_.emplace_back(Change::Edited, number, history.stamps[slot], image.get());
    // Only now does the log entry own the image. If adding the entry throws, the pointer still
    // frees it.
    image.release();
    history.stamps[slot] = serial_;
    // From here on undo must restore the image; killing the record is no longer enough.
    history.fresh &= ~(std::uint64_t{1} << slot);
}

// Clears only the bits. The bytes stay in place for undo, and `given` stays set so that the number
// isn't reused.
void StoreData::end(Number number) {
    Page& page = pageOf(number);
    if (page.lineage[0] == TextType && text(number).uses != 0) removeTag(number);
    const std::uint64_t bit = std::uint64_t{1} << slotOf(number);
    page.live &= ~bit;
    historyOf(page).fresh &= ~bit;
}

// Needs no image, because end() leaves the record's bytes as they are.
void StoreData::kill(Number number) {
    log_.emplace_back(Change::Dropped, number, 0u);
    end(number);
    touch(number >> detail::SlotBits);
}

void StoreData::releasePage(Page& page) {
    memory.giveBack(&historyOf(page), sizeof(PageHistory) + std::size_t{page.recordSize} * page.capacity);
    page = {};
}

// Those that the log doesn't bring back: they were dead at the last commit already.
void StoreData::releaseDeadPages() {
    for (Number index : dead_) {
        Page& page = pages[index];
        // A page must stay while a commit still has to write it, while it has live records again,
        // or while allocate() could still give its free slots.
        if (!page.changed && page.live == 0 && page.used == page.capacity && page.records) releasePage(page);
    }
    dead_.clear();
}

void StoreData::logIndex(Change::Kind kind, unsigned index, Key key, Number number) {
    log_.emplace_back(kind, static_cast<std::uint16_t>(index), number, key);
}

StoreData::KeyEntry* StoreData::findKey(unsigned index, Key key) {
    if (index >= tables.size()) return nullptr;
    return tables[index].find(hashOf(key), [key](const KeyEntry& entry) { return entry.key == key; });
}

// Entries of records that died by undo stay behind: a dead number is never given again, so they count as none.
Number StoreData::find(unsigned index, Key key) {
    const KeyEntry* found = findKey(index, key);
    return found && isLive(found->number) ? found->number : 0;
}

// False only when another live record holds the key. A dead holder is replaced, and its entry is
// logged first.
bool StoreData::add(unsigned index, Key key, Number number) {
    if (index >= tables.size()) tables.resize(allIndexes().size());
    if (KeyEntry* there = findKey(index, key)) {
        if (there->number == number) return true;
        if (isLive(there->number)) return false;
        logIndex(Change::IndexRemoved, index, key, there->number);
        there->number = number;
    } else {
        tables[index].insert({key, number});
    }
    // Undo kills a fresh record, and find() then ignores its entry, so that entry needs no log.
    if (!isFresh(number)) logIndex(Change::IndexAdded, index, key, number);
    return true;
}

void StoreData::remove(unsigned index, Key key, Number number) {
    KeyEntry* found = findKey(index, key);
    // The key may belong to another record by now, whose entry must stay.
    if (!found || found->number != number) return;
    tables[index].erase(found);
    if (!isFresh(number)) logIndex(Change::IndexRemoved, index, key, number);
}

detail::IndexBase::IndexBase() : ordinal_(static_cast<std::uint16_t>(allIndexes().size())) {
    allIndexes().push_back(this);
}
Number detail::IndexBase::findNumber(Key key) const {
    return StoreData::current().find(ordinal_, key);
}
bool detail::IndexBase::addNumber(Key key, Number number) const {
    return StoreData::current().add(ordinal_, key, number);
}
// Goes around the log, as filling is no change to undo. When two records have the same key, the
// first one filled keeps it.
void detail::IndexBase::fillNumber(Key key, Number number) const {
    StoreData& store = StoreData::current();
    if (!store.findKey(ordinal_, key)) store.tables[ordinal_].insert({key, number});
}
void detail::IndexBase::removeNumber(Key key, Number number) const {
    StoreData::current().remove(ordinal_, key, number);
}

Number detail::make(TypeId type) {
    const RecordType* known = recordType(type);
    if (!known) throw EngineFailure{FailureKind::Message, 0, "A record of an unregistered type was asked for."};
    // Rounds the size up to a multiple of 8, as 20 to 24, so that 8-byte fields are aligned in
    // every slot.
    return StoreData::current().allocate(type, (known->size + 7) & ~7u, SlotsPerPage);
}

void detail::prepareEdit(Number number) {
    StoreData::current().keepImage(number);
}

// Gives back one share for each tag and kills each owned text, then the record itself. The numbers
// stay in its bytes, so a revived record still names its texts.
void detail::drop(Number number) {
    StoreData& store = StoreData::current();
    const std::byte* bytes = store.recordOf(number);
    for (const Field& field : recordType(typeOf(store.pageOf(number)))->fields) {
        if (field.kind != FieldKind::Text && field.kind != FieldKind::Tag) continue;
        for (std::uint32_t i = 0; i < field.count; ++i) {
            Number text;
            std::memcpy(&text, bytes + field.offset + i * field.size, sizeof text);
            if (text == 0) continue;
            if (field.kind == FieldKind::Tag)
                releaseTag(Tag{text});
            else
                store.kill(text);
        }
    }
    store.kill(number);
}

}  // namespace recordstore
