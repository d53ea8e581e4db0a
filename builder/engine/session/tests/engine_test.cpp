/*
 * Exercises the engine's start and stop, the batch log, progress reports, deferred work and path
 * helpers. Each test builds a TestModel first and then replaces single callbacks of host() or
 * dataServer() to play a certain host or server. What the engine does is read back from returned
 * outcomes, from strings that the callbacks collect, or from the log file.
 */
#include "builder/engine/session/engine.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "builder/engine/session/batchlog.h"
#include "builder/engine/session/changescope.h"
#include "builder/engine/session/message.h"
#include "builder/engine/session/paths.h"
#include "builder/engine/session/progress.h"
#include "builder/engine/testhost/testmodel.h"
#include "builder/language/preferences.h"

namespace engine {
namespace {

TEST(Engine, StartsAndStops) {
    const TestModel model(false);
    EXPECT_EQ(qmdInitialize(), MessageId::None);
    EXPECT_NE(dataServerClient(), 0u);
    // Zero is the first value of today in Session, so this shows that the date has been set.
    EXPECT_NE(GetCurrentDate(), 0);
    EXPECT_EQ(qmdTerminate(), MessageId::None);
    EXPECT_EQ(dataServerClient(), 0u);
    EXPECT_EQ(qmdInitialize(), MessageId::None);
}

TEST(Engine, RefusesAnOldDataServer) {
    const TestModel model(false);
    qmdTerminate();
    // Plays a server one minor version below the expected 27.50, so the check has to compare the
    // second number too.
    dataServer().versionInfo = [](std::uint32_t* numbers) -> QmdsStatus {
        numbers[0] = 27;
        numbers[1] = 49;
        return 0;
    };
    const Outcome error = qmdInitialize();
    EXPECT_EQ(error, MessageId::DataServerWrongVersion);
    EXPECT_THAT(error.text(), testing::HasSubstr("Expected version 27.50, found version 27.49"));
    // Takes the played version away again, so that the next start fails for the client of 0 alone.
    // The last start then shows that neither failure stands in the way of a good one.
    dataServer() = {};
    dataServer().initial = []() -> QmdsClient { return 0; };
    EXPECT_EQ(qmdInitialize(), MessageId::DataServerFailed);
    dataServer() = {};
    EXPECT_EQ(qmdInitialize(), MessageId::None);
}

TEST(Engine, TheLogHoldsToItsLevel) {
    const TestModel model;
    // Without host callbacks nobody can answer, and the question returns the Answer::Yes passed to
    // it, which the log shows as [->Yes].
    host() = {};
    openBatchLog("/models/sales.lmi");
    // Only the base name of the model's path is used: the log lies in the test folder, not in
    // /models.
    EXPECT_EQ(GetBatchLogFileName(), model.file("sales.log"));
    // At level 2 the line of level 1 is written, while those of levels 3 and 4 must be missing
    // below. The line break and the tab in the text become spaces, which keeps one message on one
    // line.
    SetBatchLogDetailLevel(2);
    EXPECT_EQ(Message_PutMessage({MessageId::PlainText, "line one\nand\ttwo"}, session().application, Answer::Yes),
              Answer::Yes);
    Message_PutMessage(MessageId::Cancelled);  // level 4
    BatchLogFile_LogMessage("level three", 3);
    CloseBatchLogFile();
    const std::string log = *platform::readFile(model.file("sales.log"));
    EXPECT_THAT(log, testing::StartsWith("Quellmark Loomwright(7.5.2008.0 )  "));
    EXPECT_THAT(log, testing::HasSubstr("\t1\t00000001\tline one and two [->Yes]\n"));
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("LW0102")));
    EXPECT_THAT(log, testing::Not(testing::HasSubstr("level three")));
}

