#include <algorithm>
#include <bit>
#include <cstring>
#include <new>
#include <tuple>

#include "platform/recordstore/lastcommit.h"
#include "platform/recordstore/storedata.h"
#include "platform/threads/workpool.h"

namespace recordstore {

using detail::historyOf;
using detail::PageHistory;

namespace {

std::vector<StoreData*>& openStores() {
    static std::vector<StoreData*> stores;
    return stores;
}

std::uint64_t timesUndone = 0;

void showPages() {
    if (openStores().empty())
        detail::pages = {};
    else
        detail::pages = {openStores().back()->pages.data(), static_cast<Number>(openStores().back()->pages.size())};
}

detail::Lineage lineageOf(TypeId type) {
    if (type == TextType) return {TextType};
    std::vector<TypeId> line;
    for (const RecordType* t = recordType(type); t; t = recordType(t->base)) line.insert(line.begin(), t->id);
    detail::Lineage lineage{};
    std::copy(line.begin(), line.end(), lineage.begin());
    return lineage;
}

}  // namespace

TypeId typeOf(const Page& page) {
    TypeId type = 0;
    for (TypeId id : page.lineage)
        if (id != 0) type = id;
    return type;
}

std::uint64_t undoCount() {
    return timesUndone;
}

void detail::refuse(Number number, const char* doing) {
    const char* reason = number == 0 ? "it is none" : "it no longer exists or is of another kind";
    throw EngineFailure{FailureKind::Message, 0,
                        std::string("Can't ") + doing + " record " + std::to_string(number) + ": " + reason + "."};
}

std::vector<const detail::IndexBase*>& allIndexes() {
    static std::vector<const detail::IndexBase*> indexes;
    return indexes;
}

PageMemory::~PageMemory() {
    for (const auto& [chunk, size] : chunks_) HugeAllocator<std::byte>().deallocate(chunk, size);
}

void* PageMemory::take(std::size_t bytes) {
    if (bytes > VeryLong) return ::operator new(bytes, std::align_val_t(Line));
    bytes = rounded(bytes);
    if (const auto known = free_.find(bytes); known != free_.end() && !known->second.empty()) {
        void* memory = known->second.back();
        known->second.pop_back();
        return memory;
    }
    if (chunks_.empty() || used_ + bytes > chunks_.back().second) {
        const std::size_t size = chunks_.empty() ? FirstChunk : std::min(chunks_.back().second * 2, LargestChunk);
        chunks_.reserve(chunks_.size() + 1);
        chunks_.emplace_back(HugeAllocator<std::byte>().allocate(size), size);
        used_ = 0;
    }
    void* memory = chunks_.back().first + used_;
    used_ += bytes;
    return memory;
}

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

StoreData::StoreData() : pages(1), tables(allIndexes().size()) {
    openStores().push_back(this);
    ++timesUndone;
    showPages();
}

StoreData::~StoreData() {
    for (Page& page : pages)
        if (page.capacity == 1) releasePage(page);
    std::erase(openStores(), this);
    ++timesUndone;
    showPages();
}

Page& StoreData::addPage(Number index, TypeId type, std::uint32_t recordSize, unsigned capacity) {
    if (index > 0xFFFFFFFFu >> detail::SlotBits) throw std::bad_alloc();
    if (index >= pages.size()) {
        pages.resize(index + 1);
        showPages();
    }
    const std::size_t bytes = std::size_t{recordSize} * capacity;
    auto* records = reinterpret_cast<std::byte*>(new (memory.take(sizeof(PageHistory) + bytes)) PageHistory + 1);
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

Number StoreData::allocate(TypeId type, std::uint32_t recordSize, unsigned capacity) {
    std::vector<Number>& roomy = roomy_[{type, recordSize}];
    while (!roomy.empty()) {
        Page& page = pages[roomy.back()];
        while (page.used < page.capacity && historyOf(page).given >> page.used & 1) ++page.used;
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

bool StoreData::isFresh(Number number) {
    const PageHistory& history = historyOf(pageOf(number));
    return history.fresh >> slotOf(number) & 1 && history.stamps[slotOf(number)] >= threshold_;
}

void StoreData::keepImage(Number number) {
    const Page& page = pageOf(number);
    PageHistory& history = historyOf(page);
    const unsigned slot = slotOf(number);
    touch(number >> detail::SlotBits);
    if (history.stamps[slot] >= threshold_) return;
    auto image = std::make_unique_for_overwrite<std::byte[]>(page.recordSize);
    std::memcpy(image.get(), page.record(slot), page.recordSize);
    log_.emplace_back(Change::Edited, number, history.stamps[slot], image.get());
    image.release();
    history.stamps[slot] = serial_;
    history.fresh &= ~(std::uint64_t{1} << slot);
}

void StoreData::end(Number number) {
    Page& page = pageOf(number);
    if (page.lineage[0] == TextType && text(number).uses != 0) removeTag(number);
    const std::uint64_t bit = std::uint64_t{1} << slotOf(number);
    page.live &= ~bit;
    historyOf(page).fresh &= ~bit;
}

void StoreData::kill(Number number) {
    log_.emplace_back(Change::Dropped, number, 0u);
    end(number);
    touch(number >> detail::SlotBits);
}

void StoreData::revive(Number number) {
    pageOf(number).live |= std::uint64_t{1} << slotOf(number);
    if (pageOf(number).lineage[0] == TextType && text(number).uses != 0) addTag(number);
}

StoreData::Change StoreData::apply(Change change) {
    const Number number = change.number;
    switch (change.kind) {
        case Change::Made:
            end(number);
            change.kind = Change::Dropped;
            break;
        case Change::Dropped:
            revive(number);
            change.kind = Change::Made;
            break;
        case Change::Edited: {
            const Page& page = pageOf(number);
            std::swap_ranges(change.image, change.image + page.recordSize, page.record(slotOf(number)));
            std::swap(change.stamp, historyOf(page).stamps[slotOf(number)]);
            break;
        }
        case Change::IndexAdded:
            if (KeyEntry* entry = findKey(change.index, change.key)) tables[change.index].erase(entry);
            change.kind = Change::IndexRemoved;
            return change;
        case Change::IndexRemoved:
            if (KeyEntry* entry = findKey(change.index, change.key))
                entry->number = number;
            else
                tables[change.index].insert({change.key, number});
            change.kind = Change::IndexAdded;
            return change;
    }
    touch(number >> detail::SlotBits);
    return change;
}

void StoreData::undoTo(std::size_t position) {
    if (log_.size() > position) ++timesUndone;
    while (log_.size() > position) {
        Change back = apply(std::move(log_.back()));
        log_.pop_back();
        if (log_.size() < committedAt_) {
            toCommit_.push_back(std::move(back));
            committedAt_ = log_.size();
        }
    }
}

void StoreData::updateThreshold() {
    threshold_ = std::max(commitSerial_, levels_.empty() ? 0 : levels_.back().serial);
}

std::uint32_t StoreData::openSavepoint() {
    levels_.push_back({++serial_, log_.size()});
    updateThreshold();
    return serial_;
}

void StoreData::keepSavepoint(std::uint32_t serial) {
    while (!levels_.empty() && levels_.back().serial > serial) levels_.pop_back();
    if (levels_.empty() || levels_.back().serial != serial) return;
    const std::size_t position = levels_.back().position;
    levels_.pop_back();
    updateThreshold();
    // Images that the level around has already are not needed twice; without this, thousands of small savepoints in a
    // large one would keep thousands of images of the same record.
    if (position < committedAt_) return;
    const auto needless = [this](const Change& change) {
        return change.kind == Change::Edited && change.stamp >= threshold_;
    };
    log_.erase(std::remove_if(log_.begin() + static_cast<std::ptrdiff_t>(position), log_.end(), needless), log_.end());
}

void StoreData::undoSavepoint(std::uint32_t serial) {
    while (!levels_.empty() && levels_.back().serial > serial) levels_.pop_back();
    if (levels_.empty() || levels_.back().serial != serial) return;
    undoTo(levels_.back().position);
    levels_.pop_back();
    updateThreshold();
}

bool StoreData::changesSince(std::uint32_t serial, const std::function<bool(const ChangedRecord&)>& visit) {
    const auto level = std::ranges::find(levels_, serial, &Level::serial);
    if (level == levels_.end()) return false;
    for (auto change = log_.begin() + static_cast<std::ptrdiff_t>(level->position); change != log_.end(); ++change) {
        if (change->kind == Change::IndexAdded || change->kind == Change::IndexRemoved) continue;
        const Page& page = pageOf(change->number);
        if (page.lineage[0] == TextType) continue;
        // Further changes of a record have stamps from after the savepoint.
        const unsigned slot = slotOf(change->number);
        ChangedRecord record{.number = change->number};
        if (page.isLive(slot)) record.now = page.record(slot);
        if (change->kind == Change::Made) {
            if (!record.now) continue;
        } else if (change->kind == Change::Edited) {
            if (change->stamp >= serial) continue;
            record.before = change->image;
        } else {
            if (historyOf(page).stamps[slot] >= serial) continue;
            record.before = page.record(slot);
        }
        record.type = typeOf(page);
        if (!visit(record)) return true;
    }
    return true;
}

// The way back to the commit before stays until the next one, as this one may be forgotten.
void StoreData::markCommitted() {
    constexpr std::size_t MostKept = 1 << 20;  // changes; those of a large build would hold memory for nothing
    bool leadsBack = toCommit_.empty();
    if (levels_.empty()) {
        log_.erase(log_.begin(), log_.begin() + static_cast<std::ptrdiff_t>(committedAt_));
        committedAt_ = 0;
        earlier_.clear();
        releaseDeadPages();
        if (log_.size() > MostKept) {
            log_.clear();
            leadsBack = false;
        }
    }
    if (leadsBack)
        earlier_.push_back({committedAt_, commitSerial_});
    else
        earlier_.clear();
    toCommit_.clear();
    for (Number index : changedPages) {
        pages[index].changed = false;
        if (pages[index].live == 0) dead_.push_back(index);
    }
    changedPages.clear();
    committedAt_ = log_.size();
    commitSerial_ = ++serial_;
    updateThreshold();
}

bool StoreData::forgetCommit() {
    if (earlier_.empty() || log_.size() != committedAt_ || earlier_.back().position > log_.size()) return false;
    toCommit_.clear();
    std::tie(committedAt_, commitSerial_) = std::tie(earlier_.back().position, earlier_.back().serial);
    earlier_.pop_back();
    // These pages count as changed since that commit again.
    for (auto change = log_.begin() + static_cast<std::ptrdiff_t>(committedAt_); change != log_.end(); ++change)
        if (change->kind != Change::IndexAdded && change->kind != Change::IndexRemoved)
            touch(change->number >> detail::SlotBits);
    updateThreshold();
    return true;
}

void StoreData::backOut() {
    ++timesUndone;
    undoTo(committedAt_);
    while (!toCommit_.empty()) {
        apply(std::move(toCommit_.back()));
        toCommit_.pop_back();
    }
    levels_.clear();
    log_.clear();
    earlier_.clear();
    committedAt_ = 0;
    commitSerial_ = ++serial_;
    updateThreshold();
}

void StoreData::releasePage(Page& page) {
    memory.giveBack(&historyOf(page), sizeof(PageHistory) + std::size_t{page.recordSize} * page.capacity);
    page = {};
}

// Those that the log doesn't bring back: they were dead at the last commit already.
void StoreData::releaseDeadPages() {
    for (Number index : dead_) {
        Page& page = pages[index];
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
    if (!isFresh(number)) logIndex(Change::IndexAdded, index, key, number);
    return true;
}

void StoreData::remove(unsigned index, Key key, Number number) {
    KeyEntry* found = findKey(index, key);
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
    return StoreData::current().allocate(type, (known->size + 7) & ~7u, SlotsPerPage);
}

void detail::prepareEdit(Number number) {
    StoreData::current().keepImage(number);
}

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

Savepoint::Savepoint() : store_(&StoreData::current()), storeLives_(store_->lives), serial_(store_->openSavepoint()) {}
Savepoint::~Savepoint() {
    undo();
}
void Savepoint::keep() {
    if (serial_ != 0 && !storeLives_.expired()) store_->keepSavepoint(serial_);
    serial_ = 0;
}
void Savepoint::undo() {
    if (serial_ != 0 && !storeLives_.expired()) store_->undoSavepoint(serial_);
    serial_ = 0;
}
bool forgetLastCommit() {
    return StoreData::current().forgetCommit();
}

bool Savepoint::changes(const std::function<bool(const ChangedRecord&)>& visit) const {
    return serial_ != 0 && !storeLives_.expired() && store_->changesSince(serial_, visit);
}

}  // namespace recordstore
