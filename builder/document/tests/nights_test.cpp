// Models that the program builds night after night, as a crontab does it: with late, corrected and missing rows, and
// killed now and then. Cubes that keep their rows have those of all nights, the others those of the last one.
#include <gmock/gmock.h>

#include <cmath>
#include <map>
#include <random>
#include <set>

#include "builder/document/tests/killed.h"
#include "builder/document/tests/program.h"
#include "builder/modelaccess/testhost/testmodel.h"
#include "dataserver/util/value.h"

namespace document {
namespace {

using testing::HasSubstr;
using testing::Not;

using Place = std::vector<std::pair<const char*, std::string>>;  // codes by dimension

// Reads single figures from a finished cube through the query interface. It holds the connection
// from construction to destruction and can't be copied, since a copy would close the same
// connection again.
class Figures {
  public:
    explicit Figures(const std::string& path) : application_(host_), cube_(modelaccess::openCube(path)) {
        EXPECT_NE(cube_, 0) << path;
    }
    ~Figures() { qmdsClose(cube_); }
    Figures(const Figures&) = delete;
    Figures& operator=(const Figures&) = delete;

    // NaN: there is none.
    double cell(const char* measure, const Place& place = {}) const {
        QmdsMeasure found{};
        EXPECT_EQ(qmdsFindMeasure(cube_, measure, &found), 0) << measure;
        // The query takes a list of ids: the measure first, then one category for each dimension
        // in the place. Dimensions that aren't named add nothing, so an empty place asks for the
        // total.
        std::vector<QmdsId> ids{found.id};
        for (const auto& [dimension, code] : place) {
            QmdsDimension record{};
            QmdsCategory category{};
            EXPECT_EQ(qmdsFindDimension(cube_, dimension, &record), 0) << dimension;
            EXPECT_EQ(qmdsFindCategory(cube_, record.id, code.c_str(), &category), 0) << code;
            ids.push_back(category.id);
        }
        // The list is passed without a length; this 0 ends it.
        ids.push_back(0);
        QmdsValue value;
        EXPECT_EQ(qmdsQuery(cube_, ids.data(), &value), 0);
        // The value may be looked at only after this flush, not right after the query.
        EXPECT_EQ(qmdsFlushQueries(cube_), 0);
        return qmds::isPresent(value.state) ? qmds::unpack(value).toDouble() : std::nan("");
    }

  private:
    // The order matters: the application is constructed with the host, and both are there before
    // the cube is opened and until it is closed.
    modelaccess::LwHost host_;
    LwApplication application_;
    QmdsConnection cube_;
};

// Two cubes that keep their rows. The second one has a measure that takes small numbers only.
constexpr const char* TwoCubes = R"(Name "Two"
DataSource "Sales" SourceType FlatFile_ColNames Source "sales.csv"
  OrgName "Shop" Origin Source Offset 0
  OrgName "Value" Origin Source Offset 1
Dimension "Shops"
Categories Root "Shops"
  Levels "Shop" Association "Shop"
Measure "Value" Storage Float64 Association "Value"
Measure "Small" Storage Int16 Association "Value"
Cube "All" MdcFile "all.mdc" IncrementalUpdate True MeasureInclude "Small" No
Cube "Small" MdcFile "small.mdc" IncrementalUpdate True
)";

// Its first question or message comes from the second cube, when the first one has its rows.
class WaitingHost : public modelaccess::LwHost {
  public:
    // Keeps a reference only, so the function has to outlive the host. Here it is the one that
    // killDuring hands to the work.
    explicit WaitingHost(const std::function<void()>& ready) : ready_(ready) {}
    // Reports that the moment has come and then sleeps until the kill, so no answer reaches the
    // build.
    Answer show(const Message&) override {
        ready_();
        pause();
        return Answer::Ok;
    }

