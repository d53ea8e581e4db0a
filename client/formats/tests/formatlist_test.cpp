// The stored form of formats, styles and exceptions.
#include <random>
#include <sstream>

#include "client/formats/formateditor.h"
#include "client/formats/tests/looksfixture.h"
#include "client/support/xml.h"

namespace formats {
namespace {

// Gives the tests a way to save a report with its formats, to open it in the same or another grid,
// and to compare what both show. Texts are compared for what is stored, seen() for how it looks.
class FormatListTest : public LooksTest {
  protected:
    void SetUp() override {
        LooksTest::SetUp();
        editor.emplace(report(), *formats);
    }
    // As the report's document does it.
    std::string save(FormatList::Which which) {
        pugi::xml_document document;
        pugi::xml_node root = document.append_child("Report");
        pugi::xml_node specification = root.append_child("ReportSpecification");
        // The grid writes first, because the formats go into the ReportSettings node that it
        // makes.
        which == FormatList::Which::All ? report().writeUndo(specification) : report().write(specification);
        formats->write(specification.child("ReportSettings"), report().pool(), which);
        // Names are written for a file only. The text for undoing is read back into the same
        // report, so open() is then called without them.
        if (which == FormatList::Which::InUse) report().writeNames(root);
        std::ostringstream out;
        // Raw output has no indents or line breaks, so two saved texts can be compared as they
        // are.
        document.print(out, "", pugi::format_raw);
        return out.str();
    }
    void open(grid::Grid& grid, FormatList& list, const std::string& text, bool withNames) {
        pugi::xml_document document;
        // A failed ASSERT leaves only this function; the test that called it goes on.
        ASSERT_TRUE(document.load_string(text.c_str()));
        const pugi::xml_node specification = document.first_child().child("ReportSpecification");
        if (withNames) grid.readNames(document.first_child());
        // The list is read before the grid, whose nodes refer to formats by number.
        list.read(specification.child("ReportSettings"), grid.pool());
        grid.read(specification);
    }
    // Everything that is to be seen.
    static std::string seen(grid::Grid& grid, CellLooks& looks) {
        // Collects headings of rows and the look and text of each cell on the current layer. Two
        // reports that give the same text count as equal in these tests.
        std::ostringstream out;
        const auto tell = [&out](const Look& look) {
            out << look.font.face << look.font.height << ' ' << look.font.weight << look.font.italic << look.font.color
                << static_cast<int>(look.font.lines) << look.pattern.style << static_cast<int>(look.align) << '\n';
        };
        for (grid::Position row = 0; row < grid.axis(AxisId::Rows).count(); ++row) {
            tell(looks.heading({AxisId::Rows, row, 0}));
            for (grid::Position column = 0; column < grid.axis(AxisId::Columns).count(); ++column) {
                QmdsValue value;
                grid.cells().read({row, row}, {column, column}, {&value, 1});
                tell(looks.cell(row, column, value));
                out << looks.text(row, column, value) << '\n';
            }
        }
        return out.str();
    }
    // One of everything.
    void dress() {
        const grid::PoolNumber driver = report().axis(AxisId::Columns).expression(member(AxisId::Columns, 0).member);
        // Quotes, commas, brackets and letters beyond ASCII in the names show whether they are
        // escaped and read back properly.
        editor->setStyle("Käse, \"alt\"", {.font = Font{.face = "Noto Sans", .color = 0x102030},
                                           .pattern = Pattern{7, 5, 6},
                                           .number = NumberFormat{NumberMask::Money, 3}});
        editor->applyStyle({member(AxisId::Rows, 0)}, "Käse, \"alt\"");
        editor->toggleBold({member(AxisId::Columns, 1)});
        editor->set({member(AxisId::Rows, 1)},
                    {.labelFont = Font{.height = -20, .lines = TextLines::Under},
                     .alignment = Alignment{Align::Right, Align::Default, Align::Center},
                     .number = NumberFormat{NumberMask::Percent, 1, NumberFormat::WhenZero}});
        editor->setNumber(std::vector<QmdsId>{salescube::Sales}, {NumberMask::Scientific, 4});
        // As a double, 0.1 + 0.2 is 0.30000000000000004, so a limit written with too few digits
        // would come back changed. The driver's figures 6, 6 and 12 all lie in the first range, so
        // each row gets the style, and none reaches 1e9 to be hidden.
        editor->setException({.name = "a, \"b\" <ß>",
                              .where = ExceptionRule::Where::Rows,
                              .ranges = {{"Käse, \"alt\"", false, 0.1 + 0.2, 13}, {"Hidden style", false, 1e9}},
                              .driver = driver,
                              .macro = "Check"});
        editor->applyException("a, \"b\" <ß>");
        // Bread has 6, 60 and 66, all below 70, so this rule is stored without any effect on the
        // rows.
        editor->setException({.name = "Mine", .where = ExceptionRule::Where::Selection, .ranges = {{"Bad", true, 70}}});
        editor->applyException("Mine", {member(AxisId::Rows, 1)});
        Defaults defaults;
        defaults.font.setPoints(12);
        editor->setDefaults(defaults);
    }
    std::optional<FormatEditor> editor;
};

TEST_F(FormatListTest, SurvivesAFile) {
    dress();
    const std::string file = save(FormatList::Which::InUse);
    // A second cube, grid and list on the same data, so whatever is seen there must have come out
    // of the text.
    cube::Cube again(server, {.source = path});
    grid::Host host;
    grid::Grid grid(again, host);
    FormatList list(again);
    CellLooks looks(grid, list, *support::Region::find("en-US"));
    Calculator calculator(grid);
    grid.use(calculator);
    grid.use(looks);
    open(grid, list, file, true);
    EXPECT_EQ(seen(grid, looks), seen(report(), *this->looks));
    ASSERT_EQ(list.rules().size(), 2u);
    // The first rule had a macro and so can't be compared as a whole; the second has none and can.
    EXPECT_EQ(list.rules()[0].ranges, formats->rules()[0].ranges);
    EXPECT_EQ(list.rules()[0].macro, "");  // files hold no macros
    EXPECT_EQ(list.rules()[1], formats->rules()[1]);
    // A file says nothing of its user's region.
    CellLooks german(report(), *formats, *support::Region::find("de-DE"));
    report().use(german);
    german.prepare();
    // This is six with three decimals, as the style asks, and not six thousand: the German region
    // writes a comma before decimals.
    EXPECT_EQ(german.text(0, 0, value(0, 0)), "6,000 €");
    // Saving again gives the same text, so showing the report in another region has left no trace
    // in its formats.
    EXPECT_EQ(save(FormatList::Which::InUse), file);
}

TEST_F(FormatListTest, SurvivesAnArchive) {
    dress();
    const std::string before = seen(report(), *looks);
    support::ArchiveWriter archive;
    formats->write(archive, report());
    const std::vector<std::uint8_t> bytes = archive.bytes();
    // Returns how many bytes are left over; 0 means that the reader took exactly what the writer
    // gave.
    const auto read = [&](std::span<const std::uint8_t> from) {
        support::ArchiveReader reader(from);
        formats->read(reader, report().pool());
        return reader.left();
    };
    // Changes the list first, so that reading the archive has something to bring back.
    editor->setDefaults({});
    EXPECT_EQ(read(bytes), 0u);
    // The list has changed beneath the looks, so they are prepared again before anything is
    // compared.
    looks->prepare();
    EXPECT_EQ(seen(report(), *looks), before);
    // Cut and damaged ones are refused or read, and never change half of the list.
    std::mt19937 random(5);
    for (int i = 0; i < 300; ++i) {
        std::vector<std::uint8_t> damaged = bytes;
        damaged[random() % damaged.size()] = static_cast<std::uint8_t>(random());
        // Every third archive is also cut, down to any length including none.
        if (i % 3 == 0) damaged.resize(random() % damaged.size());
        try {
            read(damaged);
        } catch (const support::BytesError&) {
            // After a refusal the list must still be whole, which the known number of this style
            // stands for.
            EXPECT_EQ(formats->findStyle("Hidden style"), 3);
        }
        // Whether it was read or refused, the list must still be fit to be shown and saved. Any
        // exception thrown here fails the test.
        looks->prepare();
        seen(report(), *looks);
        save(FormatList::Which::All);
    }
    // Each number in it, and so each reference, as another one.
    for (std::size_t place = 0; place < bytes.size(); ++place)
        for (const std::uint8_t byte : {0x00, 0x10, 0xFF}) {
            std::vector<std::uint8_t> damaged = bytes;
            damaged[place] = byte;
            try {
                read(damaged);
            } catch (const support::BytesError&) {
                // Refusing is a good outcome. Only lists that were accepted are looked at further.
                continue;
            }
            looks->prepare();
            save(FormatList::Which::All);
            // A part that was accepted must be empty or carry the mark of a font, a pattern or an
            // alignment, the kinds that parts refer to.
            for (const auto& [number, style] : formats->styles())
                for (const AtomReference part : style.format.parts)
                    ASSERT_TRUE(part == NoAtom || (part & (FontAtom | PatternAtom | AlignmentAtom)) != 0) << place;
        }
}

// Also what has become of members, styles and formats in between.
TEST_F(FormatListTest, ComesBackWhenUndone) {
    // The two lists run side by side: looked[i] is how the report looked when texts[i] was saved.
    // With the three steps below they hold four states.
    std::vector<std::string> texts{save(FormatList::Which::All)}, looked{seen(report(), *looks)};
    const auto step = [&] {
        texts.push_back(save(FormatList::Which::All));
        looked.push_back(seen(report(), *looks));
    };
    dress();
    step();
    editor->removeStyle(formats->findStyle("Käse, \"alt\""));
    step();
    editor->toggleItalic({member(AxisId::Rows, 0), member(AxisId::Rows, 1)});
    editor->setNumber(std::vector<QmdsId>{salescube::Sales}, {NumberMask::Grouped, 0});
    step();
    std::mt19937 random(7);
    for (int i = 0; i < 12; ++i) {
        // Jumps in any order, back and forth or to the same state twice, since undoing and redoing
        // must not depend on the state left behind.
        const std::size_t place = random() % texts.size();
        open(report(), *formats, texts[place], false);
        EXPECT_EQ(seen(report(), *looks), looked[place]) << "step " << place;
        // A state that was opened must give its own text again, so nothing from the states before
        // it may stay in the list.
        EXPECT_EQ(save(FormatList::Which::All), texts[place]);
    }
}

TEST_F(FormatListTest, WritesWhatIsUsed) {
    // No member has this style and no exception names it, so it is left out of the file.
    editor->setStyle("Idle", {.font = Font{.face = "Idle"}});
    editor->toggleBold({member(AxisId::Rows, 0)});
    // The row's bold format gets number 0. Adding italic makes another, number 1, which takes its
    // place, so 0 is no longer in use.
    editor->toggleItalic({member(AxisId::Rows, 0)});
    const std::string file = save(FormatList::Which::InUse);
    EXPECT_EQ(file.find("Idle"), std::string::npos);
    EXPECT_EQ(file.find("<Format Id=\"0\""), std::string::npos);
    EXPECT_NE(file.find("<Format Id=\"1\""), std::string::npos);
}

// Whatever stands in a file ends with a message or a report, never otherwise.
TEST_F(FormatListTest, RefusesDamage) {
    dress();
    const std::string file = save(FormatList::Which::InUse);
    // Damage is kept between these two places, so it strikes the formats and not the rest of the
    // report.
    const std::size_t begin = file.find("<FormatList"), end = file.find("</FormatList");
    std::mt19937 random(11);
    int refused = 0;
    for (int i = 0; i < 400; ++i) {
        std::string damaged = file;
        for (int j = 0; j < 3; ++j) damaged[begin + random() % (end - begin)] = "0123456789-T\"<>x"[random() % 16];
        pugi::xml_document document;
        // Quotes and angle brackets among the characters can break the XML itself. The parser
        // refuses such texts, and they tell nothing about the list.
        if (!document.load_string(damaged.c_str())) continue;
        const std::string before = seen(report(), *looks);
        try {
            // A new list each time, so that one round's damage can't reach the next.
            FormatList list(sales());
            list.read(document.first_child().child("ReportSpecification").child("ReportSettings"), report().pool());
            // Styles are also resolved to their definitions, so that a reference that leads
            // nowhere shows up here.
            for (const auto& [number, style] : list.styles()) list.definition(number);
        } catch (const support::ReadError&) {
            ++refused;
        }
    }
    // Makes sure that some damage did reach the list's own checks; otherwise the loop would prove
    // nothing.
    EXPECT_GT(refused, 0);
}

}  // namespace
}  // namespace formats
