// One table of fields for each kind of object: how a setting is called, where it stands in the settings of this library
// and in those of the engine. It reads, compares and writes. Only this library includes it.
//
//     const Fields<MeasureSettings, engine::Measure, engine::MeasureSettings> measureFields{
//         field("Label", &MeasureSettings::label, &engine::MeasureSettings::label),
//         own("Description", &MeasureSettings::description, read, write),   // stands outside the engine's settings
//     };
#pragma once

#include <cmath>
#include <concepts>
#include <functional>
#include <tuple>
#include <utility>

#include "builder/engine/model/change.h"
#include "builder/modelaccess/edit.h"
#include "builder/modelaccess/operation.h"

namespace modelaccess {

// ---- Conversions: between the engine's values and ours, and to those of callers that know names only

template <class To, class From>
void convert(To& to, const From& from) {
    if constexpr (std::is_same_v<To, From>)
        to = from;
    else if constexpr (std::is_base_of_v<LwObject, To>)
        to = handleOf<To>(from);
    else
        to = static_cast<To>(from);
}
template <class T, std::derived_from<LwObject> Handle>
void convert(engine::Ref<T>& to, const Handle& from) {
    to = recordOrNone<T>(from);
}

template <class T>
concept ByName =
    std::is_arithmetic_v<T> || std::is_enum_v<T> || std::is_same_v<T, std::string> || std::is_base_of_v<LwObject, T>;

template <ByName T>
Value valueOf(const T& value) {
    if constexpr (std::is_same_v<T, std::string> || std::is_same_v<T, bool> || std::is_same_v<T, double>)
        return value;
    else if constexpr (std::is_same_v<T, char>)
        return std::string(value == '\0' ? 0 : 1, value);
    else if constexpr (std::is_base_of_v<LwObject, T>)
        return value ? Value(LwObject(value)) : Value();
    else
        return static_cast<std::int64_t>(value);
}

// The last code of each kind. All begin with 1; 0 is none of them.
inline constexpr std::tuple LastCodes(AssociationRole::DrillThrough, AssociationType::PackageItem,
                                      CharacterType::Multibyte, ColumnOrigin::Manual, ColumnStorage::Text,
                                      Consolidate::Presorted, CurrencyTableKind::Euro, DataClass::Member,
                                      DateDetail::Day, DateFunction::Day, DateGeneration::None, DateInput::Y,
                                      DuplicatesRollup::Last, ExtraWeek::OneOrMore, Inclusion::Filtered, MakeCube::Off,
                                      MeasureStorage::Float64, MissingValue::NotAvailable, Optimize::PriorMarking,
                                      OrderDefault::AsPreferred, PartialWeek::Ignore, Rollup::CategoryCount,
                                      SourceStatus::PopulateCreate, SourceType::KelvaneQuery,
                                      TimeAggregate::RunningGroup, TimeArray::Month24, TimeRollup::Summary,
                                      Timing::AfterRollup, ViewKind::Custom);

template <class T>
bool fits(std::int64_t number) {
    if constexpr (std::is_enum_v<T>)
        return number >= 1 && number <= static_cast<std::int64_t>(std::get<T>(LastCodes));
    else if constexpr (std::is_same_v<T, bool> || std::is_floating_point_v<T>)
        return true;
    else
        return std::in_range<T>(number);
}

// False when the value is of another type, or no such code or number can be.
template <ByName T>
bool assign(T& field, const Value& value) {
    if constexpr (std::is_base_of_v<LwObject, T>) {
        const LwObject* object = std::get_if<LwObject>(&value);
        if constexpr (!std::is_same_v<T, LwObject>)
            if (object && !object->as<T>()) return false;
        field = object ? T(*object) : T();
        return object || std::holds_alternative<std::monostate>(value);
    } else if constexpr (std::is_same_v<T, std::string>) {
        const std::string* text = std::get_if<std::string>(&value);
        if (text) field = *text;
        return text;
    } else if constexpr (std::is_same_v<T, char>) {
        const std::string* text = std::get_if<std::string>(&value);
        // The first byte of a longer character would be no text.
        if (!text || (!text->empty() && static_cast<unsigned char>(text->front()) >= 0x80)) return false;
        field = text->empty() ? '\0' : text->front();
        return true;
    } else {
        const double* real = std::get_if<double>(&value);
        if constexpr (std::is_floating_point_v<T>)
            if (real) return field = *real, true;
        const bool* truth = std::get_if<bool>(&value);
        const std::int64_t* whole = std::get_if<std::int64_t>(&value);
        constexpr double MostOfReal = 1e15;  // beyond that, not every whole number is one of them
        if (real ? !(std::abs(*real) < MostOfReal) : !truth && !whole) return false;
        const std::int64_t number = truth ? *truth : whole ? *whole : static_cast<std::int64_t>(*real);
        if (!fits<T>(number)) return false;
        field = static_cast<T>(number);
        return true;
    }
}

// ---- Fields

// A field of a struct within the settings.
template <class Outer, class Inner, class T>
struct Nested {
    Inner Outer::*outer;
    T Inner::*inner;
    template <class S>
    auto& operator()(S& settings) const {
        return settings.*outer.*inner;
    }
};
template <class Outer, class Inner, class T>
constexpr Nested<Outer, Inner, T> at(Inner Outer::*outer, T Inner::*inner) {
    return {outer, inner};
}

template <class Settings, class RecordType, class Stored>
struct Field {
    using Target = engine::Ref<RecordType>;
    std::string_view name;  // none: it can't be had by name
    std::function<bool(const Settings&, const Settings&)> same{};
    std::function<void(Settings& to, const Settings& from)> copy{};
    std::function<Value(const Settings&)> get{};
    std::function<bool(Settings&, const Value&)> set{};
    std::function<Value(const std::string& name, const LwObject& near)> named{};  // for objects that go by their names
    std::function<void(Settings&, Target, const Stored&)> read{};
    // Into the engine's settings, which are stored once all fields are there; or into the record, before or after.
    std::function<Outcome(Stored&, Target, const Settings&)> store{};
    std::function<Outcome(Target, const Settings&)> writeBefore{}, writeAfter{};
};

// Makes the fields of one kind.
template <class Settings, class RecordType, class Stored>
struct FieldMaker {
    using Row = Field<Settings, RecordType, Stored>;
    using Target = typename Row::Target;

