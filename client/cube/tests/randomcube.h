// A random cube: categories with several parents, alternate paths beside the tree, hidden ones, folders of measures,
// and texts of any kind and length. Ids lie far apart and close together, so that some share a place in the client's
// cache.
#pragma once

#include <random>
#include <string>
#include <vector>

#include <gtest/gtest.h>

#include "dataserver/api/qmds.h"
#include "dataserver/util/value.h"

namespace cube {

// Builds a cube file from a seed, for tests that need varied data they can repeat. The constructor
// does all the work: dimensions, products, measures, then commit and close, so the file is ready
// to be opened afterwards. Every id that is inserted as a category or measure is kept in
// categories_, from which new products draw their parents and tests draw ids through any(). The
// same generator serves both, so an added or moved draw changes all that follows.
class RandomCube {
  public:
    static constexpr QmdsId Products = 2, Measures = 3, AllProducts = 100, AllMeasures = 101;

    RandomCube(QmdsClient client, const std::string& path, unsigned seed) : random_(seed) {
        number_ = qmdsCreate(client, path.c_str(), ("Local;" + path).c_str(), "Random", nullptr, qmds::CreateSubcube,
                             nullptr, nullptr, nullptr, nullptr);
        const QmdsDimension dimensions[] = {{Products, 0, AllProducts, 0},
                                            {Measures, qmds::FlagMeasure, AllMeasures, 0}};
        for (const QmdsDimension& dimension : dimensions) done(qmdsInsertDimension(number_, &dimension));
        // The root comes first because products need something to hang below. Measures follow
        // after the products, or a product could get one of them as its parent.
        add(AllProducts, Products);
        for (int i = 0; i < 150; ++i) addProduct(i);
        addMeasures();
        done(qmdsCommit(number_));
        done(qmdsClose(number_));
    }

    const std::vector<QmdsId>& categories() const { return categories_; }
    void know(QmdsId added) { categories_.push_back(added); }
    QmdsId any() { return categories_[below(categories_.size())]; }
    // The count must not be 0, which would divide by zero.
    std::size_t below(std::size_t count) { return random_() % count; }

  private:
    // ASSERT_EQ leaves only this function. The caller goes on after a failure, so one bad insert
    // may be followed by others.
    void done(QmdsStatus status) {
        char text[512] = "";
        if (status != qmds::StatusOk) qmdsExplain(number_, text, sizeof text);
        ASSERT_EQ(status, qmds::StatusOk) << text;
    }

    void add(QmdsId id, QmdsId dimension) {
        // About one in ten is hidden, but never the two roots, whose ids are not above
        // AllMeasures. The draw comes first in the condition and so happens for the roots, too.
        const std::uint32_t flags = below(10) == 0 && id > AllMeasures ? qmds::FlagHidden : 0u;
        const QmdsCategory record{id, 0, dimension, flags, 0, 0, 0, 0, 0};
        done(qmdsInsertCategory(number_, &record));
        addTexts(id, qmds::ObjectKind::Category);
        categories_.push_back(id);
    }

    void addTexts(QmdsId id, qmds::ObjectKind object) {
        using qmds::TextKind;
        const auto add = [&](TextKind kind, const std::string& text) {
            done(qmdsInsertText(number_, static_cast<std::uint16_t>(object), id, static_cast<std::uint16_t>(kind),
                                text.c_str()));
        };
        // The code is always there, while the other texts are left to chance: a label in three of
        // four cases, a tag or alias in half, a description in one of eight.
        add(TextKind::Code, "code " + std::to_string(id));
        if (below(4) != 0) add(TextKind::Label, name(id));
        if (below(2) != 0) add(object == qmds::ObjectKind::Measure ? TextKind::Tag : TextKind::Alias, name(id));
        if (below(8) == 0) add(TextKind::Description, name(id));
    }

    std::string name(QmdsId id) {
        constexpr const char* words[] = {"Heft ", "Übergröße ", "ノート", "тетрадь "};
        std::string text;
        // Mostly one to four words, but in one of ten cases up to 500, which makes some thousand
        // bytes. The id at the end keeps names of different objects apart.
        for (std::size_t count = 1 + below(below(10) == 0 ? 500 : 4); count > 0; --count) text += words[below(4)];
        return text + std::to_string(id);
    }

    // Index 0 gets 1000, index 1 gets 1000 + 16384 = 17384, and index 2 gets 1014. The plain ids
    // end at 1000 + 7 * 149 = 2043, so the two ranges never meet.
    void addProduct(int index) {
        // Each third one collides with its predecessor in a table of 2 to the power of 14 places or fewer.
        const QmdsId id = index % 3 == 1 ? categories_.back() + (1u << 14) : 1000 + 7 * static_cast<QmdsId>(index);
        // Copied before add appends the new id. Parents are thus always older than the product,
        // which rules out a category below itself and any cycle.
        const std::vector<QmdsId> above = categories_;
        add(id, Products);
        std::vector<QmdsId> parents;
        // The division gives 1 only for a draw of 4, so one product in five has two parents. If
        // both draws name the same one, the loop below links it once.
        for (std::size_t count = 1 + below(5) / 4; count > 0; --count) parents.push_back(above[below(above.size())]);
        for (std::size_t i = 0; i < parents.size(); ++i)
            if (i == 0 || parents[i] != parents[0]) done(qmdsInsertDrill(number_, parents[i], id, below(6) == 0));
    }

    void addMeasures() {
        add(AllMeasures, Measures);
        constexpr QmdsId folders[] = {200, 201};
        for (const QmdsId folder : folders) {
            add(folder, Measures);
            done(qmdsInsertDrill(number_, AllMeasures, folder, 0));
        }
        // Even ids go into folder 200 and odd ones into 201, three each. Measures have a record of
        // their own instead of a category's, so they bypass add and are appended to the list here.
        for (QmdsId id = 210; id < 216; ++id) {
            const QmdsMeasure record{id,
                                     0,
                                     0,
                                     0,
                                     static_cast<std::uint16_t>(qmds::RollupKind::Sum),
                                     static_cast<std::uint16_t>(qmds::RollupKind::LikeMeasure),
                                     0};
            done(qmdsInsertMeasure(number_, &record));
            addTexts(id, qmds::ObjectKind::Measure);
            done(qmdsInsertDrill(number_, folders[id % 2], id, 0));
            categories_.push_back(id);
        }
    }

    QmdsConnection number_ = 0;
    std::mt19937 random_;
    std::vector<QmdsId> categories_;
};

}  // namespace cube
