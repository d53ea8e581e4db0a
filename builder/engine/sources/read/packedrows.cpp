#include "builder/engine/sources/read/packedrows.h"

#include <array>
#include <charconv>
#include <cstring>
#include <limits>

namespace engine {
namespace {

struct Head {
    std::uint32_t next = 0;
    std::uint16_t fields = 0, descriptors = 0;
};
struct Descriptor {
    std::uint16_t offset = 0, length = 0, marks = 0;
};
constexpr std::uint16_t Trimmed = 1, OpenQuote = 2;
constexpr std::size_t Alignment = 4, Limit = std::numeric_limits<std::uint16_t>::max();

template <class T>
void put(std::vector<char>& bytes, std::size_t at, const T& value) {
    std::memcpy(bytes.data() + at, &value, sizeof value);
}

bool isText(FieldKind kind) {
    return kind == FieldKind::Text || kind == FieldKind::Decimal;
}

std::string_view textOf(const Field& field, std::array<char, 32>& buffer) {
    if (isText(field.kind)) return field.view();
    const auto written = field.kind == FieldKind::Real ? std::to_chars(buffer.begin(), buffer.end(), field.real)
                                                       : std::to_chars(buffer.begin(), buffer.end(), field.integer);
    return {buffer.data(), written.ptr};
}

bool fieldFrom(std::string_view text, FieldKind kind, Field& field) {
    field = Field::of(text, kind);
    if (isText(kind)) return true;
    const auto [stop, failure] = kind == FieldKind::Real ? std::from_chars(text.begin(), text.end(), field.real)
                                                         : std::from_chars(text.begin(), text.end(), field.integer);
    if (failure == std::errc{} && stop == text.end()) return true;
    field = Field::of(text, FieldKind::Decimal);  // what a column of whole numbers or intervals has that is none
    return kind == FieldKind::Integer || kind == FieldKind::Interval;
}

}  // namespace

bool packRows(const RowBlock& block, std::vector<char>& bytes) {
    bytes.clear();
    std::array<char, 32> buffer;
    for (std::size_t row = 0; row < block.rows(); ++row) {
        const std::size_t fields = block.fields(row), start = bytes.size();
        if (fields > Limit) return false;
        const std::size_t texts = start + sizeof(Head) + fields * sizeof(Descriptor);
        bytes.resize(texts);
        for (std::size_t slot = 0; slot < fields; ++slot) {
            const Field& field = block.field(row, slot);
            if (field.kind == FieldKind::Missing) {
                put(bytes, start + sizeof(Head) + slot * sizeof(Descriptor), Descriptor{});
                continue;
            }
            const std::string_view text = textOf(field, buffer);
            const std::size_t offset = bytes.size() - texts;
            if (offset > Limit || text.size() >= Limit) return false;
            put(bytes, start + sizeof(Head) + slot * sizeof(Descriptor),
                Descriptor{
                    static_cast<std::uint16_t>(offset), static_cast<std::uint16_t>(text.size() + 1),
                    static_cast<std::uint16_t>((field.trimmed ? Trimmed : 0) | (field.openQuote ? OpenQuote : 0))});
            bytes.insert(bytes.end(), text.begin(), text.end());
            bytes.push_back('\0');
        }
        bytes.resize((bytes.size() + Alignment - 1) / Alignment * Alignment);
        const auto count = static_cast<std::uint16_t>(fields);
        put(bytes, start, Head{static_cast<std::uint32_t>(bytes.size() - start), count, count});
    }
    bytes.resize(bytes.size() + sizeof(std::uint32_t));  // the end of the chain
    return true;
}

bool unpackRows(std::span<const char> bytes, std::span<const FieldKind> kinds, RowBlock& block) {
    block.clear();
    for (std::size_t start = 0;;) {
        Head head;
        if (bytes.size() - start < sizeof head.next) return false;
        std::memcpy(&head.next, &bytes[start], sizeof head.next);
        if (head.next == 0) return true;
        if (head.next > bytes.size() - start || head.next < sizeof head) return false;
        std::memcpy(&head, &bytes[start], sizeof head);
        const std::span<const char> row = bytes.subspan(start, head.next);
        const std::size_t texts = sizeof head + head.descriptors * sizeof(Descriptor);
        if (head.fields > head.descriptors || texts > row.size()) return false;
        Field* const fields = block.room(head.fields);
        for (std::size_t slot = 0; slot < head.fields; ++slot) {
            Descriptor descriptor;
            std::memcpy(&descriptor, &row[sizeof head + slot * sizeof descriptor], sizeof descriptor);
            fields[slot] = NoField;
            if (descriptor.length == 0) continue;
            if (texts + descriptor.offset + descriptor.length > row.size()) return false;
            const std::string_view text(row.data() + texts + descriptor.offset, descriptor.length - 1u);
            if (!fieldFrom(text, slot < kinds.size() ? kinds[slot] : FieldKind::Text, fields[slot])) return false;
            fields[slot].trimmed = descriptor.marks & Trimmed;
            fields[slot].openQuote = descriptor.marks & OpenQuote;
            block.openQuotes += fields[slot].openQuote;
        }
        block.endRow(head.fields);
        start += head.next;
    }
}

}  // namespace engine
