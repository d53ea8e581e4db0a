// Makes a cube of text files, through the builder's access layer alone. What the files hold decides dimensions and
// measures.
//
//   csvcube CUBE FILE...
#include <cstdio>
#include <filesystem>

#include "builder/modelaccess/application.h"
#include "builder/modelaccess/edit.h"
#include "builder/modelaccess/runs.h"

using namespace modelaccess;

namespace {

// Makes one cube out of delimited text files. main opens an application and hands its new model to
// build, which adds a source for each file, has designModel work on the model and then adds the
// cube and builds it. An LwError from any of these steps ends the run with its text and exit code
// 1.
std::string full(const char* path) {
    return std::filesystem::absolute(path);
}

void build(const LwModel& model, const char* path, int count, char** files) {
    for (int i = 0; i < count; ++i) {
        Edit<LwDataSource> source = model.newSource(SourceType::DelimitedWithNames);
        // stem() drops folder and extension, so data/sales.csv becomes a source named sales.
        source->name = std::filesystem::path(files[i]).stem();
        source->path = full(files[i]);
        source.update();
    }
    // Comes after the loop, because it can work only with the sources that the model has by then.
    designModel(model);
    Edit<LwCube> cube = model.newCube();
    cube->name = std::filesystem::path(path).stem();
    cube->file = full(path);
    cube.update();
    const BuildResult result = buildCubes(model);
    std::printf("%s is built, %u values couldn't be read.\n", path, result.conversionErrors);
}

}  // namespace

int main(int count, char** arguments) {
    if (count < 3) {
        std::fprintf(stderr, "usage: csvcube CUBE FILE...\n");
        return 2;
    }
    LwHost host;
    try {
        LwApplication application(host);
        // With "csvcube shop.cube a.csv b.csv" count is 4, so build gets 2 files, beginning at
        // arguments[2].
        build(application.newModel(), arguments[1], count - 2, arguments + 2);
    } catch (const LwError& error) {
        std::fprintf(stderr, "%s\n", error.what());
        return 1;
    }
}
