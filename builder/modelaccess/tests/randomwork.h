// Random things to do with a model that has everything.
#pragma once

#include <random>

#include "builder/modelaccess/allocation.h"
#include "builder/modelaccess/tests/checks.h"

namespace modelaccess {

// Every choice comes from one seeded generator, so a seed that fails can be run again on the same
// kind of model. Objects are picked without regard to whether the work suits them: empty, equal or
// unfitting ones are for the model to refuse.
class RandomWork {
  public:
    RandomWork(const TestModel& test, unsigned seed) : model_(test.model), random_(seed) {}

    // Picks a thing to do and something to do it with. Throws what the model refuses.
    std::string step() {
        using Work = void (RandomWork::*)();
        // Each entry is equally likely. A new one needs only its line here, but it changes the
        // course of work for every seed.
        static constexpr std::pair<const char*, Work> Works[] = {
            {"rename", &RandomWork::rename},        {"describe", &RandomWork::describe},
            {"remove", &RandomWork::remove},        {"move", &RandomWork::move},
            {"new level", &RandomWork::newLevel},   {"new category", &RandomWork::newCategory},
            {"connect", &RandomWork::connect},      {"status", &RandomWork::status},
            {"level", &RandomWork::level},          {"category", &RandomWork::category},
            {"drill path", &RandomWork::drillPath}, {"dimension", &RandomWork::dimension},
            {"allocate", &RandomWork::allocate},    {"measure", &RandomWork::measure},
        };
        const auto& [name, work] = Works[number(std::size(Works))];
        // Set before the work starts, because after an exception there is no return value and a
        // test still wants to name the step.
        doing = name;
        (this->*work)();
        return name;
    }
    // The work begun last, whether it succeeded or not.
    std::string doing;

  private:
    // From 0 to below - 1. The argument must not be 0, as that would divide by zero.
    unsigned number(std::size_t below) { return static_cast<unsigned>(random_() % below); }
    bool chance() { return number(2) == 0; }
    // Just 30 different words, so that names meet again and again, with letters outside ASCII in
    // each.
    std::string word() { return "Größe " + std::to_string(number(30)); }
    // An empty list gives an empty object and draws no random number. Callers hand the empty
    // object on unchecked.
    template <class T>
    T any(const ObjectList<T>& list) {
        const std::size_t count = list.count();
        return count == 0 ? T() : list[number(count)];
    }
    LwDimension anyDimension() { return any(model_.dimensions()); }
    // Goes by way of a level, so a dimension without levels gives an empty category.
    LwCategory anyCategory(const LwDimension& dimension) {
        const LwLevel level = any(dimension.levels());
        return level ? any(level.categories()) : LwCategory();
    }
    LwObject anything() {
        const LwDimension dimension = anyDimension();
        // All fourteen are drawn before one is taken. The kind is therefore picked evenly, however
        // many objects of it there are, and a kind without objects gives an empty one.
        const LwObject choices[] = {dimension,
                                    any(dimension.levels()),
                                    any(dimension.drillDowns()),
                                    any(dimension.views()),
                                    any(dimension.specials()),
                                    any(dimension.calculations()),
                                    anyCategory(dimension),
                                    any(model_.measures()),
                                    any(model_.cubes()),
                                    any(model_.sources()),
                                    any(any(model_.sources()).columns()),
                                    any(model_.userClasses()),
                                    any(model_.signOns()),
                                    any(model_.currencies())};
        return choices[number(std::size(choices))];
    }

    void rename() { anything().rename(word()); }
    void describe() { anything().describe(word()); }
    void remove() {
        // Three times out of four nothing is removed, and the step still counts as done. With one
        // entry in fourteen, about one step in 56 removes something, so the model doesn't soon run
        // out of objects.
        if (number(4) == 0) anything().remove();
    }
    // A place from 0 to 4, whatever the length of the list.
    void move() { anything().moveTo(number(5)); }
    void newLevel() {
        const LwDimension dimension = anyDimension();
        const LwLevel beside = any(dimension.levels());
        Edit<LwLevel> edit = chance() ? beside.newLevelAfter() : beside.newLevelBefore();
        edit->name = word();
        edit->unique = chance();
        edit.update();
    }
    void newCategory() {
        const LwDimension dimension = anyDimension();
        Edit<LwCategory> edit = chance() ? anyCategory(dimension).newCategory() : dimension.newSpecial();
        edit->code = word();
        edit->shortName = word();
        edit.update();
    }
    void connect() {
        const LwDimension dimension = anyDimension();
        // Both come from the same dimension, but they may be the same category, or one may lie
        // below the other.
        const LwCategory one = anyCategory(dimension), other = anyCategory(dimension);
        chance() ? one.connect(other) : one.moveBelow(other);
    }
    void status() {
        const LwDimension dimension = anyDimension();
        any(dimension.views()).setStatus(anyCategory(dimension), static_cast<ViewStatus>(number(8)));
    }
    void level() {
        Edit<LwLevel> edit(any(anyDimension().levels()));
        // From 1 to 5; the value 0 is left out, here and for categories.
        edit->inclusion = static_cast<Inclusion>(1 + number(5));
        edit->unique = chance();
        for (LevelOrder& order : edit->orders) order.descending = chance();
        // The test for emptiness comes first, since pop_back needs an element.
        if (!edit->associations.empty() && chance()) edit->associations.pop_back();
        edit.update();
    }
    void category() {
        const LwDimension dimension = anyDimension();
        Edit<LwCategory> edit(anyCategory(dimension));
        edit->inclusion = static_cast<Inclusion>(1 + number(5));
        edit->orphanage = chance();
        edit->hideValue = chance();
        edit->partition = static_cast<std::uint16_t>(number(3));
        // The category may be told to share with itself.
        edit->shares = chance() ? anyCategory(dimension) : LwCategory();
        edit.update();
    }
    void drillPath() {
        const LwDimension dimension = anyDimension();
        Edit<LwDrillDown> edit = chance() ? dimension.newDrillDown() : Edit<LwDrillDown>(any(dimension.drillDowns()));
        // An edit without an object is that of a new path, and only such a path gets a level to
        // join. Existing ones keep theirs.
        if (!edit.object()) edit->joinLevel = any(dimension.levels());
        edit->shortName = word();
        // Makes a path primary or leaves it so, but never takes this from it.
        edit->primary = edit->primary || chance();
        edit.update();
    }
    void dimension() {
        Edit<LwDimension> edit(anyDimension());
        edit->time = chance();
        // Named whether or not this dimension has such a category.
        edit->defaultCategory = chance() ? "Notebooks" : "";
        edit.update();
    }
    void allocate() {
        const LwDimension dimension = anyDimension();
        // The conversion gives both branches a common type, as a dimension and a level have none
        // otherwise.
        setAllocation(chance() ? LwObject(dimension) : any(dimension.levels()),
                      {any(model_.measures()), static_cast<AllocationType>(1 + number(4)), any(model_.measures())});
    }
    void measure() {
        Edit<LwMeasure> edit(any(model_.measures()));
        edit->folder = chance();
        // May draw the measure itself or one below it, which would close a circle.
        edit->parent = chance() ? any(model_.measures()) : LwMeasure();
        // Refers to a measure by its name, which an earlier step may have changed, and which may
        // be that of the measure being edited.
        edit->expression = chance() ? "\"Revenue\" + 1" : "";
        edit.update();
    }

    LwModel model_;
    std::mt19937 random_;
};

}  // namespace modelaccess
