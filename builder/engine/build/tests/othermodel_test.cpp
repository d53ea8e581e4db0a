// Two models whose cubes would have the same file.
#include "builder/engine/build/tests/updates.h"

namespace engine {
namespace {

TEST_F(Updates, ANewModelAsksBeforeItReplacesTheCubeOfAnother) {
    const Switched<bool> user(session().interactive, true);
    ASSERT_EQ(made(), "");
    ASSERT_EQ(made(), "");
    EXPECT_TRUE(build.model.host.shown.empty());  // it is its own
    build.write("Sales.csv", "Line,Product,Revenue\nNotebooks,Lined,7\n");
    edit(cube).creationStamp = 0;  // as in another model
    EXPECT_NE(made(), "");
    EXPECT_TRUE(build.model.host.saw(MessageId::CubeOfOtherModelReplaced));
    EXPECT_EQ(cell(), "15");
    build.model.host.answer(MessageId::CubeOfOtherModelReplaced, {Answer::Ok});
    ASSERT_EQ(made(), "");
    EXPECT_EQ(cell(), "7");

    // With a file of its own it lies in its own folder.
    ASSERT_EQ(SaveDocument(build.model.file("own.lmi")), MessageId::None);
    edit(cube).creationStamp = 0;
    build.model.host.shown.clear();
    ASSERT_EQ(made(), "");
    EXPECT_TRUE(build.model.host.shown.empty());
}

}  // namespace
}  // namespace engine
