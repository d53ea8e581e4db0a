// Drags of model objects between the views of the window.
#pragma once

#include <fstream>

#include "builder/windows/tests/builderfixture.h"
#include "builder/windows/views/map/dimensionmap.h"
#include "desktop/lists/tree.h"
#include "testfiles/sourcefolder.h"

namespace windows {

struct Drags : Builder {
    desktop::Tree& tree(int view) { return dynamic_cast<desktop::Tree&>(*window.showView(view)->focusProxy()); }
    DimensionMap& map() { return dynamic_cast<DimensionMap&>(*window.showView(DimensionMapView)->focusProxy()); }

    // The model that has something of every kind of object, but for sources that no model can have any more.
    bool openEverything() {
        std::ifstream lines(MIRVANE_SOURCE_DIR "/builder/engine/text/tests/everything.mdl");
        std::ofstream text(file("everything.mdl"));
        for (std::string line; std::getline(lines, line);)
            if (!line.starts_with("KelvaneManager")) text << line << '\n';
        text.close();
        return window.open(file("everything.mdl"));
    }

    // The middle of an object's row. Its branch opens.
    QPoint rowOf(int view, const LwObject& object) {
        desktop::Tree& rows = tree(view);
        if (const auto column = object.as<LwColumn>()) rows.setOpen(column.source().id(), true);
        EXPECT_TRUE(rows.select(object.id())) << object.name();
        desktop::test::settle();
        return rows.visualRect(rows.currentIndex()).center();
    }

    // From a tree to a place on the map, or to another object of a tree; without one below all rows.
    Qt::DropAction drag(int from, const LwObject& object, QPoint onMap, std::function<void()> over = {}) {
        const QPoint begin = rowOf(from, object);
        return desktop::test::drag(*tree(from).viewport(), begin, *map().viewport(), onMap, std::move(over));
    }
    Qt::DropAction drag(int from, const LwObject& object, int to, const LwObject& target) {
        desktop::Tree& there = tree(to);
        const QPoint end = target ? rowOf(to, target) : QPoint(there.width() / 2, there.viewport()->height() - 5);
        const QPoint begin = rowOf(from, object);
        return desktop::test::drag(*tree(from).viewport(), begin, *there.viewport(), end);
    }
};

}  // namespace windows
