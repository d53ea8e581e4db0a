#include "client/queries/queries.h"

#include <sstream>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "client/queries/tests/testnames.h"
#include "client/queries/tests/treecube.h"
#include "client/support/xml.h"
#include "platform/tests/settingsfolder.h"

namespace queries {
namespace {

using testing::ElementsAre;

// Products with two levels, a second drill path of seasons, and a special category beside them.
TreeCube shop() {
    return {{{"Products",
              {"Line", "Item", "Season"},
              {{.code = "All"},
               {.code = "Drinks", .level = "Line", .parents = {"All"}},
               {.code = "Tea", .level = "Item", .parents = {"Drinks"}, .shortName = "T1"},
               {.code = "Ale", .level = "Item", .parents = {"Drinks"}, .shortName = "A1"},
               {.code = "Bread", .level = "Line", .parents = {"All"}},
               {.code = "Rye", .level = "Item", .parents = {"Bread"}, .description = "with caraway"},
               {.code = "By season", .parents = {"All"}, .isBeside = true}}},
             {"Years", {"Year"}, {{.code = "Ever"}, {.code = "2024", .level = "Year", .parents = {"Ever"}}}}}};
}

class QueriesTest : public testing::Test {
  protected:
    using Codes = std::vector<std::string>;

    void open(TreeCube model, QmdsId firstId = 10) {
        queries_.reset();
        cube_.reset();
        model_ = std::move(model);
        const std::string path = settings_.file(("cube" + std::to_string(firstId) + ".mdc").c_str());
        model_.build(server_.client(), path, firstId);
        cube_.emplace(server_, cube::OpenRequest{.source = path});
        queries_.emplace(*cube_);
    }
    QmdsId id(const std::string& name) const { return model_.ids.at(name); }

    Codes run(Key key) {
        Codes codes;
        for (const QmdsId found : queries_->run(key).ids) codes.push_back(cube_->category(found).code());
        return codes;
    }

    // What a report file holds of the queries.
    std::string write() {
        TestNames names(*cube_);
        pugi::xml_document document;
        queries_->write(document.append_child("ReportSettings"), names);
        names.write(document.first_child());
        std::ostringstream text;
        document.save(text);
        return text.str();
    }
    std::vector<std::string> read(const std::string& text) {
        pugi::xml_document document;
        EXPECT_TRUE(document.load_string(text.c_str()));
        TestNames names(*cube_);
        names.read(document.first_child());
        return queries_->read(document.first_child(), names);
    }

    platform::SettingsFolder settings_;
    cube::DataServer server_;
    TreeCube model_;
    std::optional<cube::Cube> cube_;
    std::optional<Queries> queries_;
};

TEST_F(QueriesTest, AreFoundAgainInARebuiltCube) {
    open(shop());
    const Key everywhere = *queries_->add(FindQuery{.text = "r", .matchCase = true});
    const Key below = *queries_->add(FindQuery{.text = "a", .scope = id("Products/Drinks")});
    EXPECT_THAT(run(everywhere), ElementsAre("Drinks", "Bread", "Ever"));
    EXPECT_THAT(run(below), ElementsAre("Tea", "Ale"));

    const std::string text = write();
    open(shop(), 500);
    EXPECT_THAT(read(text), ElementsAre());
    EXPECT_THAT(run(everywhere), ElementsAre("Drinks", "Bread", "Ever"));
    EXPECT_THAT(run(below), ElementsAre("Tea", "Ale"));
    EXPECT_EQ(write(), text);
}

}  // namespace
}  // namespace queries