    template <class Place>
    static Row bare(std::string_view name, Place place) {
        using T = std::remove_cvref_t<std::invoke_result_t<Place, Settings&>>;
        Row row{
            .name = name,
            .same = [place](const Settings& a,
                            const Settings& b) { return std::invoke(place, a) == std::invoke(place, b); },
            .copy = [place](Settings& to, const Settings& from) { std::invoke(place, to) = std::invoke(place, from); }};
        if constexpr (ByName<T>) {
            row.get = [place](const Settings& settings) { return valueOf(T(std::invoke(place, settings))); };
            row.set = [place](Settings& settings, const Value& value) {
                return assign(std::invoke(place, settings), value);
            };
        }
        return row;
    }

    // One of the engine's settings.
    template <class Place, class StoredPlace>
    static Row field(std::string_view name, Place place, StoredPlace stored) {
        Row row = bare(name, place);
        row.read = [=](Settings& settings, Target, const Stored& from) {
            convert(std::invoke(place, settings), std::invoke(stored, from));
        };
        row.store = [=](Stored& to, Target, const Settings& settings) {
            convert(std::invoke(stored, to), std::invoke(place, settings));
            return MessageId::None;
        };
        return row;
    }

    // A password: by name it can be set, not read.
    template <class Place, class StoredPlace>
    static Row secret(std::string_view name, Place place, StoredPlace stored) {
        Row row = field(name, place, stored);
        row.set = [place](Settings& settings, const Value& value) {
            const std::string* text = std::get_if<std::string>(&value);
            if (text) std::invoke(place, settings) = ClearText(*text);
            return text != nullptr;
        };
        return row;
    }

    // What stands beside the engine's settings. `write` gives a message, or nothing when it can't fail.
    template <class Place, class Read, class Write>
    static Row own(std::string_view name, Place place, Read read, Write write) {
        Row row = bare(name, place);
        row.read = [=](Settings& settings, Target record, const Stored&) {
            std::invoke(place, settings) = read(record);
        };
        row.writeAfter = [=](Target record, const Settings& settings) {
            if constexpr (std::is_void_v<decltype(write(record, std::invoke(place, settings)))>)
                return write(record, std::invoke(place, settings)), MessageId::None;
            else
                return write(record, std::invoke(place, settings));
        };
        return row;
    }

    static Row description(std::string Settings::*place) {
        return own(
            "Description", place, [](Target record) { return engine::UniqueDescription(record->id); },
            [](Target record, const std::string& text) {
                if (engine::UniqueSetDescription(record->id, text)) engine::noteChanged(record);
            });
    }
};

}  // namespace modelaccess
