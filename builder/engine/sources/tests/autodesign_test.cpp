/*
 * Writes small text files, loads their columns into a query, runs ILAutoDesign and compares the
 * model that comes out. The fixture makes the source, and designed() turns all dimensions, levels
 * and measures into one line of text. The generated rows matter: how often values repeat and which
 * belong together is what the expected design rests on.
 */
#include "builder/engine/sources/autodesign.h"

#include <gtest/gtest.h>

#include <fstream>

#include "builder/engine/dimension/tests/testdimension.h"
#include "builder/engine/model/tests/testsource.h"
#include "builder/engine/sources/designsample.h"
#include "builder/engine/sources/sourcecolumns.h"
#include "builder/language/preferences.h"

namespace engine {
namespace {

// "Region>City(Name)": the levels of each dimension, with the column that labels them.
std::string designed() {
    // Each dimension ends in a semicolon and each measure in a blank, so a model without both
    // gives an empty text.
    std::string told;
    for (Ref<Dimension> dimension; (dimension = DimensionNextDimension(dimension));) {
        told += DimensionGetName(dimension) + ":";
        for (Ref<Level> level; (level = DimensionNextLevel(dimension, level));) {
            told += " " + LevelGetName(level);
            const Ref<Association> label =
                LevelNextAssociation(level, {}, AssociationType::Column, AssociationRole::Label);
            if (label) told += "(" + AssociationGetObjectReferenceName(label) + ")";
        }
        told += "; ";
    }
    for (Ref<Measure> measure; (measure = MeasureNextMeasure(measure));) told += MeasureGetName(measure) + " ";
    return told;
}

class AutoDesignTest : public testing::Test {
  protected:
    Ref<Query> makeSource(const char* columns, const std::function<std::string(int row)>& row) {
        std::ofstream file(model.file("sales.csv"));
        file << columns << '\n';
        for (int i = 0; i < 500; ++i) file << row(i) << '\n';
        // Closed before the engine reads it, or the last rows might still be in the stream's
        // buffer.
        file.close();
        const Ref<Query> query = QueryCreate();
        QuerySettings settings = querySettings(query);
        settings.name = "Sales";
        settings.sourceType = SourceType::DelimitedWithNames;
        settings.clientPath = model.file("sales.csv");
        EXPECT_EQ(QueryOk(query, settings), MessageId::None);
        QueryListLink(query);
        EXPECT_EQ(DoLoadColumns(query), MessageId::None);
        return query;
    }
    TestModel model;
};

TEST_F(AutoDesignTest, APlainFileBecomesAModel) {
    const Ref<Query> query = makeSource("Day,Region,City code,City,Product,Price,Units", [](int i) {
        // 7 and 50 share no factor, so 500 rows give 50 cities ten times each. The region follows
        // from the city: row 1 has city 7, thus R2, C7 and "City of 7".
        const int city = i * 7 % 50;
        char day[16];
        // Days run to 28 and months to 12, so each date exists. Row 12 gives 13/01/2025, which
        // can't have the month first.
        std::snprintf(day, sizeof day, "%02d/%02d/2025", 1 + i % 28, 1 + i % 12);
        return std::string(day) + ",R" + std::to_string(city % 5) + ",C" + std::to_string(city) + ",City of " +
               std::to_string(city) + ",P" + std::to_string(i * i % 11) + "," + std::to_string(i * 3 % 97) + ".25," +
               std::to_string(i % 40 - 5);
    });
    ASSERT_EQ(ILAutoDesign(), MessageId::None);
    // City code and City go together one to one, so they make one level and City becomes its
    // label.
    EXPECT_EQ(designed(), "Day: Year Quarter Month; Region: Region City code(City); Product: Product; Price Units ");
    EXPECT_NE(
        model.host.textOf(MessageId::UseDetectedDateFormat).find("'Day' contains date values in the format 'DMY'"),
        std::string::npos);
    EXPECT_EQ(ColumnFormat(QueryFindColumnByName(query, "Day")), DateInput::Dmy);
    // What is designed already stays as it is.
    const std::string before = designed();
    ASSERT_EQ(ILAutoDesign(), MessageId::None);
    EXPECT_EQ(designed(), before);
}

TEST_F(AutoDesignTest, NamesTellWhatANumberIs) {
    // Rank has just the values 0 to 2, yet the pattern *rank makes it a measure. The unnamed
    // stream closes at the end of this statement, before the design needs the file.
    std::ofstream(model.file("names.pat")) << "[measures]\n*rank\n[qualifiers]\ncustomer*\n";
    language::GetPrefStructPtr()->patternPath = model.file("names.pat");
    makeSource("Customer no,Rank,Kind",
               [](int i) { return std::to_string(i) + "," + std::to_string(i % 3) + ",K" + std::to_string(i % 4); });
    ASSERT_EQ(ILAutoDesign(), MessageId::None);
    EXPECT_NE(designed().find("; Rank "), std::string::npos) << designed();
}

TEST_F(AutoDesignTest, AnAbortEndsTheWholeRun) {
    makeSource("Kind,Units", [](int i) { return "K," + std::to_string(i); });
    // The run is stopped on its way and must leave neither dimensions nor measures behind.
    model.host.abortAt(3);
    EXPECT_EQ(ILAutoDesign(), MessageId::Cancelled);
    EXPECT_EQ(designed(), "");
    const Ref<Query> empty = makeQuery("Empty");
    EXPECT_TRUE(empty);
    // With the abort taken back, the run gets as far as the query without columns, and that one is
    // enough to fail it although Sales has some.
    model.host.abortAt(0);
    EXPECT_EQ(ILAutoDesign(), MessageId::AutoDesignWithoutColumns);
}

}  // namespace
}  // namespace engine
