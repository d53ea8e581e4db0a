// How Edit copies work, for every kind alike. A kind says in EditedKind what is its own; then one line makes its
// copies:
//
//     template <>
//     struct EditedKind<LwMeasure> : StoredWith<engine::measureSettings, engine::MeasureOk> {
//         static const Fields<MeasureSettings> fields;
//     };
//     template class Edit<LwMeasure>;
//
// A new object gets all of its settings; with `static constexpr bool keepsDefaults = true` only those that were chosen,
// and keeps what the engine gave it in all others.
//
// Only this library includes it.
#pragma once

#include "builder/modelaccess/fields.h"

namespace modelaccess {

template <class T>
struct EditedKind;

template <class RecordType, class StoredType, Touches touched>
struct KindBase {
    using Record = RecordType;
    using Stored = StoredType;
    template <class Settings>
    using Fields = std::vector<Field<Settings, Record, Stored>>;
    static constexpr Touches touches = touched;
};

// For what the engine reads and stores as one struct; `ok` verifies it, too.
template <auto read, auto ok, Touches touched = Touches::Others>
struct StoredWith;
template <class RecordType, class StoredType, StoredType (*read)(engine::Ref<RecordType>), auto ok, Touches touched>
struct StoredWith<read, ok, touched> : KindBase<RecordType, StoredType, touched> {
    static StoredType stored(engine::Ref<RecordType> record) { return read(record); }
    static Outcome store(engine::Ref<RecordType> record, const StoredType& settings) { return ok(record, settings); }
};

// For what has a function of the engine for each field.
struct NoSettings {};
template <class RecordType, Touches touched = Touches::Others>
struct StoredOneByOne : KindBase<RecordType, NoSettings, touched> {
    static NoSettings stored(engine::Ref<RecordType>) { return {}; }
    static Outcome store(engine::Ref<RecordType>, const NoSettings&) { return MessageId::None; }
};

struct EditState {
    // Makes an object that isn't in the model yet, with its settings in view; null: the defaults.
    std::function<engine::Ref<engine::Object>(const void* settings)> make;
    LwObject near;  // what it will lie below or before; names belong to its dimension
    Answers answers;

    // An edit copy of an object that enters the model at its first update(). `make` may take the settings; it gives
    // null with the session's error.
    template <class T, class Make>
    static Edit<T> begin(Make make, typename T::Settings settings = {}, const LwObject& near = {}) {
        using Settings = typename T::Settings;
        Edit<T> edit;
        edit.original_ = edit.settings_ = std::move(settings);
        edit.state_->near = near;
        edit.state_->make = [make](const void* chosen) -> engine::Ref<engine::Object> {
            if constexpr (std::is_invocable_v<Make, const Settings&>)
                return make(chosen ? *static_cast<const Settings*>(chosen) : Settings());
            else
                return make();
        };
        return edit;
    }
};

template <class T>
concept KeepsDefaults = requires {
    EditedKind<T>::keepsDefaults;
};

// Lets a change be tried with the user's answers kept, or made with those that he gave before.
class WithAnswers {
  public:
    WithAnswers(Answers& answers, bool keep) : before_(std::exchange(access().answers, &answers)) {
        if (keep) answers.given.clear();
        answers.keep = keep;
    }
    ~WithAnswers() { access().answers = before_; }
    WithAnswers(const WithAnswers&) = delete;
    WithAnswers& operator=(const WithAnswers&) = delete;

