/*
 * Keeps strings as records in the pages of the store and hands them out by number. A plain text
 * has a use count of 0 and is killed when its field gets another one; an interned text is counted
 * and can be found again through a table of hashes. Fields are changed by making or sharing the
 * new text first and giving up the old one after. The number 0 stands for the empty text, so it
 * has no record.
 */
#include <xxhash.h>

#include <cassert>
#include <cstring>

#include "platform/recordstore/storedata.h"

// Texts lie in pages like all records, in sizes of eight bytes more each; a long one has a page to itself.

namespace recordstore {
namespace {

// The low bits of the number are the slot, the rest is the page. The page is checked to exist, to
// hold texts and to have the slot live before the record is cast.
TextBody& bodyOf(Number number) {
    const Number index = number >> detail::SlotBits;
    const unsigned slot = number & (detail::SlotsPerPage - 1);
    if (index >= detail::pages.count) detail::refuse(number, "read");
    const Page& page = detail::pages.first[index];
    if (!page.isLive(slot) || page.lineage[0] != TextType) detail::refuse(number, "read");
    return *reinterpret_cast<TextBody*>(page.record(slot));
}

// Keeps the low 32 of 64 bits. Different texts can share a hash, so findTag compares the text as
// well.
std::uint32_t textHashOf(std::string_view text) {
    return static_cast<std::uint32_t>(XXH3_64bits(text.data(), text.size()));
}

}  // namespace

Number StoreData::findTag(std::string_view text) {
    const std::uint32_t hash = textHashOf(text);
    const TagEntry* found = tags.find(
        hash, [&](const TagEntry& entry) { return entry.textHash == hash && this->text(entry.number).view() == text; });
    return found ? found->number : 0;
}

void StoreData::addTag(Number number) {
    tags.insert({number, textHashOf(text(number).view())});
}

// Needs the record still readable, as the hash is computed from its text.
void StoreData::removeTag(Number number) {
    const auto same = [number](const TagEntry& entry) { return entry.number == number; };
    if (TagEntry* found = tags.find(textHashOf(text(number).view()), same)) tags.erase(found);
}

TextBody& StoreData::text(Number number) {
    return *reinterpret_cast<TextBody*>(recordOf(number));
}

Number StoreData::makeText(std::string_view text, bool interned) {
    if (text.size() > 0x7FFFFFFF) throw std::bad_alloc();
    // Rounds up to a multiple of eight: a sum of 21 becomes 24, and 24 stays 24.
    const auto size = static_cast<std::uint32_t>((sizeof(TextBody) + text.size() + 7) & ~std::size_t{7});
    const Number number = allocate(TextType, size, size > LongText ? 1 : detail::SlotsPerPage);
    TextBody& body = this->text(number);
    body.uses = interned ? 1 : 0;
    body.length = static_cast<std::uint32_t>(text.size());
    std::memcpy(body.text(), text.data(), text.size());
    // Only after the copy, since addTag hashes the stored bytes.
    if (interned) addTag(number);
    return number;
}

std::string_view Text::view() const {
    return number == 0 ? std::string_view() : bodyOf(number).view();
}
std::string_view Tag::view() const {
    return number == 0 ? std::string_view() : bodyOf(number).view();
}

void setText(Text& field, std::string_view text) {
    if (field.view() == text) return;
    StoreData& store = StoreData::current();
    // The new one first: `text` may be a part of the old one.
    const Number made = text.empty() ? 0 : store.makeText(text, false);
    if (field) store.kill(field.number);
    field.number = made;
}

void setTag(Tag& field, std::string_view text) {
    if (field.view() == text) return;
    const Tag old = field;
    // Interned before the old tag is released, as `text` may lie in the old one's record.
    field = internTag(text);
    releaseTag(old);
}

void setTag(Tag& field, Tag tag) {
    const Tag old = field;
    // Shared before the release: with the same tag on both sides and one use, the count goes 1, 2,
    // 1 instead of the record being killed.
    field = shareTag(tag);
    releaseTag(old);
}

Tag findTag(std::string_view text) {
    return Tag{StoreData::current().findTag(text)};
}

Tag internTag(std::string_view text) {
    if (text.empty()) return {};
    if (const Tag known = findTag(text)) return shareTag(known);
    return Tag{StoreData::current().makeText(text, true)};
}

Tag shareTag(Tag tag) {
    if (tag) {
        TextBody& body = bodyOf(tag.number);
        detail::prepareEdit(tag.number);
        ++body.uses;
    }
    return tag;
}

void releaseTag(Tag tag) {
    if (!tag) return;
    TextBody& body = bodyOf(tag.number);
    assert(body.uses > 0);
    // The last use leaves the count at 1, as revive takes a count of 0 for a plain text and would
    // not enter the tag again.
    if (body.uses <= 1) return StoreData::current().kill(tag.number);
    detail::prepareEdit(tag.number);
    --body.uses;
}

std::uint32_t tagUses(Tag tag) {
    return tag ? bodyOf(tag.number).uses : 0;
}

}  // namespace recordstore
