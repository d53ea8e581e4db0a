// Makes the model of a camping shop, and a cube of its sales.
//
//   shop FOLDER CUBE        reads FOLDER/products.csv and FOLDER/sales.csv, writes the file CUBE
#include <array>
#include <cstdio>
#include <string>

#include "builder/engine/dimension/timedimension.h"
#include "builder/engine/dimension/tree.h"
#include "builder/engine/model/association.h"
#include "builder/engine/model/cube.h"
#include "builder/engine/model/measure.h"
#include "builder/engine/model/source.h"
#include "builder/engine/port/actions.h"
#include "builder/engine/session/modelfiles.h"
#include "builder/language/preferences.h"

using namespace engine;

namespace {

// The settings are a copy that is read, changed and handed back through QueryOk, which can refuse
// them. The query joins the list only when they were accepted, and its columns come last because
// they are created for it. The first error ends the work and leaves in the model what was made so
// far.
MessageId addSource(const std::string& path, const char* name, std::initializer_list<const char*> columns) {
    const Ref<Query> query = QueryCreate();
    QuerySettings settings = querySettings(query);
    settings.name = name;
    settings.sourceType = SourceType::DelimitedWithNames;
    settings.clientPath = path;
    if (const MessageId error = QueryOk(query, settings); error != MessageId::None) return error;
    QueryListLink(query);
    std::uint32_t place = 0;
    for (const char* title : columns) {
        const Ref<Column> column = ColumnCreate(0, query, title, ColumnOrigin::Source);
        ColumnListLink(column);
        ColumnSettings layout = columnSettings(column);
        layout.name = title;
        // Offsets count from 0 in the order of the titles: of the products, Line gets 0, Product 1
        // and Description 2.
        layout.offset = place++;
        if (const MessageId error = ColumnOk(column, layout); error != MessageId::None) return error;
    }
    return MessageId::None;
}

// Levels fed by the columns of their names. The lowest one is known by its values alone, so a source may leave out what
// is above.
MessageId addDimension(const char* name, std::initializer_list<const char*> levels) {
    // The dimension is linked before it has levels, so a failure there returns before any of them
    // is made.
    const Ref<Dimension> dimension = DimensionCreate();
    DimensionSetName(dimension, name);
    if (const MessageId error = DimensionListLink(dimension); error != MessageId::None) return error;
    Ref<Level> level;
    for (const char* title : levels) {
        level = LevelCreateAfterInDrill(0, RootPrimaryDrill(dimension->root));
        LevelSetName(level, title);
        // A level finds its column by name alone, so a title here must be spelled like one that
        // addSource was given. Product stands in both sources, Line only among the products.
        AssociationSetObjectReferenceName(AssociationCreate(0, level, AssociationType::Column, AssociationRole::Source),
                                          title);
    }
    // After the loop this is the level of the last title, such as Product or Store. The list must
    // not be empty, or there would be no level to mark.
    return LevelSetUnique(level, true);
}

// Here the levels aren't listed by title as in addDimension. A single date column feeds the whole
// dimension, and the pattern says which periods become levels.
MessageId addDates(const char* name, const char* column) {
    const Ref<Dimension> dimension = DimensionCreate();
    DimensionSetName(dimension, name);
    if (const MessageId error = DimensionListLink(dimension); error != MessageId::None) return error;
    DimensionSettings settings = dimensionSettings(dimension);
    // The dimension is turned into a time dimension before DimensionDateLevels is called for it.
    settings.time = true;
    if (const MessageId error = DimensionOk(dimension, settings); error != MessageId::None) return error;
    DatePattern pattern;
    // Slots that the loop below doesn't name stay at None, so a new period needs both its
    // generation and its function set there.
    pattern.generation.fill(DateGeneration::None);
    for (const auto& [slot, function] : {std::pair{YearSlot, DateFunction::Year},
                                         {QuarterSlot, DateFunction::Quarter},
                                         {MonthSlot, DateFunction::Month}}) {
        pattern.generation[slot] = DateGeneration::Need;
        pattern.functions[slot] = function;
    }
    const Ref<Association> source = AssociationCreate(0, dimension, AssociationType::Column, AssociationRole::Source);
    AssociationSetObjectReferenceName(source, column);
    // The bounds are numbers built from year, month and day, and span two whole years. Sales
    // outside them need other bounds here.
    return DimensionDateLevels(dimension, source, 20230101, 20241231, pattern, RootPrimaryDrill(dimension->root),
                               false);
}

MessageId addMeasure(const char* name, unsigned decimals) {
    const Ref<Measure> measure = MeasureCreate();
    const Ref<Association> source = AssociationCreate(0, measure, AssociationType::Column, AssociationRole::Source);
    AssociationSetObjectReferenceName(source, name);
    MeasureSettings settings = measureSettings(measure);
    settings.name = name;
    settings.decimals = decimals;
    // Measures without decimals are kept as whole numbers: Quantity with 0 gets Int32, Revenue
    // with 2 gets Float64.
    settings.storage = decimals == 0 ? MeasureStorage::Int32 : MeasureStorage::Float64;
    if (const MessageId error = MeasureOk(measure, settings); error != MessageId::None) return error;
    MeasureListLink(measure);
    return MessageId::None;
}

// The sources come first, then the dimensions and measures that refer to their columns by name,
// and the cube last, when all that it is made of exists.
MessageId makeModel(const std::string& folder, const std::string& path) {
    MessageId error = CreateQMDIL("");
    // Runs a step only while there is no error. The first failure thus skips all later steps and
    // is the one that makeModel returns.
    const auto then = [&error](auto&& step) {
        if (error == MessageId::None) error = step();
    };
    then([&] { return addSource(folder + "/products.csv", "Products", {"Line", "Product", "Description"}); });
    then([&] {
        return addSource(folder + "/sales.csv", "Sales",
                         {"Date", "Product", "Country", "Store", "Quantity", "Revenue"});
    });
    then([] { return addDates("Dates", "Date"); });
    then([] { return addDimension("Products", {"Line", "Product"}); });
    then([] { return addDimension("Stores", {"Country", "Store"}); });
    then([] { return addMeasure("Revenue", 2); });
    then([] { return addMeasure("Quantity", 0); });
    then([&path] {
        const Ref<Cube> cube = CubeCreate();
        CubeSettings settings = cubeSettings(cube);
        settings.name = "Shop";
        settings.specifiedFileName = path;
        const MessageId failed = CubeOk(cube, settings);
        // As with queries and measures, only a cube whose settings were accepted joins the list,
        // from which the build in main takes its work.
        if (failed == MessageId::None) CubeListLink(cube);
        return failed;
    });
    return error;
}

}  // namespace

int main(int count, char** arguments) {
    if (count != 3) {
        std::fprintf(stderr, "usage: shop FOLDER CUBE\n");
        return 2;
    }
    language::GetMainPreferences().LoadPreferences();
    MessageId error = makeModel(arguments[1], arguments[2]);
    // The cube is built only from a complete model. A failure of either part is printed before the
    // model is closed.
    if (error == MessageId::None) error = ILActBuildCubes();
    if (error != MessageId::None)
        std::fprintf(stderr, "%s\n", language::Message_SubstituteParameters(error).text.c_str());
    CloseModelIL();
    // ShutDownApp stands first in the condition so that it also runs after an error; the other way
    // round, && would skip it. The status is 0 only when both went well.
    return ShutDownApp() == MessageId::None && error == MessageId::None ? 0 : 1;
}