  private:
    Answers* before_;
};

template <class T>
typename T::Settings readSettings(const T& object) {
    using Kind = EditedKind<T>;
    const auto record = recordOf<typename Kind::Record>(object);
    const auto stored = Kind::stored(record);
    typename T::Settings settings;
    for (const auto& field : Kind::fields) field.read(settings, record, stored);
    return settings;
}

// Puts the fields that differ onto the object, or all of them.
template <class T>
Outcome writeSettings(engine::Ref<typename EditedKind<T>::Record> record, bool all, const typename T::Settings& before,
                      const typename T::Settings& after) {
    using Kind = EditedKind<T>;
    const auto differs = [&](const auto& field) { return all || !field.same(before, after); };
    const auto write = [&](auto step) {
        Outcome error = MessageId::None;
        for (const auto& field : Kind::fields)
            if (error == MessageId::None && field.*step && differs(field)) error = (field.*step)(record, after);
        return error;
    };
    using Row = std::remove_cvref_t<decltype(Kind::fields.front())>;
    TRY(write(&Row::writeBefore));
    auto stored = Kind::stored(record);
    bool stores = false;
    for (const auto& field : Kind::fields) {
        if (!field.store || !differs(field)) continue;
        TRY(field.store(stored, record, after));
        stores = true;
    }
    if (stores) TRY(Kind::store(record, stored));
    return write(&Row::writeAfter);
}

template <class T>
Edit<T>::Edit() : state_(std::make_shared<EditState>()) {}

template <class T>
Edit<T>::Edit(const T& object) : Edit() {
    original_ = settings_ = readSettings(object);
    object_ = object;
}

template <class T>
LwObject Edit<T>::place() const {
    return object_ ? LwObject(object_) : state_->near;
}

template <class T>
bool Edit<T>::isChanged() const {
    for (const auto& field : EditedKind<T>::fields)
        if (!field.same(original_, settings_)) return true;
    return !object_;
}

template <class T>
Outcome Edit<T>::write(T& made) const {
    using Record = typename EditedKind<T>::Record;
    const engine::Ref<Record> record =
        object_ ? recordOf<Record>(object_) : engine::as<Record>(state_->make(&settings_));
    if (!record) return engine::session().error;
    const bool all = !object_ && !KeepsDefaults<T>;
    const Outcome error = writeSettings<T>(record, all, object_ ? original_ : Settings(), settings_);
    made = handleOf<T>(record);
    return error;
}

template <class T>
void Edit<T>::verify() {
    const WithAnswers answers(state_->answers, true);
    if (!isChanged()) return static_cast<void>(Record::of(object_));
    T made;
    tryOut([&] { return write(made); }, EditedKind<T>::touches);
}

template <class T>
T Edit<T>::update() {
    if (!isChanged()) return Record::of(object_), object_;
    T made;
    {
        const WithAnswers answers(state_->answers, false);
        operate([&] { return write(made); }, EditedKind<T>::touches);
    }
    state_->answers = {};
    object_ = made;
    reset();
    return object_;
}

template <class T>
void Edit<T>::reset() {
    if (object_) original_ = readSettings(object_);
    settings_ = original_;
}

template <class T>
void Edit<T>::refresh() {
    if (!object_) return;
    const typename T::Settings now = readSettings(object_);
    typename T::Settings merged = now;
    for (const auto& field : EditedKind<T>::fields)
        if (field.copy && !field.same(original_, settings_)) field.copy(merged, settings_);
    original_ = now;
    settings_ = std::move(merged);
}

// ---- By name

template <class T>
const auto& fieldNamed(std::string_view name) {
    for (const auto& field : EditedKind<T>::fields)
        if (!name.empty() && field.name == name) return field;
    raise(MessageId::OperationNotAllowed);
}

template <class T>
Value Edit<T>::get(std::string_view name) const {
    const auto& field = fieldNamed<T>(name);
    if (!field.get) raise(MessageId::OperationNotAllowed);
    return field.get(settings_);
}

template <class T>
void Edit<T>::set(std::string_view name, const Value& value) {
    const auto& field = fieldNamed<T>(name);
    const std::string* text = std::get_if<std::string>(&value);
    const Value meant = text && field.named ? field.named(*text, place()) : value;
    if (!field.set || !field.set(settings_, meant)) raise(MessageId::OperationNotAllowed);
}

template <class T>
std::vector<std::string_view> Edit<T>::names() {
    std::vector<std::string_view> names;
    for (const auto& field : EditedKind<T>::fields)
        if (!field.name.empty()) names.push_back(field.name);
    return names;
}

template <class T>
std::optional<Value> Edit<T>::example(std::string_view name) {
    const auto& field = fieldNamed<T>(name);
    if (!field.get) return {};
    return field.get(typename T::Settings());
}

}  // namespace modelaccess
