// Random cubes, each in one file and split over members: whatever is asked, whoever asks, both answer alike.
#include <functional>
#include <sstream>

#include "dataserver/local/virtual/tests/randomcube.h"
#include "dataserver/util/configuration.h"
#include "platform/tests/settingsfolder.h"

namespace local::testing {
namespace {

using Ids = std::vector<QmdsId>;

// A space goes before each id, not between them, so the result can follow a label directly: {3,
// 31} gives " 3 31", and an empty list gives nothing.
std::string words(const Ids& ids) {
    std::string all;
    for (const QmdsId id : ids) all += " " + std::to_string(id);
    return all;
}

// With fewer digits than a double has: sums of fractions depend on their order.
std::string shown(const QmdsValue& value) {
    // Two ints, the number with nine digits and the marks between them stay well under 80
    // characters.
    char text[80];
    // A value that isn't present is written as 0 and not unpacked; its state still tells it from a
    // real 0. Adding 0.0 turns a negative zero into a plain one, which would otherwise be printed
    // as "-0" and count as a difference.
    std::snprintf(text, sizeof text, "%d:%d %.9g ", static_cast<int>(value.state), value.flags,
                  qmds::isPresent(value.state) ? qmds::unpack(value).toDouble() + 0.0 : 0.0);
    return text;
}

// Takes over an array that a driver call has allocated: copies it, frees it and gives the ids in
// ascending order, so two cubes that list the same ids in another order still answer alike. A null
// array with a count of 0 gives an empty text.
std::string taken(std::uint32_t count, QmdsId* ids) {
    Ids all(ids, ids + count);
    std::free(ids);
    std::ranges::sort(all);
    return words(all);
}

// Asks a cube something and writes down the answer.
using Question = std::function<void(void* driver, QmdsConnection cube, std::ostream& answer)>;

// A question with its random choices already made. They are drawn while the question is built and
// captured by the function, so asking it twice puts the same question to both cubes; a draw inside
// the function would give each cube another one. The text in front is for the failure message.
struct Asked {
    std::string what;
    Question ask;
};

Asked askCell(RandomCube& source) {
    Ids cell = source.drawCell();
    cell.push_back(RandomCube::Measures[source.draw(RandomCube::Measures.size())].id);
    return {"cell" + words(cell), [cell](void* driver, QmdsConnection cube, std::ostream& answer) {
                // The captured list is const in here, so the zero that ends it goes onto a copy.
                Ids ids = cell;
                ids.push_back(0);
                // Starts as zeros, so that a call that fails without writing a value still gives
                // the same text for both cubes.
                QmdsValue value{};
                answer << qmdsmvQuery(driver, cube, ids.data(), &value) << ' ' << shown(value);
            }};
}

// Everything together, below a context: a crosstab.
Asked askCrosstab(RandomCube& source) {
    Ids context = source.drawCell(), products = source.idsToAsk(RandomCube::Products),
        periods = source.idsToAsk(RandomCube::Time), measures;
    // Ids from 100 to 199 leave the context, because the products come as a list of their own.
    std::erase_if(context, [](QmdsId id) { return id >= 100 && id < 200; });
    // Each measure has a chance of one in three, so the list may also stay empty; that case is
    // asked like the others.
    for (const auto& measure : RandomCube::Measures)
        if (source.draw(3) == 0) measures.push_back(measure.id);
    return {"crosstab of" + words(measures) + " in" + words(context),
            [=](void* driver, QmdsConnection cube, std::ostream& answer) mutable {
                Ids all = context;
                // The captured lists get their ending zero in place, which is why the function is
                // mutable. The zeros are taken off again below: the same function object is called
                // for the second cube, which would otherwise get lists with two zeros. The context
                // is a local copy and needs no such care.
                for (Ids* ids : {&all, &products, &periods, &measures}) ids->push_back(0);
                answer << qmdsmvSetQueryContext(driver, cube, all.data()) << ' ';
                const QmdsId* const lists[] = {products.data(), periods.data(), measures.data(), nullptr};
                // The sizes count the ending zeros too, so there is more room than cells: 2
                // products, 3 periods and 1 measure make 6 cells but 3 * 4 * 2 = 24 values. Those
                // that the call leaves alone stay zero and read the same for both cubes.
                std::vector<QmdsValue> values(products.size() * periods.size() * measures.size());
                answer << qmdsmvVQuery(driver, cube, lists, values.data()) << ' ';
                for (const QmdsValue& value : values) answer << shown(value);
                for (Ids* ids : {&products, &periods, &measures}) ids->pop_back();
                // A list of nothing but its end replaces the context, so that this one doesn't
                // reach into the questions that follow.
                const QmdsId none = 0;
                answer << qmdsmvSetQueryContext(driver, cube, &none);
            }};
}

Asked askCategory(RandomCube& source) {
    const QmdsId id = source.drawFrom(source.idsToAsk(source.draw(2) ? RandomCube::Products : RandomCube::Time));
    return {"category " + std::to_string(id), [id](void* driver, QmdsConnection cube, std::ostream& answer) {
                QmdsCategory category{};
                // The flag for the Database text is masked out before the flags are written, so
                // the two cubes may differ in it.
                answer << qmdsmvGetCategory(driver, cube, id, &category) << ' ' << category.level << ' '
                       << (category.flags & ~qmds::textFlag(static_cast<unsigned>(qmds::TextKind::Database)))
                       << " links " << category.children << ' ' << category.alternateChildren << ' ' << category.parents
                       << ' ' << category.alternateParents;
                for (const std::uint8_t main : {0, 1}) {
                    // With no array and a capacity of 0 the call has to provide the memory, which
                    // taken then frees. The operands of << are evaluated from left to right since
                    // C++17, so ids and count are filled before taken reads them.
                    QmdsId* ids = nullptr;
                    std::uint32_t capacity = 0, count = 0;
                    answer << " children"
                           << qmdsmvCSGetChildren(driver, cube, id, nullptr, 0, 0, main, &ids, &capacity, &count)
                           << taken(count, ids);
                }
                // Asked once with level 0 and once with a given level, and both times through two
                // different calls.
                for (const QmdsId level : {QmdsId{0}, RandomCube::Level}) {
                    QmdsId *ids = nullptr, *all = nullptr;
                    std::uint32_t capacity = 0, count = 0, allCount = 0;
                    answer << " descendants"
                           << qmdsmvCSGetDescendants(driver, cube, id, nullptr, 0, level, 0, &ids, nullptr, &capacity,
                                                     &count)
                           << taken(count, ids) << " all"
                           << qmdsmvCSGetAllDescendants(driver, cube, id, nullptr, 0, level, 0, &all, nullptr,
                                                        &capacity, &allCount)
                           << taken(allCount, all);
                }
            }};
}

Asked askSearch(RandomCube& source) {
    const QmdsId start = source.drawFrom({100, 110, 140, 3, 31});
    const std::string pattern = std::to_string(source.draw(4));
    return {"search for " + pattern + " below " + std::to_string(start),
            [=](void* driver, QmdsConnection cube, std::ostream& answer) {
                Ids found;
                const QmdsId from[] = {start, 0};
                QmdsId match = 0;
                // The search goes on from match to match until one is 0 or a call fails. The last
                // status is written as well, so a search that breaks off differs from one that
                // ends, even with the same matches. Sorting leaves the order of the matches out of
                // the comparison.
                auto status = qmdsmvFindFirst(driver, cube, pattern.c_str(), 0, 1, from, 0, &match);
                for (; status == 0 && match != 0; status = qmdsmvFindNext(driver, cube, &match)) found.push_back(match);
                std::ranges::sort(found);
                answer << status << words(found);
            }};
}

Asked askRanking(RandomCube& source) {
    const Ids tops = {source.drawFrom({100, 110, 120, 140}), source.drawFrom({3, 31, 32})};
    const QmdsId measure = source.drawFrom({1101, 1102, 1104, 1106, 1109, 1117});
    // From -10 to 9, with 0 among them: a draw of 3 gives -7.
    const std::int32_t ranking = static_cast<std::int32_t>(source.draw(20)) - 10;
    const bool skipsMissing = source.draw(2) == 0;
    return {"ranking " + std::to_string(ranking) + " of " + std::to_string(measure) + " below" + words(tops),
            [=](void* driver, QmdsConnection cube, std::ostream& answer) {
                const QmdsId context[] = {tops[0], tops[1], measure, 0}, none = 0;
                answer << qmdsmvSetQueryContext(driver, cube, context) << ' ';
                constexpr std::uint32_t capacity = 500;
                // Two ids for each ranked tuple, one from below each of the two tops, so 1000
                // places for 500 tuples.
                Ids tuples(capacity * 2);
                std::vector<QmdsValue> values(capacity);
                std::vector<std::uint8_t> ties(capacity);
                const std::uint16_t depths[] = {0, 0};
                std::uint32_t found = 0, total = 0;
                answer << qmdsmvGetRankedDescendants(driver, cube, 2, tops.data(), depths, ranking, skipsMissing,
                                                     nullptr, 0, tuples.data(), values.data(), ties.data(), capacity,
                                                     &found, &total)
                       << ' ' << found << ' ' << total << ' ';
                // Equal ones have no order.
                for (std::uint32_t i = 0; i < std::min(total, capacity); ++i)
                    answer << qmds::unpack(values[i]).toDouble() << ' ';
                answer << qmdsmvSetQueryContext(driver, cube, &none);
            }};
}

// Which products and periods of a crosstab are empty.
Asked askZeroCheck(RandomCube& source) {
    // Both axes are drawn here and copied into the function as whole arrays.
    const Ids axes[] = {source.idsToAsk(RandomCube::Products), source.idsToAsk(RandomCube::Time)};
    const Ids fixed = {source.drawFrom({201, 202, 203}), source.drawFrom({1101, 1104, 1109, 1112}), 0};
    return {"zero check in" + words(fixed), [=](void* driver, QmdsConnection cube, std::ostream& answer) {
                const QmdsZeroCheckOptions options{1, 1, 1, 1};
                const QmdsId none = 0;
                QmdsZeroCheckCount counts[2];
                std::vector<std::uint32_t> items[2];
                std::vector<std::uint8_t> empty[2];
                // An axis is passed as offsets followed by ids. For the ids {110, 120} the items
                // are {0, 1, 2, 110, 120}: count + 1 offsets, then the ids, so that each item runs
                // from one offset to the next and holds a single id.
                for (std::size_t axis = 0; axis < 2; ++axis) {
                    const auto count = static_cast<std::uint32_t>(axes[axis].size());
                    counts[axis] = {count, 0};
                    for (std::uint32_t i = 0; i <= count; ++i) items[axis].push_back(i);
                    items[axis].insert(items[axis].end(), axes[axis].begin(), axes[axis].end());
                    empty[axis].resize(count);
                }
                // Holds bare pointers into the two vectors, so they must have their final size by
                // now.
                QmdsZeroCheckResult result{empty[0].data(), empty[1].data()};
                answer << qmdsmvZeroCheck(driver, cube, &options, 3, &none, fixed.data(), &counts[0], items[0].data(),
                                          &counts[1], items[1].data(), &result);
                // Written as numbers, because a stream would take the bytes for characters.
                for (const auto& axis : empty)
                    for (const std::uint8_t one : axis) answer << ' ' << static_cast<int>(one);
            }};
}

// What lies below a product and a period: combinations, or single rows.
Asked askChildrenData(RandomCube& source) {
    const Ids categories = {source.drawFrom({100, 110, 120}), source.drawFrom({3, 31, 32}), 0};
    const auto mode = static_cast<std::uint16_t>(source.draw(2));
    return {"data of mode " + std::to_string(mode) + " below" + words(categories),
            [=](void* driver, QmdsConnection cube, std::ostream& answer) {
                // Room for 7 rows of two ids and two values. So small a batch makes longer answers
                // come in several calls.
                QmdsId ids[2 * 7];
                QmdsValue values[2 * 7];
                QmdsChildrenData batch{7, ids, values, 0, 2, 2};
                const QmdsId measures[] = {1101, 1109, 0};
                std::vector<std::string> rows;
                // Captures nothing, so that it can be passed as a plain function pointer; the rows
                // reach it through the context argument. It turns the batch into text at once
                // instead of keeping pointers into it.
                const auto take = [](void* context, QmdsChildrenData* data) -> std::uint8_t {
                    for (std::uint32_t i = 0; i < data->rows; ++i)
                        static_cast<std::vector<std::string>*>(context)->push_back(
                            words({data->ids[i * 2], data->ids[i * 2 + 1]}) + ':' + shown(data->values[i * 2]) +
                            shown(data->values[i * 2 + 1]));
                    return 1;
                };
                answer << qmdsmvGetChildrenData(driver, cube, categories.data(), nullptr, measures, mode, &batch,
                                                nullptr, nullptr, take, &rows);
                // The cubes may deliver their rows in different order. Equal rows all stay in the
                // list, so a row too many still shows.
                std::ranges::sort(rows);
                for (const std::string& row : rows) answer << row;
            }};
}

// Unlike the context of a crosstab or ranking, the currency isn't set back afterwards: it stays in
// force for the questions that follow, until the test resets it for the next classes.
Asked askForCurrency(RandomCube& source) {
    const QmdsId measure = source.drawFrom({1101, 1104, 1106, 1110, 1111});
    const QmdsId currency = source.draw(2) ? RandomCube::Crown : 0;
    return {"currency " + std::to_string(currency) + " of " + std::to_string(measure),
            [=](void* driver, QmdsConnection cube, std::ostream& answer) {
                answer << qmdsmvSetDisplayCurrency(driver, cube, measure, currency);
            }};
}

// Of twelve draws, 8 to 11 fall to the default, so a third of the questions are about single
// cells, and two in twelve are about categories.
Asked askAnything(RandomCube& source) {
    switch (source.draw(12)) {
        case 0:
            return askCrosstab(source);
        case 1:
        case 2:
            return askCategory(source);
        case 3:
            return askRanking(source);
        case 4:
            return askForCurrency(source);
        case 5:
            return askSearch(source);
        case 6:
            return askZeroCheck(source);
        case 7:
            return askChildrenData(source);
        default:
            return askCell(source);
    }
}

TEST(RandomCubes, AnswerAlikeWhenTheyAreSplit) {
    const platform::SettingsFolder settings;
    for (unsigned seed : {4, 22, 34, 204}) {
        // The flag is 0 unless given, which leaves the seeds as listed; with 2, seed 4 becomes
        // 2004. The failure message shows the sum.
        seed += 1000u * GTEST_FLAG_GET(random_seed);  // other cubes: --gtest_random_seed=<number>
        // Settings, cubes and questions all draw from this one source. An added, removed or moved
        // draw therefore changes everything that comes after it for the same seed.
        RandomCube source(seed);
        ASSERT_TRUE(qmds::iniFile().set(qmds::DataServerSection, "MaxOpenVCmembers", std::to_string(source.draw(3))));
        const NewPath wholePath, path;
        source.build(*wholePath, *path);
        // One goes from class to class, the other is opened anew: nothing may be left of the class before.
        ReadCube joined(*path);
        // Counted over all the classes of a seed: after three differences no more questions are
        // asked of this pair of cubes.
        int different = 0;
        // Starts and ends without classes, so that taking them away again is tested as well.
        for (const Ids& classes : {Ids{}, Ids{1901}, Ids{1902}, Ids{1901, 1902}, Ids{}}) {
            ReadCube whole(*wholePath);
            for (CubeConnection* cube : {&*whole, &*joined}) {
                useClasses(*cube, classes);
                // These are the measures that askForCurrency chooses from. The joined cube still
                // has the currencies of the round before, while the whole one is new, so both are
                // set to 0; a measure added there has to be added here.
                for (const QmdsId measure : {1101, 1104, 1106, 1110, 1111})
                    ASSERT_EQ(qmdsmvSetDisplayCurrency(&cube->context, cube->number, measure, 0), 0);
            }
            for (int i = 0; i < 25 && different < 3; ++i) {
                const Asked asked = askAnything(source);
                std::string answers[2];
                for (CubeConnection* cube : {&*whole, &*joined}) {
                    std::ostringstream answer;
                    asked.ask(&cube->context, cube->number, answer);
                    // The comparison serves as index: 0 for the whole cube, 1 for the joined one.
                    answers[cube == &*joined] = answer.str();
                }
                if (answers[1] == answers[0]) continue;
                ++different;
                // If one answer is the beginning of the other, the place is the end of the shorter
                // one. It lies within both texts, and so does the start of the excerpt: a
                // difference at 50 shows characters 30 to 89, one at 5 starts at 0.
                const auto place = std::ranges::mismatch(answers[0], answers[1]).in1 - answers[0].begin();
                const auto from = static_cast<std::size_t>(std::max<std::ptrdiff_t>(place - 20, 0));
                ADD_FAILURE() << answers[1].substr(from, 60) << "\ninstead of\n"
                              << answers[0].substr(from, 60) << "\nseed " << seed << ", members"
                              << words(source.heads()) << ", classes" << words(classes) << ", " << asked.what;
            }
        }
    }
}

}  // namespace
}  // namespace local::testing
