// The log of changes, and the ways back: to savepoints and commits.
#include <algorithm>
#include <tuple>

#include "platform/recordstore/lastcommit.h"
#include "platform/recordstore/storedata.h"

namespace recordstore {

using detail::historyOf;

// Only a difference between two readings tells something: backOut can add two at once.
std::uint64_t undoCount() {
    return timesUndone;
}

// A text with a use count is interned, so it also goes back into the table of tags.
void StoreData::revive(Number number) {
    pageOf(number).live |= std::uint64_t{1} << slotOf(number);
    if (pageOf(number).lineage[0] == TextType && text(number).uses != 0) addTag(number);
}

// Takes back one change and returns its opposite, so that applying the result does the change
// again. backOut uses this to redo what a savepoint had undone.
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
            // After the swap the change carries the newer bytes and stamp, so one case serves both
            // directions.
            std::swap_ranges(change.image, change.image + page.recordSize, page.record(slotOf(number)));
            std::swap(change.stamp, historyOf(page).stamps[slotOf(number)]);
            break;
        }
        case Change::IndexAdded:
            if (KeyEntry* entry = findKey(change.index, change.key)) tables[change.index].erase(entry);
            change.kind = Change::IndexRemoved;
            // Index changes alter no record, so they return before a page is touched.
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

// Undoes the newest change first. Once the log gets shorter than committedAt_, committed changes
// are being undone, and their opposites are kept for backOut. With committedAt_ at 5 and seven
// changes, undoing to 3 just drops two, then keeps two opposites and leaves committedAt_ at 3.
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
    // Commits and savepoints draw serials from one counter, so the larger one is the later. A
    // record stamped at or after it has already been changed since then.
    threshold_ = std::max(commitSerial_, levels_.empty() ? 0 : levels_.back().serial);
}

std::uint32_t StoreData::openSavepoint() {
    levels_.push_back({++serial_, log_.size()});
    updateThreshold();
    return serial_;
}

// Savepoints opened inside this one end with it. One that is no longer in the list, as after
// backOut, has nothing to keep.
void StoreData::keepSavepoint(std::uint32_t serial) {
    while (!levels_.empty() && levels_.back().serial > serial) levels_.pop_back();
    if (levels_.empty() || levels_.back().serial != serial) return;
    const std::size_t position = levels_.back().position;
    levels_.pop_back();
    // After the pop, because the filter below has to compare with the level around this one.
    updateThreshold();
    // Images that the level around has already are not needed twice; without this, thousands of small savepoints in a
    // large one would keep thousands of images of the same record.
    if (position < committedAt_) return;
    // The stamp in a change is the one the record had before it. With a threshold of 5, an image
    // with stamp 6 has an earlier one in the level around and goes; one with stamp 3 is the first
    // since then and stays.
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

// Tells of each changed record what it was at the savepoint and what it is now. False means only
// that the savepoint isn't open; a visitor that stops the walk still gives true.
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
            // Made and dropped again since the savepoint: there is nothing to tell.
            if (!record.now) continue;
        } else if (change->kind == Change::Edited) {
            // Only the first edit since the savepoint has an older stamp, and its image is the
            // record as it was then.
            if (change->stamp >= serial) continue;
            record.before = change->image;
        } else {
            // A newer stamp means the record was made or edited since, which its other changes
            // cover. Otherwise the bytes still in the page are those of the savepoint.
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
    // Kept opposites mean that a savepoint was undone to before the last commit, so the log no
    // longer leads to it.
    bool leadsBack = toCommit_.empty();
    if (levels_.empty()) {
        // Without savepoints nothing needs to go back beyond the last commit. With committedAt_ at
        // 3 and five changes, two stay; earlier_ gets position 0 and committedAt_ becomes 2.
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
        // Listed after releaseDeadPages has run, so pages found empty now are not among those this
        // commit releases.
        if (pages[index].live == 0) dead_.push_back(index);
    }
    changedPages.clear();
    committedAt_ = log_.size();
    commitSerial_ = ++serial_;
    updateThreshold();
}

// Makes the changes of the last commit uncommitted again without altering a record, so that
// backOut can undo them. Works only while nothing has been logged since and the earlier position
// is known.
bool StoreData::forgetCommit() {
    if (earlier_.empty() || log_.size() != committedAt_ || earlier_.back().position > log_.size()) return false;
    toCommit_.clear();
    // The values are copied out of the last entry, so it can be popped only afterwards.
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
    // Counted even if the log holds nothing to undo, as the redo below changes records too.
    ++timesUndone;
    undoTo(committedAt_);
    if (!toCommit_.empty()) {  // savepoints from before the commit were undone: the log no longer leads there
        log_.clear();
        earlier_.clear();
        committedAt_ = 0;
    }
    // What was undone last is redone first, the reverse of the order in undoTo.
    while (!toCommit_.empty()) {
        apply(std::move(toCommit_.back()));
        toCommit_.pop_back();
    }
    // Savepoints still open find no level of theirs any more, so their keep and undo do nothing.
    levels_.clear();
    commitSerial_ = ++serial_;
    updateThreshold();
}

// storeLives_ expires with the store, so a savepoint that outlives it leaves store_ alone.
Savepoint::Savepoint() : store_(&StoreData::current()), storeLives_(store_->lives), serial_(store_->openSavepoint()) {}
// Leaving the scope undoes the changes unless keep was called, which sets the serial to 0.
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
