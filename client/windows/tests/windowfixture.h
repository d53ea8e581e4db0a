// Quellmark's window with the sales cube of dataserver/api/tests/salescube.h open, used as a person would.
#pragma once

#include <functional>
#include <sstream>
#include <string>

#include <gtest/gtest.h>
#include <QScrollBar>

#include "client/cube/dataserver.h"
#include "client/grid/grid.h"
#include "client/windows/program/clientwindow.h"
#include "client/windows/report/reportview.h"
#include "client/windows/report/reportwindow.h"
#include "dataserver/api/tests/salescube.h"
#include "desktop/testing/testing.h"
#include "platform/tests/settingsfolder.h"

namespace windows {

// Each test gets its own settings folder, cube and window. SetUp writes the cube and its names
// before the window is given the path, and the finders turn what a test looks for into a point on
// the paper that can be clicked.
class WindowTest : public testing::Test {
  protected:
    void SetUp() override {
        // A local of SetUp, gone when it ends; what the window gets of the cube is its path.
        const cube::DataServer server;
        salescube::build(server.client(), path);
        addLongNames(server.client());
        desktop::test::open(window, 1000, 700);
        window.openArgument("/E=" + path);
        desktop::test::settle();
        ASSERT_TRUE(window.active());
    }

    // By which categories are searched.
    void addLongNames(QmdsClient client) const {
        const QmdsConnection cube = qmdsAlter(client, path.c_str(), nullptr, qmds::CreateSubcube, nullptr, nullptr,
                                              nullptr, nullptr, nullptr, nullptr);
        for (const auto& [id, name] : salescube::names())
            qmdsInsertText(cube, static_cast<std::uint16_t>(salescube::kindOf(id)), id,
                           static_cast<std::uint16_t>(qmds::TextKind::Label), name);
        ASSERT_EQ(qmdsCommit(cube), qmds::StatusOk);
        ASSERT_EQ(qmdsClose(cube), qmds::StatusOk);
    }

    ReportWindow& report() { return *window.active(); }
    grid::Grid& grid() { return report().report().grid(); }
    page::Page& page() { return report().view().page(); }
    QWidget& paper() { return *report().view().viewport(); }

    // Cells by blanks, lines by "|".
    std::string text() {
        std::ostringstream out;
        grid().writeText(out, {.column = " ", .line = "|", .quote = ""});
        return out.str();
    }

    // A little inside of what is looked for.
    QPoint find(const std::function<bool(const page::Hit&)>& isWanted) {
        desktop::test::settle();
        constexpr int Inside = 5;
        // Goes from the top down and from left to right at every second pixel, so the topmost
        // match wins, then the leftmost. A first match at (31, 7) gives (36, 12); a thing one
        // pixel wide or high can be missed.
        for (int y = 1; y < paper().height(); y += 2)
            for (int x = 1; x < paper().width(); x += 2)
                if (isWanted(page().hit(report().view().point(QPointF(x, y))))) return {x + Inside, y + Inside};
        // Marks the test as failed but lets it go on, with the point (0, 0).
        ADD_FAILURE() << "not in sight";
        return {};
    }
    QPoint heading(const std::string& label) {
        return find([&](const page::Hit& hit) {
            if (hit.what != page::Hit::What::Heading) return false;
            const grid::Axis& axis = grid().axis(hit.place.axis);
            return axis.label(axis.at(hit.place.position, hit.place.level)) == label;
        });
    }

    // The order of these members counts: the path needs the folder and the window needs the
    // registry. They go in reverse, the window first and the folder last.
    platform::SettingsFolder settings;
    const std::string path = settings.file("sales.mdc");
    const Registry registry = allParts();
    ClientWindow window{registry};
};

}  // namespace windows
