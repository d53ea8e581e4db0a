// Texts of a report: on its page, in its file, in each step back, and what their variables show.
#include "client/texts/pagetexts.h"

#include "client/page/page.h"
#include "client/report/preferences.h"
#include "client/report/tests/reportfixture.h"
#include "client/support/datetext.h"
#include "client/texts/markup.h"
#include "client/texts/scripttext.h"
#include "client/texts/tests/randomtext.h"
#include "client/texts/variables.h"

namespace texts {
namespace {

using grid::AxisId;
using report::UndoHistory;
using support::TextId;

// The test is itself the host of its page, so the page can be built without a window.
class PageTextsTest : public report::ReportTest, public page::PageHost {
  protected:
    void SetUp() override { begin(open(build())); }
    // Replaces the report under test. The texts refer to the page and the report, and the page to
    // the grid of the report, so the old ones go in the order texts, page, report, and the new
    // ones are built the other way round.
    void begin(std::unique_ptr<report::Report> report) {
        texts.reset();
        page.reset();
        this->report = std::move(report);
        page.emplace(this->report->grid(), *this);
        page->use(this->report->looks(), this->report->formats());
        this->report->add(*page);
        texts.emplace(*this->report, *page);
    }
    void TearDown() override {
        texts.reset();
        if (page) report->remove(*page);
    }

    // Each call is one step of the history, so tests can count how often they have to go back.
    void set(Place place, const RichText& text) {
        grid::Change change(report->grid(), {TextId::UndoTitle, TextId::RedoTitle});
        texts->set(place, text);
        change.done();
    }
    std::string title() const { return toMarkup(texts->text(Place::Title)); }
    // Without a sheet there are no page numbers, as on the screen.
    std::string value(std::string_view name, page::SheetNumbers sheet = {}) const {
        return valueOf(name, {.report = *report, .sheet = sheet});
    }

