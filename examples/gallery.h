// What windows are made of: menus, child windows, a tree, a sheet, a wizard and messages, all on a small shop.
#pragma once

#include <chrono>
#include <string>
#include <thread>
#include <vector>

#include <QHeaderView>

#include "desktop/commands/toolbars.h"
#include "desktop/dialogs/ask.h"
#include "desktop/dialogs/busy.h"
#include "desktop/dialogs/dateedit.h"
#include "desktop/frames/childwindow.h"
#include "desktop/frames/framearea.h"
#include "desktop/frames/mainwindow.h"
#include "desktop/guard.h"
#include "desktop/lists/checklist.h"
#include "desktop/lists/datagrid.h"
#include "desktop/lists/tree.h"
#include "desktop/printing/printlists.h"
#include "desktop/sheets/form.h"
#include "desktop/sheets/sheet.h"
#include "desktop/sheets/wizard.h"

namespace gallery {

using namespace desktop;

// Builds a main window whose three child windows show a small shop held in memory. The ids here
// tie the entries of Table to the menus, the toolbar and the handlers that use them. Gallery owns
// the Shop, and LevelTree reads its rows and changes them. Sheet and wizard work on a copy of a
// Level that is written back on commit, and the tree is refreshed after that. Commands are
// answered where they belong: those on levels by the tree, those on sales by the grid, the others
// by Gallery.
enum Id : int {
    FileMenu = 1,
    EditMenu,
    ViewMenu,
    HelpMenu,
    NewLevel,
    ReadSales,
    Print,
    Quit,
    Copy,
    Properties,
    Remove,
    Toolbars,
    Customize,
    AllWindows,
    About
};

// Each id has one entry, but not in the order of Id: Copy comes after Remove here. So an entry
// must be looked up by its id, never by its position.
constexpr Command Table[] = {
    {FileMenu, "&File"},
    {EditMenu, "&Edit"},
    {ViewMenu, "&View"},
    {HelpMenu, "&Help"},
    {NewLevel, "&New Level...", "Asks for a new level step by step.\nNew level", "Ctrl+N", "document-new"},
    {ReadSales, "&Read Sales", "Reads the sales anew.\nRead sales", "F5", "generate-categories"},
    {Print, "&Print...", "Prints the sales.\nPrint", "Ctrl+P", "document-print"},
    {Quit, "&Quit", "Closes the window.", "Ctrl+Q", "application-exit"},
    {Properties, "Propert&ies...", "Shows the properties of the selected level.\nProperties", "Alt+Return",
     "document-properties"},
    {Remove, "&Delete", "Deletes the selected level.\nDelete", "Del", "edit-delete"},
    {Copy, "&Copy", "Copies the selected sales.\nCopy", "Ctrl+C", "edit-copy"},
    {Toolbars, "&Toolbars"},
    {Customize, "&Customize...", "Arranges menus and toolbars."},
    {AllWindows, "&Arrange by Default", "Puts all windows back to their places.", "", "view-grid"},
    {About, "&About", "Says what this is."},
};

// The kind given to area().open is what links a child window to its place in Layout.
enum Kind : int { Dimensions, Weekdays, Sales };
// A place is left, top, width and height as parts of the area. Dimensions takes the left half,
// Weekdays the upper right quarter and Sales the lower right one, so together they fill it without
// overlap.
constexpr Placing Layout[] = {
    {Dimensions, {0, 0, 0.5f, 1}}, {Weekdays, {0.5f, 0, 0.5f, 0.5f}}, {Sales, {0.5f, 0.5f, 0.5f, 0.5f}}};

// Shop::levels fills these fields by position, so a new field belongs at the end, or that list has
// to change too. A dimension of 0 means that the level belongs to none and isn't shown.
struct Level {
    std::string name, source;
    int function = 0;
    int ranking = 10;
    bool unique = false;
    RowId dimension = 0;
    int firstDay = 20240101;
};

// Dimensions have the ids 1 to 3, levels those from 10 on.
class Shop : public RowSource {
  public:
    // A level's id is FirstLevel plus its index. Line and Product stand at 3 and 4 and have the
    // dimension 2, so children(2) gives 13 and 14. A level as parent matches nothing and gives an
    // empty list.
    std::vector<RowId> children(RowId parent) override {
        std::vector<RowId> rows;
        if (parent == Root) return {1, 2, 3};
        for (std::size_t i = 0; i < levels.size(); ++i)
            if (levels[i].dimension == parent) rows.push_back(FirstLevel + i);
        return rows;
    }
    bool hasChildren(RowId row) override { return row < FirstLevel; }
    Look look(RowId row, int) override {
        // Dimension ids start at 1, so the first name is only a filler that lets the id serve as
        // index.
        constexpr const char* Names[] = {"", "Dates", "Products", "Stores"};
        if (row < FirstLevel) return {.text = Names[row], .icon = "dimension"};
        return {.text = level(row).name, .icon = "level"};
    }
    bool canEdit(RowId row, int) override { return row >= FirstLevel; }
    // Writes the new name straight into the shop, without the copy that the sheet uses. canEdit
    // admits only levels, which level() relies on.
    bool edit(RowId row, int, const std::string& text) override {
        level(row).name = text;
        return true;
    }
    // The row must be a level's: a dimension's id would lead outside the vector. The reference
    // holds only until levels grows, because push_back may move the elements.
    Level& level(RowId row) { return levels[row - FirstLevel]; }

