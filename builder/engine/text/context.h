// What a statement of a text model can leave out because an earlier one gave it.
#pragma once

#include <string>

#include "builder/engine/model/application.h"
#include "builder/engine/model/association.h"
#include "builder/engine/session/session.h"

namespace engine {

struct TextContext {
    Ref<Dimension> dimension{};
    Ref<Category> root{};  // also of a sub-dimension
    Ref<Category> drillPath{};
    Ref<Level> level{};        // the last one of the drill path
    Ref<Category> category{};  // the last one, with its place in the tree
    Ref<PackageSource> package{};
    Ref<Query> query{};
    ObjectId definition = 0;  // whose category sets come first; the host may know it before the engine does
    Ref<CubeGroup> cubeGroup{};
    Ref<CubeDefinition> cube{};
    std::string version{};  // of the program that wrote the model

    // After a deletion, which may have taken any of them.
    void forget() { *this = {.version = version}; }
};

// How a statement names an object: by its id, by its name, or by both; or not at all.
struct Reference {
    ObjectId id = 0;
    std::string name{};
    Ref<Object> object{};  // when it is known

    Reference() = default;
    template <class T>
    Reference(Ref<T> known) : object(known) {}
    explicit operator bool() const { return id != 0 || !name.empty() || object; }
};

// Drill paths are categories, too, but are looked up on their own.
enum class Target : std::uint8_t {
    Association,
    CalculationDefinition,
    Category,
    CategorySet,
    Column,
    Cube,
    CubeGroup,
    Currency,
    CurrencyTable,
    Dimension,
    DrillPath,
    Filter,
    Level,
    Measure,
    PackageSource,
    Query,
    Shared,  // what a level can share: a category or a level
    SignOn,
    UserClass,
    View,
};
// The set that the host knows by this name in a calculation definition: it may hold definitions that are being edited.
ObjectId CallGetILCategorySet(ObjectId definition, std::string_view name);

// By its id, else by its name: exactly as written, in the context or, where that names nothing, in the whole model.
// Null when there is none. `wrongType`: the id belongs to another kind of object.
Ref<Object> findReference(const Reference& reference, Target target, const TextContext& context, bool& wrongType);

}  // namespace engine
