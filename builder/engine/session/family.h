// How a family of objects takes part in the engine. The core knows no family: it walks these rows, and an empty entry
// is the answer for all other objects, or nothing to do. So the engine links and runs with any of the families missing.
#pragma once

#include <functional>
#include <list>
#include <string>
#include <string_view>
#include <vector>

#include "builder/engine/session/session.h"

namespace engine {

struct Association;

struct Family {
    std::vector<ObjectType> types{};

    // What can be done with any object by its type.
    std::function<Ref<Object>(Ref<Object> object, Ref<Object> previous)> nextParent{};
    std::function<std::string(Ref<Object> object)> name{};
    std::function<void(Ref<Object> object, std::string_view name)> setName{};
    std::function<Outcome(Ref<Object> owner, Ref<Object> object, std::string_view name)> checkName{};
    std::function<void(Ref<Object> owner, Ref<Association> association)> removeAssociation{};
    std::function<Outcome(Ref<Object> owner)> checkSource{};  // after its associations changed
    std::function<void(Ref<Object> owner, Ref<Association> association)> associationChanged{};

    // What happens to dimensions, levels, views and measures, for the families that refer to them.
    std::function<void(Ref<Object> object)> objectLeaves{};         // it is about to be deleted
    std::function<Outcome(Ref<Object> dimension)> levelsChanged{};  // or the columns that feed them

    // Steps in the life of session and model, lower orders first.
    int order = 0;
    std::function<Outcome()> start{};
    std::function<void()> preferencesChanged{};
    std::function<Outcome()> afterLoad{};
    std::function<void()> modelClosed{};
    std::function<void()> afterBackOut{};
    std::function<void()> clearRunTimeFields{};
    std::function<Outcome()> finishUserAction{};
    std::function<void()> stop{};
};

// Registers a row while the library loads: `const FamilyRow dimensions{{.types = {ObjectType::Dimension}, ...}};`
class FamilyRow {
  public:
    FamilyRow(Family family);
};

const std::list<Family>& families();
// The row of an object's family; an empty one when its family isn't there.
const Family& familyOf(Ref<Object> object);

void tellLeaves(Ref<Object> object);
Outcome tellLevelsChanged(Ref<Object> dimension);

// A file format of models beside the store's own, by its extension.
struct ModelFormat {
    std::string_view extension;                              // ".mdl"
    std::function<Outcome(const std::string& path)> read{};  // into the model that is open
    std::function<Outcome(const std::string& path)> write{};
};
class ModelFormatRow {
  public:
    ModelFormatRow(ModelFormat format);
};
// Without regard to case; null when there is none.
const ModelFormat* modelFormat(std::string_view extension);

}  // namespace engine
