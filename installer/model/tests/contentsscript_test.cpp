/*
 * Fragments of a contents script are added, replaced and removed by their id, and after each
 * change the whole script is compared as text.
 */
#include "installer/model/contentsscript.h"

#include <gtest/gtest.h>

#include "installer/testing/scratchmachine.h"

namespace installer {
namespace {

constexpr char Declarations[] = "var docList = new Array();\nvar docInfo = new Array();\n";

TEST(ContentsScript, EntriesComeAreReplacedAndGo) {
    ScratchMachine scratch;
    ContentsScript script(scratch.machine, scratch.path("contents.js"));
    const std::string longLine = "docInfo['text'] = '" + std::string(5000, 'x') + "';\n";
    const std::string a = "docInfo = new Array();\ndocInfo['id'] = 'a';\n" + longLine;
    // Neither quotes nor regular spacing surround this id, yet it must be found as "b".
    const std::string b = "docInfo[ id ]= b ;\ndocList.push(docInfo);\n";
    scratch.write("a", "\n" + a + "\n");
    scratch.write("b", b);
    EXPECT_TRUE(script.addFragment(scratch.path("a")));
    EXPECT_TRUE(script.addFragment(scratch.path("b")));
    EXPECT_EQ(scratch.read("contents.js"), Declarations + ("\n" + a) + "\n" + b);
    EXPECT_TRUE(script.containsEntry("b") && !script.containsEntry("c"));

    // An entry with a known id replaces the old one and moves to the end, behind b, so the long
    // first form of a is gone.
    scratch.write("a", "docInfo['id'] = 'a';\nnew\n");
    EXPECT_TRUE(script.addFragment(scratch.path("a")));
    EXPECT_EQ(scratch.read("contents.js"), Declarations + ("\n" + b) + "\ndocInfo['id'] = 'a';\nnew\n");

    EXPECT_FALSE(script.addFragment(scratch.path("none")));
    EXPECT_TRUE(script.removeEntry("a"));
    EXPECT_TRUE(script.hasEntries());
    EXPECT_TRUE(script.removeEntry("b"));
    EXPECT_FALSE(script.hasEntries());
    // The declarations stay when the last entry goes.
    EXPECT_EQ(scratch.read("contents.js"), std::string(Declarations) + "\n");
}

}  // namespace
}  // namespace installer
