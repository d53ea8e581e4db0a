// A script on a bus of its own finds, opens and selects rows of a tree.
#include <gtest/gtest.h>
#include <QApplication>
#include <QDBusMessage>
#include <QDBusPendingCall>
#include <QProcess>

#include "desktop/automation/treeservice.h"
#include "desktop/lists/tree.h"
#include "desktop/testing/testing.h"

namespace desktop {
namespace {

constexpr char Service[] = "Mirvane.Test.HiddenApp";

// A private bus, so that the test needs no session bus and can't meet a running program. With
// --nofork the daemon stays the child process that kill() ends, and --print-address=1 makes it
// write its address to standard output, where the first line is read.
struct Bus {
    Bus() {
        daemon.start("dbus-daemon", {"--session", "--nofork", "--print-address=1"});
        daemon.waitForReadyRead();
        address = QString::fromUtf8(daemon.readLine()).trimmed();
    }
    ~Bus() {
        daemon.kill();
        daemon.waitForFinished();
    }
    QProcess daemon;
    QString address;
};

// Row 1 holds rows 3 and 4, and row 2 follows it. In the order of the tree that is Dates, Year,
// Month, Products, so "Month" is row 4 but item 2.
struct Levels : RowSource {
    std::vector<RowId> children(RowId parent) override {
        return parent == Root ? std::vector<RowId>{1, 2}
               : parent == 1  ? std::vector<RowId>{3, 4}
                              : std::vector<RowId>();
    }
    bool hasChildren(RowId row) override { return row == 1; }
    Look look(RowId row, int) override { return {.text = std::array{"Dates", "Products", "Year", "Month"}[row - 1]}; }
};

TEST(TreeService, LetsScriptsUseATree) {
    Bus bus;
    QDBusConnection program = QDBusConnection::connectToBus(bus.address, "program");
    QDBusConnection script = QDBusConnection::connectToBus(bus.address, "script");
    ASSERT_TRUE(script.isConnected()) << bus.address.toStdString();
    // Program and script share this thread, so a blocking call would wait for an answer that only
    // this event loop can give. Of a method with several results only the first comes back, such
    // as the bool of GetItemRectIdx.
    const auto call = [&](const QString& path, const char* method, const QVariantList& arguments = {}) {
        QDBusMessage message = QDBusMessage::createMethodCall(Service, path, {}, method);
        message.setArguments(arguments);
        const QDBusPendingCall pending = script.asyncCall(message);
        while (!pending.isFinished()) QApplication::processEvents(QEventLoop::WaitForMoreEvents, 100);
        return pending.reply().arguments().value(0);
    };

    // Must stand before the tree is shown, since a tree gets its number when its show event
    // passes.
    TreeService service(Service, program);
    Levels levels;
    auto tree = std::make_unique<Tree>(levels);
    test::open(*tree, 200, 200);
    const QString path = call("/", "GetTreeDispatch", {1}).value<QDBusObjectPath>().path();
    EXPECT_EQ(path, "/trees/1");
    EXPECT_EQ(call(path, "GetItemCount"), 4);
    const QVariant month = call(path, "FindItemIdx", {"Month"});
    EXPECT_EQ(month, 2);
    EXPECT_EQ(call(path, "IsItemExpandedIdx", {0}), false);
    EXPECT_EQ(call(path, "ToggleItemIdx", {0}), true);
    EXPECT_TRUE(tree->isOpen(1));
    EXPECT_EQ(call(path, "SelectItemIdx", {month}), true);
    EXPECT_EQ(tree->current(), RowId(4));
    EXPECT_EQ(call(path, "IsItemSelected", {month}), true);
    EXPECT_EQ(call(path, "GetItemRectIdx", {month, 0, true}), true);
    // The last of the four items is 3, so 9 is past the end.
    EXPECT_EQ(call(path, "GetItemTextIdx", {9, 0}), "");
    EXPECT_EQ(call(path, "SelectItemIdx", {9}), false);
    EXPECT_EQ(call(path, "FindItemIdx", {"month"}), -1);

    // The tree's object is its child and goes with it, so number 1 names nothing afterwards.
    tree.reset();
    EXPECT_EQ(call("/", "GetTreeDispatch", {1}).value<QDBusObjectPath>().path(), "/");
    for (const char* name : {"program", "script"}) QDBusConnection::disconnectFromBus(name);
}

}  // namespace
}  // namespace desktop
