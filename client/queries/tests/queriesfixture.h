// A report's queries over a cube that a test describes, and what a report file holds of them.
#pragma once

#include <optional>
#include <sstream>
#include <string>
#include <vector>

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "client/queries/queries.h"
#include "client/queries/tests/testnames.h"
#include "client/queries/tests/treecube.h"
#include "platform/tests/settingsfolder.h"

namespace queries {

// Keeps a data server, one open cube and its queries for a test. The members are destroyed in
// reverse order, so the queries go before the cube, and the cube before the host and server it was
// opened with.
class QueriesTest : public testing::Test {
  protected:
    using Codes = std::vector<std::string>;

    void open(TreeCube model, QmdsId firstId = 10) {
        // The old queries go before the cube they were created over.
        queries_.reset();
        cube_.reset();
        model_ = std::move(model);
        // The first id is part of the file name, so a cube rebuilt with other ids gets a file of
        // its own.
        const std::string path = settings_.file(("cube" + std::to_string(firstId) + ".mdc").c_str());
        model_.build(server_.client(), path, firstId);
        cube_.emplace(server_, cube::OpenRequest{.source = path, .host = &host_});
        queries_.emplace(*cube_);
    }
    QmdsId id(const std::string& name) const { return model_.ids.at(name); }

    Codes codes(const std::vector<QmdsId>& ids) const {
        Codes codes;
        for (const QmdsId id : ids) codes.push_back(cube_->category(id).code());
        return codes;
    }
    // The query is removed again, so a test can run many without filling the collection or
    // disturbing later keys.
    Codes run(const Definition& definition) {
        const Key key = *queries_->add(definition);
        const Codes found = codes(queries_->run(key).ids);
        EXPECT_TRUE(queries_->remove(key));
        return found;
    }

    // The names are saved after the queries, which ask for them while being written; read() loads
    // them first for the same reason.
    std::string write() {
        TestNames names(*cube_);
        pugi::xml_document document;
        queries_->write(document.append_child("ReportSettings"), names);
        names.write(document.first_child());
        std::ostringstream text;
        document.save(text);
        return text.str();
    }
    std::vector<std::string> read(const std::string& text, bool restoring = false) {
        pugi::xml_document document;
        EXPECT_TRUE(document.load_string(text.c_str()));
        TestNames names(*cube_);
        names.read(document.first_child());
        return queries_->read(document.first_child(), names, restoring);
    }

    struct Host : cube::CubeHost {
        int questions = -1;  // Escape is pressed after so many; never
        // With 2 the first two questions get no and the third yes; the counter is then -1 and
        // stays there.
        bool cancelled() override { return questions >= 0 && questions-- == 0; }
    };

    platform::SettingsFolder settings_;
    cube::DataServer server_;
    Host host_;
    TreeCube model_;
    std::optional<cube::Cube> cube_;
    std::optional<Queries> queries_;
};

}  // namespace queries
