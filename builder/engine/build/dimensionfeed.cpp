/*
 * Remembers which category each combination of column texts belongs to, in a hash table with open
 * addressing whose texts lie in a pool. lookUp only reads that table and writes to its own worker,
 * so threads can share it; ask sends one row to the finder and changes the table, so it must not
 * run beside lookUp.
 */
#include "builder/engine/build/dimensionfeed.h"

#define XXH_INLINE_ALL  // a call would cost more than the hash of a short text
#include <xxhash.h>

#include <algorithm>
#include <cstring>
#include <ranges>

#include "platform/threads/workpool.h"

namespace engine {
namespace {

// Must be a power of two, because places are taken with a mask; doubling in grow keeps it so.
constexpr std::size_t FirstEntries = 1024;

}  // namespace

// The lengths keep combinations apart: "ab", "c" and "a", "bc" have the same letters but not the
// same bytes here.
std::uint32_t DimensionFeed::TextPool::add(std::span<const std::string_view> texts) {
    const auto at = static_cast<std::uint32_t>(bytes_.size());
    for (const std::string_view text : texts) {
        const auto length = static_cast<std::uint32_t>(text.size());
        bytes_.append(reinterpret_cast<const char*>(&length), sizeof length).append(text);
    }
    return at;
}

// The place must come from add on this pool, with as many texts; neither is checked.
bool DimensionFeed::TextPool::has(std::uint32_t place, std::span<const std::string_view> texts) const {
    const char* at = bytes_.data() + place;
    for (const std::string_view text : texts) {
        std::uint32_t length;
        std::memcpy(&length, at, sizeof length);
        if (length != text.size() || std::memcmp(at + sizeof length, text.data(), length) != 0) return false;
        at += sizeof length + length;
    }
    return true;
}

DimensionFeed::DimensionFeed(Ref<Query> query, CategoryNumbers& categories, PassFindings& findings)
    : categories_(categories),
      finder_(query, categories, findings),
      elements_(openSource().spec().arraySize),
      workers_(platform::WorkPool::shared().threads()) {
    const std::vector<Ref<Column>> columns = finder_.columns();
    for (Worker& worker : workers_) {
        for (const Ref<Column> column : columns) worker.columns.push_back(columnReader(column));
        worker.row.resize(columns.size());
    }
    clear();
}

void DimensionFeed::clear() {
    entries_.assign(FirstEntries, {});
    used_ = 0;
    texts_.clear();
}

// Multiplying after each column makes the order of the texts count. The last shift brings high
// bits down, since the place in the table comes from the low ones.
std::uint64_t DimensionFeed::Worker::readTexts(RowPlace place) {
    std::uint64_t hash = place.element;
    for (std::size_t i = 0; i < columns.size(); ++i) {
        Status status;
        row[i] = columns[i].text(place.row, place.element, status);
        hash = (hash ^ XXH3_64bits(row[i].data(), row[i].size())) * 0x9E3779B97F4A7C15;
    }
    return hash ^ (hash >> 32);
}

// The entry of the texts in hand, or the free one where they belong.
std::size_t DimensionFeed::placeOf(std::uint64_t hash, const Worker& worker) const {
    const std::size_t mask = entries_.size() - 1;
    // The search ends because ask keeps at least half of the entries free.
    for (std::size_t i = hash & mask;; i = (i + 1) & mask) {
        const Entry& entry = entries_[i];
        if (entry.answer == UnknownRow || (entry.hash == hash && texts_.has(entry.texts, worker.row))) return i;
    }
}

void DimensionFeed::grow() {
    std::vector<Entry> old(entries_.size() * 2);
    old.swap(entries_);
    const std::size_t mask = entries_.size() - 1;
    // The entries differ from each other, so a free place is enough and no texts are compared. The
    // pool stays as it is.
    for (const Entry& entry : old) {
        if (entry.answer == UnknownRow) continue;
        std::size_t i = entry.hash & mask;
        while (entries_[i].answer != UnknownRow) i = (i + 1) & mask;
        entries_[i] = entry;
    }
}

void DimensionFeed::lookUp(std::size_t first, std::span<CategoryNumber> rows, std::vector<std::uint32_t>& open,
                           unsigned worker) {
    Worker& own = workers_[worker];
    own.unknown.clear();
    own.unknownTexts.clear();
    for (std::size_t i = 0; i < rows.size(); ++i) {
        const std::uint64_t hash = own.readTexts(RowPlace::of(first + i, elements_));
        rows[i] = entries_[placeOf(hash, own)].answer;
        if (rows[i] < DiscardedRow) continue;
        if (rows[i] == UnknownRow) rows[i] = repeated(hash, first + i, own);
        // A repeated row isn't added, as it refers to the first row of its kind, which is.
        // Discarded rows are added even when their answer is known.
        if (rows[i] >= DiscardedRow) open.push_back(static_cast<std::uint32_t>(first + i));
    }
}

// The answer for texts that nobody asked for yet.
CategoryNumber DimensionFeed::repeated(std::uint64_t hash, std::size_t row, Worker& worker) {
    for (const Entry& entry : std::views::reverse(worker.unknown))
        if (entry.hash == hash && worker.unknownTexts.has(entry.texts, worker.row)) return entry.answer;
    // The first row of its kind stays unknown, while later ones get its number: after row 5 they
    // are answered with 0x80000005. Row numbers must therefore stay below 0x7FFFFFFE.
    worker.unknown.push_back(
        {hash, worker.unknownTexts.add(worker.row), RepeatedRow | static_cast<CategoryNumber>(row)});
    return UnknownRow;
}

DimensionFeed::Answer DimensionFeed::ask(std::size_t row, CategoryNumber& answer) {
    Worker& worker = workers_.front();
    const RowPlace place = RowPlace::of(row, elements_);
    const std::uint64_t hash = worker.readTexts(place);
    // Looked up again, because an earlier ask may have settled these texts since lookUp ran.
    answer = entries_[placeOf(hash, worker)].answer;
    if (answer != UnknownRow) return Answer::Lasting;
    Ref<Category> category;
    bool remember = true;
    const CategoryFinder::Fate outcome = finder_.find(place, category, remember);
    if (outcome == CategoryFinder::Fate::Failed) return Answer::Failed;
    answer = outcome == CategoryFinder::Fate::Discarded ? DiscardedRow : categories_.numberOf(category);
    const bool changesOthers = finder_.takeChanged();
    constexpr std::size_t MostTexts = 1u << 30;
    // Clearing comes before the new answer is stored, so that answer survives. The limit on the
    // texts keeps their places within 32 bits.
    if (changesOthers || texts_.size() > MostTexts) clear();
    if (remember) {
        if (++used_ * 2 > entries_.size()) grow();
        // The place is searched anew, as clear or grow may have moved everything.
        entries_[placeOf(hash, worker)] = {hash, texts_.add(worker.row), answer};
    }
    return changesOthers ? Answer::ChangesOthers : remember ? Answer::Lasting : Answer::OfRow;
}

}  // namespace engine
