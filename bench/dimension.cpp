// Two million leaves in a dimension: memory, and the time of each step against a dimension a tenth as large.
#include <malloc.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <random>
#include <string>
#include <unordered_map>

#include "bench/measure.h"
#include "builder/engine/dimension/tree.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/model/application.h"
#include "builder/engine/model/association.h"
#include "builder/engine/model/recordtypes.h"
#include "builder/engine/session/changescope.h"

using namespace engine;

namespace {

constexpr int Many = 2'000'000, Few = Many / 10, Runs = 3;

// uordblks leaves out the blocks that malloc maps one by one, as it does for large tables; hblkhd
// adds them.
double bytes() {
    const auto info = mallinfo2();
    return static_cast<double>(info.uordblks + info.hblkhd);
}

// 7919 shares no factor with 10,000,000, so numbers below ten million give different values in a
// scattered order: 2 gives "item 15838" and 1263 gives "item 1697". The product for two million
// leaves exceeds an int, hence the LL.
std::string valueOf(int i) {
    return "item " + std::to_string(i * 7919LL % 10'000'000);
}

// Seconds for each category, and the memory that it takes.
struct Figures {
    // Only plain numbers, so that measureApart can send the bytes of the whole struct through a
    // pipe.
    double create = 0, find = 0, sort = 0, filter = 0, remove = 0, bytes = 0;