  private:
    const std::function<void()>& ready_;
};

// The program dies at one of two moments: when the first cube has its rows and the second one
// asks, or when both are done but the model isn't saved. In both cases the next runs must add to
// each cube only what it still lacks.
TEST(Nights, AKilledOneGivesNoCubeItsRowsTwice) {
    for (const bool betweenCubes : {true, false}) {
        Program program("two");
        program.write("two.mdl", TwoCubes);
        program.write("sales.csv", "Shop,Value\nA,5\n");
        ASSERT_EQ(program.run("-n -s two.mdl"), 0) << program.said;
        // Each 20000 fits into the Int16 measure, but their sum of 40000 is above 32767. This
        // brings up the message of the second cube at which the host stops; a single 10 passes
        // without one, and the child dies after createCubes.
        program.write("sales.csv", betweenCubes ? "Shop,Value\nA,20000\nA,20000\n" : "Shop,Value\nA,10\n");
        killDuring([&](const auto& ready) {
            WaitingHost host(ready);
            Document document(host);
            document.open(program.file("two.mdl"));
            document.createCubes({.isSavedNext = true});
            ready();
            pause();
        });
        EXPECT_EQ(program.run("-n -s two.mdl"), 1) << program.said;  // it doesn't know the rows
        // Puts a harmless row in place of the two large ones. The first cube has taken those
        // already and must not read the file again, the second one still can.
        program.write("sales.csv", "Shop,Value\nA,10\n");
        EXPECT_EQ(program.run("-n -s -p two.mdl"), 0) << program.said;
        EXPECT_THAT(program.said, HasSubstr("'All' has got its new rows already"));
        // The first night left 5. Killed between the cubes, the first has 5 + 40000 and gets
        // nothing more; killed after both, it has 5 + 10.
        EXPECT_EQ(Figures(program.file("all.mdc")).cell("Value"), betweenCubes ? 40005 : 15);
        // 15 in both cases: the row of 10 is added now if the kill came before, and not again if
        // the cube had it already.
        EXPECT_EQ(Figures(program.file("small.mdc")).cell("Value"), 15);
        EXPECT_EQ(program.run("-n -s two.mdl"), 0) << program.said;
        EXPECT_THAT(program.said, Not(HasSubstr("already")));
        // The next ordinary night adds the same file once more, 15 + 10, which shows that the
        // notes of the interrupted run are used up.
        EXPECT_EQ(Figures(program.file("small.mdc")).cell("Value"), 25);
    }
}

TEST(Nights, TwoAtOnceAddTheirRowsOnce) {
    Program program("two");
    program.write("two.mdl", TwoCubes);
    program.write("sales.csv", "Shop,Value\nA,5\n");
    ASSERT_EQ(program.run("-n -s two.mdl"), 0) << program.said;
    modelaccess::ScriptedHost host;
    {
        // Within this block the test itself is the other session. Its document is gone at the end,
        // and the run that was refused can go through.
        Document document(host);
        document.open(program.file("two.mdl"), WorkCopy::Leave, {}, true);
        EXPECT_EQ(program.run("-n -s two.mdl"), 1);
        EXPECT_THAT(program.said, HasSubstr("another session has open"));
        EXPECT_EQ(program.run("-n -ox two.mdl"), 0) << program.said;  // it only reads
    }
    // Still the 5 of the first night: neither the refused run nor the one without cubes has added
    // rows.
    EXPECT_EQ(Figures(program.file("all.mdc")).cell("Value"), 5);
    EXPECT_EQ(program.run("-n -s two.mdl"), 0) << program.said;
    EXPECT_EQ(Figures(program.file("all.mdc")).cell("Value"), 10);
}

// ---- Whatever happens in a week

struct Row {
    // The month is a number such as 202304, which is also its category code; divided by 100 it
    // gives the code of the year, 2023.
    int month, shop;
    double value;
};
using Rows = std::vector<Row>;

// Keeps its own plain record of rows and places beside the program's cubes, and compares the two
// after each night. Files, kills and the choice of compared cells all draw from one generator, so
// an added or removed draw changes everything after it. The seed repeats the data, but how far a
// killed program got still depends on the machine.
class Week {
  public:
    Week(unsigned seed, const std::string& model) : random_(seed), model_(model) {
        // Fixed for the whole week, though the files tell of it only later.
        for (int shop = 0; shop < Shops; ++shop) cityOf_[shop] = draw(Cities);
        program_.write("week.mdl", ModelText);
        // The sources have to exist before the model is opened. Night 0 tells no city or country,
        // and its sales don't count, since the first real night writes the files anew before
        // anything is built.
        write(0);
        // The text model is ready as written. For another file name it is opened and saved once,
        // so that the nights run on that format.
        if (model_ == "week.mdl") return;
        modelaccess::LwHost host;
        Document document(host);
        document.open(program_.file("week.mdl"));
        document.save(program_.file(model_));
    }

