// Reports on a small shop, whose cube can be built again with other ids and without some of its products.
#pragma once

#include <filesystem>
#include <fstream>
#include <map>
#include <memory>
#include <sstream>
#include <string>
#include <vector>

#include <gmock/gmock.h>

#include "client/cube/cube.h"
#include "client/grid/grid.h"
#include "client/queries/tests/treecube.h"
#include "client/report/report.h"
#include "platform/paths/paths.h"
#include "platform/tests/settingsfolder.h"

namespace report {

// Gives each test its own settings folder, server, user and list of open reports. Reports from
// open() refer to these members, so they must be gone before the fixture is.
class ReportTest : public testing::Test {
  protected:
    std::string file(const char* name) const { return settings_.file(name); }
    // The stream is a temporary and closes at the end of the statement, so the text is on disk
    // when this returns.
    void write(const char* name, const std::string& text) const { std::ofstream(file(name), std::ios::binary) << text; }

    // Tea, Ale and Bread sell 1, 2 and 4 in Y1 and ten times as much in Y2.
    std::string build(const std::vector<std::string>& without = {}, const char* name = "shop.mdc") {
        queries::TreeCube shop{
            {{"Products", {}, {{.code = "All"}}},
             {"Years",
              {},
              {{.code = "Ever"}, {.code = "Y1", .parents = {"Ever"}}, {.code = "Y2", .parents = {"Ever"}}},
              qmds::FlagTimeDimension}}};
        double value = 1;
        for (const char* code : {"Tea", "Ale", "Bread"}) {
            if (std::ranges::find(without, code) == without.end()) {
                shop.trees[0].members.push_back({.code = code, .parents = {"All"}});
                shop.rows.push_back({{code, "Y1"}, {value}});
                shop.rows.push_back({{code, "Y2"}, {value * 10}});
            }
            // Doubles for products that are left out too, so the others keep their values: without
            // Ale, Bread still sells 4.
            value *= 2;
        }
        // The old cube must go first, so a test closes the reports on it before it builds again.
        std::filesystem::remove(file(name));
        // Each build shifts the ids by 137, so reports cannot rely on ids from an earlier cube.
        shop.build(server.client(), file(name), firstId_ += 137);
        // Only the ids of the latest build are kept; addCrowns() needs them for the years.
        ids_ = shop.ids;
        return file(name);
    }

    // Each value in dollars is worth twice as many crowns.
    void addCrowns() {
        // ASSERT_EQ needs a function without a result and leaves only this lambda, so the calls
        // after a failed one still run.
        const auto done = [](QmdsStatus status) { ASSERT_EQ(status, qmds::StatusOk); };
        // Alters shop.mdc in place, so build() must have run with its usual name. The additions
        // count once they are committed.
        const QmdsConnection cube = qmdsAlter(server.client(), file("shop.mdc").c_str(), nullptr, qmds::CreateSubcube,
                                              nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
        ASSERT_NE(cube, 0);
        // Lies inside the 137 ids set aside for this build, far above the few that the shop uses.
        const QmdsId dollar = firstId_ + 100, crown = dollar + 1;
        const QmdsCurrency currencies[] = {{"USA", dollar, 0, 0, 2, "Dollar"}, {"NOR", crown, 0, 0, 2, "Crown"}};
        for (const QmdsCurrency& each : currencies) done(qmdsInsertCurrency(cube, &each));
        done(qmdsSetDefaultCurrency(cube, dollar));
        for (const char* year : {"Years/Y1", "Years/Y2"}) {
            // The rate belongs to a year and a currency, so each year needs its own.
            const QmdsExchangeRate rate{ids_.at(year), crown, 2};
            done(qmdsInsertExchangeRate(cube, &rate));
        }
        done(qmdsCommit(cube));
        done(qmdsClose(cube));
    }

    std::unique_ptr<Report> open(const std::string& source, ReportOptions options = {}) {
        // Server, user and open reports are shared by the reports of a test, which lets them know
        // of each other's names.
        return std::make_unique<Report>(Program{server, user, reports, std::move(options)}, source);
    }

    // Cells by blanks, lines by "|".
    static std::string text(const Report& report) {
        std::ostringstream out;
        // No quotes, so a label with a blank looks like two cells: "Green tea 1" is one label and
        // one value.
        report.grid().writeText(out, {.column = " ", .line = "|", .quote = ""});
        return out.str();
    }

    template <class Edit>
    static bool change(Report& report, grid::UndoText text, Edit&& edit) {
        // Must stand before the edit. On any outcome but Done it is left without done(), and the
        // caller gets false.
        grid::Change change(report.grid(), text);
        if (edit(report.grid().edit()) != grid::Outcome::Done) return false;
        change.done();
        return true;
    }
    // "Products", or "Products/Tea" for what lies below it.
    static bool place(Report& report, grid::AxisId axis, const std::string& name) {
        const std::size_t slash = name.find('/');
        // Without a slash, find() gives npos and substr() takes the whole name, so both forms pass
        // through here.
        const cube::Dimension dimension = report.cube().dimension(name.substr(0, slash));
        const QmdsId category =
            (slash == name.npos ? dimension.root() : report.cube().find(dimension, name.substr(slash + 1))).id();
        return change(report, grid::UndoText::AddCategory, [&](grid::Editor& edit) {
            // Position -1 addresses the axis itself, and Replace puts the category in the place of
            // what the axis held.
            return edit.insert({axis, -1, 0}, {&category, 1}, grid::Insert::Replace);
        });
    }
    static bool rename(Report& report, grid::Place place, const std::string& label) {
        // The place is turned into a member first, so the label belongs to the member and follows
        // it when lines move.
        const grid::MemberRef member{place.axis, report.grid().axis(place.axis).at(place.position, place.level)};
        return change(report, grid::UndoText::RenameLabel,
                      [&](grid::Editor& edit) { return edit.rename(member, label); });
    }

    // Declared first and so destroyed last: the files stay until server, user and open reports are
    // gone.
    platform::SettingsFolder settings_;
    cube::DataServer server;
    ReportUser user;
    OpenReports reports;

  private:
    QmdsId firstId_ = 10;
    std::map<std::string, QmdsId> ids_;
};

}  // namespace report
