/*
 * Keeps records that are added in any number and gives them back in order. They collect in one
 * block of memory; when that would exceed its limit, they are sorted and written as a part. sort()
 * prepares reading: next() and nextBlock() then follow a table of positions in memory or merge the
 * parts. The first error stays in error_, makes reading end early and is for the caller to ask
 * for. Records given by next() lie in buffers of the set, so they must be used before the next
 * call.
 */
#include "builder/engine/build/workset.h"

#include <algorithm>
#include <filesystem>
#include <new>
#include <utility>

#include "platform/threads/workpool.h"

namespace engine {

std::size_t& recordMemory() {
    static std::size_t memory = std::size_t{512} << 20;
    return memory;
}

std::byte* WorkSet::add(std::size_t count) {
    const std::size_t size = layout_.size();
    // An empty set isn't flushed, so a single request above the limit is still met from memory.
    // With records of 16 bytes and a limit of 20,000, 1250 fit and the next one makes a part of
    // them.
    if (room_.directories && count_ > 0 && (count_ + count) * size > room_.memory) flush();
    if (count_ + count > capacity_) {
        constexpr std::size_t FirstRecords = 4096, Large = 32 << 20;
        // Doubling keeps the number of moves small. The block may move here, so pointers from
        // earlier calls end with this one.
        capacity_ = std::max({count_ + count, capacity_ * 2, FirstRecords});
        // Growing costs more than room that nobody touches.
        if (room_.directories && capacity_ * size > Large) capacity_ = std::max(capacity_, room_.memory / size);
        auto* const grown = static_cast<std::byte*>(std::realloc(records_.get(), capacity_ * size));
        if (!grown) throw std::bad_alloc();
        (void)records_.release();
        // realloc() has already given up the old block, so it had to be released above; a plain
        // reset would free it twice. On failure the old block is still owned.
        records_.reset(grown);
    }
    std::byte* const room = records_.get() + count_ * size;
    count_ += count;
    return room;
}

void WorkSet::changeInMemory(const Change& change) {
    for (std::size_t i = 0; i < count_; ++i) change(RecordView(records_.get() + i * layout_.size(), layout_));
}

void WorkSet::change(const Change& change) {
    if (parts_.empty()) return changeInMemory(change);
    // With this all records are in parts, and the memory is free to hold one part at a time.
    if (count_ > 0) flush();
    // A change may touch the keys, and merging needs every part in order, so each is sorted again,
    // here by its words alone.
    leading_ = {};
    for (const std::string& part : parts_)
        if (error_ == MessageId::None) sortPart(part, change);
}

// ---- In memory

void WorkSet::sort(const LeadingKey& leading) {
    leading_ = leading;
    if (!parts_.empty()) {
        // Memory is needed to sort the parts, so all become parts.
        if (count_ > 0) flush();
        for (const std::string& part : parts_)
            if (error_ == MessageId::None && !leading.table.empty()) sortPart(part);
    }
    order_ = sortedOrder(records_.get(), count_, layout_.size(), layout_.words(), leading);
    at_ = ready_ = readyEnd_ = 0;
    openParts();
}

WorkSet::Bookmark WorkSet::tell() const {
    Bookmark place = {at_};
    if (parts_.empty()) return place;
    place.clear();
    // Counts what was given out, not what was read: a source reads a block ahead of the merge.
    for (const Source& source : sources_) place.push_back(source.given);
    return place;
}

void WorkSet::seek(const Bookmark& place) {
    // A bookmark has one number for a set in memory, otherwise one for each part. An empty one
    // means the beginning.
    if (!place.empty() && place.size() != std::max<std::size_t>(parts_.size(), 1)) {
        error_ = fail(MessageId::TemporaryFileError);  // of another set
        return;
    }
    // Drops the gathered block, which belongs to the old place.
    ready_ = readyEnd_ = 0;
    at_ = place.empty() || !parts_.empty() ? 0 : place.front();
    openParts();
    for (std::size_t i = 0; i < sources_.size() && !place.empty() && error_ == MessageId::None; ++i) {
        sources_[i].given = place[i];
        // The part has just been opened and stands behind its head, so the distance is a matter of
        // whole records.
        error_ = sources_[i].part->skip(place[i] * layout_.size());
    }
}

void WorkSet::gather() {
    constexpr std::size_t PieceRecords = 1 << 13;
    const std::size_t size = layout_.size(), count = std::min(BlockRecords, count_ - at_);
    block_.resize(BlockRecords * size);
    // The pieces write to separate ranges of the block, so they need no lock. 20,000 records make
    // three pieces, the last from 16,384 to 19,999.
    platform::WorkPool::shared().run((count + PieceRecords - 1) / PieceRecords, [&](std::size_t piece, unsigned) {
        const std::size_t end = std::min(count, (piece + 1) * PieceRecords);
        for (std::size_t i = piece * PieceRecords; i < end; ++i)
            std::memcpy(&block_[i * size], records_.get() + order_[at_ + i] * size, size);
    });
    ready_ = 0;
    readyEnd_ = count;
}

std::byte* WorkSet::nextInMemory() {
    if (at_ == count_) return nullptr;
    const std::size_t size = layout_.size();
    // Without an order the records come as they were added, straight from their memory.
    if (order_.empty()) return records_.get() + at_++ * size;
    if (ready_ == readyEnd_) gather();
    ++at_;
    return &block_[ready_++ * size];
}

std::span<const std::byte> WorkSet::nextBlock() {
    const std::size_t size = layout_.size();
    if (error_ != MessageId::None) return {};
    if (parts_.empty() && !order_.empty()) {
        // Records left over from next() are given first, so both ways of reading can be mixed.
        if (ready_ == readyEnd_ && at_ < count_) gather();
        const std::span<const std::byte> block(block_.data() + ready_ * size, (readyEnd_ - ready_) * size);
        at_ += readyEnd_ - ready_;
        ready_ = readyEnd_;
        return block;
    }
    std::size_t count = 0;
    block_.resize(BlockRecords * size);
    // Each record is copied at once, since the next call may overwrite it. An empty block means
    // the end or an error.
    for (const std::byte* record; count < BlockRecords && (record = next()); ++count)
        std::memcpy(&block_[count * size], record, size);
    return {block_.data(), count * size};
}

std::byte* WorkSet::next() {
    if (error_ != MessageId::None) return nullptr;
    return parts_.empty() ? nextInMemory() : nextOfParts();
}

Outcome WorkSet::close() {
    if (count_ > 0) flush();
    if (error_ != MessageId::None) return error_;
    // Forgotten before clear(), which would remove the files.
    parts_.clear();  // they stay
    clear();
    return error_;
}

Outcome WorkSet::reopen() {
    clear();
    format_ = {layout_.size(), layout_.words()};
    // Replaces an earlier error, so a set that failed to open can try again.
    error_ = room_.directories->find(room_.name, parts_);
    for (const std::string& part : parts_) {
        WorkPartReader reader;
        std::size_t size = 0;
        if (error_ == MessageId::None) error_ = reader.open(part, format_, &size);
        // Opening checks the head and gives the size of the records without it.
        inParts_ += size / layout_.size();
    }
    return error_;
}

void WorkSet::clear() {
    std::error_code ignored;
    for (const std::string& part : parts_) std::filesystem::remove(part, ignored);
    parts_.clear();
    sources_.clear();
    records_.reset();
    count_ = capacity_ = inParts_ = 0;
    order_ = {};
    block_ = {};
    at_ = ready_ = readyEnd_ = 0;
}

void WorkSet::swap(WorkSet& other) {
    // Goes with the parts, since further ones are named after the room and the number of parts
    // already there.
    std::swap(room_, other.room_);
    std::swap(error_, other.error_);
    std::swap(records_, other.records_);
    std::swap(count_, other.count_);
    std::swap(capacity_, other.capacity_);
    std::swap(order_, other.order_);
    std::swap(block_, other.block_);
    std::swap(parts_, other.parts_);
    std::swap(format_, other.format_);
    std::swap(inParts_, other.inParts_);
    sources_.clear();
    at_ = ready_ = readyEnd_ = 0;
}

// ---- Parts

void WorkSet::openParts() {
    sources_.clear();
    for (const std::string& part : parts_) {
        Source& source = sources_.emplace_back();
        source.part = std::make_unique<WorkPartReader>();
        if (error_ == MessageId::None) error_ = source.part->open(part, format_);
    }
    // Past the end: no record has been given yet, so none is to be stepped over.
    last_ = sources_.size();
}

// Sorts what is in memory and makes a part of it.
void WorkSet::flush() {
    if (error_ != MessageId::None || parts_.size() == MostWorkParts) {
        if (error_ == MessageId::None) {
            error_ = fail(MessageId::TemporaryFileTooManyParts, room_.name);
        }
        // The records are dropped, so add() can go on without growing; the caller learns of it
        // from error_.
        count_ = 0;
        return;
    }
    std::string path;
    // The number of parts so far is the number of the new one, which keeps the names without gaps.
    error_ = room_.directories->next(workPartName(room_.name, parts_.size()), path);
    if (error_ != MessageId::None) return;
    format_ = {layout_.size(), layout_.words()};
    inParts_ += count_;
    parts_.push_back(path);
    // No leading table is used, as it is known only when sort() is called.
    order_ = sortedOrder(records_.get(), count_, layout_.size(), layout_.words());
    writePart(path);
}

void WorkSet::writePart(const std::string& path) {
    WorkPartWriter part;
    at_ = ready_ = readyEnd_ = 0;
    error_ = part.open(path, format_);
    while (error_ == MessageId::None && at_ < count_) {
        gather();
        error_ = part.write(block_.data(), readyEnd_ * layout_.size());
        at_ += readyEnd_;
    }
    const Outcome closing = part.close();
    // Buffered bytes may fail to be written only at closing. An earlier error is kept, as it is
    // nearer to the cause.
    if (error_ == MessageId::None) error_ = closing;
    order_ = {};
    count_ = at_ = ready_ = readyEnd_ = 0;
}

// Brings a part into another order.
void WorkSet::sortPart(const std::string& path, const Change& change) {
    const std::uintmax_t bytes = std::filesystem::file_size(path);
    // The file's size includes the head, so this is a little too many: 100 records of 16 bytes
    // behind a head of 58 make 1658 bytes, which gives 103. The count is put right after reading.
    const std::size_t records = static_cast<std::size_t>(bytes) / layout_.size();
    WorkPartReader reader;
    error_ = reader.open(path, format_);
    std::size_t got = 0;
    if (error_ == MessageId::None) error_ = reader.read(add(records), records * layout_.size(), got);
    if (error_ != MessageId::None) return;
    count_ = got / layout_.size();
    if (change) changeInMemory(change);
    order_ = sortedOrder(records_.get(), count_, layout_.size(), layout_.words(), leading_);
    writePart(path);
}

std::byte* WorkSet::current(Source& source) {
    const std::size_t size = layout_.size();
    if (source.at == source.end) {
        // Whole records, so none is split between two reads. Each part has its own block, so
        // merging takes more memory the more parts there are.
        source.block.resize(BlockRecords / 16 * size);
        error_ = source.part->read(source.block.data(), source.block.size(), source.end);
        source.at = 0;
        if (error_ != MessageId::None || source.end < size) return source.end = 0, nullptr;
    }
    return &source.block[source.at];
}

bool WorkSet::comesBefore(const std::byte* a, const std::byte* b) const {
    const auto word = [](const std::byte* record, std::size_t number) {
        std::uint32_t value;
        std::memcpy(&value, record + number * sizeof value, sizeof value);
        return value;
    };
    // The table turns one word of the record into its rank, which is compared first; the words
    // themselves decide between equal ranks. Equal records give false, on which the merge relies.
    if (!leading_.table.empty()) {
        const std::uint32_t first = leading_.table[word(a, leading_.word)],
                            other = leading_.table[word(b, leading_.word)];
        if (first != other) return first < other;
    }
    for (std::size_t i = 0; i < layout_.words(); ++i)
        if (word(a, i) != word(b, i)) return word(a, i) < word(b, i);
    return false;
}

// The smallest of the parts' next records; of equal ones that of the lowest part, which came first.
std::byte* WorkSet::nextOfParts() {
    // The record given last is stepped over only now, so that its bytes stay in place until the
    // caller asks for another.
    if (last_ < sources_.size()) sources_[last_].at += layout_.size();
    std::byte* smallest = nullptr;
    for (std::size_t i = 0; i < sources_.size(); ++i) {
        std::byte* const record = sources_[i].part ? current(sources_[i]) : nullptr;
        if (error_ != MessageId::None) return nullptr;
        if (!record) {
            // Closes the file of a finished part, which is passed over from then on.
            sources_[i].part.reset();
        } else if (!smallest || comesBefore(record, smallest)) {
            smallest = record;
            last_ = i;
        }
    }
    if (smallest) ++sources_[last_].given;
    return smallest;
}

}  // namespace engine
