/*
 * Packs the description of a column into one run of bytes and unpacks it again. Packing fills a
 * head of numbers and appends the texts; unpacking copies the head out, cuts the texts off one by
 * one, and gives nothing when a text has no end or a code is out of range. Both sides rely on the
 * numbering of Word and on the name coming before the label, so they can only change together.
 */
#include "builder/engine/sources/read/columnlist.h"

#include <array>
#include <cstring>

namespace engine {
namespace {

enum Word {
    Count,
    Type = 2,
    Size,
    Scale,
    Nullable,
    Storage = 7,
    Class,
    InputScale,
    Offset,
    HasName = 14,
    HasLabel,
    Words = 19,
};
using Head = std::array<std::int32_t, Words>;

}  // namespace

std::string packDescription(const FieldDescription& field, std::size_t count) {
    Head head{};
    head[Count] = static_cast<std::int32_t>(count);
    head[Type] = static_cast<std::int32_t>(field.sqlType);
    head[Size] = static_cast<std::int32_t>(field.width);
    head[Scale] = static_cast<std::int32_t>(field.scale);
    head[Nullable] = field.nullable;
    head[Storage] = static_cast<std::int32_t>(field.storage);
    head[Class] = static_cast<std::int32_t>(field.dataClass);
    head[InputScale] = field.inputScale;
    head[Offset] = static_cast<std::int32_t>(field.offset);
    head[HasName] = !field.name.empty();
    head[HasLabel] = !field.label.empty();
    std::string bytes(reinterpret_cast<const char*>(head.data()), sizeof head);
    // c_str() ends at the first zero, so a text brings none of its own that unpacking would take
    // for its end. The name ID without a label makes 76 + 3 = 79 bytes.
    for (const std::string* text : {&field.name, &field.label})
        if (!text->empty()) bytes.append(text->c_str()).push_back('\0');
    return bytes;
}

std::optional<FieldDescription> unpackDescription(const std::vector<char>& bytes) {
    Head head;
    // Must come before the copy, and before the subtraction below, which would wrap around for
    // fewer than 76 bytes.
    if (bytes.size() < sizeof head) return {};
    std::memcpy(head.data(), bytes.data(), sizeof head);
    FieldDescription field;
    std::string_view texts(bytes.data() + sizeof head, bytes.size() - sizeof head);
    for (const auto& [word, text] : {std::pair(HasName, &field.name), std::pair(HasLabel, &field.label)}) {
        if (!head[word]) continue;
        const std::size_t end = texts.find('\0');
        if (end == texts.npos) return {};
        *text = texts.substr(0, end);
        texts.remove_prefix(end + 1);
    }
    // The bytes come from another process, so a code is compared with the last value of its
    // enumeration before it is cast to it.
    const auto isCode = [&head](Word word, auto last) {
        return head[word] >= 0 && head[word] <= static_cast<std::int32_t>(last);
    };
    if (!isCode(Type, SqlType::Interval) || !isCode(Storage, ColumnStorage::Text) || !isCode(Class, DataClass::Member))
        return {};
    field.sqlType = static_cast<SqlType>(head[Type]);
    field.width = static_cast<std::uint32_t>(head[Size]);
    field.scale = static_cast<unsigned>(head[Scale]);
    field.nullable = head[Nullable] != 0;
    field.storage = static_cast<ColumnStorage>(head[Storage]);
    field.dataClass = static_cast<DataClass>(head[Class]);
    field.inputScale = head[InputScale];
    field.offset = static_cast<std::uint32_t>(head[Offset]);
    return field;
}

}  // namespace engine
