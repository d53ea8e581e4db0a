// Prints a model as a tree. With two names it renames a measure, and saves the model when a file is given.
//
//   modeltree shop/shop.mdl
//   modeltree shop/shop.mdl Revenue Turnover new.mdl
#include <cstdio>
#include <filesystem>

#include "builder/modelaccess/application.h"
#include "builder/modelaccess/edit.h"

using namespace modelaccess;

namespace {

// Opens a model, renames a measure if asked to, and prints what the model holds, indented by
// depth. printTree runs last and reads the model itself, so it shows the new name whether or not a
// file was written. An LwError from any step is printed by main, which then returns 1.
void print(int depth, const LwObject& object) {
    // The width pads an empty string, so depth 2 gives four spaces.
    std::printf("%*s%s\n", 2 * depth, "", object.name().c_str());
}

void printTree(const LwModel& model) {
    print(0, model);
    for (const LwDimension& dimension : model.dimensions()) {
        print(1, dimension);
        // The drill-downs get no line of their own; their levels stand right below the dimension.
        for (const LwDrillDown& path : dimension.drillDowns())
            for (const LwLevel& level : path.levels()) print(2, level);
    }
    for (const LwMeasure& measure : model.measures()) print(1, measure);
    for (const LwDataSource& source : model.sources()) {
        print(1, source);
        for (const LwColumn& column : source.columns()) print(2, column);
    }
    for (const LwCube& cube : model.cubes()) print(1, cube);
}

}  // namespace

int main(int count, char** arguments) {
    // 2 only prints, 4 renames and 5 also saves. 3 would be a measure without its new name.
    if (count != 2 && count != 4 && count != 5) {
        std::fprintf(stderr, "usage: modeltree MODEL [MEASURE NAME [FILE]]\n");
        return 2;
    }
    LwHost host;
    try {
        LwApplication application(host);
        const LwModel model = application.openModel(std::filesystem::absolute(arguments[1]));
        if (count > 2) {
            Edit<LwMeasure> edit(model.measures().find(arguments[2]));
            edit->name = arguments[3];
            edit.update();
        }
        // Without a file the renaming shows only in the printout.
        if (count == 5) model.save(std::filesystem::absolute(arguments[4]));
        printTree(model);
    } catch (const LwError& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
