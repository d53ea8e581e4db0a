// Writes a model with many categories as text and reads it again, against making the same categories through the
// engine's functions. Reading may take twice as long as making them, writing half as long as reading; ten times the
// categories at most twelve times the time. To tell a host of the new objects may take 2 % of the reading.
#include <malloc.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <string>
#include <vector>

#include "bench/measure.h"
#include "builder/engine/dimension/tree.h"
#include "builder/engine/model/association.h"
#include "builder/engine/session/changescope.h"
#include "builder/engine/testhost/testmodel.h"
#include "builder/engine/text/textmodel.h"

using namespace engine;

namespace {

constexpr int ChildrenOfGroup = 100;

void require(Outcome error) {
    if (error == MessageId::None) return;
    std::fprintf(stderr, "%s\n", error.text().c_str());
    std::exit(1);
}

Ref<Category> makeCategory(Ref<Category> parent, Ref<Level> level, const std::string& name) {
    const Ref<Category> category = CategoryCreate({.code = name, .parent = parent, .level = level});
    if (!category) require(session().error);
    CategorySettings settings = categorySettings(category);
    settings.sourceValue = name;
    settings.label = "The " + name;
    require(CategoryOk(category, settings));
    return category;
}

void makeCategories(int count) {
    const Ref<Dimension> dimension = DimensionCreate();
    DimensionSetName(dimension, "Products");
    require(DimensionListLink(dimension));
    const Ref<Category> path = RootPrimaryDrill(dimension->root);
    std::array<Ref<Level>, 2> levels;
    for (Ref<Level>& level : levels) {
        level = LevelCreateAfterInDrill(0, path);
        AssociationSetObjectReferenceName(AssociationCreate(0, level, AssociationType::Column, AssociationRole::Source),
                                          "Product");
    }
    ChangeScope scope;
    Ref<Category> group;
    for (int i = 0; i < count; ++i)
        if (i % (ChildrenOfGroup + 1) == 0)
            group = makeCategory(path, levels[0], "Group " + std::to_string(i));
        else
            makeCategory(group, levels[1], "Product " + std::to_string(i));
    require(scope.finish());
}

struct Times {
    double make, write, read;
};

// All of it is the work of one thread, and each run gets its memory from the system, as a program that opens a model
// does.
Times runOnce(int count) {
    ::malloc_trim(0);
    const TestModel model;
    Times times{};
    times.make = bench::seconds([count] { makeCategories(count); }, bench::threadClock);
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::tmpfile(), std::fclose);
    times.write = bench::seconds([&file] { require(ApplicationExportModel(file.get())); }, bench::threadClock);
    require(CreateWorkRP());
    times.read =
        bench::seconds([&file] { require(ApplicationImportModel(file.get(), "products.mdl")); }, bench::threadClock);
    return times;
}

// The median of each step over several runs.
Times run(int count, std::size_t runs) {
    std::vector<Times> all(runs);
    for (Times& times : all) times = runOnce(count);
    Times median{};
    for (const auto step : {&Times::make, &Times::write, &Times::read}) {
        std::ranges::sort(all, {}, step);
        median.*step = all[runs / 2].*step;
    }
    std::printf("%d categories: made in %.3g s, written in %.3g s, read in %.3g s\n", count, median.make, median.write,
                median.read);
    return median;
}

// The same text, read in turns for a host that listens to changes and for one that doesn't.
void compareHosts(int count) {
    const TestModel model;
    makeCategories(count);
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::tmpfile(), std::fclose);
    require(ApplicationExportModel(file.get()));
    const auto listener = host().objectsChanged;
    const auto read = [&file](const std::function<void(const ObjectChanges&)>& to) {
        return [&file, to] {
            host().objectsChanged = to;
            require(CreateWorkRP());
            std::rewind(file.get());
            require(ApplicationImportModel(file.get(), "products.mdl"));
        };
    };
    const auto [told, untold] = bench::medianSecondsOfBoth(read(listener), read({}), 31, bench::threadClock);
    bench::printRatio("read for a host that listens", told, "for another", untold);
}

}  // namespace

int main() {
    constexpr int Many = 1'000'000;
    const Times few = run(Many / 10, 9), many = run(Many, 3);
    bench::printRatio("read", many.read, "made", many.make);
    bench::printRatio("written", many.write, "read", many.read);
    bench::printRatio("read", many.read, "a tenth", few.read);
    compareHosts(Many / 20);
}
