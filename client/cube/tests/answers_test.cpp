// What a cube answers, held against the data server's own answers.
#include <cstring>
#include <functional>
#include <set>

#include "client/cube/tests/cubefixture.h"
#include "client/cube/tests/randomcube.h"

namespace cube {
namespace {

using Ids = std::vector<QmdsId>;

// Opens a cube made from the seed in the parameter and asks everything twice: through Cube, with
// its cache, and through plain calls of the data server on the same connection.
class RandomAnswers : public testing::TestWithParam<unsigned> {
  protected:
    void SetUp() override {
        // The file must be there before the cube is opened from the same path.
        random.emplace(server.client(), path, GetParam());
        cube.emplace(server, OpenRequest{.source = path});
        plain = cube->connection();
    }

    // The plain counterpart of children() and parents(), with room for 1000 ids. The order is
    // kept, so comparisons cover it too.
    Ids relatives(decltype(qmdsGetChildren) list, QmdsId id, Link link) const {
        Ids ids(1000);
        std::uint16_t count = 0;
        EXPECT_EQ(list(plain, id, ids.data(), 1000, link == Link::Main, &count), qmds::StatusOk);
        ids.resize(count);
        return ids;
    }
    std::string text(QmdsId id, qmds::TextKind kind) const {
        std::string text(UINT16_MAX, '\0');
        const auto status = qmdsGetText(plain, id, static_cast<std::uint16_t>(kind), text.data(), UINT16_MAX);
        // c_str() cuts the text at its first zero; the string itself still has the full length of
        // the buffer.
        return status == qmds::StatusOk ? text.c_str() : "";
    }
    // Spells out the order of kinds that Cube::State uses, so that a change there shows up here:
    // Alias and Tag only for short names, then Label, then Code.
    std::string label(QmdsId id, bool isShort) const {
        using qmds::TextKind;
        for (const TextKind kind : {TextKind::Alias, TextKind::Tag, TextKind::Label, TextKind::Code})
            if (isShort || kind == TextKind::Label || kind == TextKind::Code)
                if (std::string name = text(id, kind); !name.empty()) return name;
        return "";
    }
    // Of any members, with any name.
    QmdsId addCategory() {
        Ids members;
        for (const QmdsId id : random->categories())
            if (id >= 1000 && !isAdded(id) && random->below(20) == 0) members.push_back(id);
        const std::string name = "own " + std::to_string(members.size());
        return cube->add(cube->dimensions()[0], {name + std::to_string(random->below(1'000'000)), name, members}).id();
    }
    static bool isAdded(QmdsId id) { return id >= 0xD0000000; }
    static Ids ids(const Categories& list) { return {list.ids().begin(), list.ids().end()}; }