TEST(Engine, ProgressIsToldAtIntervals) {
    const TestModel model;
    std::vector<std::string> counts;
    host().progress = [](ProgressEvent) { return true; };
    host().recordCounter = [&counts](std::string_view count) { counts.emplace_back(count); };
    ASSERT_TRUE(ProgressBoxOpen());
    progressStart(ProgressCounter::Record, 253);
    for (int i = 0; i < 253; ++i) EXPECT_EQ(progressStep(ProgressCounter::Record), MessageId::None);
    // That is 26 counts from 0 to 250 in tens, and one for 253.
    EXPECT_EQ(counts.size(), 27u);  // 0, every tenth, the last
    EXPECT_EQ(counts[1], "10 of 253");
    EXPECT_EQ(counts.back(), "253 of 253");
    host().progressAborted = [] { return true; };
    EXPECT_EQ(progressStep(ProgressCounter::Record), MessageId::Cancelled);
    ProgressBoxClose();
    // progressAborted still says true here, but with the box closed a step no longer asks for it.
    EXPECT_EQ(progressStep(ProgressCounter::Record), MessageId::None);
}

// Work queued in nested scopes waits for the outermost finish, runs by its first number and is
// done once for the same key. So "name" (1) comes before "sort" (5) although it was queued later,
// and "again" is dropped because 5, "sort", 7 is already waiting.
TEST(Engine, DerivedWorkIsDoneOnceAtTheEnd) {
    const TestModel model;
    std::string done;
    const auto work = [&done](const char* name) {
        return [&done, name] {
            done += name;
            return MessageId::None;
        };
    };
    {
        ChangeScope outer;
        ChangeScope::later(5, "sort", 7, work("sort "));
        {
            ChangeScope inner;
            ChangeScope::later(1, "name", 7, work("name "));
            ChangeScope::later(5, "sort", 7, work("again "));
            EXPECT_EQ(inner.finish(), MessageId::None);
            EXPECT_EQ(done, "");
        }
        {
            // This scope ends without finish, so the work queued in it is discarded and the outer
            // scope never runs it.
            ChangeScope failed;
            ChangeScope::later(1, "other", 7, work("never "));
        }
        // The first call for a message says false and notes it; the second finds it already asked.
        EXPECT_FALSE(ChangeScope::asked(MessageId::WantToContinue));
        EXPECT_TRUE(ChangeScope::asked(MessageId::WantToContinue));
        EXPECT_EQ(outer.finish(), MessageId::None);
    }
    EXPECT_EQ(done, "name sort ");
    // With no scope open there is nothing to wait for, and the work runs at once.
    ChangeScope::later(1, "now", 0, work("now"));
    EXPECT_EQ(done, "name sort now");
}

TEST(Engine, PathsTakeVariables) {
    const TestModel model;
    std::string path;
    ::setenv("RS_DATA", "/data", 1);
    EXPECT_EQ(expandPath("$RS_DATA/x", path), MessageId::None);
    EXPECT_EQ(path, "$RS_DATA/x");  // switched off
    language::GetPrefStructPtr()->fileNameVariables = 1;
    const struct {
        std::string_view source, expected;
        Outcome error;
    } cases[] = {
        {"$RS_DATA/x", "/data/x", MessageId::None},       {"${RS_DATA}2/x", "/data2/x", MessageId::None},
        {"\\$RS_DATA", "$RS_DATA", MessageId::None},      {"${RS_DATA/x", "", MessageId::VariableBraceMissing},
        {"/$RS_NONE", "", MessageId::VariableNotDefined},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(expandPath(c.source, path), c.error) << c.source;
        // After an error the path isn't compared; only the outcome counts.
        if (c.error == MessageId::None) {
            EXPECT_EQ(path, c.expected);
        }
    }
    EXPECT_EQ(insertDecimalPoint("5", 2), "0.05");
    // In UTF-8 ö takes two bytes, so "Grö" would be 4 bytes long; the expected text stops before
    // it and holds no half character.
    EXPECT_EQ(trimToLength("Größe  ", 4), "Gr");
    EXPECT_EQ(HandleLongPathName("/home/somebody/projects/of/last/year/model.lmi"),
              "/.../projects/of/last/year/model.lmi");
}

}  // namespace
}  // namespace engine