    static constexpr RowId FirstLevel = 10;
    std::vector<Level> levels{{"Year", "Date", 1, 10, false, 1},      {"Quarter", "Date", 2, 20, false, 1},
                              {"Month", "Date", 3, 30, true, 1},      {"Line", "Line", 0, 10, false, 2},
                              {"Product", "Product", 0, 20, true, 2}, {"Country", "Country", 0, 10, false, 3},
                              {"Store", "Store", 0, 20, true, 3}};
};

// The pages keep a reference to the level they edit, so it has to outlive the sheet or wizard that
// shows them. The same page serves both.
class SourcePage : public Page {
  public:
    explicit SourcePage(Level& level) : level_(level) {}
    void build() override {
        Form form(*this);
        bind(form.edit("&Source:"), level_.source).atMost(40).required();
        form.button("&More...");
        bind(form.check("&Unique"), level_.unique);
    }

  private:
    Level& level_;
};

class TimePage : public Page {
  public:
    explicit TimePage(Level& level) : level_(level) {}
    void build() override {
        Form form(*this);
        // The numbers are the values that go into Level::function; Shop::levels uses them too,
        // such as 2 for Quarter.
        bind(form.list("&Date function:", {{"None", 0}, {"Calendar year", 1}, {"Quarter", 2}, {"Calendar month", 3}}),
             level_.function);
        auto* first = new DateEdit(this);
        form.add("&First day:", first);
        bind(first, level_.firstDay);
        // A ranking can be set only with a date function. For Line, whose function is 0, the field
        // isn't usable.
        bind(form.number("&Time level ranking:"), level_.ranking).usable([this] { return level_.function != 0; });
    }

  private:
    Level& level_;
};

// Only the wizard needs this page, since the sheet has its own field for the name through
// showName.
class NamePage : public Page {
  public:
    explicit NamePage(Level& level) : level_(level) {}
    void build() override {
        Form form(*this);
        form.note("Please name this new level.");
        bind(form.edit("&Name:"), level_.name).required();
    }

  private:
    Level& level_;
};

// Holds a working copy of a level. The pages write into edit, and the level it came from stays as
// it was until commit copies everything back at once. That level must outlive this object.
class EditedLevel : public Subject {
  public:
    explicit EditedLevel(Level& level) : edit(level), level_(level) {}
    bool commit() override {
        level_ = edit;
        return true;
    }
    Level edit;

