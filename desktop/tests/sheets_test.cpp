// Sheets and wizards: what is refused stays, what is cancelled never was.
#include <gtest/gtest.h>
#include <QLineEdit>
#include <QPushButton>
#include <QTabBar>

#include "desktop/application.h"
#include "desktop/sheets/form.h"
#include "desktop/sheets/sheet.h"
#include "desktop/sheets/wizard.h"
#include "desktop/testing/testing.h"

namespace desktop {
namespace {

// Counts how often it is committed or reverted, so the tests can tell that a refused page never
// got as far as the subject.
struct Product : Subject {
    std::string name = "Notebook", colour = "red";
    int price = 100, kind = 7;
    bool sold = false;
    int commits = 0, reverts = 0;
    bool refuses = false;

    bool commit() override {
        // Counted before it may throw, so a refused attempt counts as well.
        ++commits;
        if (refuses) throw std::runtime_error("the store is closed");
        return true;
    }
    // Puts nothing back. What was typed before a cancel therefore stays in the fields, and a test
    // can see that it had arrived there.
    void revert() override { ++reverts; }
};

struct ColourPage : Page {
    explicit ColourPage(Product& product) : product(product) {}
    void build() override {
        Form form(*this);
        // Of the texts tried, "" breaks the first rule and "orange", with six letters, the second.
        bind(form.edit("&Colour:"), product.colour).required().atMost(5);
        bind(form.list("&Kind:", {{"Small", 1}, {"Large", 2}}), product.kind);  // lacks what is stored
        bind(form.check("&Sold"), product.sold);
    }
    // Refuses without a message, unlike the rules of the fields. It looks at the product, so what
    // was typed must have been stored there before the page is asked.
    bool leave() override { return product.colour != "stay"; }
    Product& product;
};

struct PricePage : Page {
    explicit PricePage(Product& product) : product(product) {}
    void build() override {
        ++built;
        Form form(*this);
        bind(form.number("&Price:"), product.price).between(1, 999);
    }
    bool apply() override {
        ++applied;
        return true;
    }
    Product& product;
    // built shows whether the page was ever made, applied whether it was asked to take its values
    // over.
    int built = 0, applied = 0;
};

// The order of the members matters: the page and the sheet both refer to the product, and the
// constructor adds the page to the sheet, so the product comes first and the sheet last.
struct TestSheet {
    TestSheet() : sheet("Product - Notebook", product) {
        sheet.showName("Product &name:", product.name);
        sheet.add(new ColourPage(product), "Colour");
        // The rule is asked again whenever the tab is wanted, so ticking "Sold" on the first page
        // closes this one at once.
        sheet.add(price, "Price", [this] { return !product.sold; });
    }
    void expectShown(const char* tab) {
        auto& tabs = test::find<QTabBar>("tabs");
        EXPECT_EQ(tabs.tabText(tabs.currentIndex()), tab);
    }
    Product product;
    PricePage* price = new PricePage(product);
    Sheet sheet;
};

TEST(Sheets, StayWhereAValueIsRefused) {
    TestSheet s;
    const auto refused = [&](const char* text, const std::function<void()>& leave) {
        test::enter("Colour", text);
        // "stay" is refused by leave(), which shows no message. An answer laid ready for it would
        // be left over for some later one.
        if (std::string_view(text) != "stay") test::answer("OK");
        leave();
        s.expectShown("Colour");
        EXPECT_EQ(test::find("Colour").property("text").toString(), text);
    };
    test::onDialog([&](QWidget&) {
        auto& tabs = test::find<QTabBar>("tabs");
        // Each of the three texts is tried against three ways off the page: the other tab, the key
        // and OK. After every attempt the page and the refused text must still be there.
        for (const char* text : {"", "orange", "stay"}) {
            refused(text, [&] { test::click(tabs, tabs.tabRect(1).center()); });
            refused(text, [] { test::key("Ctrl+PgDown"); });
            refused(text, [] { test::press("OK"); });
        }
        // A page is built when it is first shown, and so far no attempt has got to this one.
        EXPECT_EQ(s.price->built, 0);
        test::enter("Colour", "blue");
        test::press("OK");
    });
    EXPECT_TRUE(s.sheet.run());
    EXPECT_EQ(s.product.colour, "blue");
    EXPECT_EQ(s.product.kind, 7);  // nobody picked another
    // The refused presses of OK never reached commit().
    EXPECT_EQ(s.product.commits, 1);
    EXPECT_EQ(s.price->applied, 0);  // never shown
}

TEST(Sheets, GoBackToThePageThatRefusesAtOk) {
    TestSheet s;
    test::onDialog([&](QWidget&) {
        test::key("Ctrl+PgDown");
        // One more than the 999 that the field allows.
        test::enter("Price", "1000");
        test::onDialog([&](QWidget&) { test::press("OK"); });
        test::key("Ctrl+PgUp");  // stays
        s.expectShown("Price");
        test::enter("Price", "20");
        test::key("Ctrl+PgUp");
        s.expectShown("Colour");

        // A tab whose rule says no can't be chosen.
        test::press("Sold");
        test::key("Ctrl+PgDown");
        s.expectShown("Colour");
        // Unticked again, so that the sheet is back in its former state before OK is tried.
        test::press("Sold");

        // commit() now throws. The sheet has to show the reason and stay open, so that the same OK
        // can succeed once the cause is gone.
        s.product.refuses = true;
        test::answer("OK");  // of the message
        test::press("OK");
        EXPECT_TRUE(s.sheet.isVisible());
        s.product.refuses = false;
        test::key("Return");
    });
    EXPECT_TRUE(s.sheet.run());
    EXPECT_EQ(s.product.price, 20);
    // The attempt that threw and the one that went through.
    EXPECT_EQ(s.product.commits, 2);
}

TEST(Sheets, RevertHoweverTheyAreCancelled) {
    const std::function<void(QWidget&)> ways[] = {[](QWidget&) { test::press("Cancel"); },
                                                  [](QWidget&) { test::key("Escape"); },
                                                  [](QWidget& sheet) { sheet.close(); }};
    for (const auto& cancel : ways) {
        // A fresh sheet and product for each way, so the counts start at 0.
        TestSheet s;
        test::onDialog([&](QWidget& sheet) {
            test::type("House");  // the name has the focus, selected
            cancel(sheet);
        });
        EXPECT_FALSE(s.sheet.run());
        EXPECT_EQ(s.product.name, "House");
        // Exactly once, even though closing the window and cancelling may lead through the same
        // steps.
        EXPECT_EQ(s.product.reverts, 1);
        EXPECT_EQ(s.product.commits, 0);
    }
}

TEST(Dialogs, HelpWithWhatHasTheFocusAndKeepTheirSize) {
    Product product;
    std::vector<int> pages;
    // The handler belongs to the application and writes to a local vector, so it must be taken off
    // again before the test ends.
    Application::running()->onHelp([&](int page) { pages.push_back(page); });
    // The first pass gives the dialog a size. The second has an invalid QSize and sets none, so
    // the new dialog must open with the size the first one had.
    for (const QSize size : {QSize(640, 480), QSize()}) {
        Dialog dialog("Sized");
        Form form(dialog.body());
        // The dialog's own page is 258. The first field has page 7, the second has none and so
        // falls back on the dialog's, which makes 7 and 258 in each pass.
        setHelp(dialog, 258);
        setHelp(*form.edit("&First:"), 7);
        form.edit("&Second:");
        dialog.addOkCancel();
        dialog.setSizable();
        test::onDialog([&](QWidget&) {
            test::key("F1");
            test::key("Tab");
            test::key("F1");
            if (size.isValid()) dialog.resize(size);
            EXPECT_EQ(dialog.size(), QSize(640, 480));
            test::key("Escape");
        });
        EXPECT_FALSE(dialog.run());
    }
    EXPECT_EQ(pages, (std::vector{7, 258, 7, 258}));
    Application::running()->onHelp({});
}

// A page of a wizard that says how it wants to be treated.
struct Step : Page {
    explicit Step(std::string name) : name(std::move(name)) {}
    void build() override { Form(*this).note(name); }
    // A step that isn't wanted is passed over by the wizard, and its onEnter isn't run.
    bool enter() override {
        if (wanted && onEnter) onEnter();
        return wanted;
    }
    // Null leaves the wizard to go on in the order in which the pages were added.
    Page* following() override { return next; }
    std::string name;
    bool wanted = true;
    std::function<void()> onEnter;
    Page* next = nullptr;
};

TEST(Wizards, SkipJumpInsertAndFinishEarly) {
    Product product;
    Wizard wizard("Steps", product);
    std::vector<Step*> steps;
    for (const char* name : {"1", "2", "3", "4", "5", "6"}) {
        steps.push_back(new Step(name));
        wizard.add(steps.back());
    }
    std::string way;
    // Notes the name of the page on which the wizard stands after the press. The cast holds
    // because every page added here is a Step.
    const auto go = [&](const char* button) {
        test::press(button);
        way += static_cast<Step*>(wizard.pages().current())->name;
    };
    // Page 2 is never wanted, and page 3 jumps to page 5, so page 4 is reached only by going back.
    steps[1]->wanted = false;
    steps[2]->next = steps[4];
    steps[4]->onEnter = [&] {
        wizard.enable(Wizard::Finish, true);
        wizard.setCaption(Wizard::Next, "&More");
    };
    // The list of steps is separate from the pages: here five names accompany six pages, and
    // setStep() marks one of them.
    wizard.showSteps({"Welcome", "License", "Location", "Components", "Summary"});
    wizard.setStep(1);
    test::onDialog([&](QWidget&) {
        EXPECT_FALSE(test::find("Back").isEnabled());
        EXPECT_FALSE(test::find("Finish").isEnabled());
        go("Next");  // 2 is passed over
        go("Back");
        go("Next");
        go("Next");  // 3 names 5
        go("Back");  // in order
        // Inserted while the wizard runs and stands on page 4. Place 4 is the one page 5 had, so
        // the new page comes between the two.
        wizard.add(new Step("new"), 4);
        go("Next");
        go("Next");
        // While locked, the wizard must ignore both closing and Escape, or it would be gone before
        // Finish is pressed.
        wizard.lock(true);
        wizard.close();
        test::key("Escape");
        EXPECT_TRUE(wizard.isVisible());
        wizard.lock(false);
        wizard.enable(Wizard::Finish, true);
        // Pressed on page 5, with page 6 never visited.
        test::press("Finish");
    });
    EXPECT_TRUE(wizard.run());
    // Read page by page: 3, 1, 3, 5, 4, new, 5. Page 2 is missing both on the way forward and on
    // the way back.
    EXPECT_EQ(way, "31354new5");
    EXPECT_EQ(product.commits, 1);
}

}  // namespace
}  // namespace desktop
