// Makes, checks and deletes the sources, measures, user classes and cubes of a large model, and of one a tenth as
// large. The time for each object must not grow with the model.
#include <string>
#include <vector>

#include "bench/measure.h"
#include "builder/engine/model/association.h"
#include "builder/engine/testhost/testmodel.h"

using namespace engine;

namespace {

// secondsForModel divides all of these but Columns by its share, so they should stay multiples of
// 10. A query keeps its 100 columns in the small model too, and the work for each object remains
// the same.
constexpr int Queries = 500, Columns = 100, Measures = 5'000, UserClasses = 2'000, Cubes = 200;

// Any outcome but None ends the process, so a failed step can't pass for a fast one.
void require(Outcome error) {
    if (error == MessageId::None) return;
    std::fprintf(stderr, "%s\n", error.text().c_str());
    std::exit(1);
}

// Every query has the same names of columns, as the periods of one table have.
void makeQuery(int number) {
    const Ref<Query> query = QueryCreate();
    // The settings are read whole, changed and handed back through QueryOk, so what isn't set here
    // keeps the value it was created with. The other objects are made in the same way.
    QuerySettings settings = querySettings(query);
    settings.name = "Query " + std::to_string(number);
    settings.sourceType = SourceType::Delimited;
    require(QueryOk(query, settings));
    QueryListLink(query);
    for (int i = 0; i < Columns; ++i) {
        const std::string name = "Column " + std::to_string(i);
        const Ref<Column> column = ColumnCreate(0, query, name, ColumnOrigin::Source);
        ColumnListLink(column);
        ColumnSettings layout = columnSettings(column);
        layout.name = name;
        layout.offset = static_cast<std::uint32_t>(i);
        require(ColumnOk(column, layout));
    }
}

void makeMeasure(int number) {
    const Ref<Measure> measure = MeasureCreate();
    const Ref<Association> column = AssociationCreate(0, measure, AssociationType::Column, AssociationRole::Source);
    // The queries' columns have other names, so this reference is a name without a column behind
    // it. secondsForModel sets batchSpecifications before any measure is made.
    AssociationSetObjectReferenceName(column, "Measure column " + std::to_string(number));
    MeasureSettings settings = measureSettings(measure);
    settings.name = "Measure " + std::to_string(number);
    // Goes round the values 1 to 9: measure 8 gets 9, and measure 9 gets 1 again.
    settings.rollup = static_cast<Rollup>(1 + number % 9);
    require(MeasureOk(measure, settings));
    MeasureListLink(measure);
}

// Each has up to ten below it.
void makeUserClass(std::vector<Ref<UserClass>>& classes) {
    const Ref<UserClass> user = UserCreate();
    const std::string name = "Class " + std::to_string(classes.size());
    require(UserEditUserName(user, name));
    UserSetUserName(user, name);
    UserListLink(user);
    // The size is the number of the new class, which joins the list only afterwards. Classes 1 to
    // 10 go below class 0, and class 25 below (25 - 1) / 10 = 2. Class 0 has no parent.
    if (!classes.empty()) UserAddSubUser(classes[(classes.size() - 1) / 10], user);
    classes.push_back(user);
}

void makeCube(int number) {
    const Ref<Cube> cube = CubeCreate();
    CubeSettings settings = cubeSettings(cube);
    settings.name = "Cube " + std::to_string(number);
    require(CubeOk(cube, settings));
    CubeListLink(cube);
}

// Returns the time for a model with 1 / share of the objects. Each call has a test model of its
// own, and making it isn't timed.
double secondsForModel(int share) {
    const TestModel model;
    session().batchSpecifications = true;  // the measures' columns come later
    return bench::seconds([share] {
        for (int i = 0; i < Queries / share; ++i) makeQuery(i);
        for (int i = 0; i < Measures / share; ++i) makeMeasure(i);
        std::vector<Ref<UserClass>> classes;
        for (int i = 0; i < UserClasses / share; ++i) makeUserClass(classes);
        for (int i = 0; i < Cubes / share; ++i) makeCube(i);
        // An empty reference asks for the first measure, and an empty answer ends the walk.
        for (Ref<Measure> measure; (measure = MeasureNextMeasure(measure));)
            require(MeasureVerify(measure, measureSettings(measure)));
        while (const Ref<UserClass> user = UserNextUser({})) require(UserDelete(user));
        while (const Ref<Cube> cube = CubeNextCube({})) require(CubeDelete(cube));
        while (const Ref<Measure> measure = MeasureNextMeasure({})) require(MeasureDelete(measure));
        while (const Ref<Query> query = QueryNextQuery({})) require(QueryDelete(query));
    });
}

}  // namespace

int main() {
    constexpr int Smaller = 10;
    // Ten times the small model's time is what the large one takes if the cost of an object stays
    // the same, a ratio of 1. A cost that grew with the model would bring it towards 10.
    const double large = secondsForModel(1), small = secondsForModel(Smaller) * Smaller;
    const double ratio = bench::printRatio("large model", large, "ten small ones", small);
    // Up to twice the time is allowed for; beyond that the exit code tells of the failure.
    return ratio <= 2 ? 0 : 1;
}
