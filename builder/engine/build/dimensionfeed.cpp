#include "builder/engine/build/dimensionfeed.h"

#include <cstring>
#include <functional>

namespace engine {
namespace {

constexpr std::size_t FirstEntries = 1024;

}  // namespace

DimensionFeed::DimensionFeed(Ref<Query> query, CategoryNumbers& categories, PassFindings& findings)
    : categories_(categories), finder_(query, categories, findings) {
    for (const Ref<Column> column : finder_.columns()) columns_.push_back(columnReader(column));
    row_.resize(columns_.size());
    clear();
}

void DimensionFeed::clear() {
    entries_.assign(FirstEntries, {});
    used_ = 0;
    texts_.clear();
}

std::uint64_t DimensionFeed::readTexts(RowPlace place) {
    std::uint64_t hash = place.element;
    for (std::size_t i = 0; i < columns_.size(); ++i) {
        Status status;
        row_[i] = columns_[i].text(place.row, place.element, status);
        hash = (hash ^ std::hash<std::string_view>()(row_[i])) * 0x9E3779B97F4A7C15;
    }
    return hash ^ (hash >> 32);
}

bool DimensionFeed::hasTexts(const Entry& entry) const {
    const char* at = texts_.data() + entry.texts;
    for (const std::string_view text : row_) {
        std::uint32_t length;
        std::memcpy(&length, at, sizeof length);
        if (length != text.size() || std::memcmp(at + sizeof length, text.data(), length) != 0) return false;
        at += sizeof length + length;
    }
    return true;
}

// The entry of the texts in hand, or the free one where they belong.
DimensionFeed::Entry& DimensionFeed::entryOf(std::uint64_t hash) {
    const std::size_t mask = entries_.size() - 1;
    for (std::size_t i = hash & mask;; i = (i + 1) & mask) {
        Entry& entry = entries_[i];
        if (entry.answer == UnknownRow || (entry.hash == hash && hasTexts(entry))) return entry;
    }
}

void DimensionFeed::grow() {
    std::vector<Entry> old(entries_.size() * 2);
    old.swap(entries_);
    const std::size_t mask = entries_.size() - 1;
    for (const Entry& entry : old) {
        if (entry.answer == UnknownRow) continue;
        std::size_t i = entry.hash & mask;
        while (entries_[i].answer != UnknownRow) i = (i + 1) & mask;
        entries_[i] = entry;
    }
}

void DimensionFeed::lookUp(unsigned elements, std::vector<CategoryNumber>& rows) {
    forgot_ = false;
    const std::size_t records = openSource().block().rows();
    rows.resize(records * elements);
    std::size_t place = 0;
    for (std::size_t row = 0; row < records; ++row)
        for (unsigned element = 0; element < elements; ++element)
            rows[place++] = entryOf(readTexts({row, element})).answer;
}

bool DimensionFeed::ask(RowPlace place, CategoryNumber& answer) {
    const std::uint64_t hash = readTexts(place);
    answer = entryOf(hash).answer;
    if (answer != UnknownRow) return true;
    Ref<Category> category;
    bool remember = true;
    const CategoryFinder::Fate outcome = finder_.find(place, category, remember);
    if (outcome == CategoryFinder::Fate::Failed) return false;
    answer = outcome == CategoryFinder::Fate::Discarded ? DiscardedRow : categories_.numberOf(category);
    if (finder_.takeChanged()) {
        clear();
        forgot_ = true;
    }
    constexpr std::size_t MostTexts = 1u << 30;
    if (texts_.size() > MostTexts) clear();
    if (!remember) return true;
    if (++used_ * 2 > entries_.size()) grow();
    Entry& entry = entryOf(hash);
    entry = {hash, static_cast<std::uint32_t>(texts_.size()), answer};
    for (const std::string_view text : row_) {
        const auto length = static_cast<std::uint32_t>(text.size());
        texts_.append(reinterpret_cast<const char*>(&length), sizeof length).append(text);
    }
    return true;
}

}  // namespace engine