    // The order of these members matters: they are destroyed from the last to the first, so
    // whatever refers to the report is gone before it.
    std::unique_ptr<report::Report> report;
    std::optional<page::Page> page;
    std::optional<PageTexts> texts;
};

TEST_F(PageTextsTest, GoIntoFilesAndSteps) {
    // The seed is fixed, so a failing title comes again in the next run.
    std::mt19937 random(53);
    RichText title = randomText(random);
    while (title.isEmpty()) title = randomText(random);
    // The random texts hold no pictures, so one is added here to go through steps and files as
    // well.
    title.pictures.push_back(placed(std::make_shared<QImage>(8, 4, QImage::Format_ARGB32)));
    title.pictures.front().align = formats::Align::Right;
    const RichText footer = fromMarkup("<P Align=Right><Var>Page #</Var></P>");
    const std::string before = title.isEmpty() ? "" : this->title();
    set(Place::Title, title);
    set(Place::Footer, footer);
    texts->showTitle(false);
    // Takes back the footer, which was set last; hiding the title has added no step of its own.
    report->go(UndoHistory::Way::Undo);
    EXPECT_TRUE(texts->text(Place::Footer).isEmpty());
    report->go(UndoHistory::Way::Undo);
    EXPECT_EQ(this->title(), before);
    report->go(UndoHistory::Way::Redo);
    report->go(UndoHistory::Way::Redo);
    // Said again after the steps, so that the saved state doesn't depend on what they bring back.
    texts->showTitle(false);
    // The second round saves what the first one opened, so a loss in the first file would also
    // show in the next.
    for (const char* name : {"titled.qmx", "titled.qmr"}) {
        report->save(file(name));
        begin(open(file(name)));
        EXPECT_EQ(texts->text(Place::Title), title) << name;
        EXPECT_EQ(texts->text(Place::Footer), footer) << name;
        EXPECT_TRUE(texts->text(Place::Header).isEmpty()) << name;
        EXPECT_FALSE(texts->isTitleShown()) << name;
    }
}

// Reports of a photographer would fill the memory otherwise.
TEST_F(PageTextsTest, ShareAPictureWithAllSteps) {
    RichText title;
    title.pictures.push_back(placed(std::make_shared<QImage>(64, 64, QImage::Format_RGB32)));
    // Watches the image without keeping it alive.
    const std::weak_ptr<const QImage> image = title.pictures.front().image;
    set(Place::Title, title);
    // From here on only the report and its history can hold the image.
    title = {};
    for (int i = 0; i < 5; ++i) set(Place::Header, fromPlainText(std::to_string(i)));
    // The pixels alone would take 64 * 64 * 4 = 16384 bytes, so a state below 4096 bytes can't
    // contain them.
    EXPECT_LT(report->history().present().size(), 64 * 64);
    set(Place::Title, {});
    EXPECT_FALSE(image.expired());  // a step back needs it
    report->go(UndoHistory::Way::Undo);
    // Compares the pointers: the step gives back the very same image, not an equal copy.
    EXPECT_EQ(texts->text(Place::Title).pictures.front().image, image.lock());
    set(Place::Title, {});
    // Another report drops the old one with all its steps, and with them the last owner of the
    // image.
    begin(open(file("shop.mdc")));
    EXPECT_TRUE(image.expired());
}

TEST_F(PageTextsTest, TakeNoMoreOfAPhotoThanPaperShows) {
    // The first photo shrinks to 0.8 of both sides. The second is just as wide but low, and keeps
    // its size, so the width alone doesn't decide.
    for (const auto& [size, taken] :
         {std::pair(QSize(3000, 400), QSize(2400, 320)), {QSize(3000, 90), QSize(3000, 90)}}) {
        QImage(size, QImage::Format_RGB32).save(QString::fromStdString(file("photo.png")));
        EXPECT_EQ(readPicture(file("photo.png"))->size(), taken);
    }
    // A file that is no picture gives null instead of an error.
    EXPECT_EQ(readPicture(file("shop.mdc")), nullptr);
}

TEST_F(PageTextsTest, BeginWithThePreferredOnes) {
    QImage(20, 10, QImage::Format_RGB32).save(QString::fromStdString(file("logo.png")));
    std::mt19937 random(54);
    for (int round = 0; round < 20; ++round) {
        RichText text = randomText(random);
        Picture logo = placed(readPicture(file("logo.png")));
        // Preferences keep a picture by its file, so the expected text must name it too.
        logo.file = file("logo.png");
        logo.align = formats::Align::Center;
        text.pictures = {logo};
        report::Preferences preferences;
        toPreferences(text, preferences.texts.header);
        // A picture whose file is missing is left out with one message, and the rest of the header
        // still arrives.
        preferences.texts.header.pictures.push_back({.file = file("gone.png")});
        ASSERT_TRUE(preferences.write());
        // Messages add up over the rounds, so only the growth by one is checked.
        const std::size_t told = user.messages().size();
        begin(open(file("shop.mdc"), report::optionsOf(report::Preferences::read())));
        EXPECT_EQ(texts->text(Place::Header), text) << preferences.texts.header.markup;
        ASSERT_EQ(user.messages().size(), told + 1);
        EXPECT_NE(user.messages().back().find("gone.png"), std::string::npos);
    }
    // Who takes it away from his report doesn't get it again.
    set(Place::Header, {});
    report->save(file("plain.qmx"));
    begin(open(file("plain.qmx"), report::optionsOf(report::Preferences::read())));
    EXPECT_TRUE(texts->text(Place::Header).isEmpty());
}

TEST_F(PageTextsTest, SayWhatIsCurrent) {
    begin(open(file("shop.mdc"), {.mode = grid::Mode::Reporter}));
    const auto add = [&](AxisId axis, const char* dimension, const char* code) {
        const QmdsId category = report->cube().find(report->cube().dimension(dimension), code).id();
        ASSERT_TRUE(change(*report, grid::UndoText::AddCategory, [&](grid::Editor& edit) {
            return edit.insert({axis, -1, 0}, {&category, 1}, grid::Insert::After);
        }));
    };
    add(AxisId::Rows, "Products", "Ale");
    add(AxisId::Columns, "Years", "Y1");
    report->findCurrentPlaces();
    // A label that looks like markup must be shown letter by letter and not be taken for a
    // variable.
    ASSERT_TRUE(rename(*report, {AxisId::Rows, 0, 0}, "<Var>Current Row</Var> & co"));
    report->grid().setCurrent({AxisId::Rows, 0, 0});
    // Taken from the clock, as the dates expected below are those of the run itself.
    const std::string year = support::dateText(support::Region::none(), "yyyy", std::time(nullptr));
    const auto check = [&](std::initializer_list<std::pair<const char*, std::string>> cases) {
        for (const auto& [name, expected] : cases) EXPECT_EQ(value(name), expected) << name;
    };
    // Names are found in any case, and "# pages" comes back in its usual spelling. A dimension
    // number out of range gives nothing, while a name that isn't known stays as it is. The date of
    // the report file stays a name too, until the report has been saved.
    check({{"Current Row", "<Var>Current Row</Var> & co"},
           {"current column", "Y1"},
           {"CURRENT LAYER", "<None>"},
           {"Current Period", "<None>"},
           {"Dimension Line", "[All] [Ever] "},
           {"Dimension1", "All"},
           {"Dimension0", ""},
           {"Dimension9", ""},
           {"Dimension", "Dimension"},
           {"Default Measure", report->cube().measures().front().label()},
           {"MDC file name", "shop.mdc"},
           {"MDC file date(yyyy)", year},
           {"Date(yyyy)", year},
           {"DATE('in' yyyy)", "in " + year},
           {"Report file name", report->name()},
           {"Report file date", "Report file date"},
           {"Page #", "Page #"},
           {"# pages", "# Pages"},
           {"Nobody knows it", "Nobody knows it"}});
    // With a sheet, the names that stayed as they were above turn into numbers.
    const page::SheetNumbers sheet{.page = 3, .pages = 12, .layer = 1, .layers = 2, .display = 2, .displays = 4};
    EXPECT_EQ(value("Page #", sheet), "Page 3");
    EXPECT_EQ(value("# Pages", sheet), "12[ of Display 2 of 4][ of Layer 1 of 2 ]");
    EXPECT_EQ(value("Layer#", sheet) + value("Display#", sheet), "[Layer 1 of 2 ][Display 2 of 4]");

    // Choosing another category changes the first part of the dimension line from All to Tea.
    const cube::Category tea = report->cube().find(report->cube().dimension("Products"), "Tea");
    ASSERT_TRUE(
        change(*report, grid::UndoText::AddCategory, [&](grid::Editor& edit) { return edit.choose(tea.id()); }));
    add(AxisId::Layers, "Years", "Y2");
    // Saving gives the report its new name and a file with a date.
    report->save(file("new name.qmx"));
    check({{"Dimension Line", "[Tea] [Ever] "},
           {"Current Layer", "Y2"},
           {"Report file name", "new name.qmx"},
           {"Report file date(yyyy)", year}});
}

TEST_F(PageTextsTest, GoToScriptsAndBack) {
    const RichText text = fromMarkup("<P>a &lt; <Var>Dimension1</Var></P>");
    // The space before the variable ends its run and is written as a no-break space, so that it
    // isn't lost between two elements. In mode 12 it stands inside the joined run and stays a
    // plain one.
    const std::string span = "<Span Style=\"font-family:'Arial';font-size:10pt\">a &lt;\u00A0";
    // In mode 1 the literal is split behind \x7F, since the D of Dimension1 is a hex digit and
    // would become part of the escape.
    const std::pair<int, std::string> cases[] = {
        {0, "a < [QMVAR]Dimension1[QMVAR]"},
        {1,
         "a < \x7F"
         "Dimension1\x7F"},
        {2, "<Div>" + span + "<Var>Dimension1</Var></Span></Div>"},
        {10, "a < All"},
        {11, "a < All"},
        {12, "<Div><Span Style=\"font-family:'Arial';font-size:10pt\">a &lt; All</Span></Div>"},
        {3, ""}};
    for (const auto& [number, expected] : cases) {
        const auto mode = static_cast<TextMode>(number);
        EXPECT_EQ(texts::write(text, mode, {.report = *report}), expected) << number;
        // Modes with values have lost the variables, so only the first three can give the same
        // text again.
        if (number < 3) {
            EXPECT_EQ(texts::read(expected, mode), text) << number;
        }
    }
    // The sign of the plain mode is read in markup as well, and the name returns to its usual
    // spelling.
    EXPECT_EQ(read("<P>a &lt; [QMVAR]DIMENSION1[QMVAR]</P>", TextMode::FilledMarkup), text);
}

TEST_F(PageTextsTest, ExtendTheTitleOfPdfFiles) {
    // Sets the title and gives the one for PDF files, with variables in brackets.
    const auto pdf = [&](const char* title) {
        set(Place::Title, fromMarkup(title));
        return plainText(texts->titleOfPdf(), [](const std::string& name) { return '[' + name + ']'; });
    };
    EXPECT_EQ(pdf(""), "[Dimension Line] [Default Measure]");
    EXPECT_EQ(pdf("<P>Sales</P>"), "Sales [Dimension Line] [Default Measure]");
    // A variable for a single dimension already tells about dimensions, so the line of all of them
    // isn't added; the measure still is.
    EXPECT_EQ(pdf("<P>Dimension <Var>Dimension2</Var></P>"), "Dimension [Dimension2] [Default Measure]");
    texts->extendPdfTitle(false);
    EXPECT_EQ(pdf("<P>Sales</P>"), "Sales");
    // The additions go into the PDF title only; the title on the page stays what was set.
    EXPECT_EQ(plainText(texts->text(Place::Title), [](const std::string& name) { return name; }), "Sales");
}

// ---- On the page

TEST_F(PageTextsTest, TakeTheirShareOfIt) {
    const page::Size character{6, 15};
    const auto places = [&](const page::Surface& surface, page::Rect window) {
        // Goes down the column at x = 300 and notes each y at which another frame begins, so "text
        // 0 crosstab 38 " means that the title takes the first 38 units.
        page->layOut(surface, window);
        std::string rows;  // what is hit from the top down
        const page::Frame* last = nullptr;
        for (int y = 0; y < window.bottom; ++y)
            if (const page::Frame* frame = page->hit({300, y}).frame; frame != nullptr && frame != last) {
                rows += (frame == page->active() ? "crosstab " : "text ") + std::to_string(y) + " ";
                last = frame;
            }
        return rows;
    };
    ASSERT_TRUE(place(*report, AxisId::Rows, "Products"));
    ASSERT_TRUE(place(*report, AxisId::Columns, "Years"));
    set(Place::Header, fromPlainText("header"));
    const page::Surface screen = page::Surface::measuring(character);
    EXPECT_EQ(places(screen, {0, 0, 600, 400}), "crosstab 0 ");  // headers stand on paper only
    set(Place::Title, fromPlainText("one\ntwo"));
    // Two lines of 15 take 30, and the crosstab begins 8 below them.
    EXPECT_EQ(places(screen, {0, 0, 600, 400}), "text 0 crosstab 38 ");
    std::string many;
    for (int i = 0; i < 100; ++i) many += "line\n";
    set(Place::Title, fromPlainText(many));
    // A hundred lines would need 1500, but the title stops at half of the 400, so the crosstab
    // keeps its room.
    EXPECT_EQ(places(screen, {0, 0, 600, 400}), "text 0 crosstab 200 ");
}

}  // namespace
}  // namespace texts