    void night(int number) {
        SCOPED_TRACE("night " + std::to_string(number));
        const Rows rows = write(number);
        // About one night in three ends early, after 5 to 124 ms; 0 means that nobody kills it.
        const int lifetime = draw(3) == 0 ? 5 + draw(120) : 0;  // ms
        const std::string order = "-n -s " + model_;
        // The delay is padded to three digits by way of 1000: 5 becomes 1005, then "005", then a
        // sleep of 0.005 seconds. The shell runs the program in the background, kills it and
        // passes on its exit code; a program that was faster than the kill still gives its own.
        const int code =
            lifetime == 0
                ? program_.run(order)
                : program_.run(order, "true",
                               "& sleep 0." + std::to_string(1000 + lifetime).substr(1) + "; kill -9 $!; wait $!");
        // Shells report death by a signal as 128 plus its number, so 137 for SIGKILL.
        constexpr int Killed = 128 + 9;
        // Taking up the work copy on the same files must lead to the same cubes as a night without
        // a kill, wherever it struck. The checks below therefore make no difference between the
        // two.
        if (code == Killed)
            ASSERT_EQ(program_.run("-n -s -p " + model_), 0) << program_.said;
        else
            ASSERT_EQ(code, 0) << program_.said;
        // Added only now, so that the corrections drawn in write come from earlier nights.
        all_.insert(all_.end(), rows.begin(), rows.end());
        // Without rows both cubes stay as they are, with the places that were told until then.
        if (!rows.empty()) {
            last_ = rows;
            knownCities_ = cityIsTold_;
            knownCountries_ = countryIsTold_;
        }
        expectFigures("all.mdc", all_);
        expectFigures("last.mdc", last_);
    }

  private:
    static constexpr int Shops = 12, Cities = 5, Countries = 3;
    // Sales know only the shop; its city comes from the second source and the country from the
    // first. One column feeds four measures, so the same rows test sum, count, minimum and
    // average. Of the two cubes, only All is updated incrementally.
    static constexpr const char* ModelText = R"(Name "Week"
DataSource "Cities" SourceType FlatFile_ColNames Source "cities.csv"
  OrgName "Country" Origin Source Offset 0
  OrgName "City" Origin Source Offset 1
DataSource "Shops" SourceType FlatFile_ColNames Source "shops.csv"
  OrgName "City" Origin Source Offset 0
  OrgName "Shop" Origin Source Offset 1
DataSource "Sales" SourceType FlatFile_ColNames Source "sales.csv"
  OrgName "Date" Origin Source Offset 0 Class Date
  OrgName "Shop" Origin Source Offset 1
  OrgName "Value" Origin Source Offset 2
Dimension "Dates" DimType Date EarliestDate 20230101 LatestDate 20241231 Association "Date"
Categories Root "Dates"
  Levels "Year" DateFunction Year Generate Need Association "Date"
  Levels "Month" DateFunction Month Generate Need Association "Date"
Dimension "Places"
Categories Root "Places"
  Levels "Country" Association "Country"
  Levels "City" UniqueCategories True Association "City"
  Levels "Shop" UniqueCategories True Association "Shop"
Measure "Sum" Storage Float64 Decimals 2 Missing N/A Association "Value"
Measure "Number" Storage Float64 Rollup Count Missing N/A Association "Value"
Measure "Lowest" Storage Float64 Decimals 2 Rollup Minimum Missing N/A Association "Value"
Measure "Mean" Storage Float64 Decimals 4 Rollup Average Missing N/A Association "Value"
Cube "All" MdcFile "all.mdc" IncrementalUpdate True
Cube "Last" MdcFile "last.mdc"
)";

    // Gives 0 to choices - 1, so choices must be above zero. The standard fixes the sequence of
    // mt19937, and the plain remainder keeps the draws for a seed the same with every library.
    int draw(int choices) { return static_cast<int>(random_() % static_cast<unsigned>(choices)); }

    // The night's files. Cities and shops get their parents some nights after their first rows, and aren't told each
    // night; some nights have no rows.
    Rows write(int night) {
        std::string cities = "Country,City\n", shops = "City,Shop\n", sales = "Date,Shop,Value\n";
        // The chance grows with the night: one in four on the first, one in two on the second, and
        // from the fourth on each city is told. Shops, with five choices, get there on the fifth.
        for (int city = 0; city < Cities; ++city)
            if (draw(4) < night) {
                cities += "L" + std::to_string(city % Countries) + ",C" + std::to_string(city) + "\n";
                countryIsTold_.insert(city);
            }
        for (int shop = 0; shop < Shops; ++shop)
            if (draw(5) < night) {
                shops += "C" + std::to_string(cityOf_[shop]) + ",S" + std::to_string(shop) + "\n";
                // These sets only grow: a place told once stays told, even if a later file leaves
                // it out.
                cityIsTold_.insert(shop);
            }
        Rows rows;
        // The first night has 20 rows, so there is something to compare and to take back. Later a
        // quarter of the nights are empty by the first draw, the others have up to 39 rows.
        const int count = night == 1 ? 20 : draw(4) == 0 ? 0 : draw(40);
        for (int i = 0; i < count; ++i) {
            // Some take back what an earlier night had.
            if (!all_.empty() && draw(5) == 0) {
                const Row wrong = all_[static_cast<std::size_t>(draw(static_cast<int>(all_.size())))];
                // A correction is one more row with the opposite value. After 12.50 and -12.50 the
                // sum is 0, but the count is 2 and the lowest value -12.50. A correction can
                // itself be taken back, which makes it positive again.
                rows.push_back({wrong.month, wrong.shop, -wrong.value});
            } else {
                // Months run from 202301 to 202312 or from 202401 to 202412, which keeps them
                // within the dates of the model; values go from 0.00 to 999.99.
                rows.push_back({202301 + draw(2) * 100 + draw(12), draw(Shops), draw(100000) / 100.0});
            }
        }
        char line[64];
        for (const Row& row : rows) {
            // Days stop at 28, so that each exists in every month. The day isn't recorded in the
            // row, because the model has no level below the month.
            std::snprintf(line, sizeof line, "%d%02d,S%d,%.2f\n", row.month, 1 + draw(28), row.shop, row.value);
            sales += line;
        }
        program_.write("cities.csv", cities);
        program_.write("shops.csv", shops);
        program_.write("sales.csv", sales);
        return rows;
    }

