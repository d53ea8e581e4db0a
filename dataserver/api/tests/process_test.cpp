/*
 * Follows the process from its start to its end: starts are counted, clients and their connections
 * are kept apart, errors are found under the right number, and the trace hides passwords. Most
 * tests call start() first and then use the client it sets; the first one does without, because it
 * needs a process that isn't running. The last test needs no process and checks only how values
 * are written as text.
 */
#include "dataserver/api/tests/apifixture.h"
#include "dataserver/api/tests/salescube.h"
#include "platform/stream/stream.h"

using namespace qmds;

namespace {

TEST_F(ApiTest, CountsStartsAndTellsWhyItIsNotThere) {
    EXPECT_EQ(error(0), Error::NotInitialized);
    EXPECT_EQ(qmdsInitial(), 0u);
    EXPECT_EQ(qmdsProcessInitialize("a"), StatusOk);
    EXPECT_EQ(qmdsProcessInitialize("b"), StatusOk);
    // Two starts need two ends. After the first end a client can still sign in; after the second
    // the process is gone, and one more end fails.
    EXPECT_EQ(qmdsProcessTerminate("b"), StatusOk);
    EXPECT_NE(qmdsInitial(), 0u);
    EXPECT_EQ(qmdsProcessTerminate("a"), StatusOk);
    EXPECT_EQ(qmdsProcessTerminate("a"), StatusFailed);
    EXPECT_EQ(error(0), Error::NotInitialized);

    // With both settings pointing nowhere no default driver can be loaded, so the start itself
    // fails.
    setting("Quellmark Server - Dimvault", "Library", "/nowhere/driver.so");
    setting("Quellmark Server - QMDSRemote", "Library", "/nowhere/driver.so");
    EXPECT_EQ(qmdsProcessInitialize("a"), StatusFailed);
    EXPECT_EQ(error(0), Error::NoDefaultDriver);
}

TEST_F(ApiTest, TellsClientsApart) {
    start();
    std::uint8_t block[256];
    // The stream is written into the caller's own block, so there is nothing to destroy
    // afterwards.
    const auto other = qmdsInitialEx(0, block);
    EXPECT_EQ(other, client + 1);
    auto stream = platform::StreamReader::fromPointer(block);
    std::uint32_t defaultDriver = 0;
    EXPECT_EQ(stream.checkHeader(6, 1), platform::StreamStatus::Ok);
    EXPECT_EQ(stream.getToken(), 2u);
    EXPECT_EQ(stream.getUnsigned(defaultDriver), platform::StreamStatus::Ok);
    EXPECT_EQ(defaultDriver, 1u);

    // The call returns the options that held before: 0 at first, then the 2 just set. The other
    // client still answers 0, so options belong to one client.
    EXPECT_EQ(qmdsSetOptions(client, 2), 0u);
    EXPECT_EQ(qmdsSetOptions(client, 1), 2u);
    EXPECT_EQ(qmdsSetOptions(other, 0), 0u);
    EXPECT_EQ(qmdsFinal(other), StatusOk);
    EXPECT_EQ(qmdsFinal(other), StatusFailed);
    // The order matters: asking for the error's number leaves it in place, while fetching its text
    // uses it up, so the last call finds nothing to explain.
    EXPECT_EQ(error(0), Error::UnknownClient);
    EXPECT_EQ(explain(0), messageText(Error::UnknownClient));
    EXPECT_EQ(qmdsExplain(0, nullptr, 0), StatusNothingToExplain);
}

// Clients, connections and results in any order: whatever is left at the end is closed by the process.
TEST_F(ApiTest, EndsWhatCallersLeaveOpen) {
    start();
    const auto other = qmdsInitial();
    const auto demo = [&](QmdsClient owner) {
        return qmdsOpenBasic(owner, "Dimvault;demo", nullptr, nullptr, nullptr, nullptr, nullptr);
    };
    EXPECT_EQ(demo(client), 1);
    EXPECT_EQ(demo(other), 2);
    EXPECT_EQ(demo(client), 3);
    // Ending the client closes its connections 1 and 3 and leaves 2, which belongs to the other
    // client. Number 1 is then free and is the next one given out.
    EXPECT_EQ(qmdsFinal(client), StatusOk);
    EXPECT_EQ(error(1), Error::BadConnection);
    EXPECT_EQ(salescube::text(2, 12), "Tea");
    EXPECT_EQ(qmdsClose(3), StatusFailed);
    EXPECT_EQ(error(0), Error::BadConnection);
    EXPECT_EQ(demo(other), 1);
}

TEST_F(ApiTest, RefusesBadConnectionsEverywhere) {
    start();
    QmdsCategory category;
    std::uint16_t count = 0;
    // No cube is open, so 1 and 2 are as bad as 0 and 65535. The error can be read under the bad
    // number itself.
    for (const int number : {0, 1, 2, 65535}) {
        const auto connection = static_cast<QmdsConnection>(number);
        EXPECT_EQ(qmdsGetCategory(connection, 1, &category), StatusFailed);
        EXPECT_EQ(qmdsGetDimensionList(connection, nullptr, 0, &count), StatusFailed);
        EXPECT_EQ(qmdsCommit(connection), StatusFailed);
        EXPECT_EQ(qmdsClose(connection), StatusFailed);
        EXPECT_EQ(error(connection), Error::BadConnection);
    }
}

TEST_F(ApiTest, WritesTheTraceWithoutSecrets) {
    const auto log = settings.file("calls.log");
    // The settings are in place before the start, so the calls can be traced from the beginning.
    setting("Quellmark DataServer", "queryLogFile", log);
    setting("Quellmark DataServer", "LogLevel", "2");
    setting("Quellmark DataServer", "LogDisplayDepth", "9");
    start();
    const auto path = settings.file("secret.mdc");
    // The same word is used for each secret in this test, as an argument, in a connection string
    // and in a request, so one search of the log covers them all.
    ASSERT_EQ(qmdsCreate(client, path.c_str(), ("Local;" + path).c_str(), "S", nullptr, 0, nullptr, nullptr, "ann",
                         "hushhush"),
              1);
    EXPECT_EQ(qmdsSetPassword(1, client, "hushhush"), StatusOk);
    EXPECT_EQ(qmdsInsertText(1, 0, 7, 11, "hushhush"), StatusOk);
    EXPECT_EQ(qmdsClose(1), StatusOk);
    EXPECT_EQ(qmdsAuthenticateUserWithTicket(client, "hushhush"), StatusOk);
    // This open fails, and its secrets must stay out of the log all the same.
    EXPECT_EQ(qmdsOpen(client, "PWD=hushhush;Local;nowhere", nullptr, "ann", "hushhush", "dora", "hushhush", nullptr),
              0);
    platform::StreamWriter request(7, 1);
    request.putToken(10);
    request.putString(path);
    request.putToken(32);
    request.putString("hushhush");
    request.close();
    EXPECT_EQ(qmdsOpenEx2(client, request.bytes().data(), nullptr), 1);
    platform::StreamWriter parameters(22, 1);
    parameters.putToken(12);
    parameters.putUnsigned(5);
    parameters.putBool(true);
    parameters.close();
    const std::uint8_t filter[] = {132, 39, 5};
    QmdsFilterResult result;
    // The status is not checked, since only the line that the call leaves in the trace matters
    // here.
    qmdsFilterQuery(1, filter, sizeof filter, parameters.bytes().data(), nullptr, nullptr, 0, nullptr, nullptr, nullptr,
                    &result);
    qmdsClose(1);

    const auto text = platform::readFile(log);
    ASSERT_TRUE(text);
    EXPECT_EQ(text->find("hushhush"), text->npos);
    // Secrets show up as ***** instead of being left out, so the trace still tells that a password
    // was given.
    for (const char* expected : {"Create \"", "USER \"ann\"", "PASSWORD \"*****\"", "Set_Password c1", "Close 1",
                                 "[32] \"*****\"", "condition 5 [12] 5 true"})
        EXPECT_NE(text->find(expected), text->npos) << expected << "\n" << *text;
}

TEST(ResToA, WritesValuesAsTextWhateverTheLocale) {
    const auto text = [](const QmdsValue& value, std::uint16_t decimals) {
        // The "?" shows whether anything was written: an Unset value leaves the buffer as it was.
        char buffer[400] = "?";
        qmdsResToA(&value, buffer, decimals, "na", "/0", "over", "no", "domain", "error", "n/a");
        return std::string(buffer);
    };
    // 12345 with 2 decimal places is 123.45, and halves are rounded away from zero, which gives
    // 123.5 here and -3 for -2.5. The double nearest to 1.005 lies just below it, yet the result
    // must be 1.01.
    EXPECT_EQ(text(QmdsValue::int32(12345, 2), 1), "123.5");
    EXPECT_EQ(text(QmdsValue::float64(-2.5), 0), "-3");
    EXPECT_EQ(text(QmdsValue::float64(1.005), 2), "1.01");
    // 301 digits, the point and 3 decimals make 305 characters, which the buffer of 400 holds.
    EXPECT_EQ(text(QmdsValue::float64(1e300), 3).size(), 305u);
    EXPECT_EQ(text(QmdsValue::absent(State::Missing), 0), "na");
    EXPECT_EQ(text(QmdsValue::absent(State::NotApplicable), 0), "n/a");
    EXPECT_EQ(text(QmdsValue::absent(State::Unset), 0), "?");
}

}  // namespace