    // The best of both: other programs only ever slow a step down.
    void take(const Figures& other) {
        // The memory is not in this list: it stays that of the first run.
        for (const auto step : {&Figures::create, &Figures::find, &Figures::sort, &Figures::filter, &Figures::remove})
            this->*step = std::min(this->*step, other.*step);
    }
};

struct Shape {
    // The leaves are dealt out to the parents in turn, so there must be at least one parent.
    int leaves, parents, views;
};

// Builds a dimension with two levels and times five steps on the same leaves. Their order matters:
// finding, sorting and filtering need the leaves that the first step creates, and deleting comes
// last because it empties the level.
Figures measure(Shape shape) {
    const auto store = recordstore::Store::inMemory();
    ApplicationSetApp(ApplicationCreate());
    const Ref<Dimension> dimension = DimensionCreate();
    DimensionSetName(dimension, "Products");
    DimensionListLink(dimension);
    const Ref<Category> path = RootPrimaryDrill(dimension->root);
    for (const char* name : {"Line", "Product"}) {
        const Ref<Level> level = LevelCreateAfterInDrill(0, path);
        const Ref<Association> column = AssociationCreate(0, level, AssociationType::Column, AssociationRole::Source);
        AssociationSetObjectReferenceName(column, name);
    }
    const Ref<Level> lines = DrillFirstLevel(path), products = lines->next;
    std::vector<Ref<Category>> parents;
    for (int i = 0; i < shape.parents; ++i) parents.push_back(makeCategory({path, lines}, std::to_string(i)));
    Ref<View> view;
    for (int i = 0; i < shape.views; ++i) {
        view = ViewCreate(0, dimension, ViewKind::Custom);
        ViewListLink(view);
        // Every second view gets a status for each parent: 1,000 views and 1,000 parents give
        // 500,000 of them, all set before the memory is read and the clock starts.
        for (Ref<Category> parent : parents)
            if (i % 2 == 1) CategoryViewSetStatus(parent, ViewIndex(view), ViewStatus::Summarized);
    }
    (void)!store->commit();

    // Read once parents and views are there and committed, so that the difference is owed to the
    // leaves.
    const double before = bytes();
    const auto perLeaf = [&](const auto& work) { return bench::seconds(work, bench::threadClock) / shape.leaves; };
    // With 1,000 parents leaf 2,500 goes below parents[500]. Creating and finding both ask here,
    // so a leaf is sought where it was put.
    const auto parentOf = [&](int i) { return parents[static_cast<std::size_t>(i) % parents.size()]; };
    Figures times;
    times.create = perLeaf([&] {
        ChangeScope build;
        for (int i = 0; i < shape.leaves; ++i) markUsed(makeCategory({parentOf(i), products}, valueOf(i)));
        // Finished inside the timed work, so that what the scope does at its end counts as part of
        // creating.
        build.finish();
    });
    (void)!store->commit();
    times.bytes = (bytes() - before) / shape.leaves;
    int found = 0;
    times.find = perLeaf([&] {
        for (int i = 0; i < shape.leaves; ++i) found += bool(ParentFindKeyKid(parentOf(i), valueOf(i)));
    });
    if (found != shape.leaves) std::printf("only %d found\n", found);
    times.sort = perLeaf([&] {
        ApplicationSetOrderDefault(OrderDefault::Yes);
        LevelSetDefaultOrdering();
    });
    times.filter = perLeaf([&] {
        // A shape without views gets its first one here; otherwise the last one created above is
        // used.
        if (!view) view = ViewCreate(0, dimension, ViewKind::Custom);
        for (Ref<Category> parent : parents) ViewClipCategory(view, parent);
    });
    times.remove = perLeaf([&] {
        for (Ref<Category> parent : parents) CategoryDelete(parent);
    });
    // Only the parents were deleted by name, so this checks that their leaves went with them.
    if (LevelCategoryCount(products) != 0) std::printf("some are left\n");
    ApplicationSetApp({});
    return times;
}

// Each in a process of its own, so that all begin with fresh memory.
Figures measureApart(Shape shape) {
    int ends[2];
    Figures figures;
    if (::pipe(ends) != 0) return figures;
    const pid_t child = ::fork();
    // The child leaves by _exit, so that it does not write out again what the parent still had in
    // its output buffer when it forked.
    if (child == 0) {
        figures = measure(shape);
        ::_exit(::write(ends[1], &figures, sizeof figures) == sizeof figures ? 0 : 1);
    }
    ::close(ends[1]);
    // Waits until the child has written or ended. The parent has closed its own writing end
    // before, or a child that failed would leave it waiting for good. The 48 bytes are few enough
    // for a pipe to pass them in one piece.
    if (::read(ends[0], &figures, sizeof figures) != sizeof figures) std::printf("a run failed\n");
    ::close(ends[0]);
    ::waitpid(child, nullptr, 0);
    return figures;
}

void compare(const char* name, Shape shape) {
    Shape small = shape;
    // Parents and views stay as they are, so that with 1,000 parents each has 200 leaves instead
    // of 2,000.
    small.leaves = Few;
    Figures few = measureApart(small), many = measureApart(shape);
    for (int run = 1; run < Runs; ++run) {
        few.take(measureApart(small));
        many.take(measureApart(shape));
    }
    std::printf("%s: %.0f bytes each\n", name, many.bytes);
    // The times are for one leaf, so 1.00 means that a step grows just as the leaves do: 0.50 us
    // against 0.40 us prints 1.25 times.
    const auto tell = [](const char* step, double a, double b) {
        std::printf("  %s: %.2f us, with a tenth as many %.2f us: %.2f times\n", step, a * 1e6, b * 1e6, a / b);
    };
    tell("create", many.create, few.create);
    tell("find", many.find, few.find);
    tell("sort", many.sort, few.sort);
    tell("filter", many.filter, few.filter);
    tell("delete", many.remove, few.remove);
}

// Finding alone, against the standard map, in any order: both wait for memory once their tables outgrow the caches.
void compareWithMap(int count) {
    const auto store = recordstore::Store::inMemory();
    ApplicationSetApp(ApplicationCreate());
    const Ref<Dimension> dimension = DimensionCreate();
    DimensionListLink(dimension);
    const Ref<Category> path = RootPrimaryDrill(dimension->root);
    const Ref<Level> level = LevelCreateAfterInDrill(0, path);
    AssociationCreate(0, level, AssociationType::Column, AssociationRole::Source);
    std::unordered_map<std::string, int> map;
    std::vector<std::string> keys;
    for (int i = 0; i < count; ++i) {
        keys.push_back(valueOf(i));
        makeCategory({path, level}, keys.back());
        map.emplace(keys.back(), i);
    }
    // The fixed seed gives the same order in each run, and one that differs from the order of
    // creation.
    std::shuffle(keys.begin(), keys.end(), std::mt19937(1));
    long found = 0;
    const auto [ours, theirs] = bench::medianSecondsOfBoth(
        [&] {
            for (const std::string& key : keys) found += bool(ParentFindKeyKid(path, key));
        },
        [&] {
            for (const std::string& key : keys) found += map.find(key) != map.end();
        },
        5);
    if (found == 0) std::printf("nothing found\n");
    std::printf("finding %d source values: ", count);
    bench::printRatio("below a parent", ours, "in a std::unordered_map", theirs);
    ApplicationSetApp({});
}

}  // namespace

int main() {
    // Done before the first fork, so that the children have the types as well.
    registerRecordTypes();
    compare("below 1000 parents", {Many, 1000, 0});
    compare("below one parent", {Many, 1, 0});
    compare("with 1000 views", {Many, 1000, 1000});
    // These two build their dimensions in this process, so they come last: children forked later
    // would begin with the memory that they leave.
    compareWithMap(Few);
    compareWithMap(Many);
}
