/*
 * Pins down how strings are counted, cut and taken apart: characters against bytes, fields between
 * separators, and paths in parts. The first test uses a text with two-byte letters, so that a
 * count in bytes would give other numbers than one in characters. Its editing steps build on one
 * another, so a change to one shifts what the later ones see.
 */
#include "builder/language/strings.h"

#include <gtest/gtest.h>

#include "platform/tests/settingsfolder.h"

namespace language {
namespace {

const platform::SettingsFolder Settings;  // before anything asks for the multibyte switch

TEST(Strings, CountInCharacters) {
    const LwGMString text("Grüße, Größe");
    EXPECT_EQ(text.GetLengthByCharacter(), 12);
    EXPECT_EQ(text.HowManyBytes(3), 4);
    EXPECT_EQ(text.MidByCharacter(2, 3), "üße");
    EXPECT_EQ(text.MidByCharacter(20), "");
    EXPECT_EQ(text.LeftByCharacter(99), text);
    EXPECT_EQ(text.RightByCharacter(3), "öße");
    // The ü takes the third and fourth byte, so a cut after three would split it; the half letter
    // is left out.
    EXPECT_EQ(text.LeftMBByByte(3), "Gr");
    EXPECT_EQ(text.FindByCharacter("ß", 4), 10);
    EXPECT_EQ(text.ReverseFindByCharacter('r'), 8);
    EXPECT_EQ(text.ReverseFindByCharacter('r', 7), 1);
    // Seven characters stand before the match, but nine bytes: the result is a character index.
    EXPECT_EQ(text.FindNoCase("GRÖ"), 7);
    EXPECT_FALSE(IsSingleByteChar(text, 2));
    LwGMString changed = text;
    changed.Replace(2, 1, "u");
    changed.Insert(0, '<');
    changed.Delete(6, 99);
    EXPECT_EQ(changed, "<Gruße");
    EXPECT_EQ(changed.FindReplace("ß", "ss"), 1);
    // The argument points into the string that is being formatted, so the result must be complete
    // before the old text goes.
    changed.Format("%s %d", changed.c_str(), 7);
    EXPECT_EQ(changed, "<Grusse 7");
}

TEST(Strings, Fields) {
    const LwGMString fields("a;b;;d");
    EXPECT_EQ(fields.GetFieldCount(';'), 4);
    EXPECT_EQ(fields.GetField(';', 1), "b");
    EXPECT_EQ(fields.GetField(';', 2), "");
    EXPECT_EQ(fields.GetField(';', 9), "");
    EXPECT_EQ(fields.GetField(';', -1), fields);
    EXPECT_EQ(LwGMString("").GetFieldCount(';'), 1);
    EXPECT_EQ(LwGMString("f(x) g(y)").GetDelimitedField('(', ')', 1), "y");
}

TEST(Strings, PathsInParts) {
    // A mixed run of separators at the end shrinks to one slash. A path of nothing but slashes
    // keeps one, as it is the root.
    std::string path = "/a/b\\//";
    EnsureTrailingSeparator(path);
    EXPECT_EQ(path, "/a/b/");
    RemoveTrailingSeparator(path);
    EXPECT_EQ(path, "/a/b");
    path = "//";
    RemoveTrailingSeparator(path);
    EXPECT_EQ(path, "/");
    const CFileNameString file("/models/old\\year.2004.lmi");
    EXPECT_EQ(file.GetDriveDir(true), "/models/old/");
    EXPECT_EQ(file.GetFileName(), "year.2004");
    EXPECT_EQ(file.GetExt(), ".lmi");
    EXPECT_EQ(CFileNameString("bare.txt").GetDir(true), "");
}

}  // namespace
}  // namespace language
