// Cubes that a bulk loader fills: a stand-in reads its files.
#include <gmock/gmock.h>

#include <filesystem>

#include "builder/engine/build/loaderfiles.h"
#include "builder/engine/build/tests/buildmodel.h"
#include "builder/engine/session/paths.h"

namespace engine {
namespace {

using testing::HasSubstr;

class BulkLoader : public testing::Test {
  protected:
    void SetUp() override {
        // Lined comes twice and Letter has no revenue, so the data has both a row that is summed
        // and one without a value.
        build.source("Sales", {"Product", "Revenue"}, "Product,Revenue\nLined,10\nLetter,\nLined,5\n");
        makeDimension("Products", {"Product"});
        makeMeasure("Revenue", "Revenue");
        cube = makeCube("Sales", build.cubePath());
        edit(cube).multiProcess = true;
    }
    // The program lies in a directory that other tests share, so it goes even if an ASSERT has
    // ended the test early.
    void TearDown() override { std::filesystem::remove(program()); }
    static std::string program() { return moduleLocation() + "qmdsbfl"; }
    // There is one program directory, so all is one test. A program that keeps the files it was given, and ends with
    // this status.
    void standIn(int status) const {
        // The script takes the line after WORKDIR_BEGIN in the control file as the start of the
        // data files' names. It waits up to 500 times 0.01 seconds, so about 5, for the first one
        // to have content, then keeps a copy of all.
        std::ofstream(program()) << "#!/bin/sh\nread=$(sed -n '/WORKDIR_BEGIN/{n;p}' \"$1\")\ncp \"$1\" "
                                 << kept("control")
                                 << "\nfor i in $(seq 500); do [ -s \"$read\"*.pdp.001 ] && break; sleep 0.01; "
                                    "done\nsleep 0.05\ncat \"$read\"*.pdp.00* > "
                                 << kept("data") << "\nexit " << status << "\n";
        std::filesystem::permissions(program(), std::filesystem::perms::owner_all);
    }
    std::string kept(const char* name) const { return build.model.file(name); }
    std::string read(const char* name) const {
        std::stringstream text;
        text << std::ifstream(kept(name), std::ios::binary).rdbuf();
        return text.str();
    }

    BuildModel build;
    Ref<Cube> cube;
};

TEST_F(BulkLoader, GetsTheRowsThroughFiles) {
    standIn(0);
    ASSERT_EQ(ILActBuildCubes(), MessageId::None);
    EXPECT_EQ(CubeStatusOf(cube), CubeStatus::Ok) << build.model.host.shown.size();
    const std::string control = read("control");
    EXPECT_THAT(control, HasSubstr("MDCFILE \"" + build.cubePath() + "\"\n"));
    EXPECT_THAT(control, HasSubstr("NUMBERWORKDIRS 1\nWORKDIR_BEGIN\n"));
    EXPECT_THAT(control, HasSubstr("NUMBERDIMENSIONS 1\nNUMBERMEASURES 1\nMEASURES_BEGIN\nInt32 0\nMEASURES_END\n"));
    EXPECT_THAT(control, testing::Not(HasSubstr("COMMITCHECK")));
    const std::string data = read("data");
    // Letter's row lacks the 8 bytes of a value, so the whole is 6 + 17 + 9 + 6 + 20 = 58 bytes.
    constexpr std::size_t Head = 6, Lined = 4 + 4 + 1 + 8, Letter = 4 + 4 + 1, End = 20;
    ASSERT_EQ(data.size(), Head + Lined + Letter + Head + End);
    EXPECT_EQ(data.substr(0, Head), std::string("\0\0\xD0\x40\0\0", 6));
    EXPECT_EQ(data[Head + 8], 1);
    // Both rows of Lined arrive as one, 10 + 5 = 15, with the lowest byte of the value first.
    EXPECT_EQ(data[Head + 9], 15);
    EXPECT_EQ(data[Head + Lined + 8], 2);

    // A loader that fails, or isn't there, fails the cube.
    standIn(3);
    // The build as a whole still returns no error; only the status of the cube tells that its
    // loader failed.
    ASSERT_EQ(ILActBuildCubes(), MessageId::None);
    EXPECT_EQ(CubeStatusOf(cube), CubeStatus::Failed);
    std::filesystem::remove(program());
    ASSERT_EQ(ILActBuildCubes(), MessageId::None);
    EXPECT_EQ(CubeStatusOf(cube), CubeStatus::Failed);
    EXPECT_TRUE(build.model.host.saw(MessageId::BulkLoaderNotInitialized));
}

}  // namespace
}  // namespace engine
