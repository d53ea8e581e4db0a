// A cube of a few rows, to build again and to update.
#pragma once

#include <filesystem>

#include "builder/engine/build/tests/buildmodel.h"

namespace engine {

// Sets up a small cube of two source rows, with revenues of 10 and 5, for tests that build it more
// than once. SetUp() makes the model but builds nothing: made() does that, and cell() and files()
// then look at what lies at the cube's path.
class Updates : public testing::Test {
  protected:
    void SetUp() override {
        build.source("Sales", {"Line", "Product", "Revenue"},
                     "Line,Product,Revenue\nNotebooks,Lined,10\nPaper,Letter,5\n");
        makeDimension("Products", {"Line", "Product"});
        makeMeasure("Revenue", "Revenue");
        cube = makeCube("Sales", build.cubePath());
    }
    void makeIncremental() {
        CubeSettings settings = cubeSettings(cube);
        settings.incrementalUpdate = true;
        ASSERT_EQ(CubeOk(cube, settings), MessageId::None);
    }
    // Gives the text of the error, or an empty string when the build went well, so a test that
    // compares it with "" prints the reason.
    static std::string made() {
        const Outcome error = ILActBuildCubes();
        return error == MessageId::None ? "" : error.text();
    }
    std::string cell(const char* product = nullptr) const {
        // Opened anew for each call, so the value comes from the file as it is now. Without a
        // product it is the total: 15 for the rows of SetUp().
        BuiltCube open(build.cubePath());
        return product ? open.cell("Revenue", {{"Products", product}}) : open.cell("Revenue");
    }
    // What is left beside the cube.
    std::vector<std::string> files() const {
        std::vector<std::string> names;
        for (const auto& file :
             std::filesystem::directory_iterator(std::filesystem::path(build.cubePath()).parent_path()))
            if (const std::string name = file.path().filename().string(); name.starts_with("sales.mdc"))
                names.push_back(name);
        return names;
    }

    BuildModel build;
    Ref<Cube> cube;
};

}  // namespace engine