  private:
    Level& level_;
};

class LevelTree : public Tree, public CommandTarget {
  public:
    explicit LevelTree(Shop& shop) : Tree(shop), shop_(shop) {
        setObjectName("tree");
        // Opens the three dimensions, so that their levels are in sight from the start.
        for (const RowId row : shop.children(Root)) setOpen(row, true);
        connect(this, &Tree::rowActivated, this, guard([this] { showProperties(); }));
        connect(this, &Tree::menuWanted, this, [this](const QPoint& where) {
            constexpr int Entries[] = {Properties, Separator, Remove};
            Commands::of(*this)->popUp(Entries, where);
        });
    }
    std::span<const Handler> handlers() override { return handlers_; }

  private:
    bool onLevel() const { return current() >= Shop::FirstLevel; }
    void showProperties() {
        // Needed although the handler has the same condition: activating a row calls this
        // directly, for dimensions too.
        if (!onLevel()) return;
        EditedLevel level(shop_.level(current()));
        Sheet sheet("Level - " + level.edit.name, level, this);
        sheet.showName("Level &name:", level.edit.name);
        sheet.add(new SourcePage(level.edit), "Source");
        sheet.add(new TimePage(level.edit), "Time");
        sheet.add(new Page, "Allocation", false);
        // The tree is refreshed only if run() says so, because the name it shows may then have
        // changed.
        if (sheet.run()) refresh();
    }
    void remove() {
        // The answer counts the buttons from 0, so "Delete" lets the code go on and any other
        // answer returns.
        if (ask({.text = "Do you want to delete this level?",
                 .buttons = {"&Delete", "Cancel"},
                 .mark = Mark::Question}))
            return;
        // The level is only detached, not erased. Ids are positions in the vector, so erasing Year
        // (10) would turn Quarter from 11 into 10 and shift all the later ones.
        shop_.level(current()).dimension = 0;
        refresh();
    }

    Shop& shop_;
    const std::vector<Handler> handlers_{{Properties, [this] { showProperties(); }, [this] { return onLevel(); }},
                                         {Remove, [this] { remove(); }, [this] { return onLevel(); }}};
};

// What the shop has sold, as rows of a table.
inline RecordTable sales(int rows) {
    constexpr const char* Products[] = {"Cartridges", "Fountain pen", "Address book", "Blue ink", "Sketchbook"};
    RecordTable table("Sales");
    table.addColumn({.id = 1, .name = "Date", .date = "%Y-%m-%d"});
    table.addColumn({.id = 2, .name = "Product"});
    table.addColumn({.id = 3, .name = "Quantity"});
    table.addColumn({.id = 4, .name = "Revenue", .real = "%.2f"});
    for (int i = 0; i < rows; ++i) {
        // Quantities run from 1 to 5 and start again.
        const int row = table.addRow(), quantity = i % 5 + 1;
        // Each month gets 28 days, so that every date exists, even in February. Row 30 falls on
        // 2024-02-03, since 30 / 28 is 1 and 30 % 28 is 2; after 336 rows January comes again.
        table.set(row, 1, Date{2024, i / 28 % 12 + 1, i % 28 + 1});
        // Steps through the products by 7 modulo 5, so rows 0 to 4 take the indexes 0, 2, 4, 1 and
        // 3. As the quantity repeats every 5 rows too, a product has the same quantity each time.
        table.set(row, 2, std::string(Products[i * 7 % 5]));
        table.set(row, 3, quantity);
        table.set(row, 4, 21.9f * static_cast<float>(quantity));
    }
    return table;
}

class SalesGrid : public DataGrid, public CommandTarget {
  public:
    // The grid gets a pointer to the table, not the table itself. sales_ is a member and is filled
    // before this body runs.
    SalesGrid() { setRows(&sales_); }
    std::span<const Handler> handlers() override { return handlers_; }

