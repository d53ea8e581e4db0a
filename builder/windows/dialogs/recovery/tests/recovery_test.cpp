// Programs that die, and what the next start makes of it.
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <fstream>

#include <QAbstractButton>

#include "builder/windows/dialogs/recovery/recovery.h"
#include "builder/windows/tests/builderfixture.h"

namespace windows {
namespace {

using namespace desktop;

// Another process works on a model, and is killed as soon as it says that it is ready.
void killDuring(const std::function<void(const std::function<void()>& ready)>& work) {
    int told[2];
    ASSERT_EQ(pipe(told), 0);
    const pid_t child = fork();
    if (child == 0) {
        work([&] { (void)!write(told[1], "!", 1); });
        pause();
    }
    char sign;
    ASSERT_EQ(read(told[0], &sign, 1), 1);
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    close(told[0]);
    close(told[1]);
}

void editAndLeave(Document& document, const std::string& path) {
    document.open(path);
    document.model().measures().find("Revenue").rename("Turnover");
    document.model().checkpoint();
}

TEST(Recovery, GoesOnAtTheLastCheckpoint) {
    platform::SettingsFolder folder;
    std::filesystem::copy(MIRVANE_SOURCE_DIR "/examples/shop", folder.file("shop"));
    const std::string path = folder.file("shop/shop.mdl");
    killDuring([&](const auto& ready) {
        LwHost host;
        Document document(host);
        editAndLeave(document, path);
        ready();
        pause();
    });
    WindowHost host;
    Document document(host);
    const Registry registry = allKinds();
    BuilderWindow window(document, host, registry);
    test::open(window, 1000, 700);
    test::answer("Yes");
    test::onDialog([](QWidget& list) {
        test::checkWindow(list);
        test::press("OK");
    });
    EXPECT_TRUE(offerSuspendedModels(window));
    ASSERT_TRUE(document.isOpen());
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
    test::answer("Cancel");
    EXPECT_FALSE(builder.openShop());
    test::onDialog([](QWidget& question) {
        test::checkWindow(question);
        test::press("Open the last saved model and delete the checkpoint file");
        test::press("OK");
    });
    ASSERT_TRUE(builder.openShop());
    EXPECT_TRUE(builder.model().measures().find("Revenue"));
    EXPECT_FALSE(builder.document.hasSuspended());
}

// A build that is killed leaves the model of its last checkpoint, and no cube.
TEST(Recovery, FollowsAKilledBuild) {
    struct Host : LwHost {
        Proceed progress(const Progress& progress) override {
            if (!progress.records.empty()) ready(), pause();
            return Proceed::GoOn;
        }
        std::function<void()> ready;
    };
    platform::SettingsFolder folder;
    std::filesystem::copy(MIRVANE_SOURCE_DIR "/examples/shop", folder.file("shop"));
    std::ofstream sales(folder.file("shop/sales.csv"));
    sales << "Date,Product,Country,Store,Quantity,Revenue\n";
    for (int i = 0; i < 200'000; ++i) sales << "2023-01-01,P" << i % 5'000 << ",Italy,Milan,1,2.5\n";
    sales.close();
    killDuring([&](const auto& ready) {
        Host host;
        host.ready = ready;
        Document document(host);
        editAndLeave(document, folder.file("shop/shop.mdl"));
        document.createCubes();
    });
    LwHost host;
    Document document(host);
    const auto left = document.suspended(folder.file("shop/shop.mdl"));
    ASSERT_TRUE(left);
    document.resume(*left);
    EXPECT_TRUE(document.model().measures().find("Turnover"));
    EXPECT_FALSE(std::filesystem::exists(folder.file("shop/shop.mdc")));
    document.createCubes();
    EXPECT_TRUE(std::filesystem::exists(folder.file("shop/shop.mdc")));
}

// One work copy is damaged: only that one goes.
TEST(Recovery, LosesNothingBesideADamagedCopy) {
    Builder builder;
    for (const char* name : {"one.mdl", "two.mdl"}) {
        std::filesystem::copy(builder.file("shop.mdl"), builder.file(name));
        killDuring([&](const auto& ready) {
            editAndLeave(builder.document, builder.file(name));
            ready();
        });
    }
    const auto suspended = builder.document.application().suspendedModels();
    ASSERT_EQ(suspended.size(), 2u);
    std::ofstream(suspended[0].workCopy) << "damaged";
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
    EXPECT_EQ(builder.model().path(), suspended[1].path);
    for (const char* name : {"one.mdl", "two.mdl"}) EXPECT_TRUE(std::filesystem::exists(builder.file(name)));
}

}  // namespace
}  // namespace windows
