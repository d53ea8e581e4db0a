// Reports on a small shop, whose cube can be built again with other ids and without some of its products.
#pragma once

#include <filesystem>
#include <fstream>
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

class ReportTest : public testing::Test {
  protected:
    std::string file(const char* name) const { return settings_.file(name); }
    void write(const char* name, const std::string& text) const { std::ofstream(file(name), std::ios::binary) << text; }

    // Tea, Ale and Bread sell 1, 2 and 4 in Y1 and ten times as much in Y2.
    std::string build(const std::vector<std::string>& without = {}) {
        queries::TreeCube shop{
            {{"Products", {}, {{.code = "All"}}},
             {"Years",
              {},
              {{.code = "Ever"}, {.code = "Y1", .parents = {"Ever"}}, {.code = "Y2", .parents = {"Ever"}}}}}};
        double value = 1;
        for (const char* code : {"Tea", "Ale", "Bread"}) {
            if (std::ranges::find(without, code) == without.end()) {
                shop.trees[0].members.push_back({.code = code, .parents = {"All"}});
                shop.rows.push_back({{code, "Y1"}, {value}});
                shop.rows.push_back({{code, "Y2"}, {value * 10}});
            }
            value *= 2;
        }
        std::filesystem::remove(file("shop.mdc"));
        shop.build(server.client(), file("shop.mdc"), firstId_ += 137);
        return file("shop.mdc");
    }

    std::unique_ptr<Report> open(const std::string& source, ReportOptions options = {}) {
        return std::make_unique<Report>(Program{server, user, reports, std::move(options)}, source);
    }

    // Cells by blanks, lines by "|".
    static std::string text(const Report& report) {
        std::ostringstream out;
        report.grid().writeText(out, {.column = " ", .line = "|", .quote = ""});
        return out.str();
    }

    template <class Edit>
    static bool change(Report& report, grid::UndoText text, Edit&& edit) {
        grid::Change change(report.grid(), text);
        if (edit(report.grid().edit()) != grid::Outcome::Done) return false;
        change.done();
        return true;
    }
    // "Products", or "Products/Tea" for what lies below it.
    static bool place(Report& report, grid::AxisId axis, const std::string& name) {
        const std::size_t slash = name.find('/');
        const cube::Dimension dimension = report.cube().dimension(name.substr(0, slash));
        const QmdsId category =
            (slash == name.npos ? dimension.root() : report.cube().find(dimension, name.substr(slash + 1))).id();
        return change(report, grid::UndoText::AddCategory, [&](grid::Editor& edit) {
            return edit.insert({axis, -1, 0}, {&category, 1}, grid::Insert::Replace);
        });
    }
    static bool rename(Report& report, grid::Place place, const std::string& label) {
        const grid::MemberRef member{place.axis, report.grid().axis(place.axis).at(place.position, place.level)};
        return change(report, grid::UndoText::RenameLabel,
                      [&](grid::Editor& edit) { return edit.rename(member, label); });
    }

    platform::SettingsFolder settings_;
    cube::DataServer server;
    ReportUser user;
    OpenReports reports;

  private:
    QmdsId firstId_ = 10;
};

}  // namespace report
