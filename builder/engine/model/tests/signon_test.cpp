/*
 * Checks how sign-ons are named, aliased, renamed and deleted, how their passwords and connection
 * strings are kept, and where the user and password for a database come from at run time. Tests
 * act through the Database functions and then compare both the returned message and the state left
 * behind. Steps within a test build on one another: references, dialog answers and counters set
 * early decide what later lines expect. The last test turns to source definitions read from a file
 * and swaps its own reader into the shared services while it runs.
 */
#include <gtest/gtest.h>

#include <fstream>

#include "builder/engine/model/services.h"
#include "builder/engine/model/tests/testsource.h"

namespace engine {
namespace {

class SignOnTest : public testing::Test {
  protected:
    // The name argument replaces a name in the settings. EXPECT is used because the ASSERT macros
    // cannot stand in a function that returns a value.
    static Ref<SignOn> add(std::string_view name, SignOnSettings settings = {}) {
        const Ref<SignOn> signOn = DatabaseCreate();
        settings.name = name;
        EXPECT_EQ(DatabaseOk(signOn, settings), MessageId::None);
        DatabaseListLink(signOn);
        return signOn;
    }
    static Outcome rename(Ref<SignOn> signOn, std::string_view name) {
        // Starting from the current settings keeps the alias and the rest as they are, so a
        // refusal is down to the name.
        SignOnSettings settings = signOnSettings(signOn);
        settings.name = name;
        return DatabaseOk(signOn, settings);
    }
    TestModel model;
};

TEST_F(SignOnTest, RefusalsHaveTheirMessageAndChangeNothing) {
    const Ref<SignOn> orders = add("Orders"), stock = add("Stock", {.alias = orders});
    EXPECT_EQ(rename(stock, ""), MessageId::SignOnNameNeeded);
    EXPECT_EQ(rename(stock, "Orders"), MessageId::SignOnNameTaken);
    SignOnSettings circle = signOnSettings(orders);
    // Changed together with the alias, so that the check of the user id below shows that a refused
    // edit is not applied in part.
    circle.userId = "ann";
    // Stock already has Orders as its alias, so this would close the circle Orders, Stock, Orders.
    circle.alias = stock;
    EXPECT_EQ(DatabaseOk(orders, circle), MessageId::SignOnAliasCircular);
    EXPECT_NE(session().error.text().find("Orders"), std::string::npos);
    EXPECT_EQ(DatabaseGetUserId(orders), "");
    EXPECT_EQ(DatabaseDelete(orders), MessageId::SignOnUsedAsAlias);
    // Serving as an alias blocks a delete but not a new name.
    EXPECT_EQ(rename(orders, "Sales"), MessageId::None);

    const Ref<Cube> cube = CubeCreate();
    CubeSettings named = cubeSettings(cube);
    named.name = "All";
    ASSERT_EQ(CubeOk(cube, named), MessageId::None);
    CubeListLink(cube);
    CubySetDbId(cube, stock);
    EXPECT_EQ(rename(stock, "Goods"), MessageId::SignOnUsedByCube);
    // The cube lets go of the sign-on, so the next refusal can be put down to the source.
    CubySetDbId(cube, {});

    const Ref<Query> query = makeQuery("Sales");
    edit(query).database = makeDatabaseDefinition(query);
    addSignOn(query->database, stock);
    EXPECT_EQ(rename(stock, "Goods"), MessageId::SignOnUsedBySource);
    EXPECT_EQ(DatabaseDelete(stock), MessageId::SignOnUsedBySource);
    removeSignOn(query->database, stock);
    // Stock has to go first: while it exists it has Orders as its alias, and Orders could not be
    // deleted.
    EXPECT_EQ(DatabaseDelete(stock), MessageId::None);
    EXPECT_EQ(DatabaseDelete(orders), MessageId::None);
    EXPECT_FALSE(DatabaseNextDatabase({}));
}

TEST_F(SignOnTest, AnEqualPasswordIsNoChange) {
    const Ref<SignOn> orders = add("Orders", {.password = "open sesame"});
    edit(session().application).serverStamp = 1;  // so that changes are noted
    EXPECT_EQ(DatabaseOk(orders, signOnSettings(orders)), MessageId::None);
    // With a server stamp of 0 and no incremental cubes ObjectNoteUpdate records nothing, and an
    // empty list would prove nothing here.
    EXPECT_TRUE(modelUpdates.empty(session().application));
    EXPECT_EQ(DatabaseGetPassword(orders).view(), "open sesame");
    const std::string connection(2'000, 'c');
    DatabaseSetQualifiedDatabaseNameEncrypt(orders, connection.c_str());
    EXPECT_EQ(DatabaseGetQualifiedDatabaseNameDecrypt(orders).view(), connection);
    // A run of eight equal letters in the stored text would show that the connection string is
    // kept readable.
    EXPECT_EQ(DatabaseGetQualifiedDatabaseName(orders).find("cccccccc"), std::string::npos);
    EXPECT_FALSE(modelUpdates.empty(session().application));
}

TEST_F(SignOnTest, EachDatabaseIsAskedForOnce) {
    const Ref<SignOn> shared = add("Shared", {.userId = "ann", .password = "kept", .promptForPassword = false});
    // Has a user id of its own, yet the alias wins: the keys found below are those of Shared.
    add("Orders", {.userId = "own", .alias = shared});
    add("Stock", {.userId = "bob", .password = "unused"});
    int asked = 0, answer = 1;
    // Counter and answer are captured by reference, so the test steers later dialogs by assigning
    // `answer`: 1 cancels, 0 accepts. Appending to the user shows what the dialog began with, as
    // bob becomes bobby.
    host().askSignOn = [&](std::string_view, std::string& user, std::string& password) {
        ++asked;
        EXPECT_EQ(password, "");
        user += "by";
        password = "typed";
        return answer;
    };
    std::string user;
    ClearText password;
    EXPECT_EQ(GetRuntimeAccessKeys("Orders", user, password), MessageId::None);
    EXPECT_EQ(user + " " + std::string(password.view()), "ann kept");
    EXPECT_EQ(asked, 0);

    EXPECT_EQ(GetRuntimeAccessKeys("Stock", user, password), MessageId::LoginCancelled);
    answer = 0;
    for (int i = 0; i < 2; ++i) {
        EXPECT_EQ(GetRuntimeAccessKeys("Stock", user, password), MessageId::None);
        EXPECT_EQ(user + " " + std::string(password.view()), "bobby typed");
    }
    // The cancelled call asked once and was not remembered, the first pass of the loop asked
    // again, and the second pass reused what was typed: 1 + 1 + 0.
    EXPECT_EQ(asked, 2);

    // The database refused them: the user is asked again, and once more after the message.
    answer = 1;
    model.host.answer(MessageId::DatabaseAccessDenied, {Answer::Ok, Answer::Cancel});
    EXPECT_EQ(AccessKeysCallBack("Stock", user, password, true), MessageId::LoginCancelled);
    EXPECT_EQ(asked, 4);
    // The message names the user id set in the sign-on, not the bobby typed into the dialog.
    EXPECT_NE(model.host.textOf(MessageId::DatabaseAccessDenied).find("'Stock' with signon information 'bob'"),
              std::string::npos);
    EXPECT_EQ(AccessKeysCallBack("Stock", user, password, true), MessageId::LoginCancelled);
    EXPECT_EQ(asked, 5);

    EXPECT_EQ(GetRuntimeAccessKeys("", user, password), MessageId::None);
    EXPECT_EQ(GetRuntimeAccessKeys({}, user, password), MessageId::DatabaseNameBlank);
}

TEST_F(SignOnTest, ADefinitionIsReadAgainWhenItsFileChanges) {
    const Ref<Query> query = makeQuery("Sales");
    edit(query).sourceType = SourceType::DataSource;
    const std::string path = model.file("sales.rqd");
    std::ofstream(path) << "one";
    QuerySetClientPath(query, path);
    int reads = 0;
    const auto read = [&](Ref<Query>, Ref<DatabaseDefinition> into, const std::string&, const std::string&,
                          const std::string&) {
        ++reads;
        setText(edit(into).sql, "select");
        return MessageId::None;
    };
    // The reader refers to local variables of this test and the services outlive it, so the former
    // reader is kept and put back at the end. The checks in between are EXPECTs, which do not
    // leave the test early.
    const auto before = std::exchange(sourceServices().readDefinition, read);
    Ref<DatabaseDefinition> definition;
    for (int i = 0; i < 2; ++i) EXPECT_EQ(currentDefinition(query, path, definition), MessageId::None);
    EXPECT_EQ(definition, query->database);
    // The second call found the file unchanged and used the definition that the query already had.
    EXPECT_EQ(reads, 1);
    // Setting the remembered stamp back by one makes the file look changed without waiting for its
    // time to move on.
    --edit(definition).fileStamp;
    EXPECT_EQ(currentDefinition(query, path, definition), MessageId::None);
    EXPECT_EQ(reads, 2);
    sourceServices().readDefinition = before;
}

}  // namespace
}  // namespace engine
