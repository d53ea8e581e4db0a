/*
 * Pins down how a message number becomes the text, level and style that a user sees. The first
 * test looks messages up by number, the next fills their "^" markers from a list, and the third
 * carries both through Outcome, including one outcome used as the parameter of another. The last
 * two cover the replacing of a single marker and the entries of list messages. The expected texts
 * are the shipped wording, so changing a message means changing it here too.
 */
#include "builder/language/outcome.h"

#include <gtest/gtest.h>

#include <vector>

namespace language {
namespace {

// The last row casts a bare number to show that level and style can be had without a named
// message.
TEST(Messages, DigitsTellLevelAndStyle) {
    const struct {
        MessageId id;
        int level;
        std::uint32_t style;
        std::string_view begin;
    } cases[] = {
        {MessageId::OutOfMemory, 1, IconStop | ButtonHelp, "(LW0112) There isn't enough memory"},
        {MessageId::Cancelled, 4, IconInformation, "(LW0102)"},
        {MessageId::DeleteAllUserClasses, 0, IconQuestion | ButtonsYesNo, "(LW3521)Delete"},
        {MessageId::CannotOpenFileRetry, 2, IconStop | ButtonsAbortRetryIgnore | ButtonHelp, "(LW0117) Loomwright"},
        {MessageId::LongTextTruncated, 3, IconExclamation | ButtonsOkCancel, "(LW0135)"},
        {MessageId::MarkedAsUnique, 3, IconExclamation | ButtonsYesNo | DefaultSecondButton, "(LW2327)"},
        {MessageId::ContinueOrStop, 2, 0, "Choose OK"},
        {static_cast<MessageId>(2), 2, IconStop, ""},
    };
    for (const auto& c : cases) {
        const Message message = Message(c.id);
        EXPECT_EQ(message.level, c.level) << c.begin;
        EXPECT_EQ(message.style, c.style) << c.begin;
        // Compares just as many bytes as the row gives, so a row needs no more than the start of a
        // long message.
        EXPECT_EQ(message.text.substr(0, c.begin.size()), c.begin);
    }
    EXPECT_EQ(Message(MessageId::NewerModelVersion).text,
              "(LW0405) This version of Loomwright can't process the model. The model was created using a more recent "
              "version of Loomwright.");
}

// An empty parameter counts as present and a missing one ends the replacing. Text that was put in
// isn't searched for markers again, blanks at the end of a parameter are dropped, and a marker
// after a backslash stays with its backslash. 3'000'000'000 doesn't fit a signed 32-bit number, so
// it must stay unsigned on its way into the text.
TEST(Messages, ParametersGoInOnce) {
    const struct {
        std::string_view text;
        std::vector<MessageParameter> parameters;
        std::string_view expected;
    } cases[] = {
        {"^0 To-Date, Prior ^0", {"June"}, "June To-Date, Prior June"},
        {"^0 and ^1, ^0", {"a"}, "a and ^1, ^0"},  // stops at the first that is missing
        {"^0 and ^1, ^0", {"a", ""}, "a and , a"},
        {"^1 before ^0", {"a", "b"}, "b before a"},
        {"a \\^0 stays, ^0 doesn't", {"x"}, "a \\^0 stays, x doesn't"},
        {"[^0]", {"blanks \t\n"}, "[blanks]"},
        {"^0", {"a ^1 of its own", "b"}, "a ^1 of its own"},
        {"50^ and ^0", {"x"}, "50^ and ^0"},
        {"^0 of ^1", {-5, 3'000'000'000u}, "-5 of 3000000000"},
    };
    for (const auto& c : cases) EXPECT_EQ(withParameters(std::string(c.text), c.parameters), c.expected);
}

TEST(Messages, AFailureInsideAFailureShowsBoth) {
    const Outcome inner(MessageId::CannotReadFile, "model.lmi");
    const Outcome outer(MessageId::PlainText, inner);
    const Outcome later(MessageId::CannotReadFile, "another.lmi");
    EXPECT_EQ(inner.text(), "( LW3434 )An error occurred while reading the file\nmodel.lmi.");
    EXPECT_EQ(outer.text(), inner.text());
    // The outer outcome compares by its own number, although its text is that of the inner one.
    EXPECT_EQ(outer, MessageId::PlainText);
    // Equal in spite of different file names: parameters play no part in the comparison.
    EXPECT_EQ(inner, later);
    EXPECT_TRUE(inner.failed());
    EXPECT_FALSE(Outcome().failed());
    EXPECT_EQ(Outcome(MessageId::Cancelled).message().level, 4);
}

// Without a digit the last marker is replaced, and a text that has none gets the parameter
// appended after a blank. With a digit it is the first marker of that digit, and a text without it
// stays as it is.
TEST(Messages, OneMarkerIsReplaced) {
    EXPECT_EQ(Message_InsertTextParm("^2 ^1 ^1", "x"), "^2 ^1 x");
    EXPECT_EQ(Message_InsertTextParm("^2 ^1 ^1", "x", '1'), "^2 x ^1");
    EXPECT_EQ(Message_InsertTextParm("100 ^ or", "x"), "100 x or");
    EXPECT_EQ(Message_InsertTextParm("none", "x"), "none x");
    EXPECT_EQ(Message_InsertTextParm("none", "x", 'P'), "none");
}

TEST(Messages, ListsHaveEntries) {
    EXPECT_EQ(listEntry(MessageId::ListCubeStatus, 5), "Failed");
    // Asking for an entry that isn't there gives an empty text, not a failure.
    EXPECT_EQ(listEntry(MessageId::ListCubeStatus, 8), "");
}

}  // namespace
}  // namespace language