    // The order matters: `path` is made from `settings`, and `cube` and `random` are destroyed
    // before the server that they use.
    platform::SettingsFolder settings;
    DataServer server;
    std::string path = settings.file("random.mdc");
    std::optional<RandomCube> random;
    std::optional<Cube> cube;
    QmdsConnection plain = 0;
};

// The end of a range isn't part of it: the seeds are 1 to 4.
INSTANTIATE_TEST_SUITE_P(Cubes, RandomAnswers, testing::Range(1u, 5u));

// Mixes the kinds of questions at random over the same ids, so that an answer is sometimes the
// first about its category and sometimes follows others. Changes of names and added categories in
// between must not leave old answers behind.
TEST_P(RandomAnswers, AreTheDataServersInAnyOrder) {
    bool isShort = false;
    const auto askForRecord = [&](QmdsId id) {
        QmdsCategory record;
        qmdsGetCategory(plain, id, &record);
        const QmdsCategory ours = cube->category(id).record();
        EXPECT_EQ(std::memcmp(&record, &ours, sizeof record), 0);
    };
    const auto askForRelatives = [&](QmdsId id, Link link) {
        EXPECT_EQ(ids(cube->category(id).children(link)), relatives(qmdsGetChildren, id, link));
        EXPECT_EQ(ids(cube->category(id).parents(link)), relatives(qmdsGetParents, id, link));
    };
    const std::function<void(QmdsId)> questions[] = {
        askForRecord,
        [&](QmdsId id) { EXPECT_EQ(cube->category(id).label(), label(id, isShort)); },
        [&](QmdsId id) {
            EXPECT_EQ(cube->category(id).text(Text::Description), text(id, qmds::TextKind::Description));
        },
        [&](QmdsId id) { askForRelatives(id, Link::Main); },
        [&](QmdsId id) { askForRelatives(id, Link::Alternate); },
    };
    // Stops at the first failure, whose trace names the id, instead of repeating it many times.
    for (int i = 0; i < 100'000 && !HasFailure(); ++i) {
        // The first round already switches, so questions 0 to 999 see short names, the next 1000
        // long ones, and so on. All dimensions switch together, which lets label() do with a
        // single flag.
        if (i % 1000 == 0) {
            isShort = !isShort;
            for (const Dimension& each : cube->dimensions())
                cube->showNames(each, isShort ? Text::ShortName : Text::LongName);
        }
        // Adds one at 0, 9000 and so on up to 99000, twelve in all, and lets `random` know the new
        // id.
        if (i % 9000 == 0) random->know(addCategory());
        const QmdsId id = random->any();
        SCOPED_TRACE(id);
        questions[random->below(std::size(questions))](id);
    }
}

// Rows must come in the order of the ids, and texts in the order in which they were wanted: Label
// at 0, Code at 1. Names were not switched in this test, hence the `false`.
TEST_P(RandomAnswers, ComeTogetherForManyCategories) {
    const Ids all = random->categories();
    const CategoryRows rows = cube->read(all, {.texts = {Text::Label, Text::Code}, .records = true});
    for (std::size_t i = 0; i < all.size(); ++i) {
        EXPECT_EQ(rows.records[i].id, all[i]);
        EXPECT_EQ(rows.texts[0][i], label(all[i], false));
        EXPECT_EQ(rows.texts[1][i], text(all[i], qmds::TextKind::Code));
    }
}

// ---- Relations, held against plain walks

class RandomRelations : public RandomAnswers {
  protected:
    // A category and all above it.
    std::set<QmdsId> above(QmdsId id, std::initializer_list<Link> links) const {
        std::set<QmdsId> all{id};
        Ids open{id};
        // By index, because the list grows during the loop.
        for (std::size_t i = 0; i < open.size(); ++i)
            for (const Link link : links)
                for (const QmdsId parent : relatives(qmdsGetParents, open[i], link))
                    if (all.insert(parent).second) open.push_back(parent);
        return all;
    }
};
INSTANTIATE_TEST_SUITE_P(Cubes, RandomRelations, testing::Range(1u, 5u));

TEST_P(RandomRelations, ArePlainWalks) {
    for (int i = 0; i < 200 && !HasFailure(); ++i) {
        const QmdsId lower = random->any(), upper = random->any();
        SCOPED_TRACE(std::to_string(lower) + " and " + std::to_string(upper));
        const auto both = {Link::Main, Link::Alternate};
        const auto aboveLower = above(lower, both), aboveUpper = above(upper, both);
        // Same has to come first: above() contains the category itself, so equal ids would
        // otherwise count as Below.
        const Relation expected = lower == upper               ? Relation::Same
                                  : aboveLower.contains(upper) ? Relation::Below
                                  : aboveUpper.contains(lower) ? Relation::Above
                                                               : Relation::Unrelated;
        EXPECT_EQ(cube->relation(lower, upper), expected);
        // isWithin() is held against main links alone, while relation() above follows both kinds.
        // The two may differ for a category that lies below another by an alternate link only.
        EXPECT_EQ(cube->isWithin(lower, upper), above(lower, {Link::Main}).contains(upper));

        // A path is a chain of parents that ends at its target.
        const Ids path = cube->path(lower, upper);
        // Equal categories have an empty path too, as do those where the second lies below the
        // first.
        EXPECT_EQ(!path.empty(), expected == Relation::Below);
        EXPECT_EQ(cube->distance(lower, upper), path.size());
        QmdsId below = lower;
        for (const QmdsId step : path) {
            EXPECT_TRUE(cube->category(below).allParents().contains(cube->category(step)));
            below = step;
        }
        EXPECT_EQ(path.empty() ? upper : path.back(), upper);
        // Without a target the path leads up to a root; it is empty only if the category is one
        // itself.
        const Ids up = cube->path(lower);
        EXPECT_TRUE(cube->category(up.empty() ? lower : up.back()).isRoot());
    }
    for (const QmdsId folder : {200, 201})
        EXPECT_EQ(cube->firstMeasure(folder).id(), relatives(qmdsGetChildren, folder, Link::Main).front());
    // The search from the top has to go through folder 200 first and return what that folder
    // gives.
    EXPECT_EQ(cube->firstMeasure(RandomCube::AllMeasures), cube->firstMeasure(200));
    // A dimension without measures gives an empty category, which converts to false.
    EXPECT_FALSE(cube->firstMeasure(RandomCube::AllProducts));
}

}  // namespace
}  // namespace cube