  private:
    RecordTable sales_ = sales(200);
    const std::vector<Handler> handlers_{
        {Copy, [this] { copy(); }, [this] { return selection().kind != GridSelection::None; }},
        {Print, [this] { printTable(*horizontalHeader(), {.title = "Sales"}, this); }}};
};

class Gallery : public MainWindow {
  public:
    Gallery() : MainWindow("Gallery") {
        // The commands come first, because the menus and the toolbar below refer to them by id.
        commands().add(Table);
        commands().setMenu(FileMenu, {NewLevel, ReadSales, Separator, Print, Separator, Quit});
        commands().setMenu(EditMenu, {Copy, Separator, Properties, Remove});
        commands().setMenu(ViewMenu, {AllWindows, Separator, Toolbars, Customize});
        commands().setMenu(HelpMenu, {About});
        // The entries of this submenu come from a function, so they can follow the toolbars there
        // are.
        commands().setList(Toolbars, [this] { return toolbars().entries(); });
        showMenus({FileMenu, EditMenu, ViewMenu, HelpMenu});
        addToolbar("Standard", {NewLevel, Separator, Copy, Properties, Remove, Separator, ReadSales, Print});
        setStatus("For Help, press F1.");

        // Sets the places before the first child window is opened into one of them.
        area().arrange(Layout);
        auto* days = new CheckList;
        days->setItems({{"Sunday", 0}, {"Monday", 1, Tick::All}, {"Tuesday", 2, Tick::All}});
        area().open(days, Weekdays, "Working Days", "current-period");
        area().open(new SalesGrid, Sales, "Sales", "source-viewer");
        tree_ = new LevelTree(shop_);
        area().open(tree_, Dimensions, "Dimensions", "dimension");
    }
    std::span<const Handler> handlers() override { return handlers_; }
    Shop& shop() { return shop_; }

  private:
    // Runs the wizard on a level that isn't in the shop yet. Only when it is finished does the
    // level join the others, so giving up leaves the shop untouched.
    void makeLevel() {
        Level made;
        // No page asks for the dimension, so a new level goes under Dates.
        made.dimension = 1;
        EditedLevel level(made);
        Wizard wizard("New Level", level, this);
        wizard.add(new NamePage(level.edit));
        wizard.add(new SourcePage(level.edit));
        wizard.add(new TimePage(level.edit));
        if (!wizard.run()) return;
        // commit has filled made by now. The level gets the next free id: with the seven levels of
        // the start, 17.
        shop_.levels.push_back(made);
        tree_->refresh();
    }

    void readSales() {
        constexpr int Rows = 4000;
        Busy busy("Step 1:  Reading source data.", Busy::Stop::Button, this);
        // step() ends the loop early when it returns false. Otherwise there are 400 rounds of at
        // least 2 ms each, so about a second at full length.
        for (int row = 0; row < Rows && busy.step(); row += 10) {
            busy.progress(row, Rows);
            busy.fact("Source File:", "sales.csv");
            busy.fact("Records:", std::to_string(row));
            std::this_thread::sleep_for(std::chrono::milliseconds(2));  // stands for the work
        }
    }

    // The tree keeps a reference to this shop, so the shop belongs to the window and not to the
    // constructor.
    Shop shop_;
    LevelTree* tree_;
    // Copy, Print, Properties and Remove are missing here since the grid and the tree handle them.
    const std::vector<Handler> handlers_{
        {NewLevel, [this] { makeLevel(); }},
        {Quit, [this] { close(); }},
        {ReadSales, [this] { readSales(); }},
        {Customize, [this] { toolbars().customize(this); }},
        {AllWindows, [this] { area().arrange(Layout); }},
        {About,
         [] {
             ask({.text = "This is what windows are made of.",
                  .help = "Each kind of control stands here once.",
                  .details = "Menus, child windows, trees, sheets, wizards and messages.",
                  .mark = Mark::Information});
         }},
    };
};

}  // namespace gallery
