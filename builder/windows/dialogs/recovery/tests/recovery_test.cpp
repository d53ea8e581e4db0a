// Programs that die, and what the next start makes of it.
#include <fstream>

#include <QAbstractButton>

#include "builder/document/tests/killed.h"
#include "builder/windows/dialogs/recovery/recovery.h"
#include "builder/windows/tests/builderfixture.h"
#include "desktop/lists/tree.h"
#include "testfiles/sourcefolder.h"

namespace windows {
namespace {

using namespace desktop;
using document::editAndLeave;
using document::killDuring;

TEST(Recovery, GoesOnAtTheLastCheckpoint) {
    platform::SettingsFolder folder;
    std::filesystem::copy(MIRVANE_SOURCE_DIR "/examples/shop", folder.file("shop"));
    const std::string path = folder.file("shop/shop.mdl");
    // Host and document live inside the callback. After ready() it waits in pause(), so their
    // destructors don't run and tidy up before the kill.
    killDuring([&](const auto& ready) {
        LwHost host;
        Document document(host);
        editAndLeave(document, path);
        ready();
        pause();
    });
    // A new host and document play the part of the next start.
    WindowHost host;
    Document document(host);
    const Registry registry = allKinds();
    BuilderWindow window(document, host, registry);
    test::open(window, 1000, 700);
    // Meant for the question whether to show the suspended models, which comes before the list.
    test::answer("Yes");
    test::onDialog([](QWidget& list) {
        test::checkWindow(list);
        auto& models = test::find<Tree>("Suspended models");
        // The dialog selects the first row by itself, so the selection must be cleared to see that
        // OK is refused without one.
        models.clearSelection();
        test::press("OK");
        EXPECT_TRUE(list.isVisible());  // nothing is chosen
        models.select(1);
        test::press("OK");
    });
    EXPECT_TRUE(offerSuspendedModels(window));
    ASSERT_TRUE(document.isOpen());
    // The measure comes from the edit made before the kill, not from the saved file, so finding it
    // shows that the checkpoint was used.
    EXPECT_TRUE(document.model().measures().find("Turnover"));
    EXPECT_EQ(document.path(), "");  // its user says where it goes
}

// Opened from the menu, the same model asks.
TEST(Recovery, AsksWhenASuspendedModelIsOpened) {
    Builder builder;
    killDuring([&](const auto& ready) {
        editAndLeave(builder.document, builder.file("shop.mdl"));
        ready();
    });
    // Cancelling must open nothing and keep the suspended copy, or the second attempt below would
    // have no question to answer.
    test::answer("Cancel");
    EXPECT_FALSE(builder.openShop());
    test::onDialog([](QWidget& question) {
        test::checkWindow(question);
        test::press("Open the last saved model and delete the checkpoint file");
        test::press("OK");
    });
    ASSERT_TRUE(builder.openShop());
    // Discarding brings back the saved file, which still has Revenue, and the checkpoint is gone
    // afterwards.
    EXPECT_TRUE(builder.model().measures().find("Revenue"));
    EXPECT_FALSE(builder.document.hasSuspended());
}

// A build that is killed leaves the model of its last checkpoint, and no cube.
TEST(Recovery, FollowsAKilledBuild) {
    struct Host : LwHost {
        Proceed progress(const Progress& progress) override {
            // The comma keeps both calls under the condition: the build stops at the first
            // progress that carries records, and waits there to be killed.
            if (!progress.records.empty()) ready(), pause();
            return Proceed::GoOn;
        }
        std::function<void()> ready;
    };
    platform::SettingsFolder folder;
    std::filesystem::copy(MIRVANE_SOURCE_DIR "/examples/shop", folder.file("shop"));
    std::ofstream sales(folder.file("shop/sales.csv"));
    sales << "Date,Product,Country,Store,Quantity,Revenue\n";
    // Gives the build 200'000 records to report on, with products from P0 to P4999.
    for (int i = 0; i < 200'000; ++i) sales << "2023-01-01,P" << i % 5'000 << ",Italy,Milan,1,2.5\n";
    // Writes out what is still buffered before the build reads the file.
    sales.close();
    killDuring([&](const auto& ready) {
        Host host;
        host.ready = ready;
        Document document(host);
        editAndLeave(document, folder.file("shop/shop.mdl"));
        document.createCubes();
    });
    // Building again is no change that would end the chance to do so.
    struct Restarting : LwHost {
        Answer show(const Message& message) override {
            // Fails the test if the second build warns of losing the unfinished job. Other
            // messages get their standard answer.
            EXPECT_NE(message.number, MessageId::LoseUnfinishedJob);
            return message.standard;
        }
    } host;
    Document document(host);
    const auto left = document.suspended(folder.file("shop/shop.mdl"));
    ASSERT_TRUE(left);
    document.resume(*left);
    EXPECT_TRUE(document.model().measures().find("Turnover"));
    // No cube may be left from the killed build, so the one found at the end must come from the
    // second.
    EXPECT_FALSE(std::filesystem::exists(folder.file("shop/shop.mdc")));
    document.createCubes();
    EXPECT_TRUE(std::filesystem::exists(folder.file("shop/shop.mdc")));
}

// One work copy is damaged: only that one goes.
TEST(Recovery, LosesNothingBesideADamagedCopy) {
    Builder builder;
    for (const char* name : {"one.mdl", "two.mdl"}) {
        // Both models start as copies of the same shop, and each is edited and killed in turn,
        // which leaves two suspended copies.
        std::filesystem::copy(builder.file("shop.mdl"), builder.file(name));
        killDuring([&](const auto& ready) {
            editAndLeave(builder.document, builder.file(name));
            ready();
        });
    }
    const auto suspended = builder.document.application().suspendedModels();
    ASSERT_EQ(suspended.size(), 2u);
    // Opening the stream empties the work copy, so nothing of its former content remains.
    std::ofstream(suspended[0].workCopy) << "damaged";
    // The replies follow the order of the questions: the damaged copy, the offer to show the list,
    // and the list itself, where the remaining model is already selected.
    test::onDialog([](QWidget& question) {
        test::checkWindow(question);
        test::press("Delete unreadable checkpoint files and continue");
        test::press("OK");
    });
    test::answer("Yes");
    test::answer("OK");
    EXPECT_TRUE(offerSuspendedModels(builder.window));
    ASSERT_TRUE(builder.document.isOpen());
    EXPECT_TRUE(builder.model().measures().find("Turnover"));
    // The model that opens must be the one whose copy was left alone.
    EXPECT_EQ(builder.model().path(), suspended[1].path);
    // Forgetting a damaged copy must not touch the saved model files.
    for (const char* name : {"one.mdl", "two.mdl"}) EXPECT_TRUE(std::filesystem::exists(builder.file(name)));
}

}  // namespace
}  // namespace windows
