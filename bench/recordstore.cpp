// A million leaf categories in the object store: memory, commits, opening, and walks.
#include <malloc.h>

#include <fstream>
#include <string>

#include "bench/measure.h"
#include "builder/engine/dimension/category.h"
#include "platform/paths/paths.h"

using namespace engine;

namespace {

constexpr int Leaves = 1'000'000, Parents = 1'000, Changes = 100;

// The key joins the parent found through the category's link with the source value; without a link
// the key is empty. A leaf must therefore have both before it is added.
const Index<Category> bySourceValue([](Ref<Category> category) {
    return category->parents ? Key(category->parents->parent, category->sourceValue) : Key();
});

// Heap blocks in use plus those mapped on their own, in units of 1,000,000 bytes.
double megabytes() {
    const auto info = mallinfo2();
    return static_cast<double>(info.uordblks + info.hblkhd) / 1e6;
}

// An index makes its key from the record's fields, as bySourceValue shows, so id and name are set
// before the category is added.
Ref<Category> makeCategory(ObjectId id, Ref<Dimension> dimension, const std::string& code) {
    const Ref<Category> category = make<Category>();
    Category& record = edit(category);
    record.id = id;
    record.type = ObjectType::Category;
    record.dimension = dimension;
    setTag(record.name, code);
    objectsById.add(category);
    categoriesByCode.add(category);
    return category;
}

}  // namespace

int main() {
    recordstore::registerType<CategoryLink>();
    recordstore::registerType<ParentPart>();
    recordstore::registerType<Dimension>();
    recordstore::registerType<Category>();
    const auto file = platform::TemporaryFile::create();
    const std::string path = file->path();
    // Taken before the store exists, so that the store's own memory counts towards the bytes of
    // each leaf too.
    const double before = megabytes();
    double copying = 0;
    {
        auto store = recordstore::Store::create(path);
        if (!store) return std::fprintf(stderr, "%s\n", store.error().text.c_str()), 1;
        const double making = bench::seconds([] {
            const Ref<Dimension> dimension = make<Dimension>();
            std::vector<Ref<ParentPart>> parents;
            ObjectId id = 103;
            for (int i = 0; i < Parents; ++i, id += 2) {
                const Ref<Category> parent = makeCategory(id, dimension, "parent " + std::to_string(i));
                parents.push_back(make<ParentPart>());
                edit(parents.back()).category = parent;
                edit(parent).part = parents.back();
            }
            // Ids go on where those of the parents ended: the first leaf gets 103 + 2 * 1,000 =
            // 2103 and the code "C2103".
            for (int i = 0; i < Leaves; ++i, id += 2) {
                const Ref<Category> leaf = makeCategory(id, dimension, "C" + std::to_string(id));
                setTag(edit(leaf).sourceValue, "value " + std::to_string(i));
                // Leaves are dealt out in turn: 0, 1000, 2000 and so on go to parent 0, which
                // makes 1,000 for each parent.
                const Ref<ParentPart> parent = parents[static_cast<std::size_t>(i % Parents)];
                const Ref<CategoryLink> link = make<CategoryLink>();
                edit(link).parent = parent->category;
                edit(link).child = leaf;
                childrenOf.addLast(parent, link);
                parentsOf.addLast(leaf, link);
                ++edit(parent).childCount;
                // Comes last, as the key needs the source value and the link set above.
                bySourceValue.add(leaf);
            }
        });
        std::printf("made %d leaves in %.2f s; %.0f bytes each before the commit\n", Leaves, making,
                    (megabytes() - before) * 1e6 / Leaves);
        const double first = bench::seconds([&] { (void)!(*store)->commit(); });
        std::printf("%.0f bytes each after it\n", (megabytes() - before) * 1e6 / Leaves);

        std::size_t found = 0;
        const double finding = bench::seconds([&] {
            // These million ids belong to the 1,000 parents and the first 999,000 leaves. All were
            // given out above, so `found` should be 1,000,000.
            for (ObjectId id = 103; id < 103 + 2 * Leaves; id += 2) found += bool(objectsById.find({0, id}));
        });
        std::printf("found %zu by id in %.2f s\n", found, finding);

        // Each run changes the same 100 leaves, spread over the whole range. The last is leaf 99 *
        // 9973 = 987,327, still below a million; with more than 101 changes the ids would run past
        // the last leaf.
        const double small = bench::medianSeconds([&] {
            for (int i = 0; i < Changes; ++i)
                edit(as<Category>(objectsById.find({0, 103 + 2u * static_cast<unsigned>(Parents + i * 9973)})))
                    .lastUse++;
            (void)!(*store)->commit();
        });
        bench::printRatio("first commit", first, "commit after 100 changes", small);
        copying = bench::medianSeconds(
            [&] { std::ofstream(path + ".copy", std::ios::binary) << std::ifstream(path, std::ios::binary).rdbuf(); },
            5);
        std::remove((path + ".copy").c_str());
    }
    // The store made above was closed at the end of its block. Nobody keeps the result of a run,
    // so each store is gone before the next run opens the file.
    const double opening =
        bench::medianSeconds([&] { (void)!recordstore::Store::open(path, platform::OpenMode::Write); }, 5);
    bench::printRatio("opening", opening, "copying the file", copying);
    recordstore::Store::remove(path);
}
