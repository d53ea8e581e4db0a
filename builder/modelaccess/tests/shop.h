// A model that is made from text files by the functions of this library alone, and its cubes read by the data server.
#pragma once

#include <filesystem>
#include <fstream>

#include "builder/modelaccess/runs.h"
#include "builder/modelaccess/tests/checks.h"
#include "dataserver/api/qmds.h"
#include "dataserver/util/value.h"

namespace modelaccess {

// Builds small models from text files written on the spot and reads finished cubes back as text.
// Each maker opens an Edit on a new object, fills in its settings and returns what update() gives,
// so a test can chain them: first a source, then the dimensions, measures and cubes that name its
// columns. Sales does this in its constructor for one fixed table. total() needs only the path of
// a cube and asks the data server, apart from the model.
struct Shop : TestModel {
    explicit Shop(PackageService* packages = nullptr) : TestModel(Empty, packages) {}

    std::string write(std::string_view name, std::string_view rows) const {
        std::ofstream(file(name), std::ios::binary) << rows;
        return file(name);
    }
    LwDataSource source(std::string_view name, std::string_view rows,
                        SourceType type = SourceType::DelimitedWithNames) const {
        Edit<LwDataSource> edit = model.newSource(type);
        edit->name = name;
        // The rows go to disk before update(), which fails for a source whose file is missing.
        edit->path = write(std::string(name) + ".csv", rows);
        return edit.update();
    }
    // One level for each column, from the top.
    LwDimension dimension(std::string_view name, std::initializer_list<const char*> columns) const {
        Edit<LwDimension> edit = model.newDimension();
        edit->name = name;
        // The dimension is stored first, since its levels are made on the primary drill-down of
        // the stored one.
        const LwDimension dimension = edit.update();
        for (const char* column : columns) {
            Edit<LwLevel> level = dimension.primaryDrillDown().newLevel();
            level->name = column;
            // The label is what ties the level to a column, so it must be spelled as in the
            // heading of the file.
            level->associations = {{.label = column}};
            level.update();
        }
        return dimension;
    }
    LwMeasure measure(std::string_view column, MeasureStorage storage = MeasureStorage::Default) const {
        Edit<LwMeasure> edit = model.newMeasure();
        edit->name = column;
        edit->storage = storage;
        edit->associations = {{.label = std::string(column)}};
        return edit.update();
    }
    LwCube cube(std::string_view name) const {
        Edit<LwCube> edit = model.newCube();
        edit->name = name;
        edit->file = file(std::string(name) + ".mdc");
        return edit.update();
    }
};

// Three products in two stores.
struct Sales : Shop {
    // Revenue adds up to 42: 37 for Notebooks and for Boston, 5 for Paper and for Dallas. Lined in
    // Boston comes twice, 10 and 7, so that a cube must add rows up to reach 17.
    static constexpr std::string_view Rows =
        "Line,Product,Store,Revenue\n"
        "Notebooks,Lined,Boston,10\nNotebooks,Sketchbook,Boston,20\nPaper,Letter,Dallas,5\nNotebooks,Lined,Boston,7\n";
    Sales() {
        source("Sales", Rows);
        dimension("Products", {"Line", "Product"});
        dimension("Stores", {"Store"});
        measure("Revenue");
        sales = cube("Sales");
    }
    LwCube sales;
};

// The total of a measure, or its value for one category; "NA" when there is none, "no cube" without the file.
inline std::string total(const std::string& path, const char* measure, const char* dimension = nullptr,
                         const char* category = nullptr) {
    std::string text = "no cube";
    if (const QmdsConnection cube = openCube(path)) {
        QmdsMeasure wanted{};
        EXPECT_EQ(qmdsFindMeasure(cube, measure, &wanted), 0) << measure;
        std::vector<QmdsId> place{wanted.id};
        if (dimension) {
            QmdsDimension found{};
            QmdsCategory member{};
            EXPECT_EQ(qmdsFindDimension(cube, dimension, &found), 0) << dimension;
            EXPECT_EQ(qmdsFindCategory(cube, found.id, category, &member), 0) << category;
            place.push_back(member.id);
        }
        // The query gets a bare pointer, so a zero ends the list of ids: the measure, then the
        // category if one was named.
        place.push_back(0);
        QmdsValue value;
        EXPECT_EQ(qmdsQuery(cube, place.data(), &value), 0);
        // The query was handed the address of value, which is looked at only after this flush.
        EXPECT_EQ(qmdsFlushQueries(cube), 0);
        char number[64] = "NA";
        // Ten significant digits hide the noise of binary fractions: 0.1 + 0.2 becomes "0.3", and
        // 42 has no decimals.
        if (qmds::isPresent(value.state)) std::snprintf(number, sizeof number, "%.10g", qmds::unpack(value).toDouble());
        text = number;
        qmdsClose(cube);
    }
    return text;
}

}  // namespace modelaccess
