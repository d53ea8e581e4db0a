// What the store knows of a record type: its name, what it extends, and its fields. The fields are listed once, by
// RECORD at the end of the struct; the list drives the file, so that a file written before a field was added still
// opens.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

namespace recordstore {

using TypeId = std::uint16_t;

template <class T>
struct Ref;
template <class T>
struct Links;
struct Text;
struct Tag;

enum class FieldKind : std::uint8_t { Signed, Unsigned, Float, Bits, Reference, Text, Tag };

struct Field {
    std::string_view name;
    FieldKind kind = FieldKind::Unsigned;
    std::uint32_t offset = 0;
    std::uint32_t size = 0;   // of one element
    std::uint32_t count = 1;  // elements of an array
    bool isPlace = false;     // in a list: other records' changes change it too
};

struct RecordType {
    TypeId id = 0;
    TypeId base = 0;
    std::string name;
    std::uint32_t size = 0;
    std::vector<Field> fields;                   // with those of the base
    std::vector<std::string_view> formerFields;  // that older files may have
};

namespace detail {

// The type ids from the root of a record's family down to the record itself: a reference to a base is checked by one
// comparison, whatever the record is.
inline constexpr unsigned MaxDepth = 4;
using Lineage = std::array<TypeId, MaxDepth>;

// Set by registerType. Until then it is no page's.
inline constexpr TypeId NotRegistered = 0xFFFF;
template <class T>
inline TypeId typeId = NotRegistered;

struct NoBase {};

template <class T>
constexpr unsigned depth() {
    if constexpr (std::is_same_v<typename T::Base, NoBase>)
        return 0;
    else
        return 1 + depth<typename T::Base>();
}

template <class M>
struct FieldShape {
    static constexpr FieldKind kind = std::is_floating_point_v<M>                  ? FieldKind::Float
                                      : std::is_class_v<M>                         ? FieldKind::Bits
                                      : std::is_enum_v<M> || std::is_unsigned_v<M> ? FieldKind::Unsigned
                                                                                   : FieldKind::Signed;
    static constexpr std::uint32_t size = sizeof(M), count = 1;
    static_assert(sizeof(M) <= 8 && std::is_trivially_copyable_v<M> && !std::is_pointer_v<M>);
};
template <class T>
struct FieldShape<Ref<T>> {
    static constexpr FieldKind kind = FieldKind::Reference;
    static constexpr std::uint32_t size = 4, count = 1;
};
template <class T>
struct FieldShape<Links<T>> {
    static constexpr FieldKind kind = FieldKind::Reference;
    static constexpr std::uint32_t size = 4, count = 2;
    static constexpr bool isPlace = true;
};
template <>
struct FieldShape<Text> {
    static constexpr FieldKind kind = FieldKind::Text;
    static constexpr std::uint32_t size = 4, count = 1;
};
template <>
struct FieldShape<Tag> {
    static constexpr FieldKind kind = FieldKind::Tag;
    static constexpr std::uint32_t size = 4, count = 1;
};
template <class M, std::size_t N>
struct FieldShape<std::array<M, N>> {
    static constexpr FieldKind kind = FieldShape<M>::kind;
    static constexpr std::uint32_t size = FieldShape<M>::size, count = N;
};

template <class T, class Owner, class M>
Field describe(const T& sample, std::string_view name, M Owner::*member) {
    const auto offset = reinterpret_cast<const char*>(&(sample.*member)) - reinterpret_cast<const char*>(&sample);
    using Shape = FieldShape<M>;
    Field field{name, Shape::kind, static_cast<std::uint32_t>(offset), Shape::size, Shape::count};
    if constexpr (requires { Shape::isPlace; }) field.isPlace = true;
    return field;
}

TypeId addType(std::string_view name, TypeId base, std::uint32_t size, std::vector<Field> fields,
               std::vector<std::string_view> formerFields);

}  // namespace detail

// The registered type of this number; null when there is none.
const RecordType* recordType(TypeId id);

// Makes a type known, and first what it extends. Each type once, before a store is opened whose file has such records;
// doing it again changes nothing.
template <class T>
TypeId registerType() {
    static_assert(std::is_same_v<typename T::Self, T>, "this struct has no RECORD of its own");
    static_assert(std::is_trivially_copyable_v<T> && alignof(T) <= 8);
    if (detail::typeId<T> != detail::NotRegistered) return detail::typeId<T>;
    TypeId base = 0;
    const T sample{};
    std::vector<Field> fields;
    if constexpr (!std::is_same_v<typename T::Base, detail::NoBase>) {
        base = registerType<typename T::Base>();
        fields = recordType(base)->fields;
    }
    T::listFields(sample, fields);
    std::vector<std::string_view> former;
    if constexpr (requires { T::FormerFields; }) former.assign(std::begin(T::FormerFields), std::end(T::FormerFields));
    return detail::typeId<T> = detail::addType(T::recordName(), base, sizeof(T), std::move(fields), std::move(former));
}

}  // namespace recordstore

// RECORD(Type, Base, field...) stands last in the struct; ROOT_RECORD(Type, field...) in one that extends no other.
#define RECORDSTORE_PARENS ()
#define RECORDSTORE_EXPAND(...) RECORDSTORE_EXPAND3(RECORDSTORE_EXPAND3(RECORDSTORE_EXPAND3(__VA_ARGS__)))
#define RECORDSTORE_EXPAND3(...) RECORDSTORE_EXPAND2(RECORDSTORE_EXPAND2(RECORDSTORE_EXPAND2(__VA_ARGS__)))
#define RECORDSTORE_EXPAND2(...) RECORDSTORE_EXPAND1(RECORDSTORE_EXPAND1(RECORDSTORE_EXPAND1(__VA_ARGS__)))
#define RECORDSTORE_EXPAND1(...) RECORDSTORE_EXPAND0(RECORDSTORE_EXPAND0(RECORDSTORE_EXPAND0(__VA_ARGS__)))
#define RECORDSTORE_EXPAND0(...) __VA_ARGS__
#define RECORDSTORE_EACH(Type, field, ...)                                           \
    fields.push_back(::recordstore::detail::describe(sample, #field, &Type::field)); \
    __VA_OPT__(RECORDSTORE_AGAIN RECORDSTORE_PARENS(Type, __VA_ARGS__))
#define RECORDSTORE_AGAIN() RECORDSTORE_EACH

#define RECORD(Type, BaseType, ...)                                                      \
    using Self = Type;                                                                   \
    using Base = BaseType;                                                               \
    static constexpr std::string_view recordName() {                                     \
        return #Type;                                                                    \
    }                                                                                    \
    static void listFields([[maybe_unused]] const Type& sample,                          \
                           [[maybe_unused]] std::vector<::recordstore::Field>& fields) { \
        __VA_OPT__(RECORDSTORE_EXPAND(RECORDSTORE_EACH(Type, __VA_ARGS__)))              \
    }
#define ROOT_RECORD(Type, ...) RECORD(Type, ::recordstore::detail::NoBase __VA_OPT__(, ) __VA_ARGS__)
