// What the store knows of a record type: its name, what it extends, and its fields. The fields are listed once, by
// RECORD at the end of the struct; the list drives the file, so that a file written before a field was added still
// opens.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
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
    std::string_view name{};
    FieldKind kind = FieldKind::Unsigned;
    std::uint32_t offset = 0;
    std::uint32_t size = 0;   // of one element
    std::uint32_t count = 1;  // elements of an array
    // What may stand there:
    std::uint64_t highest = ~std::uint64_t{0};  // of a truth value, or of an enumeration with names
    const TypeId* target = nullptr;             // the type that a reference is declared for
    // Its owner finds out itself whether it still leads to something.
    bool mayDangle = false;
    // In a list, by two references to the next and the previous member: other records' changes change it too.
    bool isPlace = false;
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

// Compilers write a value of an enumeration that has no name as a number.
template <auto Value>
constexpr bool hasName() {
    constexpr std::string_view text = __PRETTY_FUNCTION__;
    return text[text.find("Value = ") + 8] != '(';
}
template <class M>
constexpr std::uint64_t highestOf() {
    std::uint64_t highest = std::is_same_v<M, bool> ? 1 : ~std::uint64_t{0};
    if constexpr (std::is_enum_v<M>) [&]<std::size_t... I>(std::index_sequence<I...>) {
            ((hasName<static_cast<M>(I)>() ? void(highest = I) : void()), ...);
        }
    (std::make_index_sequence<128>());
    return highest;
}

template <class M>
struct FieldShape {
    static_assert(sizeof(M) <= 8 && std::is_trivially_copyable_v<M> && !std::is_pointer_v<M>);
    static Field get() {
        constexpr FieldKind kind = std::is_floating_point_v<M>                  ? FieldKind::Float
                                   : std::is_class_v<M>                         ? FieldKind::Bits
                                   : std::is_enum_v<M> || std::is_unsigned_v<M> ? FieldKind::Unsigned
                                                                                : FieldKind::Signed;
        return {.kind = kind, .size = sizeof(M), .highest = highestOf<M>()};
    }
};
template <class T>
struct FieldShape<Ref<T>> {
    static Field get() { return {.kind = FieldKind::Reference, .size = 4, .target = &typeId<T>}; }
};
template <class T>
struct FieldShape<Links<T>> {
    static Field get() {
        return {.kind = FieldKind::Reference, .size = 4, .count = 2, .target = &typeId<T>, .isPlace = true};
    }
};
template <>
struct FieldShape<Text> {
    static Field get() { return {.kind = FieldKind::Text, .size = 4}; }
};
template <>
struct FieldShape<Tag> {
    static Field get() { return {.kind = FieldKind::Tag, .size = 4}; }
};
template <class M, std::size_t N>
struct FieldShape<std::array<M, N>> {
    static Field get() {
        Field field = FieldShape<M>::get();
        field.count = N;
        return field;
    }
};

template <class T, class Owner, class M>
Field describe(const T& sample, std::string_view name, M Owner::*member) {
    const auto offset = reinterpret_cast<const char*>(&(sample.*member)) - reinterpret_cast<const char*>(&sample);
    Field field = FieldShape<M>::get();
    field.name = name;
    field.offset = static_cast<std::uint32_t>(offset);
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
    if constexpr (requires { T::DanglingFields; })
        for (Field& field : fields) field.mayDangle |= std::ranges::count(T::DanglingFields, field.name) != 0;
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