    void expectFigures(const char* file, const Rows& rows) {
        // Rows by each cell they count in. Keys compare the dimension by the address of its name
        // and not by its text, so each name should be written at one spot only.
        std::map<Place, Rows> places;
        for (const Row& row : rows) {
            // All places that contain the row, the empty one being the whole dimension. For shop 3
            // in city 4, with everything known, these are "", S3, C4 and L1; with total, month and
            // year this row goes into twelve cells.
            std::vector<std::string> above{"", "S" + std::to_string(row.shop)};
            const int city = cityOf_[row.shop];
            // A shop whose city the cubes haven't learned yet counts only for itself and in the
            // total, and a country is reached only by way of a known city.
            if (knownCities_.contains(row.shop)) {
                above.push_back("C" + std::to_string(city));
                if (knownCountries_.contains(city)) above.push_back("L" + std::to_string(city % Countries));
            }
            for (const std::string& where : above)
                for (const int period : {0, row.month, row.month / 100}) {
                    Place place;
                    if (!where.empty()) place.emplace_back("Places", where);
                    if (period != 0) place.emplace_back("Dates", std::to_string(period));
                    places[place].push_back(row);
                }
        }
        const Figures figures(program_.file(file));
        for (const auto& [place, its] : places) {
            // The grand total is compared each time, of the other cells about one in six.
            if (!place.empty() && draw(6) != 0) continue;  // one of so many is compared
            double sum = 0, lowest = its.front().value;
            for (const Row& row : its) sum += row.value, lowest = std::min(lowest, row.value);
            const auto number = static_cast<double>(its.size());
            std::string where = file;
            for (const auto& [dimension, code] : place) where += " " + code;
            // Counts must match exactly. The other figures may differ a little, since they come
            // from decimals and from sums of doubles; the mean is allowed the most.
            EXPECT_NEAR(figures.cell("Sum", place), sum, 1e-4) << where;
            EXPECT_EQ(figures.cell("Number", place), number) << where;
            EXPECT_NEAR(figures.cell("Lowest", place), lowest, 1e-4) << where;
            EXPECT_NEAR(figures.cell("Mean", place), sum / number, 2e-3) << where;
        }
    }

    std::mt19937 random_;
    std::string model_;
    Program program_{"week"};
    std::map<int, int> cityOf_;
    // The first two hold what the files have said so far, the other two what the cubes can know of
    // it. They differ after nights without rows, which leave the cubes as they were.
    std::set<int> cityIsTold_, countryIsTold_, knownCities_, knownCountries_;
    Rows all_, last_;
};

TEST(Nights, GiveTheFiguresOfAPlainCalculation) {
    constexpr unsigned Weeks = 2;
    // Each random seed has a pair of weeks to itself: 3 gives 6 and 7, 4 gives 8 and 9. The first
    // is even and the second odd, so both model formats have their turn.
    const unsigned first = Weeks * GTEST_FLAG_GET(random_seed);  // others: --gtest_random_seed=<number>
    for (unsigned seed = first; seed < first + Weeks; ++seed) {
        SCOPED_TRACE(seed);
        Week week(seed, seed % 2 == 0 ? "week.mdl" : "week.lmi");
        for (int night = 1; night <= 7; ++night) {
            week.night(night);
            // An ASSERT inside night leaves only that function, and the figures are checked with
            // EXPECT. Without this stop, the remaining nights would build on a wrong cube and
            // repeat its errors.
            ASSERT_FALSE(testing::Test::HasFailure());
        }
    }
}

}  // namespace
}  // namespace document
