// A small model that is built into cubes, and the cubes read back.
#pragma once

#include <fstream>

#include <gtest/gtest.h>

#include "builder/engine/build/actions.h"
#include "builder/engine/build/cubewriter.h"
#include "builder/engine/dimension/tests/testdimension.h"
#include "builder/engine/dimension/timedimension.h"
#include "builder/engine/model/cube.h"
#include "builder/engine/model/tests/testsource.h"
#include "builder/engine/session/engine.h"
#include "dataserver/api/qmds.h"
#include "dataserver/util/value.h"

namespace engine {

// Owns its connection and closes it at the end. It cannot be copied, as two of them would close
// the same one.
class BuiltCube {
  public:
    // Takes over a connection that is open already; the caller must not close it as well.
    explicit BuiltCube(QmdsConnection open) : cube_(open) {}
    explicit BuiltCube(const std::string& path) : cube_(OpenQmds(path, {})) {
        char text[512] = "";
        // There is no connection to ask when opening has failed, so the reason is asked for with
        // 0. The text starts empty so that it can be printed either way.
        if (cube_ == 0) qmdsExplain(0, text, sizeof text);
        EXPECT_NE(cube_, 0) << text;
    }
    ~BuiltCube() { qmdsClose(cube_); }
    BuiltCube(const BuiltCube&) = delete;
    BuiltCube& operator=(const BuiltCube&) = delete;

    QmdsConnection connection() const { return cube_; }
    // The value where these categories meet, by dimension and code; "NA" when there is none.
    std::string cell(const char* measure, const std::vector<std::pair<const char*, const char*>>& place = {}) {
        std::vector<QmdsId> ids;
        QmdsMeasure found{};
        EXPECT_EQ(qmdsFindMeasure(cube_, measure, &found), 0) << measure;
        // The query is a list of ids ended by 0: the measure, then one category for each dimension
        // named. A place in Stores gives {measure, store, 0}. A dimension that is not named counts
        // as a whole.
        ids.push_back(found.id);
        for (const auto& [dimension, code] : place) {
            QmdsDimension record{};
            QmdsCategory category{};
            EXPECT_EQ(qmdsFindDimension(cube_, dimension, &record), 0) << dimension;
            EXPECT_EQ(qmdsFindCategory(cube_, record.id, code, &category), 0) << code;
            ids.push_back(category.id);
        }
        ids.push_back(0);
        QmdsValue value;
        EXPECT_EQ(qmdsQuery(cube_, ids.data(), &value), 0);
        // The value is looked at only after the flush, so it has to stay in place until then.
        EXPECT_EQ(qmdsFlushQueries(cube_), 0);
        if (!qmds::isPresent(value.state)) return qmds::isMissing(value.state) ? "NA" : "error";
        char text[64];
        // Up to ten digits are written, without zeros at the end: 42 gives "42", 4000000001 stays
        // whole. A longer number would be rounded and get an exponent, as 12345678901 becomes
        // "1.23456789e+10".
        std::snprintf(text, sizeof text, "%.10g", qmds::unpack(value).toDouble());
        return text;
    }

  private:
    QmdsConnection cube_;
};

// A time dimension whose levels take their dates from a column, as the data needs them.
inline Ref<Dimension> makeDates(std::string_view name, std::string_view column,
                                std::initializer_list<DateFunction> functions, std::uint32_t from, std::uint32_t to) {
    const Ref<Dimension> dimension = makeDimension(name);
    DimensionSettings settings = dimensionSettings(dimension);
    // The dimension is made without levels and turned into one of time, with its range, before the
    // levels of dates are added.
    settings.time = true;
    settings.earliestDate = from;
    settings.latestDate = to;
    EXPECT_EQ(DimensionOk(dimension, settings), MessageId::None);
    const Ref<Association> source = AssociationCreate(0, dimension, AssociationType::Column, AssociationRole::Source);
    AssociationSetObjectReferenceName(source, column);
    DatePattern pattern;
    // Periods that are not asked for get no level. Year and Month alone fill two slots and leave
    // that of the quarter at None.
    pattern.generation.fill(DateGeneration::None);
    for (const DateFunction function : functions) {
        // The slot follows from the function, so the order in the list does not matter. Whatever
        // is not named here goes to the slot of days.
        const DateSlot slot = function == DateFunction::Year      ? YearSlot
                              : function == DateFunction::Quarter ? QuarterSlot
                              : function == DateFunction::Month   ? MonthSlot
                              : function == DateFunction::Week    ? WeekSlot
                                                                  : DaySlot;
        pattern.generation[slot] = DateGeneration::Need;
        pattern.functions[slot] = function;
    }
    EXPECT_EQ(DimensionDateLevels(dimension, source, from, to, pattern, {}, false), MessageId::None);
    return dimension;
}

// A cube with all dimensions and measures of the model.
inline Ref<Cube> makeCube(std::string_view name, const std::string& path) {
    const Ref<Cube> cube = CubeCreate();
    CubeSettings settings = cubeSettings(cube);
    settings.name = name;
    settings.specifiedFileName = path;
    settings.optimize = Optimize::AutoPartition;
    EXPECT_EQ(CubeOk(cube, settings), MessageId::None);
    CubeListLink(cube);
    return cube;
}

// Text files with the rows of its sources.
struct BuildModel {
    std::string write(const char* file, std::string_view rows) const {
        const std::string path = model.file(file);
        // The stream is a temporary, so the file is written and closed before the path is
        // returned. An existing file is replaced, which is how tests change the rows between two
        // builds.
        std::ofstream(path) << rows;
        return path;
    }
    Ref<Query> source(const char* name, std::initializer_list<const char*> columns, std::string_view rows) const {
        const Ref<Query> query = makeQuery(name, columns);
        // The file is called after the source: "Sales" reads Sales.csv, and a later write() to
        // that name gives it new rows.
        QuerySetClientPath(query, write((std::string(name) + ".csv").c_str(), rows));
        return query;
    }
    // The same path at each call. A second cube in the same model needs another one.
    std::string cubePath() const { return model.file("sales.mdc"); }

    TestModel model;
};

}  // namespace engine
